#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// A user with his group, his role and the facilities that he may access: what rights and visibility
// are decided by. Absent when there is no such user; throws EExceptionMsg for one without a group
// or a role.
Ref<TDetailedUser> GetDetailedUserWithUserID(DbClient& db, int user_id);
Ref<TDetailedUser> GetDetailedUserWithUserName(DbClient& db, const std::string& user_name);
// The first one of exactly this name.
Ref<TDetailedUser> GetDetailedUserWithName(DbClient& db, const TName& name);

// All users for whom a condition on USERLIST U holds, without signatures and facilities.
UserArray GetUsers(DbClient& db, BoundSql condition);

// Absent when there is no such group.
Ref<TGroup> GetGroupWithGroupID(DbClient& db, int group_id);

// The users of exactly this name, in the order of their IDs.
IntArray GetUserIDsWithName(DbClient& db, const TName& name);

}  // namespace station
