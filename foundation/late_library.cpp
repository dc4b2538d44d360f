#include "foundation/late_library.h"

#include <dlfcn.h>

#include "foundation/files.h"
#include "foundation/log.h"
#include "foundation/process.h"

namespace station {
namespace {

void LogReason(const std::string& message) {
  const char* reason = ::dlerror();
  LogMsgFmt("%s: %s", message, reason ? reason : "");
}

[[noreturn]] void Fail(const std::string& message) {
  LogReason(message);
  throw EZRDelayLoadFailure(message);
}

// Null when it can't be loaded.
void* Open(const std::string& file_name) {
  void* const handle = ::dlopen(file_name.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (handle) LogMsgFmt("Loaded %s DLL", file_name);
  return handle;
}

void* Load(const std::string& file_name) {
  LogMsgFmt("Starting to load %s DLL", file_name);
  for (const auto& module : {GetProcessModuleFileName(), GetThisModuleFileName()}) {
    const auto beside = module.parent_path() / file_name;
    if (!ZRPathExists(beside)) continue;
    if (void* const handle = Open(beside)) return handle;
    LogReason("Failed to load " + beside.string());
  }
  if (void* const handle = Open(file_name)) return handle;
  Fail("Failed to load \"" + file_name + "\" DLL");
}

}  // namespace

void* LateLibrary::FindSymbol(const char* name) {
  std::call_once(loaded_, [this] { handle_ = Load(file_name_); });
  void* const symbol = ::dlsym(handle_, name);
  if (!symbol)
    Fail(std::string("Failed to get proc address for \"") + name + "\" in \"" + file_name_ +
         "\" DLL");
  return symbol;
}

}  // namespace station
