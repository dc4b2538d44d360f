#include "services/images/spine_labels.h"

#include "dicom/factory.h"
#include "foundation/log.h"
#include "services/images/render_image.h"

namespace station {

bool WantsSpineLabels(const TImageRequestInfo& request, const TZRDicomImage& image) {
  if (!WantsUserAnnotations(request)) return false;
  const TZRImagePlaneType type = image.ImagePlane().QueryImagePlaneType(request.ImageFrameNumber);
  return type == ptSagittal || type == ptAxial;
}

void LoadSpineLabels(const StoredObject& report, const std::string& study_instance_uid,
                     TZRSpineLabelingRepository& labels) {
  try {
    const TZRDicomSpineLabeling document(
        ReadStoredDicomObject(report.VolumeID, report.LocalFileID)->File());
    // The report names the study that it was made for, which may have been merged into this one.
    const auto model =
        std::make_shared<TZRSpineLabelingModel>(document.FrameOfReferenceUID(), study_instance_uid);
    LoadSpineLabelingModel(*model, document);
    labels.AddSpineLabelingMap({model, nullptr});
  } catch (const std::exception& e) {
    LogMsgFmt("GetImage - Cannot read spine labels from %s: %s", report.LocalFileID, e.what());
  }
}

}  // namespace station
