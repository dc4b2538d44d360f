/*
 * Creates a station database with its administrator, or updates the one that is there, and prints
 * which of the two it did.
 */
#include <cstdio>
#include <exception>
#include <string_view>

#include "database/station_database.h"
#include "tools/read_password.h"

namespace {

constexpr const char* kUsage = R"(create_database DATABASE [ADMINISTRATOR]

Makes a new station database with one administrator ("admin" unless named), whose password comes
from STATION_PASSWORD or the terminal. A database that exists is brought up to date instead.

DATABASE is a file, or "host:path" on a Firebird server, whose password comes from ISC_PASSWORD.
)";

}  // namespace

int main(int argc, char** argv) {
  if (argc == 2 && std::string_view(argv[1]) == "--help") {
    std::fputs(kUsage, stdout);
    return 0;
  }
  // A first argument with a dash is taken for an unknown option, so that no database of that name
  // is made. Wrong usage ends with 2, a failure of the work with 1.
  if (argc < 2 || argc > 3 || argv[1][0] == '-') {
    std::fputs(kUsage, stderr);
    return 2;
  }
  try {
    const station::FirebirdLogin login{.database = argv[1]};
    if (station::StationDatabaseExists(login)) {
      const bool changed = station::UpdateStationDatabase(login);
      std::puts(changed ? "Brought up to date" : "Up to date");
    } else {
      // Only a new database needs the password, so an update asks for nothing.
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
