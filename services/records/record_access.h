#pragma once

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"
#include "services/base/visibility.h"

namespace station {

// Check the right to see records that a request names by their keys, which are easy to guess. Throw
// EZRRemoteException if the user may not see one of them. Missing studies are accepted.
void CheckSeesPatient(DbClient& db, int user_id, int internal_patient_id);
void CheckSeesPatientsOf(DbClient& db, int user_id, const StringArray& study_uids);
void CheckSeesPatientsOf(DbClient& db, int user_id, const IntArray& internal_study_ids);
// The same for what lies in a study, or is added to it.
void CheckReadsStudy(DbClient& db, int user_id, int internal_study_id);

inline constexpr const char* kPatientIsUnseen =
    "The patient isn't there, or you may not see the patient.";
inline constexpr const char* kPatientIsGone = "The patient has been deleted or merged.";

// Makes other transactions that change these patients wait until the current one ends. Returns the
// patients that exist. Call this before anything else if you change several patients, or their
// studies too: everybody then locks the rows in the same order, which prevents deadlocks.
IntArray LockPatients(DbClient& db, IntArray internal_patient_ids);
// Does the same for one patient. Throws EExceptionMsg if the patient doesn't exist.
void KeepPatient(DbClient& db, int internal_patient_id);

// Returns the key of the patient with whom one of this key was merged: viewers that were opened
// before still have it. Returns other keys as they are.
int PresentPatientKey(DbClient& db, int internal_patient_id);

// Return the key of a patient or a study for use in a query, or a key that no row has if the user
// may not see the patient. Both may have joined others since they were opened, whose keys are
// returned then. Studies that the user has open are visible.
int KeyIfVisible(DbClient& db, int user_id, int internal_patient_id);
int StudyKeyIfVisible(DbClient& db, int user_id, int internal_study_id);
// Does the same for what somebody has to know who orders an exam: by FindsPatient.
int KeyIfFindable(DbClient& db, int user_id, int internal_patient_id);
// Does the same with a UID, which can be guessed, too, since devices number theirs. Returns an
// empty text if the user may not see the patient.
std::string StudyUIDIfVisible(DbClient& db, int user_id, const std::string& study_uid,
                              StudyScope scope = StudyScope::InHand);
// Does the same for what a viewer has open. It may have joined another study since: returns the UID
// of that one then.
std::string OpenStudyUIDIfVisible(DbClient& db, int user_id, const std::string& study_uid);
// The first study of a group, which holds what was said about this one, for viewers that know the
// study as one of a group. It may have left that since, or `known_first` may have gone to another
// patient. Returns a key that no study has for one that is by itself.
int FirstOfGroupIfVisible(DbClient& db, int user_id, const std::string& study_uid, int known_first);
// Does the same for an image, a report or another object. One that isn't here is nobody's.
std::string ObjectUIDIfVisible(DbClient& db, int user_id, const std::string& sop_instance_uid);

}  // namespace station
