#include "dicomlib/replacement.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <string>
#include <system_error>
#include <utility>

namespace quennic {

Replacement::Replacement(const std::filesystem::path& path) : path_(path) {
  static std::atomic<unsigned> count{0};
  std::error_code ignored;  // what can't be asked can't be written either
  const std::filesystem::file_status present = std::filesystem::status(path, ignored);
  if (std::filesystem::is_other(present)) {
    file_ = std::fopen(path.c_str(), "wb");
  } else {
    temporary_ = path;
    temporary_ += "." + std::to_string(::getpid()) + "-" + std::to_string(++count) + ".new";
    file_ = std::fopen(temporary_.c_str(), "wbx");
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
