#include "dicom/dicom_tag.h"

#include <string>

#include "foundation/encoding.h"

namespace station {

DcmTagKey StrToTag(std::string_view text) {
  std::string digits(text);
  if (digits.size() == 9 && digits[4] == ',') digits.erase(4, 1);
  if (digits.size() != 8) throw EConvertError("\"" + std::string(text) + "\" is no DICOM tag");
  const auto bytes = DecodeHex(digits);
  const auto number = [&](int i) {
    return static_cast<std::uint16_t>(std::to_integer<int>(bytes[i]) << 8 |
                                      std::to_integer<int>(bytes[i + 1]));
  };
  return {number(0), number(2)};
}

}  // namespace station
