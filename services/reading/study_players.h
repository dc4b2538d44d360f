#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "contract/patient_studies_and_linked_patient_studies_service.h"
#include "contract/tessarondel.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// The people of a study, called players: reader, referring and performing physician, technologist,
// transcriptionist, and any number of consulting physicians.
//
// They are stored by name. If exactly one user has the name, the player is that user, and the study
// is in the user's lists. Of several users with one name, the user ID tells which one is meant.

struct StudyPlayer {
  int InternalStudyID = 0;
  TStudyPlayerType PlayerType{};
  TZRPhysicianInfo Person;     // IDs are -1 for people who aren't users
  TDateTime PresentSince = 0;  // by the station's clock; 0 if unknown
};

// The name of a player P in STUDYPLAYERLIST, for queries that join the user U. Users have the name
// that they bear today.
inline constexpr SqlName kPlayerName =
    "IIF(U.USERID IS NULL, P.LASTNAME, U.LASTNAME) AS LASTNAME,"
    " IIF(U.USERID IS NULL, P.FIRSTNAME, U.FIRSTNAME) AS FIRSTNAME,"
    " IIF(U.USERID IS NULL, P.MIDDLENAME, U.MIDDLENAME) AS MIDDLENAME,"
    " IIF(U.USERID IS NULL, P.NAMEPREFIX, U.NAMEPREFIX) AS NAMEPREFIX,"
    " IIF(U.USERID IS NULL, P.NAMESUFFIX, U.NAMESUFFIX) AS NAMESUFFIX";

// "Smith^John"
std::string FullName(const TZRPhysicianInfo& person);
bool IsNameEmpty(const TName& name);
TName NameOf(const TZRPhysicianInfo& person);
bool IsSameName(const TName& a, const TName& b);

// Returns the given user or, if that is none, the only one with the name; -1 if there isn't just
// one. The database finds users by family and given name only, and prefers the study's earlier
// player.
int KnownUser(DbClient& db, const TName& name, int user_id);

// Likewise, or the user whom the database finds by the name, also without a title or in capitals.
int UserMeant(DbClient& db, const TName& name, int user_id);

// Returns the players of the studies; within a study they are ordered by type, and consulting
// physicians as they were entered. Users have their present names.
std::vector<StudyPlayer> ReadStudyPlayers(DbClient& db, const IntArray& studies);

// Keys of studies by their UIDs. The first function leaves unknown UIDs out, and returns the
// present study for one that has joined another; the second returns -1 for both.
IntArray GetInternalStudyIDsForStudyUIDs(DbClient& db, const StringArray& study_uids);
int GetInternalStudyIDForStudyUID(DbClient& db, const std::string& study_uid);
// Returns the UID by which the station knows a study that a device or an archive names, if it does.
// The study may have joined another one since, or as soon as its images came.
std::optional<std::string> PresentStudyUID(DbClient& db, const std::string& study_uid);
// Returns each of them once, without those that are gone.
StringArray PresentStudyUIDs(DbClient& db, const StringArray& study_uids);
// The same by its key: that of the study which a merged one has joined. Returns other keys as they
// are.
int PresentStudyKey(DbClient& db, int internal_study_id);

// Returns the studies and all others of their groups.
IntArray WithGroupedStudies(DbClient& db, IntArray studies);
// Returns the first study of the group, which has its reports; the study itself if it is in none.
int FirstOfGroup(DbClient& db, int study);
// Returns the studies that have to have the same player: whole groups for readers and
// transcriptionists, the studies alone for all other types.
IntArray StudiesSharingPlayer(DbClient& db, TStudyPlayerType type, IntArray studies);

// Locks the studies until the transaction ends. Others who call it wait, and then see the changes.
// Returns those that exist, ordered by key: as all callers lock them in this order, they can't
// block each other.
IntArray LockStudies(DbClient& db, IntArray studies);

// Call the functions below in a ChangeScope, after LockStudies, and SetStudyTimeStampToNow at its
// end.

// Replaces the present player of this type, or all consulting physicians. A player without a name
// leaves the role empty, or to anybody of the given facility. Without a facility, the user's own is
// taken if there is only one; 0 keeps the player without. Throws EStudyPlayerService for the
// station's own user.
void AssignStudyPlayer(DbClient& db, const TStudyPlayer& player, const IntArray& studies,
                       int user_id = -1, std::optional<int> facility = {});

// Removes the player of this type; with a user ID, only if it is that user. Returns the studies
// that have changed.
IntArray UnassignStudyPlayer(DbClient& db, TStudyPlayerType type, IntArray studies,
                             std::optional<int> user_id = {});

// Each consulting physician has a type of its own, counted from here.
inline constexpr int kFirstConsultingPhysician = 5;

// Replaces all consulting physicians. Empty names are left out.
void AssignConsultingPhysicians(DbClient& db, const NameArray& names, int study);

// Replaces the first consulting physician only. With an empty name, that one leaves.
void AssignFirstConsultingPhysician(DbClient& db, const TName& name, int study, int user_id = -1);

// Adds a consulting physician with the first free type from `type` on. Returns the type after it.
int AddConsultingPhysician(DbClient& db, const TName& name, int study, int user_id = -1,
                           int type = kFirstConsultingPhysician, std::optional<int> facility = {});

bool IsConsultingPhysician(DbClient& db, const TName& name, int study, int user_id = -1);

// All people of a study. An empty name means that the role is empty.
struct StudyPeople {
  TName ReadingPhysician;
  TName ReferringPhysician;
  TName PerformingPhysician;
  TName PerformingTechnologist;
  TName Transcriptionist;
  NameArray ConsultingPhysicians;
};

// Who makes a change: the name of the session's user, and the session as SessionGUID() returns it.
struct StudyEditor {
  std::string user_name;
  std::string session_guid;
};

// Replaces those people of the study who are others now, and returns whether there are any.
bool ReplaceStudyPeople(DbClient& db, const StudyPeople& people, int study);

// The same. Marks the studies of its group as changed, and returns these.
IntArray AssignPlayersToStudy(DbClient& db, const StudyPeople& people, const std::string& study_uid,
                              const StudyEditor& editor);

// Marks the studies as changed by this editor, which everybody who has them open is told.
void SetStudyTimeStampToNow(DbClient& db, const IntArray& studies, const StudyEditor& editor);
// Does so with those that get other people by `assign`, and returns them. Who names the same ones
// again is in nobody's way.
IntArray ChangePeople(DbClient& db, const IntArray& studies, const StudyEditor& editor,
                      const std::function<void()>& assign);

}  // namespace station
