// Which roles may move a study from one status to another, under which state of its report and at
// which facility. Front ends keep to it.

#include "contract/study_status_transition_service.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/batch_save.h"

namespace station {
namespace {

const Table<TZRStudyStatusTransitionInfo> kTransitions{
    {.name = "FINISHSTATUS",
     .key = "FinishStatusID",
     .exchangeable = "RoleName",
     .renamed = {{"RoleName", "USERS"},
                 {"StartingStatus", "STARTSTATUSORDER"},
                 {"FinishingStatus", "FINISHSTATUSORDER"}},
     .joined = {{"FacilityName", "F.FACILITYNAME"}},
     .joins = "LEFT JOIN FACILITIES F ON F.INTERNALFACILITYID = T.INTERNALFACILITYID"}};

// In place of a facility's key; old rules have 0.
constexpr int kAllFacilities = -1;

constexpr const char* kImagingFacilitiesSql =
    "SELECT INTERNALFACILITYID, FACILITYNAME FROM FACILITIES WHERE IMAGING = 'Y'"
    " ORDER BY FACILITYNAME COLLATE UNICODE_CI_AI";
constexpr const char* kOwnImagingFacilitiesSql = R"(
  SELECT F.INTERNALFACILITYID, F.FACILITYNAME
    FROM USERTOFACILITYMAP U JOIN FACILITIES F ON F.INTERNALFACILITYID = U.INTERNALFACILITYID
   WHERE U.INTERNALUSERID = :USERID AND F.IMAGING = 'Y' ORDER BY F.FACILITYNAME COLLATE UNICODE_CI_AI)";

class TStudyStatusTransitionService : public TZRSecureRemoteADODataModule,
                                      public IStudyStatusTransitionService {
 public:
  void GetStudyStatusTransitionViewInfo(TZRStudyStatusTransitionInfoList& StudyStatusTransitionList,
                                        StringArray& RoleNameList, TStatusInfoList& StatusList,
                                        TFacilitySummaryList& FacilityList, int UserID,
                                        bool HasSystemwideAdmin) override {
    StudyStatusTransitionList = GetStudyStatusTransitionList();
    RoleNameList = Column<StringArray>(
        *this,
        "SELECT ROLENAME FROM ROLELIST WHERE ROLEID > 0 ORDER BY ROLENAME COLLATE UNICODE_CI_AI");
    StatusList = Rows<TStatusInfoList>(
        *this, "SELECT STATUS, STATUSORDER FROM STUDYSTATUSVALUES ORDER BY STATUSORDER");
    FacilityList = FacilitiesOf(CallerID(UserID), HasSystemwideAdmin && HasRight("ISSYSWIDEADMIN"));
  }

  TDBPostResultInfo PostStudyStatusTransition(
      const TZRStudyStatusTransitionInfoList& AUpdatesAndInserts, const IntArray& ADeletionIDs,
      TZRStudyStatusTransitionInfoList& SuccessModels,
      TZRStudyStatusTransitionInfoList& FailureModels, IntArray& OldSuccessIDs) override {
    return BatchSave(*this, kTransitions, AUpdatesAndInserts, ADeletionIDs, SuccessModels,
                     FailureModels, OldSuccessIDs);
  }

  TZRStudyStatusTransitionInfoList GetStudyStatusTransitionList() override {
    return ReadAll(*this, kTransitions, {"ORDER BY T.STARTSTATUSORDER"});
  }

  // A facility's own rules come before those for all.
  TZRStudyStatusTransitionInfoList GetStudyStatusTransitionListByFacility(
      int InternalFacilityID) override {
    return ReadAll(*this, kTransitions,
                   {"WHERE T.INTERNALFACILITYID IN (?, ?, 0)"
                    " ORDER BY T.STARTSTATUSORDER, T.INTERNALFACILITYID DESC",
                    InternalFacilityID, kAllFacilities});
  }

 private:
  // Those for which the user may set up rules. For users who may access all of them, the first
  // entry stands for all together.
  TFacilitySummaryList FacilitiesOf(int user_id, bool has_all) {
    const auto all = Rows<TFacilitySummaryList>(*this, kImagingFacilitiesSql);
    const auto own = has_all ? all
                             : Rows<TFacilitySummaryList>(*this, kOwnImagingFacilitiesSql,
                                                          {{"USERID", user_id}});
    TFacilitySummaryList facilities;
    facilities.MakePresent();
    if (has_all || (!own.empty() && own.size() == all.size())) {
      TFacilitySummaryInfo& every = facilities.Add();
      every.InternalFacilityID = kAllFacilities;
      every.FacilityName = "<All Facilities>";
    }
    for (const TFacilitySummaryInfo& facility : own) facilities.Add(facility);
    return facilities;
  }
};

const ServiceRegistration<TStudyStatusTransitionService> registration{
    "StudyStatusTransitionService"};

}  // namespace
}  // namespace station
