// Rules by which physicians are told what to consider with a patient.

#include "contract/clinical_decision_support_service.h"

#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/batch_save.h"
#include "services/clinical/decision_rules.h"
#include "services/records/record_access.h"
#include "services/users/roles.h"

namespace station {
namespace {

const Table<TClinicalDecisionSupportInfo> kRules{{.name = "CLINICALDECISIONSUPPORT",
                                                  .key = "InternalClinSuppID",
                                                  .exchangeable = "ClinSuppName"}};

class TClinicalDecisionSupportService : public TZRSecureRemoteADODataModule,
                                        public IClinicalDecisionSupportService {
 public:
  void GetAllRolesAndClinicalDecisionSupportSummary(
      TRoleSummaryInfoList& RoleList,
      TClinicalDecisionSupportSummaryInfoList& ClinicalDecisionSupportSummaryInfoList,
      TClinicalDecisionSupportInfo& ClinicalDecisionSupportInfo) override {
    RoleList = Rows<TRoleSummaryInfoList>(*this,
                                          "SELECT ROLEID, ROLENAME FROM ROLELIST WHERE ROLEID > -1"
                                          " ORDER BY ROLENAME COLLATE UNICODE_CI_AI");
    auto& summary = ClinicalDecisionSupportSummaryInfoList;
    summary = Rows<TClinicalDecisionSupportSummaryInfoList>(
        *this,
        "SELECT INTERNALCLINSUPPID, CLINSUPPNAME FROM CLINICALDECISIONSUPPORT"
        " ORDER BY INTERNALCLINSUPPID");
    if (!summary.empty()) {
      GetClinicalDecisionSupportInfoByID(summary[0].InternalClinSuppID,
                                         ClinicalDecisionSupportInfo);
    }
  }

  void GetClinicalDecisionSupportInfoByID(
      int ClinicalDecisionSupportID,
      TClinicalDecisionSupportInfo& ClinicalDecisionSupportInfo) override {
    const auto rules =
        ReadAll(*this, kRules, {"WHERE T.INTERNALCLINSUPPID = ?", ClinicalDecisionSupportID});
    if (rules.empty()) return;
    ClinicalDecisionSupportInfo = rules[0];
    ClinicalDecisionSupportInfo.RoleList = Rows<TCodeSummaryInfoList>(
        *this, {"SELECT R.ROLEID AS INTERNALCODEID, R.ROLENAME AS CODE FROM CLINSUPPROLES C"
                " JOIN ROLELIST R ON R.ROLEID = C.ROLEID WHERE C.INTERNALCLINSUPPID = ?"
                " ORDER BY R.ROLENAME COLLATE UNICODE_CI_AI",
                ClinicalDecisionSupportID});
  }

  TDBPostResultInfo PostClinicalDecisionSupport(
      const TClinicalDecisionSupportInfoList& AUpdatesAndInserts, const IntArray& ADeletionIDs,
      TClinicalDecisionSupportInfoList& SuccessModels,
      TClinicalDecisionSupportInfoList& FailureModels, IntArray& OldSuccessIDs) override {
    return BatchSave(*this, kRules, AUpdatesAndInserts, ADeletionIDs, SuccessModels, FailureModels,
                     OldSuccessIDs,
                     {.details =
                          [this](const TClinicalDecisionSupportInfo& rule) {
                            RequireName(&TClinicalDecisionSupportInfo::ClinSuppName,
                                        "A rule needs a name")(rule);
                            if (rule.IsActive) CheckCriteria(*this, rule);
                            SaveRoles(rule);
                          },
                      .saves_all_or_none = true});
  }

  TClinicalDecisionSupportInfoList GetClinicalDecisionSupportByPatientIDAndRoleID(
      int InternalPatientID, int InternalRoleID) override {
    const int patient = KeyIfVisible(*this, SessionUserID(), InternalPatientID);
    if (patient < 0) return {};
    const int role = MayActForOthers() ? InternalRoleID : RoleOfUser(*this, SessionUserID());
    return FindMetRules(*this, patient, role);
  }

 private:
  void SaveRoles(const TClinicalDecisionSupportInfo& rule) {
    Execute(*this,
            {"DELETE FROM CLINSUPPROLES WHERE INTERNALCLINSUPPID = ?", rule.InternalClinSuppID});
    for (const TCodeSummaryInfo& role : rule.RoleList) {
      if (role.InternalCodeID <= 0) continue;
      Execute(*this, {"UPDATE OR INSERT INTO CLINSUPPROLES (INTERNALCLINSUPPID, ROLEID)"
                      " VALUES (?, ?) MATCHING (INTERNALCLINSUPPID, ROLEID)",
                      rule.InternalClinSuppID, role.InternalCodeID});
    }
  }
};

const ServiceRegistration<TClinicalDecisionSupportService> registration{
    "ClinicalDecisionSupportService"};

}  // namespace
}  // namespace station
