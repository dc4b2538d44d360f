#pragma once

#include <map>

#include "host/server_connection.h"

namespace station {

// What servers are for. The web servers are this station itself unless it is told otherwise; the
// others are outside and may be missing.
enum class ServerRole {
  WebServer,
  SecureWebServer,
  CacheServer,
  NewCropIntegrationService,
  HealthVaultIntegrationService,
  CCDInterfaceService,
};

// Where the servers are that the station's services talk to.
class TServiceLocator {
 public:
  static TServiceLocator& GetInstance();

  // For start-up, before anybody asks.
  void Connect(ServerRole role, const TZRServerConnectionImpl& connection);

  // A connection of the caller's own. Unless told otherwise, the outside services are on the web
  // server of the configuration. Throws EZRServerConnectionFault where there is no such server.
  TZRServerConnectionImpl GetConnection(ServerRole role) const;

 private:
  TServiceLocator();
  std::map<ServerRole, TZRServerConnectionImpl> connections_;
};

}  // namespace station
