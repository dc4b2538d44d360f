#include "services/registration/roles.h"

#include <fmt/format.h>

#include <utility>
#include <vector>

#include "foundation/text.h"

#include "services/base/rows.h"

namespace station {
namespace {

// A row by column, saved under its key; one whose key is not above 0 gets a new one.
int SaveRow(DbClient& db, std::string_view table, const std::string& key, int id,
            std::vector<std::pair<std::string, DbValue>> row) {
  if (id > 0) row.emplace_back(key, id);
  BoundSql save;
  std::string columns;
  std::string places;
  for (auto& [column, value] : row) {
    columns += (columns.empty() ? "" : ", ") + column;
    places += places.empty() ? "?" : ", ?";
    save.values.push_back(std::move(value));
  }
  save.text = fmt::format("{} INTO {} ({}) VALUES ({}) RETURNING {}",
                          id > 0 ? "UPDATE OR INSERT" : "INSERT", table, columns, places, key);
  TZRADOCommand command(&db);
  command.Execute(save);
  return command[0].AsInteger();
}

}  // namespace

RoleArray FindRoles(DbClient& db, const TPrivileges& criteria) {
  std::string sql = "SELECT * FROM ROLELIST WHERE 1 = 1";
  for (const Member& right : TPrivileges::Type.members) {
    const auto value = *static_cast<const TPrivilegesValueType*>(right.In(&criteria));
    if (value == TPrivilegesValueType::pvtNone) continue;
    const char flag = value == TPrivilegesValueType::pvtYes ? 'Y' : 'N';
    sql += fmt::format(" AND COALESCE({}, 'N') = '{}'", right.name, flag);
  }
  return Rows<RoleArray>(db, sql + " ORDER BY ROLENAME");
}

RoleArray FindStudyPlayerRoles(DbClient& db, int player_type) {
  constexpr const char* kRights[] = {"ISREADINGPHYSICIAN", "ISREFERRINGPHYSICIAN",
                                     "ISPERFORMINGPHYSICIAN", "ISPERFORMINGTECHNOLOGIST",
                                     "ISTRANSCRIPTIONIST"};
  const std::size_t type = player_type & 0xFF;  // the rest of the number has no meaning
  const std::string rights =
      type < std::size(kRights) ? kRights[type]
                                : "ISREADINGPHYSICIAN, ISREFERRINGPHYSICIAN, ISPERFORMINGPHYSICIAN";
  return Rows<RoleArray>(db, fmt::format("SELECT ROLEID, ROLENAME, ISREFERRINGPHYSICIAN"
                                         " FROM ROLELIST WHERE ROLEID > 0 AND 'Y' IN ({})"
                                         " ORDER BY ROLENAME",
                                         rights));
}

TRoleDependencyArray RoleDependencies(DbClient& db, int role_id) {
  constexpr struct {
    TRoleDependencyType type;
    const char* sql;
  } kUses[] = {
      {TRoleDependencyType::rdtUser, "SELECT FIRST 1 1 FROM USERLIST WHERE ROLEID = :ID"},
      {TRoleDependencyType::rdtGroup, "SELECT FIRST 1 1 FROM GROUPLIST WHERE ROLEID = :ID"},
      {TRoleDependencyType::rdtPatientAlert,
       "SELECT FIRST 1 1 FROM PATIENTALERTROLES WHERE ROLEID = :ID"},
      {TRoleDependencyType::rdtTemplate, "SELECT FIRST 1 1 FROM TEMPLATEROLES WHERE ROLEID = :ID"},
  };
  TRoleDependencyArray found;
  found.MakePresent();
  for (const auto& [type, sql] : kUses) {
    if (Value<int>(db, sql, {{"ID", role_id}})) found.push_back(type);
  }
  return found;
}

int SaveRole(DbClient& db, const TRole& role) {
  std::vector<std::pair<std::string, DbValue>> row = {
      {"ROLENAME", Trim(role.RoleName)}, {"DEFAULTWORKLIST", Trim(role.DefaultWorklist)}};
  const TPrivileges& rights = role;
  for (const Member& right : TPrivileges::Type.members) {
    const auto value = *static_cast<const TPrivilegesValueType*>(right.In(&rights));
    row.emplace_back(right.name, value == TPrivilegesValueType::pvtYes);
  }
  return SaveRow(db, "ROLELIST", "ROLEID", role.RoleID, std::move(row));
}

int SaveGroup(DbClient& db, const TGroup& group) {
  const TVisibilitySpecifier& visible = *group.VisibilitySpecifier;
  const int id = SaveRow(db, "GROUPLIST", "GROUPID", group.GroupID,
                         {{"GROUPNAME", Trim(group.GroupName)},
                          {"ROLEID", group.DefaultRoleID},
                          {"ACCESSTYPE", visible.AccessType},
                          {"STATUSSTART", visible.StatusStart},
                          {"STATUSEND", visible.StatusEnd},
                          {"ACCESSALLPRIORSTUDIES", visible.AccessAllPriorStudies}});
  Execute(db, "DELETE FROM GROUPISSUEROFPATIENTIDS WHERE GROUPID = :ID", {{"ID", id}});
  for (const std::string& issuer : visible.IssuerOfPatientIDs) {
    // An issuer may be named twice.
    Execute(db,
            "UPDATE OR INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
            " VALUES (:ID, :ISSUER)",
            {{"ID", id}, {"ISSUER", Trim(issuer)}});
  }
  return id;
}

}  // namespace station
