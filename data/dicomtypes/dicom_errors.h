#pragma once

#include <stdexcept>

namespace station {

// Data that breaks the rules of DICOM.
class EInvalidDICOM : public std::runtime_error {
 public:
  using runtime_error::runtime_error;
};

// A DA text that is no date.
class EDicomDataConvertError : public EInvalidDICOM {
 public:
  using EInvalidDICOM::EInvalidDICOM;
};

// A file that can't be opened as a DICOM object.
class EDicomDataset : public std::runtime_error {
 public:
  using runtime_error::runtime_error;
};

}  // namespace station
