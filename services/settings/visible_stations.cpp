#include "services/settings/visible_stations.h"

namespace station {

Sql IsVisibleStation(int user_id) {
  return {R"(
      NOT EXISTS(SELECT 1 FROM RECEIVESERVICE R WHERE R.SERVICEID = S.SERVICEID
        AND ((R.INSTITUTIONNAME <> ''
              AND EXISTS(SELECT 1 FROM USERTOFACILITYMAP M WHERE M.INTERNALUSERID = ?)
              AND NOT EXISTS(SELECT 1 FROM USERTOFACILITYMAP M
                               JOIN FACILITIES F ON F.INTERNALFACILITYID = M.INTERNALFACILITYID
                              WHERE M.INTERNALUSERID = ?
                                AND F.FACILITYNAME = PRESENT_FACILITY(R.INSTITUTIONNAME)))
             OR (R.ISSUEROFPATIENTID <> ''
                 AND EXISTS(SELECT 1 FROM USERLIST U
                              JOIN GROUPLIST G ON G.GROUPID = U.GROUPID AND G.ACCESSTYPE <> 5
                              JOIN GROUPISSUEROFPATIENTIDS I ON I.GROUPID = U.GROUPID
                             WHERE U.USERID = ?)
                 AND NOT EXISTS(SELECT 1 FROM USERLIST U
                                  JOIN GROUPISSUEROFPATIENTIDS I ON I.GROUPID = U.GROUPID
                                 WHERE U.USERID = ?
                                   AND I.ISSUEROFPATIENTID = UPPER(R.ISSUEROFPATIENTID))))))",
          user_id, user_id, user_id, user_id};
}

}  // namespace station
