#include "host/service_locator.h"

#include <fmt/format.h>

#include "foundation/log.h"
#include "foundation/text.h"
#include "host/config_viewer.h"
#include "host/exceptions.h"

namespace station {
namespace {

// Of the outside services, which speak SOAP; empty for the other roles.
std::string_view ServiceFile(ServerRole role) {
  switch (role) {
    case ServerRole::NewCropIntegrationService:
      return "NewCropIntegrationService.svc";
    case ServerRole::HealthVaultIntegrationService:
      return "HealthVaultIntegrationService.svc";
    case ServerRole::CCDInterfaceService:
      return "CCDInterfaceService.svc";
    default:
      return {};
  }
}

bool CanReach(TZRServerConnectionImpl& server) {
  try {
    server.TestConnection();
    return true;
  } catch (const std::exception& failure) {
    LogMsgFmt("TServiceLocator.Connect - %s: Exception %s", server.URL(), failure.what());
    return false;
  }
}

}  // namespace

TServiceLocator& TServiceLocator::GetInstance() {
  static TServiceLocator locator;
  return locator;
}

TServiceLocator::TServiceLocator()
    : connections_{{ServerRole::WebServer, ServerConnection()},
                   {ServerRole::SecureWebServer, ServerConnection()}} {}

void TServiceLocator::Connect(ServerRole role, const TZRServerConnectionImpl& connection) {
  connections_.insert_or_assign(role, connection);
}

void TServiceLocator::Connect(ServerRole role, const std::vector<std::string>& urls) {
  for (const std::string& url : urls) {
    TZRServerConnectionImpl connection(url);
    connection.SetUseCompression(true);
    Connect(role, connection);
    if (&url == &urls.back() || CanReach(connection)) return;
  }
}

TZRServerConnectionImpl TServiceLocator::GetConnection(ServerRole role) const {
  const auto found = connections_.find(role);
  if (found != connections_.end()) return found->second;
  const std::string_view file = ServiceFile(role);
  const std::string base = ViewerConfiguration().WebServerLocalBaseURL.GetValue();
  if (file.empty() || base.empty()) {
    throw EZRServerConnectionFault("No server is set up for this service");
  }
  return TZRServerConnectionImpl(fmt::format("{}wcfservices/{}", IncludeTrailingSlash(base), file),
                                 MessageForm::Soap);
}

}  // namespace station
