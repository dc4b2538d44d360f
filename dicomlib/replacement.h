#pragma once

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <span>

namespace quennic {

// A file that takes the place of `path` when it is complete, and leaves no trace when it is not.
// Devices and pipes stay what they are, and are written to.
// Throws std::system_error when it cannot be created or completed.
class Replacement {
 public:
  explicit Replacement(const std::filesystem::path& path);
  ~Replacement();
  Replacement(const Replacement&) = delete;
  Replacement& operator=(const Replacement&) = delete;

  bool write(std::span<const std::uint8_t> bytes);
  void commit();

 private:
  [[noreturn]] void fail() const;

  std::filesystem::path path_;
  std::filesystem::path temporary_;
  std::FILE* file_ = nullptr;
};

}  // namespace quennic
