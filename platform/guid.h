#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/exported.h"

namespace station {

// Identifies a session, among other things. All zero stands for none.
struct VEXDRA_EXPORTED Guid {
  // As in memory and in messages: the first three groups are little-endian.
  std::array<std::uint8_t, 16> bytes{};

  static Guid New();  // random
  // With or without braces, in either case; nothing when it is no GUID.
  static std::optional<Guid> FromText(std::string_view text);

  std::string Text() const;  // "{0F0E0D0C-...}"
  bool IsNull() const { return *this == Guid{}; }
  bool operator==(const Guid&) const = default;
};

}  // namespace station
