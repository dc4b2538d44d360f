/*
 * Holds one appender for the whole process, empty until the log is started, and puts the local
 * time before each line.
 */
#include "installer/install_log.h"

#include <array>
#include <ctime>
#include <optional>
#include <string>

#include "foundation/line_file.h"

namespace station {
namespace {

std::optional<TZRFileAppender> log_file;

}  // namespace

void StartInstallLog(const std::filesystem::path& file) {
  log_file.emplace(file).OpenForWriting();
}

void LogInstall(std::string_view line) {
  if (!log_file) return;
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  // 20 characters with a four-digit year; strftime doesn't count the closing null.
  std::array<char, 32> time;
  const std::size_t length = std::strftime(time.data(), time.size(), "%F %T ", &local);
  log_file->AppendToFile(std::string(time.data(), length).append(line));
}

}  // namespace station
