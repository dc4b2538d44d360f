#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "host/db/db_statement.h"
#include "services/records/study_players.h"

namespace station {

// Saves a record as a user has filled it in, as a new row where it isn't stored yet. Throws
// EPatStudySeriesRecordService, with a text for the user, when it can't be saved as it is.
//
// Call these in a ChangeScope: a study takes several statements.

// Returns the patient's key.
int SavePatientRecord(DbClient& db, const TPatientRecord& patient, const StudyEditor& editor);

// `stored` is the study as it has been so far, absent for a new one, which gets a UID of its own.
// Returns the study's key.
int SaveStudyRecord(DbClient& db, const TStudyRecord& study,
                    const Ref<TDetailedStudyRecord>& stored, const StudyEditor& editor);

// Returns the series' UID.
std::string SaveSeriesRecord(DbClient& db, const TSeriesRecord& series, const StudyEditor& editor);

}  // namespace station
