// What viewers that read row sets show of a patient: his studies with their people, and of a study
// its series, objects, reports and what refers to them.

#include <array>

#include "contract/provider_services.h"
#include "data/access/datasnap_module.h"
#include "host/services/registration.h"
#include "services/providers/dicom_db.h"

namespace station {
namespace {

constexpr const char* kAdmin = "ISADMIN";

struct PlayerColumns {
  const char* alias;   // of the joined tables
  const char* prefix;  // of the columns
};
// By the number of the player's type.
constexpr std::array<PlayerColumns, 5> kPlayers{
    {{"RP", "READPHY"}, {"FP", "REFPHY"}, {"PP", "PERPHY"}, {"PT", "PERTECH"}, {"TS", "TRANS"}}};

// The studies S that `patients` leads to from patient P, the latest first. The database joins them
// in this order, so it doesn't begin with all studies.
std::string StudyList(const std::string& patients) {
  std::string columns, joins;
  for (std::size_t type = 0; type < kPlayers.size(); ++type) {
    const auto& [alias, prefix] = kPlayers[type];
    const std::pair<const char*, const char*> names[] = {{"LASTNAME", "FNAME"},
                                                         {"FIRSTNAME", "GNAME"},
                                                         {"MIDDLENAME", "MNAME"},
                                                         {"NAMEPREFIX", "PREFIX"},
                                                         {"NAMESUFFIX", "SUFFIX"}};
    for (const auto& [column, name] : names) {
      columns += std::string(", ") + alias + "." + column + " AS " + prefix + name;
    }
    columns += std::string(", U") + alias + ".ID AS " + prefix + "ID";
    joins += std::string(" LEFT JOIN STUDYPLAYERLIST ") + alias + " ON " + alias +
             ".INTERNALSTUDYID = S.INTERNALSTUDYID AND " + alias +
             ".PLAYERTYPE = " + std::to_string(type) + " LEFT JOIN USERLIST U" + alias + " ON U" +
             alias + ".USERID = " + alias + ".USERID";
  }
  return "SELECT S.*, V.STATUS, (SELECT NUMIMAGES FROM GETNUMIMAGES(S.INTERNALSTUDYID)) AS"
         " NUMIMAGES" +
         columns +
         ", G.PRIMARYINTERNALSTUDYID, F.SRTEXTREPORTXML, F.INTERNALFACILITYID"
         " FROM PATIENTMODULE P " +
         patients +
         " LEFT JOIN STUDYSTATUSVALUES V ON V.STATUSORDER = S.STATUSORDER"
         " LEFT JOIN STUDYGROUP G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID"
         " LEFT JOIN FACILITIES F ON F.FACILITYNAME = S.INSTITUTIONNAME" +
         joins +
         " WHERE P.PATIENTID = :PATIENTID AND P.ISSUEROFPATIENTID = :ISSUEROFPATIENTID"
         " ORDER BY S.STUDYDATETIME DESC";
}

ProviderDefinition List(const std::string& name, const std::string& sql) {
  return {.name = name, .sql = sql, .read_right = kAdmin, .inserts = false, .edits = false};
}

const std::vector<ProviderDefinition> kViewer{
    List("PatientStudiesProvider",
         StudyList("JOIN PATIENTSTUDY S ON S.INTERNALPATIENTID = P.INTERNALPATIENTID")),
    List("LinkedPatientStudiesProvider",
         StudyList("JOIN LINKEDPATIENT L1 ON L1.INTERNALPATIENTID = P.INTERNALPATIENTID"
                   " JOIN LINKEDPATIENT L2 ON L2.LINKID = L1.LINKID"
                   " AND L2.INTERNALPATIENTID <> L1.INTERNALPATIENTID"
                   " JOIN PATIENTSTUDY S ON S.INTERNALPATIENTID = L2.INTERNALPATIENTID")),
    // Presentation states have no place among the series. Who looks is noted with the study.
    {.name = "StudySeriesProvider",
     .sql = "SELECT * FROM GENERALSERIES WHERE STUDYINSTANCEUID = :STUDYINSTANCEUID"
            " AND MODALITY IS DISTINCT FROM 'PR' ORDER BY SERIESNUMBER",
     .key = {"SERIESINSTANCEUID"},
     .read_right = kAdmin,
     .before_get_records =
         [](DbClient& db, RecordsRequest& request) {
           const auto& names = request.OwnerData.Values;
           if (names.size() < 2) return;
           DbStatement(&db, "EXECUTE PROCEDURE LOGIMAGESACCESS(:STUDY, :USERNAME)")
               .Execute({{"STUDY", names[0]}, {"USERNAME", names[1]}});
         }},
    List("StudyObjectsProvider",
         "SELECT O.* FROM GENERALSERIES G"
         " JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
         " WHERE G.STUDYINSTANCEUID = :STUDYINSTANCEUID ORDER BY G.SERIESNUMBER, O.OBJECTNUMBER"),
    List("KeyObjectsMappingProvider",
         "SELECT * FROM FIND_ALL_KEYOBJECTSMAPPING(:STUDYINSTANCEUID)"),
    List("KeyObjectsMultiFrameInfoProvider",
         "SELECT * FROM FIND_ALL_KOMULTIFRAMEINFO(:STUDYINSTANCEUID)"),
    List("RefSeriesObjectsMappingProvider",
         "SELECT * FROM FIND_ALL_REFSERIESOBJECTMAPPING(:STUDYINSTANCEUID)"),
    {.name = "SRObjectsProvider",
     .sql = "SELECT R.SOPINSTANCEUID, S.SOPCLASSUID, S.LASTREVISEDDATE, S.OBJECTNUMBER,"
            " S.LOSSYRATIO, R.FILEKIND, R.TITLE, S.LOCALFILEID, S.VOLUMEID, S.TRANSFERSYNTAXUID,"
            " (SELECT OUTPUTINDEX FROM GETOBJECTRECNO(R.SOPINSTANCEUID)) AS RECNO,"
            " S.SERIESINSTANCEUID FROM GENERALSERIES G"
            " JOIN SERIESOBJECTS S ON S.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
            " JOIN SROBJECTS R ON R.SOPINSTANCEUID = S.SOPINSTANCEUID"
            " WHERE G.STUDYINSTANCEUID = :STUDYINSTANCEUID"
            " ORDER BY S.LASTREVISEDDATE DESC, S.OBJECTNUMBER",
     .table = "SROBJECTS",
     .key = {"SOPINSTANCEUID"},
     .read_right = kAdmin},
    {.name = "PSObjectsProvider",
     .sql = "SELECT * FROM PSOBJECTS",
     .key = {"SOPINSTANCEUID"},
     .read_right = kAdmin,
     .client_sql = true},
    List("ConsultingPhysProvider",
         "SELECT L.INTERNALSTUDYID, L.LASTNAME, L.MIDDLENAME, L.FIRSTNAME, L.NAMESUFFIX,"
         " L.NAMEPREFIX FROM STUDYPLAYERLIST L"
         " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = L.INTERNALSTUDYID"
         " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
         " WHERE L.PLAYERTYPE >= 5 AND P.PATIENTID = :PATIENTID"),
};

const ServiceRegistration<PublishedLists<IZRDicomViewerDBProviderService, kDicomDB, kViewer>>
    viewer{"ZRDicomViewerDBProviderService"};

}  // namespace
}  // namespace station
