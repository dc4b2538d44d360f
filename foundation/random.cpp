#include "foundation/random.h"

#include <chrono>

namespace station {

TZRSingleThreadRandomGenerator::TZRSingleThreadRandomGenerator() {
  using namespace std::chrono;
  const auto now = floor<milliseconds>(system_clock::now());
  seed_ = static_cast<std::uint32_t>((now - floor<days>(now)).count());
}

std::int32_t TZRSingleThreadRandomGenerator::Random(std::int32_t range) {
  seed_ = seed_ * 134775813 + 1;
  return static_cast<std::int32_t>(static_cast<std::int64_t>(seed_) * range / 4294967296);
}

}  // namespace station
