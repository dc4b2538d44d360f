#include "services/reading/study_players.h"

#include <algorithm>
#include <limits>
#include <map>
#include <optional>
#include <utility>

#include "data/access/or_null.h"
#include "data/access/sql.h"
#include "data/dicomtypes/person_name.h"
#include "foundation/text.h"
#include "host/exceptions.h"
#include "platform/fold_case.h"
#include "services/base/rows.h"
#include "services/base/users.h"

namespace station {
namespace {

using enum TStudyPlayerType;

constexpr int kFirstConsulting = kFirstConsultingPhysician;
static_assert(kFirstConsulting == static_cast<int>(sptConsultingPhysician));

constexpr char kPlayersSql[] = R"(
  SELECT P.INTERNALSTUDYID, P.PLAYERTYPE, COALESCE(P.USERID, -1) AS USERID,
         COALESCE(P.GROUPID, -1) AS GROUPID, %s,
         COALESCE(P.INTERNALFACILITYID, -1) AS INTERNALFACILITYID, F.FACILITYNAME, P.PRESENTSINCE
    FROM STUDYPLAYERLIST P
    LEFT JOIN USERLIST U ON U.USERID = P.USERID
    LEFT JOIN FACILITIES F ON F.INTERNALFACILITYID = P.INTERNALFACILITYID
   WHERE P.INTERNALSTUDYID IN %s
   ORDER BY P.INTERNALSTUDYID, P.PLAYERTYPE)";

constexpr char kGroupedSql[] = R"(
  SELECT OTHERS.INTERNALSTUDYID
    FROM STUDYGROUP S
    JOIN STUDYGROUP OTHERS ON OTHERS.PRIMARYINTERNALSTUDYID = S.PRIMARYINTERNALSTUDYID
   WHERE S.INTERNALSTUDYID = ? AND S.PRIMARYINTERNALSTUDYID > 0)";

constexpr char kPeopleSql[] = R"(
  SELECT PLAYERTYPE || '^' || COALESCE(LASTNAME, '') || '^' || COALESCE(FIRSTNAME, '') || '^' ||
         COALESCE(MIDDLENAME, '') || '^' || COALESCE(NAMEPREFIX, '') || '^' ||
         COALESCE(NAMESUFFIX, '') || '^' || COALESCE(USERID, 0) || '^' ||
         COALESCE(INTERNALFACILITYID, 0)
    FROM STUDYPLAYERLIST WHERE INTERNALSTUDYID = ? ORDER BY PLAYERTYPE)";

constexpr char kAssignSql[] = R"(
  UPDATE OR INSERT INTO STUDYPLAYERLIST
    (INTERNALSTUDYID, PLAYERTYPE, LASTNAME, FIRSTNAME, MIDDLENAME, NAMEPREFIX, NAMESUFFIX, USERID,
     GROUPID, INTERNALFACILITYID, ASSIGNEDTIME, ISCORRECTED)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, (SELECT GROUPID FROM USERLIST WHERE USERID = ?), ?, UTC_NOW(),
          'Y'))";

constexpr char kFacilitiesWithRoleSql[] = R"(
  SELECT A.INTERNALFACILITYID FROM GET_USERFACILITIES(?) A
   WHERE EXISTS(SELECT 1 FROM GET_FACILITYUSERS(A.INTERNALFACILITYID) M
                  JOIN USERLIST U ON U.USERID = M.USERID
                  JOIN ROLELIST R ON R.ROLEID = U.ROLEID
                 WHERE U.STATUS IS DISTINCT FROM 'INACTIVE' AND R.%s = 'Y'))";
constexpr char kReferringFacilitiesSql[] = R"(
  SELECT F.INTERNALFACILITYID
    FROM GET_USERFACILITIES(?) A JOIN FACILITIES F ON F.INTERNALFACILITYID = A.INTERNALFACILITYID
   WHERE F.REFERRING = 'Y')";

// Where the user may have the role. Other roles than these are not tied to a facility.
IntArray FacilitiesFor(DbClient& db, TStudyPlayerType type, int user_id) {
  switch (type) {
    case sptReadingPhysician:
      return Column<IntArray>(db,
                              Sql(kFacilitiesWithRoleSql, user_id, SqlName("ISREADINGPHYSICIAN")));
    case sptTranscriptionist:
      return Column<IntArray>(db,
                              Sql(kFacilitiesWithRoleSql, user_id, SqlName("ISTRANSCRIPTIONIST")));
    case sptReferringPhysician:
      return Column<IntArray>(db, {kReferringFacilitiesSql, user_id});
    default:
      return {};
  }
}

// The only one where the player may have the role, or the one that the study named for it so far.
// The practice of another referring physician doesn't stay: it would get the letters, and see the
// study.
std::optional<int> FacilityOf(DbClient& db, const TStudyPlayer& player, const IntArray& possible,
                              int study) {
  if (possible.size() == 1) return possible.front();
  OpenQuery present(db, {"SELECT INTERNALFACILITYID, LASTNAME FROM STUDYPLAYERLIST"
                         " WHERE INTERNALSTUDYID = ? AND PLAYERTYPE = ?",
                         study, player.PlayerType});
  if (!present.Fetch() || present[0].IsNull()) return std::nullopt;
  const int facility = present[0].AsInteger();
  const std::string name = present[1].AsString();
  const bool fits = possible.empty() ? player.PlayerType != sptReferringPhysician || name.empty() ||
                                           SameText(name, Trim(player.LastName))
                                     : std::ranges::count(possible, facility) > 0;
  return fits ? std::optional(facility) : std::nullopt;
}

bool HasFacility(TStudyPlayerType type) {
  return type == sptReadingPhysician || type == sptReferringPhysician ||
         type == sptTranscriptionist;
}

void WritePlayer(DbClient& db, int study, int type, const TName& name, int user_id,
                 std::optional<int> facility) {
  const auto part = [](const std::string& text) { return OrNull(Trim(text)); };
  const int known = KnownUser(db, name, user_id);
  const DbValue user = OrNull(known);
  Execute(db, {kAssignSql, study, type, part(name.LastName), part(name.FirstName),
               part(name.MiddleName), part(name.NamePrefix), part(name.NameSuffix), user, user,
               OrNull(facility.value_or(0))});
}

// Of one type, or of all consulting physicians from this one on. Returns whether there were any.
// What waits to be faxed to the referring one by itself is withdrawn.
bool DeletePlayers(DbClient& db, int study, int type, std::optional<int> user_id) {
  const int last = type < kFirstConsulting ? type : std::numeric_limits<int>::max();
  Sql sql("DELETE FROM STUDYPLAYERLIST WHERE INTERNALSTUDYID = ? AND PLAYERTYPE BETWEEN ? AND ?",
          study, type, last);
  if (user_id) sql += {" AND USERID = ?", *user_id};
  if (type != static_cast<int>(sptReferringPhysician)) return Execute(db, sql) > 0;
  const auto former = Value<std::string>(db, {"SELECT LASTNAME FROM STUDYPLAYERLIST"
                                              " WHERE INTERNALSTUDYID = ? AND PLAYERTYPE = ?",
                                              study, type});
  if (Execute(db, sql) == 0) return false;
  Execute(db, {"EXECUTE PROCEDURE WITHDRAW_FAXES(?, ?)", study, former.value_or("")});
  return true;
}

// People who stay are left alone: a name doesn't tell two namesakes apart, and a device may still
// correct whom it has named. Somebody who has become a user since gets the study.
bool Stays(DbClient& db, const TName& name, const TZRPhysicianInfo& present) {
  return IsSameName(name, NameOf(present)) &&
         (IsNameEmpty(name) || present.UserID > 0 || KnownUser(db, name, -1) < 1);
}

// Within a group.
bool IsShared(TStudyPlayerType type) {
  return type == sptReadingPhysician || type == sptTranscriptionist;
}

void CheckStudyPlayer(const TName& name) {
  if (Trim(name.LastName) == "SYSTEM" && Trim(name.FirstName).empty()) {
    throw EStudyPlayerService("Cannot assign the SYSTEM user to studies.");
  }
}

// Replaces the people of the first study. Reader and transcriptionist are replaced as soon as any
// of the studies has others.
bool ReplacePeople(DbClient& db, const StudyPeople& people, const IntArray& studies) {
  const std::pair<TStudyPlayerType, const TName&> players[] = {
      {sptReadingPhysician, people.ReadingPhysician},
      {sptReferringPhysician, people.ReferringPhysician},
      {sptPerformingPhysician, people.PerformingPhysician},
      {sptPerformingTechnologist, people.PerformingTechnologist},
      {sptTranscriptionist, people.Transcriptionist}};
  const int study = studies.front();
  std::map<std::pair<int, TStudyPlayerType>, TZRPhysicianInfo> present;
  NameArray consulting;
  for (const StudyPlayer& player : ReadStudyPlayers(db, studies)) {
    if (player.PlayerType != sptConsultingPhysician) {
      present[{player.InternalStudyID, player.PlayerType}] = player.Person;
    } else if (player.InternalStudyID == study) {
      consulting.Add(NameOf(player.Person));
    }
  }
  bool has_changed = false;
  for (const auto& [type, name] : players) {
    const auto stays = [&](int key) { return Stays(db, name, present[{key, type}]); };
    if (IsShared(type) ? std::ranges::all_of(studies, stays) : stays(study)) continue;
    TStudyPlayer player;
    static_cast<TName&>(player) = name;
    player.PlayerType = type;
    const int user_id = stays(study) ? present[{study, type}].UserID : -1;
    AssignStudyPlayer(db, player, StudiesSharingPlayer(db, type, {study}), user_id);
    has_changed = true;
  }
  if (!std::ranges::equal(people.ConsultingPhysicians, consulting, IsSameName)) {
    AssignConsultingPhysicians(db, people.ConsultingPhysicians, study);
    has_changed = true;
  }
  return has_changed;
}

}  // namespace

bool IsNameEmpty(const TName& name) {
  return Trim(name.LastName + name.FirstName + name.MiddleName + name.NamePrefix + name.NameSuffix)
      .empty();
}

std::string FullName(const TZRPhysicianInfo& person) {
  return TZRDicomName{person.FamilyName, person.GivenName, person.MiddleName,
                      person.Prefix,     person.Suffix,    {}}
      .FullName();
}

int KnownUser(DbClient& db, const TName& name, int user_id) {
  if (user_id > 0) return user_id;
  const IntArray bearers = GetUserIDsWithName(db, name);
  return bearers.size() == 1 ? bearers.front() : -1;
}

int UserMeant(DbClient& db, const TName& name, int user_id) {
  const int known = KnownUser(db, name, user_id);
  if (known > 0) return known;
  return Value<int>(db,
                    {"SELECT USER_MEANT(?, ?, ?, ?, NULL) FROM RDB$DATABASE", Trim(name.LastName),
                     Trim(name.FirstName), Trim(name.MiddleName), Trim(name.NameSuffix)})
      .value_or(-1);
}

bool IsSameName(const TName& a, const TName& b) {
  return a.LastName == b.LastName && a.FirstName == b.FirstName && a.MiddleName == b.MiddleName &&
         a.NamePrefix == b.NamePrefix && a.NameSuffix == b.NameSuffix;
}

TName NameOf(const TZRPhysicianInfo& person) {
  TName name;
  name.LastName = person.FamilyName;
  name.FirstName = person.GivenName;
  name.MiddleName = person.MiddleName;
  name.NamePrefix = person.Prefix;
  name.NameSuffix = person.Suffix;
  return name;
}

std::vector<StudyPlayer> ReadStudyPlayers(DbClient& db, const IntArray& studies) {
  // Studies are read so many at once, always with the same statement.
  constexpr std::size_t kBatch = 50;
  std::vector<StudyPlayer> players;
  RowReader reader(TZRPhysicianInfo::Type);
  for (std::size_t begin = 0; begin < studies.size(); begin += kBatch) {
    std::vector<DbValue> ids(kBatch);
    std::copy_n(studies.begin() + begin, std::min(kBatch, studies.size() - begin), ids.begin());
    for (OpenQuery row(db, Sql(kPlayersSql, kPlayerName, InList(ids))); row.Fetch();) {
      StudyPlayer& player = players.emplace_back();
      player.InternalStudyID = row[0].AsInteger();
      player.PlayerType =
          static_cast<TStudyPlayerType>(std::min(row[1].AsInteger(), kFirstConsulting));
      reader.Read(row, player.Person);
      player.Person.FamilyName = row["LASTNAME"].AsString();
      player.Person.GivenName = row["FIRSTNAME"].AsString();
      player.Person.Prefix = row["NAMEPREFIX"].AsString();
      player.Person.Suffix = row["NAMESUFFIX"].AsString();
      player.PresentSince = row["PRESENTSINCE"].AsDateTime();
    }
  }
  return players;
}

int GetInternalStudyIDForStudyUID(DbClient& db, const std::string& study_uid) {
  return Value<int>(
             db, {"SELECT INTERNALSTUDYID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = ?", study_uid})
      .value_or(-1);
}

std::optional<std::string> PresentStudyUID(DbClient& db, const std::string& study_uid) {
  return Value<std::string>(db, {"SELECT S.STUDYINSTANCEUID FROM FIND_STUDY(?, NULL, NULL, NULL) F"
                                 " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = F.INTERNALSTUDYID",
                                 study_uid});
}

int PresentStudyKey(DbClient& db, int internal_study_id) {
  return Value<int>(db, {"SELECT MAX(INTERNALSTUDYID) FROM STUDYUIDHISTORY WHERE FORMERKEY = ?"
                         " AND NOT EXISTS(SELECT 1 FROM PATIENTSTUDY WHERE INTERNALSTUDYID = ?)",
                         internal_study_id, internal_study_id})
      .value_or(internal_study_id);
}

StringArray PresentStudyUIDs(DbClient& db, const StringArray& study_uids) {
  StringArray present;
  for (const std::string& uid : study_uids) {
    const auto found = PresentStudyUID(db, uid);
    if (found && present.IndexOf(*found) < 0) present.push_back(*found);
  }
  return present;
}

IntArray GetInternalStudyIDsForStudyUIDs(DbClient& db, const StringArray& study_uids) {
  IntArray studies;
  for (const std::string& uid : PresentStudyUIDs(db, study_uids)) {
    const int study = GetInternalStudyIDForStudyUID(db, uid);
    if (study != -1) studies.push_back(study);
  }
  return studies;
}

IntArray WithGroupedStudies(DbClient& db, IntArray studies) {
  for (const int study : IntArray(studies)) {
    for (const int other : Column<IntArray>(db, {kGroupedSql, study})) {
      if (std::ranges::count(studies, other) == 0) studies.push_back(other);
    }
  }
  return studies;
}

int FirstOfGroup(DbClient& db, int study) {
  return Value<int>(db, {"SELECT PRIMARYINTERNALSTUDYID FROM STUDYGROUP"
                         " WHERE INTERNALSTUDYID = ? AND PRIMARYINTERNALSTUDYID > 0",
                         study})
      .value_or(study);
}

IntArray StudiesSharingPlayer(DbClient& db, TStudyPlayerType type, IntArray studies) {
  return IsShared(type) ? WithGroupedStudies(db, std::move(studies)) : studies;
}

IntArray LockStudies(DbClient& db, IntArray studies) {
  RequireChangeScope(db);
  std::ranges::sort(studies);
  IntArray present;
  for (const int study : studies) {
    const auto found = Value<int>(
        db,
        {"SELECT INTERNALSTUDYID FROM PATIENTSTUDY WHERE INTERNALSTUDYID = ? WITH LOCK", study});
    if (found) present.push_back(study);
  }
  return present;
}

void AssignStudyPlayer(DbClient& db, const TStudyPlayer& player, const IntArray& studies,
                       int user_id, std::optional<int> facility) {
  RequireChangeScope(db);
  const int type = std::min(static_cast<int>(player.PlayerType), kFirstConsulting);
  const bool is_nobody = user_id <= 0 && IsNameEmpty(player) && facility.value_or(0) <= 0;
  if (!is_nobody) CheckStudyPlayer(player);
  if (is_nobody || type == kFirstConsulting) UnassignStudyPlayer(db, player.PlayerType, studies);
  if (is_nobody || studies.empty()) return;
  const bool is_open = !facility && HasFacility(player.PlayerType);
  const IntArray possible =
      is_open ? FacilitiesFor(db, player.PlayerType, UserMeant(db, player, user_id)) : IntArray();
  for (const int study : studies) {
    WritePlayer(db, study, type, player, user_id,
                is_open ? FacilityOf(db, player, possible, study) : facility);
  }
}

IntArray UnassignStudyPlayer(DbClient& db, TStudyPlayerType type, IntArray studies,
                             std::optional<int> user_id) {
  RequireChangeScope(db);
  const int first = std::min(static_cast<int>(type), kFirstConsulting);
  std::erase_if(studies, [&](int study) { return !DeletePlayers(db, study, first, user_id); });
  return studies;
}

void AssignConsultingPhysicians(DbClient& db, const NameArray& names, int study) {
  RequireChangeScope(db);
  const IntArray types = Column<IntArray>(
      db, {"SELECT PLAYERTYPE FROM STUDYPLAYERLIST WHERE INTERNALSTUDYID = ? AND PLAYERTYPE >= ?"
           " ORDER BY PLAYERTYPE",
           study, kFirstConsulting});
  std::vector<TName> present;
  for (const StudyPlayer& player : ReadStudyPlayers(db, {study})) {
    if (player.PlayerType == sptConsultingPhysician) present.push_back(NameOf(player.Person));
  }
  // Those who stay take their rows along: since when and at which facility they are there, and
  // which of two namesakes they are.
  constexpr int kAside = 10000;
  Execute(db, {"UPDATE STUDYPLAYERLIST SET PLAYERTYPE = PLAYERTYPE + ?"
               " WHERE INTERNALSTUDYID = ? AND PLAYERTYPE >= ?",
               kAside, study, kFirstConsulting});
  int type = kFirstConsulting;
  std::vector<TName> written;
  for (const TName& name : names) {
    if (IsNameEmpty(name)) continue;
    const auto is_it = [&](const TName& other) { return IsSameName(name, other); };
    const auto same = std::ranges::find_if(present, is_it);
    if (same != present.end()) {
      Execute(db, {"UPDATE STUDYPLAYERLIST SET PLAYERTYPE = ?"
                   " WHERE INTERNALSTUDYID = ? AND PLAYERTYPE = ?",
                   type, study, types[same - present.begin()] + kAside});
      *same = TName();
    } else if (std::ranges::any_of(written, is_it)) {
      continue;  // somebody has chosen the same one twice
    } else {
      CheckStudyPlayer(name);
      WritePlayer(db, study, type, name, -1, std::nullopt);
    }
    written.push_back(name);
    ++type;
  }
  DeletePlayers(db, study, type, {});
}

void AssignFirstConsultingPhysician(DbClient& db, const TName& name, int study, int user_id) {
  RequireChangeScope(db);
  if (user_id <= 0 && IsNameEmpty(name)) {
    Execute(db, {"DELETE FROM STUDYPLAYERLIST WHERE INTERNALSTUDYID = ? AND PLAYERTYPE = ?", study,
                 kFirstConsulting});
    return;
  }
  CheckStudyPlayer(name);
  WritePlayer(db, study, kFirstConsulting, name, user_id, std::nullopt);
}

int AddConsultingPhysician(DbClient& db, const TName& name, int study, int user_id, int type,
                           std::optional<int> facility) {
  RequireChangeScope(db);
  if (user_id <= 0 && IsNameEmpty(name)) return type;
  CheckStudyPlayer(name);
  const IntArray taken = Column<IntArray>(
      db, {"SELECT PLAYERTYPE FROM STUDYPLAYERLIST WHERE INTERNALSTUDYID = ?", study});
  while (std::ranges::count(taken, type) > 0) ++type;
  if (!facility) {
    facility = Value<int>(
        db, {"SELECT MIN(INTERNALFACILITYID) FROM USERTOFACILITYMAP WHERE INTERNALUSERID = ?",
             user_id});
  }
  WritePlayer(db, study, type, name, user_id, facility);
  return type + 1;
}

bool IsConsultingPhysician(DbClient& db, const TName& name, int study, int user_id) {
  const int known = KnownUser(db, name, user_id);
  return std::ranges::any_of(ReadStudyPlayers(db, {study}), [&](const StudyPlayer& player) {
    if (player.PlayerType != sptConsultingPhysician) return false;
    const TZRPhysicianInfo& person = player.Person;
    if (known > 0 && person.UserID == known) return true;
    return user_id <= 0 && SameText(person.FamilyName, Trim(name.LastName)) &&
           SameText(person.GivenName, Trim(name.FirstName)) &&
           SameText(person.MiddleName, Trim(name.MiddleName));
  });
}

bool ReplaceStudyPeople(DbClient& db, const StudyPeople& people, int study) {
  return ReplacePeople(db, people, {study});
}

IntArray AssignPlayersToStudy(DbClient& db, const StudyPeople& people, const std::string& study_uid,
                              const StudyEditor& editor) {
  const int study =
      GetInternalStudyIDForStudyUID(db, PresentStudyUID(db, study_uid).value_or(study_uid));
  const IntArray group = WithGroupedStudies(db, {study});
  const IntArray present = LockStudies(db, group);
  if (std::ranges::count(present, study) == 0 || !ReplacePeople(db, people, group)) return {};
  SetStudyTimeStampToNow(db, present, editor);
  return present;
}

void SetStudyTimeStampToNow(DbClient& db, const IntArray& studies, const StudyEditor& editor) {
  RequireChangeScope(db);
  // The database stamps whatever is written.
  for (const int study : studies) {
    Execute(db,
            {"UPDATE PATIENTSTUDY SET LASTUPDATEUSER = ?, CHANGEDBYSESSION = ?"
             " WHERE INTERNALSTUDYID = ?",
             editor.user_name.empty() ? "SYSTEM" : editor.user_name, editor.session_guid, study});
  }
}

IntArray ChangePeople(DbClient& db, const IntArray& studies, const StudyEditor& editor,
                      const std::function<void()>& assign) {
  const auto read = [&db](int study) { return Column<StringArray>(db, {kPeopleSql, study}); };
  std::map<int, StringArray> before;
  for (const int study : studies) before[study] = read(study);
  assign();
  IntArray changed = studies;
  std::erase_if(changed, [&](int study) { return read(study) == before[study]; });
  SetStudyTimeStampToNow(db, changed, editor);
  return changed;
}

}  // namespace station
