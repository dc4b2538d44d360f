#pragma once

#include <chrono>
#include <cstdint>

#include "platform/rpc/transport_channel.h"

namespace station {

// Reports how far a channel's exchange is to its listeners, and notes how long that takes.
class ExchangeProgress {
 public:
  ExchangeProgress(TransportChannel& channel, std::uint64_t request_size);

  // The whole request has left.
  void Sent();
  // Of the answer, whose size is 0 as long as it isn't known.
  void Received(std::uint64_t bytes, std::uint64_t size);
  void End();

 private:
  using Clock = std::chrono::steady_clock;

  void Tell(TProgressType type, TProgressDirection direction, std::uint64_t bytes,
            std::uint64_t size) const;

  TransportChannel& channel_;
  const std::uint64_t request_size_;
  std::uint64_t received_ = 0;
  bool is_sent_ = false;
  const Clock::time_point start_ = Clock::now();
  Clock::time_point sent_;
};

}  // namespace station
