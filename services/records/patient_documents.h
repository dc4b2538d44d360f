#pragma once

#include <functional>
#include <string>

#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// Some reports and PDF files belong to the patient rather than to a study. Before their study is
// deleted, this copies them into a new series of another study. `which` is a condition on
// GENERALSERIES G. Documents whose files are lost are skipped. Throws if a file can't be reached or
// a copy can't be stored.
void CopyPatientDocuments(DbClient& db, const Sql& which, const std::string& to_study_uid,
                          const std::string& user_name);

// Has `remove` delete a study, as part of one change, once its patient's documents go on in the
// patient's latest other study, if there is any. Others may delete that one at the same moment, and
// have their documents go on in this one: then the documents move on once more. Throws
// EPatStudySeriesRecordService when they find no place, and FirebirdError when others are in the
// way for too long.
void DeleteButDocuments(DbClient& db, const std::string& study_uid, const std::string& user_name,
                        const std::function<void()>& remove);

}  // namespace station
