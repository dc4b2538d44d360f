#pragma once

#include <string>

#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// Reports may belong to the patient rather than to one of his studies. Before theirs is deleted,
// such ones are copied into another study, where they share a new series. `which` is a condition on
// GENERALSERIES G. Documents whose files are lost are left out. Throws when one is out of reach, or
// a copy can't be stored.
void CopyPatientDocuments(DbClient& db, const Sql& which, const std::string& to_study_uid,
                          const std::string& user_name);

// The same for a whole study: its documents go on in the patient's latest other one, if there is
// any.
void KeepPatientDocuments(DbClient& db, const std::string& study_uid, const std::string& user_name);

}  // namespace station
