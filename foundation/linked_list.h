#pragma once

#include <algorithm>
#include <deque>
#include <memory>
#include <utility>

#include "platform/lock.h"

namespace station {

// A queue between threads. Taking from an empty one returns at once, without an element.
template <typename T>
class TZRThreadSafeInterfaceLinkedList {
 public:
  void Enqueue(std::shared_ptr<T> item) {
    const MutexLock lock(mutex_);
    items_.push_back(std::move(item));
  }
  // The oldest item; null when there is none.
  std::shared_ptr<T> Dequeue() {
    const MutexLock lock(mutex_);
    if (items_.empty()) return nullptr;
    std::shared_ptr<T> item = std::move(items_.front());
    items_.pop_front();
    return item;
  }
  // The oldest item for which the predicate holds, which stays; null when there is none. The
  // predicate must not use the list.
  template <typename Predicate>
  std::shared_ptr<T> Find(Predicate predicate) const {
    const MutexLock lock(mutex_);
    const auto item = std::ranges::find_if(items_, [&](const auto& i) { return predicate(*i); });
    return item == items_.end() ? nullptr : *item;
  }
  void Clear() {
    // What the items do when they end happens outside of the lock.
    std::deque<std::shared_ptr<T>> items;
    const MutexLock lock(mutex_);
    items.swap(items_);
  }
  int GetCount() const {
    const MutexLock lock(mutex_);
    return static_cast<int>(items_.size());
  }

 private:
  mutable Mutex mutex_;
  std::deque<std::shared_ptr<T>> items_ GUARDED_BY(mutex_);
};

}  // namespace station
