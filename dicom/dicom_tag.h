#pragma once

#include <compare>
#include <cstdint>
#include <string_view>

namespace station {

// Names an attribute of a DICOM data set.
struct DcmTagKey {
  std::uint16_t Group = 0;
  std::uint16_t Element = 0;

  constexpr auto operator<=>(const DcmTagKey&) const = default;
};

// Reads a tag of the field mapping: "00100010" or "0010,0010". Throws EConvertError on anything
// else.
DcmTagKey StrToTag(std::string_view text);

}  // namespace station
