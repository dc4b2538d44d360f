#include "ostravellin/video_decoder.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <utility>
#include <vector>

#include "ostravellin/film.h"
#include "ostravellin/packets.h"
#include "ostravellin/scaler.h"

namespace ostravellin {
namespace {

using Clock = std::chrono::steady_clock;

struct OpenFilm {
  QuennicVideo video;
  std::unique_ptr<Film> film;
  Clock::time_point last_use;
};

// Films wait here for the next of their pictures to be asked for. A thread that decodes takes one
// out.
class WaitingFilms {
 public:
  std::unique_ptr<Film> Take(const QuennicVideo& video) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find_if(films_, [&](const OpenFilm& film) {
      return film.video.length == video.length &&
             std::ranges::equal(film.video.identity, video.identity);
    });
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

}  // namespace

void DecodeVideoFrame(_DcmFileFormatHnd* object, int number, std::uint8_t* pixels) {
  DcmItem* const dataset = DCMGetDICOMDataset(object);
  const int rows = DCMGetDICOMTagUint16(dataset, 0x0028, 0x0010);
  const int columns = DCMGetDICOMTagUint16(dataset, 0x0028, 0x0011);
  constexpr int kLargest = 16384;  // damaged objects would ask for gigabytes
  if (!pixels || number < 0 || rows < 1 || rows > kLargest || columns < 1 || columns > kLargest) {
    throw std::invalid_argument("No frame is asked for that a video can have");
  }

  // Never destroyed: decoders have threads, which are gone when the process ends.
  static WaitingFilms& waiting = *new WaitingFilms;
  QuennicVideo video;
  DCMDescribeVideo(object, &video);
  std::unique_ptr<Film> film = waiting.Take(video);
  if (film) {
    film->ReadFrom(object);
  } else {
    film = std::make_unique<Film>(VideoSource(object));
  }
  CopyColors(film->Picture(number), columns, rows, pixels);
  film->ReadFrom(nullptr);
  const bool is_known = std::ranges::any_of(video.identity, std::identity());
  if (is_known) waiting.Keep({video, std::move(film), Clock::now()});
}

}  // namespace ostravellin
