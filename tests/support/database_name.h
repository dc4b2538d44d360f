#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace station {

// How a test opens a database file: with the engine in its own process, or through the Firebird
// server that STATION_TEST_SERVER names (as tests/with_firebird_server does).
inline std::string DatabaseName(const std::filesystem::path& file) {
  const char* server = std::getenv("STATION_TEST_SERVER");
  return server ? server + (":" + file.string()) : file.string();
}

}  // namespace station
