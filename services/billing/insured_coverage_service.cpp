// By what insurances patients are covered.

#include <algorithm>
#include <iterator>
#include <optional>

#include "contract/insured_coverage_info_service.h"
#include "foundation/dates.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/audit.h"
#include "services/base/table.h"
#include "services/base/visibility.h"
#include "services/billing/charges.h"
#include "services/billing/coverage_levels.h"
#include "services/records/record_access.h"

namespace station {
namespace {

ShownForms coverage_forms{TInsuredCoverageInfo::Type, "InternalCoverageID"};

const Table<TInsuredCoverageInfo> kCoverages{
    {.name = "INSURANCECOVERAGE",
     .key = "InternalCoverageID",
     .renamed = {{"InsuredRelationship", "PATIENTRELATION"},
                 {"EffectiveTo", "EFFECTIVEENDDATE"},
                 {"EffectiveFrom", "EFFECTIVESTARTDATE"},
                 {"FirstName", "GIVENNAME"},
                 {"LastName", "FAMILYNAME"},
                 {"CellPhoneNumber", "CELLPHONE"},
                 {"BusinessPhoneNumber", "BUSINESSPHONE"},
                 {"HomePhoneNumber", "CONTACTPHONE"},
                 {"ActiveCoverage", "STATUS"},
                 {"EmployerID", "INTERNALEMPLOYERID"},
                 {"InsuranceCompanyID", "INTERNALPAYERID"},
                 {"AccidentType.Code", "ACCIDENTTYPECODE"}},
     .not_saved = {"InsurancePlanID", "InsurancePlanName"},
     .references = {"EmployerID"},
     .cut = {{"City", 24, TableDefinition::Keep::End}},
     .joined = {{"EmployerName", "E.EMPLOYERNAME"},
                {"InsuranceCompanyName", "C.COMPANYNAME"},
                {"InsuranceCompanyWebSite", "C.WEBSITE"},
                {"AuthorizationPhone", "C.AUTHORIZATIONPHONE"},
                {"CarrierID", "C.CARRIERID"},
                {"FinancialTypeID", "C.FINANCIALTYPEID"},
                {"FinancialTypeName", "F.FINANCIALTYPENAME"},
                {"AccidentType.ID", "A.ID"},
                {"AccidentType.Name", "A.NAME"}},
     .joins = "LEFT JOIN INSURANCECOMPANY C ON C.COMPANYID = T.INTERNALPAYERID"
              " LEFT JOIN FINANCIALTYPE F ON F.FINANCIALTYPEID = C.FINANCIALTYPEID"
              " LEFT JOIN EMPLOYER E ON E.EMPLOYERID = T.INTERNALEMPLOYERID"
              " LEFT JOIN ACCIDENTTYPE A ON A.CODE = T.ACCIDENTTYPECODE"}};

// The first, second and third one of a patient.
enum Level { kPrimary = 1, kSecondary = 2, kTertiary = 3 };

// What moves up when another coverage has left its level, as callers number it.
struct Move {
  Level from, to;
};
constexpr Move kMoves[] = {{kSecondary, kPrimary}, {kTertiary, kSecondary}, {kTertiary, kPrimary}};

// The patient's coverages are listed with their insurers, which can't be deleted meanwhile.
void CheckInsurer(DbClient& db, int company) {
  if (!Value<int>(db, {"SELECT 1 FROM INSURANCECOMPANY WHERE COMPANYID = ? WITH LOCK", company})) {
    throw EZRParamInvalidException("There is no such insurance company.");
  }
}

class TInsuredCoverageInfoService : public TZRSecureRemoteADODataModule,
                                    public IInsuredCoverageInfoService {
 public:
  // The latest one that somebody still has: a mistaken one that was removed is entered anew. Where
  // policies are renewed under their number, that of today comes before next year's and last
  // year's. Several members of a family have the same policy, and the user may see only some of
  // them. The first few are enough, since thousands may be insured by a number such as "NONE".
  TInsuredCoverageInfo GetActiveInsuredCoverageInfo(const std::string& ACompanyID,
                                                    const std::string& AInsuredID,
                                                    const std::string& AGroupNumber) override {
    for (const int key : Column<IntArray>(
             *this,
             {"SELECT FIRST 20 T.INTERNALCOVERAGEID FROM INSURANCECOVERAGE T"
              " WHERE CAST(T.INTERNALPAYERID AS VARCHAR(16)) = ? AND T.INSUREDID = ?"
              " AND COALESCE(T.POLICYGROUP, '') = ? AND T.STATUS = 'A'"
              " ORDER BY (SELECT FIRST 1 1 FROM PATIENTCOVERAGEMAP M"
              "            WHERE M.INTERNALCOVERAGEID = T.INTERNALCOVERAGEID) NULLS LAST,"
              " COVERS_STUDY(T.EFFECTIVESTARTDATE, T.EFFECTIVEENDDATE, CURRENT_TIMESTAMP) DESC,"
              " T.INTERNALCOVERAGEID DESC",
              ACompanyID, AInsuredID, AGroupNumber})) {
      TInsuredCoverageInfo coverage = Visible(Find(WithKey(key)));
      if (coverage.InternalCoverageID == key) return coverage;
    }
    return Find(WithKey(-1));
  }

  TInsuredCoverageInfo GetInsuredCoverageInfoByID(int AInternalCoverageID) override {
    return Visible(Find(WithKey(AInternalCoverageID)));
  }

  TDBPostResultInfo AddInsuredCoverage(int InternalPatientID,
                                       const TInsuredCoverageInfo& InsuredCoverageInfoIn,
                                       const std::string& UserName, const std::string&,
                                       TInsuredCoverageInfo& InsuredCoverageInfoOut) override {
    InsuredCoverageInfoOut = InsuredCoverageInfoIn;
    const TDBPostResultInfo result = WriteScope([&](TDBPostResultInfo&) {
      TInsuredCoverageInfo coverage = InsuredCoverageInfoIn;
      coverage.BirthDate = DayNumber(coverage.BirthDate);
      KeepPatient(*this, InternalPatientID);
      CheckInsurer(*this, coverage.InsuranceCompanyID);
      const int key = kCoverages.Insert(*this, coverage);
      Execute(*this, {"INSERT INTO PATIENTCOVERAGEMAP (INTERNALPATIENTID, INTERNALCOVERAGEID)"
                      " VALUES (?, ?)",
                      InternalPatientID, key});
      PostAccount(*this, InternalPatientID, AccountChange::New);
      TakeTypeOfPayer(*this, InternalPatientID, {CallerName(UserName), SessionGUID()});
      AuditPatient(*this, InternalPatientID, CallerName(UserName), "COVERAGE ADDED", "INSURANCE");
      InsuredCoverageInfoOut = Find(WithKey(key));
    });
    if (result.Status == TDBResultStatus::dbrsSuccess) Note(InsuredCoverageInfoOut);
    return result;
  }

  TDBPostResultInfo UpdateInsuredCoverage(int InternalPatientID,
                                          const TInsuredCoverageInfo& InsuredCoverageInfoIn,
                                          int ConvertCoverageLevel, const std::string& UserName,
                                          const std::string&,
                                          TInsuredCoverageInfo& InsuredCoverageInfoOut) override {
    InsuredCoverageInfoOut = InsuredCoverageInfoIn;
    const TDBPostResultInfo result = WriteScope([&](TDBPostResultInfo&) {
      TInsuredCoverageInfo coverage = InsuredCoverageInfoIn;
      const int key = coverage.InternalCoverageID;
      coverage.BirthDate = DayNumber(coverage.BirthDate);
      KeepPatient(*this, InternalPatientID);  // whose form may change both, too
      CheckInsurer(*this, coverage.InsuranceCompanyID);
      const TInsuredCoverageInfo stored = Find(WithKey(key));
      coverage_forms.Update(SessionGUID(), coverage, stored);
      UpdateLevel(SessionGUID(), coverage, stored);  // which the patient's form may have changed
      coverage.DateOfInjuryLMP = DayNumber(coverage.DateOfInjuryLMP);  // corrected by the day
      const std::optional<int> former_insurer = InsurerToday(key);
      const IntArray patients = PatientsOf(key);
      IntArray following = patients;
      std::erase_if(following, [&](int patient) { return !HasTypeOfPayer(*this, patient); });
      if (!Value<int>(*this, {"SELECT 1 FROM PATIENTCOVERAGEMAP"
                              " WHERE INTERNALCOVERAGEID = ? AND INTERNALPATIENTID = ?",
                              key, InternalPatientID}) ||
          !kCoverages.Update(*this, coverage)) {
        throw EExceptionMsg("The patient has no such insured coverage any more.");
      }
      if (ConvertCoverageLevel >= 1 && ConvertCoverageLevel <= std::ssize(kMoves)) {
        const Move& move = kMoves[ConvertCoverageLevel - 1];
        // If the user has just put the coverage on that level, it stays there.
        MoveUp(InternalPatientID, move, stored.CoverageLevelID == move.from ? -1 : key);
      }
      PostAccount(*this, InternalPatientID, AccountChange::Changed);
      // One who begins to pay counts as with a new insurance.
      const std::optional<int> insurer = InsurerToday(key);
      const bool is_new_payer = insurer && insurer != former_insurer;
      for (const int patient : is_new_payer ? patients : following) {
        TakeTypeOfPayer(*this, patient, {CallerName(UserName), SessionGUID()});
      }
      AuditPatient(*this, InternalPatientID, CallerName(UserName), "COVERAGE UPDATED", "INSURANCE");
      InsuredCoverageInfoOut = Find(WithKey(key));
    });
    if (result.Status != TDBResultStatus::dbrsSuccess) return result;
    coverage_forms.NoteAgain(SessionGUID(), InsuredCoverageInfoOut);
    // A form that has changed only the level's name or key, and is saved again, doesn't change it
    // back.
    const TInsuredCoverageInfo &sent = InsuredCoverageInfoIn, &saved = InsuredCoverageInfoOut;
    const bool is_half = (sent.CoverageLevelID == saved.CoverageLevelID) !=
                         (sent.CoverageLevel == saved.CoverageLevel);
    if (is_half) {
      coverage_levels.Note(SessionGUID(), LevelOf(sent));
    } else {
      coverage_levels.NoteAgain(SessionGUID(), LevelOf(saved));
    }
    return result;
  }

  TDBPostResultInfo RemoveInsuredCoverage(int InternalPatientID, int InternalCoverageID) override {
    return WriteScope([&](TDBPostResultInfo&) {
      const int patient = PresentPatientKey(*this, InternalPatientID);
      const bool follows_payer = HasTypeOfPayer(*this, patient);
      if (Execute(*this, {"DELETE FROM PATIENTCOVERAGEMAP"
                          " WHERE INTERNALCOVERAGEID = ? AND INTERNALPATIENTID = ?",
                          InternalCoverageID, patient}) == 0) {
        return;
      }
      PostAccount(*this, patient, AccountChange::Changed);
      if (follows_payer) TakeTypeOfPayer(*this, patient, {SessionUserName(), SessionGUID()});
      AuditPatient(*this, patient, SessionUserName(), "COVERAGE REMOVED", "INSURANCE");
    });
  }

  TZRInsuranceCoverageLevelListInfo GetInsuranceCoverageLevelListInfo() override {
    return Rows<TZRInsuranceCoverageLevelListInfo>(
        *this,
        "SELECT ID AS COVERAGEID, COVERAGELEVEL AS COVERAGENAME FROM INSURANCECOVERAGELEVEL"
        " ORDER BY ID");
  }
  TAccidentTypeInfoList GetAccidentTypeList() override {
    return Rows<TAccidentTypeInfoList>(*this, "SELECT * FROM ACCIDENTTYPE ORDER BY ID");
  }

 private:
  static Sql WithKey(int coverage) { return {"WHERE T.INTERNALCOVERAGEID = ?", coverage}; }

  IntArray PatientsOf(int coverage) {
    return Column<IntArray>(
        *this, {"SELECT INTERNALPATIENTID FROM PATIENTCOVERAGEMAP WHERE INTERNALCOVERAGEID = ?",
                coverage});
  }

  std::optional<int> InsurerToday(int coverage) {
    return Value<int>(*this, {"SELECT INTERNALPAYERID FROM INSURANCECOVERAGE"
                              " WHERE INTERNALCOVERAGEID = ? AND STATUS = 'A' AND"
                              " COVERS_STUDY(EFFECTIVESTARTDATE, EFFECTIVEENDDATE,"
                              " CURRENT_TIMESTAMP)",
                              coverage});
  }

  // Users only read coverages of patients whom they see. If a coverage has lost its patients, only
  // users who see all patients read it.
  TInsuredCoverageInfo Visible(const TInsuredCoverageInfo& coverage) {
    IntArray patients = PatientsOf(coverage.InternalCoverageID);
    if (patients.empty()) patients.push_back(-1);
    const bool is_visible = std::ranges::any_of(
        patients, [&](int patient) { return SeesPatient(*this, SessionUserID(), patient); });
    if (!is_visible) return Find(WithKey(-1));
    Note(coverage);
    return coverage;
  }

  void Note(const TInsuredCoverageInfo& shown) {
    coverage_forms.Note(SessionGUID(), shown);
    coverage_levels.Note(SessionGUID(), LevelOf(shown));
  }

  TInsuredCoverageInfo Find(const Sql& condition) {
    Ref<TInsuredCoverageInfo> coverage = ReadOne(*this, kCoverages, condition);
    if (!coverage) coverage->InternalCoverageID = -1;
    if (coverage->EmployerID == 0) coverage->EmployerID = -1;
    return *coverage;
  }

  void MoveUp(int patient, const Move& move, int except) {
    for (const int coverage :
         Column<IntArray>(*this, {"SELECT INTERNALCOVERAGEID FROM PATIENTCOVERAGEMAP"
                                  " WHERE INTERNALPATIENTID = ? AND INTERNALCOVERAGEID <> ?",
                                  patient, except})) {
      Execute(*this, {"UPDATE INSURANCECOVERAGE SET COVERAGELEVELID = ?"
                      " WHERE INTERNALCOVERAGEID = ? AND COVERAGELEVELID = ?",
                      move.to, coverage, move.from});
    }
  }
};

const ServiceRegistration<TInsuredCoverageInfoService> registration{"InsuredCoverageInfoService"};

}  // namespace
}  // namespace station
