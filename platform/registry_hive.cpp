#include "platform/registry_hive.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <exception>
#include <set>
#include <system_error>
#include <utility>

#include "platform/file_handle.h"
#include "platform/save_together.h"

namespace station {

namespace {

// Refuses names that would keep everything that waits with them from being written.
std::string ValueId(std::string_view key, std::string_view name) {
  CheckRegistryName(key);
  CheckRegistryName(name);
  return FoldRegistryName(key) + '\n' + FoldRegistryName(name);
}

std::optional<RegistryValue> Stored(const RegistryText& text, std::string_view key,
                                    std::string_view name) {
  const RegistryValue* value = text.Find(key, name);
  return value ? std::optional(*value) : std::nullopt;
}

// The file that is meant where a link stands in its place.
std::filesystem::path LinkedFile(std::filesystem::path file) {
  constexpr int kMostLinks = 40;  // as the system has it
  std::error_code error;
  for (int links = 0; links < kMostLinks && std::filesystem::is_symlink(file, error); ++links) {
    file = file.parent_path() / std::filesystem::read_symlink(file, error);
  }
  return file;
}

// The lock of a hive's writers. It has a file of its own, because the hive's file is replaced under
// it. A user who can open it can keep all writers waiting, so only those who may write the hive
// can.
FileHandle Lock(const std::filesystem::path& file, mode_t mode_of_new_file) {
  struct stat hive;
  const bool exists = stat(file.c_str(), &hive) == 0;
  const mode_t writers = (exists ? hive.st_mode : mode_of_new_file) & 0222;
  const mode_t mode = writers | writers << 1;
  FileHandle lock(open((file.string() + ".lock").c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, mode));
  if (!lock) return {};
  // Only its owner and the administrator can do these, and need to.
  fchmod(lock.Get(), mode);
  if (exists && fchown(lock.Get(), hive.st_uid, hive.st_gid) != 0 && errno != EPERM) return {};
  if (flock(lock.Get(), LOCK_EX) != 0) return {};
  return lock;
}

// The hives that a SaveTogether on this thread has to write.
thread_local std::set<RegistryHive*>* saved_together = nullptr;

// A user's hive still belongs to that user when an administrator has written it.
bool KeepAccess(const FileHandle& file, const struct stat& old) {
  const bool same_owner = fchown(file.Get(), old.st_uid, old.st_gid) == 0;
  return (same_owner || errno == EPERM) && fchmod(file.Get(), old.st_mode) == 0;
}

// Whether the process or the system has too much open for the moment.
bool IsShortage(const std::error_code& error) {
  return error == std::errc::too_many_files_open ||
         error == std::errc::too_many_files_open_in_system || error == std::errc::not_enough_memory;
}

bool WriteAll(const FileHandle& file, std::string_view text) {
  while (!text.empty()) {
    const std::size_t written = file.Write(text);
    if (written == 0) return false;
    text.remove_prefix(written);
  }
  return true;
}

}  // namespace

RegistryHive::RegistryHive(std::filesystem::path file, mode_t mode)
    : file_(std::move(file)), mode_(mode) {}

std::optional<RegistryValue> RegistryHive::Find(std::string_view key, std::string_view name) {
  const MutexLock lock(mutex_);
  Load();
  if (!waiting_.empty()) {
    const auto waiting = waiting_.find(ValueId(key, name));
    if (waiting != waiting_.end() && waiting->second.AppliesTo(text_)) return waiting->second.value;
  }
  return Stored(text_, key, name);
}

bool RegistryHive::KeyExists(std::string_view key) {
  return WithWaiting().KeyExists(key);
}

std::vector<std::string> RegistryHive::KeyNames(std::string_view key) {
  return WithWaiting().KeyNames(key);
}

std::vector<std::string> RegistryHive::ValueNames(std::string_view key) {
  return WithWaiting().ValueNames(key);
}

void RegistryHive::Set(std::string_view key, std::string_view name, const RegistryValue& value) {
  {
    const MutexLock lock(mutex_);
    waiting_[ValueId(key, name)] = {std::string(key), std::string(name), value, false, {}};
    ++version_;
  }
  if (saved_together) {
    saved_together->insert(this);
  } else {
    Flush();
  }
}

void RegistryHive::SetDefault(std::string_view key, std::string_view name,
                              const RegistryValue& value) {
  const MutexLock lock(mutex_);
  Load();
  Waiting& waiting = waiting_[ValueId(key, name)];
  const bool replaces_waiting_value = !waiting.key.empty() && !waiting.is_default;
  waiting = {std::string(key), std::string(name), value, !replaces_waiting_value,
             Stored(text_, key, name)};
}

void RegistryHive::Flush() {
  {
    const MutexLock lock(mutex_);
    if (waiting_.empty()) return;
  }
  Change([](RegistryText&) {});
}

void RegistryHive::DeleteValue(std::string_view key, std::string_view name) {
  Change([&](RegistryText& text) { text.DeleteValue(key, name); });
}

void RegistryHive::DeleteKey(std::string_view key) {
  Change([&](RegistryText& text) { text.DeleteKey(key); });
}

void RegistryHive::Merge(const RegistryText& text, std::string_view root) {
  Change([&](RegistryText& own) { own.Merge(text, root); });
}

void RegistryHive::Look() {
  const Stamp stamp = CurrentStamp();
  const MutexLock lock(mutex_);
  if (stamp == stamp_) return;
  stale_ = true;
  ++version_;
}

bool RegistryHive::Waiting::AppliesTo(const RegistryText& text) const {
  return !is_default || Stored(text, key, name) == replaced;
}

// The time of the last change tells of new permissions, too.
RegistryHive::Stamp RegistryHive::Stamp::Of(const struct stat& status) {
  return {status.st_ino, status.st_size,
          status.st_ctim.tv_sec * std::int64_t{1'000'000'000} + status.st_ctim.tv_nsec};
}

RegistryHive::Stamp RegistryHive::CurrentStamp() const {
  struct stat status;
  return stat(file_.c_str(), &status) == 0 ? Stamp::Of(status) : Stamp{};
}

void RegistryHive::Load() {
  if (!stale_) return;
  // When reading fails, the next change of the file is a new chance; the next look at it, where
  // nothing is wrong with the file.
  stamp_ = CurrentStamp();
  Content content;
  try {
    content = ReadFile();
  } catch (const std::system_error& failure) {
    if (IsShortage(failure.code())) stamp_ = {};
    throw;
  }
  text_ = RegistryText(content.text);
  stamp_ = content.stamp;
  stale_ = false;
}

RegistryText RegistryHive::WithWaiting() {
  const MutexLock lock(mutex_);
  Load();
  RegistryText text = text_;
  for (const auto& [id, waiting] : waiting_) {
    if (waiting.AppliesTo(text_)) text.Set(waiting.key, waiting.name, waiting.value);
  }
  return text;
}

// Writes what waits and the edit on top of what the file holds by now.
void RegistryHive::Change(const std::function<void(RegistryText&)>& edit) {
  const MutexLock writer(writing_);
  const std::filesystem::path file = LinkedFile(file_);
  std::error_code error;
  std::filesystem::create_directories(file.parent_path(), error);
  const FileHandle lock = Lock(file, mode_);
  if (!lock) Fail("Cannot lock");

  Content content = ReadFile();
  RegistryText text(content.text);
  std::map<std::string, Waiting> written;
  {
    const MutexLock guard(mutex_);
    written = waiting_;
  }
  for (const auto& [id, waiting] : written) {
    if (waiting.AppliesTo(text)) text.Set(waiting.key, waiting.name, waiting.value);
  }
  edit(text);
  const std::string result = text.Write();
  if (result != content.text) content.stamp = ReplaceFile(result);

  const MutexLock guard(mutex_);
  text_ = std::move(text);
  stamp_ = content.stamp;
  stale_ = false;
  ++version_;
  std::erase_if(waiting_, [&](const auto& waiting) {
    const auto found = written.find(waiting.first);
    return found != written.end() && found->second == waiting.second;
  });
}

RegistryHive::Content RegistryHive::ReadFile() const {
  const FileHandle file(open(file_.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file && (errno == ENOENT || errno == ENOTDIR)) return {};
  struct stat status;
  if (!file || fstat(file.Get(), &status) != 0) Fail("Cannot read");
  Content content{std::string(status.st_size, '\0'), Stamp::Of(status)};
  std::size_t size = 0;
  while (size < content.text.size()) {
    const ssize_t got = read(file.Get(), content.text.data() + size, content.text.size() - size);
    if (got < 0) Fail("Cannot read");
    if (got == 0) break;
    size += got;
  }
  content.text.resize(size);
  return content;
}

RegistryHive::Stamp RegistryHive::ReplaceFile(const std::string& text) const {
  const std::filesystem::path file = LinkedFile(file_);
  const std::string new_name = file.string() + ".new";
  unlink(new_name.c_str());  // What a killed process left.
  struct stat status;
  const bool exists = stat(file.c_str(), &status) == 0;
  const FileHandle written(open(new_name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode_));
  if (!written || (exists && !KeepAccess(written, status)) || !WriteAll(written, text) ||
      fdatasync(written.Get()) != 0 || rename(new_name.c_str(), file.c_str()) != 0) {
    const int reason = errno;
    unlink(new_name.c_str());
    errno = reason;
    Fail("Cannot write");
  }
  return CurrentStamp();
}

void RegistryHive::Fail(const char* what) const {
  throw std::system_error(errno, std::generic_category(),
                          std::string(what) + " the registry file " + file_.string());
}

void SaveTogether(const std::function<void()>& work) {
  if (saved_together) return work();
  std::set<RegistryHive*> hives;
  saved_together = &hives;
  std::exception_ptr failure;
  try {
    work();
  } catch (...) {
    failure = std::current_exception();
  }
  saved_together = nullptr;
  for (RegistryHive* hive : hives) hive->Flush();
  if (failure) std::rethrow_exception(failure);
}

}  // namespace station
