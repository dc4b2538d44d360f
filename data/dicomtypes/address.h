#pragma once

#include <string>
#include <string_view>

namespace station {

// A postal address, which the database and DICOM hold as "Street^City^State^Zip".
struct TDicomAddress {
  std::string StreetAddress;
  std::string City;
  std::string State;
  std::string ZipCode;

  // Of five parts the first two are lines of the street.
  static TDicomAddress FromFullAddress(std::string_view text);
  // Empty when all parts are.
  std::string FullAddress() const;
};

}  // namespace station
