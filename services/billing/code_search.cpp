#include "services/billing/code_search.h"

#include <fmt/format.h>

#include <algorithm>

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/text.h"
#include "host/exceptions.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr SqlName kProceduresSql =
    "SELECT P.PROCCODEID AS INTERNALPROCCODEID, P.PROCCODENAME, P.DESCRIPTION AS PROCDESCRIPTION,"
    " P.ISCRITICAL AS CRITICAL, P.ALERTMESSAGE, P.INTERNALCODINGSYSTEMID AS CODINGSYSTEMID"
    " FROM PROCCODES P";
constexpr SqlName kDiagnosesSql =
    "SELECT D.DIAGCODEID AS INTERNALDIAGCODEID, D.DIAGCODENAME, D.DESCRIPTION, D.SEX,"
    " D.ISCRITICAL AS CRITICAL, D.ALERTMESSAGE, D.INTERNALCODINGSYSTEMID AS CODINGSYTEMID"
    " FROM DIAGCODES D";

// As long as a code can be.
std::string Code(const std::string& text) {
  return TrimAndTruncate(text, 64);
}
std::string FirstCode(const StringArray& words) {
  return words.empty() ? std::string() : Code(words[0]);
}

Sql Describes(SqlName column, const StringArray& words) {
  const auto is_blank = [](const std::string& word) { return Trim(word).empty(); };
  const auto first = std::ranges::find_if_not(words, is_blank);
  if (first == words.end()) return {};
  if (Configuration().System().UseStartingWithProcAndDiagCodeQuery.GetValue()) {
    return {"%s STARTING WITH ?", column, *first};
  }
  std::string text;
  for (const std::string& word : words) text += Trim(word) + " ";
  return BuildContainingCriteria(text, column, "AND");
}

Sql Either(const Sql& one, const Sql& other) {
  TSQLSubCriteria either;
  either.AddOptionalCriteria(one);
  either.AddOptionalCriteria(other);
  return either.SQLSubCriteria();
}

int Limit() {
  return Configuration().System().MetaSearchMaxRecordNumber.GetValue();
}

// An empty condition finds nothing.
Sql First(const Sql& condition, SqlName order) {
  TSQLSelect rest;
  rest.AddCriteria(condition.empty() ? Sql("1 = 0") : condition);
  rest.AddOrder({"%s", order});
  rest.AddRowsLimit(Limit());
  return rest.GetSQLStatement();
}

TProcAndStudyDetailSummaryListInfo Procedures(DbClient& db, const Sql& condition, SqlName order) {
  const Sql in_use = condition.empty() ? Sql() : Sql("P.ISACTIVE = 'Y' AND (%s)", condition);
  return ReadProcedures(db, First(in_use, order));
}

TDiagCodeList Diagnoses(DbClient& db, const Sql& condition, const DiagnosisKind& kind,
                        SqlName order) {
  TSQLSubCriteria criteria;
  criteria.AddCriteria(condition);
  if (!condition.empty()) {
    criteria.AddCriteria({"D.ISACTIVE = 'Y' AND D.INTERNALCODINGSYSTEMID = ?", kind.coding_system});
    if (kind.sex == "M" || kind.sex == "F" || kind.sex == "B") {
      criteria.AddCriteria({"D.SEX IN (?, 'B')", kind.sex});
    }
  }
  return ReadDiagnosisCodes(db, First(criteria.SQLSubCriteria(), order));
}

constexpr SqlName kProcedureText = "P.DESCRIPTION", kDiagnosisText = "D.DESCRIPTION";
constexpr SqlName kByProcedureText = "P.DESCRIPTION, P.PROCCODENAME";
constexpr SqlName kByDiagnosisText = "D.DESCRIPTION, D.DIAGCODENAME";

}  // namespace

void CheckProcedure(DbClient& db, int code) {
  if (!Value<int>(db, {"SELECT 1 FROM PROCCODES WHERE PROCCODEID = ?", code})) {
    throw EZRParamInvalidException(
        fmt::format("There is no procedure code with the key {}.", code));
  }
}

void CheckDiagnosis(DbClient& db, int code) {
  if (!Value<int>(db, {"SELECT 1 FROM DIAGCODES WHERE DIAGCODEID = ?", code})) {
    throw EZRParamInvalidException(
        fmt::format("There is no diagnosis code with the key {}.", code));
  }
}

TProcAndStudyDetailSummaryListInfo ReadProcedures(DbClient& db, const Sql& rest) {
  return Rows<TProcAndStudyDetailSummaryListInfo>(db, Sql("%s %s", kProceduresSql, rest));
}

TDiagCodeList ReadDiagnosisCodes(DbClient& db, const Sql& rest) {
  return Rows<TDiagCodeList>(db, Sql("%s %s", kDiagnosesSql, rest));
}

TProcAndStudyDetailSummaryListInfo FindProceduresByCode(DbClient& db, const std::string& text) {
  const std::string code = Code(text);
  return Procedures(db, code.empty() ? Sql() : Sql("P.PROCCODENAME CONTAINING ?", code),
                    "P.PROCCODENAME");
}

TProcAndStudyDetailSummaryListInfo FindProceduresByDescription(DbClient& db,
                                                               const StringArray& words) {
  return Procedures(db, Describes(kProcedureText, words), kByProcedureText);
}

TProcAndStudyDetailSummaryListInfo FindProcedures(DbClient& db, const StringArray& words) {
  const std::string code = FirstCode(words);
  return Procedures(db,
                    Either(code.empty() ? Sql() : Sql("P.PROCCODENAME STARTING WITH ?", code),
                           Describes(kProcedureText, words)),
                    kByProcedureText);
}

TDiagCodeList FindDiagnosesByCode(DbClient& db, const std::string& text,
                                  const DiagnosisKind& kind) {
  const std::string code = Code(text);
  return Diagnoses(db, code.empty() ? Sql() : Sql("D.DIAGCODENAME STARTING WITH ?", code), kind,
                   "D.DIAGCODENAME");
}

TDiagCodeList FindDiagnosesByDescription(DbClient& db, const StringArray& words,
                                         const DiagnosisKind& kind) {
  return Diagnoses(db, Describes(kDiagnosisText, words), kind, kByDiagnosisText);
}

TDiagCodeList FindDiagnoses(DbClient& db, const StringArray& words, const DiagnosisKind& kind) {
  const std::string code = FirstCode(words);
  return Diagnoses(db,
                   code.empty() ? Sql()
                                : Either({"D.DIAGCODENAME STARTING WITH ?", code},
                                         Describes(kDiagnosisText, words)),
                   kind, kByDiagnosisText);
}

}  // namespace station
