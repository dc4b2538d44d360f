#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "platform/lock.h"

namespace station {

// The computers whose calls are being served, by serving thread.
class TZRSingletonHostNameList {
 public:
  static TZRSingletonHostNameList& GetInstance() {
    static TZRSingletonHostNameList list;
    return list;
  }

  void Add(std::thread::id thread, std::string host_name) {
    const MutexLock lock(mutex_);
    items_.push_back({thread, std::move(host_name)});
  }
  // With several hosts for one thread, these find and remove the one added first.
  std::optional<std::string> FindItem(std::thread::id thread) const {
    const MutexLock lock(mutex_);
    const auto item = std::ranges::find(items_, thread, &Item::thread);
    return item == items_.end() ? std::nullopt : std::optional(item->host_name);
  }
  void Remove(std::thread::id thread) {
    const MutexLock lock(mutex_);
    const auto item = std::ranges::find(items_, thread, &Item::thread);
    if (item != items_.end()) items_.erase(item);
  }
  void Clear() {
    const MutexLock lock(mutex_);
    items_.clear();
  }

 private:
  struct Item {
    std::thread::id thread;
    std::string host_name;
  };

  mutable Mutex mutex_;
  std::vector<Item> items_ GUARDED_BY(mutex_);
};

}  // namespace station
