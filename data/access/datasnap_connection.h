#pragma once

#include <string>

#include "data/access/provider_messages.h"
#include "platform/rpc/client.h"

namespace station {

// Leads to a provider service, in this process or elsewhere. Within the process row sets are handed
// over as they are.
//
//   TZRDataSnapConnection providers(ServerConnection(), "ColorMappingProviderService");
//   providers.Call("AS_Execute", [](IZRInternalDataSnapModule& service) {
//     return service.DirectAS_Execute("GenPaletteIDProvider", {}, {});
//   });
class TZRDataSnapConnection : private ServiceClient {
 public:
  TZRDataSnapConnection(const ServiceConnection& connection, const std::string& service)
      : ServiceClient(connection, service), remote_(connection, service) {}

  // Throws EROException when there is no such provider service.
  template <class F>
  auto Call(std::string_view operation, F&& run) {
    if (!InProcess()) return run(static_cast<IZRInternalDataSnapModule&>(remote_));
    return ServiceClient::Call<IZRInternalDataSnapModule>(operation, run);
  }

 private:
  RemoteProviders remote_;
};

}  // namespace station
