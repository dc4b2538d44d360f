#pragma once

#include "data/access/sql.h"

namespace station {

// Conditions for a search among the structured reports R of objects O, and documents of any kind.

// People write it: findings of programs, selections of key images and labels of a spine are filed
// as diagnostic reports, too.
inline constexpr SqlName kIsWritten = R"(
  (O.SOPCLASSUID NOT IN ('1.2.840.10008.5.1.4.1.1.88.50', '1.2.840.10008.5.1.4.1.1.88.59')
   AND COALESCE(R.FILEKIND, '') <> 'SPL'))";

// No later version is there, which signing and amending store beside it.
inline constexpr SqlName kIsLatest = R"(
  NOT EXISTS(SELECT 1 FROM SRPREDECESSORDOCUMENTS X
               JOIN SERIESOBJECTS N ON N.SOPINSTANCEUID = X.REFSOPINSTANCEUID
              WHERE X.PREDSOPINSTANCEUID = O.SOPINSTANCEUID))";

}  // namespace station
