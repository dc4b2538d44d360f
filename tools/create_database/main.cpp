// create_database FILE [ADMINISTRATOR]
//
// Makes a new station database with one administrator ("admin" unless named), whose password comes
// from STATION_PASSWORD or the terminal. A database that exists is brought up to date instead.

#include <termios.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <iostream>
#include <string>

#include "host/db/station_database.h"

namespace {

std::string ReadPassword() {
  if (const char* given = std::getenv("STATION_PASSWORD")) return given;
  std::cerr << "Password of the new administrator: ";
  termios shown{};
  const bool terminal = tcgetattr(STDIN_FILENO, &shown) == 0;
  if (terminal) {
    termios hidden = shown;
    hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO);
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
  }
  std::string password;
  std::getline(std::cin, password);
  if (terminal) tcsetattr(STDIN_FILENO, TCSAFLUSH, &shown);
  std::cerr << '\n';
  return password;
}

}  // namespace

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
      station::CreateStationDatabase(login, {argc == 3 ? argv[2] : "admin", ReadPassword()});
      std::puts("Created");
    }
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
