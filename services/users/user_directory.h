#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "data/access/sql.h"

namespace station {

// Finds users for lists.

// Finds users by the beginnings of their names ("Smith", "Smith^John" or "Smith,John") or of their
// login names. An empty text finds all.
TUserSummaryList FindUsers(DbClient& db, const std::string& text);

TUserSummaryList FindUsersByDirectAddress(DbClient& db, const std::string& address);

// A condition on USERLIST U for the users whom a user may see. Users of a facility see only those
// who share one with them, unless they are system-wide administrators. All others see everybody.
Sql VisibleUsers(DbClient& db, int user_id);
TUserSummaryList FindUsers(DbClient& db, const Sql& condition);

}  // namespace station
