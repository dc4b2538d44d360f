#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <utility>
#include <vector>

namespace station {

// Keeps a handler hooked for as long as it lives, usually as a member of the object that the
// handler works on.
using Subscription = std::shared_ptr<const void>;

// Calls all its handlers when something has happened. It belongs to one thread. Handlers may hook,
// unhook and fire again while it fires: an unhooked handler is not called any more, a new one is
// called from the next firing on.
template <typename... Args>
class TZREvent {
 public:
  using Handler = std::function<void(Args...)>;

  [[nodiscard]] Subscription Hook(Handler handler) {
    if (firings_ == 0) ForgetEnded();  // an event that never fires doesn't grow
    auto hooked = std::make_shared<Hooked>(std::move(handler));
    handlers_.push_back(hooked);
    // While a handler runs, it is still there after its subscription has ended.
    return Subscription(hooked.get(), [hooked](const void*) mutable {
      hooked->is_ended = true;
      hooked.reset();
    });
  }

  // Also ends a firing that is going on.
  void UnhookAll() {
    for (const auto& handler : handlers_) {
      if (const auto hooked = handler.lock()) hooked->is_ended = true;
    }
  }

  // Calls the handlers in the order in which they were hooked. What one of them throws reaches the
  // caller, and the ones after it are not called.
  void Fire(Args... args) {
    const Firing firing(*this);
    const std::size_t count = handlers_.size();
    for (std::size_t i = 0; i < count; ++i) {
      if (const auto hooked = Current(handlers_[i])) hooked->handler(args...);
    }
  }

  std::size_t HandlerCount() const {
    return std::ranges::count_if(handlers_, [](const auto& handler) { return !!Current(handler); });
  }

 private:
  struct Hooked {
    explicit Hooked(Handler handler) : handler(std::move(handler)) {}
    const Handler handler;
    bool is_ended = false;
  };

  // Null for one that has been unhooked.
  static std::shared_ptr<const Hooked> Current(const std::weak_ptr<Hooked>& handler) {
    auto hooked = handler.lock();
    return hooked && !hooked->is_ended ? hooked : nullptr;
  }

  void ForgetEnded() {
    std::erase_if(handlers_, [](const auto& handler) { return !Current(handler); });
  }

  // Handlers keep their places while any loop runs over them.
  struct Firing {
    explicit Firing(TZREvent& event) : event(event) { ++event.firings_; }
    ~Firing() {
      if (--event.firings_ == 0) event.ForgetEnded();
    }
    TZREvent& event;
  };

  std::vector<std::weak_ptr<Hooked>> handlers_;
  int firings_ = 0;
};

// Events by key: a DICOM tag whose attribute changed, for example.
template <typename Key, typename... Args>
class TZREventManager {
 public:
  using Handler = typename TZREvent<Args...>::Handler;

  [[nodiscard]] Subscription RegisterEvent(const Key& key, Handler handler) {
    return events_[key].Hook(std::move(handler));
  }

  void FireEvents(const Key& key, Args... args) {
    if (const auto event = events_.find(key); event != events_.end()) event->second.Fire(args...);
  }

 private:
  std::map<Key, TZREvent<Args...>> events_;
};

}  // namespace station
