// Whether the station is up and reaches its database, for programs that watch over it.

#include "contract/test_connection_service.h"
#include "database/connection/pools.h"
#include "foundation/log.h"
#include "host/services/registration.h"
#include "platform/rpc/service.h"

namespace station {
namespace {

enum class State { Works, Busy, Broken };

State Test(DbPool& pool, const char* name) {
  State state = State::Broken;
  try {
    const LentConnection connection(pool.GetConnection(), {&pool});
    if (connection && connection->IsAlive()) return State::Works;
    if (!connection) state = State::Busy;
    LogMsgFmt("TTestConnectionService.TestDBConnection - %s - no connection that works", name);
  } catch (const std::exception& failure) {
    LogMsgFmt("TTestConnectionService.TestDBConnection - %s - %s", name, failure.what());
  }
  return state;
}

class TTestConnectionService : public ITestConnectionService {
 public:
  bool TestConnection() override { return true; }
  bool TestDBConnection() override {
    const State first = Test(*GetADODBPool(), "ADODBPool");
    // The other pool would wait for minutes until the database is back.
    if (first == State::Broken) return false;
    return Test(*GetDBPool(), "DBPool") == State::Works && first == State::Works;
  }
};

const ServiceRegistration<TTestConnectionService> registration{"TestConnectionService"};

}  // namespace
}  // namespace station
