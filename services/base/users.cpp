#include "services/base/users.h"

#include "foundation/text.h"
#include "host/exceptions.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr const char* kUserColumns = R"(
  SELECT U.USERID, U.USERNAME, U.USERPASSWORD, U.LASTNAME, U.FIRSTNAME, U.MIDDLENAME, U.NAMEPREFIX,
         U.NAMESUFFIX, U.EMAIL, U.ID,
         COALESCE(U.PASSWORDTIMESTAMP, TIMESTAMP '1899-12-30') AS PASSWORDTIMESTAMP, U.GROUPID,
         U.ROLEID, U.ADUSER, U.MARKFORDELETION, U.STATUS, U.TITLE, U.DEPT AS DEPARTMENT,
         U.INTERNALFACILITYID, F.FACILITYNAME, U.MARITALSTATUS, U.SEX, U.BIRTHDATE, U.ADDRESS,
         U.CITY, U.STATE, U.ZIPCODE AS ZIPPOSTALCODE, U.CELLPHONE, U.BUSINESSPHONE, U.COUNTRY,
         U.PAGER, U.FAXNUMBER AS FAX, U.NOTES,
         P.PHYSICIANSPECIALTYTYPENAME AS PHYSICIANSPECIALTYNAME, U.DEA)";

constexpr const char* kUserTables = R"(
    FROM USERLIST U
    LEFT JOIN FACILITIES F ON F.INTERNALFACILITYID = U.INTERNALFACILITYID
    LEFT JOIN PHYSICIANSPECIALTYTYPE P ON P.PHYSICIANSPECIALTYTYPEID = U.PHYSICIANSPECIALTYTYPEID
   WHERE )";

constexpr const char* kFacilitiesSql = R"(
  SELECT F.INTERNALFACILITYID, F.FACILITYNAME, F.IMAGING AS ISIMAGING, F.REFERRING AS ISREFERRING
    FROM GET_USERFACILITIES(:USERID) A
    JOIN FACILITIES F ON F.INTERNALFACILITYID = A.INTERNALFACILITYID)";

constexpr const char* kIssuersSql = R"(
  SELECT ISSUEROFPATIENTID FROM GROUPISSUEROFPATIENTIDS
   WHERE GROUPID = :GROUPID ORDER BY ISSUEROFPATIENTID)";

Ref<TDetailedUser> ReadUser(DbClient& db, const char* condition, DbParams params) {
  Ref<TDetailedUser> user = Row<TDetailedUser>(
      db, std::string(kUserColumns) + ", U.DIRECTADDRESS, U.SIGNATURE" + kUserTables + condition,
      params);
  if (!user) return user;
  user->Group = GetGroupWithGroupID(db, user->GroupID);
  user->Role = Row<TRole>(db, "SELECT * FROM ROLELIST WHERE ROLEID = :ID", {{"ID", user->RoleID}});
  if (!user->Group || !user->Role) {
    throw EExceptionMsg("User " + std::to_string(user->UserID) + " has no group or no role.");
  }
  user->UserFacilityList = Rows<TUserFacilityArray>(db, kFacilitiesSql, {{"USERID", user->UserID}});
  if (user->Role->IsSyswideAdmin != TPrivilegesValueType::pvtYes) {
    for (const TUserFacilityInfo& facility : user->UserFacilityList) {
      user->Group->VisibilitySpecifier->InstitutionNames.push_back(facility.FacilityName);
    }
  }
  return user;
}

}  // namespace

Ref<TGroup> GetGroupWithGroupID(DbClient& db, int group_id) {
  Ref<TGroup> group;
  OpenQuery query(db, "SELECT G.*, G.ROLEID AS DEFAULTROLEID FROM GROUPLIST G WHERE GROUPID = :ID",
                  {{"ID", group_id}});
  if (!query.Fetch()) return group;
  RowReader(TGroup::Type).Read(query, *group);
  RowReader(TVisibilitySpecifier::Type).Read(query, *group->VisibilitySpecifier);
  group->VisibilitySpecifier->IssuerOfPatientIDs =
      Column<StringArray>(db, kIssuersSql, {{"GROUPID", group_id}});
  return group;
}

Ref<TDetailedUser> GetDetailedUserWithUserID(DbClient& db, int user_id) {
  if (user_id < 1) return {};  // the station itself
  return ReadUser(db, "U.USERID = :ID", {{"ID", user_id}});
}

Ref<TDetailedUser> GetDetailedUserWithUserName(DbClient& db, const std::string& user_name) {
  return ReadUser(db, "U.USERID = USER_CALLED(:NAME)", {{"NAME", Trim(user_name)}});
}

std::string PresentUserName(DbClient& db, const std::string& user_name) {
  return Value<std::string>(
             db, {"SELECT USERNAME FROM USERLIST WHERE USERID = USER_CALLED(?)", Trim(user_name)})
      .value_or(user_name);
}

int PresentUserID(DbClient& db, int user_id) {
  return Value<int>(db,
                    {"SELECT FIRST 1 USERID FROM USERNAMEHISTORY WHERE MERGEDUSERID = ?", user_id})
      .value_or(user_id);
}

StringArray OwnNames(DbClient& db, int user_id) {
  return Column<StringArray>(
      db, {"SELECT H.USERNAME FROM USERNAMEHISTORY H WHERE H.USERID = ? AND NOT EXISTS("
           "SELECT 1 FROM USERNAMEHISTORY X"
           " WHERE X.USERNAME = H.USERNAME AND X.USERID <> H.USERID)",
           user_id});
}

StringArray NamesOfUser(DbClient& db, const std::string& user_name) {
  const auto user = Value<int>(db, {"SELECT USERID FROM USERLIST WHERE USERNAME = ?", user_name});
  StringArray names = user ? OwnNames(db, *user) : StringArray();
  names.push_back(user_name);
  return names;
}

UserArray GetUsers(DbClient& db, BoundSql condition) {
  condition.text =
      kUserColumns + (kUserTables + condition.text) + " ORDER BY U.USERNAME COLLATE UNICODE_CI_AI";
  return Rows<UserArray>(db, condition);
}

IntArray GetUserIDsWithName(DbClient& db, const TName& name) {
  return Column<IntArray>(db, R"(
      SELECT USERID
        FROM GET_IDS_FOR_USERINFO(:LASTNAME, :FIRSTNAME, :MIDDLENAME, :NAMEPREFIX, :NAMESUFFIX))",
                          {{"LASTNAME", Trim(name.LastName)},
                           {"FIRSTNAME", Trim(name.FirstName)},
                           {"MIDDLENAME", Trim(name.MiddleName)},
                           {"NAMEPREFIX", Trim(name.NamePrefix)},
                           {"NAMESUFFIX", Trim(name.NameSuffix)}});
}

IntArray GetFormerBearers(DbClient& db, const TName& name) {
  return Column<IntArray>(db, {"SELECT DISTINCT USERID FROM FORMERPERSONNAMES"
                               " WHERE COALESCE(LASTNAME, '') = ? AND COALESCE(FIRSTNAME, '') = ?"
                               " AND COALESCE(MIDDLENAME, '') = ? AND COALESCE(NAMEPREFIX, '') = ?"
                               " AND COALESCE(NAMESUFFIX, '') = ?",
                               Trim(name.LastName), Trim(name.FirstName), Trim(name.MiddleName),
                               Trim(name.NamePrefix), Trim(name.NameSuffix)});
}

Ref<TDetailedUser> GetDetailedUserWithName(DbClient& db, const TName& name) {
  const IntArray ids = GetUserIDsWithName(db, name);
  return ids.empty() ? nullptr : GetDetailedUserWithUserID(db, ids.front());
}

}  // namespace station
