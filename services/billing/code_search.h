#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "data/access/sql.h"

namespace station {

// Finds procedures and diagnoses in use for forms, while somebody types. Any words of a description
// will do, unless the station's setting says that descriptions are searched from the beginning. An
// empty text finds nothing.

TProcAndStudyDetailSummaryListInfo FindProceduresByCode(DbClient& db, const std::string& text);
TProcAndStudyDetailSummaryListInfo FindProceduresByDescription(DbClient& db,
                                                               const StringArray& words);
// The first word may be the beginning of the code.
TProcAndStudyDetailSummaryListInfo FindProcedures(DbClient& db, const StringArray& words);

// Diagnoses of one coding system. With "M" or "F" those of the other sex are left out, and with "B"
// those of either.
struct DiagnosisKind {
  int coding_system;
  std::string sex;
};
TDiagCodeList FindDiagnosesByCode(DbClient& db, const std::string& text, const DiagnosisKind& kind);
TDiagCodeList FindDiagnosesByDescription(DbClient& db, const StringArray& words,
                                         const DiagnosisKind& kind);
TDiagCodeList FindDiagnoses(DbClient& db, const StringArray& words, const DiagnosisKind& kind);

// Codes are in capitals, also where somebody types small letters. Empty without a code.
Sql BeginsWithCode(SqlName column, const std::string& code);
// Finds the text anywhere or, if the station's setting says so, at the beginning.
Sql DescriptionHas(SqlName column, const std::string& text);

// Throw EZRParamInvalidException when there is no such code.
void CheckProcedure(DbClient& db, int code);
void CheckDiagnosis(DbClient& db, int code);

// Return the codes that a study form shows, in their order there. `rest` follows the table, whose
// alias is P or D.
TProcAndStudyDetailSummaryListInfo ReadProcedures(DbClient& db, const Sql& rest);
TDiagCodeList ReadDiagnosisCodes(DbClient& db, const Sql& rest);

// Return the codes of a study with their flags and messages, for warnings.
TProcCodeList ReadStudyProcedures(DbClient& db, int internal_study_id);
TDiagCodeList ReadStudyDiagnoses(DbClient& db, int internal_study_id);

// Returns the condition and the order of a query for codes that meet a condition, sorted by `order`
// and then by `next`. No index finds a word, so this reads all codes, but only once.
struct CodeTable {
  SqlName name, key, code, description;  // "PROCCODES P", "P.PROCCODEID" and so on
};
struct SortedCodes {
  Sql condition, order;
};
SortedCodes SortCodes(DbClient& db, const CodeTable& codes, const Sql& condition, SqlName order,
                      SqlName next);

}  // namespace station
