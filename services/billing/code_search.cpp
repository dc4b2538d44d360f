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
    return DescriptionHas(column, Trim(*first));
  }
  std::string text;
  for (const std::string& word : words) text += Trim(word) + " ";
  return BuildContainingCriteria(text, column, "AND");
}

// From the beginning, procedures are searched by the first word alone: by nothing if that is blank.
Sql DescribesProcedure(const StringArray& words) {
  const bool is_by_first = Configuration().System().UseStartingWithProcAndDiagCodeQuery.GetValue();
  return is_by_first && FirstCode(words).empty() ? Sql() : Describes("P.DESCRIPTION", words);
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

// Physicians write "M17.1" for a diagnosis that many lists have as "M171".
std::string WithOrWithoutDot(std::string code) {
  constexpr std::size_t kDot = 3;
  const bool is_diagnosis = code.size() > kDot && code[0] >= 'A' && code[0] <= 'Z' &&
                            ContainsDigit(code.substr(1, 1)) && code[2] >= '0' && code[2] <= 'Z';
  if (!is_diagnosis) return code;
  return code[kDot] == '.' ? code.erase(kDot, 1) : code.insert(kDot, ".");
}

enum class Order { Code, Description };

constexpr CodeTable kProcedures{"PROCCODES P", "P.PROCCODEID", "P.PROCCODENAME", "P.DESCRIPTION"};
constexpr CodeTable kDiagnoses{"DIAGCODES D", "D.DIAGCODEID", "D.DIAGCODENAME", "D.DESCRIPTION"};

// An empty condition finds nothing.
Sql First(DbClient& db, const CodeTable& codes, const Sql& condition, Order order) {
  TSQLSelect rest;
  rest.AddRowsLimit(Limit());
  if (condition.empty()) {
    rest.AddCriteria({"1 = 0"});
  } else if (order == Order::Code) {
    rest.AddCriteria(condition);
    rest.AddOrder({"%s", codes.code});
  } else {
    const SortedCodes found = SortCodes(db, codes, condition, codes.description, codes.code);
    rest.AddCriteria(found.condition);
    rest.AddOrder(found.order);
  }
  return rest.GetSQLStatement();
}

TProcAndStudyDetailSummaryListInfo Procedures(DbClient& db, const Sql& condition, Order order) {
  const Sql in_use = condition.empty() ? Sql() : Sql("P.ISACTIVE = 'Y' AND (%s)", condition);
  return ReadProcedures(db, First(db, kProcedures, in_use, order));
}

TDiagCodeList Diagnoses(DbClient& db, const Sql& condition, const DiagnosisKind& kind,
                        Order order) {
  TSQLSubCriteria criteria;
  criteria.AddCriteria(condition);
  if (!condition.empty()) {
    criteria.AddCriteria({"D.ISACTIVE = 'Y' AND D.INTERNALCODINGSYSTEMID = ?", kind.coding_system});
    if (kind.sex == "M" || kind.sex == "F" || kind.sex == "B") {
      criteria.AddCriteria({"COALESCE(D.SEX, 'B') IN (?, 'B')", kind.sex});
    }
  }
  return ReadDiagnosisCodes(db, First(db, kDiagnoses, criteria.SQLSubCriteria(), order));
}

}  // namespace

// Several conditions, since an index serves each.
Sql BeginsWithCode(SqlName column, const std::string& code) {
  if (code.empty()) return {};
  const std::string capitals = ZRUpperCase(code);
  return {"(%s STARTING WITH ? OR %s STARTING WITH ? OR %s STARTING WITH ?)",
          column,
          code,
          column,
          capitals,
          column,
          WithOrWithoutDot(capitals)};
}

Sql DescriptionHas(SqlName column, const std::string& text) {
  if (Configuration().System().UseStartingWithProcAndDiagCodeQuery.GetValue()) {
    return {"UPPER(%s) STARTING WITH ?", column, ZRUpperCase(text)};
  }
  return {"%s CONTAINING ?", column, text};
}

// Sorting the codes that have a frequent word takes longer than finding them, so these are read in
// the order of an index until there are enough. For a rare word that would mean to read all of them
// in that order, which takes longer still: what it finds is sorted, by an expression because no
// index serves that.
SortedCodes SortCodes(DbClient& db, const CodeTable& codes, const Sql& condition, SqlName order,
                      SqlName next) {
  constexpr int kFewCodes = 500;
  const auto keys = Column<IntArray>(
      db, {"SELECT %s FROM %s WHERE %s ROWS ?", codes.key, codes.name, condition, kFewCodes + 1});
  if (std::ssize(keys) > kFewCodes) return {condition, {"%s", order}};
  return {{"%s IN %s", codes.key, InList(keys)}, {"%s || '', %s", order, next}};
}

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

TProcCodeList ReadStudyProcedures(DbClient& db, int internal_study_id) {
  return Rows<TProcCodeList>(
      db, {"SELECT P.PROCCODEID AS INTERNALPROCCODEID, P.PROCCODENAME, P.DESCRIPTION,"
           " P.RVUTECHNICAL, P.RVUPROFESSIONAL, P.ISACTIVE AS ACTIVE, P.ISCRITICAL AS CRITICAL,"
           " P.ALERTMESSAGE FROM STUDYTOPROCEDURECODEMAP M"
           " JOIN PROCCODES P ON P.PROCCODEID = M.PROCCODEID WHERE M.INTERNALSTUDYID = ?"
           " ORDER BY P.PROCCODENAME",
           internal_study_id});
}

TDiagCodeList ReadStudyDiagnoses(DbClient& db, int internal_study_id) {
  return Rows<TDiagCodeList>(
      db, {"SELECT D.DIAGCODEID AS INTERNALDIAGCODEID, D.DIAGCODENAME, D.DESCRIPTION, D.SEX,"
           " D.ISACTIVE AS ACTIVE, D.ISCRITICAL AS CRITICAL, D.ALERTMESSAGE"
           " FROM STUDYTODIAGNOSISMAP M JOIN DIAGCODES D ON D.DIAGCODEID = M.DIAGCODEID"
           " WHERE M.INTERNALSTUDYID = ? ORDER BY D.DIAGCODENAME, D.DESCRIPTION",
           internal_study_id});
}

TProcAndStudyDetailSummaryListInfo FindProceduresByCode(DbClient& db, const std::string& text) {
  const std::string code = Code(text);
  return Procedures(db, code.empty() ? Sql() : Sql("P.PROCCODENAME CONTAINING ?", code),
                    Order::Code);
}

TProcAndStudyDetailSummaryListInfo FindProceduresByDescription(DbClient& db,
                                                               const StringArray& words) {
  return Procedures(db, DescribesProcedure(words), Order::Description);
}

TProcAndStudyDetailSummaryListInfo FindProcedures(DbClient& db, const StringArray& words) {
  const std::string code = FirstCode(words);
  return Procedures(db, Either(BeginsWithCode(kProcedures.code, code), DescribesProcedure(words)),
                    Order::Description);
}

TDiagCodeList FindDiagnosesByCode(DbClient& db, const std::string& text,
                                  const DiagnosisKind& kind) {
  const std::string code = Code(text);
  return Diagnoses(db, BeginsWithCode(kDiagnoses.code, code), kind, Order::Code);
}

TDiagCodeList FindDiagnosesByDescription(DbClient& db, const StringArray& words,
                                         const DiagnosisKind& kind) {
  return Diagnoses(db, Describes(kDiagnoses.description, words), kind, Order::Description);
}

TDiagCodeList FindDiagnoses(DbClient& db, const StringArray& words, const DiagnosisKind& kind) {
  const std::string code = FirstCode(words);
  return Diagnoses(db,
                   code.empty() ? Sql()
                                : Either(BeginsWithCode(kDiagnoses.code, code),
                                         Describes(kDiagnoses.description, words)),
                   kind, Order::Description);
}

}  // namespace station
