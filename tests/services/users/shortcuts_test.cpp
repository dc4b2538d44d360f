/*
 * Saves keyboard shortcuts for one user through the user service and checks how they combine with
 * the defaults, which are the rows under user -1. The fixture replaces the table's rows with two
 * defaults, one for action 1 and one for action 2, and the tests add to them in a session of
 * smith. Answers come back grouped by action, and later steps take entry IDs from them.
 */
#include <gmock/gmock.h>

#include "contract/user_info_service.h"
#include "contract/window_level_service.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

class ShortcutsTest : public ServiceTest {
 protected:
  ShortcutsTest() {
    for (const char* row : {"1, 'Zoom'", "2, 'Pan'", "3, 'Cine'"}) {
      Execute(std::string("INSERT INTO SHORTCUTNAMELIST (SHORTCUTNAMEID, NAME) VALUES (") + row +
              ")");
    }
    Execute("DELETE FROM SHORTCUTS");
    Execute("INSERT INTO SHORTCUTS VALUES (1001, -1, 1, 90, 'Z', 1)");
    // With the number that the database draws next.
    Execute("INSERT INTO SHORTCUTS VALUES (GEN_ID(G_SHORTCUTSID, 0) + 1, -1, 2, 80, 'P', 1)");
  }

  static TShortcutEntryInfo Entry(int id, int action, const std::string& text, int order) {
    TShortcutEntryInfo entry;
    entry.ID = id;
    entry.ShortcutNameID = action;
    entry.ShortcutText = text;
    entry.ShortcutKeyOrder = order;
    return entry;
  }

  // Members are initialized in this order and ahead of the constructor's body, so the account
  // exists when smith logs in.
  const int smith_id = AddUser("smith");
  CoUserInfoService smith{LogIn("smith")};
};

TEST_F(ShortcutsTest, AUsersOwnKeysLieOverTheDefaults) {
  TShortcutEntryInfoList added, none;
  added.Add(Entry(0, 2, "Q", 2));
  added.Add(Entry(0, 2, "R", 1));
  added.Add(Entry(0, 3, "C", 1));  // an action without a default
  TZRShortCutInfoList own, defaults;
  ASSERT_EQ(smith.PostUserShortcuts(smith_id, added, none, none, own).Status,
            TDBResultStatus::dbrsSuccess);
  ASSERT_EQ(own.size(), 2u);
  EXPECT_EQ(own[0].ShortCuts[0].ShortcutText, "R");
  // The entries still have ID 0, and they must not be stored twice.
  smith.PostUserShortcuts(smith_id, added, none, none, own);  // once more, without the answer
  EXPECT_EQ(own[0].ShortCuts.size(), 2u);
  TZRShortCutInfo taken;  // as an administrator learns who gives the user another key
  std::string whose;
  CoWindowLevelService(LogIn("admin"))
      .CheckUserShortCut(smith_id, added[0].ShortcutKey, taken, whose);
  EXPECT_EQ(whose, "smith");

  TZRShortCutInfoList merged;
  smith.GetUserShortcutsInfo(smith_id, defaults, merged);
  // Zoom comes from the defaults and the second action from smith's Q and R. His C for action 3
  // does not appear, and a default taken over into the merged list has its ID negated, 1001
  // becoming -1001.
  ASSERT_EQ(merged.size(), 2u);
  EXPECT_EQ(merged[0].Name, "Zoom");
  EXPECT_EQ(merged[0].ShortCuts[0].ID, -1001);
  EXPECT_EQ(defaults[0].ShortCuts[0].ID, 1001);
  EXPECT_EQ(merged[1].ShortCuts.size(), 2u);

  // Only the order of an entry changes, and users delete only their own.
  TShortcutEntryInfoList moved, deleted;
  moved.Add(Entry(own[0].ShortCuts[1].ID, 3, "other", 0));
  deleted.Add(Entry(own[0].ShortCuts[0].ID, 0, "", 0));
  deleted.Add(Entry(1001, 0, "", 0));
  smith.PostUserShortcuts(smith_id, none, moved, deleted, own);
  ASSERT_EQ(own[0].ShortCuts.size(), 1u);
  EXPECT_EQ(own[0].ShortCuts[0].ShortcutText, "Q");
  EXPECT_THROW(smith.PostUserShortcuts(-1, none, none, deleted, own), EROException);
  CoUserInfoService(LogIn("admin")).PostUserShortcuts(-1, none, none, deleted, own);
  EXPECT_EQ(own.size(), 2u);
}

TEST_F(ShortcutsTest, AFailureUndoesAllChanges) {
  TShortcutEntryInfoList added, none;
  added.Add(Entry(0, 2, "Q", 1));
  // The first entry is valid and this one fails, so a count of 2, the fixture's own rows, shows
  // that Q was taken back as well.
  added.Add(Entry(0, 2, std::string(200, 'x'), 1));
  TZRShortCutInfoList own;
  const TDBPostResultInfo result = smith.PostUserShortcuts(smith_id, added, none, none, own);
  EXPECT_EQ(result.Status, TDBResultStatus::dbrsUnknownDBError);
  EXPECT_NE(result.ErrorMessage, "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SHORTCUTS"), 2);
}

}  // namespace
}  // namespace station
