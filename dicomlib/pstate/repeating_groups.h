#pragma once

#include <array>
#include <cstdint>

namespace quennic {

// Overlays lie in the groups 0x6000, 0x6002 ... 0x601E of an object, curves in 0x5000 ... 0x501E.
inline constexpr std::uint16_t kFirstOverlayGroup = 0x6000;
inline constexpr std::uint16_t kFirstCurveGroup = 0x5000;

constexpr std::array<std::uint16_t, 16> repeating_groups(std::uint16_t first) {
  std::array<std::uint16_t, 16> groups{};
  for (std::uint16_t& group : groups) {
    group = first;
    first += 2;
  }
  return groups;
}

// Odd groups between them would be private ones.
constexpr bool is_repeating_group(std::uint16_t group, std::uint16_t first) {
  return group >= first && group < first + 0x20 && group % 2 == 0;
}

}  // namespace quennic
