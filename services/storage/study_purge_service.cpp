// Keeps the number of studies within a limit.

#include <algorithm>

#include "contract/study_purge_service.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr std::size_t kBatch = 10;

class TStudyPurgeService : public TZRSecureRemoteADODataModule, public IStudyPurgeService {
 public:
  // The studies that came first go. One of them that is still needed stays, and no newer one goes
  // in its place.
  void Purge(int AllowedStudyCount) override {
    const int surplus = CountStudies() - std::max(AllowedStudyCount, 0);
    if (surplus <= 0) return;
    const auto oldest =
        Column<StringArray>(*this, {"SELECT STUDYINSTANCEUID FROM PATIENTSTUDY"
                                    " ORDER BY INSERTIONDATETIME, INTERNALSTUDYID ROWS ?",
                                    surplus});
    for (std::size_t first = 0; first < oldest.size(); first += kBatch) {
      ChangeScope([&] {
        for (std::size_t i = first; i < std::min(first + kBatch, oldest.size()); ++i) {
          DeleteStudy(oldest[i]);
        }
      });
    }
  }

  void StudyCount(int& NumStudies) override { NumStudies = CountStudies(); }

 private:
  int CountStudies() { return Value<int>(*this, "SELECT COUNT(*) FROM PATIENTSTUDY").value(); }

  // The patient goes with his last study.
  void DeleteStudy(const std::string& study) {
    const std::optional<int> patient =
        Value<int>(*this, {"SELECT INTERNALPATIENTID FROM PATIENTSTUDY"
                           " WHERE STUDYINSTANCEUID = ? AND IS_STUDY_SPARE(INTERNALSTUDYID)",
                           study});
    if (!patient) return;
    Call(
        *this, "LOGSTUDY_WITHOUT_USER_CHECK",
        {{"STUDYINSTANCEUID", study}, {"USERNAME", "SYSTEM"}, {"ACCESSTYPE", "AUTO DELETE STUDY"}});
    Execute(*this, {"DELETE FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = ?", study});
    Execute(*this, {"DELETE FROM PATIENTMODULE P WHERE P.INTERNALPATIENTID = ? AND NOT EXISTS("
                    "SELECT 1 FROM PATIENTSTUDY S"
                    " WHERE S.INTERNALPATIENTID = P.INTERNALPATIENTID)",
                    *patient});
  }
};

const ServiceRegistration<TStudyPurgeService> registration{"StudyPurgeService"};

}  // namespace
}  // namespace station
