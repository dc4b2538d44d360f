#include "services/base/logged_patients.h"

#include "services/base/rows.h"
#include "services/base/visibility.h"

namespace station {

std::optional<LoggedPatients> FindFewLoggedPatients(DbClient& db, const TDetailedUser& user) {
  const Sql few = AmongFewPatients(db, user);
  if (few.empty()) return std::nullopt;
  return LoggedPatients{
      .keys = Column<IntArray>(
          db, {"SELECT P.INTERNALPATIENTID FROM PATIENTMODULE P WHERE %s"
               " UNION SELECT P.ROWKEY FROM MERGEDROWS P WHERE P.TABLENAME = 'FORMERKEY' AND %s",
               few, few}),
      .ids = Column<StringArray>(
          db, {"SELECT DISTINCT P.PATIENTID FROM PATIENTIDHISTORY P WHERE %s", few}),
      .study_uids = Column<StringArray>(
          db, {"SELECT P.STUDYINSTANCEUID FROM PATIENTSTUDY P WHERE %s"
               " UNION SELECT H.STUDYINSTANCEUID FROM PATIENTSTUDY P"
               " JOIN STUDYUIDHISTORY H ON H.INTERNALSTUDYID = P.INTERNALSTUDYID WHERE %s",
               few, few})};
}

}  // namespace station
