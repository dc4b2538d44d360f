#include "host/services/registration.h"

#include <chrono>
#include <stdexcept>
#include <vector>

#include "foundation/log.h"
#include "host/config_viewer.h"
#include "host/dll_server.h"
#include "host/startup.h"
#include "platform/rpc/server.h"

namespace station {
namespace {

struct Registered {
  std::string_view name;
  ServiceCreator create;
  bool in_disc_writing;
};

// Services register while the library is loaded; they answer from start-up on.
std::vector<Registered>& Services() {
  static std::vector<Registered> services;
  return services;
}

const StartupStep step{{.phase = StartupPhase::kServices,
                        .name = "Service factories",
                        .initialize =
                            [](const StationOptions& options) {
                              const int pool_size =
                                  ViewerConfiguration().ServicePoolConnection.GetValue();
                              for (const Registered& service : Services()) {
                                if (options.disc_writing && !service.in_disc_writing) continue;
                                RegisterService(service.name, service.create, pool_size);
                              }
                            },
                        .terminate = ReleaseServices,
                        .in_disc_writing = true}};

// What a call works with must not go while it is under way.
const StartupStep requests{{.phase = StartupPhase::kRequests,
                            .name = "Requests",
                            .initialize =
                                [](const StationOptions& station) {
                                  DLLServer().WritesDisc = station.disc_writing;
                                  AdmitRequests();
                                },
                            .terminate =
                                [] {
                                  if (!EndRequests(std::chrono::minutes(1))) {
                                    throw std::runtime_error(
                                        "Some calls are still under way and will fail");
                                  }
                                },
                            .in_disc_writing = true}};

}  // namespace

AnyServiceRegistration::AnyServiceRegistration(std::string_view name, ServiceCreator create,
                                               bool in_disc_writing) {
  Services().push_back({name, create, in_disc_writing});
}

}  // namespace station
