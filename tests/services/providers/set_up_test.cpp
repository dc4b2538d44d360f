// What set-up screens do with lists that they read and write by name.

#include <gmock/gmock.h>

#include <map>
#include <tuple>

#include "contract/cache_distribution_service.h"
#include "contract/provider_services.h"
#include "data/access/client_dataset.h"
#include "foundation/config/config_main.h"
#include "foundation/config/config_table.h"
#include "foundation/config/plugin_settings.h"
#include "foundation/config/system_settings.h"
#include "foundation/crypt.h"
#include "tests/services/service_test.h"
#include "tests/support/at_once.h"
#include "tests/support/rows.h"

namespace station {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

// Adds a row and returns why that was refused; empty when it wasn't.
std::string Add(const ServiceConnection& user, const std::string& service, const std::string& list,
                const std::vector<DbParam>& row) {
  // Both ways in which a server can refuse end in one string: a counted refusal gives the message
  // of the first refused row, an exception gives its text. The try covers just ApplyUpdates, so a
  // list that can't be opened or a column that it doesn't have fails the test instead of passing
  // for a refusal.
  TZRCDSModule module(user, service);
  TZRClientDataSet rows(&module, list);
  rows.Open();
  rows.Append();
  for (const auto& [column, value] : row) rows.Set(column, value);
  try {
    // A count other than 0 is what makes it right to read the first refusal. With 0 nothing was
    // refused and there is no message to take.
    return rows.ApplyUpdates() == 0 ? "" : rows.Data().refusals.front().message;
  } catch (const std::exception& refusal) {
    return refusal.what();
  }
}

TEST_F(ServiceTest, UsersSaveTheirOwnSettingsAndNoOthers) {
  AddUser("smith");
  const ServiceConnection smith = LogIn("smith");
  // The connection stays smith's while the row names whoever is passed, so what is tested is the
  // USERNAME in the row against the user who is logged in.
  const auto save = [&](const std::string& user) {
    return Add(smith, "AdminProviderService", "ConfigUserProvider",
               {{"USERNAME", user}, {"ITEM", "Color"}, {"STRVALUE", "red"}});
  };
  EXPECT_EQ(save("smith"), "");
  // These are another account, the name that settings for the whole system are stored under, and
  // no name at all. The last shows that leaving the owner out doesn't get round the check.
  for (const char* other : {"admin", "SYSTEM", ""}) {
    EXPECT_THAT(save(other), HasSubstr("needs the right"));
  }

  TZRCDSModule module(smith, "AdminProviderService");
  TZRClientDataSet own(&module, "ConfigUserProvider");
  ASSERT_TRUE(own.Open());
  own.Set("STRVALUE", "blue");
  EXPECT_EQ(own.ApplyUpdates(), 0);
  // The row was smith's own when it was read, so a check of the old owner alone would let this
  // through. The new owner has to be checked too, and the update throws rather than counting a
  // refused row.
  own.Set("USERNAME", "admin");
  EXPECT_THROW(own.ApplyUpdates(), std::exception);
  // The blue that was saved before must still be there under smith, so the refused change of owner
  // left the row as it was.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFIG WHERE ITEM = 'Color' AND STRVALUE = 'blue'"
                   " AND USERNAME = 'smith'"),
            1);
}

TEST_F(ServiceTest, SettingsOfListsTakeEffectAtOnce) {
  const ServiceConnection admin = LogIn("admin");
  // Starting from the value in force makes each expected number new. If it is 8, the three rounds
  // expect 9, 10 and 11, so a value left over from the round before can't pass.
  int length = Configuration().System().PasswordLength.GetValue();
  for (const auto& [service, list] : {std::pair("AdminProviderService", "ConfigProvider"),
                                      std::pair("AdminProviderService", "ConfigUserProvider"),
                                      std::pair("ConfigProviderService", "ConfigProvider")}) {
    // The item is removed first, so that Add inserts it anew in each round and doesn't meet the
    // row that the last list wrote.
    Execute("DELETE FROM CONFIG WHERE ITEM = 'Password Length'");
    ++length;
    EXPECT_EQ(Add(admin, service, list,
                  {{"USERNAME", "SYSTEM"}, {"ITEM", "Password Length"}, {"INTVALUE", length}}),
              "");
    // Nothing reloads the configuration between the save and this read, so saving through the list
    // must itself bring the new value into force.
    EXPECT_EQ(Configuration().System().PasswordLength.GetValue(), length) << service << list;
  }
}

// Whoever changes one adds it, since nobody is shown that it is there.
TEST_F(ServiceTest, ASecretSettingCanBeChangedAgain) {
  const ServiceConnection admin = LogIn("admin");
  for (const char* service : {"AdminProviderService", "ConfigProviderService"}) {
    // No row is deleted between the rounds, so from the second one on Add meets an item that is
    // stored already and has to replace it. The second service even starts on what the first one
    // left.
    for (const std::string password : {"first", "second", ""}) {
      // The caller encrypts the text before it sends it, and the configuration hands it back in
      // plain form. An empty password is sent as an empty string and not encrypted.
      EXPECT_EQ(Add(admin, service, "ConfigProvider",
                    {{"USERNAME", "SYSTEM"},
                     {"ITEM", "MyFax Password"},
                     {"STRVALUE", password.empty() ? "" : EncryptStoredText(password)}}),
                "");
      EXPECT_EQ(Configuration().Plugin().MyFaxPassword.GetValue(), password) << service;
    }
  }
}

// The row that a data set is at, as a caller may say that it is stored.
DataRow Claim(const TZRClientDataSet& rows, const std::string& column, const DbValue& value) {
  // The values are copied from the current row and one is replaced before the DataRow is built.
  // The false value therefore counts as what was read, not as a change, which Set on the data set
  // would have made of it.
  std::vector<DbValue> values;
  for (std::size_t i = 0; i < rows->Columns().size(); ++i) values.push_back((*rows)[i]);
  values[rows->Index(column)] = value;
  return {rows.Data().columns, values};
}
void Write(const ServiceConnection& user, const std::string& service, const std::string& list,
           const RowSet& rows) {
  // This calls the provider directly with rows built by hand. A TZRClientDataSet would send along
  // the values that it had really read, so a false claim couldn't be made through it.
  TZRDataSnapConnection(user, service)
      .Call("AS_ApplyUpdates", [&](IZRInternalDataSnapModule& providers) {
        providers.DirectAS_ApplyUpdates(list, rows, -1);
      });
}

TEST_F(ServiceTest, AFalseNameGivesUsersNoRowsOfOthers) {
  AddUser("smith");
  Execute("INSERT INTO CONFIGDISPLAY (USERNAME, ITEM) VALUES ('SYSTEM', 'Layout')");
  const ServiceConnection smith = LogIn("smith");
  TZRCDSModule module(smith, "AdminProviderService");
  TZRClientDataSet layouts(&module, "ConfigDisplayProvider");
  ASSERT_TRUE(layouts.Open());
  // The list opens at the SYSTEM layout, which smith may see. The claim says that the same row
  // belongs to smith, and both writes below start from it.
  const DataRow claimed = Claim(layouts, "USERNAME", "smith");
  DataRow changed = claimed, deleted = claimed;
  changed.Set("ITEM", "Taken");
  deleted.Delete();
  // The change and the deletion go in separate calls, so neither can keep the other from being
  // tried. Whether a call reports anything is left open here, since what counts is the row in the
  // table.
  for (const DataRow& row : {changed, deleted}) {
    Write(smith, "AdminProviderService", "ConfigDisplayProvider",
          {.columns = layouts.Data().columns, .rows = {row}});
  }
  // One count catches both writes: a renamed layout would no longer be called Layout and a deleted
  // one would be gone, and either would give 0.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFIGDISPLAY WHERE USERNAME = 'SYSTEM'"
                   " AND ITEM = 'Layout'"),
            1);
}

TEST_F(ServiceTest, ANewWindowPresetIsItsUsers) {
  const int smith = AddUser("smith");
  const ServiceConnection admin = LogIn("admin");
  // The row gives the user by name, while WINDOWLEVEL holds a USERID. The service has to look the
  // number up, and smith finds the preset below by that number.
  const std::vector<DbParam> bone{
      {"USERNAME", "smith"}, {"MODALITY", "CT"}, {"PRESET", "Bone"}, {"WINDOW", 2000}};
  EXPECT_EQ(Add(admin, "DisplayProviderService", "WindowLevelProvider", bone), "");
  std::vector<DbParam> nameless = bone;
  // Index 2 is PRESET, so the order of the columns in bone matters here. A single space must be
  // refused just as a missing name would be.
  nameless[2].value = " ";
  EXPECT_NE(Add(admin, "DisplayProviderService", "WindowLevelProvider", nameless), "");
  TZRCDSModule module(LogIn("smith"), "DisplayProviderService");
  TZRClientDataSet presets(&module, "WindowLevelProvider");
  presets.Open({{"USERID", smith}});
  // Locate also moves the data set to the row that it finds, and the next line reads that row.
  EXPECT_TRUE(presets.Locate({"PRESET"}, {"Bone"}));
  EXPECT_EQ(presets->AsString("PRESET"), "Bone");

  TZRCDSModule admins(admin, "DisplayProviderService");
  TZRClientDataSet levels(&admins, "WindowLevelProvider");
  // This query leaves out the user's name and the preset. An update of such a row must get by with
  // the columns that were read, and mustn't demand names that the caller never had.
  levels.CommandText = "SELECT USERID, MODALITY, WINLEVEL FROM WINDOWLEVEL";
  levels.Open();
  ASSERT_TRUE(levels.Locate({"USERID"}, {smith}));
  levels.Set("WINLEVEL", 300);
  EXPECT_EQ(levels.ApplyUpdates(), 0) << "without the names";
}

TEST_F(ServiceTest, AKeyIsTakenAlsoWhereTheFormSendsABlankBodyPart) {
  // The stored row has no body part, so that column is null, while the form sends an empty string.
  // SQL doesn't find the two equal by itself, yet shortcut 9 must be reported as taken for CT. MR
  // shows that the modality still tells keys apart.
  Execute("INSERT INTO WINDOWLEVEL (USERID, MODALITY, PRESET, SHORTCUT) VALUES (-1, 'CT', 'A', 9)");
  TZRCDSModule module(LogIn("admin"), "DisplayProviderService");
  for (const auto& [modality, taken] : {std::pair("CT", "Y"), std::pair("MR", "N")}) {
    TZRClientDataSet key(&module, "ShortcutExistsProvider");
    // RESULT goes in empty and comes back filled. It has to stay last, because the answer is read
    // from the back of the list.
    key.Params = {{"USERNAME", "admin"},
                  {"MODALITY", modality},
                  {"BODYPARTEXAMINED", ""},
                  {"SHORTCUT", 9},
                  {"RESULT", {}}};
    key.Execute();
    EXPECT_EQ(key.Params.back().value.Get(), DbValue(taken).Get()) << modality;
  }
}

TEST_F(ServiceTest, AnUnpublishedProtocolIsItsUsersAlone) {
  Execute("INSERT INTO HANGINGPROTOCOLS (HPID, USERNAME) VALUES (1, 'dr_smith')");
  // An underscore stands for any one character in an SQL LIKE pattern, so a comparison by LIKE
  // would show the protocol of dr_smith to drxsmith as well. The names have to be compared
  // literally.
  for (const std::string name : {"dr_smith", "drxsmith"}) {
    AddUser(name);
    TZRCDSModule module(LogIn(name), "DisplayProviderService");
    TZRClientDataSet protocols(&module, "HangingProtocolsProvider");
    protocols.Open();
    EXPECT_EQ(protocols.Locate({"USERNAME"}, {"dr_smith"}), name == "dr_smith") << name;
  }
}

TEST_F(ServiceTest, UsersSetUpTheirOwnDisplayAndNoOthers) {
  const int smith_id = AddUser("smith");
  const int jones_id = AddUser("jones");
  // Protocol and display 1 are smith's, 2 are jones's. The one of jones is published, so that
  // being open to others is shown not to give them the right to add to it.
  for (const char* sql :
       {"INSERT INTO HANGINGPROTOCOLS (HPID, USERNAME, PUBLISHED) VALUES (1, 'smith', 'N')",
        "INSERT INTO HANGINGPROTOCOLS (HPID, USERNAME, PUBLISHED) VALUES (2, 'jones', 'Y')",
        "INSERT INTO HANGINGPROTOCOLDISPLAY (HPID, HPDISPLAYID) VALUES (1, 1)",
        "INSERT INTO HANGINGPROTOCOLDISPLAY (HPID, HPDISPLAYID) VALUES (2, 2)"}) {
    Execute(sql);
  }
  const ServiceConnection smith = LogIn("smith");
  const auto add = [&](const std::string& list, const std::vector<DbParam>& row) {
    return Add(smith, "DisplayProviderService", list, row);
  };
  // The same rows are tried twice, first for smith and then for jones. The matcher is chosen once
  // per round: an empty message for the own rows, a missing right for the others.
  for (const bool own : {true, false}) {
    const int id = own ? 1 : 2;
    const char* name = own ? "smith" : "jones";
    testing::Matcher<std::string> expected = HasSubstr("needs the right");
    if (own) expected = testing::IsEmpty();
    // The new protocols get the numbers 3 and 4, so they can't collide with 1 and 2, which are
    // stored already. Without that a refusal could come from the key and not from the owner.
    EXPECT_THAT(add("HangingProtocolsProvider", {{"HPID", id + 2}, {"USERNAME", name}}), expected);
    // This row names no user, so the right to add it has to be found through its protocol. The
    // layout below is a step further away: display 2 leads to protocol 2, and that leads to jones.
    EXPECT_THAT(add("HangingProtocolSeriesProvider", {{"HPSERIESID", id}, {"HPID", id}}), expected);
    EXPECT_THAT(add("HangingProtocolLayoutProvider",
                    {{"HPDISPLAYID", id}, {"MONITORID", 0}, {"SCREENINDEX", 0}}),
                expected);
    EXPECT_THAT(add("HangingProtocolDisplayPreferredProvider",
                    {{"HPID", id}, {"HPDISPLAYID", id}, {"USERNAME", name}}),
                expected);
    const DbParam user{"USERID", own ? smith_id : jones_id};
    EXPECT_THAT(add("WindowLevelProvider", {user, {"MODALITY", "CT"}, {"PRESET", "Bone"}}),
                expected);
    EXPECT_THAT(add("CombineSeriesProvider", {user, {"MODALITY", "CT"}}), expected);
  }
  // Nor do users get at others' by saying that it is part of their own.
  TZRCDSModule module(smith, "DisplayProviderService");
  TZRClientDataSet displays(&module, "HangingProtocolDisplayProvider");
  displays.Open();
  // The list can show displays of both protocols, so the own one is looked up and not taken for
  // granted as the first.
  ASSERT_TRUE(displays.Locate({"HPID"}, {1}));
  displays.Set("VIEWBOXROWS", 3);
  EXPECT_EQ(displays.ApplyUpdates(), 0);
  // The claimed row keeps HPID 1, which is smith's, but gives display 2, which belongs to protocol
  // 2. The server must look up what display 2 is really part of and not trust the HPID that came
  // with it.
  DataRow claimed = Claim(displays, "HPDISPLAYID", 2);
  claimed.Set("VIEWBOXROWS", 4);
  EXPECT_THROW(Write(smith, "DisplayProviderService", "HangingProtocolDisplayProvider",
                     {.columns = displays.Data().columns, .rows = {claimed}}),
               std::exception);
  // The 3 comes from display 1 alone. Had the claimed row been written, display 2 would add its 4
  // and the sum would be 7.
  EXPECT_EQ(Number("SELECT SUM(VIEWBOXROWS) FROM HANGINGPROTOCOLDISPLAY"), 3);
}

TEST_F(ServiceTest, ANewProtocolIsEditedByTheKeyThatItWasGiven) {
  TZRCDSModule module(LogIn("admin"), "DisplayProviderService");
  TZRClientDataSet protocols(&module, "HangingProtocolsProvider");
  protocols.Open();
  protocols.Append();
  protocols.Set("USERNAME", "admin");
  // No HPID was set, so the server gives one while it saves. The data set must take that number
  // over, since the next update has to find this row by it and nothing is read again in between.
  EXPECT_EQ(protocols.ApplyUpdates(), 0);
  protocols.Set("HANGINGNAME", "Chest");
  EXPECT_EQ(protocols.ApplyUpdates(), 0);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM HANGINGPROTOCOLS WHERE HANGINGNAME = 'Chest'"), 1);
}

TEST_F(ServiceTest, ReportsReferToImagesWithoutFrames) {
  Execute("INSERT INTO GENERALSERIES (SERIESINSTANCEUID) VALUES ('1.1')");
  Execute("INSERT INTO SERIESOBJECTS (SOPINSTANCEUID, SERIESINSTANCEUID) VALUES ('1.1.1', '1.1')");
  // The row says nothing of a frame, and the image that it refers to, 1.1.2, isn't among the
  // objects stored above. Neither may keep the reference from being saved.
  EXPECT_EQ(Add(LogIn("admin"), "DicomSRDBProviderService", "RefSeriesObjectsMappingProvider",
                {{"SOPINSTANCEUID", "1.1.1"}, {"REFSOPINSTANCEUID", "1.1.2"}}),
            "");
}

TEST_F(ServiceTest, WhatAListHoldsTwiceCanBeCorrected) {
  TZRCDSModule module(LogIn("admin"), "PatientProviderService");
  TZRClientDataSet suffixes(&module, "SuffixProvider");
  Execute("DELETE FROM NAMESUFFIX");
  // The three rows hold the same suffix, so a statement that looks for them by that value would
  // hit all of them at once.
  for (int i = 0; i < 3; ++i) Execute("INSERT INTO NAMESUFFIX (SUFFIX) VALUES ('IV')");
  suffixes.Open();
  // Delete leaves the data set at another of the equal rows, and that one is renamed. Both changes
  // go in one update, and each must touch a single row: of three IV one is deleted, one becomes V
  // and one stays.
  suffixes.Delete();
  suffixes.Set("SUFFIX", "V");
  EXPECT_EQ(suffixes.ApplyUpdates(), 0);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM NAMESUFFIX WHERE SUFFIX = 'IV'"), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM NAMESUFFIX WHERE SUFFIX = 'V'"), 1);
}

TEST_F(ServiceTest, DisplaysKeepTheirGroupOfMonitors) {
  Execute("INSERT INTO HANGINGPROTOCOLS (HPID, HANGINGNAME) VALUES (1, 'Chest')");
  Execute(
      "INSERT INTO HANGINGPROTOCOLDISPLAY (HPID, HPDISPLAYID, GROUPNAME)"
      " VALUES (1, 1, '2 MONITORS')");
  // The group is renamed by plain SQL, past the services, so the database itself has to carry the
  // new name over to the displays. The join below finds nothing if the display still says 2
  // MONITORS.
  Execute(
      "UPDATE HANGINGPROTOCOLDISPLAYGROUP SET GROUPNAME = 'DESK' WHERE GROUPNAME = '2 MONITORS'");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM HANGINGPROTOCOLDISPLAY"
                   " JOIN HANGINGPROTOCOLDISPLAYGROUP USING (GROUPNAME)"),
            1);
  // The refusal comes from the database too, and it names the protocol by its HANGINGNAME so that
  // a person can tell where the group is used.
  EXPECT_THAT([] { Execute("DELETE FROM HANGINGPROTOCOLDISPLAYGROUP WHERE GROUPNAME = 'DESK'"); },
              ThrowsMessage<std::exception>(HasSubstr("in use by the hanging protocol Chest")));
}

// What the database refuses of a list doesn't keep the others from being saved.
TEST_F(ServiceTest, ImagesHaveOneCompressionSetting) {
  const ServiceConnection admin = LogIn("admin");
  // Each case gives the second of three settings. The first one repeats the setting before it and
  // is a key violation. A preset of 17 characters and a blank one are refused for other reasons
  // and share the general status.
  const struct {
    const char* modality;
    std::string preset;
    TDBResultStatus status;
  } refusals[] = {{"XX", "High", TDBResultStatus::dbrsKeyViolation},
                  {"ZZ", std::string(17, 'H'), TDBResultStatus::dbrsUnknownDBError},
                  {"ZZ", " ", TDBResultStatus::dbrsUnknownDBError}};
  for (const auto& [modality, preset, status] : refusals) {
    // What the round before saved would otherwise collide with XX and YY, and more than the middle
    // setting would be refused.
    Execute("DELETE FROM COMPRESSIONSETTINGS");
    TCompressionSettingsInfoList settings, saved, refused;
    IntArray keys;
    TDBPostResultInfo result;
    const auto add = [&](const std::string& of, const std::string& name) {
      TCompressionSettingsInfo& setting = settings.Add();
      // The size is read after Add, so the new settings are numbered -1, -2 and -3. That is how
      // the refused one is recognised below as the middle one, -2.
      setting.EntryID = -static_cast<int>(settings.size());
      setting.Preset = name;
      setting.Modality = of;
      setting.BodyPart = "%";
    };
    add("XX", "High");
    add(modality, preset);
    add("YY", "High");
    CoAdminProviderService(admin).PostCompressionSettingsList(settings, {}, saved, refused, keys,
                                                              result);
    EXPECT_EQ(result.Status, status);
    EXPECT_EQ(saved.size(), 2U);
    ASSERT_EQ(refused.size(), 1U);
    EXPECT_EQ(refused[0].EntryID, -2);

    settings = saved;
    // XX and YY change places. Written one after the other, the first would for a moment be the
    // same as the second that is still stored, so the service has to save the pair in a way that
    // doesn't trip over this.
    std::swap(settings[0].Modality, settings[1].Modality);
    CoAdminProviderService(admin).PostCompressionSettingsList(settings, {}, saved, refused, keys,
                                                              result);
    EXPECT_EQ(result.ErrorMessage, "") << "they exchange what they are for";
  }
}

TEST_F(ServiceTest, SeriesAreCombinedByTheNamesOfWhatTheyShow) {
  const ServiceConnection admin = LogIn("admin");
  const auto add = [&](const char* modality) {
    return Add(admin, "DisplayProviderService", "CombineSeriesProvider",
               {{"USERID", -1}, {"MODALITY", modality}, {"BODYPARTEXAMINED", "CHEST"}});
  };
  EXPECT_EQ(add("CT"), "");
  // A name that isn't known has to be refused with that name in the message. Saved without its
  // modality, the rule would apply to others than it was meant for.
  EXPECT_THAT(add("none"), HasSubstr("none"));

  TZRCDSModule module(admin, "DisplayProviderService");
  TZRClientDataSet rules(&module, "CombineSeriesProvider");
  ASSERT_TRUE(rules.Open({{"USERID", -1}}));
  EXPECT_EQ(rules.Data().rows.size(), 1U);
  EXPECT_EQ(rules->AsString("MODALITY"), "CT");
  rules.Set("MODALITY", "CR");
  EXPECT_EQ(rules.ApplyUpdates(), 0);
  // Reading again shows what the database holds and not what the data set remembers. The body part
  // must survive, although only the modality was changed.
  rules.Refresh();
  EXPECT_EQ(rules->AsString("MODALITY"), "CR");
  EXPECT_EQ(rules->AsString("BODYPARTEXAMINED"), "CHEST");

  EXPECT_EQ(Add(admin, "DisplayProviderService", "CombineSeriesProvider",
                {{"USERID", -1}, {"MODALITY", "MR"}}),
            "");
  // Two rules are left here: CR with CHEST, and MR without a body part. Removing the modality has
  // to take the second with it and removing the body part the first. Emptying their columns
  // instead would leave rules without a limit.
  Execute("DELETE FROM MODALITIES WHERE MODALITYNAME = 'MR'");
  Execute("DELETE FROM BODYPARTS WHERE BODYPARTNAME = 'CHEST'");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM COMBINESERIES"), 0) << "they would count for all";
}

TEST_F(ServiceTest, StationsMapTheSameFieldEachInItsWay) {
  // Both stations get the same source and destination tags, so these don't identify a mapping.
  // Just the SERVICEID tells the two rows apart.
  for (const std::string station : {"801", "802"}) {
    Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (" + station + ", '" +
            station + "')");
    Execute("INSERT INTO FIELDMAPPING (SERVICEID, SOURCETAG, DESTTAG, DELETESOURCE) VALUES (" +
            station + ", '00080050', '00200010', 'N')");
  }
  TZRCDSModule module(LogIn("admin"), "ReceiveServiceProviderService");
  TZRClientDataSet mappings(&module, "DicomFieldMappingProvider");
  ASSERT_TRUE(mappings.Open({{"SERVICEID", 801}}));
  // If the update looked for the row by its tags alone, it would change the mapping of 802 too.
  // The deletion below is held to the same rule and must leave 802 behind.
  mappings.Set("DELETESOURCE", "Y");
  EXPECT_EQ(mappings.ApplyUpdates(), 0);
  EXPECT_EQ(Number("SELECT SERVICEID FROM FIELDMAPPING WHERE DELETESOURCE = 'Y'"), 801);
  mappings.Delete();
  EXPECT_EQ(mappings.ApplyUpdates(), 0);
  EXPECT_EQ(Number("SELECT SERVICEID FROM FIELDMAPPING"), 802);
}

TEST_F(ServiceTest, AdministratorsSeeHowOftenUsersAreLoggedIn) {
  AddUser("smith");
  AddUser("jones");
  // One user logs in twice, and these have to count as two sessions. Jones never logs in but must
  // still be on the list with 0, so the count can't come from a join that drops users without
  // sessions.
  const ServiceConnection first = LogIn("smith"), second = LogIn("smith");
  TZRCDSModule module(LogIn("admin"), "AdminProviderService");
  TZRClientDataSet users(&module, "UserListDisplayProvider");
  users.Open();
  for (const auto& [user, sessions] : std::map<std::string, int>{{"smith", 2}, {"jones", 0}}) {
    ASSERT_TRUE(users.Locate({"USERNAME"}, {user}));
    EXPECT_EQ(users->AsInteger("NUMSESSIONS"), sessions) << user;
  }
}

// They have a column for its name, and older screens none for its key.
TEST_F(ServiceTest, ListsOfUsersNameTheirGroup) {
  AddUser("smith");
  // The group had the same name as the user. Renaming it makes sure that the list shows the name
  // of the group and not that of the user.
  Execute("UPDATE GROUPLIST SET GROUPNAME = 'READERS' WHERE GROUPNAME = 'smith'");
  const ServiceConnection admin = LogIn("admin");
  const std::string service = "AdminProviderService", list = "UserListDisplayProvider";
  TZRCDSModule module(admin, service);
  TZRClientDataSet users(&module, list);
  users.Open();
  ASSERT_TRUE(users.Locate({"USERNAME"}, {"smith"}));
  EXPECT_EQ(users->AsString("GROUPNAME"), "READERS");
  // Just the name is written, as a screen without the key would do. The service has to find the
  // GROUPID that belongs to it.
  users.Set("GROUPNAME", "ADMINISTRATORS");
  EXPECT_EQ(users.ApplyUpdates(), 0);
  EXPECT_EQ(Number("SELECT COUNT(DISTINCT GROUPID) FROM USERLIST WHERE USERID > 0"), 1);

  const auto add = [&](const char* user, const char* group) {
    return Add(
        admin, service, list,
        {{"USERNAME", user}, {"USERPASSWORD", TestDatabase::kPassword}, {"GROUPNAME", group}});
  };
  // None of these rows gives a role. An unknown group is refused as such. READERS exists but the
  // role is still missing, while for ADMINISTRATORS the same row is enough.
  EXPECT_THAT(add("jones", "none"), HasSubstr("no such group"));
  EXPECT_THAT(add("jones", "READERS"), HasSubstr("needs a name, a group and a role"));
  EXPECT_EQ(add("jones", "ADMINISTRATORS"), "");
  // Logging in proves that the password was stored in a form that a login accepts, and not merely
  // that the row was saved.
  LogIn("jones");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SESSIONS WHERE USERNAME = 'jones'"), 1);

  // Jones was added through another data set, so this one is read again before it is used. The
  // refused deletion is counted as one row and doesn't throw.
  users.Refresh();
  ASSERT_TRUE(users.Locate({"USERNAME"}, {"admin"}));
  users.Delete();
  EXPECT_EQ(users.ApplyUpdates(), 1) << "nobody deletes the own account";
}

TEST_F(ServiceTest, MachinesAreFoundHoweverTheirNameWasTyped) {
  const ServiceConnection admin = LogIn("admin");
  EXPECT_EQ(Add(admin, "PushProviderService", "ClientMachineListProvider",
                {{"CLIENTMACHINENAME", "Desk7"}, {"CLIENTTYPE", 0}, {"LOCATION", "here"}}),
            "");
  const auto machine = CoCacheDistributionService(admin).GetClientMachineItem("Desk7");
  ASSERT_TRUE(machine);
  EXPECT_EQ(machine->Location, "here");
  Execute("INSERT INTO CONNECTIONPATHS VALUES ('P')");
  // This row is written past the services and in mixed case, yet the query looks for DESK7. The
  // database itself turns the name into capitals, so paths and machines can be matched whatever
  // was typed.
  Execute("INSERT INTO CONNECTIONPATHDETAILS VALUES ('P', 1, 0, 'Desk7')");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONNECTIONPATHDETAILS WHERE CONNECTIONITEMNAME = 'DESK7'"),
            1);
}

TEST_F(ServiceTest, DocumentsKeepTheirTypes) {
  Execute("INSERT INTO DOCUMENTTYPE (DOCTYPEID, DOCTYPENAME) VALUES (7, 'LETTER')");
  Execute("INSERT INTO TEMPLATES (INTERNALTEMPLATEID, DOCTYPEID) VALUES (1, 7)");
  TZRCDSModule module(LogIn("admin"), "DBUpdateProviderService");
  TZRClientDataSet types(&module, "DocumentTypeProvider");
  // Each call opens the list, tries one deletion and closes it again. Closing drops a deletion
  // that was refused, so the next call starts from what is stored.
  const auto remove = [&](int type) {
    types.Open();
    EXPECT_TRUE(types.Locate({"DOCTYPEID"}, {type}));
    types.Delete();
    const int refused = types.ApplyUpdates();
    types.Close();
    return refused == 0;
  };
  EXPECT_FALSE(remove(90003)) << "messages are filed under it";
  // Type 7 is held by the template alone, so it can go as soon as the templates are gone.
  EXPECT_FALSE(remove(7));
  Execute("DELETE FROM TEMPLATES");
  EXPECT_TRUE(remove(7));
}

TEST_F(ServiceTest, ModalitiesAndBodyPartsStayThatKindsOfExamsHave) {
  // Fixed numbers let one row in STUDYTYPES refer to both the modality and the body part, so the
  // same two statements serve both lists.
  Execute("UPDATE MODALITIES SET MODALITYID = 901 WHERE MODALITYNAME = 'CT'");
  Execute("UPDATE BODYPARTS SET BODYPARTID = 902 WHERE BODYPARTNAME = 'CHEST'");
  TZRCDSModule module(LogIn("admin"), "AdminProviderService");
  for (const auto& [list, column, name] : {std::tuple("ModalityValuesProvider", "MODKEY", "CT"),
                                           {"BodyPartsProvider", "NAME", "CHEST"}}) {
    TZRClientDataSet names(&module, list);
    for (const bool is_used : {true, false}) {
      Execute(is_used ? "INSERT INTO STUDYTYPES (INTERNALSTUDYTYPEID, MODALITYID, BODYPARTID)"
                        " VALUES (7, 901, 902)"
                      : "DELETE FROM STUDYTYPES");
      // For CT the two rounds are "CT", which stands for deleting the row, and "OTHER CT", which
      // renames it. Both would take away a name that a kind of exam uses, so each must be refused
      // while that exists.
      for (const std::string& kept : {std::string(name), "OTHER " + std::string(name)}) {
        names.Open();
        ASSERT_TRUE(names.Locate({column}, {name}));
        kept == name ? names.Delete() : names.Set(column, kept);
        EXPECT_EQ(names.ApplyUpdates(), is_used ? 1 : 0) << kept;
        names.Close();
        // Once nothing uses the name the deletion succeeds. The row is then gone, and looking it
        // up again for the renaming would fail.
        if (!is_used) break;
      }
    }
  }
}

TEST_F(ServiceTest, StatusesStayThatOthersName) {
  TZRCDSModule module(LogIn("admin"), "StatusProviderService");
  TZRClientDataSet statuses(&module, "StatusQueryProvider");
  statuses.Open();
  // The list stays open between the calls. CancelUpdates takes back a refused deletion, so that
  // the same status can be found and tried again.
  const auto remove = [&](int number) {
    EXPECT_TRUE(statuses.Locate({"STATUSORDER"}, {number}));
    statuses.Delete();
    const int refused = statuses.ApplyUpdates();
    statuses.CancelUpdates();
    return refused == 0;
  };
  const int started = Configuration().System().StartedStatus.GetValue();
  EXPECT_FALSE(remove(started));
  Execute("INSERT INTO STUDYSTATUSVALUES (STATUSORDER, STATUS) VALUES (101, 'OWN')");
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (7, 'CT')");
  Execute("INSERT INTO RECEIVESERVICE (SERVICEID, STATUSORDER) VALUES (7, 101)");
  // Status 101 was inserted by SQL after the list was opened, so it isn't found before a refresh.
  statuses.Refresh();
  EXPECT_FALSE(remove(101));
  // The station moves on to another status, which frees 101 from this use. In this way each
  // refusal in the test has a single cause: first the station, then the finishing rule, then the
  // routing rule.
  Execute("UPDATE RECEIVESERVICE SET STATUSORDER = 120");
  Execute(
      "INSERT INTO FINISHSTATUS (USERS, STARTSTATUSORDER, FINISHSTATUSORDER)"
      " VALUES ('READER', 100, 101)");
  EXPECT_FALSE(remove(101));
  Execute("DELETE FROM FINISHSTATUS WHERE FINISHSTATUSORDER = 101");
  Execute("INSERT INTO ROUTINGLIST (RULEID, STATUSORDER) VALUES ('R', 101)");
  EXPECT_FALSE(remove(101));
  Execute("DELETE FROM ROUTINGLIST");
  EXPECT_TRUE(remove(101));
}

TEST_F(ServiceTest, FiltersAndSearchesForPriorsFollowTheNamesOfStatuses) {
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (7, 'CT')");
  Execute("INSERT INTO RECEIVESERVICE (SERVICEID, STATUSQUERYFILTER) VALUES (7, 'READ')");
  // Each call stores the tags, renames READ to DONE, reads what became of the tags and renames the
  // status back. The calls therefore all start from the same names.
  const auto search = [](const std::string& tags) {
    Execute("UPDATE OR INSERT INTO QUERYMODELDEFS (MODELID, QUERYTAGS) VALUES (1, :TAGS)",
            {{"TAGS", tags}});
    Execute("UPDATE STUDYSTATUSVALUES SET STATUS = 'DONE' WHERE STATUS = 'READ'");
    const std::string renamed = ReadRows(*BorrowConnection(*GetADODBPool()),
                                         "SELECT QUERYTAGS FROM QUERYMODELDEFS WHERE MODELID = 1");
    Execute("UPDATE STUDYSTATUSVALUES SET STATUS = 'READ' WHERE STATUS = 'DONE'");
    return renamed;
  };
  EXPECT_EQ(search("PatientID,Status:READ,StudyDate:52"), "PatientID,Status:DONE,StudyDate:52");
  // A tag can list several values, divided by a backslash, and a name that isn't the first must be
  // found too.
  EXPECT_EQ(search(R"(Status:SIGNED\READ)"), R"(Status:SIGNED\DONE)");
  // READY merely begins with READ, and the second READ stands under another tag. A plain
  // replacement of text would spoil both.
  EXPECT_EQ(search("Status:READY,StudyDescription:READ"), "Status:READY,StudyDescription:READ");
  Execute("UPDATE STUDYSTATUSVALUES SET STATUS = 'DONE' WHERE STATUS = 'READ'");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM RECEIVESERVICE WHERE STATUSQUERYFILTER = 'DONE'"), 1);

  // Two can exchange their names.
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (8, 'MR')");
  Execute("INSERT INTO RECEIVESERVICE (SERVICEID, STATUSQUERYFILTER) VALUES (8, 'SIGNED')");
  // After this line both statuses are called SIGNED. Following names alone would now put both
  // filters on SIGNED and the next line would move both to DONE. That two different names remain
  // shows that each filter kept to its own status.
  Execute("UPDATE STUDYSTATUSVALUES SET STATUS = 'SIGNED' WHERE STATUSORDER = 180");
  Execute("UPDATE STUDYSTATUSVALUES SET STATUS = 'DONE' WHERE STATUSORDER = 200");
  EXPECT_EQ(Number("SELECT COUNT(DISTINCT STATUSQUERYFILTER) FROM RECEIVESERVICE"), 2);
}

// Whatever is saved together.
TEST_F(ServiceTest, FiltersKeepTheirStatusesWhenTheseExchangeNames) {
  // Each station gets the number of the status that its filter names. This ties a filter to its
  // status whatever the names become, and the join below relies on it.
  for (const std::string status : {"120", "180", "200"}) {
    Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (" + status + ", " + status +
            ")");
    Execute(
        "INSERT INTO RECEIVESERVICE (SERVICEID, STATUSQUERYFILTER)"
        " SELECT STATUSORDER, STATUS FROM STUDYSTATUSVALUES WHERE STATUSORDER = " +
        status);
  }
  Execute("INSERT INTO QUERYMODELDEFS (MODELID, QUERYTAGS) VALUES (1, 'Status:READ\\LATER')");
  TZRCDSModule module(LogIn("admin"), "StatusProviderService");
  TZRClientDataSet statuses(&module, "StatusQueryProvider");
  // The rounds hold exchanges of two and circles of three, each in both directions, since the
  // order in which the rows are written could decide whether a filter is carried along twice.
  for (const std::vector<int>& round :
       {std::vector{180, 200}, {200, 180}, {120, 180, 200}, {200, 180, 120}}) {
    statuses.Open();
    std::vector<std::string> names;
    for (const int status : round) {
      ASSERT_TRUE(statuses.Locate({"STATUSORDER"}, {status}));
      names.push_back(statuses->AsString("STATUS"));
    }
    // Each status takes the name of the next one in the round and the last takes that of the
    // first. With 120, 180 and 200 this means that 120 gets the name of 180, 180 that of 200 and
    // 200 that of 120.
    std::ranges::rotate(names, names.begin() + 1);
    for (std::size_t i = 0; i < round.size(); ++i) {
      ASSERT_TRUE(statuses.Locate({"STATUSORDER"}, {round[i]}));
      statuses.Set("STATUS", names[i]);
    }
    // The new names go in a single update, so names are held twice while it runs. It must neither
    // be refused for that nor mix up the filters.
    EXPECT_EQ(statuses.ApplyUpdates(), 0);
    statuses.Close();
    EXPECT_EQ(Number("SELECT COUNT(*) FROM RECEIVESERVICE R JOIN STUDYSTATUSVALUES V"
                     " ON V.STATUSORDER = R.SERVICEID AND V.STATUS = R.STATUSQUERYFILTER"),
              3);
    // The stored search began with the name of status 180, so it must now hold whatever 180 is
    // called. LATER isn't one of the exchanged names and has to stay untouched.
    EXPECT_EQ(Number("SELECT COUNT(*) FROM QUERYMODELDEFS JOIN STUDYSTATUSVALUES"
                     " ON QUERYTAGS = 'Status:' || STATUS || '\\LATER' WHERE STATUSORDER = 180"),
              1);
  }

  // Two statuses share a name here. The block that follows takes it from both and then gives it to
  // status 80, all in one statement, and afterwards 80 must be the single one that has it.
  Execute("UPDATE STUDYSTATUSVALUES SET STATUS = 'TWICE' WHERE STATUSORDER IN (180, 200)");
  Execute(
      "EXECUTE BLOCK AS BEGIN"
      " UPDATE STUDYSTATUSVALUES SET STATUS = 'ARRIVED' WHERE STATUSORDER = 180;"
      " UPDATE STUDYSTATUSVALUES SET STATUS = 'ORDERED' WHERE STATUSORDER = 200;"
      " UPDATE STUDYSTATUSVALUES SET STATUS = 'TWICE' WHERE STATUSORDER = 80; END");
  EXPECT_EQ(Number("SELECT STATUSORDER FROM STUDYSTATUSVALUES WHERE STATUS = 'TWICE'"), 80);
}

TEST_F(ServiceTest, SettingsFollowTheNumbersOfStatuses) {
  // The database knows which settings these are, and what they begin with.
  std::map<std::string, std::int32_t> declared;
  // The values are collected before any status is moved, since moving one changes the settings.
  // Those that don't hold a whole number can't name a status order and are left out.
  for (const DeclaredSetting& setting : Configuration().Module().Declared()) {
    const SettingValue value = setting.Value();
    if (const auto* number = std::get_if<std::int32_t>(&value)) declared[setting.Item] = *number;
  }
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  DbStatement known(*connection, "SELECT ITEM, DEFAULTVALUE FROM STATUSSETTINGS");
  known.Open();
  while (known.Fetch()) {
    const std::string item = known[0].AsString();
    // This has to come before the comparison, because looking up a missing item in the map would
    // create it with 0.
    ASSERT_TRUE(declared.contains(item)) << item;
    EXPECT_EQ(declared[item], known[1].AsInteger()) << item;
  }

  const int ordered = Configuration().System().OrderedStatusValue.GetValue();
  const ServiceConnection admin = LogIn("admin");
  // The status moves up one place and its neighbour takes the number that became free. So one
  // setting follows to 30, and the other, which named the neighbour, now has the old number.
  CoStatusProviderService(admin).UpdateStatus(1, ordered);
  EXPECT_EQ(Configuration().System().OrderedStatusValue.GetValue(), 30);
  EXPECT_EQ(Configuration().System().DefaultNewStudyStatusOrder.GetValue(), ordered);

  // The same call runs four times at once, so the moves compete for the same rows. None of them
  // may fail because of the others.
  const auto move = [&](int) { CoStatusProviderService(admin).UpdateStatus(1, ordered); };
  EXPECT_THAT(AtOnce(4, move), testing::IsEmpty());
}

TEST_F(ServiceTest, AStatusMovesWhileAnExamGetsIt) {
  const ServiceConnection admin = LogIn("admin");
  const LentConnection arrival = BorrowConnection(*GetADODBPool());
  // The waits let the commit fall at different moments of the move, from almost at once to long
  // after it began. They also serve as UIDs, so each round adds its own exam.
  for (const int wait : {4, 8, 300}) {
    arrival->BeginTrans();
    DbStatement(*arrival,
                "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, STATUSORDER) VALUES (:UID, 120)")
        .Execute({{"UID", std::to_string(wait)}});
    {
      // The exam is stored but not committed when the move starts, so the move can't see it yet.
      // The thread is joined at the end of this block, which makes sure that the commit is done
      // before the exams are counted.
      const std::jthread arriving([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(wait));
        arrival->CommitTrans();
      });
      CoStatusProviderService(admin).UpdateStatus(1, 120);
    }
    // Status 120 has become 130, and the exam that arrived under the old number must have come
    // along. The exams of earlier rounds are counted too.
    EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE STATUSORDER <> 130"), 0) << wait;
    // Moving 130 back down restores 120 for the next round, which inserts its exam with that
    // number again.
    CoStatusProviderService(admin).UpdateStatus(-1, 130);
  }
}

TEST_F(ServiceTest, SettingsFollowTheNamesOfGroups) {
  // The database knows which settings name groups and roles, and what they begin with.
  std::map<std::string, std::string> declared;
  for (const DeclaredSetting& setting : Configuration().Module().Declared()) {
    const SettingValue value = setting.Value();
    if (const auto* text = std::get_if<std::string>(&value)) declared[setting.Item] = *text;
  }
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  DbStatement known(*connection, "SELECT ITEM, DEFAULTVALUE FROM PLAYERSETTINGS");
  for (known.Open(); known.Fetch();) {
    EXPECT_EQ(declared[known[0].AsString()], known[1].AsString()) << known[0].AsString();
  }

  IZRString& setting = Configuration().System().RefPhysicianDefaultGroup;
  // The setting names a group that has to exist before it can be renamed, so one is added under
  // the name that the setting has now.
  Execute("INSERT INTO GROUPLIST (GROUPNAME) VALUES (:NAME)", {{"NAME", setting.GetValue()}});
  TZRCDSModule module(LogIn("admin"), "AdminProviderService");
  TZRClientDataSet groups(&module, "GroupListDisplayProvider");
  groups.Open();
  for (const char* name : {"SENDERS", "FRIENDS"}) {
    // The group is looked up by what the setting says at that moment. The second round works only
    // if the setting followed the first, and it shows that names other than the initial one are
    // followed as well.
    ASSERT_TRUE(groups.Locate({"GROUPNAME"}, {setting.GetValue()}));
    groups.Set("GROUPNAME", name);
    EXPECT_EQ(groups.ApplyUpdates(), 0);
    EXPECT_EQ(setting.GetValue(), name);
  }
}

TEST_F(ServiceTest, ListsTakeNewRowsAlsoAfterOthersCameWithTheirOwnNumbers) {
  // The three groups take the next numbers without asking the generator. If it last gave 10, they
  // are 11, 12 and 13, and the next number handed out must be 14.
  const int last = Number("SELECT RESULT FROM GEN_GROUPID");
  for (int i = 1; i <= 3; ++i) {
    Execute("INSERT INTO GROUPLIST (GROUPID, GROUPNAME) VALUES (:ID, 'imported ' || :NUMBER)",
            {{"ID", last + i}, {"NUMBER", std::to_string(i)}});
  }
  const auto add = [&](const char* name) {
    return Add(LogIn("admin"), "AdminProviderService", "GroupListDisplayProvider",
               {{"GROUPNAME", name}});
  };
  EXPECT_EQ(Number("SELECT RESULT FROM GEN_GROUPID"), last + 4) << "for forms that ask first";
  EXPECT_EQ(add("new"), "");
  // The second group of this name has to be refused for its name, with a sentence for people. A
  // clash of numbers would have shown up in the line before.
  EXPECT_THAT(add("new"), "There is already such an entry.");

  // A form may send a negative number for a row that is new. The server has to replace it with a
  // real one, so no group may be stored below -1.
  EXPECT_EQ(Add(LogIn("admin"), "AdminProviderService", "GroupListDisplayProvider",
                {{"GROUPID", -5}, {"GROUPNAME", "newer"}}),
            "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM GROUPLIST WHERE GROUPID < -1"), 0);
}

TEST_F(ServiceTest, ListsThatOthersChooseFromTakeNoBlankNames) {
  for (const auto& [list, column] : {std::pair("GroupListDisplayProvider", "GROUPNAME"),
                                     {"ModalityValuesProvider", "MODKEY"},
                                     {"BodyPartsProvider", "NAME"}}) {
    // The name is a single space, which is neither null nor empty, and it still has to count as
    // missing.
    EXPECT_EQ(Add(LogIn("admin"), "AdminProviderService", list, {{column, " "}}),
              "An entry needs a name");
  }
  // Here the row sets no column at all, which is refused with a message of its own.
  EXPECT_EQ(Add(LogIn("admin"), "DisplayProviderService", "FilmSizeProvider", {}),
            "The new entry is empty");
}

TEST_F(ServiceTest, ListsOfStationsCheckWhatTheirFormChecks) {
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (8, 'MR')");
  Execute("INSERT INTO RECEIVESERVICE (SERVICEID) VALUES (8)");
  Execute(
      "INSERT INTO FIELDMAPPING (SERVICEID, SOURCETAG, DESTTAG) VALUES (8, '00080050', "
      "'00200010')");
  TZRCDSModule module(LogIn("admin"), "ReceiveServiceProviderService");
  // One column is changed in the row at which the list opens, which is why a single station is set
  // up above. There is no try here, so the refusals must come back as counted rows and not as
  // exceptions.
  const auto save = [&](const char* list, const char* column, const DbValue& value) {
    TZRClientDataSet stations(&module, list);
    stations.Open();
    stations.Set(column, value);
    return stations.ApplyUpdates() == 0 ? "" : stations.Data().refusals.front().message;
  };
  // Each case has a value that is refused and one that the same column takes. 65536 is one above
  // the highest port. [1:7] is line and column of the unknown name, as "begin " takes six
  // characters. The refused tags end in the letter O, not in a zero.
  const struct {
    const char *list, *column;
    DbValue refused;
    const char* reason;
    DbValue accepted;
  } cases[] = {
      {"ServiceListProvider", "SERVICENAME", " ", "needs a name", "CT"},
      {"ServiceListProvider", "PORT", 65536, "no port 65536", 104},
      {"ReceiveServiceProvider", "CUSTOMSCRIPT", "begin Nothing; end.", "[1:7]", "begin end."},
      {"DicomReceiveServiceProvider", "CUSTOMSCRIPT", "begin None; end.", "[1:7]", "begin end."},
      {"FieldMappingProvider", "SOURCETAG", "0008103O", "no DICOM tag", "0008,1030"},
      {"FieldMappingProvider", "DESTTAG", "0008103O", "no DICOM tag", "00000000"},
  };
  for (const auto& [list, column, refused, reason, accepted] : cases) {
    EXPECT_THAT(save(list, column, refused), HasSubstr(reason)) << column;
    EXPECT_EQ(save(list, column, accepted), "") << column;
  }
  EXPECT_EQ(save("ServiceListProvider", "CLIENTSECRET", "S3cret"), "");
  // CONTAINING ignores case, so the secret can't be found in any spelling. The test for null is
  // needed as well, since a secret that was silently dropped wouldn't be found either.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERVICELIST WHERE CLIENTSECRET CONTAINING 'S3cret'"
                   " OR CLIENTSECRET IS NULL"),
            0);
}

TEST_F(ServiceTest, ANewStationOnAListCanBeReachedAndSentTo) {
  const ServiceConnection admin = LogIn("admin");
  const char* const service = "SendServiceProviderService";
  EXPECT_EQ(Add(admin, service, "ServiceListProvider", {{"SERVICENAME", "CT"}}), "");
  EXPECT_EQ(Add(admin, service, "ServiceListProvider", {{"SERVICENAME", "MR"}, {"PORT", 11112}}),
            "");
  // The first station came without a port and must have got 104, the second keeps its own. The sum
  // of 11216 checks both.
  EXPECT_EQ(Number("SELECT SUM(PORT) FROM SERVICELIST"), 104 + 11112);
  const int station = Number("SELECT MIN(SERVICEID) FROM SERVICELIST");
  EXPECT_EQ(Add(admin, service, "SendServiceProvider", {{"SERVICEID", station}}), "");
  // The row gave nothing but the station, so the rest has to be filled in on the server. The
  // condition checks one of these values and the result another, as in the queries for the other
  // kinds of service below.
  EXPECT_EQ(Number("SELECT MAXASSOCIATION FROM SENDSERVICE WHERE PATIENTLEVELDOCUMENT = 'Y'"), 2);
  EXPECT_EQ(
      Add(admin, "QueryServiceProviderService", "QueryServiceProvider", {{"SERVICEID", station}}),
      "");
  EXPECT_EQ(Number("SELECT MAXASSOCIATION FROM QUERYSERVICE WHERE USEDICOMGET = 'Y'"), 2);
  EXPECT_EQ(
      Add(admin, "PrintServiceProviderService", "PrintServiceProvider", {{"SERVICEID", station}}),
      "");
  EXPECT_EQ(Number("SELECT MAXROW FROM PRINTSERVICE WHERE BITSPERPIXEL = 8"), 4096);
}

TEST_F(ServiceTest, WhatIsNeededStaysOnItsList) {
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (8, 'MR')");
  Execute("INSERT INTO TRANSMITSTUDYLIST (SERVICEID, STUDYINSTANCEUID) VALUES (8, '1.2')");
  Execute("INSERT INTO DICOMFILMSIZE (FILMSIZEID, FILMSIZE) VALUES (5, '8INX10IN')");
  Execute("INSERT INTO PRINTSERVICE (SERVICEID, FILMSIZEID) VALUES (8, 5)");
  const ServiceConnection admin = LogIn("admin");
  // This deletes the row at which the list opens, so each list is set up with the one row that
  // matters. The message is returned as Add does it, but an exception would fail the test.
  const auto remove = [&](const std::string& service, const std::string& list) {
    TZRCDSModule module(admin, service);
    TZRClientDataSet rows(&module, list);
    rows.Open();
    rows.Delete();
    return rows.ApplyUpdates() == 0 ? "" : rows.Data().refusals.front().message;
  };
  // Both lists show the same stations, and the check has to hold whichever of them is used.
  for (const char* list : {"ServiceListProvider", "UserFacilityMapFilteredServiceListProvider"}) {
    EXPECT_THAT(remove("DicomServiceProviderService", list),
                HasSubstr("in use by studies to be sent"));
  }
  // The film size is used by the printer settings of station 8, and the message gives the name of
  // that station. Two lists offer the film sizes, and both must refuse.
  EXPECT_THAT(remove("DICOMFilmSetup", "FilmSetupProvider"), HasSubstr("in use by MR"));
  EXPECT_THAT(remove("DisplayProviderService", "FilmSizeProvider"), HasSubstr("in use by MR"));
  // The first reason is removed before the second is put in place, so the next refusal can only
  // come from the queue of copies.
  Execute("DELETE FROM TRANSMITSTUDYLIST");
  Execute(
      "INSERT INTO REPLICATIONOBJECTQUEUE (SERVICEID, STUDYINSTANCEUID, SOPINSTANCEUID)"
      " VALUES (8, '1.2', '1.2.3')");
  EXPECT_THAT(remove("DicomServiceProviderService", "ServiceListProvider"),
              HasSubstr("in use by studies to be copied"));
  Execute("DELETE FROM REPLICATIONOBJECTQUEUE");
  EXPECT_EQ(remove("DicomServiceProviderService", "ServiceListProvider"), "");
  // Nothing deleted the printer settings directly. That the film size can go now shows that they
  // went together with the station, so this has to come after the line above.
  EXPECT_EQ(remove("DICOMFilmSetup", "FilmSetupProvider"), "");
}

}  // namespace
}  // namespace station
