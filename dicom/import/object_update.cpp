#include "dicom/import/object_update.h"

#include "data/access/dicom_rows.h"
#include "dicom/import/import_manager.h"
#include "dicom/import/parent_info.h"
#include "dicom/import/station_time.h"

namespace station {

namespace {

// Times of the study, as the clock of another UTC offset shows them.
void MoveTimes(TZRDicomObject& object, int from, int to) {
  auto& study = object.StudyAttribute;
  auto& series = object.SeriesAttribute;
  auto& visit = object.VisitAttribute;
  const std::pair<Text*, Text*> times[] = {{&study.StudyDate, &study.StudyTime},
                                           {&series.SeriesDate, &series.SeriesTime},
                                           {&visit.AdmittingDate, &visit.AdmittingTime}};
  for (const auto& [date, time] : times) {
    const auto value = TryDicomDAAndTMToDateTime((*date)(), (*time)());
    if (!value) continue;
    *date = ConvertDateTimeToDicomDAForBias(from, to, *value);
    *time = ConvertDateTimeToDicomTMForBias(from, to, *value);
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

  // They come with the study's UTC offset. The object keeps its own, in which its times are.
  const std::string own_offset = instance.UTCOffset();
  ApplyParentInfo(*parents, object);
  const int study_offset = GetTimeBiasInt(instance.UTCOffset());
  const int offset = own_offset.empty() ? study_offset : GetTimeBiasInt(own_offset);
  if (offset != study_offset) {
    instance.UTCOffset = own_offset;
    MoveTimes(object, study_offset, offset);
  }

  instance.InstanceNumber = row->AsInteger("OBJECTNUMBER");
  instance.SetFileName(row->AsString("LOCALFILEID"));
  instance.VolumeID = row->AsString("VOLUMEID");
  WriteStationTime(row->AsDateTime("LASTREVISEDDATE"), offset, instance.InstanceCreationDate,
                   instance.InstanceCreationTime);
  GetImportModule(instance.SOPClassUID()).UpdateKindInfo(connection, object, study_offset);
  one_state.Commit();
}

}  // namespace station
