#include "data/storage/stored_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "foundation/log.h"
#include "platform/file_handle.h"

namespace station {

std::int64_t StorageInput::Size() const {
  if (!File()) return Bytes().size();
  std::error_code error;
  const auto size = std::filesystem::file_size(*File(), error);
  return error ? 0 : size;
}

bool ReadFileBytes(const std::filesystem::path& path, std::int64_t offset, std::int64_t length,
                   std::vector<std::byte>& output) {
  const auto fail = [&](int error) {
    throw std::system_error(error, std::generic_category(),
                            "Cannot read file \"" + path.string() + "\"");
  };
  const FileHandle file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  struct stat status;
  if (!file || ::fstat(file.Get(), &status) != 0) fail(errno);
  const std::int64_t available = status.st_size - offset;
  if (length == 0) length = available;
  if (offset < 0 || length <= 0 || length > available) return false;

  const std::size_t before = output.size();
  output.resize(before + length);
  for (std::int64_t done = 0; done < length;) {
    const ssize_t read =
        ::pread(file.Get(), output.data() + before + done, length - done, offset + done);
    if (read < 0 && errno == EINTR) continue;
    if (read <= 0) {
      const int error = read < 0 ? errno : EIO;
      output.resize(before);
      fail(error);
    }
    done += read;
  }
  return true;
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
  std::filesystem::remove(path_, error);
  if (error) {
    LogMsgFmt("TZRFileStream.Destroy - Failed to delete file %s: %s", path_.native(),
              error.message());
  }
}

std::vector<std::byte> TZRFileStream::ReadAll() const {
  std::vector<std::byte> bytes;
  ReadFileBytes(path_, 0, 0, bytes);
  return bytes;
}

}  // namespace station
