#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "data/access/sql.h"

namespace station {

// Procedures and diagnoses in use, as forms offer them while somebody types. Of a description any
// words will do, unless the station's setting says that it is searched from its beginning. Nothing
// finds nothing.

TProcAndStudyDetailSummaryListInfo FindProceduresByCode(DbClient& db, const std::string& text);
TProcAndStudyDetailSummaryListInfo FindProceduresByDescription(DbClient& db,
                                                               const StringArray& words);
// The first word may be the beginning of the code.
TProcAndStudyDetailSummaryListInfo FindProcedures(DbClient& db, const StringArray& words);

// Diagnoses of one coding system. "M", "F" and "B" for either sex leave out those of the other one.
struct DiagnosisKind {
  int coding_system;
  std::string sex;
};
TDiagCodeList FindDiagnosesByCode(DbClient& db, const std::string& text, const DiagnosisKind& kind);
TDiagCodeList FindDiagnosesByDescription(DbClient& db, const StringArray& words,
                                         const DiagnosisKind& kind);
TDiagCodeList FindDiagnoses(DbClient& db, const StringArray& words, const DiagnosisKind& kind);

// Throw EZRParamInvalidException when there is no such code.
void CheckProcedure(DbClient& db, int code);
void CheckDiagnosis(DbClient& db, int code);

// The codes that a study form shows, in their order there: `rest` follows the table, whose alias is
// P or D.
TProcAndStudyDetailSummaryListInfo ReadProcedures(DbClient& db, const Sql& rest);
TDiagCodeList ReadDiagnosisCodes(DbClient& db, const Sql& rest);

// What a study is coded with, for warnings: with the flags and messages of the codes, in their
// order.
TProcCodeList ReadStudyProcedures(DbClient& db, int internal_study_id);
TDiagCodeList ReadStudyDiagnoses(DbClient& db, int internal_study_id);

// For other searches: the condition and order of a query that finds the codes which meet a
// condition, sorted by `order` and then by `next`. No index finds a word, so all codes are read,
// but only once.
struct CodeTable {
  SqlName name, key, code, description;  // "PROCCODES P", "P.PROCCODEID" and so on
};
struct SortedCodes {
  Sql condition, order;
};
SortedCodes SortCodes(DbClient& db, const CodeTable& codes, const Sql& condition, SqlName order,
                      SqlName next);

}  // namespace station
