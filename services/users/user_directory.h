#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "data/access/sql.h"

namespace station {

// Users as lists show them.

// By the beginnings of their names, as "Smith", "Smith^John" or "Smith,John", or of their login
// names. An empty text finds all.
TUserSummaryList FindUsers(DbClient& db, const std::string& text);

TUserSummaryList FindUsersByDirectAddress(DbClient& db, const std::string& address);

// Those whom a user may see, as a condition on USERLIST U: all, unless he belongs to facilities and
// is no system-wide administrator. Then it is those who share one with him.
Sql VisibleUsers(DbClient& db, int user_id);
TUserSummaryList FindUsers(DbClient& db, const Sql& condition);

}  // namespace station
