// What a provider service adds to reading a table: 10,000 rows of 7 columns in a client dataset,
// beside the same query walked through in place.

#include <benchmark/benchmark.h>

#include <cstdlib>

#include "data/access/client_dataset.h"
#include "data/access/datasnap_module.h"
#include "database/connection/pools.h"
#include "foundation/singleton_logger.h"
#include "host/dll_server.h"
#include "host/server_connection.h"
#include "host/startup.h"
#include "platform/rpc/server.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

const std::vector<ProviderDefinition> kProviders{
    {.name = "Clients", .sql = "SELECT * FROM CLIENTMACHINELIST"}};

class TProviders : public TZRADODataSnapModule {
 public:
  TProviders() { Publish(kProviders); }
};

// Up for all benchmarks of this file.
struct Station {
  Station() {
    setenv("STATION_REGISTRY", folder.Path().c_str(), 1);
    TZRSingletonLogger::GetInstance().SetFileName(folder / "station.log");
    InitializeHandler({.DBName = database.Name()});
    RegisterService<TProviders>("ZRDataSnapModule", 200);
    const LentConnection connection = BorrowConnection(*GetADODBPool());
    DbStatement(*connection)
        .Execute(BoundSql{R"(
        EXECUTE BLOCK AS
          DECLARE N INTEGER = 0;
        BEGIN
          WHILE (N < 10000) DO BEGIN
            INSERT INTO CLIENTMACHINELIST (CLIENTMACHINENAME, CLIENTTYPE, LOCATION, ALWAYSACTIVE,
                                           PUSHTIMEOUT, CLIENTKEY, LASTLOGIN)
            VALUES ('WORKSTATION' || :N, 2, 'Radiology, room ' || :N, 'Y', :N, 'K' || :N,
                    CURRENT_TIMESTAMP);
            N = N + 1;
          END
        END)",
                          {}});
  }
  ~Station() { TerminateHandler(); }

  TempFolder folder;
  TestDatabase database;
};

void StartStation() {
  static const Station station;
}

// The way of a front end, without its process.
struct Messages : TransportChannel {
  void IntDispatch(std::span<const std::byte> request, LocalBuffer& response) override {
    DispatchMessage(DLLServer(), request, response);
  }
};

void Query(benchmark::State& state) {
  StartStation();
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  DbStatement query(*connection, kProviders[0].sql);
  for (auto _ : state) {
    query.Open();
    while (query.Fetch()) {
      for (std::size_t i = 0; i < query.Columns().size(); ++i) {
        benchmark::DoNotOptimize(query[i].AsValue());
      }
    }
  }
}
BENCHMARK(Query)->Unit(benchmark::kMillisecond);

void Open(benchmark::State& state, const ServiceConnection& connection) {
  TZRCDSModule module(connection, "ZRDataSnapModule");
  TZRClientDataSet clients(&module, "Clients");
  for (auto _ : state) clients.Open();
}

void OpenInProcess(benchmark::State& state) {
  StartStation();
  Open(state, TZRServerConnectionImpl(ServerConnection()));
}
BENCHMARK(OpenInProcess)->Unit(benchmark::kMillisecond);

void OpenByMessages(benchmark::State& state) {
  StartStation();
  const TZRServerConnectionImpl station(ServerConnection());
  Open(state, {station.message, std::make_shared<Messages>()});
}
BENCHMARK(OpenByMessages)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace station
