#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// A user with group, role and accessible facilities, which decide about rights and visibility.
// Absent if there is no such user. Throws EExceptionMsg for a user without a group or a role.
// One who has got another name is still found by the former one, with which front ends go on.
Ref<TDetailedUser> GetDetailedUserWithUserID(DbClient& db, int user_id);
Ref<TDetailedUser> GetDetailedUserWithUserName(DbClient& db, const std::string& user_name);
// The first user with exactly this name.
Ref<TDetailedUser> GetDetailedUserWithName(DbClient& db, const TName& name);

// The name that the user called so has today; the same where there is none.
std::string PresentUserName(DbClient& db, const std::string& user_name);

// The user whom that one was merged with, or the same one. Front ends go on with former lists.
int PresentUserID(DbClient& db, int user_id);

// The names that a user has or had, but for those that somebody else has had, too.
StringArray OwnNames(DbClient& db, int user_id);
// This name, and what else is known to be this user's.
StringArray NamesOfUser(DbClient& db, const std::string& user_name);

// All users that match a condition on USERLIST U, without signatures and facilities.
UserArray GetUsers(DbClient& db, BoundSql condition);

// Absent if there is no such group.
Ref<TGroup> GetGroupWithGroupID(DbClient& db, int group_id);

// The users with exactly this name, by ID.
IntArray GetUserIDsWithName(DbClient& db, const TName& name);
// Those who had it before.
IntArray GetFormerBearers(DbClient& db, const TName& name);

}  // namespace station
