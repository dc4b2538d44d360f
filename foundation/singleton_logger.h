#pragma once

#include <atomic>
#include <cstdint>
#include <ctime>
#include <filesystem>
#include <functional>
#include <memory>
#include <string_view>

#include "foundation/line_file.h"
#include "platform/lock.h"

namespace station {

// The file behind LogMsg. Each line stands behind the local time and the thread that wrote it. A
// file that has grown past 20 MiB becomes a numbered backup ("Station3.log"); MaxFiles such
// numbers are used in turn, and the number of the latest is the first line of the current file.
// Several processes may share a log, and it may be moved away at any time: the lines go on in a new
// file within a second.
class TZRSingletonLogger {
 public:
  static constexpr std::uint64_t kMaxFileSize = 20 << 20;

  static TZRSingletonLogger& GetInstance();

  // Goes on in another file; an empty name closes the log. A file that can't be opened is replaced
  // by one beside it or in the temporary folder, which then tells why. Does nothing for the name
  // in use, upper and lower case being equal, and before InitializeLogging.
  void SetFileName(const std::filesystem::path& file_name);
  std::filesystem::path FileName() const;
  void SetMaxFiles(int count) { max_files_ = count; }

  // Whether a file name has been set.
  bool IsInitialized() const { return appender_.load() != nullptr; }

  void LogMessage(std::string_view message, bool log_memory, bool execute_events = true) noexcept;

  // "Thread: Service.Function: message", without the memory figure.
  void LogServiceMessage(std::string_view thread, std::string_view service,
                         std::string_view function, std::string_view message);
  void LogServiceStatus(std::string_view thread, std::string_view service,
                        std::string_view function, bool succeeded);

  // Called with every line, without its line end, on the thread that logged it. A listener that
  // logs does so without events.
  using AfterLogMessage = std::function<void(std::string_view line)>;
  void SetOnAfterLogMessage(AfterLogMessage listener);

 private:
  friend void InitializeLogging();
  friend void FinalizeLogging();
  using Appender = std::shared_ptr<TZRFileAppender>;

  TZRSingletonLogger() = default;
  Appender FollowFile();  // to where its name is now
  Appender Reopen(const Appender& moved) REQUIRES(switching_);
  Appender SplitBackupFile();
  void MoveToBackup(const std::filesystem::path& log) REQUIRES(switching_);
  int LastBackupOf(const TZRFileAppender& log) const;

  // A line goes to whichever file is current when it is written; a file that is no longer current
  // closes after its last line. So a switch never waits for a line, nor a line for a switch.
  std::atomic<Appender> appender_;
  std::atomic<std::shared_ptr<const AfterLogMessage>> listener_;
  std::atomic<int> max_files_ = 10;
  std::atomic<std::time_t> looked_at_ = 0;  // when FollowFile ran last

  Mutex switching_;  // also held for changes of appender_
  bool active_ GUARDED_BY(switching_) = false;
  int file_number_ GUARDED_BY(switching_) = 0;
};

// Starts the log beside the host program, until the front end names a file of its own. Lines from
// before and from after FinalizeLogging are dropped.
void InitializeLogging();
void FinalizeLogging();

}  // namespace station
