// The lists that viewers read of a patient: the studies with their people, and for each study its
// series, objects, reports and the objects that refer to them.

#include <algorithm>
#include <iterator>

#include "contract/provider_services.h"
#include "data/access/datasnap_module.h"
#include "host/services/registration.h"
#include "services/base/rows.h"
#include "services/providers/dicom_db.h"
#include "services/providers/shown_patients.h"
#include "services/providers/study_people.h"

namespace station {
namespace {

constexpr const char* kAdmin = "ISADMIN";

// The studies S that `patients` leads to from patient P, the latest first. The database joins them
// in this order, so it doesn't begin with all studies.
std::string StudyList(const std::string& patients) {
  std::string columns, joins;
  for (std::size_t i = 0; i < std::size(kStudyPeople); ++i) {
    const std::string type = std::to_string(i), person = "P" + type;
    columns +=
        NameColumns(person, kStudyPeople[i]) + ", U" + person + ".ID AS " + kStudyPeople[i] + "ID";
    joins += JoinPerson(person, type) + JoinUser(person);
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
         " WHERE P.PATIENTID = STORED_PATIENTID(:PATIENTID)"
         " AND P.ISSUEROFPATIENTID = STORED_ISSUER(:ISSUEROFPATIENTID)"
         " ORDER BY S.STUDYDATETIME DESC";
}

// Notes with the study which user looks at it, if the caller names one that the user may see.
void ShowSeries(DbClient& db, RecordsRequest& request) {
  const auto& names = request.OwnerData.Values;
  const std::string user = TextOf(request.Params, "USERNAME");
  if (names.size() >= 2 && SeesStudysPatient(db, user, names[0])) {
    DbStatement(&db, "EXECUTE PROCEDURE LOGIMAGESACCESS(:STUDY, :USERNAME)")
        .Execute({{"STUDY", names[0]}, {"USERNAME", user.empty() ? names[1] : DbValue(user)}});
  }
  ShowStudy(db, request);
}

// What belongs to the patient :PATIENTID or to the study :STUDYINSTANCEUID, for everybody who may
// see the patient.
ProviderDefinition OfPatient(const std::string& name, const std::string& sql) {
  return {.name = name,
          .sql = sql,
          .caller = "USERNAME",
          .inserts = false,
          .edits = false,
          .before_get_records = ShowPatient};
}
ProviderDefinition OfStudy(const std::string& name, const std::string& sql) {
  ProviderDefinition list = OfPatient(name, sql);
  list.before_get_records = ShowStudy;
  return list;
}

// A user who sees the patient only for a linked one's sake may not see the patient's other links.
void ShowVisibleLinks(DbClient& db, const RecordsRequest& request, RowSet& studies) {
  const std::string user = TextOf(request.Params, "USERNAME");
  std::erase_if(studies.rows, [&](const DataRow& study) {
    return !SeesStudysPatient(db, user, study["STUDYINSTANCEUID"]);
  });
}
ProviderDefinition LinkedStudies() {
  // A link counts once, also where two patients were linked several times.
  ProviderDefinition list =
      OfPatient("LinkedPatientStudiesProvider",
                StudyList("JOIN LINKEDPATIENT L1 ON L1.INTERNALPATIENTID = P.INTERNALPATIENTID"
                          " JOIN LINKEDPATIENT L2 ON L2.LINKID = L1.LINKID"
                          " AND L2.INTERNALPATIENTID <> L1.INTERNALPATIENTID"
                          " AND NOT EXISTS(SELECT 1 FROM LINKEDPATIENT E1"
                          " JOIN LINKEDPATIENT E2 ON E2.LINKID = E1.LINKID"
                          " WHERE E1.INTERNALPATIENTID = L1.INTERNALPATIENTID"
                          " AND E2.INTERNALPATIENTID = L2.INTERNALPATIENTID"
                          " AND E1.LINKID < L1.LINKID)"
                          " JOIN PATIENTSTUDY S ON S.INTERNALPATIENTID = L2.INTERNALPATIENTID"));
  list.on_get_data = ShowVisibleLinks;
  return list;
}

// Patients of several issuers may have the same ID.
void ShowVisiblePeople(DbClient& db, const RecordsRequest& request, RowSet& people) {
  const std::string user = TextOf(request.Params, "USERNAME");
  std::erase_if(people.rows, [&](const DataRow& person) {
    const auto study = Value<std::string>(
        db, {"SELECT STUDYINSTANCEUID FROM PATIENTSTUDY WHERE INTERNALSTUDYID = ?",
             person["INTERNALSTUDYID"]});
    return !SeesStudysPatient(db, user, study.value_or(""));
  });
}

// The names are those of users, too, so a row is found by its type, not by its texts.
ProviderDefinition ConsultingPhysicians() {
  ProviderDefinition list = OfPatient(
      "ConsultingPhysProvider",
      "SELECT L.INTERNALSTUDYID" + NameColumn("L", "LASTNAME", "LASTNAME") +
          NameColumn("L", "MIDDLENAME", "MIDDLENAME") + NameColumn("L", "FIRSTNAME", "FIRSTNAME") +
          NameColumn("L", "NAMESUFFIX", "NAMESUFFIX") +
          NameColumn("L", "NAMEPREFIX", "NAMEPREFIX") +
          // Behind the users, the database would begin with the people of all studies.
          ", L.PLAYERTYPE FROM STUDYPLAYERLIST L"
          " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = L.INTERNALSTUDYID"
          " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID" +
          JoinUser("L") +
          " WHERE L.PLAYERTYPE >= 5 AND P.PATIENTID = STORED_PATIENTID(:PATIENTID)");
  list.key = {"INTERNALSTUDYID", "PLAYERTYPE"};
  list.before_get_records = nullptr;
  list.on_get_data = ShowVisiblePeople;
  return list;
}

const std::vector<ProviderDefinition> kViewer{
    OfPatient("PatientStudiesProvider",
              StudyList("JOIN PATIENTSTUDY S ON S.INTERNALPATIENTID = P.INTERNALPATIENTID")),
    LinkedStudies(),
    // Those that the user may see. Presentation states have no place among them.
    {.name = "StudySeriesProvider",
     .sql = "SELECT G.SERIESINSTANCEUID, G.STUDYINSTANCEUID, G.SERIESTIMESTAMP, G.LATERALITY,"
            " G.SERIESDESCRIPTION, G.BODYPARTEXAMINED, G.MODALITY, G.INTERNALSERIESID,"
            " G.SERIESNUMBER, G.CONTRAST, G.IMAGETYPE3, G.IMAGETYPE4,"
            " (SELECT COUNT(*) FROM SERIESOBJECTS O"
            " WHERE O.SERIESINSTANCEUID = G.SERIESINSTANCEUID) AS NUMOBJECTS"
            " FROM GENERALSERIES G WHERE G.STUDYINSTANCEUID = :STUDYINSTANCEUID"
            " AND G.MODALITY IS DISTINCT FROM 'PR' AND MAY_SEE(:USERNAME, G.MODALITY)"
            " ORDER BY G.SERIESNUMBER",
     .key = {"SERIESINSTANCEUID"},
     .caller = "USERNAME",
     .before_get_records = ShowSeries},
    OfStudy(
        "StudyObjectsProvider",
        "SELECT O.* FROM GENERALSERIES G"
        " JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
        " WHERE G.STUDYINSTANCEUID = :STUDYINSTANCEUID ORDER BY G.SERIESNUMBER, O.OBJECTNUMBER"),
    OfStudy("KeyObjectsMappingProvider",
            "SELECT * FROM FIND_ALL_KEYOBJECTSMAPPING(:STUDYINSTANCEUID)"),
    OfStudy("KeyObjectsMultiFrameInfoProvider",
            "SELECT * FROM FIND_ALL_KOMULTIFRAMEINFO(:STUDYINSTANCEUID)"),
    OfStudy("RefSeriesObjectsMappingProvider",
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
     .caller = "USERNAME",
     .admin_sql = true,
     .before_get_records = ShowStudy},
    // Callers choose what they want to know of reports and of what those refer to.
    {.name = "SRInfoProvider",
     .sql = "SELECT * FROM SROBJECTS",
     .key = {"SOPINSTANCEUID"},
     .read_right = kAdmin,
     .client_sql = true},
    {.name = "SOPInstanceRefMacroProvider",
     .sql = "SELECT * FROM REFSERIESOBJECTSMAPPING",
     .key = {"SOPINSTANCEUID", "REFSOPINSTANCEUID", "REFFRAMENUMBER"},
     .read_right = kAdmin,
     .client_sql = true},
    {.name = "PSObjectsProvider",
     .sql = "SELECT * FROM PSOBJECTS",
     .key = {"SOPINSTANCEUID"},
     .read_right = kAdmin,
     .client_sql = true},
    ConsultingPhysicians(),
};

class TZRDicomViewerDBProviderService
    : public PublishedLists<IZRDicomViewerDBProviderService, kDicomDB, kViewer> {
 public:
  // For a user's name and the UIDs of studies, returns all lists of these studies at once: of each
  // kind one list for each study.
  DataAnswer DirectAS_DataRequest(const std::string& provider,
                                  const std::vector<std::string>& data) override {
    if (provider != "StudySeriesProvider" || data.empty()) {
      return PublishedLists::DirectAS_DataRequest(provider, data);
    }
    DataAnswer answer;
    for (const char* kind :
         {"StudySeriesProvider", "StudyObjectsProvider", "KeyObjectsMappingProvider",
          "SRObjectsProvider", "RefSeriesObjectsMappingProvider",
          "KeyObjectsMultiFrameInfoProvider"}) {
      std::vector<RecordsRequest> requests;
      for (std::size_t study = 1; study < data.size(); ++study) {
        requests.push_back({.ProviderName = kind,
                            .Params = {{"USERNAME", data[0]}, {"STUDYINSTANCEUID", data[study]}}});
      }
      std::vector<RowSet>& lists = answer.emplace_back();
      for (RecordsAnswer& records : DirectGetDataSetsRecords(requests)) {
        lists.push_back(std::move(records.Records));
      }
    }
    return answer;
  }
};

const ServiceRegistration<TZRDicomViewerDBProviderService> viewer{"ZRDicomViewerDBProviderService"};

}  // namespace
}  // namespace station
