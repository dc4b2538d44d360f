// Whether the station is up and reaches its database, for whoever looks after it.

#include "contract/test_connection_service.h"
#include "database/connection/pools.h"
#include "foundation/log.h"
#include "host/services/registration.h"
#include "platform/rpc/service.h"

namespace station {
namespace {

bool IsAlive(DbPool& pool, const char* name) {
  try {
    const LentConnection connection(pool.GetConnection(), {&pool});
    if (connection && connection->IsAlive()) return true;
    LogMsgFmt("TTestConnectionService.TestDBConnection - %s - no connection that works", name);
  } catch (const std::exception& failure) {
    LogMsgFmt("TTestConnectionService.TestDBConnection - %s - %s", name, failure.what());
  }
  return false;
}

class TTestConnectionService : public ITestConnectionService {
 public:
  bool TestConnection() override { return true; }
  bool TestDBConnection() override {
    const bool is_alive = IsAlive(*GetADODBPool(), "ADODBPool");
    return IsAlive(*GetDBPool(), "DBPool") && is_alive;
  }
};

const ServiceRegistration<TTestConnectionService> registration{"TestConnectionService"};

}  // namespace
}  // namespace station
