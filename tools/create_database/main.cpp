#include <cstdio>
#include <cstdlib>
#include <exception>

#include "host/db/station_database.h"

using namespace station;
int main(int argc, char** argv) {
  try {
    CreateStationDatabase({.database = argv[1]}, {"admin", "x"});
    if (argc > 2) std::printf("%d\n", UpdateStationDatabase({.database = argv[1]}));
  } catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
  }
}
