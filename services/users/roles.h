#pragma once

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// The roles with exactly the rights that the criteria name, in the order of their names; all roles
// when they name none.
RoleArray FindRoles(DbClient& db, const TPrivileges& criteria);

// The roles of those who take part in studies: as reading (0), referring (1) or performing (2)
// physicians, technologists (3) or transcriptionists (4); for other types those of all physicians.
RoleArray FindStudyPlayerRoles(DbClient& db, int player_type);

// What still refers to a role, each kind once.
TRoleDependencyArray RoleDependencies(DbClient& db, int role_id);

// -1 for a user who isn't there.
int RoleOfUser(DbClient& db, int user_id);

// These change a role or a group, or add it when there is none with its ID, and return its ID.
// Rights that a role leaves open are not granted.
int SaveRole(DbClient& db, const TRole& role);
int SaveGroup(DbClient& db, const TGroup& group);

}  // namespace station
