#pragma once

#include <cstddef>
#include <list>
#include <memory>
#include <string>

#include "dicom/image/image.h"
#include "platform/lock.h"

namespace station {

// Films whose frames were asked for lately. Opening one takes the longer the more frames it has,
// and whoever plays it asks for one after the other.
class OpenFilms {
 public:
  explicit OpenFilms(std::size_t most_frames) : most_frames_(most_frames) {}

  // An image belongs to one thread: nobody else gets it while this pointer lives. Null where no
  // film of that name is there, or only ones that are in use.
  std::shared_ptr<TZRDicomImage> Borrow(const std::string& name);

  // Keeps a film that the caller has opened, from when the returned pointer ends. Without a name,
  // and for a single frame, that is the image itself.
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
