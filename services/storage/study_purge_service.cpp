// Keeps the number of studies within a limit.

#include <exception>

#include "contract/study_purge_service.h"
#include "foundation/log.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"
#include "services/records/patient_documents.h"

namespace station {
namespace {

// The first study of a group stays as long as the others need its reports, so it is the last to go.
constexpr const char* kOldestSql = R"(
  SELECT STUDYINSTANCEUID
    FROM (SELECT * FROM PATIENTSTUDY ORDER BY INSERTIONDATETIME, INTERNALSTUDYID ROWS ?) S
   ORDER BY IIF(EXISTS(SELECT 1 FROM STUDYGROUP G
                        WHERE G.PRIMARYINTERNALSTUDYID = S.INTERNALSTUDYID), 1, 0),
            INSERTIONDATETIME, INTERNALSTUDYID)";

class TStudyPurgeService : public TZRSecureRemoteADODataModule, public IStudyPurgeService {
 public:
  // The studies that came first go. One of them that is still needed stays, and no newer one goes
  // in its place. One that can't be deleted doesn't keep the others; its failure is thrown in the
  // end.
  void Purge(int AllowedStudyCount) override {
    // Elsewhere such a number means that there is no limit.
    if (AllowedStudyCount < 0) throw EStationError("The number of studies that may stay is wrong");
    const int surplus = CountStudies() - AllowedStudyCount;
    if (surplus <= 0) return;
    const auto oldest = Column<StringArray>(*this, {kOldestSql, surplus});
    std::exception_ptr first_failure;
    for (const std::string& study : oldest) {
      try {
        DeleteStudy(study);
      } catch (const std::exception& failure) {
        LogMsgFmt("StudyPurgeService - Study %s can't be deleted: %s", study, failure.what());
        if (!first_failure) first_failure = std::current_exception();
      }
    }
    if (first_failure) std::rethrow_exception(first_failure);
  }

  void StudyCount(int& NumStudies) override { NumStudies = CountStudies(); }

 private:
  int CountStudies() { return Value<int>(*this, "SELECT COUNT(*) FROM PATIENTSTUDY").value(); }

  // The patient goes with the last study.
  void DeleteStudy(const std::string& study) {
    const std::optional<int> patient =
        Value<int>(*this, {"SELECT INTERNALPATIENTID FROM PATIENTSTUDY"
                           " WHERE STUDYINSTANCEUID = ? AND IS_STUDY_DONE(INTERNALSTUDYID)",
                           study});
    if (!patient) return;
    DeleteButDocuments(*this, study, "SYSTEM", [&] {
      Call(*this, "LOGSTUDY_WITHOUT_USER_CHECK",
           {{"STUDYINSTANCEUID", study},
            {"USERNAME", "SYSTEM"},
            {"ACCESSTYPE", "AUTO DELETE STUDY"}});
      Call(*this, "DELETESTUDY", {{"STUDYINSTANCEUID", study}, {"USERNAME", "SYSTEM"}});
      if (Value<int>(*this, {"SELECT FIRST 1 1 FROM PATIENTSTUDY WHERE INTERNALPATIENTID = ?",
                             *patient})) {
        return;
      }
      Call(*this, "DELETEPATIENT_INTPATID",
           {{"INTERNALPATIENTID", *patient}, {"USERNAME", "SYSTEM"}});
    });
  }
};

const ServiceRegistration<TStudyPurgeService> registration{"StudyPurgeService"};

}  // namespace
}  // namespace station
