#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "dicom/documents/sr.h"
#include "foundation/geometry.h"
#include "platform/exported.h"

namespace station {

// A vertebra that a user has named, between two places in the patient. One or both may still be
// missing.
struct TZRVertebraInfo {
  std::string VertebraID;  // "L4"
  std::optional<Float64Triple> StartPoint;
  std::optional<Float64Triple> EndPoint;

  bool operator==(const TZRVertebraInfo&) const = default;
};

// The vertebrae of a spine, stored as a structured report in a series of the modality "SPL". They
// are the same in all images of a study that share a frame of reference.
class VEXDRA_EXPORTED TZRDicomSpineLabeling : public TZRDicomSR {
 public:
  // Of a data set that is known to be one; its series may still have the modality of a report. What
  // concerns its content throws ESRException where that can't be read.
  explicit TZRDicomSpineLabeling(std::shared_ptr<DicomFile> file);

  std::string StudyInstanceUID() const;
  void SetStudyInstanceUID(const std::string& uid);  // the images lie in another one by now
  std::string FrameOfReferenceUID() const;

  // "CurrentVertebraID", "LabelL6", "Direction": where labeling continues. An empty value removes
  // the attribute, since reports hold no empty values.
  std::optional<std::string> GetAttributeValue(const std::string& name) const;
  void SetAttributeValue(const std::string& name, const std::string& value);

  // Throws EConvertError for a place that isn't made of numbers.
  std::vector<TZRVertebraInfo> Vertebrae() const;
  // Replaces all. Places are stored in hundredths of a mm.
  void SetVertebrae(std::span<const TZRVertebraInfo> vertebrae);

 private:
  const ContentItem* FindAttribute(const std::string& name) const;
};

// Without vertebrae. Throws ESRException.
VEXDRA_EXPORTED std::shared_ptr<TZRDicomSpineLabeling> CreateNewSpineLabeling(
    const NewDocument& document, const std::string& frame_of_reference_uid);

}  // namespace station
