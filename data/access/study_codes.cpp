#include "data/access/study_codes.h"

#include <algorithm>

#include "database/connection/db_statement.h"
#include "foundation/text.h"

namespace station {
namespace {

// Procedures and diagnoses lie in tables of the same form.
struct CodeSql {
  const char* list;
  const char* last;
  const char* clear;
  const char* find;
  const char* add;      // with what users have noted of the same code
  const char* hand_on;  // their details, where there are any
  const char* critical;
};

const CodeSql kProcedures{
    .list =
        "SELECT C.PROCCODENAME, C.DESCRIPTION, S.CODINGSYSTEMNAME"
        " FROM STUDYTOPROCEDURECODEMAP M JOIN PROCCODES C ON C.PROCCODEID = M.PROCCODEID"
        " LEFT JOIN CODINGSYSTEM S ON S.INTERNALCODINGSYSTEMID = C.INTERNALCODINGSYSTEMID"
        " WHERE M.INTERNALSTUDYID = :STUDY ORDER BY M.ENTRYID",
    .last = "SELECT MAX(ENTRYID) FROM STUDYTOPROCEDURECODEMAP WHERE INTERNALSTUDYID = :STUDY",
    .clear =
        "DELETE FROM STUDYTOPROCEDURECODEMAP WHERE INTERNALSTUDYID = :STUDY AND ENTRYID <= :LAST",
    .find =
        "SELECT COALESCE((SELECT FIRST 1 C.PROCCODEID FROM PROCCODES C JOIN CODINGSYSTEM S"
        " ON S.INTERNALCODINGSYSTEMID = C.INTERNALCODINGSYSTEMID"
        " WHERE UPPER(C.PROCCODENAME) = UPPER(:NAME)"
        " AND IS_CODING_SCHEME(S.CODINGSYSTEMNAME, :SCHEME)"
        " ORDER BY IIF(C.PROCCODENAME = :NAME, 0, 1)),"
        " (SELECT PROCCODEID FROM GET_PROCCODEID(:NAME, :DESCRIPTION))) FROM RDB$DATABASE",
    .add =
        "INSERT INTO STUDYTOPROCEDURECODEMAP (INTERNALSTUDYID, PROCCODEID, QUANTITY, MODIFIER1,"
        " MODIFIER2, MODIFIER3, MODIFIER4, COMBINEDMODIFIER, ORDERID)"
        " SELECT N.STUDY, N.CODE, COALESCE(M.QUANTITY, 1), M.MODIFIER1, M.MODIFIER2,"
        " M.MODIFIER3, M.MODIFIER4, M.COMBINEDMODIFIER, M.ORDERID"
        " FROM (SELECT CAST(? AS INTEGER) AS STUDY, CAST(? AS INTEGER) AS CODE FROM RDB$DATABASE) N"
        " LEFT JOIN STUDYTOPROCEDURECODEMAP M"
        " ON M.INTERNALSTUDYID = N.STUDY AND M.PROCCODEID + 0 = N.CODE ORDER BY M.ENTRYID",
    .hand_on =
        "MERGE INTO STUDYTOPROCDIAGNOSISMAP D"
        " USING (SELECT O.ENTRYID AS FORMER, N.ENTRYID"
        " FROM (SELECT ENTRYID, PROCCODEID,"
        " ROW_NUMBER() OVER (PARTITION BY PROCCODEID ORDER BY ENTRYID) AS NUMBER"
        " FROM STUDYTOPROCEDURECODEMAP WHERE INTERNALSTUDYID = :STUDY AND ENTRYID <= :LAST) O"
        " JOIN (SELECT ENTRYID, PROCCODEID,"
        " ROW_NUMBER() OVER (PARTITION BY PROCCODEID ORDER BY ENTRYID) AS NUMBER"
        " FROM STUDYTOPROCEDURECODEMAP WHERE INTERNALSTUDYID = :STUDY AND ENTRYID > :LAST) N"
        " ON N.PROCCODEID = O.PROCCODEID AND N.NUMBER = O.NUMBER) E"
        " ON E.FORMER = D.STUDYTOPROCENTRYID"
        " WHEN MATCHED THEN UPDATE SET STUDYTOPROCENTRYID = E.ENTRYID",
    .critical =
        "SELECT 1 FROM PROCCODES WHERE UPPER(PROCCODENAME) = UPPER(:NAME) AND ISCRITICAL = 'Y'"};

const CodeSql kDiagnoses{
    .list =
        "SELECT C.DIAGCODENAME, C.DESCRIPTION, S.CODINGSYSTEMNAME"
        " FROM STUDYTODIAGNOSISMAP M JOIN DIAGCODES C ON C.DIAGCODEID = M.DIAGCODEID"
        " LEFT JOIN CODINGSYSTEM S ON S.INTERNALCODINGSYSTEMID = C.INTERNALCODINGSYSTEMID"
        " WHERE M.INTERNALSTUDYID = :STUDY ORDER BY M.ENTRYID",
    .last = "SELECT MAX(ENTRYID) FROM STUDYTODIAGNOSISMAP WHERE INTERNALSTUDYID = :STUDY",
    .clear = "DELETE FROM STUDYTODIAGNOSISMAP WHERE INTERNALSTUDYID = :STUDY AND ENTRYID <= :LAST",
    .find =
        "SELECT COALESCE((SELECT FIRST 1 C.DIAGCODEID FROM DIAGCODES C JOIN CODINGSYSTEM S"
        " ON S.INTERNALCODINGSYSTEMID = C.INTERNALCODINGSYSTEMID"
        " WHERE C.DIAGCODENAME = :NAME AND IS_CODING_SCHEME(S.CODINGSYSTEMNAME, :SCHEME)),"
        " (SELECT DIAGCODEID FROM GET_DIAGCODEID(:NAME, :DESCRIPTION))) FROM RDB$DATABASE",
    .add =
        "INSERT INTO STUDYTODIAGNOSISMAP (INTERNALSTUDYID, DIAGCODEID, INTERNALPATIENTID, DIAGDATE,"
        " DIAGMODIFIEDDATE, DIAGSTATUS)"
        " SELECT FIRST 1 N.STUDY, N.CODE, N.PATIENT, M.DIAGDATE, M.DIAGMODIFIEDDATE, M.DIAGSTATUS"
        " FROM (SELECT CAST(? AS INTEGER) AS STUDY, CAST(? AS INTEGER) AS CODE,"
        " CAST(? AS INTEGER) AS PATIENT FROM RDB$DATABASE) N"
        " LEFT JOIN STUDYTODIAGNOSISMAP M"
        " ON M.INTERNALSTUDYID = N.STUDY AND M.DIAGCODEID + 0 = N.CODE",
    .hand_on = nullptr,
    .critical = "SELECT 1 FROM DIAGCODES WHERE DIAGCODENAME = :NAME AND ISCRITICAL = 'Y'"};

const CodeSql& Sql(StudyCodes kind) {
  return kind == StudyCodes::Procedures ? kProcedures : kDiagnoses;
}

}  // namespace

std::vector<StoredCode> ListStudyCodes(DbConnection& connection, StudyCodes kind,
                                       int internal_study_id) {
  DbStatement query(connection, Sql(kind).list);
  query.Open({{"STUDY", internal_study_id}});
  std::vector<StoredCode> codes;
  while (query.Fetch()) {
    codes.push_back({query[0].AsString(), query[1].AsString(), query[2].AsString()});
  }
  return codes;
}

void ReplaceStudyCodes(DbConnection& connection, StudyCodes kind, int internal_study_id,
                       int internal_patient_id, const std::vector<StoredCode>& codes) {
  const CodeSql& sql = Sql(kind);
  DbStatement last(connection, sql.last);
  last.Open({{"STUDY", internal_study_id}});
  last.Fetch();
  const DbValue last_entry = last[0].AsValue();
  DbStatement find(connection, sql.find);
  DbStatement add(connection);
  for (auto code = codes.begin(); code != codes.end(); ++code) {
    if (std::find_if(codes.begin(), code, [&](const StoredCode& earlier) {
          return earlier.Code == code->Code;
        }) != code) {
      continue;
    }
    find.Open({{"NAME", code->Code},
               {"DESCRIPTION", TrimAndTruncate(code->Description, 500)},
               {"SCHEME", TrimAndTruncate(code->CodingSystem, 128)}});
    if (!find.Fetch() || find[0].IsNull()) continue;
    std::vector<DbValue> values{internal_study_id, find[0].AsInteger()};
    if (kind == StudyCodes::Diagnoses) values.emplace_back(internal_patient_id);
    add.Execute(BoundSql{sql.add, std::move(values)});
  }
  for (const char* change : {sql.hand_on, sql.clear}) {
    if (!change) continue;
    DbStatement(connection, change).Execute({{"STUDY", internal_study_id}, {"LAST", last_entry}});
  }
}

bool HasCriticalCode(DbConnection& connection, StudyCodes kind,
                     const std::vector<StoredCode>& codes) {
  DbStatement query(connection, Sql(kind).critical);
  return std::ranges::any_of(codes, [&](const StoredCode& code) {
    query.Open({{"NAME", code.Code}});
    return query.Fetch();
  });
}

}  // namespace station
