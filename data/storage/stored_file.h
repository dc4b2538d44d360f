#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <span>
#include <string>
#include <utility>
#include <variant>
#include <vector>

namespace station {

// What is handed to a volume to be stored: bytes in memory, or a whole file.
class StorageInput {
 public:
  StorageInput(std::span<const std::byte> bytes) : source_(bytes) {}
  StorageInput(std::filesystem::path file) : source_(std::move(file)) {}

  // 0 when the file can't be read.
  std::int64_t Size() const;

  // The file, or null for bytes in memory.
  const std::filesystem::path* File() const { return std::get_if<std::filesystem::path>(&source_); }
  std::span<const std::byte> Bytes() const { return std::get<std::span<const std::byte>>(source_); }

 private:
  std::variant<std::span<const std::byte>, std::filesystem::path> source_;
};

// Appends the file's bytes from the offset on: `length` of them, or all when it is 0. False when
// the file has none there, or fewer. A file that is replaced meanwhile is read as it was. Throws
// std::system_error with the file's name when it can't be read.
bool ReadFileBytes(const std::filesystem::path& path, std::int64_t offset, std::int64_t length,
                   std::vector<std::byte>& output);

// A stored file that can be read here: the volume's own file, or a temporary copy of a remote one,
// which ends with this object.
class TZRFileStream {
 public:
  TZRFileStream(std::filesystem::path path, std::string volume_id, std::string local_file_id,
                bool delete_file_on_free = false);
  TZRFileStream(TZRFileStream&& other) noexcept;
  TZRFileStream& operator=(TZRFileStream&& other) noexcept;
  ~TZRFileStream();

  const std::filesystem::path& Path() const { return path_; }
  const std::string& VolumeID() const { return volume_id_; }
  const std::string& LocalFileID() const { return local_file_id_; }

  // Throws std::system_error with the file's name when the file is gone or can't be read.
  std::vector<std::byte> ReadAll() const;

 private:
  std::filesystem::path path_;
  std::string volume_id_;
  std::string local_file_id_;
  bool delete_file_on_free_ = false;
};

}  // namespace station
