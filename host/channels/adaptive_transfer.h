#pragma once

#include <chrono>
#include <string>

#include "platform/lock.h"
#include "platform/transfer_pace.h"

namespace station {

// How much a transfer yields to others. Foreground transfers are never slowed down.
enum class TZRNetworkTransferPriority {
  ZRTransferPriorityForeground,
  ZRTransferPriorityBackgroundHigh,
  ZRTransferPriorityBackgroundMed,
  ZRTransferPriorityBackgroundLow,
};

enum class TransferDirection { Download, Upload };

// Estimates the capacity of a link from the chunks sent over it.
class TZRNetworkTransferEstimator {
 public:
  void Execute(int bytes, double milliseconds);

  bool IsAvailable() const { return samples_to_come_ == 0; }
  double ObservedLinkCapacity() const { return capacity_; }  // bytes a millisecond

 private:
  double smoothed_time_ = 0;
  double smoothed_bytes_ = 0;
  double capacity_ = 0;
  int samples_to_come_ = 4;
};

// Decides how much a background transfer sends next, and after what pause. Chunks grow as long as
// they arrive quickly. When they slow down or the link's capacity drops, others are using it, and
// the chunks shrink: the lower the priority, the sooner.
class TZRNetworkTransferController {
 public:
  explicit TZRNetworkTransferController(TZRNetworkTransferPriority priority);

  // To be called before the first chunk of a transfer.
  void StartTransfer() { transfer_started_ = true; }
  // Determines the size of the next chunk and the pause before it.
  void Execute();
  // To be called after each chunk, with the time that it took.
  void Feedback(int bytes, double milliseconds);
  // To be called after a time-out: starts over with small chunks.
  void ResetTransfer();

  int BytesToTransfer() const { return bytes_to_transfer_; }
  int PacingDelay() const { return pacing_delay_; }  // milliseconds

 private:
  using Clock = std::chrono::steady_clock;

  void SlowStart(bool congested);
  void AvoidCongestion();
  void Probe();

  const double threshold_factor_;
  const int segment_size_;
  TZRNetworkTransferEstimator estimator_;
  double capacity_ = 0;  // as last estimated
  double observed_time_ = 0;
  double time_correction_ = 0;
  double threshold_ = 0;  // what a chunk takes at most on a free link, in milliseconds
  double window_ = 1;     // in segments
  int bytes_to_transfer_ = 0;
  int pacing_delay_ = 0;
  int slow_start_delay_ = 0;
  int back_off_ = 0;
  bool slow_start_ = true;
  bool transfer_started_ = false;
  bool bandwidth_changed_ = false;
  bool start_over_ = false;
  // After a change, the link is only watched for a while.
  bool probing_ = false;
  Clock::time_point probing_since_;
  int probing_time_ = 0;
};

// Paces all transfers of one priority and direction over one link. Thread-safe; a thread that
// pauses doesn't delay others.
class PacedLink : public TransferPace {
 public:
  explicit PacedLink(TZRNetworkTransferPriority priority) : controller_(priority) {}

  // Begins a transfer. Links live as long as the process. Returns null for foreground transfers.
  static PacedLink* Begin(const std::string& name, TransferDirection direction,
                          TZRNetworkTransferPriority priority);

  std::size_t NextChunk(std::size_t most) override;
  void Moved(std::size_t bytes, std::chrono::duration<double, std::milli> time) override;
  void ResetTransfer();

 private:
  Mutex mutex_;
  TZRNetworkTransferController controller_ GUARDED_BY(mutex_);
};

}  // namespace station
