// Studies that the station fetches by itself: it asks another station for a range of days, step by
// step, and puts what it finds on the list of what is to be fetched.

#include "contract/query_retrieve_service.h"
#include "data/access/or_null.h"
#include "database/connection/post_result.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr std::size_t kLongestUID = 64;

constexpr const char* kQueueSql = R"(
  SELECT Q.SERVICEID, COALESCE(Q.STARTTIME, TIMESTAMP '1899-12-30 00:00') AS STARTTIME,
         COALESCE(Q.ENDTIME, TIMESTAMP '1899-12-30 00:00') AS ENDTIME,
         COALESCE(Q.CURWORKINGTIME, Q.STARTTIME, TIMESTAMP '1899-12-30 00:00') AS CURWORKINGTIME,
         Q.ADDEDGENID, L.NETWORKNAME, L.PORT, L.AETITLE, L.USETLS
    FROM AUTOQUERYRETRIEVEQUEUE Q JOIN SERVICELIST L ON L.SERVICEID = Q.SERVICEID
   ORDER BY Q.STARTTIME DESC ROWS ?)";

DbValue TextOrNull(const std::string& text, std::size_t length) {
  const std::string cut = TrimAndTruncate(text, length);
  return cut.empty() ? DbValue(nullptr) : DbValue(cut);
}

class TQueryRetrieveService : public TZRSecureRemoteADODataModule, public IQueryRetrieveService {
 public:
  TZRQueryInfoList GetQueryList(int MaxCount) override {
    return Rows<TZRQueryInfoList>(*this, {kQueueSql, std::max(MaxCount, 0)});
  }

  // All studies of one step or, when the list is full, none.
  TDBPostResultInfo AddRetrieveList(int EntryID, const TZRRetrieveInfoList& RetrieveList) override {
    return WriteScope([&](TDBPostResultInfo& result) {
      if (RetrieveList.empty()) return;
      const int service = RetrieveList[0].ServiceID;
      const int count = static_cast<int>(RetrieveList.size());
      const int waiting =
          Value<int>(*this, {"SELECT COUNT(*) FROM REQUESTLIST WHERE SERVICEID = ?", service})
              .value_or(0);
      if (waiting > 0 &&
          waiting + count > Configuration().Dicom().MaxRequestEntriesPerService.GetValue()) {
        const std::string text =
            "(" + std::to_string(service) + ") Request queue overflow : Exiting records " +
            std::to_string(waiting) + ", attempting to add " + std::to_string(count) + " records.";
        Note(service, EntryID, text);
        result.Status = TDBResultStatus::dbrsCustomError;
        result.ErrorMessage = text;
        return;
      }
      for (const TZRRetrieveInfo& study : RetrieveList) {
        const std::size_t length = Trim(study.StudyInstanceUID).size();
        if (length == 0 || length > kLongestUID) {
          Note(service, EntryID,
               "(" + std::to_string(EntryID) + ", " + std::to_string(service) +
                   ") StudyInstanceUID is " + (length == 0 ? "missing" : "too long") +
                   " for accession number " + study.AccessionNumber +
                   ". Skipping incorrect record.");
        } else {
          Request(study);
        }
      }
    });
  }

  void SetAutoQueryStatus(const TZRQueryInfo& QueryInfo, int RetrieveCount, bool Success) override {
    const TDateTime start = QueryInfo.StartTime, end = QueryInfo.EndTime;
    const TDateTime now = QueryInfo.CurWorkingTime;
    const bool is_finished = (end > start && now >= end) || (end < start && now <= end);
    const std::string where = "(" + std::to_string(QueryInfo.ServiceID) + ":" + QueryInfo.AETitle;
    const std::string count = std::to_string(RetrieveCount);
    const std::string until = FormatDateTime("yyyy-mm-dd hh:nn:ss", now);
    // While the station was asked, a user may have put other days in the place of these.
    const Sql entry("SERVICEID = ? AND ADDEDGENID = COALESCE(NULLIF(?, 0), ADDEDGENID)",
                    QueryInfo.ServiceID, QueryInfo.AddedGenID);
    ChangeScope([&] {
      if (Success && is_finished) {
        Execute(*this, {"DELETE FROM AUTOQUERYRETRIEVEQUEUE WHERE %s", entry});
      } else if (Success) {
        Execute(*this, {"UPDATE AUTOQUERYRETRIEVEQUEUE SET CURWORKINGTIME = ? WHERE %s",
                        DbValue(now), entry});
      }
      if (RetrieveCount <= 0) return;
      Note(QueryInfo.ServiceID, QueryInfo.AddedGenID,
           Success ? where + ") " + count +
                         " studies have been requested for study datetime upto " + until
                   : where + ") Request " + count +
                         " studies fail for querying study datetime upto " + until);
    });
  }

  TDBPostResultInfo AddAutoQuery(const TZRQueryInfo& QueryInfo) override {
    return WriteScope([&](TDBPostResultInfo&) {
      if (!Value<int>(*this,
                      {"SELECT 1 FROM SERVICELIST WHERE SERVICEID = ?", QueryInfo.ServiceID})) {
        throw EZRParamInvalidException("There is no such station.");
      }
      Execute(*this,
              {"INSERT INTO AUTOQUERYRETRIEVEQUEUE (SERVICEID, STARTTIME, ENDTIME)"
               " VALUES (?, ?, ?)",
               QueryInfo.ServiceID, DbValue(QueryInfo.StartTime), DbValue(QueryInfo.EndTime)});
    });
  }
  void DeleteAutoQuery(int ServiceID) override {
    Execute(*this, {"DELETE FROM AUTOQUERYRETRIEVEQUEUE WHERE SERVICEID = ?", ServiceID});
  }

  TZRDicomServiceInfoList GetQueryServiceList() override {
    return Rows<TZRDicomServiceInfoList>(*this,
                                         "SELECT L.SERVICEID, L.SERVICENAME FROM QUERYSERVICE Q"
                                         " JOIN SERVICELIST L ON L.SERVICEID = Q.SERVICEID ORDER "
                                         "BY L.SERVICENAME COLLATE UNICODE_CI_AI");
  }
  bool GetUseDicomGet(int ServiceID) override {
    return Value<bool>(*this,
                       {"SELECT USEDICOMGET FROM QUERYSERVICE WHERE SERVICEID = ?", ServiceID})
        .value_or(false);
  }
  void SetUseDicomGet(int ServiceID, bool UseDicomGet) override {
    Execute(*this, {"UPDATE QUERYSERVICE SET USEDICOMGET = ? WHERE SERVICEID = ?",
                    UseDicomGet ? "Y" : "N", ServiceID});
  }

 private:
  // One that waits already is passed over.
  void Request(const TZRRetrieveInfo& study) {
    try {
      ChangeScope([&] {
        Execute(*this,
                "INSERT INTO REQUESTLIST (SERVICEID, STUDYINSTANCEUID, PATIENTID,"
                " ISSUEROFPATIENTID, PRIORITY, USERNAME, ACCESSIONNUMBER, STUDYDATETIME, STUDYID,"
                " FAMILYNAME, GIVENNAME, MAXFAILURES, AUTOQUERY, STATUS, NUMFAILURES) VALUES"
                " (:SERVICE, :STUDY, :PATIENT, :ISSUER, :PRIORITY, :USERNAME, :ACCESSION, :TIME,"
                " :STUDYID, :FAMILY, :GIVEN, :FAILURES, 'Y', 0, 0)",
                {{"SERVICE", study.ServiceID},
                 {"STUDY", Trim(study.StudyInstanceUID)},
                 {"PATIENT", TextOrNull(study.PatientID, 64)},
                 {"ISSUER", TextOrNull(study.IssuerOfPatientID, 64)},
                 {"PRIORITY", study.Priority},
                 {"USERNAME", TextOrNull(study.UserName, 64)},
                 {"ACCESSION", TextOrNull(study.AccessionNumber, 16)},
                 {"TIME", OrNull(study.StudyDateTime)},
                 {"STUDYID", TextOrNull(study.StudyID, 16)},
                 {"FAMILY", TextOrNull(study.FamilyName, 64)},
                 {"GIVEN", TextOrNull(study.GivenName, 64)},
                 {"FAILURES", Configuration().Dicom().MaxRetrieveFailuresForAutoQuery.GetValue()}});
      });
    } catch (const FirebirdError& failure) {
      if (!failure.Has(firebird_status::kUniqueKey)) throw;
    }
  }

  void Note(int service, int entry, const std::string& text) {
    Execute(*this,
            {"INSERT INTO AUTOQUERYRETRIEVELOG (SERVICEID, ENTRYTIME, DESCRIPTION)"
             " VALUES (?, CAST('NOW' AS TIMESTAMP), ?)",
             service, TrimAndTruncate("(QueueID:" + std::to_string(entry) + ") " + text, 255)});
  }
};

const ServiceRegistration<TQueryRetrieveService> registration{"QueryRetrieveService"};

}  // namespace
}  // namespace station
