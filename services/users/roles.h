#pragma once

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// Returns the roles with exactly the rights that the criteria name, sorted by name. Criteria
// without any right find all roles.
RoleArray FindRoles(DbClient& db, const TPrivileges& criteria);

// Returns the roles of users who take part in studies: as reading (0), referring (1) or performing
// (2) physicians, technologists (3) or transcriptionists (4). Other types stand for all physicians.
RoleArray FindStudyPlayerRoles(DbClient& db, int player_type);

// Returns what still refers to a role, each kind once.
TRoleDependencyArray RoleDependencies(DbClient& db, int role_id);

// Returns -1 if there is no such user.
int RoleOfUser(DbClient& db, int user_id);

// Change a role or a group, or add it if there is none with its ID. Return its ID.
// Rights that a role leaves open are not granted.
int SaveRole(DbClient& db, const TRole& role);
int SaveGroup(DbClient& db, const TGroup& group);

}  // namespace station
