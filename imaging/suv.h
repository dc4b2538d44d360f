#pragma once

#include <optional>
#include <string>

#include "contract/wadolibrary.h"
#include "dicom/image/image.h"
#include "imaging/auto_window.h"

namespace station {

bool IsPET(const TZRDicomImage& image);
// Whether images of this modality show a tracer.
bool IsNuclearMedicine(const std::string& modality);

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

// The type asked for, or that by body weight where the data don't tell the patient's height or, for
// lean body mass, the sex.
TSUVType KnownSUVType(TSUVType type, const UptakeData& data);
// The activity, in Bq/ml, of tissue whose SUV is 1, by the type that is known; nothing where the
// data allow none.
std::optional<double> ActivityOfSUV(TSUVType type, const UptakeData& data);
// The same in the units in which the image has its values: activity, uptake or counts. Nothing for
// others.
std::optional<double> ValueOfSUV(TSUVType type, const TZRDicomImage& image);

// What a preset means on an image: the window of one for nuclear medicine begins at its center, and
// that for PET is told in uptake values.
WindowLevel WindowOfPreset(WindowLevel preset, const TZRDicomImage& image, TSUVType type);

}  // namespace station
