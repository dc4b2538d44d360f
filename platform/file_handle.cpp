#include "platform/file_handle.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace station {

void FileHandle::Close() {
  if (descriptor_ >= 0) ::close(std::exchange(descriptor_, -1));
}

std::size_t FileHandle::Write(std::string_view bytes) const {
  ssize_t written;
  do {
    written = ::write(descriptor_, bytes.data(), bytes.size());
  } while (written < 0 && errno == EINTR);
  return std::max<ssize_t>(written, 0);
}

}  // namespace station
