#pragma once

#include <optional>
#include <string>

#include "contract/wadolibrary.h"
#include "dicom/image/image.h"

namespace station {

bool IsPET(const TZRDicomImage& image);

// Input for the standardized uptake values (SUV) of a PET image. They compare how much of a tracer
// the tissue holds with an even spread over the whole body.
struct UptakeData {
  double TotalDose = 0;  // Bq, when it was given
  double HalfLife = 0;   // s
  std::string StartDate;
  std::string StartTime;
  std::string SeriesDate;
  std::string SeriesTime;
  bool SeriesDateTimeOverwritten = false;  // the series seems to begin after its images

  double Height = 0;  // cm
  double Weight = 0;  // kg
  std::string Sex;
};
UptakeData ReadUptakeData(const TZRDicomImage& image);

// The activity, in Bq/ml, of tissue whose SUV is 1. By body weight where the data don't allow what
// `type` asks for; nothing where they allow not even that.
std::optional<double> ActivityOfSUV(TSUVType type, const UptakeData& data);
// The same in the units in which the image has its values: activity, uptake or counts. Nothing for
// others.
std::optional<double> ValueOfSUV(TSUVType type, const TZRDicomImage& image);

}  // namespace station
