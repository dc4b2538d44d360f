// Kinds of exams that can be ordered, with the procedures that each is billed by, and what keeps
// the places of a practice from being deleted.

#include "contract/ris_study_types_service.h"

#include <array>

#include "foundation/text.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/dependants.h"
#include "services/base/master_save.h"
#include "services/billing/code_search.h"

namespace station {
namespace {

// Which use of what keeps it from being deleted, by the numbers that callers know it by.
constexpr std::array kTypeUses{
    Use{5, "PATIENTSTUDY S",
        "EXISTS(SELECT 1 FROM APPOINTMENTS A WHERE A.INTERNALSTUDYID = S.INTERNALSTUDYID)"
        " AND S.INTERNALSTUDYTYPEID > 0 AND S.INTERNALSTUDYTYPEID"},
    Use{7, "REFERRALINBOX", "STUDYTYPEID > 0 AND STUDYTYPEID"}};
constexpr std::array kRoomUses{
    Use{29,
        "ROOMS R JOIN PATIENTSTUDY S ON S.INTERNALDEPARTMENTID = R.INTERNALDEPTID"
        " AND S.PATLOCROOMDESC = R.ROOM",
        "R.INTERNALROOMID"},
    Use{30, "RESOURCES", "INTERNALROOMID"}};
constexpr std::array kDepartmentUses{Use{31, "PATIENTSTUDY", "INTERNALDEPARTMENTID"},
                                     Use{32, "RESOURCES", "INTERNALDEPTID"}};
constexpr std::array kFacilityUses{
    Use{33, "FACILITIES F JOIN WORKLISTDISPLAY W ON W.INSTITUTIONNAME = F.FACILITYNAME",
        "F.INTERNALFACILITYID"},
    Use{34, "USERTOFACILITYMAP", "INTERNALFACILITYID"},
    Use{33, "STUDYPLAYERLIST", "INTERNALFACILITYID"},
    Use{36, "TEMPLATEFACILITIES", "INTERNALFACILITYID"},
    Use{37, "FINISHSTATUS", "INTERNALFACILITYID"}};
// Resources are also blocked by appointments without a study.
constexpr std::array kResourceUses{Use{35, "APPOINTMENTS", "INTERNALSTUDYID >= 0 AND RESOURCEID"}};

const Table<TRISStudyTypeInfo> kTypes{{.name = "STUDYTYPES",
                                       .key = "InternalStudyTypeID",
                                       .exchangeable = "StudyTypeCode",
                                       .references = {"ModalityID", "BodyPartID", "LateralityID"},
                                       .uses = AsReferences(kTypeUses)}};

const Table<TRISStudyTypeDetailInfo> kDetails{
    {.name = "STUDYTYPEDETAILS",
     .key = "InternalStudyDetailID",
     .exchangeable = "CombinedModifier",  // and with it the procedure, in the same constraint
     .exchangeable_width = 8,
     .joined = {{"ProcCodeName", "P.PROCCODENAME || ', ' || COALESCE(P.DESCRIPTION, '')"}},
     .joins = "JOIN PROCCODES P ON P.PROCCODEID = T.PROCCODEID"}};

// What the editor of details shows of a procedure.
constexpr SqlName kProceduresSql =
    "SELECT P.PROCCODEID AS INTERNALPROCCODEID, P.PROCCODENAME, P.DESCRIPTION AS PROCDESCRIPTION"
    " FROM PROCCODES P";

// The database tells two details of one procedure apart by it, as those for either knee. A form may
// send it as it was before a modifier changed.
TRISStudyTypeDetailInfoList WithCombinedModifiers(TRISStudyTypeDetailInfoList details) {
  for (TRISStudyTypeDetailInfo& detail : details) {
    detail.CombinedModifier =
        detail.Modifier1 + detail.Modifier2 + detail.Modifier3 + detail.Modifier4;
  }
  return details;
}

class TRISStudyTypesService : public TZRSecureRemoteADODataModule, public IRISStudyTypesService {
 public:
  // With the details of the first type.
  void GetAllStudyTypesAndDetails(TRISStudyTypeInfoList& RISStudyTypeInfoList,
                                  TRISStudyTypeDetailInfoList& RISStudyTypeDetailInfoList,
                                  TModalityList& ModalityList, TBodyPartList& BodyPartList,
                                  TLateralityList& LateralityList) override {
    RISStudyTypeInfoList =
        ReadAll(*this, kTypes, {"ORDER BY T.STUDYTYPECODE COLLATE UNICODE_CI_AI"});
    for (TRISStudyTypeInfo& type : RISStudyTypeInfoList) {
      if (type.LateralityID == 0) type.LateralityID = -1;
    }
    RISStudyTypeDetailInfoList = GetStudyTypeDetails(
        RISStudyTypeInfoList.empty() ? -1 : RISStudyTypeInfoList[0].InternalStudyTypeID);
    ModalityList = Rows<TModalityList>(*this,
                                       "SELECT MODALITYID AS INTERNALMODALITYID, MODALITYNAME"
                                       " FROM MODALITIES ORDER BY MODALITYNAME");
    BodyPartList =
        Rows<TBodyPartList>(*this,
                            "SELECT BODYPARTID AS INTERNALBODYPARTID, BODYPARTNAME"
                            " FROM BODYPARTS ORDER BY BODYPARTNAME COLLATE UNICODE_CI_AI");
    LateralityList =
        Rows<TLateralityList>(*this,
                              "SELECT LATERALITYID AS INTERNALLATERALITYID, LATERALITYNAME"
                              " FROM LATERALITIES ORDER BY LATERALITYNAME");
  }

  TRISStudyTypeDetailInfoList GetStudyTypeDetails(int InternalStudyTypeID) override {
    return ReadAll(*this, kDetails,
                   {"WHERE T.INTERNALSTUDYTYPEID = ?"
                    " ORDER BY T.ORDERID, T.INTERNALSTUDYDETAILID",
                    InternalStudyTypeID});
  }

  TDBPostResultInfo PostStudyTypesAndDetails(
      const TRISStudyTypeInfoList& AUpdatesAndInserts, const IntArray& ADeletionIDs,
      TRISStudyTypeInfoList& SuccessModels, TRISStudyTypeInfoList& FailureModels,
      IntArray& OldSuccessIDs, const TRISStudyTypeDetailInfoList& ADetailUpdatesAndInserts,
      const IntArray& ADetailDeletionIDs, TRISStudyTypeDetailInfoList& DetailSuccessModels,
      TRISStudyTypeDetailInfoList& DetailFailureModels, IntArray& DetailOldSuccessIDs) override {
    const auto details = WithCombinedModifiers(ADetailUpdatesAndInserts);
    TDBPostResultInfo result =
        SaveWithDetails(*this,
                        ListChanges{kTypes, AUpdatesAndInserts, ADeletionIDs, SuccessModels,
                                    FailureModels, OldSuccessIDs},
                        ListChanges{kDetails, details, ADetailDeletionIDs, DetailSuccessModels,
                                    DetailFailureModels, DetailOldSuccessIDs},
                        &TRISStudyTypeDetailInfo::InternalStudyTypeID);
    if (result.ErrorCode == kReference) {
      TRISStudyTypeDetailInfoList of_refused;  // these have been told
      NameMissingReference(Renumber(details, &TRISStudyTypeDetailInfo::InternalStudyTypeID, kTypes,
                                    SuccessModels, OldSuccessIDs, of_refused),
                           DetailFailureModels, result);
    }
    return result;
  }

  // What a description has, else what a code begins with.
  TProcAndStudyDetailSummaryListInfo GetProcCodes(const std::string& ASearchCriteria,
                                                  bool BillableProcCodeOnly) override {
    const SqlName in_use = BillableProcCodeOnly ? SqlName("P.ISACTIVE = 'Y' AND P.ISBILLABLE = 'Y'")
                                                : SqlName("P.ISACTIVE = 'Y'");
    const auto read = [&](const Sql& rest) {
      return Rows<TProcAndStudyDetailSummaryListInfo>(*this, Sql("%s %s", kProceduresSql, rest));
    };
    auto found =
        read({"WHERE %s AND %s ORDER BY P.DESCRIPTION COLLATE UNICODE_CI_AI, P.PROCCODENAME",
              DescriptionHas("P.DESCRIPTION", ASearchCriteria), in_use});
    if (found.empty()) {
      const Sql code = BeginsWithCode("P.PROCCODENAME", TrimAndTruncate(ASearchCriteria, 64));
      found = read({"WHERE %s AND %s ORDER BY P.PROCCODENAME, P.DESCRIPTION",
                    code.empty() ? Sql("1 = 1") : code, in_use});
    }
    return found;
  }

  int DependantsExistByStudyType(const IntArray& StudyTypeIDs, int& DependantType) override {
    return FirstDependant(*this, StudyTypeIDs, kTypeUses, UseOrder::ByKey, DependantType);
  }
  int RoomDependentsExistByStudy(const IntArray& RoomIDs, int& DependentType) override {
    return FirstDependant(*this, RoomIDs, kRoomUses, UseOrder::ByUse, DependentType);
  }
  int CheckResourceDependents(const IntArray& ResourceIDs, int& DependentType) override {
    return FirstDependant(*this, ResourceIDs, kResourceUses, UseOrder::ByUse, DependentType);
  }
  int DepartmentDependentsExistByStudy(const IntArray& DepartmentIDs, int& DependentType) override {
    return FirstDependant(*this, DepartmentIDs, kDepartmentUses, UseOrder::ByUse, DependentType);
  }
  int FacilityDependentsExistByStudy(const IntArray& FacilityIDs, int& DependentType) override {
    return FirstDependant(*this, FacilityIDs, kFacilityUses, UseOrder::ByUse, DependentType);
  }

 private:
  static constexpr int kReference = 4;

  // If a procedure or a study type has been deleted meanwhile, none of the posted details is saved.
  void NameMissingReference(const TRISStudyTypeDetailInfoList& details,
                            TRISStudyTypeDetailInfoList& refused, TDBPostResultInfo& result) {
    for (const TRISStudyTypeDetailInfo& detail : details) {
      const bool has_type = kTypes.Contains(*this, detail.InternalStudyTypeID);
      const bool has_procedure =
          Value<int>(*this, {"SELECT 1 FROM PROCCODES WHERE PROCCODEID = ?", detail.ProcCodeID})
              .has_value();
      if (has_type && has_procedure) continue;
      refused.Add(detail);
      result.StringReturnArray.push_back(has_procedure ? "Study Type" : "Procedure Code");
      return;
    }
  }
};

const ServiceRegistration<TRISStudyTypesService> registration{"RISStudyTypesService"};

}  // namespace
}  // namespace station
