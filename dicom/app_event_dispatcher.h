#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "dicom/pstate/displayed_area.h"
#include "host/command_dispatcher.h"
#include "platform/exported.h"
#include "platform/lock.h"

namespace station {

class TZRDicomMGImage;
class TZRSpineLabelingModel;
struct TImageInfoItem;
struct TImageSeriesInfoItem;

// An event that all threads may hook and fire. Handlers run on the thread that fires, several at a
// time where several threads do; what they work on must outlive that.
template <typename... Args>
class ApplicationEvent {
 public:
  using Handler = typename TZREvent<Args...>::Handler;

  [[nodiscard]] Subscription Hook(Handler handler) {
    auto hooked = std::make_shared<const Handler>(std::move(handler));
    const MutexLock lock(mutex_);
    std::erase_if(handlers_, [](const auto& each) { return each.expired(); });
    handlers_.push_back(hooked);
    return hooked;
  }

  // In the order in which they were hooked. One that another handler has unhooked isn't called.
  void Fire(Args... args) const {
    for (const auto& hooked : Handlers()) {
      if (const auto handler = hooked.lock()) (*handler)(args...);
    }
  }

  std::size_t HandlerCount() const {
    return std::ranges::count_if(Handlers(), [](const auto& each) { return !each.expired(); });
  }

 private:
  std::vector<std::weak_ptr<const Handler>> Handlers() const {
    const MutexLock lock(mutex_);
    return handlers_;
  }

  mutable Mutex mutex_;
  std::vector<std::weak_ptr<const Handler>> handlers_ GUARDED_BY(mutex_);
};

// Brings commands to the components that carry them out, and tells what happens in the application
// to components that don't know each other.
class VEXDRA_EXPORTED TAppEventDispatcher : public TZRBaseEventDispatcher {
 public:
  static TAppEventDispatcher& GetInstance();

  // The host tells of other monitors, or of a monitor that is divided otherwise.
  ApplicationEvent<> EventMonitorBreaksChanged;
  ApplicationEvent<TZRSpineLabelingModel&> EventSpineLabelingRefreshDisplay;
  ApplicationEvent<TZRSpineLabelingModel&> EventSpineLabelingAttributeChanged;
  ApplicationEvent<> EventSpineLabelingVertebraChanged;

  // A picture of a mammogram opens. Listeners that know better than the station may change at which
  // side it lies, and how it is turned (degrees clockwise) and then flipped.
  ApplicationEvent<const TZRDicomMGImage&, TZRPresentationAlignment&> EventGetMGAlignments;
  ApplicationEvent<const TZRDicomMGImage&, int&, bool&> EventFixMGImageOrientation;

  // A series was divided: the rule ("Multi Echo"), a new part, and its first image. It comes only
  // where that happens, in the station's own library: front ends get the parts as frame sets.
  ApplicationEvent<const std::string&, TImageSeriesInfoItem&, const TImageInfoItem&>
      EventCreatedNewFrameSet;

 private:
  TAppEventDispatcher() = default;
};

}  // namespace station
