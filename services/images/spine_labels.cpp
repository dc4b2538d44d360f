#include "services/images/spine_labels.h"

#include "dicom/factory.h"
#include "foundation/log.h"
#include "services/base/rows.h"
#include "services/images/render_image.h"

namespace station {
namespace {

// Of the image's frame of reference, the first that can be read are taken. Earlier versions didn't
// record it.
constexpr const char* kReportsSql = R"(
  SELECT O.VOLUMEID, O.LOCALFILEID
    FROM GENERALSERIES G JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID
   WHERE G.STUDYINSTANCEUID = (SELECT S.STUDYINSTANCEUID
                                 FROM SERIESOBJECTS I
                                 JOIN GENERALSERIES S ON S.SERIESINSTANCEUID = I.SERIESINSTANCEUID
                                WHERE I.SOPINSTANCEUID = ?)
     AND G.MODALITY = 'SPL' AND O.FILEEXISTS = 'Y'
     AND (O.FRAMEOFREFERENCEUID IS NULL OR O.FRAMEOFREFERENCEUID = ?)
   ORDER BY O.CONTENTDATETIME DESC, O.LASTREVISEDDATE DESC, O.SOPINSTANCEUID DESC)";

void LoadReport(const std::string& volume_id, const std::string& local_file_id,
                const std::string& study_instance_uid, TZRSpineLabelingRepository& labels) {
  try {
    const TZRDicomSpineLabeling document(ReadStoredDicomObject(volume_id, local_file_id)->File());
    // Report and image name the studies that they were made for, which may have been merged since.
    const auto model =
        std::make_shared<TZRSpineLabelingModel>(document.FrameOfReferenceUID(), study_instance_uid);
    LoadSpineLabelingModel(*model, document);
    labels.AddSpineLabelingMap({model, nullptr});
  } catch (const std::exception& e) {
    LogMsgFmt("LoadSpineLabels - Cannot read spine labels from %s: %s", local_file_id, e.what());
  }
}

}  // namespace

bool WantsSpineLabels(const TImageRequestInfo& request, const TZRDicomImage& image) {
  if (!WantsUserAnnotations(request)) return false;
  const TZRImagePlaneType type = image.ImagePlane().QueryImagePlaneType(request.ImageFrameNumber);
  return type == ptSagittal || type == ptAxial;
}

void LoadSpineLabels(DbClient& db, const TZRDicomImage& image, TZRSpineLabelingRepository& labels) {
  const std::string study = image.StudyAttribute.StudyInstanceUID();
  const std::string frame_of_reference = image.ImagePlane().FrameOfReferenceUID();
  OpenQuery report(db,
                   {kReportsSql, image.SeriesObjectAttribute.SOPInstanceUID(), frame_of_reference});
  while (!labels.FindSpineLabelingMap(frame_of_reference, study) && report.Fetch()) {
    LoadReport(report["VOLUMEID"].AsString(), report["LOCALFILEID"].AsString(), study, labels);
  }
}

}  // namespace station
