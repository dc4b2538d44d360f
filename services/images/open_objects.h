#pragma once

#include <algorithm>
#include <cassert>
#include <cstddef>
#include <list>
#include <memory>
#include <string>
#include <utility>

#include "platform/lock.h"

namespace station {

// Recently opened objects. Opening one takes longer the more images it has or names, and a front
// end asks for it with each of them.
template <class T>
class OpenObjects {
 public:
  explicit OpenObjects(std::size_t most_images) : most_images_(most_images) {}

  // Lends an idle object of this name. No other caller gets it while the returned pointer lives,
  // since an object belongs to one thread. Null if there is none.
  std::shared_ptr<T> Borrow(const std::string& name) {
    if (name.empty()) return nullptr;
    MutexLock lock(mutex_);
    const auto found = std::ranges::find(idle_, name, &Opened::name);
    if (found == idle_.end()) return nullptr;
    Opened opened = std::move(*found);
    idle_.erase(found);
    idle_images_ -= opened.images;
    lock.unlock();
    return Lend(std::move(opened));
  }

  // Takes over an object that the caller has opened. Others can borrow it once the returned pointer
  // is gone. Those without a name aren't kept.
  std::shared_ptr<T> Keep(std::string name, std::shared_ptr<T> object, std::size_t images) {
    if (name.empty()) return object;
    return Lend({std::move(name), std::move(object), images + kFile});
  }

 private:
  // Each object keeps its file open, and some processes may have no more than a thousand. A file
  // counts as so many images.
  static constexpr std::size_t kFile = 200;

  struct Opened {
    std::string name;
    std::shared_ptr<T> object;
    std::size_t images;
  };

  std::shared_ptr<T> Lend(Opened opened) {
    T* const object = opened.object.get();
    return {object, [this, opened = std::move(opened)](T*) { TakeBack(opened); }};
  }

  void TakeBack(Opened opened) {
    assert(opened.object.use_count() == 2);  // with the lent pointer's: nobody else may use it
    std::list<Opened> dropped;               // closed without the lock
    const MutexLock lock(mutex_);
    idle_images_ += opened.images;
    idle_.push_front(std::move(opened));
    while (idle_images_ > most_images_ && !idle_.empty()) {
      idle_images_ -= idle_.back().images;
      dropped.splice(dropped.end(), idle_, std::prev(idle_.end()));
    }
  }

  const std::size_t most_images_;
  Mutex mutex_;
  std::list<Opened> idle_ GUARDED_BY(mutex_);  // the one used last first
  std::size_t idle_images_ GUARDED_BY(mutex_) = 0;
};

}  // namespace station
