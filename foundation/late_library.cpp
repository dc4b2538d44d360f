#include "foundation/late_library.h"

#include <dlfcn.h>

#include "foundation/files.h"
#include "foundation/log.h"
#include "foundation/process.h"

namespace station {
namespace {

[[noreturn]] void Fail(const std::string& message) {
  const char* reason = ::dlerror();
  LogMsgFmt("%s: %s", message, reason ? reason : "");
  throw EZRDelayLoadFailure(message);
}

void* Load(const std::string& file_name) {
  LogMsgFmt("Starting to load %s DLL", file_name);
  std::string found = file_name;
  for (const auto& module : {GetProcessModuleFileName(), GetThisModuleFileName()}) {
    const auto beside = module.parent_path() / file_name;
    if (!ZRPathExists(beside)) continue;
    found = beside;
    break;
  }
  void* const handle = ::dlopen(found.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!handle) Fail("Failed to load \"" + file_name + "\" DLL");
  LogMsgFmt("Loaded %s DLL", found);
  return handle;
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
