#pragma once

#include <chrono>
#include <cstddef>

namespace station {

// Slows a transfer down for the sake of others. Transports ask it before each chunk and tell it
// afterwards how long that took.
class TransferPace {
 public:
  virtual ~TransferPace() = default;

  // Bytes to move next, 1 to `most`; may pause before it returns.
  virtual std::size_t NextChunk(std::size_t most) = 0;
  virtual void Moved(std::size_t bytes, std::chrono::duration<double, std::milli> time) = 0;
};

// Moves `bytes` with `move(chunk)`, paced where there is a pace.
template <typename Move>
void MovePaced(std::size_t bytes, TransferPace* pace, Move&& move) {
  if (!pace) return move(bytes);
  while (bytes > 0) {
    const std::size_t chunk = pace->NextChunk(bytes);
    const auto start = std::chrono::steady_clock::now();
    move(chunk);
    pace->Moved(chunk, std::chrono::steady_clock::now() - start);
    bytes -= chunk;
  }
}

}  // namespace station
