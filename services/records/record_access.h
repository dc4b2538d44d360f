#pragma once

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// Before records are changed, merged or deleted by keys, which anybody can count: throw
// EZRRemoteException unless the user may read them. Studies that aren't there pass.
void CheckSeesPatient(DbClient& db, int user_id, int internal_patient_id);
void CheckSeesPatientsOf(DbClient& db, int user_id, const StringArray& study_uids);
void CheckSeesPatientsOf(DbClient& db, int user_id, const IntArray& internal_study_ids);

inline constexpr const char* kPatientIsGone = "The patient has been deleted or merged.";

// Has others who change something of the patients wait until this change is done. Returns those who
// are there. Whoever changes several, or also their studies, calls it first: as all take them in
// one order, no two wait for each other.
IntArray LockPatients(DbClient& db, IntArray internal_patient_ids);
// The same for one, who has to be there: throws EExceptionMsg otherwise.
void KeepPatient(DbClient& db, int internal_patient_id);

// The key of a patient, or of a study, for a search; one that none has when the user may not see
// the patient.
int KeyIfVisible(DbClient& db, int user_id, int internal_patient_id);
int StudyKeyIfVisible(DbClient& db, int user_id, int internal_study_id);
// The same by UID, which can be guessed, too, since devices number theirs. Empty when the user may
// not see the patient.
std::string StudyUIDIfVisible(DbClient& db, int user_id, const std::string& study_uid);

}  // namespace station
