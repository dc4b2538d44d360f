/*
 * Checks how hanging protocols, and the users' choices among them, are saved, read, handed on and
 * deleted. Protocol and Choice build what a front end sends, Post sends it all in one call, and
 * GetAllHP or GetHPModel reads back what was stored. Keys below zero stand for new records; the
 * answer brings their real keys, and later steps of a test go on with those. Three users are
 * logged in for each test, so that it can compare what an owner, another user and admin may see
 * and change.
 */
#include <gmock/gmock.h>

#include "contract/hp_display_service.h"
#include "contract/setup_hp_service.h"
#include "data/access/client_dataset.h"
#include "tests/services/service_test.h"
#include "tests/support/at_once.h"

namespace station {
namespace {

using testing::ElementsAre;

class HangingProtocolTest : public ServiceTest {
 protected:
  struct Answer {
    TDBPostResultInfo result;
    THangingProtocolInfoList saved;
    THangingProtocolInfoList refused;
    // The keys as they were sent, by which a front end can match its own records with the saved
    // ones: -3 comes back here while saved[0] carries the new key.
    IntArray sent_keys;
    THangingprotocolDisplayPreferInfoList saved_choices;
    THangingprotocolDisplayPreferInfoList refused_choices;
    IntArray sent_choice_keys;
  };

  HangingProtocolTest() {
    Execute("INSERT INTO DICOMFILMSIZE (FILMSIZEID, FILMSIZE) VALUES (900, '99INX99IN')");
  }

  // For one and for two monitors, with a layout each, a film and a series of a set.
  static THangingProtocolInfo Protocol(int id, const std::string& name,
                                       const std::string& modality = "CT") {
    THangingProtocolInfo protocol;
    protocol.HPID = id;
    protocol.HangingName = name;
    protocol.ModalityName = modality;
    // From admin this makes the protocol everybody's, stored with UserID -1; sent by smith, it
    // becomes smith's own.
    protocol.UserName = "%";
    for (const int monitors : {1, 2}) {
      THangingProtocolDisplayInfo& display = protocol.HPDisplayInfoList.Add();
      display.HPDisplayID = -monitors;
      display.Monitors = monitors;
      THangingProtocolLayoutInfo& layout = display.HPLayoutInfoList.Add();
      layout.ImageRows = 2;
      layout.ImageCols = 3;
      layout.Tiled = "Y";
    }
    protocol.HPPrinterInfoList.Add().FilmID = 900;
    THangingProtocolSeriesSetInfo& set = protocol.HPSSetInfoList.Add();
    set.SetID = -1;
    // Two letters are sent, and one, L, comes back.
    set.HPSeriesInfoList.Add().Laterality = "LR";
    set.HPSeriesInfoList[0].HPSeriesID = -1;
    return protocol;
  }

  static THangingProtocolDisplayPreferInfo Choice(int protocol, int monitors) {
    THangingProtocolDisplayPreferInfo choice;
    choice.HPDisplayPreferID = -1;
    choice.HPID = protocol;
    // The same for any number of monitors, so it does not name the right display for two. The
    // service has to find that by Monitors: Choice(-3, 2) ends up at the second display, whose key
    // was sent as -2.
    choice.HPDisplayID = -1;
    choice.Monitors = monitors;
    choice.ModalityName = "CT";
    return choice;
  }

  // Sends protocols, choices and the keys of protocols to delete in one call, so a choice can name
  // a protocol that is new in the same post. Post itself checks nothing; callers have to look at
  // the result and the refused lists.
  static Answer Post(CoSetupHPService& service, const std::vector<THangingProtocolInfo>& protocols,
                     const std::vector<THangingProtocolDisplayPreferInfo>& choices = {},
                     const IntArray& deletions = {}) {
    THangingProtocolInfoList list;
    for (const auto& protocol : protocols) list.Add(protocol);
    THangingprotocolDisplayPreferInfoList choice_list;
    for (const auto& choice : choices) choice_list.Add(choice);
    Answer answer;
    answer.result = service.PostHPAndHPDPrefer(
        0, list, deletions, answer.saved, answer.refused, answer.sent_keys, choice_list, {},
        answer.saved_choices, answer.refused_choices, answer.sent_choice_keys);
    return answer;
  }

  // Keeps the order of the service, which ElementsAre then checks along with the names.
  static std::vector<std::string> Names(CoSetupHPService& service) {
    THangingProtocolInfoList protocols;
    THangingprotocolDisplayPreferInfoList choices;
    service.GetAllHP(protocols, choices);
    std::vector<std::string> names;
    for (const THangingProtocolInfo& protocol : protocols) names.push_back(protocol.HangingName);
    return names;
  }

  // Members are set up in the order of their declaration: the users must exist before the services
  // below log them in.
  const int smith_id = AddUser("smith");
  const int jones_id = AddUser("jones");
  CoSetupHPService admin{LogIn("admin")};
  CoSetupHPService smith{LogIn("smith")};
  CoSetupHPService jones{LogIn("jones")};
};

TEST_F(HangingProtocolTest, ProtocolsAreSavedAndReadWhole) {
  Answer answer = Post(admin, {Protocol(-3, std::string(80, 'n'))}, {Choice(-3, 2), Choice(-3, 1)});
  ASSERT_EQ(answer.result.Status, TDBResultStatus::dbrsSuccess) << answer.result.ErrorMessage;
  ASSERT_THAT(answer.sent_keys, ElementsAre(-3));
  const int id = answer.saved[0].HPID;
  ASSERT_EQ(answer.saved_choices.size(), 2u);
  EXPECT_EQ(answer.saved_choices[0].HPID, id);
  EXPECT_EQ(answer.saved_choices[0].HPDisplayID, answer.saved[0].HPDisplayInfoList[1].HPDisplayID);

  THangingProtocolInfo stored;
  Execute("UPDATE HANGINGPROTOCOLSERIES SET SLICEORDER = NULL");  // as a set-up list adds them
  admin.GetHPModel(id, stored);
  EXPECT_EQ(stored.HPSSetInfoList[0].HPSeriesInfoList[0].SliceOrder, -1);
  EXPECT_EQ(stored.HangingName, std::string(64, 'n'));
  EXPECT_EQ(stored.UserID, -1);
  EXPECT_TRUE(stored.HPDisplayPrefsInfo.IsPresent());  // new protocols get them
  ASSERT_EQ(stored.HPDisplayInfoList.size(), 2u);
  EXPECT_EQ(stored.HPDisplayInfoList[1].HPLayoutInfoList[0].Tiled, "Y");
  EXPECT_EQ(stored.HPPrinterInfoList[0].FilmSize, "99INX99IN");
  EXPECT_EQ(stored.HPSSetInfoList[0].HPSeriesInfoList[0].Laterality, "L");

  // No protocol in this post or in the database has the key -7, so the choice has nothing to
  // belong to.
  answer = Post(admin, {}, {Choice(-7, 1)});
  EXPECT_EQ(answer.refused_choices.size(), 1u);
  EXPECT_NE(answer.result.Status, TDBResultStatus::dbrsSuccess) << "there is no such protocol";

  // What is left out goes; what stays keeps its key, and so the users' choices.
  stored.HPDisplayInfoList.Delete(0);
  stored.HPDisplayInfoList[0].HPLayoutInfoList.clear();
  // Zero takes the preferences away: they are absent when the protocol is read again.
  stored.HPDisplayPrefsInfo->HPID = 0;
  // A list cleared here deletes what is stored, whereas one that a front end never filled leaves
  // it alone, as the next test shows.
  stored.HPSSetInfoList.clear();
  stored.HPPrinterInfoList[0].FilmID = 0;  // as HPDisplayService lists it
  answer = Post(admin, {stored});
  ASSERT_EQ(answer.result.Status, TDBResultStatus::dbrsSuccess) << answer.result.ErrorMessage;
  THangingProtocolInfo changed;
  admin.GetHPModel(id, changed);
  EXPECT_EQ(changed.HPPrinterInfoList.size(), 1u);
  ASSERT_EQ(changed.HPDisplayInfoList.size(), 1u);
  EXPECT_EQ(changed.HPDisplayInfoList[0].HPDisplayID, stored.HPDisplayInfoList[0].HPDisplayID);
  EXPECT_EQ(changed.HPDisplayInfoList[0].HPLayoutInfoList.size(), 1u);  // an empty one
  EXPECT_FALSE(changed.HPDisplayPrefsInfo.IsPresent());
  EXPECT_FALSE(changed.HPSSetInfoList.IsPresent());
  EXPECT_EQ(Number("SELECT COUNT(*) FROM HANGINGPROTOCOLSERIES"), 0);
  // Two choices were saved; the one for a single monitor went with its display.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM HANGINGPROTOCOLDISPLAYPREFER"), 1);
}

// The set-up lists know more of a protocol than its form, and groups of monitors have long names.
TEST_F(HangingProtocolTest, AFormThatIsSavedUnchangedChangesNothing) {
  THangingProtocolInfo protocol = Protocol(-1, "Chest");
  const std::string group = "Two portrait monitors and a color one";
  protocol.HPDisplayInfoList[0].GroupName = group;
  protocol = Post(admin, {protocol}).saved[0];
  Execute("UPDATE HANGINGPROTOCOLDISPLAYPREFS SET APPLYMAMMOVIEWLAYOUT = 'Y'");
  admin.GetHPModel(protocol.HPID, protocol);
  protocol = Post(admin, {protocol}).saved[0];
  EXPECT_EQ(protocol.HPDisplayInfoList[0].GroupName, group);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM HANGINGPROTOCOLDISPLAYPREFS"
                   " WHERE APPLYMAMMOVIEWLAYOUT = 'Y'"),
            1);

  THangingProtocolInfoList listed;  // without displays and series
  CoHPDisplayService(LogIn("admin")).GetHPInfoList(listed);
  // What is listed lacks displays and series, and saving it must not be taken for a wish to delete
  // those.
  ASSERT_EQ(Post(admin, {listed.begin(), listed.end()}).saved.size(), listed.size());
  admin.GetHPModel(protocol.HPID, protocol);
  EXPECT_EQ(protocol.HPDisplayInfoList.size(), 2u);
  EXPECT_EQ(protocol.HPSSetInfoList.size(), 1u);
}

TEST_F(HangingProtocolTest, AFormOpenedBeforeAUserWasRenamedLeavesTheUserTheProtocols) {
  THangingProtocolInfo protocol = Protocol(-1, "Mine");
  protocol.UserName = "smith";
  protocol = Post(admin, {protocol}).saved[0];
  THangingProtocolDisplayPreferInfo choice = Choice(protocol.HPID, 1);
  choice.UserName = "smith";
  Execute("UPDATE USERLIST SET USERNAME = 'smythe' WHERE USERNAME = 'smith'");
  // Both records still carry the old name, which USERLIST no longer knows; the answer has to give
  // the new one.
  EXPECT_EQ(Post(admin, {protocol}, {choice}).saved_choices[0].UserName, "smythe");
  // This login is older than the renaming and must still find the protocol.
  EXPECT_THAT(Names(smith), ElementsAre("Mine"));
}

TEST_F(HangingProtocolTest, TiledMammogramsHangInBoxesOfTheirOwn) {
  const int id = Post(admin, {Protocol(-1, "Mammo", "MG")}).saved[0].HPID;
  THangingProtocolInfo protocol;
  admin.GetHPModel(id, protocol);
  const THangingProtocolLayoutInfo& split = protocol.HPDisplayInfoList[0].HPLayoutInfoList[0];
  // Six images tiled in one box, 2 by 3, turn into 2 by 3 boxes of one image each. This is for
  // mammograms: the CT protocol above keeps its Y when it is read the same way.
  EXPECT_THAT((std::vector{split.ViewBoxRows, split.ViewBoxCols, split.ImageRows, split.ImageCols}),
              ElementsAre(2, 3, 1, 1));
  EXPECT_EQ(split.Tiled, "N");

  THangingProtocolLayoutInfoList layouts;  // as they are stored
  CoHPDisplayService(LogIn("smith")).GetHPLayoutInfoList(layouts);
  ASSERT_EQ(layouts.size(), 2u);
  EXPECT_EQ(layouts[0].Tiled, "Y");
}

TEST_F(HangingProtocolTest, UsersSeeWhatIsPublishedAndSaveTheirOwn) {
  Post(admin, {Protocol(-1, "For all")});
  THangingProtocolInfo shown = Protocol(-1, "Smith shows");
  shown.HPPublished = true;
  const Answer of_smith = Post(smith, {Protocol(-2, "Smith's"), shown});
  EXPECT_EQ(of_smith.saved[0].UserName, "smith");
  EXPECT_THAT(Names(smith), ElementsAre("For all", "Smith's", "Smith shows"));
  EXPECT_THAT(Names(jones), ElementsAre("For all", "Smith shows"));

  // Front ends that ask for one protocol, or for the tables, choose by themselves.
  THangingProtocolInfo by_key;
  jones.GetHPModel(of_smith.saved[0].HPID, by_key);
  EXPECT_EQ(by_key.HangingName, "Smith's");
  THangingProtocolInfoList tables;
  CoHPDisplayService(LogIn("jones")).GetHPInfoList(tables);
  EXPECT_EQ(tables.size(), 3u);

  const int of_others = of_smith.saved[1].HPID;
  // Published means readable, not writable. The choice in the same post falls with the refused
  // protocol, although jones may otherwise choose what smith has published, as the next test does.
  EXPECT_EQ(Post(jones, {Protocol(of_others, "Mine")}, {Choice(of_others, 1)}).refused.size(), 1u);
  EXPECT_EQ(Post(jones, {}, {}, {of_others}).result.Status, TDBResultStatus::dbrsCustomError);
  EXPECT_THAT(Names(smith), ElementsAre("For all", "Smith's", "Smith shows"));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM HANGINGPROTOCOLDISPLAYPREFER"), 0);
}

TEST_F(HangingProtocolTest, ProtocolsAndSettingsGoWithTheirUser) {
  THangingProtocolInfo shown = Protocol(-1, "Shown");
  shown.HPPublished = true;
  const Answer of_smith = Post(smith, {Protocol(-2, "Own"), shown}, {Choice(-1, 1)});
  Post(jones, {}, {Choice(of_smith.saved[1].HPID, 1)});
  const auto settings_of = [](const std::string& user) {
    return Number("SELECT COUNT(*) FROM CONFIG WHERE USERNAME = '" + user + "'");
  };
  // RDB$DATABASE has a single row, so each half adds one setting. Miller's is already there under
  // the name that smith is about to get, with the same item, so one of the two has to give way.
  Execute(
      "INSERT INTO CONFIG (USERNAME, ITEM) SELECT 'smith', 'A' FROM RDB$DATABASE"
      " UNION ALL SELECT 'miller', 'A' FROM RDB$DATABASE");

  Execute("UPDATE USERLIST SET USERNAME = 'miller' WHERE USERNAME = 'smith'");
  EXPECT_THAT(Names(smith), ElementsAre("Own", "Shown"));
  EXPECT_EQ(settings_of("miller"), 1);
  EXPECT_EQ(settings_of("smith"), 0);

  Execute("DELETE FROM USERLIST WHERE USERNAME = 'miller'");
  EXPECT_EQ(settings_of("miller"), 0);
  // The published protocol outlives its owner, while the private one is deleted.
  EXPECT_THAT(Names(admin), ElementsAre("Shown"));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM HANGINGPROTOCOLS"), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM HANGINGPROTOCOLDISPLAYPREFER"), 1) << "that of jones";
  EXPECT_EQ(Post(admin, {}, {}, {of_smith.saved[1].HPID}).result.Status,
            TDBResultStatus::dbrsSuccess);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM HANGINGPROTOCOLDISPLAYPREFER"), 0);
}

TEST_F(HangingProtocolTest, AChoiceGoesOverToWhatReplacesItsDisplayOrProtocol) {
  Answer answer = Post(smith, {Protocol(-1, "A")}, {Choice(-1, 1), Choice(-1, 2)});
  const int first = answer.saved[0].HPID;
  THangingProtocolInfo protocol = answer.saved[0];
  // A key below zero makes this a new display in place of the stored one, so the choice has to
  // move to it.
  protocol.HPDisplayInfoList[0].HPDisplayID = -5;  // the one for a single monitor
  protocol.HPDisplayInfoList.Delete(1);
  THangingProtocolDisplayPreferInfo choice = answer.saved_choices[0];
  // Reads answer and choice by reference, so it has to be called right after a Post, before either
  // changes again. The choice must keep its own key while its protocol and display change.
  const auto expect_choice_of = [&](const THangingProtocolInfo& owner) {
    EXPECT_EQ(answer.result.ErrorMessage, "");
    THangingProtocolInfoList protocols;
    THangingprotocolDisplayPreferInfoList choices;
    smith.GetAllHP(protocols, choices);
    ASSERT_EQ(choices.size(), 1u) << "nobody can prefer a display that is gone";
    EXPECT_THAT(answer.sent_choice_keys, ElementsAre(choice.HPDisplayPreferID));
    EXPECT_EQ(choices[0].HPDisplayPreferID, answer.saved_choices[0].HPDisplayPreferID);
    EXPECT_EQ(choices[0].HPID, owner.HPID);
    EXPECT_EQ(choices[0].HPDisplayID, owner.HPDisplayInfoList[0].HPDisplayID);
  };
  choice.HPDisplayID = -5;
  answer = Post(smith, {protocol}, {choice});
  expect_choice_of(answer.saved[0]);

  // The choice is a stored one, known by its HPDisplayPreferID, and gets a new protocol in the
  // very post that deletes the old one. Deleting a protocol otherwise takes its choices along, as
  // in the test above.
  choice.HPID = choice.HPDisplayID = -1;
  answer = Post(smith, {Protocol(-1, "B")}, {choice}, {first});
  expect_choice_of(answer.saved[0]);
  EXPECT_THAT(Names(smith), ElementsAre("B"));
}

// A front end may leave the keys of what it copies as they are.
TEST_F(HangingProtocolTest, ACopyIsHungAsItsUserChooses) {
  THangingProtocolInfo protocol = Protocol(-1, "A");
  protocol.UserName.clear();
  Answer answer = Post(admin, {protocol}, {Choice(-1, 2)});
  EXPECT_THAT(Names(admin), ElementsAre("A")) << "whoever saves it owns it";
  THangingProtocolInfo copy = answer.saved[0];
  THangingProtocolDisplayPreferInfo choice = answer.saved_choices[0];
  // Only the key of the protocol is new. The displays and the choice still carry the keys of the
  // original, yet the choice must end up at the copy's own display for two monitors.
  copy.HPID = choice.HPID = -7;
  answer = Post(admin, {copy}, {choice});
  ASSERT_EQ(answer.saved_choices.size(), 1u);
  EXPECT_EQ(answer.saved_choices[0].HPDisplayID, answer.saved[0].HPDisplayInfoList[1].HPDisplayID);
  EXPECT_EQ(answer.saved_choices[0].UserName, "admin");
}

TEST_F(HangingProtocolTest, AChoiceForComparingGetsTheNewDisplayForThat) {
  THangingProtocolInfo protocol = Protocol(-1, "A");
  const THangingProtocolDisplayInfo alone = protocol.HPDisplayInfoList[1];
  // The added display is a copy that keeps the key -2, and both choices say -1, so keys cannot
  // tell the two apart: Monitors and ComparisonMode must.
  protocol.HPDisplayInfoList.Add(alone).ComparisonMode = true;
  THangingProtocolDisplayPreferInfo comparing = Choice(-1, 2);
  comparing.ComparisonMode = true;
  const Answer answer = Post(smith, {protocol}, {Choice(-1, 2), comparing});
  ASSERT_EQ(answer.saved_choices.size(), 2u);
  for (const int i : {0, 1}) {
    EXPECT_EQ(answer.saved_choices[i].HPDisplayID,
              answer.saved[0].HPDisplayInfoList[i + 1].HPDisplayID);
  }
}

TEST_F(HangingProtocolTest, AChoiceGoesWithADisplayThatTheSetUpListDeletes) {
  Post(admin, {Protocol(-1, "A")}, {Choice(-1, 1), Choice(-1, 2)});
  TZRCDSModule module(LogIn("admin"), "DisplayProviderService");
  TZRClientDataSet displays(&module, "HangingProtocolDisplayProvider");
  displays.Params = {{"USERNAME", "%"}};
  displays.Open();
  displays.Delete();  // the one for a single monitor
  EXPECT_EQ(displays.ApplyUpdates(), 0);
  // The choices were for 1 and 2 monitors, a sum of 3; a sum of 2 means that just the right one
  // went.
  EXPECT_EQ(Number("SELECT SUM(MONITORS) FROM HANGINGPROTOCOLDISPLAYPREFER"), 2);
}

TEST_F(HangingProtocolTest, AChoiceTakesThePlaceOfTheUsersOldOne) {
  const int first = Post(admin, {Protocol(-1, "A")}).saved[0].HPID;
  const int second = Post(admin, {Protocol(-1, "B")}).saved[0].HPID;
  const auto stored = Post(smith, {}, {Choice(first, 1), Choice(first, 2)}).saved_choices;
  Post(jones, {}, {Choice(first, 1)});
  // Smith already has a choice of A for one monitor. This new record takes its place, as it is for
  // the same user, modality and number of monitors; that of jones stays.
  const auto replaced = Post(smith, {}, {Choice(second, 1)}).saved_choices;
  EXPECT_EQ(replaced[0].UserName, "smith");

  const auto find = [&] {
    THangingProtocolInfoList protocols;
    THangingprotocolDisplayPreferInfoList choices;
    jones.GetAllHP(protocols, choices);
    std::vector<std::string> found;
    for (const auto& choice : choices) {
      found.push_back(choice.UserName + " " + std::to_string(choice.Monitors) + choice.HangingName);
    }
    return found;
  };
  EXPECT_THAT(find(), ElementsAre("jones 1A", "smith 1B", "smith 2A"));
  auto for_one = stored[1], for_two = replaced[0];
  for_one.Monitors = 1;
  for_two.Monitors = 2;
  // Each of the two takes the number of monitors that the other still has in the database, so they
  // have to be saved as a pair, without one pushing out the other.
  Post(smith, {}, {for_one, for_two});
  EXPECT_THAT(find(), ElementsAre("jones 1A", "smith 1A", "smith 2B")) << "they change places";
  for_one.Monitors = 2;
  // Here A moves to two monitors and pushes B out; nothing is left for one monitor.
  Post(smith, {}, {for_one});
  EXPECT_THAT(find(), ElementsAre("jones 1A", "smith 2A"));

  // From several programs at once.
  EXPECT_THAT(AtOnce(4,
                     [&](int) {
                       // Each program has its own login, and 4 times 5 posts compete for the same
                       // place: none may fail, and one row must be left.
                       CoSetupHPService program(LogIn("smith"));
                       for (int i = 0; i < 5; ++i) {
                         EXPECT_EQ(Post(program, {}, {Choice(first, 3)}).result.ErrorMessage, "");
                       }
                     }),
              testing::IsEmpty());
  EXPECT_EQ(Number("SELECT COUNT(*) FROM HANGINGPROTOCOLDISPLAYPREFER WHERE MONITORS = 3"), 1);
}

}  // namespace
}  // namespace station
