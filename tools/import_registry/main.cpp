// Takes settings over that were exported from the registry of another station.

#include <cstdio>
#include <exception>
#include <string_view>

#include "platform/registry_store.h"

namespace {

constexpr const char* kUsage = R"(import_registry FILE.reg…

Takes over settings that were exported on another machine: those of the machine into machine.reg,
those of the user into user.reg.
)";

}  // namespace

int main(int argc, char** argv) {
  const bool is_question = argc == 2 && std::string_view(argv[1]) == "--help";
  if (argc < 2 || is_question) {
    std::fputs(kUsage, is_question ? stdout : stderr);
    return is_question ? 0 : 2;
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
