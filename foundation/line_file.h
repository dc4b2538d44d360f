#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <string_view>

#include "platform/file_handle.h"

namespace station {

// A text file that only grows: UTF-8 lines, each written with one call, so that lines of several
// threads and processes never mix. Holds the station's log and the journals of long imports.
class TZRFileAppender {
 public:
  explicit TZRFileAppender(std::filesystem::path file_name);

  // Creates the file and its folders where they are missing. Throws std::system_error with the
  // file's name when that fails, and for a new file named without a folder: the working folder of
  // a service is no place for it.
  void OpenForWriting();

  // Writes the text and a line end. Without an open file it does nothing: a full disk must not
  // stop the work that is being logged.
  void AppendToFile(std::string_view text);

  // The same for text that has its line ends already.
  void AppendUTF8TextToFile(std::string_view text);

  // Waits until the lines are on the disk.
  void FlushLogFile();
  void Close();
  bool IsOpen() const { return static_cast<bool>(file_); }

  const std::filesystem::path& FileName() const { return file_name_; }

  // Bytes in the file, or since ResetPosition, as far as this appender knows. 0 for what is no
  // plain file, as /dev/null.
  std::uint64_t Position() const { return position_.load(std::memory_order_relaxed); }
  void ResetPosition();

  // Learns what other processes have added. False when the name has gone to another file or to
  // none: somebody has moved this one away.
  bool LookAgain();

  // For moving a file of this folder away, and for following one: waits for other processes that do
  // so, for a second at most, and keeps them waiting as long as the result is held.
  FileHandle LockAgainstProcesses() const;

  // The number that a log's first line holds: that of the backup written before the file began.
  // 0 where the line holds something else.
  int LogFileNumber() const { return log_file_number_; }

 private:
  std::filesystem::path file_name_;
  FileHandle file_;
  bool is_plain_ = false;
  std::atomic<std::uint64_t> position_{0};
  std::uint64_t skipped_ = 0;  // bytes before ResetPosition
  int log_file_number_ = 0;
};

}  // namespace station
