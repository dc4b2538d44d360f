#pragma once

#include "contract/tessarondel.h"
#include "contract/user_info_service.h"
#include "database/connection/db_statement.h"

namespace station {

// The keys by which users call the front end's actions.

// Whose shortcuts are those of everybody who has chosen none.
inline constexpr int kDefaultShortcuts = -1;

// A user's own, by action.
TZRShortCutInfoList ReadShortcuts(DbClient& db, int user_id);

// The actions of the defaults, each with the user's own keys where he has some. The IDs of others
// are negative: they are no rows of his.
TZRShortCutInfoList MergeShortcuts(const TZRShortCutInfoList& own,
                                   const TZRShortCutInfoList& defaults);

void DeleteShortcuts(DbClient& db, int user_id, const TShortcutEntryInfoList& entries);
// Changes their order only.
void ReorderShortcuts(DbClient& db, int user_id, const TShortcutEntryInfoList& entries);
void AddShortcuts(DbClient& db, int user_id, const TShortcutEntryInfoList& entries);

}  // namespace station
