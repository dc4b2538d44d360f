/*
 * Writes one number per browser feature under the user's FeatureControl key, with the name of the
 * program as the value's name.
 */
#include "installer/browser_features.h"

#include <cstdint>
#include <exception>
#include <memory>
#include <string>

#include "foundation/config/registry.h"
#include "installer/install_log.h"
#include "platform/registry_store.h"

namespace station {
namespace {

struct Feature {
  const char* key;
  std::int32_t value;
};

constexpr Feature kFeatures[] = {
    {"FEATURE_BROWSER_EMULATION", 11001},     {"FEATURE_GPU_RENDERING", 1},
    {"FEATURE_WEBOC_ENABLE_HTTP2", 1},        {"FEATURE_MAXCONNECTIONSPER1_0SERVER", 128},
    {"FEATURE_MAXCONNECTIONSPERSERVER", 128}, {"FEATURE_96DPI_PIXEL", 128},
};

}  // namespace

void WriteBrowserFeatures() {
  const TZRRegistry features(std::make_shared<RegistryStore>(), RegistryRoot::User,
                             "SOFTWARE\\Microsoft\\Internet Explorer\\Main\\FeatureControl");
  for (const auto& [key, value] : kFeatures) {
    // The try is inside the loop, so a key that can't be written costs only its own feature: the
    // exception is logged and the next one follows.
    try {
      features.SubKey(key).Write("TessViewer.exe", value);
    } catch (const std::exception& error) {
      LogInstall(std::string("Could not open browser key ") + key + ": " + error.what());
    }
  }
}

}  // namespace station
