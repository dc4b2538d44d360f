/*
 * Shuts a database down to a single attachment, with no delay, or brings it online, through the
 * parameters of an attachment.
 */
#include "platform/firebird_closure.h"

#include "platform/firebird_impl.h"

namespace station {

void CloseFirebird(const FirebirdLogin& login) {
  AttachFor(login, {{isc_dpb_shutdown, isc_dpb_shut_attachment | isc_dpb_shut_single},
                    {isc_dpb_shutdown_delay, 0}});
}

void ReopenFirebird(const FirebirdLogin& login) {
  AttachFor(login, {{isc_dpb_online, isc_dpb_shut_normal}});
}

}  // namespace station
