// What of a study goes onto a disc, as the program that writes it asks for it.

#include <functional>

#include "contract/provider_services.h"
#include "data/access/datasnap_module.h"
#include "data/storage/dicom_file_system.h"
#include "host/services/registration.h"
#include "services/providers/shown_patients.h"

namespace station {
namespace {

// Where a front end gets a file by itself, which it can from the cloud.
void AddFileURLs(DbClient&, const RecordsRequest&, RowSet& objects) {
  if (!HasColumn(*objects.columns, "FILEURL")) return;  // an administrator's own query
  for (DataRow& row : objects.rows) {
    const std::string url = GlobalDICOMFileSystem().GetReadFileURL(
        row.AsString("VOLUMEID"), row.AsString("LOCALFILEID"), false);
    if (!url.empty()) row.Set("FILEURL", url);
  }
}

const std::vector<ProviderDefinition> kDisc{
    {.name = "CDStreamerStudyProvider",
     .sql = "SELECT CD.*, (SELECT CAST(NULL AS BLOB SUB_TYPE 1) FROM RDB$DATABASE) AS FILEURL"
            " FROM FIND_ALLCDOBJECTS(:INPUTSTUDYUID, :USERNAME, :BURNSIGNEDDIAGSR, :BURNIMAGES,"
            " :BURNPRESENTATIONSTATES, :BURNCADSR, :BURNALLDIAGSR, :BURNDOCS, :BURNHC,"
            " :BURNINPRESENTATIONSTATES) CD",
     .caller = "USERNAME",
     .admin_sql = true,
     .before_get_records = std::bind_front(ShowStudyNamedBy, "INPUTSTUDYUID"),
     .on_get_data = AddFileURLs},
    {.name = "GetAccessionNumberProvider",
     .sql = "SELECT ACCESSIONNUMBER FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = :STUDYINSTANCEUID",
     .caller = "USERNAME",
     .admin_sql = true,
     .inserts = false,
     .before_get_records = ShowStudy},
};

const ServiceRegistration<PublishedLists<IQuennicProviderService, kDisc>> disc{
    "QuennicProviderService"};

}  // namespace
}  // namespace station
