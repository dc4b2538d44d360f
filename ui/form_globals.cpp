#include "ui/form_globals.h"

#include <filesystem>

#include "foundation/log.h"

namespace station {

TZRFormGlobals& TZRFormGlobals::GetInstance() {
  static TZRFormGlobals globals;
  return globals;
}

// In this library, it takes the place of the station's log.
void LogMsg(std::string_view message, bool, bool) noexcept {
  try {
    if (const auto& log = TZRFormGlobals::GetInstance().Log) log(message);
  } catch (const std::exception&) {
    // What is being logged about must go on.
  }
}

bool LocalizerFileExists(std::string_view language) {
  std::error_code unreadable;
  auto file = std::filesystem::read_symlink("/proc/self/exe", unreadable);
  file.replace_extension("." + std::string(language) + ".lng");
  return std::filesystem::exists(file, unreadable);
}

}  // namespace station
