#include "dicom/import/object_update.h"

#include "data/access/dicom_rows.h"
#include "dicom/import/import_manager.h"
#include "dicom/import/parent_info.h"
#include "dicom/import/station_time.h"

namespace station {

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
  one_state.Commit();
}

}  // namespace station
