#include "services/images/open_films.h"

#include <algorithm>
#include <cassert>
#include <utility>

namespace station {

std::shared_ptr<TZRDicomImage> OpenFilms::Borrow(const std::string& name) {
  if (name.empty()) return nullptr;
  MutexLock lock(mutex_);
  const auto found = std::ranges::find(idle_, name, &Film::name);
  if (found == idle_.end()) return nullptr;
  Film film = std::move(*found);
  idle_.erase(found);
  idle_frames_ -= film.frames;
  lock.unlock();
  return Lend(std::move(film));
}

std::shared_ptr<TZRDicomImage> OpenFilms::Keep(std::string name,
                                               std::shared_ptr<TZRDicomImage> film) {
  const int frames = film->ImageAttribute.NumberOfFrames();
  if (name.empty() || frames < 2) return film;
  return Lend({std::move(name), std::move(film), static_cast<std::size_t>(frames)});
}

std::shared_ptr<TZRDicomImage> OpenFilms::Lend(Film film) {
  TZRDicomImage* const image = film.image.get();
  return {image, [this, film = std::move(film)](TZRDicomImage*) { TakeBack(film); }};
}

void OpenFilms::TakeBack(Film film) {
  assert(film.image.use_count() == 2);  // with the lent pointer's: nobody else may use it
  std::list<Film> dropped;              // closed without the lock
  const MutexLock lock(mutex_);
  idle_frames_ += film.frames;
  idle_.push_front(std::move(film));
  while (idle_frames_ > most_frames_ && !idle_.empty()) {
    idle_frames_ -= idle_.back().frames;
    dropped.splice(dropped.end(), idle_, std::prev(idle_.end()));
  }
}

OpenFilms& GlobalOpenFilms() {
  static OpenFilms films(100'000);
  return films;
}

}  // namespace station
