#pragma once

#include <map>
#include <string>
#include <vector>

#include "host/server_connection.h"

namespace station {

// The purposes of servers. The web servers default to this station itself; the others are external
// and may be missing.
enum class ServerRole {
  WebServer,
  SecureWebServer,
  CacheServer,
  NewCropIntegrationService,
  HealthVaultIntegrationService,
  CCDInterfaceService,
};

// Knows the servers that the station's services talk to.
class TServiceLocator {
 public:
  static TServiceLocator& GetInstance();

  // To be called during start-up, before any look-up.
  void Connect(ServerRole role, const TZRServerConnectionImpl& connection);
  // Takes the first server that can be reached, or else the last one, which may come up later.
  // Throws EZRServerConnectionFault for a URL that is none.
  void Connect(ServerRole role, const std::vector<std::string>& urls);

  // Returns a new connection for the caller. By default, the external services are on the web
  // server of the configuration. Throws EZRServerConnectionFault where there is no such server.
  TZRServerConnectionImpl GetConnection(ServerRole role) const;

 private:
  TServiceLocator();
  std::map<ServerRole, TZRServerConnectionImpl> connections_;
};

}  // namespace station
