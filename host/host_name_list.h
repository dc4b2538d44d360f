#pragma once

#include <algorithm>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace station {

// The computers whose calls are being served, by the thread that serves them.
class TZRSingletonHostNameList {
 public:
  static TZRSingletonHostNameList& GetInstance() {
    static TZRSingletonHostNameList list;
    return list;
  }

  void Add(std::thread::id thread, std::string host_name) {
    const std::lock_guard lock(mutex_);
    items_.push_back({thread, std::move(host_name)});
  }
  // Of several hosts of one thread, the one added first is found, and removed.
  std::optional<std::string> FindItem(std::thread::id thread) const {
    const std::lock_guard lock(mutex_);
    const auto item = std::ranges::find(items_, thread, &Item::thread);
    return item == items_.end() ? std::nullopt : std::optional(item->host_name);
  }
  void Remove(std::thread::id thread) {
    const std::lock_guard lock(mutex_);
    const auto item = std::ranges::find(items_, thread, &Item::thread);
    if (item != items_.end()) items_.erase(item);
  }
  void Clear() {
    const std::lock_guard lock(mutex_);
    items_.clear();
  }

 private:
  struct Item {
    std::thread::id thread;
    std::string host_name;
  };

  mutable std::mutex mutex_;
  std::vector<Item> items_;
};

}  // namespace station
