#include "installer/write_lock.h"

#include <fcntl.h>
#include <sys/file.h>

#include <cerrno>

namespace station {

bool TZRWriteLock::LockForWrite() {
  return Lock(LOCK_EX);
}

bool TZRWriteLock::LockForRead() {
  return Lock(LOCK_SH);
}

bool TZRWriteLock::Lock(int operation) {
  // Programs that the holder starts must not inherit the lock.
  FileHandle file(open(lock_file_name_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  if (!file || flock(file.Get(), operation | LOCK_NB) != 0) {
    failure_.assign(errno, std::generic_category());
    return false;
  }
  file_ = std::move(file);
  return true;
}

}  // namespace station
