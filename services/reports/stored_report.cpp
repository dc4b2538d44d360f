#include "services/reports/stored_report.h"

#include "dicom/factory.h"
#include "dicom/identity.h"
#include "dicom/import/parent_info.h"
#include "foundation/config/compression_settings.h"
#include "foundation/log.h"
#include "host/config_viewer.h"
#include "services/base/return_error.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr const char* kReportSql = R"(
  SELECT O.VOLUMEID, O.LOCALFILEID, O.FILEEXISTS, O.SERIESINSTANCEUID, S.STUDYINSTANCEUID,
         NAME_OF_WRITER(O.LASTUPDATEUSER, O.LASTREVISEDDATE) AS WRITER,
         STATE_OF_SERIES(O.SERIESINSTANCEUID) AS STATE
    FROM SERIESOBJECTS O
    JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID
    JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID
   WHERE O.SOPINSTANCEUID = ?)";

}  // namespace

std::optional<StoredReport> FindStoredReport(DbClient& db, const std::string& sop_uid) {
  OpenQuery row(db, {kReportSql, sop_uid});
  if (!row.Fetch()) return std::nullopt;
  return StoredReport{row["VOLUMEID"].AsString(),
                      row["LOCALFILEID"].AsString(),
                      row["STUDYINSTANCEUID"].AsString(),
                      row["FILEEXISTS"].AsBoolean(),
                      row["STATE"].AsString(),
                      sop_uid,
                      row["SERIESINSTANCEUID"].AsString(),
                      row["WRITER"].AsString()};
}

std::shared_ptr<TZRDicomObject> LoadCorrected(DbClient& db, const StoredReport& stored) {
  auto object = Identified(ReadStoredDicomObject(stored.volume_id, stored.file), stored.sop_uid);
  ParentInfos().UpdateDicomFile(
      *object, stored.series_uid, stored.state,
      [&](const std::string& uid) { return ReadParentInfo(*db.Connection(), uid); });
  return object;
}

TReturnError GetCorrectedObject(DbClient& db, const std::string& sop_uid, Binary& file) {
  try {
    const auto found = FindStoredReport(db, sop_uid);
    if (found && found->has_file) file = LoadCorrected(db, *found)->ToBytes();
    return {};
  } catch (const std::exception& e) {
    LogMsgFmt("GetDICOMObject Exception %s", e.what());
    return NewExceptionReturnError(e.what());
  }
}

}  // namespace station
