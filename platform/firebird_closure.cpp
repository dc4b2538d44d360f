#include "platform/firebird_closure.h"

#include <initializer_list>
#include <utility>

#include "platform/firebird_impl.h"

namespace station {
namespace {

void Open(const FirebirdLogin& login,
          std::initializer_list<std::pair<unsigned char, int>> parameters) {
  FirebirdStatus status;
  FirebirdParameters block(status, fb::IXpbBuilder::DPB);
  block.Add(isc_dpb_utf8_filename);
  block.Add(isc_dpb_user_name, login.user);
  if (!login.password.empty()) block.Add(isc_dpb_password, login.password);
  for (const auto& [tag, value] : parameters) block.Add(tag, value);
  const FirebirdOwned<fb::IProvider> provider(FirebirdMaster()->getDispatcher());
  provider->attachDatabase(&status, login.database.c_str(), block.size(), block.data())
      ->detach(&status);
}

}  // namespace

void CloseFirebird(const FirebirdLogin& login) {
  Open(login, {{isc_dpb_shutdown, isc_dpb_shut_attachment | isc_dpb_shut_single},
               {isc_dpb_shutdown_delay, 0}});
}

void ReopenFirebird(const FirebirdLogin& login) {
  Open(login, {{isc_dpb_online, isc_dpb_shut_normal}});
}

}  // namespace station
