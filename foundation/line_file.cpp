#include "foundation/line_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <string>
#include <system_error>
#include <thread>

namespace station {
namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

int ReadLogFileNumber(int file) {
  std::array<char, 128> bytes;
  const ssize_t size = ::pread(file, bytes.data(), bytes.size(), 0);
  if (size <= static_cast<ssize_t>(kByteOrderMark.size())) return 0;
  std::string_view line(bytes.data(), size);
  line.remove_prefix(kByteOrderMark.size());
  const auto end = line.find('\r');
  if (end == line.npos) return 0;
  int number = 0;
  const auto [rest, error] = std::from_chars(line.data(), line.data() + end, number);
  return error == std::errc() && rest == line.data() + end ? number : 0;
}

}  // namespace

TZRFileAppender::TZRFileAppender(std::filesystem::path file_name)
    : file_name_(std::move(file_name)) {}

void TZRFileAppender::OpenForWriting() {
  Close();
  log_file_number_ = 0;

  const auto open = [this](int flags) {
    return FileHandle(::open(file_name_.c_str(), O_RDWR | O_APPEND | O_CLOEXEC | flags, 0640));
  };
  FileHandle file = open(0);
  if (!file && errno == ENOENT && file_name_.has_parent_path()) {
    std::error_code ignored;  // the second attempt tells what is wrong
    std::filesystem::create_directories(file_name_.parent_path(), ignored);
    file = open(O_CREAT);
  }
  struct stat status;
  if (!file || ::fstat(file.Get(), &status) != 0) {
    throw std::system_error(errno, std::generic_category(),
                            "Could not create or open file " + file_name_.string());
  }
  log_file_number_ = ReadLogFileNumber(file.Get());
  is_plain_ = S_ISREG(status.st_mode);
  position_ = status.st_size;
  skipped_ = 0;
  file_ = std::move(file);
  if (is_plain_ && status.st_size == 0) AppendUTF8TextToFile(kByteOrderMark);
}

void TZRFileAppender::AppendToFile(std::string_view text) {
  std::string line;
  line.reserve(text.size() + 2);
  line.append(text).append("\r\n");
  AppendUTF8TextToFile(line);
}

void TZRFileAppender::AppendUTF8TextToFile(std::string_view text) {
  if (!file_) return;
  const std::size_t written = file_.Write(text);
  if (is_plain_) position_.fetch_add(written, std::memory_order_relaxed);
}

void TZRFileAppender::ResetPosition() {
  skipped_ += position_.exchange(0);
}

bool TZRFileAppender::LookAgain() {
  struct stat own, named;
  if (!is_plain_ || ::fstat(file_.Get(), &own) != 0) return true;
  position_ = own.st_size - std::min<std::uint64_t>(skipped_, own.st_size);
  return ::stat(file_name_.c_str(), &named) == 0 && named.st_ino == own.st_ino &&
         named.st_dev == own.st_dev;
}

FileHandle TZRFileAppender::LockAgainstProcesses() const {
  // Not of the file: others may hold one that was moved away before.
  const std::filesystem::path folder =
      file_name_.has_parent_path() ? file_name_.parent_path() : ".";
  FileHandle lock(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  // Somebody else may hold the folder for good, which mustn't keep the whole program waiting.
  for (int i = 0; i < 100; ++i) {
    if (::flock(lock.Get(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return lock;
}

void TZRFileAppender::FlushLogFile() {
  if (file_) ::fdatasync(file_.Get());
}

void TZRFileAppender::Close() {
  file_.Close();
}

}  // namespace station
