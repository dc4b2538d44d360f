#pragma once

#include <optional>
#include <string>

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// Worklists belong to a user, or to a role and thereby to all of its users. These know one of their
// role by its name behind a "*".
inline constexpr const char* kRolePrefix = "*";

// Where those of one kind of owner are.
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

// One of the user's or of his role's; his own of the same name when the role's is gone.
std::optional<SavedWorklist> FindWorklist(DbClient& db, const TDetailedUser& user,
                                          const std::string& name, int client_utc_offset);

// The one that opens when none is asked for: the user's own choice, else his role's. A role without
// worklists gets one.
SavedWorklist DefaultWorklist(DbClient& db, const TDetailedUser& user, int client_utc_offset);

// The names of all that the user finds.
StringArray WorklistNames(DbClient& db, const TDetailedUser& user);

// An owner's choice of the one to open, which may be gone; empty when he has none. That of a role
// has no "*".
std::string DefaultWorklistName(DbClient& db, const WorklistOwnerType& type, int owner);
void SetDefaultWorklist(DbClient& db, const WorklistOwnerType& type, int owner,
                        const std::string& name);

}  // namespace station
