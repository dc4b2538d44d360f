#pragma once

#include "platform/exceptions.h"

namespace station {

// Data that breaks the rules of DICOM.
class EInvalidDICOM : public EStationError {
 public:
  using EStationError::EStationError;
};

// A DA text that is no date.
class EDicomDataConvertError : public EInvalidDICOM {
 public:
  using EInvalidDICOM::EInvalidDICOM;
};

// A file that can't be opened as a DICOM object.
class EDicomDataset : public EStationError {
 public:
  using EStationError::EStationError;
};

}  // namespace station
