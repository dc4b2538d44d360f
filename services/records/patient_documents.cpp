#include "services/records/patient_documents.h"

#include <memory>
#include <vector>

#include "data/dicomtypes/dicom_errors.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/documents/sr.h"
#include "dicom/import/import_manager.h"
#include "dicom/object_file.h"
#include "foundation/log.h"
#include "host/exceptions.h"
#include "services/base/rows.h"

namespace station {
namespace {

struct StoredDocument {
  std::string uid;
  std::string volume_id;
  std::string file_name;
};

std::vector<StoredDocument> PatientDocuments(DbClient& db, const Sql& which) {
  std::vector<StoredDocument> documents;
  for (OpenQuery row(db, {"SELECT O.SOPINSTANCEUID, O.VOLUMEID, O.LOCALFILEID FROM GENERALSERIES G"
                          " JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
                          " JOIN SROBJECTS R ON R.SOPINSTANCEUID = O.SOPINSTANCEUID"
                          " WHERE %s AND R.ISPATIENTLEVELDOCUMENT = 'Y' AND O.FILEEXISTS = 'Y'"
                          " ORDER BY O.SOPINSTANCEUID",
                          which});
       row.Fetch();) {
    documents.push_back({row["SOPINSTANCEUID"].AsString(), row["VOLUMEID"].AsString(),
                         row["LOCALFILEID"].AsString()});
  }
  return documents;
}

// Nothing when its file is lost. Throws while the file is only out of reach.
std::shared_ptr<TZRDicomObject> ReadDocument(const StoredDocument& document) {
  try {
    return OpenObjectFile(document.volume_id, document.file_name, document.uid).object;
  } catch (const EDicomDataset& loss) {
    const auto volume = GlobalDICOMFileSystem().GetVolumeByID(document.volume_id);
    if (volume) volume->RefreshInfo();  // throws when its disk isn't mounted
    LogMsgFmt("CopyPatientDocuments - Document %s is lost: %s", document.uid, loss.what());
    return nullptr;
  }
}

}  // namespace

void CopyPatientDocuments(DbClient& db, const Sql& which, const std::string& to_study_uid,
                          const std::string& user_name) {
  const std::vector<StoredDocument> documents = PatientDocuments(db, which);
  if (documents.empty()) return;
  const std::string accession_number =
      Value<std::string>(
          db, {"SELECT ACCESSIONNUMBER FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = ?", to_study_uid})
          .value_or("");
  std::string series_uid;
  int number = 0;
  for (const StoredDocument& document : documents) {
    const auto object = ReadDocument(document);
    if (!object) continue;
    const auto report = std::dynamic_pointer_cast<TZRDicomSR>(object);
    if (!report) throw EPatStudySeriesRecordService("Document " + document.uid + " is no report.");
    report->MakeNewIdenticalDocumentForStudy(to_study_uid);
    report->StudyAttribute.AccessionNumber = accession_number;
    if (series_uid.empty()) series_uid = report->SeriesAttribute.SeriesInstanceUID();
    report->SeriesAttribute.SeriesInstanceUID = series_uid;
    report->SeriesObjectAttribute.InstanceNumber = ++number;
    const ImportResult stored =
        StoreObject(*report, {.save_user = user_name, .check_identical = false});
    if (stored.status != TStoreStatus::ssSuccess) {
      throw EPatStudySeriesRecordService("Could not copy document " + document.uid + ": " +
                                         stored.message);
    }
  }
}

void KeepPatientDocuments(DbClient& db, const std::string& study_uid,
                          const std::string& user_name) {
  const Call other(db, "GETSAMEPATIENTSTUDYUID", {{"STUDYINSTANCEUID", study_uid}});
  if (other["DESTSTUDYUID"].IsNull()) return;
  CopyPatientDocuments(db, {"G.STUDYINSTANCEUID = ?", study_uid}, other["DESTSTUDYUID"].AsString(),
                       user_name);
}

}  // namespace station
