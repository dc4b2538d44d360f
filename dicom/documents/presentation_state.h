#pragma once

#include <string>
#include <vector>

#include "dicom/object.h"

namespace station {

// An image that a presentation state applies to.
struct TImageReferenceInfo {
  std::string StudyUID;
  std::string SeriesUID;
  std::string SOPClassUID;
  std::string SOPInstanceUID;
  std::vector<int> Frames;  // numbers from 1; none: the whole image

  bool operator==(const TImageReferenceInfo&) const = default;
};

// What a presentation state says of itself. How images are to look stays in the data set.
struct TZRPSAttribute : TDicomInfo {
  using TDicomInfo::TDicomInfo;

  Text PresentationLabel{this, {0x0070, 0x0080}};
  Text PresentationDescription{this, {0x0070, 0x0081}};
  Text PSCreationDate{this, {0x0070, 0x0082}};
  Text PSCreationTime{this, {0x0070, 0x0083}};
  Text PresentationCreatorsName{this, {0x0070, 0x0084}};

  // All images are of the presentation state's own study.
  std::vector<TImageReferenceInfo> ImageReferences() const;
};

// A grayscale softcopy presentation state.
class TZRDicomPS : public TZRDicomObject {
 public:
  explicit TZRDicomPS(std::shared_ptr<DicomFile> file)
      : TZRDicomObject(std::move(file)), PSAttribute(File()) {}

  TZRPSAttribute PSAttribute;
};

}  // namespace station
