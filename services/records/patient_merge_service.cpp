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
        const auto is_unchanged = [&](int study, int known_version) {
          return IsMergedLast(study, merge.UserName) ||
                 IsStudyUnchanged(*this, study, known_version, SessionGUID(), result);
        };
        if (is_unchanged(from, MergeInfo.OldStudyVersion) &&
            is_unchanged(to, MergeInfo.NewStudyVersion)) {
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

  // Whether this user's last merge is the latest change of the study: of three that are to be one,
  // the second is merged into it after the first. Forms that are open have to learn of a merge, so
  // it counts as no session's change.
  bool IsMergedLast(int study, const std::string& user_name) {
    return Value<int>(*this, {"SELECT FIRST 1 1 FROM PATIENTSTUDY S JOIN STUDYACCESS A"
                              " ON A.STUDYINSTANCEUID = S.STUDYINSTANCEUID"
                              " AND A.ACCESSTYPE = 'MERGE STUDY' AND A.USERNAME = S.LASTUPDATEUSER"
                              " WHERE S.INTERNALSTUDYID = ? AND S.LASTUPDATEUSER = ?"
                              " AND S.LASTUPDATEUSERSESSIONGUID IS NULL",
                              study, user_name})
        .has_value();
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
