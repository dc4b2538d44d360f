#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "dicom/attribute.h"

namespace station {

// What a patient was given before nuclear medicine images were taken.
struct TZRRadiopharmaceuticalInfoSeq : TDicomInfo {
  using TDicomInfo::TDicomInfo;
  static constexpr DcmTagKey kSequence{0x0054, 0x0016};

  bool SequenceExists() const { return GetTagSQ(kSequence) != nullptr; }
  Number RadionuclideTotalDose{this, {0x0018, 0x1074}, {.item = kSequence}};  // Bq
  Number RadionuclideHalfLife{this, {0x0018, 0x1075}, {.item = kSequence}};   // s
  Text RadiopharmaceuticalStartDateTime{this, {0x0018, 0x1078}, {.item = kSequence}};
  Text RadiopharmaceuticalStartTime{this, {0x0018, 0x1072}, {.item = kSequence}};
};

// value * Slope + Intercept
struct LinearRescale {
  double Slope = 1;
  double Intercept = 0;
};

// How stored values become measured ones.
struct TZRRealWorldValueMapping {
  std::optional<LinearRescale> SlopeAndIntercept;              // when the data set has both
  std::optional<std::pair<int, int>> FirstAndLastValueMapped;  // likewise
  std::string MeasurementUnitCode;                             // "{SUVbw}g/ml"
};

}  // namespace station
