#include "foundation/process.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <unistd.h>

#include <array>
#include <charconv>
#include <chrono>
#include <cstdlib>

#include "platform/file_handle.h"

namespace station {

std::uint64_t GetProcessMemoryUsage() {
  // Kept open: opening the file costs several times as much as reading it.
  static const FileHandle statm(::open("/proc/self/statm", O_RDONLY | O_CLOEXEC));
  static const std::uint64_t page_size = ::sysconf(_SC_PAGESIZE);

  std::array<char, 128> text;
  const ssize_t size = ::pread(statm.Get(), text.data(), text.size(), 0);
  if (size <= 0) return 0;
  const std::string_view fields(text.data(), size);  // total size, resident size, …
  const auto resident = fields.find(' ') + 1;
  std::uint64_t pages = 0;
  std::from_chars(fields.data() + resident, fields.data() + fields.size(), pages);
  return pages * page_size;
}

std::uint64_t ZRGetTickCount64() {
  const auto since_start = std::chrono::steady_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::milliseconds>(since_start).count();
}

bool IsRemoteSession() {
  for (const char* variable : {"SSH_CONNECTION", "XRDP_SESSION"})
    if (std::getenv(variable)) return true;
  return false;
}

std::filesystem::path GetThisModuleFileName() {
  Dl_info unused;
  link_map* module = nullptr;
  const bool found = ::dladdr1(reinterpret_cast<const void*>(&GetThisModuleFileName), &unused,
                               reinterpret_cast<void**>(&module), RTLD_DL_LINKMAP) != 0;
  // The program itself has no name in the loader's list.
  if (!found || module->l_name[0] == '\0') return GetProcessModuleFileName();
  return std::filesystem::canonical(module->l_name);
}

std::filesystem::path GetProcessModuleFileName() {
  return std::filesystem::read_symlink("/proc/self/exe");
}

}  // namespace station
