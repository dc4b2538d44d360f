#include "data/dicomtypes/address.h"

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>
#include <vector>

#include "foundation/text.h"

namespace station {

TDicomAddress TDicomAddress::FromFullAddress(std::string_view text) {
  std::vector<std::string> parts;
  boost::split(parts, text, boost::is_any_of("^"));
  if (parts.size() == 5) {
    // Many senders leave the second line empty.
    const bool has_both = !Trim(parts[0]).empty() && !Trim(parts[1]).empty();
    parts[1] = parts[0] + (has_both ? ", " : "") + parts[1];
    parts.erase(parts.begin());
  }
  parts.resize(4);
  return {parts[0], parts[1], parts[2], parts[3]};
}

std::string TDicomAddress::FullAddress() const {
  if ((StreetAddress + City + State + ZipCode).empty()) return {};
  return StreetAddress + "^" + City + "^" + State + "^" + ZipCode;
}

}  // namespace station
