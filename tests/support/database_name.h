#pragma once

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <iterator>
#include <sstream>
#include <string>
#include <vector>

namespace station {

// How a test opens a database file: with the engine in its own process, or through one of the
// Firebird servers that STATION_TEST_SERVER names (as tests/with_firebird_server does). Every
// process takes the same one for a file.
inline std::string DatabaseName(const std::filesystem::path& file) {
  const char* names = std::getenv("STATION_TEST_SERVER");
  if (!names) return file.string();
  std::istringstream list(names);
  const std::vector<std::string> servers(std::istream_iterator<std::string>(list), {});
  return servers.at(std::hash<std::string>()(file.string()) % servers.size()) + ":" + file.string();
}

}  // namespace station
