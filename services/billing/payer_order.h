#pragma once

#include "data/access/sql.h"

namespace station {

// The order in which the coverages of a patient, as INSURANCECOVERAGE I, pay for what is done on a
// day: those that are valid then come first. Patients who have changed the insurer may have both on
// record, the former without an end, so that the start decides. Without a day, today's counts.
inline Sql PayerOrder(SqlName day) {
  const Sql date("COALESCE(%s, CURRENT_TIMESTAMP)", day);
  return {
      "COVERS_STUDY(I.EFFECTIVESTARTDATE, I.EFFECTIVEENDDATE, %s) DESC,"
      " IIF(I.COVERAGELEVELID > 0, I.COVERAGELEVELID, NULL) NULLS LAST,"
      " ABS(DATEDIFF(DAY FROM I.EFFECTIVESTARTDATE TO %s)) NULLS LAST, I.INTERNALCOVERAGEID",
      date, date};
}

}  // namespace station
