#pragma once

#include <string>

#include "platform/firebird.h"

namespace station {

struct FirstAdministrator {
  std::string name;
  std::string password;
};

// Makes a new station database: schema, first rows and one administrator. On failure no file is
// left behind. Throws std::invalid_argument without a name or a password.
void CreateStationDatabase(const FirebirdLogin& login, const FirstAdministrator& administrator);

// Brings a database up to the schema of this program: adds what is missing and renews procedures
// and triggers, all or nothing. Rows stay as they are. False when there was nothing to do.
bool UpdateStationDatabase(const FirebirdLogin& login);

}  // namespace station
