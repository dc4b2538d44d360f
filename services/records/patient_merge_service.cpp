// Merging patients and studies, as users ask for it.

#include "contract/patient_merge_service.h"

#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"
#include "services/reading/study_players.h"
#include "services/records/record_access.h"
#include "services/records/record_change.h"
#include "services/records/record_merge.h"
#include "services/records/study_groups.h"

namespace station {
namespace {

class TPatientMergeService : public TZRSecureRemoteADODataModule, public IPatientMergeService {
 public:
  void Merge(const TMergeOperationInfo& MergeInfo, bool) override {
    const TMergeOperationInfo merge = InCallersName(MergeInfo);
    ShowReports(*this, MergePatient(*this, merge));
  }

  void MergeTwoStudies(const TMergeStudyOperationInfo& MergeInfo) override {
    CheckSeesPatientsOf(*this, SessionUserID(),
                        {MergeInfo.OldStudyInstanceUID, MergeInfo.NewStudyInstanceUID});
    const TMergeStudyOperationInfo merge = InCallersName(MergeInfo);
    ShowReports(*this, MergeStudy(*this, merge));
  }

  // Refuses when somebody else changed one of the studies after the user had read it.
  TDBPostResultInfo CheckAndMergeTwoStudies(const TMergeStudyOperationInfo& MergeInfo,
                                            const std::string&) override {
    CheckSeesPatientsOf(*this, SessionUserID(),
                        {MergeInfo.OldStudyInstanceUID, MergeInfo.NewStudyInstanceUID});
    const int from = GetInternalStudyIDForStudyUID(*this, MergeInfo.OldStudyInstanceUID);
    const int found = GetInternalStudyIDForStudyUID(*this, MergeInfo.NewStudyInstanceUID);
    const int to = found == from ? -1 : found;  // there is no second study to merge it with
    const TMergeStudyOperationInfo merge = InCallersName(MergeInfo);
    TDBPostResultInfo result;
    IntArray joined;
    try {
      ChangeRecords(*this, [&] {
        LockStudies(*this, {from, to});
        if (IsStudyUnchanged(*this, from, MergeInfo.OldStudyVersion, SessionGUID(), result) &&
            IsStudyUnchanged(*this, to, MergeInfo.NewStudyVersion, SessionGUID(), result)) {
          joined = MergeStudy(*this, merge);
        }
      });
      if (result.Status == TDBResultStatus::dbrsSuccess) {
        ShowReports(*this, joined);
      }
    } catch (const std::exception& failure) {
      SetDBPostResultInfo(failure, result);
    }
    return result;
  }

  void GetStudyHL7Updated(const std::string& StudyInstanceUIDA,
                          const std::string& StudyInstanceUIDB, bool& HL7UpdatedA,
                          bool& HL7UpdatedB) override {
    HL7UpdatedA = IsHL7Updated(StudyInstanceUIDA);
    HL7UpdatedB = IsHL7Updated(StudyInstanceUIDB);
  }

 private:
  template <class MergeInfo>
  MergeInfo InCallersName(MergeInfo merge) const {
    merge.UserName = CallerName(merge.UserName);
    return merge;
  }

  bool IsHL7Updated(const std::string& study_uid) {
    return Value<bool>(
               *this, {"SELECT HL7UPDATED FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = ?", study_uid})
        .value_or(false);
  }
};

const ServiceRegistration<TPatientMergeService> registration{"PatientMergeService"};

}  // namespace
}  // namespace station
