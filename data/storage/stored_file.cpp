#include "data/storage/stored_file.h"

#include <cerrno>
#include <fstream>
#include <system_error>

#include "foundation/log.h"

namespace station {

std::int64_t StorageInput::Size() const {
  if (!File()) return Bytes().size();
  std::error_code error;
  const auto size = std::filesystem::file_size(*File(), error);
  return error ? 0 : size;
}

TZRFileStream::TZRFileStream(std::filesystem::path path, std::string volume_id,
                             std::string local_file_id, bool delete_file_on_free)
    : path_(std::move(path)),
      volume_id_(std::move(volume_id)),
      local_file_id_(std::move(local_file_id)),
      delete_file_on_free_(delete_file_on_free) {}

TZRFileStream::TZRFileStream(TZRFileStream&& other) noexcept
    : path_(std::move(other.path_)),
      volume_id_(std::move(other.volume_id_)),
      local_file_id_(std::move(other.local_file_id_)),
      delete_file_on_free_(std::exchange(other.delete_file_on_free_, false)) {}

TZRFileStream& TZRFileStream::operator=(TZRFileStream&& other) noexcept {
  std::swap(path_, other.path_);
  std::swap(volume_id_, other.volume_id_);
  std::swap(local_file_id_, other.local_file_id_);
  std::swap(delete_file_on_free_, other.delete_file_on_free_);
  return *this;
}

TZRFileStream::~TZRFileStream() {
  if (!delete_file_on_free_) return;
  std::error_code error;
  if (!std::filesystem::remove(path_, error)) {
    LogMsgFmt("TZRFileStream.Destroy - Failed to delete file %s: %s", path_.native(),
              error.message());
  }
}

std::vector<std::byte> TZRFileStream::ReadAll() const {
  std::ifstream file(path_, std::ios::binary);
  std::vector<std::byte> bytes(file ? std::filesystem::file_size(path_) : 0);
  if (!file.read(reinterpret_cast<char*>(bytes.data()), bytes.size())) {
    throw std::system_error(errno ? errno : EIO, std::generic_category(),
                            "Cannot read file \"" + path_.string() + "\"");
  }
  return bytes;
}

}  // namespace station
