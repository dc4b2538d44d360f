// create_database FILE [ADMINISTRATOR]
//
// Makes a new station database with one administrator ("admin" unless named), whose password comes
// from STATION_PASSWORD or the terminal. A database that exists is brought up to date instead.

#include <cstdio>
#include <exception>
#include <filesystem>
#include <string>

#include "host/db/station_database.h"
#include "tools/read_password.h"

int main(int argc, char** argv) {
  if (argc < 2 || argc > 3) {
    std::fprintf(stderr, "create_database FILE [ADMINISTRATOR]\n");
    return 2;
  }
  try {
    const station::FirebirdLogin login{.database = argv[1]};
    if (std::filesystem::exists(login.database)) {
      const bool changed = station::UpdateStationDatabase(login);
      std::puts(changed ? "Brought up to date" : "Up to date");
    } else {
      const std::string password = station::ReadPassword("Password of the new administrator: ");
      station::CreateStationDatabase(login, {argc == 3 ? argv[2] : "admin", password});
      std::puts("Created");
    }
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
