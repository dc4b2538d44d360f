#pragma once

#include <optional>

#include "dicom/image/overlays.h"
#include "dicom/image/pixels.h"
#include "dicom/image/plane.h"
#include "dicom/modules/equipment.h"
#include "dicom/object.h"

namespace station {

// An object with pixels.
class TZRDicomImage : public TZRDicomObject {
 public:
  explicit TZRDicomImage(std::shared_ptr<DicomFile> file) : TZRDicomImage(std::move(file), false) {}

  TZRImageAttribute ImageAttribute;
  TZREquipmentAttribute EquipmentAttribute;

  // Made when it is asked for first.
  const TZRImagePlane& ImagePlane() const;
  std::vector<TZROverlayAttribute> Overlays() const { return ReadOverlays(DicomInfo()); }

 protected:
  TZRDicomImage(std::shared_ptr<DicomFile> file, bool is_enhanced);
  int GetDefaultTransferSyntax() const override;
  int AdjustTransferSyntax(int wanted) const override;

 private:
  mutable std::optional<TZRImagePlane> plane_;
};

// An image whose frames have functional groups.
class TZRDicomEnhancedImage : public TZRDicomImage {
 public:
  explicit TZRDicomEnhancedImage(std::shared_ptr<DicomFile> file)
      : TZRDicomImage(std::move(file), true) {}
};

// What a new image begins with.
struct NewImage {
  std::string PatientID;
  std::string IssuerOfPatientID;
  std::string StudyInstanceUID;
  std::string SeriesInstanceUID;
  std::string InstitutionName;  // empty: that of the station
  std::string InstanceCreatorUID;
};
std::shared_ptr<TZRDicomImage> CreateNewImage(const NewImage& values);

}  // namespace station
