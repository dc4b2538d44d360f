// Takes settings over that were exported from the registry of another station.

#include <cstdio>
#include <exception>

#include "platform/registry_store.h"

int main(int argc, char** argv) {
  if (argc < 2) {
    std::fprintf(stderr, "usage: import_registry FILE.reg...\n");
    return 2;
  }
  try {
    station::RegistryStore registry;
    for (int i = 1; i < argc; ++i) {
      registry.Import(argv[i]);
      std::printf("Imported %s\n", argv[i]);
    }
  } catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
  }
}
