/*
 * Carries the people of a study between STUDYPLAYERLIST and a form. ReadPeople sorts the rows into
 * the form's member for each role, with the consultants in a list. On the way back a person is
 * first resolved to a present user or a plain name, may be given a facility, and is compared with
 * what is stored, so that an unchanged role is not written again. Consultants have player types
 * that count up from kFirstConsultingPhysician, which is why ReplaceConsultants compares them by
 * position and replaces them together.
 */
#include "services/orders/form_people.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "foundation/text.h"
#include "services/base/rows.h"
#include "services/base/table.h"
#include "services/base/users.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

using Person = TRISPhysicianSummaryInfo;
using enum TStudyPlayerType;

// PLAYERTYPE has to stay the first column, as PeopleOf reads it by position, and the sort keeps
// consultants in the order that HasConsultants expects. The %s takes the name columns. Quoted
// aliases such as "FACILITYINFO.CITY" lead to the nested facility. Its key, name and e-mail come
// from FACILITIES, but its address and fax number are the user's.
constexpr const char* kPeopleSql = R"(
    SELECT P.PLAYERTYPE, COALESCE(U.USERID, -1) AS INTERNALUSERID, %s, U.ID AS NPI, U.EMAIL,
           U.USERNAME, U.DIRECTADDRESS,
           COALESCE(NULLIF(U.BUSINESSPHONE, ''), U.CELLPHONE) AS CONTACTNUMBER,
           U.FAXNUMBER AS FAX, U.ADDRESS, U.CITY, U.STATE, U.COUNTRY AS COUNTRYCODE,
           R.ISREFERRINGPHYSICIAN, R.CANACCESSMESSAGING, COALESCE(U.GROUPID, -1) AS GROUPID,
           COALESCE(F.INTERNALFACILITYID, -1) AS "FACILITYINFO.INTERNALFACILITYID",
           F.FACILITYNAME AS "FACILITYINFO.FACILITYNAME", F.EMAIL AS "FACILITYINFO.EMAIL",
           U.BUSINESSPHONE, U.FAXNUMBER AS "FACILITYINFO.FAXNUMBER",
           U.ADDRESS AS "FACILITYINFO.ADDRESS", U.CITY AS "FACILITYINFO.CITY",
           U.ZIPCODE AS "FACILITYINFO.ZIP", U.STATE AS "FACILITYINFO.STATE",
           U.COUNTRY AS "FACILITYINFO.COUNTRY"
      FROM STUDYPLAYERLIST P
      LEFT JOIN USERLIST U ON U.USERID = P.USERID
      LEFT JOIN ROLELIST R ON R.ROLEID = U.ROLEID
      LEFT JOIN FACILITIES F ON F.INTERNALFACILITYID = P.INTERNALFACILITYID
     WHERE P.INTERNALSTUDYID = ?
     ORDER BY P.PLAYERTYPE)";

// The first parameter is the user, the second says whether only referring facilities are wanted.
// With 'Y', a facility whose REFERRING is NULL is still listed and only 'N' is left out;
// kOnlyFacilitySql is stricter and asks for 'Y'.
constexpr const char* kFacilitiesSql = R"(
    SELECT F.INTERNALFACILITYID, F.FACILITYNAME, F.IMAGING AS ISIMAGING, F.REFERRING AS ISREFERRING,
           F.ADDRESS, F.CITY, F.CONTACTNAME AS PRIMARYFACILITYCONTACT, F.COUNTRY, F.STATE,
           F.ZIPCODE AS ZIP, F.CONTACTPHONE AS BUSINESSPHONENUMBER, F.CCFAXNUMBER AS FAXNUMBER,
           F.EMAIL
      FROM GET_USERFACILITIES(?) U
      JOIN FACILITIES F ON F.INTERNALFACILITYID = U.INTERNALFACILITYID
     WHERE ? = 'N' OR F.REFERRING IS DISTINCT FROM 'N'
     ORDER BY F.FACILITYNAME COLLATE UNICODE_CI_AI)";

// The user's only one. Physicians refer and advise from a practice.
constexpr const char* kOnlyFacilitySql = R"(
    SELECT MIN(F.INTERNALFACILITYID)
      FROM USERTOFACILITYMAP M
      JOIN FACILITIES F ON F.INTERNALFACILITYID = M.INTERNALFACILITYID
       AND (? = 'N' OR F.REFERRING = 'Y')
     WHERE M.INTERNALUSERID = ?
    HAVING COUNT(*) = 1)";

// Ties each role that has a single holder to its member in the form, so that reading, adding names
// and looking for new users go through the same table. Consultants are not in it because they form
// a list.
constexpr std::pair<TStudyPlayerType, Ref<Person> TPatientStudyInfo::*> kRoles[] = {
    {sptReadingPhysician, &TPatientStudyInfo::ReadingPhysician},
    {sptReferringPhysician, &TPatientStudyInfo::ReferringPhysician},
    {sptPerformingPhysician, &TPatientStudyInfo::PerformingPhysician},
    {sptPerformingTechnologist, &TPatientStudyInfo::PerformingTechnologist},
    {sptTranscriptionist, &TPatientStudyInfo::Transcriptionist}};

struct StudyPerson {
  TStudyPlayerType role;
  Person person;
};

std::vector<StudyPerson> PeopleOf(DbClient& db, int study) {
  std::vector<StudyPerson> people;
  RowReader reader(Person::Type);
  for (OpenQuery row(db, {kPeopleSql, kPlayerName, study}); row.Fetch();) {
    // Folds the numbered types of the consultants into one role. If the first were 10, then 10, 11
    // and 12 would all become 10, while 3 would stay 3.
    const int type = std::min(row[0].AsInteger(), kFirstConsultingPhysician);
    // This reference holds only until the next emplace_back, which may move the elements.
    Person& person = people.emplace_back(static_cast<TStudyPlayerType>(type)).person;
    reader.Read(row, person);
    // From here on the values are set by hand, because their columns have other names than the
    // members: NAMEPREFIX goes into Prefix, for instance.
    person.Prefix = row["NAMEPREFIX"].AsString();
    person.Suffix = row["NAMESUFFIX"].AsString();
    person.FacilityInfo->PrimaryFacilityContact = person.UserName;
    person.FacilityInfo->BusinessPhoneNumber = row["BUSINESSPHONE"].AsString();
  }
  // A second loop, so that the query for the people is closed before further ones run for each
  // person.
  for (auto& [role, person] : people) {
    const bool refers = role == sptReferringPhysician || role == sptConsultingPhysician;
    // Those who refer or consult get only the facilities that can refer; the others get all that
    // the user has.
    person.PhysicianFacilityList = Rows<TUserFacilityArray>(
        db, BoundSql{kFacilitiesSql, {person.InternalUserID, refers ? "Y" : "N"}});
    person.PhysicianIssuerList = Column<StringArray>(
        db, {"SELECT ISSUEROFPATIENTID FROM GROUPISSUEROFPATIENTIDS WHERE GROUPID = ?"
             " ORDER BY ISSUEROFPATIENTID",
             person.GroupID});
  }
  return people;
}

struct Named {
  TStudyPlayer player;  // the name
  int user_id = -1;
  std::optional<int> facility;  // 0: none; nothing: as when lists assign the study
};

// Users have the name by which the station knows them. Their account may have been merged with
// another one since the form was opened.
Named Resolve(DbClient& db, const Person& person) {
  Named named;
  // A form gives -1 for no facility, which becomes 0 here. The value is thus set after Resolve,
  // and only ResolveWithFacility may leave it empty.
  named.facility = std::max(person.FacilityInfo->InternalFacilityID, 0);
  // Refers to the name within the player, so the assignment below changes nothing else in it.
  TName& name = named.player;
  // Turns the id that the form holds into the one the account has now; that one is looked up and
  // kept.
  const int user_id = PresentUserID(db, person.InternalUserID);
  const auto user =
      Row<TName>(db, {"SELECT LASTNAME, FIRSTNAME, MIDDLENAME, NAMEPREFIX, NAMESUFFIX FROM USERLIST"
                      " WHERE USERID = ? AND USERID > 0",
                      user_id});
  // The stored name overrules what the form sent. Without such a user, the typed name is kept and
  // user_id stays -1.
  if (user) {
    name = *user;
    named.user_id = user_id;
  } else {
    name.LastName = person.LastName;
    name.FirstName = person.FirstName;
    name.MiddleName = person.MiddleName;
    name.NamePrefix = person.Prefix;
    name.NameSuffix = person.Suffix;
  }
  return named;
}

// One of several namesakes, or somebody who has become a user since, isn't who was named so far.
bool HasRole(DbClient& db, const Named& person, int role, int study) {
  const TStudyPlayer& name = person.player;
  // NULL and an empty text count as the same, so a missing middle name doesn't make a person look
  // changed.
  const auto same = [](SqlName column, const std::string& part) {
    return Sql("COALESCE(%s, '') = ?", column, part);
  };
  // User, facility and all five parts of the name have to match. An empty facility is compared as
  // 0, just like a NULL in the table.
  return Value<int>(db,
                    {"SELECT 1 FROM STUDYPLAYERLIST WHERE INTERNALSTUDYID = ? AND PLAYERTYPE = ?"
                     " AND COALESCE(INTERNALFACILITYID, 0) = ? AND COALESCE(USERID, -1) = ?"
                     " AND %s AND %s AND %s AND %s AND %s",
                     study, role, person.facility.value_or(0), KnownUser(db, name, person.user_id),
                     same("LASTNAME", name.LastName), same("FIRSTNAME", name.FirstName),
                     same("MIDDLENAME", name.MiddleName), same("NAMEPREFIX", name.NamePrefix),
                     same("NAMESUFFIX", name.NameSuffix)})
      .has_value();
}

// Searches for people name no facility. Who was there before stays without one if the user has
// removed it.
Named ResolveWithFacility(DbClient& db, TStudyPlayerType role, const Person& person, int study) {
  Named named = Resolve(db, person);
  // A facility chosen in the form stands. Only 0 leads on to the search for one.
  if (named.facility != 0) return named;
  const int user = UserMeant(db, named.player, named.user_id);
  // Compares by user where one is meant, and by name otherwise.
  const auto is_it = [&](const StudyPlayer& present) {
    return present.PlayerType == role &&
           (user > 0 ? present.Person.UserID == user
                     : IsSameName(NameOf(present.Person), named.player));
  };
  // Only somebody new to this role is given a facility. For a person who already has the role, 0
  // means that the user took it away.
  if (std::ranges::none_of(ReadStudyPlayers(db, {study}), is_it)) {
    const bool refers = role == sptReferringPhysician || role == sptConsultingPhysician;
    // Gives the facility of a user who has exactly one. With 7 alone the result is 7; with 7 and 9
    // the HAVING clause drops the row and the value is left empty, so that AssignStudyPlayer
    // decides as it does for lists.
    named.facility = Value<int>(db, {kOnlyFacilitySql, refers ? "Y" : "N", user});
  }
  return named;
}

bool HasConsultants(DbClient& db, const TRISPhysicianSummaryInfoList& people, int study) {
  const auto roles = Column<IntArray>(db, {"SELECT PLAYERTYPE FROM STUDYPLAYERLIST"
                                           " WHERE INTERNALSTUDYID = ? AND PLAYERTYPE >= ?"
                                           " ORDER BY PLAYERTYPE",
                                           study, kFirstConsultingPhysician});
  // Goes by position and needs equal numbers on both sides. If A and B are stored as types 10 and
  // 11, a form that lists B before A differs, and the consultants are written anew.
  return std::ranges::equal(people, roles, [&](const Person& person, int role) {
    return HasRole(db, Resolve(db, person), role, study);
  });
}

std::vector<Named> ResolveConsultants(DbClient& db, const TRISPhysicianSummaryInfoList& people,
                                      int study) {
  std::vector<Named> consultants;
  for (const Person& person : people) {
    Named named = ResolveWithFacility(db, sptConsultingPhysician, person, study);
    named.facility = named.facility.value_or(0);  // lists assign none
    consultants.push_back(std::move(named));
  }
  return consultants;
}

void WriteConsultants(DbClient& db, const std::vector<Named>& consultants, int study) {
  // The form may name two of a family, or one person at two facilities. Searches name none.
  std::vector<Named> added;
  for (const Named& named : consultants) {
    // Only a later entry without a facility is taken for a repetition. User 5 at facility 3 and
    // then user 5 without one leaves a single entry; user 5 at 3 and at 4 leaves both.
    const bool is_chosen_twice = std::ranges::any_of(added, [&](const Named& other) {
      return other.user_id == named.user_id &&
             (other.facility == named.facility || named.facility == 0) &&
             IsSameName(other.player, named.player);
    });
    // Asks about the stored consultants before any new one is written. With both steps in one
    // loop, a person's second facility would be skipped, because the first had just made that
    // person a consultant.
    if (is_chosen_twice || IsConsultingPhysician(db, named.player, study, named.user_id)) continue;
    added.push_back(named);
  }
  int type = kFirstConsultingPhysician;
  for (const Named& named : added) {
    // Each call returns the type from which the next one goes on, so consultants keep the order of
    // the form.
    type = AddConsultingPhysician(db, named.player, study, named.user_id, type, named.facility);
  }
}

// Is empty only if every part is blank, so a form that sends spaces names nobody.
std::string NamesIn(const Person& person) {
  return Trim(person.LastName + person.FirstName + person.MiddleName + person.Prefix +
              person.Suffix);
}

void AddNameOfUser(DbClient& db, Person& person) {
  // A name with at least one part filled in stays as it is, even if it differs from the user's.
  if (person.InternalUserID < 1 || !NamesIn(person).empty()) return;
  const TName name = Resolve(db, person).player;
  person.LastName = name.LastName;
  person.FirstName = name.FirstName;
  person.MiddleName = name.MiddleName;
  person.Prefix = name.NamePrefix;
  person.Suffix = name.NameSuffix;
}

// Performers work where the study is made, so that no facility goes with them.
bool IsPerformer(TStudyPlayerType role) {
  return role == sptPerformingPhysician || role == sptPerformingTechnologist;
}

}  // namespace

// Needs InternalStudyID to be set, and changes only the people in `study`.
void ReadPeople(DbClient& db, TPatientStudyInfo& study) {
  for (const auto& [role, member] : kRoles) {
    // Marks the role as held by nobody. Where the query finds no row for it, the ids stay at -1
    // and HasPerson can tell.
    Person& nobody = *(study.*member);
    nobody.InternalUserID = nobody.GroupID = -1;
    nobody.FacilityInfo->InternalFacilityID = -1;
  }
  study.ConsultingPhysicians.MakePresent();
  for (auto& [role, person] : PeopleOf(db, study.InternalStudyID)) {
    if (role == sptConsultingPhysician) study.ConsultingPhysicians.Add(person);
    // Consultants match no entry here, as they are not in kRoles. Should a role have two rows, the
    // later one stays.
    for (const auto& [its_role, member] : kRoles) {
      if (its_role == role) study.*member = person;
    }
  }
}

// Reads all roles into a temporary form that has nothing but the study's key, and keeps the list.
TRISPhysicianSummaryInfoList ReadConsultants(DbClient& db, int study) {
  TPatientStudyInfo people;
  people.InternalStudyID = study;
  ReadPeople(db, people);
  return people.ConsultingPhysicians;
}

// A facility alone is enough for a role, except for performers. With user -1, no name and facility
// 4, the referring physician counts as given and the performing technologist does not.
bool HasPerson(TStudyPlayerType role, const Person& person) {
  return person.InternalUserID > 0 ||
         (!IsPerformer(role) && person.FacilityInfo->InternalFacilityID > 0) ||
         !NamesIn(person).empty();
}

void AddNamesOfUsers(DbClient& db, TPatientStudyInfo& study) {
  for (const auto& [role, member] : kRoles) AddNameOfUser(db, *(study.*member));
  for (Person& person : study.ConsultingPhysicians) AddNameOfUser(db, person);
}

// Finds people who were entered as a plain name and whom the station now knows as users.
bool NamesNewUser(DbClient& db, const TPatientStudyInfo& study) {
  const auto is_new_user = [&](const Person& person) {
    // Passes a performer's role whatever the real one is, so that a facility without a name
    // doesn't count as a person.
    return person.InternalUserID < 1 && HasPerson(sptPerformingPhysician, person) &&
           KnownUser(db, Resolve(db, person).player, -1) > 0;
  };
  return std::ranges::any_of(study.ConsultingPhysicians, is_new_user) ||
         std::ranges::any_of(kRoles,
                             [&](const auto& role) { return is_new_user(*(study.*role.second)); });
}

void AssignPerson(DbClient& db, TStudyPlayerType role, const Person& person, int study) {
  if (!HasPerson(role, person)) {
    // A role left blank in the form is taken from its holder, in this study and in those that
    // share the player.
    UnassignStudyPlayer(db, role, StudiesSharingPlayer(db, role, {study}));
    return;
  }
  Named named =
      IsPerformer(role) ? Resolve(db, person) : ResolveWithFacility(db, role, person, study);
  named.player.PlayerType = role;
  // Has to come before HasRole, which compares the facility too: one sent by the form would make
  // an unchanged performer look different.
  if (IsPerformer(role)) named.facility = 0;
  // Leaves an unchanged role alone, together with the studies that share it.
  if (HasRole(db, named, static_cast<int>(role), study)) return;
  AssignStudyPlayer(db, named.player, StudiesSharingPlayer(db, role, {study}), named.user_id,
                    named.facility);
}

// Leaves the present consultants in place; WriteConsultants passes over people who are among them
// already.
void AddConsultants(DbClient& db, const TRISPhysicianSummaryInfoList& people, int study) {
  WriteConsultants(db, ResolveConsultants(db, people, study), study);
}

void ReplaceConsultants(DbClient& db, const TRISPhysicianSummaryInfoList& people, int study) {
  if (HasConsultants(db, people, study)) return;
  // Must run before the consultants are unassigned: ResolveWithFacility looks at who is present,
  // and would otherwise take everybody for new and give them facilities that the user had removed.
  const std::vector<Named> consultants = ResolveConsultants(db, people, study);
  // Keeps since when each consultant has been there, as the rows that hold it are about to go.
  std::vector<std::array<DbValue, 3>> present;
  for (OpenQuery row(db, {"SELECT PRESENTSINCE, LASTNAME, FIRSTNAME FROM STUDYPLAYERLIST"
                          " WHERE INTERNALSTUDYID = ? AND PLAYERTYPE >= ?",
                          study, kFirstConsultingPhysician});
       row.Fetch();) {
    present.push_back({row[0].AsValue(), row[1].AsValue(), row[2].AsValue()});
  }
  UnassignStudyPlayer(db, sptConsultingPhysician, {study});
  WriteConsultants(db, consultants, study);
  // Other forms that are open bring back who has come since. They may take away who stays.
  for (const auto& [since, last_name, first_name] : present) {
    // Gives those who stay their earlier time back, found by last and first name, with NULL equal
    // to NULL. Somebody who is new matches none of the kept names and has the time of this change.
    Execute(db, {"UPDATE STUDYPLAYERLIST SET PRESENTSINCE = ?"
                 " WHERE INTERNALSTUDYID = ? AND PLAYERTYPE >= ?"
                 " AND LASTNAME IS NOT DISTINCT FROM ? AND FIRSTNAME IS NOT DISTINCT FROM ?",
                 since, study, kFirstConsultingPhysician, last_name, first_name});
  }
}

}  // namespace station
