#include "host/config_viewer.h"

#include <memory>

#include "foundation/config/config_storage.h"
#include "host/startup.h"
#include "platform/registry_store.h"

namespace station {
namespace {

std::unique_ptr<ConfigStorage> UserStorage() {
  const TZRRegistry viewer(std::make_shared<RegistryStore>(), RegistryRoot::User,
                           R"(\SOFTWARE\Tolvane\PACS\Tessarondel Viewer)", rv64Bit);
  return std::make_unique<ConfigStorage>(
      viewer, viewer.At(RegistryRoot::User, R"(\SOFTWARE\Tolvane\PACS\Server)", rv64Bit));
}

TConfigViewer& Install() {
  auto configuration = std::make_unique<TConfigViewer>();
  TConfigViewer& installed = *configuration;
  SetConfiguration(std::move(configuration));
  return installed;
}

// Before anybody else asks for the configuration.
const StartupStep step{{.phase = StartupPhase::kSettings,
                        .name = "TConfigViewer",
                        .initialize = [](const StationOptions&) { ViewerConfiguration(); },
                        .in_disc_writing = true}};

}  // namespace

TConfigViewer::TConfigViewer() : TConfigMain(UserStorage()) {}

TConfigViewer& ViewerConfiguration() {
  static TConfigViewer& configuration = Install();
  return configuration;
}

}  // namespace station
