#include "services/users/user_records.h"

#include <algorithm>
#include <initializer_list>
#include <map>
#include <ranges>
#include <span>
#include <type_traits>

#include "data/access/sql.h"
#include "foundation/crypt.h"
#include "foundation/dates.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "host/exceptions.h"
#include "services/base/refused_value.h"
#include "services/base/rows.h"
#include "services/users/passwords.h"

namespace station {
namespace {

// What a digest has.
constexpr std::size_t kStoredPasswordLength = 128;

constexpr std::size_t kCityLength = 24;

template <class User>
struct TextColumn {
  SqlName column;
  std::string User::*member;
};

// Studies find their people by name, so whoever could choose his own would see those of others.
constexpr TextColumn<TUserInfo> kAccountTexts[] = {
    {"USERNAME", &TUserInfo::Username},           {"STATUS", &TUserInfo::Status},
    {"DIRECTADDRESS", &TUserInfo::DirectAddress}, {"LASTNAME", &TUserInfo::LastName},
    {"FIRSTNAME", &TUserInfo::FirstName},         {"MIDDLENAME", &TUserInfo::MiddleName},
    {"NAMEPREFIX", &TUserInfo::Prefix},           {"NAMESUFFIX", &TUserInfo::Suffix},
};

constexpr TextColumn<TUserInfo> kTexts[] = {
    {"ID", &TUserInfo::NPI},
    {"EMAIL", &TUserInfo::Email},
    {"DEA", &TUserInfo::DEA},
    {"LICENSENUMBER", &TUserInfo::LicenseNumber},
    {"LICENSESTATE", &TUserInfo::LicenseState},
    {"LICENSECOUNTRY", &TUserInfo::LicenseCountry},
    {"FAXNUMBER", &TUserInfo::PersonalFaxNumber},
    {"PAGER", &TUserInfo::PagerNumber},
    {"CELLPHONE", &TUserInfo::CellPhoneNumber},
    {"BUSINESSPHONE", &TUserInfo::BusinessPhoneNumber},
    {"ADDRESS", &TUserInfo::Address},
    {"STATE", &TUserInfo::State},
    {"ZIPCODE", &TUserInfo::ZipCode},
    {"COUNTRY", &TUserInfo::Country},
    {"SEX", &TUserInfo::Sex},
    {"AUTOFAXLIST", &TUserInfo::AutoFaxList},
    {"AUTOEMAILLIST", &TUserInfo::AutoEmailList},
    {"AUTODIRECTLIST", &TUserInfo::AutoDirectList},
    {"TITLE", &TUserInfo::Title},
    {"DEPT", &TUserInfo::Department},
    {"NOTES", &TUserInfo::Notes},
};

constexpr TextColumn<TUser> kTextsOfTUser[] = {
    {"USERNAME", &TUser::UserName},
    {"LASTNAME", &TUser::LastName},
    {"FIRSTNAME", &TUser::FirstName},
    {"MIDDLENAME", &TUser::MiddleName},
    {"NAMEPREFIX", &TUser::NamePrefix},
    {"NAMESUFFIX", &TUser::NameSuffix},
    {"EMAIL", &TUser::Email},
    {"ID", &TUser::ID},
    {"STATUS", &TUser::Status},
    {"TITLE", &TUser::Title},
    {"DEPT", &TUser::Department},
    {"MARITALSTATUS", &TUser::MaritalStatus},
    {"SEX", &TUser::Sex},
    {"ADDRESS", &TUser::Address},
    {"STATE", &TUser::State},
    {"ZIPCODE", &TUser::ZipPostalCode},
    {"COUNTRY", &TUser::Country},
    {"CELLPHONE", &TUser::CellPhone},
    {"BUSINESSPHONE", &TUser::BusinessPhone},
    {"PAGER", &TUser::Pager},
    {"FAXNUMBER", &TUser::Fax},
    {"NOTES", &TUser::Notes},
};

constexpr struct {
  SqlName column;
  bool TUserInfo::*member;
} kFlags[] = {
    {"FILM", &TUserInfo::Film},
    {"BURNCD", &TUserInfo::CD},
    {"COURIER", &TUserInfo::Courier},
};

constexpr const char* kUserSql = R"(
  SELECT U.*, F.FACILITYNAME, G.GROUPNAME AS NAMEOFGROUP, R.ROLENAME
    FROM USERLIST U
    JOIN GROUPLIST G ON G.GROUPID = U.GROUPID
    JOIN ROLELIST R ON R.ROLEID = U.ROLEID
    LEFT JOIN FACILITIES F ON F.INTERNALFACILITYID = U.INTERNALFACILITYID
   WHERE U.USERID = :USERID)";

constexpr const char* kSpecialtySql = R"(
  SELECT P.*, P.INUSE AS PHYSICIANSPECIALTYTYPEACTIVE
    FROM USERLIST U
    JOIN PHYSICIANSPECIALTYTYPE P ON P.PHYSICIANSPECIALTYTYPEID = U.PHYSICIANSPECIALTYTYPEID
   WHERE U.USERID = :USERID)";

constexpr const char* kFacilitiesSql = R"(
  SELECT F.INTERNALFACILITYID, F.FACILITYNAME, M.USERID, F.IMAGING AS ISIMAGING,
         F.REFERRING AS ISREFERRING, F.CONTACTNAME AS PRIMARYFACILITYCONTACT, F.EMAIL, F.ADDRESS,
         F.CITY, F.STATE, F.ZIPCODE AS ZIP, F.COUNTRY, F.CONTACTPHONE AS BUSINESSPHONENUMBER,
         F.FAXNUMBER
    FROM USERTOFACILITYMAP M
    JOIN FACILITIES F ON F.INTERNALFACILITYID = M.INTERNALFACILITYID
   WHERE M.INTERNALUSERID = :USERID
   ORDER BY F.FACILITYNAME)";

DbValue Reference(int id) {
  return id > 0 ? DbValue(id) : DbValue();
}

DbValue Date(TDateTime date) {
  return date > kNoDate ? DbValue(date) : DbValue();
}

void AddAccountColumns(SqlColumnValues& row, const TUserInfo& user) {
  for (const auto& [column, member] : kAccountTexts) row.AddColumnValue(column, user.*member);
  row.AddColumnValue("ADUSER", user.ADUser);
  row.AddColumnValue("GROUPID", user.InternalGroupID);
  row.AddColumnValue("ROLEID", user.InternalRoleID);
}

// What doesn't belong to the account, but for the signature.
void AddColumns(SqlColumnValues& row, const TUserInfo& user, const UserEditor& editor) {
  for (const auto& [column, member] : kTexts) row.AddColumnValue(column, user.*member);
  for (const auto& [column, member] : kFlags) row.AddColumnValue(column, user.*member);
  row.AddColumnValue("CITY", TrimAndKeepRight(user.City, kCityLength));
  row.AddColumnValue("BIRTHDATE", Date(user.BirthDate));
  row.AddColumnValue("INTERNALFACILITYID", Reference(user.InternalFacilityID));
  row.AddColumnValue("PHYSICIANSPECIALTYTYPEID",
                     Reference(user.PhysicianSpecialtyInfo->PhysicianSpecialtyTypeID));
  row.AddColumnValue("LASTUPDATEUSER", editor.name);
}

// False for none, and for a stored password that comes back, also when another one has taken its
// place meanwhile.
bool IsTyped(const std::string& password) {
  if (password.size() != kStoredPasswordLength) return !password.empty();
  return password != HiddenPassword() &&
         password.find_first_not_of("0123456789ABCDEF") != password.npos;
}

void AddNewPassword(SqlColumnValues& row, const std::string& typed, TDateTime changed = Now()) {
  // Without a password, as users of the directory come, nobody may log in by an empty one.
  const SaltedPassword password(typed.empty() ? TZRCrypt::FIPSCompliantGenRandom(16) : typed);
  row.AddColumnValue("USERPASSWORD", password.form);
  row.AddColumnValue("ACCOUNTNOTE", password.salt);
  row.AddColumnValue("PASSWORDTIMESTAMP", changed);
}

// Runs what writes the texts of a user, and has a refusal name the one that is too long.
template <class User, class Work>
auto NamingText(
    DbClient& db, const User& user,
    std::initializer_list<std::span<const std::type_identity_t<TextColumn<User>>>> texts,
    Work&& work) {
  try {
    return work();
  } catch (const FirebirdError& refusal) {
    for (const auto& [column, text] : std::views::join(texts)) {
      const auto member = std::ranges::find(User::Type.members, &(user.*text),
                                            [&](const Member& each) { return each.In(&user); });
      ExplainRefusal(db, refusal, {"USERLIST", column.Text(), Trim(user.*text), member->name});
    }
    throw;
  }
}

int InsertRow(DbClient& db, const TZRSQLInsertIntoTable& row) {
  Sql sql = row.GetSQL();
  sql += {" RETURNING USERID"};
  TZRADOCommand insert(&db);
  insert.Execute(sql);
  return insert[0].AsInteger();
}

// Apart from the other columns, whose texts lose the blanks around them.
void SaveSignature(DbClient& db, int user_id, const Binary& signature) {
  Execute(db, "UPDATE USERLIST SET SIGNATURE = :SIGNATURE WHERE USERID = :USERID",
          {{"SIGNATURE", signature.empty() ? DbValue() : DbValue(signature)}, {"USERID", user_id}});
}

void ExpirePassword(DbClient& db, int user_id) {
  Call(db, "SET_PASSWORDEXPIRE", {{"USERID", user_id}});
}

}  // namespace

std::string HiddenPassword() {
  return std::string(kStoredPasswordLength, '*');
}

TUserInfo ReadUserInfo(DbClient& db, int user_id) {
  TUserInfo user;
  user.InternalUserID = -1;
  user.BirthDate = kNoDate;
  OpenQuery row(db, kUserSql, {{"USERID", user_id}});
  if (!row.Fetch()) return user;

  for (const auto& [column, member] : kAccountTexts) user.*member = row[column.Text()].AsString();
  for (const auto& [column, member] : kTexts) user.*member = row[column.Text()].AsString();
  for (const auto& [column, member] : kFlags) user.*member = row[column.Text()].AsBoolean();
  user.ADUser = row["ADUSER"].AsBoolean();
  user.InternalUserID = user_id;
  user.UserPassword = row["USERPASSWORD"].AsString();
  user.City = row["CITY"].AsString();
  if (!row["BIRTHDATE"].IsNull()) user.BirthDate = row["BIRTHDATE"].AsDateTime();
  user.InternalGroupID = row["GROUPID"].AsInteger();
  user.GroupName = row["NAMEOFGROUP"].AsString();
  user.InternalRoleID = row["ROLEID"].AsInteger();
  user.RoleName = row["ROLENAME"].AsString();
  const DbField facility = row["INTERNALFACILITYID"];
  user.InternalFacilityID = facility.IsNull() ? -1 : facility.AsInteger();
  user.FacilityName = row["FACILITYNAME"].AsString();
  user.Signature = ToBinary(row["SIGNATURE"].AsString());
  user.Signature.MakePresent();
  user.PhysicianSpecialtyInfo =
      Row<TRISPhysicianSpecialtyTypeInfo>(db, kSpecialtySql, {{"USERID", user_id}});
  user.UserFacilityList = ReadUserFacilities(db, user_id);
  return user;
}

TUserFacilityArray ReadUserFacilities(DbClient& db, int user_id) {
  return Rows<TUserFacilityArray>(db, kFacilitiesSql, {{"USERID", user_id}});
}

bool IsAdminRole(DbClient& db, int role_id) {
  return Value<int>(db,
                    "SELECT 1 FROM ROLELIST"
                    " WHERE ROLEID = :ROLEID AND 'Y' IN (ISADMIN, ISSYSWIDEADMIN)",
                    {{"ROLEID", role_id}})
      .has_value();
}

int InsertUserInfo(DbClient& db, const TUserInfo& user, const UserEditor& editor) {
  TZRSQLInsertIntoTable row("USERLIST");
  AddAccountColumns(row, user);
  AddColumns(row, user, editor);
  AddNewPassword(row, user.UserPassword);
  const int user_id =
      NamingText(db, user, {kAccountTexts, kTexts}, [&] { return InsertRow(db, row); });
  SaveSignature(db, user_id, user.Signature);
  ExpirePassword(db, user_id);
  return user_id;
}

bool UpdateUserInfo(DbClient& db, const TUserInfo& user, const UserEditor& editor) {
  const int user_id = user.InternalUserID;
  OpenQuery stored(
      db, "SELECT USERPASSWORD, ACCOUNTNOTE, ROLEID FROM USERLIST WHERE USERID = :USERID WITH LOCK",
      {{"USERID", user_id}});
  if (!stored.Fetch()) throw EZRRemoteException("The user has been deleted.");
  const std::string password = stored["USERPASSWORD"].AsString();
  const bool has_salt = !stored["ACCOUNTNOTE"].AsString().empty();
  const int role_id = stored["ROLEID"].AsInteger();
  stored.Close();

  TZRSQLUpdateTable row("USERLIST");
  AddColumns(row, user, editor);
  const bool with_account =
      editor.is_administrator ||
      (editor.edits_users && !IsAdminRole(db, role_id) && !IsAdminRole(db, user.InternalRoleID));
  if (with_account) {
    AddAccountColumns(row, user);
  } else if (user.InternalRoleID != role_id) {
    LogMsgFmt(
        "TUserInfoService.UpdateUser - Possible Privilege Escalation attempt prevented. Password "
        "and role for User were not modified.");
  }
  const bool is_new_password = (with_account || user_id == editor.user_id) &&
                               user.UserPassword != password && IsTyped(user.UserPassword);
  if (is_new_password) AddNewPassword(row, user.UserPassword);
  row.AddUpdateWhereAnd({"USERID = ?", user_id});
  NamingText(db, user, {kAccountTexts, kTexts}, [&] { TZRADOCommand(&db).Execute(row); });
  SaveSignature(db, user_id, user.Signature);
  if (is_new_password) EndOtherSessions(db, user_id, editor.session);
  if (is_new_password && has_salt) ExpirePassword(db, user_id);
  return with_account;
}

void DeleteUserRow(DbClient& db, int user_id, const UserEditor& editor) {
  const auto role =
      Value<int>(db, "SELECT ROLEID FROM USERLIST WHERE USERID = :USERID", {{"USERID", user_id}});
  if (!editor.is_administrator && role && IsAdminRole(db, *role)) {
    throw EZRRemoteException("Only administrators delete administrators.");
  }
  Execute(db, "DELETE FROM USERLIST WHERE USERID = :USERID", {{"USERID", user_id}});
}

int SaveUser(DbClient& db, const TUser& user, const UserEditor& editor) {
  const auto add_columns = [&](SqlColumnValues& row) {
    for (const auto& [column, member] : kTextsOfTUser) row.AddColumnValue(column, user.*member);
    row.AddColumnValue("CITY", TrimAndKeepRight(user.City, kCityLength));
    row.AddColumnValue("BIRTHDATE", Date(user.BirthDate));
    row.AddColumnValue("ADUSER", user.ADUser);
    row.AddColumnValue("GROUPID", user.GroupID);
    row.AddColumnValue("ROLEID", user.RoleID);
    row.AddColumnValue("INTERNALFACILITYID", Reference(user.InternalFacilityID));
    row.AddColumnValue("LASTUPDATEUSER", editor.name);
    // Nobody gets to read this one with the record, so that most send it back empty.
    if (!user.DefaultWorkList.empty()) row.AddColumnValue("DEFAULTWORKLIST", user.DefaultWorkList);
  };
  OpenQuery stored(db, "SELECT USERPASSWORD FROM USERLIST WHERE USERID = :USERID WITH LOCK",
                   {{"USERID", user.UserID}});
  if (user.UserID < 1 || !stored.Fetch()) {
    TZRSQLInsertIntoTable row("USERLIST");
    add_columns(row);
    AddNewPassword(row, user.UserPassword,
                   user.PasswordTimeStamp > 0 ? user.PasswordTimeStamp : Now());
    if (user.UserID > 0) row.AddColumnValue("USERID", user.UserID);
    return NamingText(db, user, {kTextsOfTUser}, [&] { return InsertRow(db, row); });
  }
  TZRSQLUpdateTable row("USERLIST");
  add_columns(row);
  if (user.UserPassword != stored[0].AsString() && IsTyped(user.UserPassword)) {
    AddNewPassword(row, user.UserPassword);
    EndOtherSessions(db, user.UserID, editor.session);
  }
  row.AddUpdateWhereAnd({"USERID = ?", user.UserID});
  NamingText(db, user, {kTextsOfTUser}, [&] { TZRADOCommand(&db).Execute(row); });
  return user.UserID;
}

void ReplaceUserFacilities(DbClient& db, int user_id, const TUserFacilityArray& facilities,
                           int& current, FacilityNames names) {
  std::map<int, std::string> known;
  for (const TUserFacilityInfo& facility : ReadUserFacilities(db, user_id)) {
    known[facility.InternalFacilityID] = facility.UserID;
  }
  Execute(db, "DELETE FROM USERTOFACILITYMAP WHERE INTERNALUSERID = :USERID",
          {{"USERID", user_id}});
  for (const TUserFacilityInfo& facility : facilities) {
    current = facility.InternalFacilityID;
    TZRSQLInsertIntoTable row("USERTOFACILITYMAP");
    row.AddColumnValue("INTERNALFACILITYID", current);
    row.AddColumnValue("INTERNALUSERID", user_id);
    row.AddColumnValue("USERID", names == FacilityNames::Kept ? known[current] : facility.UserID);
    TZRADOCommand(&db).Execute(row);
  }
}

}  // namespace station
