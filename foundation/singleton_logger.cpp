#include "foundation/singleton_logger.h"

#include <fmt/format.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <exception>
#include <string>
#include <system_error>
#include <vector>

#include "foundation/files.h"
#include "foundation/log.h"
#include "foundation/process.h"
#include "platform/fold_case.h"

namespace station {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kLineEnd = "\r\n";

fs::path BackupFileName(const fs::path& log, int number) {
  return log.parent_path() /
         (log.stem().string() + std::to_string(number) + log.extension().string());
}

std::vector<fs::path> FailureNames(const fs::path& log) {
  std::vector<fs::path> names;
  for (int n = 1; n <= 5; ++n) names.push_back(log.string() + ".Fail" + std::to_string(n));
  return names;
}

// Opens the first of the names that can be opened, in place of a log that failed. It begins with
// the error and the name tried just before. When none opens, the result drops its lines.
std::shared_ptr<TZRFileAppender> OpenReplacement(std::string_view what_failed, fs::path tried,
                                                 const std::vector<fs::path>& names,
                                                 std::string_view error) {
  std::shared_ptr<TZRFileAppender> log;
  for (const fs::path& name : names) {
    log = std::make_shared<TZRFileAppender>(name);
    try {
      log->OpenForWriting();
      log->AppendToFile(fmt::format("{} - {} - Error: {}", what_failed, tried.string(), error));
      break;
    } catch (const std::system_error&) {
      tried = name;
    }
  }
  return log;
}

// "2026-12-21 12:00:00", worked out once a second in each thread.
std::string_view LocalTimeText(std::time_t second) {
  thread_local std::time_t known = -1;
  thread_local std::array<char, 20> text;
  if (second != known) {
    std::tm local;
    ::localtime_r(&second, &local);
    std::strftime(text.data(), text.size(), "%Y-%m-%d %H:%M:%S", &local);
    known = second;
  }
  return text.data();
}

// The memory in use, as it was up to 10 ms before: to ask costs as much as to write the line.
std::uint64_t RecentMemoryUsage(const std::timespec& now) {
  static std::atomic<std::int64_t> known_moment = -1;
  static std::atomic<std::uint64_t> known_usage = 0;
  const std::int64_t moment = now.tv_sec * 100 + now.tv_nsec / 10'000'000;
  if (known_moment.load() != moment) {
    known_usage = GetProcessMemoryUsage();
    known_moment = moment;
  }
  return known_usage;
}

// Texts from outside, such as the names of files on a disc, can't pass for entries of their own.
void AppendMessage(fmt::memory_buffer& line, std::string_view message) {
  constexpr std::string_view kIndent = "    ";
  for (std::size_t end; (end = message.find('\n')) != message.npos;) {
    line.append(message.substr(0, end + 1));
    line.append(kIndent);
    message.remove_prefix(end + 1);
  }
  line.append(message);
}

}  // namespace

TZRSingletonLogger& TZRSingletonLogger::GetInstance() {
  // Never destroyed: threads and static objects may log until the process is gone.
  static TZRSingletonLogger& instance = *new TZRSingletonLogger;
  return instance;
}

void TZRSingletonLogger::SetFileName(const fs::path& file_name) {
  if (SameText(file_name.native(), FileName().native())) return;
  LogMsgFmt("TZRSingletonLogger.SetFileName - changing log file to %s", file_name.native());

  const MutexLock lock(switching_);
  if (!active_) return;
  if (file_name.empty()) {
    appender_.store(nullptr);
    return;
  }
  auto log = std::make_shared<TZRFileAppender>(file_name);
  try {
    log->OpenForWriting();
  } catch (const std::system_error& error) {
    auto names = FailureNames(file_name);
    names.insert(names.begin() + 1, GetTempDirectory() / ("TOLVANE" + file_name.string()));
    log = OpenReplacement("Failed to open log file", file_name, names, error.what());
  }
  if (log->IsOpen()) file_number_ = LastBackupOf(*log);
  appender_ = std::move(log);
}

fs::path TZRSingletonLogger::FileName() const {
  const Appender log = appender_.load();
  return log ? log->FileName() : fs::path();
}

// Without a number in the file, the first free number ends the row of backups.
int TZRSingletonLogger::LastBackupOf(const TZRFileAppender& log) const {
  if (log.LogFileNumber() != 0) return log.LogFileNumber();
  for (int number = 1; number <= max_files_; ++number) {
    std::error_code unreadable;
    if (!fs::exists(BackupFileName(log.FileName(), number), unreadable)) return number - 1;
  }
  return 0;
}

void TZRSingletonLogger::LogMessage(std::string_view message, bool log_memory,
                                    bool execute_events) noexcept {
  try {
    Appender log = appender_.load();
    if (!log) return;

    std::timespec now;
    std::timespec_get(&now, TIME_UTC);
    thread_local const int thread = ::gettid();
    fmt::memory_buffer line;
    fmt::format_to(std::back_inserter(line), "{}.{:03} [{}]: ", LocalTimeText(now.tv_sec),
                   now.tv_nsec / 1'000'000, thread);
    AppendMessage(line, message);
    if (const auto memory = log_memory ? RecentMemoryUsage(now) : 0)
      fmt::format_to(std::back_inserter(line), " - (Memory {})", memory);
    line.append(kLineEnd);

    if (std::time_t last = looked_at_.load(std::memory_order_relaxed);
        last != now.tv_sec && looked_at_.compare_exchange_strong(last, now.tv_sec)) {
      log = FollowFile();
      if (!log) return;
    }
    if (log->Position() > kMaxFileSize) log = SplitBackupFile();
    const std::string_view text(line.data(), line.size());
    log->AppendUTF8TextToFile(text);

    if (const auto listener = execute_events ? listener_.load() : nullptr)
      (*listener)(text.substr(0, text.size() - kLineEnd.size()));
  } catch (...) {  // what is being logged must go on
  }
}

void TZRSingletonLogger::LogServiceMessage(std::string_view thread, std::string_view service,
                                           std::string_view function, std::string_view message) {
  LogMessage(fmt::format("{}: {}.{}: {}", thread, service, function, message), false);
}

void TZRSingletonLogger::LogServiceStatus(std::string_view thread, std::string_view service,
                                          std::string_view function, bool succeeded) {
  LogServiceMessage(thread, service, function, succeeded ? "Succeeded!" : "Failed!");
}

void TZRSingletonLogger::SetOnAfterLogMessage(AfterLogMessage listener) {
  listener_ = listener ? std::make_shared<const AfterLogMessage>(std::move(listener)) : nullptr;
}

TZRSingletonLogger::Appender TZRSingletonLogger::FollowFile() {
  const MutexLock lock(switching_);
  const Appender log = appender_.load();
  if (!log || log->LookAgain()) return log;
  // The process that made a backup of it may still have to number the new file.
  const FileHandle turn = log->LockAgainstProcesses();
  return Reopen(log);
}

TZRSingletonLogger::Appender TZRSingletonLogger::Reopen(const Appender& moved) {
  auto log = std::make_shared<TZRFileAppender>(moved->FileName());
  try {
    log->OpenForWriting();
  } catch (const std::system_error&) {
    return moved;  // still a place for lines
  }
  file_number_ = LastBackupOf(*log);
  appender_ = log;
  return log;
}

TZRSingletonLogger::Appender TZRSingletonLogger::SplitBackupFile() {
  const MutexLock lock(switching_);
  const Appender full = appender_.load();
  // Another thread may have been faster, or closed the log.
  if (!full || full->Position() <= kMaxFileSize) return full;
  const FileHandle turn = full->LockAgainstProcesses();
  if (!full->LookAgain()) return Reopen(full);  // another process was faster
  full->AppendToFile("TZRSingletonLogger.SplitBackupFile - Splitting backup file");

  const fs::path name = full->FileName();
  auto next = std::make_shared<TZRFileAppender>(name);
  try {
    MoveToBackup(name);
    next->OpenForWriting();
  } catch (const std::system_error& error) {
    next = OpenReplacement("Failed to split backup file", name, FailureNames(name), error.what());
    if (!next->IsOpen()) next = full;  // one long file is better than none
  }
  // Where a long file goes on, the next attempt comes after another 20 MiB.
  if (next->Position() > kMaxFileSize) next->ResetPosition();
  next->AppendToFile(std::to_string(file_number_));
  appender_ = next;
  return next;
}

void TZRSingletonLogger::MoveToBackup(const fs::path& log) {
  const int numbers = std::max<int>(max_files_, 1);
  std::error_code error;
  for (int attempt = 0; attempt < numbers; ++attempt) {
    file_number_ = file_number_ >= numbers ? 1 : file_number_ + 1;
    fs::rename(log, BackupFileName(log, file_number_), error);
    if (!error) return;
  }
  fs::remove(log, error);
  if (error) throw std::system_error(error, "Could not delete file " + log.string());
}

void InitializeLogging() {
  auto& logger = TZRSingletonLogger::GetInstance();
  {
    const MutexLock lock(logger.switching_);
    logger.active_ = true;
  }
  const fs::path program = GetProcessModuleFileName();
  const fs::path library = GetThisModuleFileName();
  std::string name = program.string();
  if (library != program) name += "." + library.filename().string();
  logger.SetFileName(name + ".Startup.log");
  LogMsg("ZRSingletonLogger Initialization");
}

void FinalizeLogging() {
  auto& logger = TZRSingletonLogger::GetInstance();
  LogMsg("ZRSingletonLogger Finalization");
  const MutexLock lock(logger.switching_);
  logger.active_ = false;
  logger.appender_.store(nullptr);
}

void LogMsg(std::string_view message, bool log_memory, bool execute_events) noexcept {
  TZRSingletonLogger::GetInstance().LogMessage(message, log_memory, execute_events);
}

}  // namespace station
