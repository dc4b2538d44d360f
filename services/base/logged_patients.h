#pragma once

#include <optional>

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// Whose an entry of a log is today: its study may have been merged or given to another patient, and
// the patient may have another ID.

// For entries E that name a study. X is the study, if it still has this UID, as most have. A
// subquery in place of the join would be run twice.
inline constexpr SqlName kJoinLoggedStudy =
    "LEFT JOIN PATIENTSTUDY X ON X.STUDYINSTANCEUID = E.STUDYINSTANCEUID";
inline constexpr SqlName kPatientOfLoggedStudy =
    "COALESCE(X.INTERNALPATIENTID, (SELECT S.INTERNALPATIENTID"
    " FROM FIND_STUDY(E.STUDYINSTANCEUID, NULL, NULL, NULL) F"
    " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = F.INTERNALSTUDYID))";

// By what logs know the patients whom a user sees, now and formerly. Where these are few, the
// database needn't look up whose each entry is.
struct LoggedPatients {
  IntArray keys;
  StringArray ids;
  StringArray study_uids;

  // To compare each entry of a log without indexes with more names takes longer than to look it up.
  bool AreVeryFew() const { return keys.size() + ids.size() + study_uids.size() <= 150; }
};
// Only for users who are limited to the studies of few patients.
std::optional<LoggedPatients> FindFewLoggedPatients(DbClient& db, const TDetailedUser& user);

}  // namespace station
