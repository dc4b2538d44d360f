/*
 * Turns an exchange's byte counts into OnProgress events and, at its end, into DispatchSpeedInfo.
 * Sending is reported from the constructor on, and Received and End call Sent first, so the end of
 * sending comes before any event about the answer.
 */
#include "host/channels/exchange_progress.h"

namespace station {

using enum TProgressType;
using enum TProgressDirection;

ExchangeProgress::ExchangeProgress(TransportChannel& channel, std::uint64_t request_size)
    : channel_(channel), request_size_(request_size) {
  Tell(ptStart, pdSending, 0, request_size_);
}

void ExchangeProgress::Sent() {
  if (is_sent_) return;
  is_sent_ = true;
  sent_ = Clock::now();
  Tell(ptDone, pdSending, 0, request_size_);
}

void ExchangeProgress::Received(std::uint64_t bytes, std::uint64_t size) {
  // Also holds while the request is still leaving and nothing has arrived, so Sent isn't called
  // too early.
  if (bytes == received_) return;
  Sent();
  if (received_ == 0 && size > 0) Tell(ptStart, pdReceiving, 0, size);
  received_ = bytes;
  Tell(ptInProgress, pdReceiving, bytes, size);
}

void ExchangeProgress::End() {
  Sent();
  Tell(ptDone, pdReceiving, 0, 0);
  if (!channel_.CalcDispatchSpeed) return;
  const auto milliseconds = [](Clock::duration time) {
    return static_cast<std::uint32_t>(
        std::chrono::duration_cast<std::chrono::milliseconds>(time).count());
  };
  // The receiving time runs from the moment of Sent, so it includes the server's work on the
  // request.
  channel_.DispatchSpeedInfo = {.SendDataSize = static_cast<std::int32_t>(request_size_),
                                .SendTickSpan = milliseconds(sent_ - start_),
                                .ReceiveDataSize = static_cast<std::int32_t>(received_),
                                .ReceiveTickSpan = milliseconds(Clock::now() - sent_)};
}

void ExchangeProgress::Tell(TProgressType type, TProgressDirection direction, std::uint64_t bytes,
                            std::uint64_t size) const {
  if (!channel_.OnProgress) return;
  channel_.OnProgress(type, direction, static_cast<std::int64_t>(bytes),
                      static_cast<std::int64_t>(size));
}

}  // namespace station
