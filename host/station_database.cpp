#include "host/station_database.h"

#include "host/startup.h"

namespace station {
namespace {

FirebirdLogin database;  // set before tasks run

const StartupStep login{{.phase = StartupPhase::kDatabase,
                         .name = "Station database",
                         .initialize = [](const StationOptions& station) {
                           database = {.database = station.DBName};
                           if (!station.DBUserName.empty()) database.user = station.DBUserName;
                         }}};

}  // namespace

const FirebirdLogin& StationDatabase() {
  return database;
}

}  // namespace station
