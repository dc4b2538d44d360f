#pragma once

#include <filesystem>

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

  void UnLock() { file_.Close(); }

 private:
  bool Lock(int operation);

  std::filesystem::path lock_file_name_;
  FileHandle file_;
};

}  // namespace station
