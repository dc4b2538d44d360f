#include "foundation/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "foundation/guid.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "platform/file_handle.h"
#include "platform/lock.h"

namespace station {
namespace {

namespace fs = std::filesystem;

constexpr const char* kWriteLock = "PatientWriteLock.lck";

// Makes a folder that only this user can enter. False when another user's folder or a link has the
// name: others who can write there could have this user's files overwritten.
bool MakeOwnFolder(const std::string& folder) {
  if (::mkdir(folder.c_str(), 0700) == 0) return true;
  struct stat status;
  return ::lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
         status.st_uid == ::geteuid() && (status.st_mode & 0077) == 0;
}

// Where no folder can be made, what is to be created in it fails and names it.
std::string MakeTempDirectory() {
  std::error_code error;
  fs::path shared = fs::temp_directory_path(error);
  if (error) shared = "/tmp";
  std::string folder = shared / ("station-" + std::to_string(::geteuid()));
  if (MakeOwnFolder(folder)) return folder;
  folder += "-XXXXXX";
  ::mkdtemp(folder.data());
  return folder;
}

fs::path FolderInTemp(const char* name) {
  const fs::path folder = GetTempDirectory() / name;
  std::error_code shows_at_first_use;
  fs::create_directories(folder, shows_at_first_use);
  return folder;
}

// False when the folder has to stay: it holds something, perhaps since a moment ago.
bool RemoveFolderIfEmpty(const fs::path& folder) {
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    if (entry->path().filename() != kWriteLock) return false;
  }
  std::error_code ignored;
  if (!error) fs::remove(folder / kWriteLock, ignored);
  if (!error) fs::remove(folder, error);
  if (!error || error == std::errc::no_such_file_or_directory) return true;
  if (error == std::errc::directory_not_empty) return false;
  ThrowFolderError("ZRDeleteFile", folder, error);
}

bool IsNetworkError(std::error_code error) {
  static constexpr int kErrors[] = {EHOSTUNREACH, EHOSTDOWN, ENETUNREACH, ENETDOWN,
                                    ENOTCONN,     ETIMEDOUT, ESTALE};
  return std::ranges::find(kErrors, error.value()) != std::end(kErrors);
}

}  // namespace

void ThrowFolderError(std::string_view operation, const fs::path& folder, std::error_code error) {
  const std::string message =
      IsNetworkError(error)
          ? "Folder (" + folder.string() +
                ") unavailable. If folder is on a network drive, please check your network "
                "connection and ensure that you have permissions to access this folder."
          : folder.string() + ": " + error.message();
  LogMsgFmt("%s - error: %s", operation, message);
  throw EZRDiskException(message);
}

fs::path GetTempDirectory() {
  static Mutex protect;
  static std::string folder GUARDED_BY(protect);
  const MutexLock lock(protect);
  // Systems clear away what has lain in the shared folder for days, so it may be gone by now.
  if (folder.empty() || !MakeOwnFolder(folder)) folder = MakeTempDirectory();
  return folder;
}

fs::path TempBaseFolder() {
  return FolderInTemp("TOLVANE");
}

fs::path CDFilesFolder() {
  return FolderInTemp("TOLVANE/CD Files");
}

fs::path ZRGetUniqueFileName(std::string_view prefix, const fs::path& wanted_folder,
                             std::string_view extension) {
  const fs::path folder = wanted_folder.empty() ? TempBaseFolder() : wanted_folder;
  fs::create_directories(folder);
  std::string name(prefix);
  name += CreateGUIDStr();
  if (!extension.empty() && extension.front() != '.') name += '.';
  return folder / name.append(extension);
}

fs::path ZRGetTempFileNameWithPrefix(std::string_view prefix, std::string_view extension) {
  return ZRGetUniqueFileName(prefix, {}, extension);
}

fs::path ZRGetTempFileName(std::string_view extension) {
  return ZRGetTempFileNameWithPrefix("ZR1", extension);
}

TZRTempFileStream::TZRTempFileStream(std::string_view prefix, std::string_view extension)
    : file_name_(ZRGetTempFileNameWithPrefix(prefix, extension)) {
  const FileHandle created(::open(file_name_.c_str(), O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  open(file_name_, in | out | binary);
  if (!created || !is_open()) {
    throw EZRDiskException("Could not create temporary file " + file_name_.string());
  }
}

TZRTempFileStream::~TZRTempFileStream() {
  close();
  std::error_code error;
  const bool deleted = fs::remove(file_name_, error);
  LogMsgFmt("TZRTempFileStream.Destroy - Delete file %s, Result %s", file_name_.native(),
            deleted ? "True" : "False");
}

bool ZRPathExists(const fs::path& path) {
  std::error_code unreadable;
  return fs::exists(path, unreadable);
}

std::chrono::system_clock::time_point TimeOfLastChange(const fs::path& file_name) {
  struct stat status;
  if (::stat(file_name.c_str(), &status) != 0) return {};
  return std::chrono::system_clock::time_point(
      std::chrono::duration_cast<std::chrono::system_clock::duration>(
          std::chrono::seconds(status.st_ctim.tv_sec) +
          std::chrono::nanoseconds(status.st_ctim.tv_nsec)));
}

std::uint64_t GetFileSize(const fs::path& file_name) {
  const std::uint64_t size = ReadFileSize(file_name);
  LogMsgFmt("GetFileSize - FileName %s, Result %d", file_name.native(), size);
  return size;
}

std::uint64_t ReadFileSize(const fs::path& file_name) {
  std::error_code error;
  const std::uint64_t size = fs::file_size(file_name, error);
  return error ? 0 : size;
}

std::string GetFileExtUpper(const fs::path& file_name) {
  const std::string& name = file_name.native();
  const std::size_t last = name.find_last_of("./\\:");
  return last == std::string::npos || name[last] != '.' ? "" : ZRUpperCase(name.substr(last + 1));
}

std::string GetFileNameWithoutExtUpper(const fs::path& file_name) {
  const std::string& name = file_name.native();
  const std::string last = name.substr(name.find_last_of("/\\:") + 1);
  return ZRUpperCase(last.substr(0, last.rfind('.')));
}

fs::path FileBelow(const fs::path& base, std::string_view stored_name) {
  std::string relative(stored_name);
  std::ranges::replace(relative, '\\', '/');
  fs::path name = fs::path(relative).relative_path();
  if (base.empty() || std::ranges::find(name, "..") != name.end()) {
    throw EZRDiskException("File " + relative + " does not lie below folder " + base.string());
  }
  return base / name.lexically_normal();
}

void ZRDeleteFile(const fs::path& base, std::string_view stored_name) {
  const fs::path file = FileBelow(base, stored_name);
  LogMsgFmt("ZRDeleteFile Delete %s", file.native());
  if (::unlink(file.c_str()) == 0) {
    LogMsgFmt("ZRDeleteFile Delete %s Succeed", file.native());
  } else if (errno == ENOENT) {
    LogMsgFmt("ZRDeleteFile %s does not exist", file.native());
  } else {
    const int error = errno;
    LogMsgFmt("ZRDeleteFile Delete %s failed - Error %d", file.native(), error);
    throw EZRDiskException("Error " + std::to_string(error) + ": Delete File " + file.string());
  }
  const fs::path root = base.has_filename() ? base : base.parent_path();
  for (fs::path folder = file.parent_path(); folder != root && RemoveFolderIfEmpty(folder);
       folder = folder.parent_path()) {
    LogMsgFmt("ZRDeleteFile Delete Directory %s Succeed", folder.native());
  }
}

void RemoveSubFolders(const fs::path& folder) {
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    std::error_code gone;
    if (entry->symlink_status(gone).type() != fs::file_type::directory) continue;
    RemoveSubFolders(entry->path());
    ::rmdir(entry->path().c_str());  // stays where it holds files
  }
}

std::uint32_t Base26ToInt(std::string_view text) {
  if (text.size() < 8) return 0;
  std::uint32_t value = 0;
  for (const char letter : text.substr(0, 8)) {
    if (letter < 'A' || letter > 'Z') return 0;
    value = value * 26 + (letter - 'A');
  }
  return value;
}

}  // namespace station
