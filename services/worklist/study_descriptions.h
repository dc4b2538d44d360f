#pragma once

#include "data/access/sql.h"

namespace station {

// A condition on S.STUDYDESCRIPTION that a missing one doesn't meet, with the descriptions that do
// where they are few: those the database finds in an index, but a word within them only by reading
// all studies.
Sql DescribedStudies(DbClient& db, const Sql& condition);

}  // namespace station
