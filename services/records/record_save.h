#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"
#include "services/reading/study_players.h"

namespace station {

class ShownForms;

// Saves a record as a user has filled it in, as a new row where it isn't stored yet. Throws
// EPatStudySeriesRecordService, with a text for the user, when it can't be saved as it is.
//
// Call these in a ChangeScope: a study takes several statements.

// Where to note each record that a session's user is shown. What others have changed when it is
// saved stays, unless the user has changed the same.
ShownForms& FormsOf(const TPatientRecord&);
ShownForms& FormsOf(const TStudyRecord&);
ShownForms& FormsOf(const TSeriesRecord&);

// Returns the patient's key.
int SavePatientRecord(DbClient& db, const TPatientRecord& patient, const StudyEditor& editor);

// A new study gets a new UID. An existing study keeps the status and the people that it was given
// after the user had read it. Throws if the record would undo notes that another session has
// written since. Returns the study's key.
int SaveStudyRecord(DbClient& db, TStudyRecord study, bool is_stored, const StudyEditor& editor);

// Throws if the study was given to another patient after the form was opened, so that saving the
// form would give it back. SaveStudyRecord calls this itself; call it earlier if there is much work
// to be done before saving.
void CheckHasSameOwner(DbClient& db, const TStudyRecord& form, const TStudyRecord& stored);

// Minutes that the study's clock is ahead of UTC at a new time of it, for callers who can't tell:
// an exam that is planned by the station's clock goes on by it when it is moved to the other
// season. Images have an offset of their own, by which other stations show their copies.
int StudyUTCOffsetAt(DbClient& db, int internal_study_id, TDateTime time);

// Returns the series' UID.
std::string SaveSeriesRecord(DbClient& db, TSeriesRecord series, const StudyEditor& editor);

}  // namespace station
