#include "dicom/import/object_update.h"

#include <map>
#include <utility>
#include <vector>

#include "data/access/dicom_rows.h"
#include "dicom/documents/spine.h"
#include "dicom/import/import_manager.h"
#include "dicom/import/parent_info.h"
#include "dicom/import/station_time.h"
#include "dicom/pstate/presentation_state.h"
#include "foundation/log.h"

namespace station {
namespace {

constexpr const char* kPlacesSql = R"(
  SELECT DISTINCT O.SOPINSTANCEUID, G.SERIESINSTANCEUID, S.STUDYINSTANCEUID
    FROM REFSERIESOBJECTSMAPPING M
    JOIN SERIESOBJECTS O ON O.SOPINSTANCEUID = M.REFSOPINSTANCEUID
    JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID
    JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID
   WHERE M.SOPINSTANCEUID = :UID)";

struct Place {
  std::string series, study;
};
using Places = std::map<std::string, Place>;  // by image

void UpdateEvidence(TZRSRAttribute& report, const Places& places) {
  constexpr auto kEvidence = ReferenceList::CurrentRequestedProcedureEvidence;
  std::vector<SOPInstanceReference> moved;
  for (const SOPInstanceReference& image : report.References(kEvidence)) {
    const auto place = places.find(image.SOPInstanceUID);
    if (place == places.end()) continue;
    const auto& [series, study] = place->second;
    if (image.SeriesInstanceUID == series && image.StudyInstanceUID == study) continue;
    moved.push_back({study, series, image.SOPClassUID, image.SOPInstanceUID});
  }
  report.AddReferences(kEvidence, moved);
}

void UpdateLabels(TZRDicomSR& report) {
  TZRDicomSpineLabeling labels(report.File());
  const std::string named = labels.StudyInstanceUID();
  const std::string study = report.StudyAttribute.StudyInstanceUID();
  if (named.empty() || named == study) return;
  labels.SetStudyInstanceUID(study);
  report.SRAttribute.SyncFromDataset();
}

// A state's images of one series have got another one together, or none has.
void UpdateSeries(TDicomInfo& state, const Places& places) {
  if (places.empty()) return;
  for (DcmItem* const item : state.ListTagSQ({0x0008, 0x1115})) {
    TDicomInfo series(state.File(), item);
    for (DcmItem* const image : series.ListTagSQ({0x0008, 0x1140})) {
      const auto place = places.find(TDicomInfo(state.File(), image).GetTagStr({0x0008, 0x1155}));
      if (place == places.end()) continue;
      series.SetTagStr({0x0020, 0x000E}, place->second.series);
      break;
    }
  }
}

}  // namespace

void UpdateObject(DbConnection& connection, TZRDicomObject& object) {
  DbTransaction one_state(connection);
  auto& instance = object.SeriesObjectAttribute;
  const std::string uid = instance.SOPInstanceUID();
  const auto row = FindObjectRow(connection, tables::kObject, uid);
  if (!row) throw EDicomDB("Cannot find object with SOP UID " + uid);
  const auto parents = ReadParentInfo(connection, row->AsString("SERIESINSTANCEUID"));
  if (!parents) throw EDicomDB("Cannot find patient and study of object with SOP UID " + uid);

  const int study_offset = ApplyParentInfo(*parents, object);
  const int offset = GetTimeBiasInt(instance.UTCOffset());

  instance.InstanceNumber = row->AsInteger("OBJECTNUMBER");
  instance.SetFileName(row->AsString("LOCALFILEID"));
  instance.VolumeID = row->AsString("VOLUMEID");
  WriteStationTime(row->AsDateTime("LASTREVISEDDATE"), offset, instance.InstanceCreationDate,
                   instance.InstanceCreationTime);
  GetImportModule(instance.SOPClassUID()).UpdateKindInfo(connection, object, study_offset);
  UpdateReferences(connection, object);
  one_state.Commit();
}

void UpdateReferences(DbConnection& connection, TZRDicomObject& object) {
  auto* const report = dynamic_cast<TZRDicomSR*>(&object);
  auto* const state = dynamic_cast<TZRDicomPS*>(&object);
  if (!report && !state) return;
  const std::string uid = object.SeriesObjectAttribute.SOPInstanceUID();
  DbStatement images(connection, kPlacesSql);
  images.Open({{"UID", uid}});
  Places places;
  while (images.Fetch()) {
    places[images[0].AsString()] = {images[1].AsString(), images[2].AsString()};
  }
  if (state) return UpdateSeries(state->PSAttribute, places);
  try {
    if (report->SeriesAttribute.Modality() == "SPL") UpdateLabels(*report);
    if (!places.empty()) UpdateEvidence(report->SRAttribute, places);
  } catch (const ESRException& failure) {
    LogMsgFmt("UpdateReferences - %s stays as it is - %s", uid, failure.what());
  }
}

}  // namespace station
