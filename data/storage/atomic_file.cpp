#include "data/storage/atomic_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "platform/file_handle.h"

namespace station {
namespace {

[[noreturn]] void Fail(const char* what, const std::filesystem::path& path, int error = errno) {
  throw std::system_error(error, std::generic_category(), what + (" \"" + path.string() + "\""));
}

// Opens the unfinished file for this writer alone. Another one that has just finished took the file
// away with its name; then a new one is needed.
FileHandle OpenUnfinished(const std::filesystem::path& path) {
  for (;;) {
    FileHandle file(::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0660));
    if (!file || ::flock(file.Get(), LOCK_EX) != 0) Fail("Cannot create file", path);
    struct stat locked, named;
    if (::fstat(file.Get(), &locked) == 0 && ::stat(path.c_str(), &named) == 0 &&
        locked.st_ino == named.st_ino && locked.st_dev == named.st_dev) {
      if (::ftruncate(file.Get(), 0) != 0) Fail("Cannot write file", path);
      return file;
    }
  }
}

void WriteBytes(const FileHandle& file, std::span<const std::byte> bytes,
                const std::filesystem::path& path) {
  std::string_view rest(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  while (!rest.empty()) {
    const std::size_t written = file.Write(rest);
    if (written == 0) Fail("Cannot write file", path, errno ? errno : ENOSPC);
    rest.remove_prefix(written);
  }
}

void CopyFile(const std::filesystem::path& source, const FileHandle& file,
              const std::filesystem::path& path) {
  const FileHandle input(::open(source.c_str(), O_RDONLY | O_CLOEXEC));
  if (!input) Fail("Cannot open file", source);
  for (;;) {
    const ssize_t copied = ::sendfile(file.Get(), input.Get(), nullptr, 1 << 30);
    if (copied == 0) return;
    if (copied < 0 && errno != EINTR) Fail("Cannot write file", path);
  }
}

}  // namespace

void SyncFolder(const std::filesystem::path& folder) {
  const FileHandle handle(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  // Some network file systems can't, and need not.
  if (!handle || (::fsync(handle.Get()) != 0 && errno != EINVAL)) {
    Fail("Cannot write folder", folder);
  }
}

bool LinkFile(const std::filesystem::path& file, const std::filesystem::path& name) {
  std::error_code error;
  std::filesystem::create_directories(name.parent_path(), error);
  return ::link(file.c_str(), name.c_str()) == 0;
}

void ReplaceFile(const StorageInput& input, const std::filesystem::path& target) {
  std::filesystem::path unfinished = target;
  unfinished += kUnfinishedSuffix;
  const FileHandle file = OpenUnfinished(unfinished);
  try {
    if (input.File()) {
      CopyFile(*input.File(), file, unfinished);
    } else {
      WriteBytes(file, input.Bytes(), unfinished);
    }
    if (::fdatasync(file.Get()) != 0) Fail("Cannot write file", unfinished);
    if (::rename(unfinished.c_str(), target.c_str()) != 0) Fail("Cannot create file", target);
  } catch (...) {
    ::unlink(unfinished.c_str());  // the lock is still held: nobody else's file
    throw;
  }
  SyncFolder(std::filesystem::absolute(target).parent_path());
}

}  // namespace station
