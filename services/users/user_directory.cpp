#include "services/users/user_directory.h"

#include "data/dicomtypes/person_name.h"
#include "services/base/person.h"
#include "services/base/rows.h"
#include "services/base/text_search.h"

namespace station {
namespace {

// Callers are told these of each user beside the names and the status. The rest stays empty.
constexpr SqlName kFoundByName =
    ", U.DIRECTADDRESS, G.GROUPNAME AS \"GROUP\", R.ROLENAME AS \"ROLE\"";
constexpr SqlName kFoundByAddress = "";
constexpr SqlName kListed =
    ", U.DIRECTADDRESS, R.ROLENAME AS \"ROLE\", R.CANSEEWORKLIST, R.CANACCESSTESSARONDEL";

TUserSummaryList Summaries(DbClient& db, SqlName details, const Sql& condition, const Sql& order) {
  TSQLSelect select({R"(
      SELECT U.USERID AS INTERNALUSERID, U.USERNAME, U.STATUS, U.LASTNAME, U.FIRSTNAME,
             U.MIDDLENAME, U.NAMEPREFIX, U.NAMESUFFIX%s
        FROM USERLIST U
        LEFT JOIN GROUPLIST G ON G.GROUPID = U.GROUPID
        LEFT JOIN ROLELIST R ON R.ROLEID = U.ROLEID)",
                     details});
  select.AddCriteria(condition);
  select.AddOrder(order);

  TUserSummaryList users;
  users.MakePresent();
  RowReader reader(TUserSummary::Type);
  for (OpenQuery row(db, select); row.Fetch();) {
    TUserSummary& user = users.Add();
    reader.Read(row, user);
    user.FullName = NameIn(row, kUserName).FullName();
  }
  return users;
}

Sql HasName(const TZRDicomName& name) {
  if (name.GivenName.empty()) {
    return {"U.LASTNAME STARTS WITH ? OR U.FIRSTNAME STARTS WITH ?", name.FamilyName,
            name.FamilyName};
  }
  if (name.MiddleName.empty()) {
    return {"U.LASTNAME STARTS WITH ? AND %s STARTS WITH ?", name.FamilyName,
            NamesBehindComma("U", "FIRSTNAME"), name.GivenName};
  }
  return {"U.LASTNAME STARTS WITH ? AND U.FIRSTNAME = ? AND U.MIDDLENAME STARTS WITH ?",
          name.FamilyName, name.GivenName, name.MiddleName};
}

}  // namespace

TUserSummaryList FindUsers(DbClient& db, const std::string& text) {
  const TZRDicomName name = TZRDicomName::FromFullName(text);
  TSQLSubCriteria found;
  if (!name.FamilyName.empty()) {
    found.AddOptionalCriteria(HasName(name));
    found.AddOptionalCriteria({"U.USERNAME STARTS WITH ?", text});
  }
  TSQLSubCriteria condition;
  condition.AddCriteria(found.SQLSubCriteria());
  condition.AddCriteria({"U.USERID >= 0"});
  return Summaries(
      db, kFoundByName, condition.SQLSubCriteria(),
      {"U.LASTNAME COLLATE UNICODE_CI_AI, U.FIRSTNAME COLLATE UNICODE_CI_AI, U.MIDDLENAME"});
}

TUserSummaryList FindUsersByDirectAddress(DbClient& db, const std::string& address) {
  return Summaries(db, kFoundByAddress, {"UPPER(U.DIRECTADDRESS) = UPPER(?)", address},
                   {"U.USERNAME COLLATE UNICODE_CI_AI"});
}

Sql VisibleUsers(DbClient& db, int user_id) {
  const bool sees_all =
      Value<int>(db, R"(
      SELECT 1 FROM USERLIST U JOIN ROLELIST R ON R.ROLEID = U.ROLEID
       WHERE U.USERID = :USERID AND R.ISSYSWIDEADMIN = 'Y')",
                 {{"USERID", user_id}}) ||
      !Value<int>(db, "SELECT FIRST 1 1 FROM GET_USERFACILITIES(:USERID)", {{"USERID", user_id}});
  TSQLSubCriteria condition;
  condition.AddCriteria({"U.USERID > 0"});
  if (!sees_all) {
    condition.AddCriteria({R"(NOT EXISTS(
        SELECT 1 FROM ROLELIST A WHERE A.ROLEID = U.ROLEID AND A.ISSYSWIDEADMIN = 'Y'))"});
    condition.AddCriteria({R"(U.USERID IN (
        SELECT THEIRS.INTERNALUSERID
          FROM USERTOFACILITYMAP THEIRS
          JOIN USERTOFACILITYMAP OWN ON OWN.INTERNALFACILITYID = THEIRS.INTERNALFACILITYID
         WHERE OWN.INTERNALUSERID = ?))",
                           user_id});
  }
  return condition.SQLSubCriteria();
}

TUserSummaryList FindUsers(DbClient& db, const Sql& condition) {
  return Summaries(db, kListed, condition, {"U.USERNAME COLLATE UNICODE_CI_AI"});
}

}  // namespace station
