#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"
#include "services/reading/study_players.h"

namespace station {

// Saves a record as a user has filled it in, as a new row where it isn't stored yet. Throws
// EPatStudySeriesRecordService, with a text for the user, when it can't be saved as it is.
//
// Call these in a ChangeScope: a study takes several statements.

// Returns the patient's key.
int SavePatientRecord(DbClient& db, const TPatientRecord& patient, const StudyEditor& editor);

// A study that isn't stored yet gets a UID of its own. One that is keeps the status and the people
// that it got after the user had read it. Refuses to undo notes that another session has written
// since then. Returns the study's key.
int SaveStudyRecord(DbClient& db, TStudyRecord study, bool is_stored, const StudyEditor& editor);

// Refuses a form that still shows the patient whom the study had when the form was opened, and not
// the one who got it since. SaveStudyRecord asks for it itself; whoever prepares much for it does
// so before, too.
void CheckIsStillHis(DbClient& db, const TStudyRecord& form, const TStudyRecord& stored);

// Returns the series' UID.
std::string SaveSeriesRecord(DbClient& db, const TSeriesRecord& series, const StudyEditor& editor);

}  // namespace station
