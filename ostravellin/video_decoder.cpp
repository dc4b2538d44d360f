#include "ostravellin/video_decoder.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "ostravellin/film.h"
#include "ostravellin/packets.h"
#include "ostravellin/scaler.h"

namespace ostravellin {
namespace {

using Clock = std::chrono::steady_clock;

// What tells that a file is still the same.
struct FileState {
  dev_t device;
  ino_t inode;
  off_t size;
  std::int64_t seconds, nanoseconds;

  explicit FileState(const std::string& file) {
    struct stat status {};
    if (::stat(file.c_str(), &status) != 0) throw std::runtime_error("No file " + file);
    device = status.st_dev;
    inode = status.st_ino;
    size = status.st_size;
    seconds = status.st_mtim.tv_sec;
    nanoseconds = status.st_mtim.tv_nsec;
  }
  bool operator==(const FileState&) const = default;
};

struct OpenFilm {
  FileState file;
  std::vector<FileRange> parts;
  std::unique_ptr<Film> film;
  Clock::time_point last_use;
};

// Films wait here for the next of their pictures to be asked for. Whoever decodes takes one out.
class WaitingFilms {
 public:
  std::unique_ptr<Film> Take(const FileState& file, const std::vector<FileRange>& parts) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find_if(
        films_, [&](const OpenFilm& film) { return film.file == file && film.parts == parts; });
    if (found == films_.end()) return nullptr;
    std::unique_ptr<Film> film = std::move(found->film);
    films_.erase(found);
    return film;
  }

  void Keep(OpenFilm film) {
    // A decoder of large pictures holds some hundred megabytes.
    constexpr std::size_t kMost = 4;
    constexpr auto kLongest = std::chrono::minutes(1);
    std::vector<OpenFilm> gone;  // freed without the lock
    const std::lock_guard lock(mutex_);
    const auto is_old = [&](const OpenFilm& other) {
      return film.last_use - other.last_use > kLongest;
    };
    while (!films_.empty() && (films_.size() >= kMost || is_old(films_.front()))) {
      gone.push_back(std::move(films_.front()));
      films_.erase(films_.begin());
    }
    films_.push_back(std::move(film));
  }

 private:
  std::mutex mutex_;             // guards films_
  std::vector<OpenFilm> films_;  // the one that has waited longest first
};

std::vector<std::uint8_t> Scale(const AVFrame& picture, int width, int height) {
  // The scaler may write some bytes behind a row.
  std::vector<std::uint8_t> pixels(std::size_t(width) * height * 3 + 64);
  const FrameOwner scaled(av_frame_alloc());
  scaled->format = AV_PIX_FMT_RGB24;
  scaled->width = width;
  scaled->height = height;
  scaled->data[0] = pixels.data();
  scaled->linesize[0] = width * 3;
  Scaler().Scale(picture, *scaled);
  return pixels;
}

}  // namespace

std::vector<std::uint8_t> DecodeVideoFrame(const std::string& file,
                                           const std::vector<FileRange>& video, int number,
                                           int width, int height) {
  // Never destroyed: decoders have threads, which are gone when the process ends.
  static WaitingFilms& waiting = *new WaitingFilms;
  const FileState state(file);
  std::unique_ptr<Film> film = waiting.Take(state, video);
  if (!film) film = std::make_unique<Film>(file, video);
  std::vector<std::uint8_t> pixels = Scale(film->Picture(number), width, height);
  waiting.Keep({state, video, std::move(film), Clock::now()});
  return pixels;
}

}  // namespace ostravellin
