#include "services/users/shortcuts.h"

#include <algorithm>

#include "services/base/rows.h"

namespace station {

TZRShortCutInfoList ReadShortcuts(DbClient& db, int user_id) {
  OpenQuery row(db, R"(
      SELECT S.*, N.NAME, N.ACTIONNAME, N.DESCRIPTION, N.CATEGORY AS CATEGORYNAME
        FROM SHORTCUTS S JOIN SHORTCUTNAMELIST N ON N.SHORTCUTNAMEID = S.SHORTCUTNAMEID
       WHERE S.USERID = :USERID ORDER BY S.SHORTCUTNAMEID, S.SHORTCUTKEYORDER, S.ID)",
                {{"USERID", user_id}});
  TZRShortCutInfoList actions;
  actions.MakePresent();
  RowReader action_reader(TZRShortCutInfo::Type);
  RowReader entry_reader(TShortcutEntryInfo::Type);
  TZRShortCutInfo* action = nullptr;
  while (row.Fetch()) {
    if (!action || action->ShortcutNameID != row["SHORTCUTNAMEID"].AsInteger()) {
      action = &actions.Add();
      action_reader.Read(row, *action);
    }
    entry_reader.Read(row, action->ShortCuts.Add());
  }
  return actions;
}

TZRShortCutInfoList MergeShortcuts(const TZRShortCutInfoList& own,
                                   const TZRShortCutInfoList& defaults) {
  TZRShortCutInfoList merged;
  merged.MakePresent();
  for (const TZRShortCutInfo& standard : defaults) {
    const auto chosen =
        std::ranges::find(own, standard.ShortcutNameID, &TZRShortCutInfo::ShortcutNameID);
    if (chosen != own.end()) {
      merged.Add(*chosen);
      continue;
    }
    for (TShortcutEntryInfo& entry : merged.Add(standard).ShortCuts) entry.ID = -entry.ID;
  }
  return merged;
}

void DeleteShortcuts(DbClient& db, int user_id, const TShortcutEntryInfoList& entries) {
  for (const TShortcutEntryInfo& entry : entries) {
    Execute(db, "DELETE FROM SHORTCUTS WHERE ID = :ID AND USERID = :USERID",
            {{"ID", entry.ID}, {"USERID", user_id}});
  }
}

void ReorderShortcuts(DbClient& db, int user_id, const TShortcutEntryInfoList& entries) {
  for (const TShortcutEntryInfo& entry : entries) {
    Execute(db,
            "UPDATE SHORTCUTS SET SHORTCUTKEYORDER = :POSITION WHERE ID = :ID AND USERID = :USERID",
            {{"POSITION", entry.ShortcutKeyOrder}, {"ID", entry.ID}, {"USERID", user_id}});
  }
}

void AddShortcuts(DbClient& db, int user_id, const TShortcutEntryInfoList& entries) {
  for (const TShortcutEntryInfo& entry : entries) {
    Execute(db, R"(
        UPDATE OR INSERT INTO SHORTCUTS
               (USERID, SHORTCUTNAMEID, SHORTCUTKEY, SHORTCUTTEXT, SHORTCUTKEYORDER)
        VALUES (:USERID, :ACTION, :SHORTCUTKEY, :TEXT, :POSITION)
        MATCHING (USERID, SHORTCUTNAMEID, SHORTCUTKEY, SHORTCUTTEXT))",
            {{"USERID", user_id},
             {"ACTION", entry.ShortcutNameID},
             {"SHORTCUTKEY", entry.ShortcutKey},
             {"TEXT", entry.ShortcutText},
             {"POSITION", entry.ShortcutKeyOrder}});
  }
}

}  // namespace station
