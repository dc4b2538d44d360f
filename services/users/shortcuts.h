#pragma once

#include "contract/tessarondel.h"
#include "contract/user_info_service.h"
#include "database/connection/db_statement.h"

namespace station {

// The keys by which users call the front end's actions.

// The user ID of the shortcuts that hold for all users without their own.
inline constexpr int kDefaultShortcuts = -1;

// Returns the user's own shortcuts, sorted by action.
TZRShortCutInfoList ReadShortcuts(DbClient& db, int user_id);

// Returns the actions of the defaults, with the user's own keys where there are any. Entries that
// aren't the user's own rows have negative IDs.
TZRShortCutInfoList MergeShortcuts(const TZRShortCutInfoList& own,
                                   const TZRShortCutInfoList& defaults);

void DeleteShortcuts(DbClient& db, int user_id, const TShortcutEntryInfoList& entries);
// Changes their order only.
void ReorderShortcuts(DbClient& db, int user_id, const TShortcutEntryInfoList& entries);
void AddShortcuts(DbClient& db, int user_id, const TShortcutEntryInfoList& entries);

}  // namespace station
