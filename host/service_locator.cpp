#include "host/service_locator.h"

#include "host/exceptions.h"

namespace station {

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

TZRServerConnectionImpl TServiceLocator::GetConnection(ServerRole role) const {
  const auto found = connections_.find(role);
  if (found == connections_.end()) {
    throw EZRServerConnectionFault("No server is set up for this service");
  }
  return found->second;
}

}  // namespace station
