#pragma once

#include <cstddef>
#include <list>
#include <memory>
#include <string>

#include "dicom/image/image.h"
#include "platform/lock.h"

namespace station {

// Recently opened films. Opening one takes longer the more frames it has, and a front end that
// plays it asks for each of them.
class OpenFilms {
 public:
  explicit OpenFilms(std::size_t most_frames) : most_frames_(most_frames) {}

  // Lends an idle film of this name. No other caller gets it while the returned pointer lives,
  // since an image belongs to one thread. Null if there is none.
  std::shared_ptr<TZRDicomImage> Borrow(const std::string& name);

  // Takes over a film that the caller has opened. Others can borrow it once the returned pointer is
  // gone. Images without a name or with a single frame aren't kept.
  std::shared_ptr<TZRDicomImage> Keep(std::string name, std::shared_ptr<TZRDicomImage> film);

 private:
  struct Film {
    std::string name;
    std::shared_ptr<TZRDicomImage> image;
    std::size_t frames;
  };
  std::shared_ptr<TZRDicomImage> Lend(Film film);
  void TakeBack(Film film);

  const std::size_t most_frames_;
  Mutex mutex_;
  std::list<Film> idle_ GUARDED_BY(mutex_);  // the one used last first
  std::size_t idle_frames_ GUARDED_BY(mutex_) = 0;
};

// The station's own.
OpenFilms& GlobalOpenFilms();

}  // namespace station
