#include "host/station_database.h"

#include "host/startup.h"

namespace station {
namespace {

FirebirdLogin database;  // set before tasks run

const StartupStep login{
    {.phase = StartupPhase::kDatabase,
     .name = "Station database",
     .initialize = [](const StationOptions& station) { database = DatabaseOf(station); }}};

}  // namespace

FirebirdLogin DatabaseOf(const StationOptions& station) {
  FirebirdLogin login{.database = station.DBName};
  if (!station.DBUserName.empty()) login.user = station.DBUserName;
  return login;
}

const FirebirdLogin& StationDatabase() {
  return database;
}

}  // namespace station
