#pragma once

#include <optional>
#include <string>

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// A worklist belongs to a user, or to a role and so to all users of the role. Users see a "*"
// before the name of their role's worklists.
inline constexpr const char* kRolePrefix = "*";

// The tables for one kind of owner.
struct WorklistOwnerType {
  SqlName owners;
  SqlName id;
  SqlName name;
  SqlName worklists;
};
inline constexpr WorklistOwnerType kUserWorklists{"USERLIST", "USERID", "USERNAME", "USERWORKLIST"};
inline constexpr WorklistOwnerType kRoleWorklists{"ROLELIST", "ROLEID", "ROLENAME", "ROLEWORKLIST"};

// A worklist as it is opened.
struct SavedWorklist {
  std::string Name;
  TStudyQueryInfo Search;
  bool ShowWorklist = false;
  bool ShowScheduler = false;
  TZRSchedulerLayout SchedulerLayout;
};

// Returns a worklist of the user or the role. If the role's is gone, returns the user's own one of
// that name.
std::optional<SavedWorklist> FindWorklist(DbClient& db, const TDetailedUser& user,
                                          const std::string& name, int client_utc_offset);

// Returns the worklist to open by default: the user's choice or else the role's. A role without
// worklists gets one.
SavedWorklist DefaultWorklist(DbClient& db, const TDetailedUser& user, int client_utc_offset);

// The names of all worklists that the user can open.
StringArray WorklistNames(DbClient& db, const TDetailedUser& user);

// The name of the worklist that the owner has chosen as default, without "*", or an empty text. The
// worklist may be gone.
std::string DefaultWorklistName(DbClient& db, const WorklistOwnerType& type, int owner);
void SetDefaultWorklist(DbClient& db, const WorklistOwnerType& type, int owner,
                        const std::string& name);

}  // namespace station
