#pragma once

#include <string>

#include "platform/firebird.h"

namespace station {

struct FirstAdministrator {
  std::string name;
  std::string password;
};

// Whether a Firebird server has the database; otherwise this process opens the file itself.
bool IsOnServer(const FirebirdLogin& login);

// Throws when the server can't be asked.
bool StationDatabaseExists(const FirebirdLogin& login);

// Makes a new station database: schema, first rows and one administrator. On failure no file is
// left behind. Throws std::invalid_argument without a name or a password.
void CreateStationDatabase(const FirebirdLogin& login, const FirstAdministrator& administrator);

// Brings a database up to the schema of this program; false when there was nothing to do. Works on
// a copy of the file beside it, which then takes its place: whatever happens meanwhile, there is a
// whole database. One on a server is changed where it is, and closed to stations until that is
// complete. Throws while a station has the database open.
bool UpdateStationDatabase(const FirebirdLogin& login);

}  // namespace station
