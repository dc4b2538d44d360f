#pragma once

#include <cstddef>
#include <string_view>
#include <utility>

namespace station {

// Owns an open file descriptor.
class FileHandle {
 public:
  FileHandle() = default;
  explicit FileHandle(int descriptor) : descriptor_(descriptor) {}
  FileHandle(FileHandle&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
  FileHandle& operator=(FileHandle&& other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    return *this;
  }
  ~FileHandle() { Close(); }

  explicit operator bool() const { return descriptor_ >= 0; }
  int Get() const { return descriptor_; }
  void Close();

  // Hands the bytes over in one call, so that they lie together in a file opened for appending.
  // Returns how many were written: fewer than given on a full disk, 0 on an error.
  std::size_t Write(std::string_view bytes) const;

 private:
  int descriptor_ = -1;
};

}  // namespace station
