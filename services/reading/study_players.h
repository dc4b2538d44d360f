#pragma once

#include <optional>
#include <string>
#include <vector>

#include "contract/patient_studies_and_linked_patient_studies_service.h"
#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"

namespace station {

// The people of a study: who reads, referred, performs and transcribes it, and any number of
// physicians who are consulted.
//
// They are known by name. A name that one user bears is that user, in whose lists the study is
// then; one of several namesakes has to be named by his ID as well.

struct StudyPlayer {
  int InternalStudyID = 0;
  TStudyPlayerType PlayerType{};
  TZRPhysicianInfo Person;     // his IDs are -1 where he has none
  TDateTime PresentSince = 0;  // by the station's clock; 0 where nobody noted it
};

// "Smith^John"
std::string FullName(const TZRPhysicianInfo& person);
TName NameOf(const TZRPhysicianInfo& person);

// The players of these studies, those of one study by type and consulting physicians in their
// order. Users have the name that they bear today.
std::vector<StudyPlayer> ReadStudyPlayers(DbClient& db, const IntArray& studies);

// The keys of studies. UIDs of none are left out, or give -1.
IntArray GetInternalStudyIDsForStudyUIDs(DbClient& db, const StringArray& study_uids);
int GetInternalStudyIDForStudyUID(DbClient& db, const std::string& study_uid);

// The studies and the others of their groups.
IntArray WithGroupedStudies(DbClient& db, IntArray studies);
// The same for the reader and the transcriptionist, whom a group has in common; for others the
// studies alone.
IntArray StudiesSharingPlayer(DbClient& db, TStudyPlayerType type, IntArray studies);

// Keeps the studies for this transaction: whoever comes second waits here, and then sees what the
// first one did. Returns those that are there, in the order of their keys; as everybody takes them
// in that order, no two wait for each other.
IntArray LockStudies(DbClient& db, IntArray studies);

// The functions below are part of a larger change: call them in a ChangeScope, after LockStudies,
// and SetStudyTimeStampToNow at its end.

// Puts the player in the place of whoever had the role, or of all consulting physicians. A player
// without a name leaves it to nobody, or to somebody of that facility. Without a facility it is the
// one where he works, if that is clear. Throws EStudyPlayerService for the station's own user.
void AssignStudyPlayer(DbClient& db, const TStudyPlayer& player, const IntArray& studies,
                       int user_id = -1, std::optional<int> facility = {});

// Takes the role from that user, or from whoever has it. Returns the studies that had such a
// player, which are those that have changed.
IntArray UnassignStudyPlayer(DbClient& db, TStudyPlayerType type, IntArray studies,
                             std::optional<int> user_id = {});

// Consulting physicians have a type each, from this one on.
inline constexpr int kFirstConsultingPhysician = 5;

// In place of those whom the study had. Names without any part are left out.
void AssignConsultingPhysicians(DbClient& db, const NameArray& names, int study);

// In place of the first one alone.
void AssignFirstConsultingPhysician(DbClient& db, const TName& name, int study, int user_id = -1);

// One more, with the first type that is free from `type` on. Returns the next one.
int AddConsultingPhysician(DbClient& db, const TName& name, int study, int user_id = -1,
                           int type = kFirstConsultingPhysician, std::optional<int> facility = {});

bool IsConsultingPhysician(DbClient& db, const TName& name, int study, int user_id = -1);

// Everybody whom a study has. A name without any part stands for nobody.
struct StudyPeople {
  TName ReadingPhysician;
  TName ReferringPhysician;
  TName PerformingPhysician;
  TName PerformingTechnologist;
  TName Transcriptionist;
  NameArray ConsultingPhysicians;
};

// Who changes studies: the session's user, and the session by its SessionGUID().
struct StudyEditor {
  std::string user_name;
  std::string session_guid;
};

// Replaces all people of the study, and stamps it and those of its group.
void AssignPlayersToStudy(DbClient& db, const StudyPeople& people, const std::string& study_uid,
                          const StudyEditor& editor);

// Tells everybody who has the studies open that they have changed, and by whom.
void SetStudyTimeStampToNow(DbClient& db, const IntArray& studies, const StudyEditor& editor);

}  // namespace station
