// The codes that a practice bills and documents with, as lists that administrators edit, and how
// forms find them.

#include <array>

#include "contract/billing_and_coding_info_service.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/text.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/batch_save.h"
#include "services/base/dependants.h"
#include "services/billing/code_search.h"
#include "services/records/record_access.h"

namespace station {
namespace {

// What uses the codes, by the numbers that callers know it by.
constexpr std::array kDiagnosisUses{Use{10, "STUDYTODIAGNOSISMAP", "DIAGCODEID"},
                                    Use{10, "STUDYTOPROCDIAGNOSISMAP", "DIAGCODEID"}};
constexpr std::array kProcedureUses{
    Use{12, "STUDYTOPROCEDURECODEMAP", "PROCCODEID"},
    Use{13, "TEMPLATEPROCCODES T JOIN PROCCODES P ON P.PROCCODENAME = T.PROCCODENAME",
        "P.PROCCODEID"},
    Use{14, "STUDYTYPEDETAILS", "PROCCODEID"}, Use{15, "FEESCHEDULEDETAILS", "PROCCODEID"},
    Use{12, "PATIENTLABRESULT", "SPECIMEN_INTERNAL_PROCCODEID"}};
constexpr std::array kProblemUses{
    Use{41, "PATIENTPROBLEM", "PROBCODEID"}, Use{41, "PATIENTFAMILYHISTORY", "PROBCODEID"},
    Use{41, "PATIENTFUNCTIONALSTATUS", "PROBCODEID"}, Use{41, "PATIENTLABRESULT", "SPECIMENTYPE"}};

const Table<TDiagCodeInfo> kDiagnoses{{.name = "DIAGCODES",
                                       .key = "InternalDiagCodeID",
                                       .exchangeable = "DiagCodeName",
                                       .renamed = {{"InternalDiagCodeID", "DIAGCODEID"},
                                                   {"Active", "ISACTIVE"},
                                                   {"Critical", "ISCRITICAL"},
                                                   {"CodingSytemID", "INTERNALCODINGSYSTEMID"}},
                                       .cut = {{"Sex", 1, TableDefinition::Keep::End}},
                                       .uses = AsReferences(kDiagnosisUses)}};

const Table<TProcCodeInfo> kProcedures{{.name = "PROCCODES",
                                        .key = "InternalProcCodeID",
                                        .exchangeable = "ProcCodeName",
                                        .renamed = {{"InternalProcCodeID", "PROCCODEID"},
                                                    {"Active", "ISACTIVE"},
                                                    {"Critical", "ISCRITICAL"},
                                                    {"Billable", "ISBILLABLE"},
                                                    {"OfficeVisit", "ISOFFICEVISIT"},
                                                    {"CodingSytemID", "INTERNALCODINGSYSTEMID"}},
                                        .uses = AsReferences(kProcedureUses)}};

const Table<TProbCodeInfo> kProblems{{.name = "PROBCODES",
                                      .key = "ProbCodeID",
                                      .exchangeable = "ProbCodeName",
                                      .renamed = {{"Active", "ISACTIVE"},
                                                  {"Critical", "ISCRITICAL"},
                                                  {"CodingSystemID", "INTERNALCODINGSYSTEMID"}},
                                      .uses = AsReferences(kProblemUses)}};

constexpr CodeTable kDiagnosisCodes{"DIAGCODES T", "T.DIAGCODEID", "T.DIAGCODENAME",
                                    "T.DESCRIPTION"};
constexpr CodeTable kProblemCodes{"PROBCODES T", "T.PROBCODEID", "T.PROBCODENAME", "T.DESCRIPTION"};

constexpr const char* kNoCode = "An entry needs a code";

// Codes that came with images, and that nobody has described here yet.
constexpr const char* kBareDiagnosis =
    "SELECT FIRST 1 DIAGCODEID FROM DIAGCODES WHERE DIAGCODENAME = ?"
    " AND INTERNALCODINGSYSTEMID IS NULL AND ISACTIVE IS NULL";
constexpr const char* kBareProcedure =
    "SELECT FIRST 1 PROCCODEID FROM PROCCODES WHERE UPPER(PROCCODENAME) = UPPER(?)"
    " AND INTERNALCODINGSYSTEMID IS NULL AND ISACTIVE IS NULL";

Sql BeginsCode(SqlName column, const std::string& text) {
  const std::string typed = TrimAndTruncate(text, 64);
  return typed.empty() ? Sql("1 = 1") : BeginsWithCode(column, typed);
}

bool IsSearchedFromBeginning() {
  return Configuration().System().UseStartingWithProcAndDiagCodeQuery.GetValue();
}
Sql Describes(const std::string& text) {
  return DescriptionHas("T.DESCRIPTION", TrimAndTruncate(text, 128));
}

class TBillingAndCodingInfoService : public TZRSecureRemoteADODataModule,
                                     public IBillingAndCodingInfoService {
 public:
  // A system that is open at an end lasts from before, or until after, any date.
  TCodingSystemList GetAllCodingSystem() override {
    auto systems = Rows<TCodingSystemList>(
        *this,
        "SELECT INTERNALCODINGSYSTEMID AS CODINGSYSTEMID, CODINGSYSTEMNAME, STARTDATE, ENDDATE"
        " FROM CODINGSYSTEM ORDER BY CODINGSYSTEMNAME");
    for (TCodingSystemInfo& system : systems) {
      if (system.StartDate == 0) system.StartDate = -1;
      if (system.EndDate == 0) system.EndDate = 2147483647;
    }
    return systems;
  }

  TDiagCodeList GetAllDiagCodes() override {
    return Sorted(ReadAll(*this, kDiagnoses), &TDiagCodeInfo::CodingSytemID,
                  &TDiagCodeInfo::DiagCodeName, &TDiagCodeInfo::Description);
  }
  TDiagCodeList GetDiagCodeList(const std::string& ASearchCriteria, bool ANewSearch,
                                const std::string& ALastDiagCode, int AQueryMaxRecords) override {
    return Page(kDiagnoses, kDiagnosisCodes, ASearchCriteria, ANewSearch ? "" : ALastDiagCode,
                AQueryMaxRecords);
  }
  TDBPostResultInfo PostDiagCodes(const TDiagCodeList& sent, const IntArray& deleted,
                                  TDiagCodeList& saved, TDiagCodeList& refused,
                                  IntArray& sent_keys) override {
    return Post(kDiagnoses, &TDiagCodeInfo::DiagCodeName, kBareDiagnosis, sent, deleted, saved,
                refused, sent_keys);
  }

  TProcCodeList GetAllProcCodes() override {
    return Sorted(ReadAll(*this, kProcedures), &TProcCodeInfo::CodingSytemID,
                  &TProcCodeInfo::ProcCodeName);
  }
  TDBPostResultInfo PostProcCodes(const TProcCodeList& sent, const IntArray& deleted,
                                  TProcCodeList& saved, TProcCodeList& refused,
                                  IntArray& sent_keys) override {
    return Post(kProcedures, &TProcCodeInfo::ProcCodeName, kBareProcedure, sent, deleted, saved,
                refused, sent_keys);
  }

  TProbCodeList GetProbCodeList(const std::string& ASearchCriteria, bool ANewSearch,
                                const std::string& ALastProbCode, int AQueryMaxRecords) override {
    return Page(kProblems, kProblemCodes, ASearchCriteria, ANewSearch ? "" : ALastProbCode,
                AQueryMaxRecords);
  }
  TDBPostResultInfo PostProbCodes(const TProbCodeList& sent, const IntArray& deleted,
                                  TProbCodeList& saved, TProbCodeList& refused,
                                  IntArray& sent_keys) override {
    return BatchSave(*this, kProblems, sent, deleted, saved, refused, sent_keys,
                     {.details = RequireName(&TProbCodeInfo::ProbCodeName, kNoCode)});
  }

  TProbCodeList FindProbCodesObjectWithProbCode(const std::string& ASearchCriteria) override {
    return ProblemsInUse(BeginsCode(kProblemCodes.code, ASearchCriteria), kProblemCodes.code,
                         kProblemCodes.description);
  }
  TProbCodeList FindProbCodesObjectWithProbDesp(const std::string& ASearchCriteria) override {
    return ProblemsInUse(IsSearchedFromBeginning()
                             ? Describes(ASearchCriteria)
                             : BuildContainingCriteria(ASearchCriteria, "T.DESCRIPTION", "AND"),
                         kProblemCodes.description, kProblemCodes.code);
  }
  TProbCodeList FindProbCodesObjectWithProbCodeOrDesp(const std::string& ASearchCriteria) override {
    return ProblemsInUse(
        {"%s OR %s", BeginsCode(kProblemCodes.code, ASearchCriteria), Describes(ASearchCriteria)},
        kProblemCodes.code, kProblemCodes.description);
  }

  int DependantsExistByProcCode(const IntArray& AProcCodes, int& DependantType) override {
    return FirstDependant(*this, AProcCodes, kProcedureUses, UseOrder::ByKey, DependantType);
  }
  int DependantsExistByDiagCode(const IntArray& ADiagCodes, int& DependantType) override {
    return FirstDependant(*this, ADiagCodes, kDiagnosisUses, UseOrder::ByKey, DependantType);
  }
  int DependantsExistByProbCode(const IntArray& AProbCodes, int& DependantType) override {
    return FirstDependant(*this, AProbCodes, kProblemUses, UseOrder::ByKey, DependantType);
  }

  // Whether the study is coded at all: each code tells whether it is critical.
  bool FindCriticalTestings(int InternalStudyID, TProcCodeList& ProcCodeList,
                            TDiagCodeList& DiagCodeList) override {
    const int study = StudyKeyIfVisible(*this, SessionUserID(), InternalStudyID);
    DiagCodeList = ReadStudyDiagnoses(*this, study);
    ProcCodeList = ReadStudyProcedures(*this, study);
    return !DiagCodeList.empty() || !ProcCodeList.empty();
  }

 private:
  // Whoever adds a code that has come with images would have it twice, and exams would keep the
  // bare one.
  template <class R>
  TDBPostResultInfo Post(const Table<R>& table, std::string R::*name, const char* bare_sql,
                         const List<R>& sent, const IntArray& deleted, List<R>& saved,
                         List<R>& refused, IntArray& sent_keys) {
    List<R> others;
    std::string known;
    for (const R& code : sent) {
      const auto bare = table.Key(code) <= 0
                            ? Value<int>(*this, BoundSql{bare_sql, {Trim(code.*name)}})
                            : std::nullopt;
      if (!bare || deleted.IndexOf(*bare) >= 0) {
        others.Add(code);
      } else {
        refused.Add(code);
        known = code.*name;
      }
    }
    TDBPostResultInfo result = BatchSave(*this, table, others, deleted, saved, refused, sent_keys,
                                         {.details = RequireName(name, kNoCode)});
    if (!known.empty() && result.Status == TDBResultStatus::dbrsSuccess) {
      result.Status = TDBResultStatus::dbrsKeyViolation;
      result.ErrorMessage = known +
                            " is in the list already, since images have brought it."
                            " Complete that entry instead.";
    }
    return result;
  }

  // The codes after `last` that begin with the text or are described by it. The next page begins
  // after the name of the last one, so that codes of other systems with this name are here, too.
  template <class R>
  List<R> Page(const Table<R>& table, const CodeTable& codes, const std::string& text,
               const std::string& last, int count) {
    if (count < 1) return ReadAll(*this, table, {"WHERE 1 = 0"});
    const SqlName code = codes.code;
    const SortedCodes found = SortCodes(*this, codes,
                                        {"%s > ? AND (%s OR %s)", code, TrimAndTruncate(last, 64),
                                         BeginsCode(code, text), Describes(text)},
                                        code, codes.description);
    const auto end = Value<std::string>(
        *this, {"SELECT %s FROM %s WHERE %s ORDER BY %s OFFSET ? ROWS FETCH FIRST ROW ONLY", code,
                codes.name, found.condition, found.order, count - 1});
    Sql page = found.condition;
    if (end) page = {"%s AND %s <= ?", page, code, *end};
    return ReadAll(*this, table, {"WHERE %s ORDER BY %s, %s", page, code, codes.description});
  }

  TProbCodeList ProblemsInUse(const Sql& condition, SqlName order, SqlName next) {
    TSQLSubCriteria in_use;
    in_use.AddCriteria({"T.ISACTIVE = 'Y'"});
    in_use.AddCriteria(condition);
    const SortedCodes found = SortCodes(*this, kProblemCodes, in_use.SQLSubCriteria(), order, next);
    return ReadAll(*this, kProblems,
                   {"WHERE %s ORDER BY %s ROWS ?", found.condition, found.order,
                    Configuration().System().MetaSearchMaxRecordNumber.GetValue()});
  }
};

const ServiceRegistration<TBillingAndCodingInfoService> registration{"BillingAndCodingInfoService"};

}  // namespace
}  // namespace station
