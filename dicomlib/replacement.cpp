#include "dicomlib/replacement.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <string>
#include <system_error>
#include <tuple>
#include <utility>

namespace quennic {
namespace {

// The new file belongs to the old one's owner and group, as far as this user may give it away, and
// is as private.
void take_over_access(const std::filesystem::path& old, int file) {
  struct stat access;
  if (::stat(old.c_str(), &access) != 0) return;
  if (::fchown(file, access.st_uid, access.st_gid) != 0)
    std::ignore = ::fchown(file, static_cast<uid_t>(-1), access.st_gid);
  ::fchmod(file, access.st_mode & (S_IRWXU | S_IRWXG | S_IRWXO));
}

}  // namespace

Replacement::Replacement(const std::filesystem::path& path) : path_(path) {
  static std::atomic<unsigned> count{0};
  std::error_code ignored;  // what can't be asked can't be written either
  const std::filesystem::file_status present = std::filesystem::status(path, ignored);
  if (std::filesystem::is_other(present)) {
    file_ = std::fopen(path.c_str(), "wb");
  } else {
    const bool replaces = std::filesystem::exists(present);
    if (replaces) path_ = std::filesystem::canonical(path);  // a link goes on leading there
    temporary_ = path_;
    temporary_ += "." + std::to_string(::getpid()) + "-" + std::to_string(++count) + ".new";
    file_ = std::fopen(temporary_.c_str(), "wbx");
    if (file_ && replaces) take_over_access(path_, ::fileno(file_));
  }
  if (!file_) fail();
}

Replacement::~Replacement() {
  if (file_) std::fclose(file_);
  if (!temporary_.empty()) std::remove(temporary_.c_str());
}

bool Replacement::write(std::span<const std::uint8_t> bytes) {
  return std::fwrite(bytes.data(), 1, bytes.size(), file_) == bytes.size();
}

void Replacement::commit() {
  if (std::fclose(std::exchange(file_, nullptr)) != 0) fail();
  if (temporary_.empty()) return;
  std::filesystem::rename(temporary_, path_);
  temporary_.clear();
}

void Replacement::fail() const {
  throw std::system_error(errno, std::generic_category(), path_.string());
}

}  // namespace quennic
