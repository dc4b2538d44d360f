// Presentation states: what they are called, and which images they apply to.

#include <algorithm>
#include <map>

#include "data/dicomtypes/dicom_dates.h"
#include "dicom/import/document_rows.h"
#include "dicom/import/import_manager.h"
#include "dicom/pstate/presentation_state.h"

namespace station {
namespace {

class TPSDicomImportModule : public TAbstractDicomImportModule {
 public:
  void UpdateKindInfo(DbConnection& connection, TZRDicomObject& object,
                      int utc_offset) const override;

 protected:
  bool IsImmutable() const override { return true; }
  void ProcessKindInfo(DbConnection& connection, TZRDicomObject& object,
                       int utc_offset) const override;
};

const ImportModule<TPSDicomImportModule> presentation_states{"1.2.840.10008.5.1.4.1.1.11.1"};

// Frames count from 0 in the database. A whole image counts as its first frame, and each time that
// it is named again as the next one.
std::vector<DbRow> ImageRows(DbConnection& connection, const std::string& uid,
                             const std::vector<TImageReferenceInfo>& references) {
  std::vector<DbRow> rows;
  std::map<std::string, int> times_named;
  for (const TImageReferenceInfo& image : references) {
    if (!CanBeFound(image.SOPInstanceUID)) continue;
    const int times = ++times_named[image.SOPInstanceUID];
    std::vector<int> frames = image.Frames;
    if (frames.empty()) frames = {times};
    for (const int frame : frames) {
      rows.push_back(ReferencedObjectRow(connection, uid, image.SOPClassUID, image.SOPInstanceUID,
                                         std::max(frame - 1, 0)));
      rows.back().AssignFieldValue("ALLFRAMES", image.Frames.empty() ? "Y" : "N");
    }
  }
  return rows;
}

void TPSDicomImportModule::ProcessKindInfo(DbConnection& connection, TZRDicomObject& object,
                                           int utc_offset) const {
  const TZRPSAttribute& state = dynamic_cast<TZRDicomPS&>(object).PSAttribute;
  const std::string uid = object.SeriesObjectAttribute.SOPInstanceUID();
  const std::vector<TImageReferenceInfo> images = state.ImageReferences();

  DbRow row = FindOrMakeRow(connection, tables::kPresentationState, uid);
  if (const auto created =
          ConvertDicomDAAndTMToDateTime(state.PSCreationDate(), state.PSCreationTime(),
                                        object.SeriesObjectAttribute.UTCOffset(), utc_offset)) {
    row.AssignFieldDateTime("CREATIONDATETIME", *created);
  }
  row.AssignFieldValue("TITLE", state.PresentationLabel());
  row.AssignFieldValue("DESCRIPTION", state.PresentationDescription());
  row.AssignFieldValue("CREATORSNAME", state.PresentationCreatorsName());
  if (!images.empty()) row.AssignFieldValue("REFSERIESINSTANCEUID", images.front().SeriesUID);
  row.Post();
  ReplaceObjectRows(connection, tables::kReferencedObject, uid, ImageRows(connection, uid, images));
}

void TPSDicomImportModule::UpdateKindInfo(DbConnection& connection, TZRDicomObject& object,
                                          int utc_offset) const {
  TZRPSAttribute& state = dynamic_cast<TZRDicomPS&>(object).PSAttribute;
  const auto& instance = object.SeriesObjectAttribute;
  const DbRow row =
      FindDocumentRow(connection, tables::kPresentationState, instance.SOPInstanceUID());
  TakeText(row, "TITLE", state.PresentationLabel);
  if (row.IsNull("CREATIONDATETIME")) return;
  const TDateTime created = row.AsDateTime("CREATIONDATETIME");
  const int own_offset = GetTimeBiasInt(instance.UTCOffset());
  state.PSCreationDate = ConvertDateTimeToDicomDAForBias(utc_offset, own_offset, created);
  const std::string time = ConvertDateTimeToDicomTMForBias(utc_offset, own_offset, created);
  // The state may tell it more exactly, which decides what was drawn last.
  if (!state.PSCreationTime().starts_with(time)) state.PSCreationTime = time;
}

}  // namespace
}  // namespace station
