#pragma once

#include <filesystem>
#include <system_error>

#include "platform/file_handle.h"

namespace station {

// Tells other processes through a file that its folder is in use: by one writer or by any number of
// readers. The lock ends with the process that holds it, however that ends; the file stays.
class TZRWriteLock {
 public:
  explicit TZRWriteLock(std::filesystem::path lock_file_name)
      : lock_file_name_(std::move(lock_file_name)) {}

  // Both create the file where it is missing. False when another process is in the way or the file
  // can't be opened.
  bool LockForWrite();
  bool LockForRead();

  // Why the last attempt was in vain: operation_would_block when another process is in the way.
  std::error_code Failure() const { return failure_; }

  const std::filesystem::path& FileName() const { return lock_file_name_; }

  void UnLock() { file_.Close(); }

 private:
  bool Lock(int operation);

  std::filesystem::path lock_file_name_;
  FileHandle file_;
  std::error_code failure_;
};

}  // namespace station
