#pragma once

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// Which patients and studies a user may see, as conditions for a search. A search on behalf of
// another user needs the conditions of both.

// The issuers of patient IDs that the user is limited to; empty if there is no limit.
Sql VisibleIssuers(const TDetailedUser& user, SqlName issuer_column);
// The same for patients of PATIENTMODULE P: one whose ID the station has made belongs to the
// issuers of those who look after the patient. Somebody of whom two issuers had a registration goes
// on belonging to both when these are merged.
Sql PatientsOfVisibleIssuers(const TDetailedUser& user);
// The same for their studies, of WORKLISTDISPLAY S, which indexes find.
Sql StudiesOfVisibleIssuers(const TDetailedUser& user);
// For the many entries of logs, which have the ID that the patient had then.
Sql LoggedPatientsOfVisibleIssuers(const TDetailedUser& user, SqlName issuer_column,
                                   SqlName patient_column);

// Users see their own studies wherever they were made, and in an emergency any study. Users also
// have those studies in hand that they have open or were the last to change, whatever status these
// have now. For what lies in a study that doesn't matter: not every viewer tells what is open.
enum class StudyScope { All, OwnStudies, InHand, Open, Emergency };

// Adds the conditions for studies to a search in which S is WORKLISTDISPLAY. `players` is an alias
// that the search doesn't use, for the people of the study. Throws EPatientAndStudyQuery for a user
// who may see no studies at all.
void AddVisibleStudies(TSQLSelect& search, const TDetailedUser& user, SqlName players,
                       StudyScope scope = StudyScope::All);

// Whether the user sees everything, as most do. To ask that first takes less than to read all that
// a user is.
bool SeesAllStudies(DbClient& db, int user_id);

// Whether the user may see the study. Without a user, as on a disc, all are visible.
bool SeesStudy(DbClient& db, int user_id, const std::string& study_uid,
               StudyScope scope = StudyScope::All);

// Whether the user may read the records of a patient and of all the patient's studies. Check this
// in operations that take keys, since keys can be guessed. It requires a visible study of the
// patient or of a linked patient, whose priors come with it, or one in hand: a user who has just
// completed an exam goes on to send it. Patients without studies are open to all but users limited
// to their own or their group's studies. Users who register, change or merge patients or have
// emergency access may read all patients, and so may calls without a user.
bool SeesPatient(DbClient& db, int user_id, int internal_patient_id,
                 StudyScope scope = StudyScope::InHand);
bool SeesPatient(DbClient& db, const TDetailedUser& user, int internal_patient_id,
                 StudyScope scope = StudyScope::InHand);
// The same for the patient of a study; false if there is no such study.
bool SeesPatientOfStudy(DbClient& db, int user_id, int internal_study_id,
                        StudyScope scope = StudyScope::InHand);
// Whether the user has the study open, or one that is read together with it. Users go on with it
// until they close it, also when others meanwhile give it to somebody else or correct whose it is:
// nothing is lost of what they write. They don't get the study back by that, nor see the patient's
// other ones. False for users who may see no studies at all by now.
bool HasStudyOpen(DbClient& db, int user_id, int internal_study_id);
// Whether the user may read the study: one whose patient the user sees, or that the user has open.
bool ReadsStudy(DbClient& db, int user_id, int internal_study_id,
                StudyScope scope = StudyScope::InHand);
// Whether the user may open an image, a report or another object. One that isn't here is nobody's.
bool SeesObject(DbClient& db, int user_id, const std::string& sop_instance_uid);

// The same for lists of patients who have studies, as a condition on PATIENTMODULE P. Those whom
// the user sees for a linked patient's sake alone are left out.
Sql PatientsWithVisibleStudies(const TDetailedUser& user, StudyScope scope = StudyScope::All);
// Goes beside this condition where all patients are searched: for a user who is limited to the
// studies of few, it names their patients, so that the search looks at no others. Empty for
// everybody else.
Sql AmongFewPatients(DbClient& db, const TDetailedUser& user);

// The keys of the patients of a user who sees own studies, or those of the group, alone, for a
// search that begins with them. Empty for others, and where these studies are so many that a search
// among all patients soon finds a page of them.
Sql OwnPatients(DbClient& db, const TDetailedUser& user);

// The patients whom a user finds to order something for them. Users who may order also find
// patients without a study that they see; all others find only those whom they see. The condition
// is one on PATIENTMODULE P.
Sql FindablePatients(const TDetailedUser& user);
// The same for a session's user. The station itself, which has a key below 1, finds all.
Sql FindablePatients(DbClient& db, int user_id);
// What AmongFewPatients is for those above.
Sql AmongFewFindablePatients(DbClient& db, const TDetailedUser& user);
// Whether the user may enter something new for a patient, and so learn the patient's name.
bool FindsPatient(DbClient& db, int user_id, int internal_patient_id);
// The issuer of all patients whom the user finds. Empty for users who find those of several.
std::string OnlyIssuer(DbClient& db, int user_id);

}  // namespace station
