/*
 * Paces background transfers by the time their chunks take. NextChunk runs the controller's
 * Execute, sleeps for the pause it sets and returns a size; Moved hands the measured time to
 * Feedback, whose verdicts the next Execute acts on. The controller keeps a window in segments
 * that doubles in slow start, then moves towards what the estimated capacity carries within the
 * threshold. Transfers with the same name, direction and priority share one PacedLink, and so its
 * window and estimate.
 */
#include "host/channels/adaptive_transfer.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <thread>
#include <tuple>

namespace station {
namespace {

constexpr double kLongestTime = 2000;  // upper end of the scale of delays, in milliseconds
constexpr double kClockTick = 15;      // what is faster says nothing about the link
constexpr int kFirstBackOff = 1000;
constexpr int kLongestBackOff = 5000;

int Round(double value) {
  return static_cast<int>(std::nearbyint(value));
}

}  // namespace

void TZRNetworkTransferEstimator::Execute(int bytes, double milliseconds) {
  if (milliseconds < kClockTick || milliseconds >= 5000) return;  // or the link has stalled
  if (samples_to_come_ > 0) --samples_to_come_;
  // The first three usable samples go in as measured. Afterwards a time within a quarter of the
  // expected one counts as exactly that: at 100 bytes a millisecond, 10000 bytes should take 100
  // ms, so 110 counts as 100, and 300 as 125.
  const double expected = IsAvailable() && capacity_ > 0 ? bytes / capacity_ : milliseconds;
  // A single outlier moves the estimate by a quarter of what was expected; the rest is noise.
  const double sample = milliseconds < 0.75 * expected   ? 0.75 * expected
                        : milliseconds > 1.25 * expected ? 1.25 * expected
                                                         : expected;
  // Both averages start at 0 with equal weights, so their ratio is right from the first sample on:
  // 0.125 * bytes / (0.125 * time).
  smoothed_time_ = 0.875 * smoothed_time_ + 0.125 * sample;
  smoothed_bytes_ = 0.875 * smoothed_bytes_ + 0.125 * bytes;
  capacity_ = smoothed_bytes_ / smoothed_time_;
}

// High, Med and Low give thresholds of 500, 400 and 300 ms and segments of 22187, 11605 and 1024
// bytes.
TZRNetworkTransferController::TZRNetworkTransferController(TZRNetworkTransferPriority priority)
    : threshold_factor_((3 - static_cast<int>(priority)) * 0.05 + 0.15),
      segment_size_(Round((3 - static_cast<int>(priority)) * (32768 - 1024) / 3.0 + 1024)) {
  ResetTransfer();
}

// Keeps the estimator and capacity_, so what was learned about the link outlives a restart.
void TZRNetworkTransferController::ResetTransfer() {
  observed_time_ = 0;
  time_correction_ = 0;
  window_ = 1;
  slow_start_ = true;
  slow_start_delay_ = 0;
  back_off_ = kFirstBackOff;
  bandwidth_changed_ = false;
  probing_ = false;
}

void TZRNetworkTransferController::Execute() {
  pacing_delay_ = 0;
  threshold_ = kLongestTime * threshold_factor_;
  const bool congested = observed_time_ > threshold_;
  if (probing_ && Clock::now() - probing_since_ >= std::chrono::milliseconds(probing_time_)) {
    probing_ = false;
  }
  if (start_over_) {
    ResetTransfer();
    pacing_delay_ = back_off_;
    slow_start_delay_ = Round(threshold_);
  } else if (slow_start_) {
    SlowStart(congested);
  } else {
    AvoidCongestion();
  }
  bytes_to_transfer_ = Round(segment_size_ * window_);
  bandwidth_changed_ = false;
  transfer_started_ = false;
  // Repeated halving in slow start can round the size to 0, with which the transfer would stand
  // still; one segment after a pause replaces it.
  if (bytes_to_transfer_ <= 0) {
    ResetTransfer();
    pacing_delay_ = back_off_;
    slow_start_delay_ = Round(threshold_);
    bytes_to_transfer_ = segment_size_;
  }
}

void TZRNetworkTransferController::SlowStart(bool congested) {
  if (congested || bandwidth_changed_) {
    window_ /= 2;
    if (bandwidth_changed_) Probe();
    slow_start_ = false;
  } else if (!transfer_started_) {
    window_ *= 2;
    pacing_delay_ += slow_start_delay_;
  }
}

void TZRNetworkTransferController::AvoidCongestion() {
  if (bandwidth_changed_ && probing_) {
    window_ = 1;
    pacing_delay_ += probing_time_ / 2;
    Probe();
  } else if (bandwidth_changed_) {
    window_ /= 2;
    if (window_ < 1) {
      window_ = 1;
      // back_off_ grows before it is used, so the first such pause is 2000 ms and later ones at
      // most 5000.
      back_off_ = std::min(back_off_ + 1000, kLongestBackOff);
      pacing_delay_ += back_off_;
    }
    Probe();
  } else if (probing_) {
    pacing_delay_ += probing_time_ / 2;
  } else if (window_ <= 1) {
    slow_start_delay_ = Round(threshold_);
    slow_start_ = true;
  } else {
    // Goes halfway to what fits in the threshold: with Low priority and 100 bytes a millisecond,
    // that is 30000 bytes or 29.3 segments, so a window of 4 becomes about 16.6.
    window_ = (window_ + capacity_ / segment_size_ * threshold_) / 2;
  }
}

void TZRNetworkTransferController::Probe() {
  probing_ = true;
  probing_since_ = Clock::now();
  probing_time_ = std::clamp(Round(2.5 * threshold_), 250, 1000);
}

void TZRNetworkTransferController::Feedback(int bytes, double milliseconds) {
  if (observed_time_ <= 0) {
    // The first chunk after a pause pays for the pause, too; what it took says little.
    if (pacing_delay_ > 0 && estimator_.IsAvailable()) {
      // At 100 bytes a millisecond, 2000 bytes count as 20 ms here, and these 20 are taken off the
      // next chunk's time: 50 measured become 30.
      milliseconds = bytes / capacity_;
      time_correction_ -= milliseconds;
    }
  } else if (time_correction_ != 0) {
    milliseconds = std::max(0.0, milliseconds + time_correction_);
    time_correction_ = 0;
  }
  observed_time_ = milliseconds;
  estimator_.Execute(bytes, observed_time_);
  start_over_ = false;
  if (!estimator_.IsAvailable()) return;

  capacity_ = estimator_.ObservedLinkCapacity();
  const double expected = capacity_ > 0 ? bytes / capacity_ : observed_time_;
  const double congestion =
      expected > 0 && observed_time_ >= kClockTick ? observed_time_ / expected : 1;
  bandwidth_changed_ = congestion > 1.3;
  // For Low, 700 ms where 200 were expected starts over; 500 ms where 200 were expected only marks
  // a change.
  start_over_ = observed_time_ > 2 * threshold_ && congestion > 2;
}

PacedLink* PacedLink::Begin(const std::string& name, TransferDirection direction,
                            TZRNetworkTransferPriority priority) {
  if (priority == TZRNetworkTransferPriority::ZRTransferPriorityForeground) return nullptr;
  static Mutex mutex;
  static std::map<std::tuple<std::string, TransferDirection, TZRNetworkTransferPriority>, PacedLink>
      links;
  MutexLock lock(mutex);
  // A map's elements stay where they are and none is erased here, so the reference stays valid
  // once the lock is released.
  PacedLink& link = links.try_emplace({name, direction, priority}, priority).first->second;
  lock.unlock();
  const MutexLock link_lock(link.mutex_);
  link.controller_.StartTransfer();
  return &link;
}

std::size_t PacedLink::NextChunk(std::size_t most) {
  MutexLock lock(mutex_);
  const auto bytes = [&]() REQUIRES(mutex_) {
    return static_cast<std::size_t>(controller_.BytesToTransfer());
  };
  if (bytes() >= most) return most;
  controller_.Execute();
  const std::size_t chunk = std::min(bytes(), most);
  const std::chrono::milliseconds pause(controller_.PacingDelay());
  lock.unlock();
  std::this_thread::sleep_for(pause);
  return chunk;
}

void PacedLink::Moved(std::size_t bytes, std::chrono::duration<double, std::milli> time) {
  const MutexLock lock(mutex_);
  controller_.Feedback(static_cast<int>(bytes), time.count());
}

void PacedLink::ResetTransfer() {
  const MutexLock lock(mutex_);
  controller_.ResetTransfer();
}

}  // namespace station
