#include "services/registration/roles.h"

#include <fmt/format.h>

#include "services/base/rows.h"

namespace station {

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

}  // namespace station
