/*
 * Checks how typed settings travel through the table of configuration rows to a database and back.
 * Settings are built on a TableSettings, which fixes whose rows they use and how text is stored. A
 * change is visible at once in the table and reaches the database with ApplyUpdates, Refresh or
 * Close. The tests look at both ends: at the setting's value, and at the row in the MemoryTable.
 * They also cover a database that fails, is slow, or holds unusable rows, and several threads at
 * once.
 */
#include "foundation/config/config_table.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "foundation/config/table_settings.h"
#include "platform/registry_store.h"
#include "tests/foundation/config/memory_source.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

class ConfigTableTest : public testing::Test {
 protected:
  void Open(const std::string& user_name = "ANNA") {
    table.Open(std::make_unique<MemorySource>(database), user_name);
  }
  // at() throws for a row that was never written, so a missing row fails the test instead of
  // reading as empty.
  const ConfigRow& Stored(const std::string& user_name, const std::string& item) {
    return database.rows.at({user_name, item});
  }

  // The database comes first so that it is destroyed last: the source inside the table refers to
  // it, and the settings groups below refer to the table.
  MemoryTable database;
  TConfigModule table;
  TableSettings station{table, ConfigUser::System};
  TableSettings station_memo{table, ConfigUser::System, ConfigText::Memo};
  TableSettings station_secret{table, ConfigUser::System, ConfigText::Secret};
  TableSettings user{table, ConfigUser::Current};
};

TEST_F(ConfigTableTest, EachKindHasItsColumn) {
  Open();
  const std::string memo(5000, 'x');
  IZRString(station, "text").SetValue("Größe");
  IZRString(station_memo, "memo").SetValue(memo);
  IZRInteger(station, "integer").SetValue(-7);
  IZRDouble(station, "double").SetValue(0.25);
  IZRBoolean(station, "boolean").SetValue(true);
  IZRPoint(station, "point").SetValue({5, -7});
  IZRStream(station, "stream").SetValue({0, 255});
  // Until now the changes were only in the table; Stored looks into the database.
  table.ApplyUpdates();

  EXPECT_EQ(Stored("SYSTEM", "text").StrValue, "Größe");
  EXPECT_EQ(Stored("SYSTEM", "memo").BlobString, memo);
  EXPECT_EQ(Stored("SYSTEM", "integer").IntValue, -7);
  EXPECT_EQ(Stored("SYSTEM", "double").FloatValue, 0.25);
  EXPECT_EQ(Stored("SYSTEM", "boolean").BoolValue, true);
  EXPECT_EQ(Stored("SYSTEM", "point").StrValue, "5,-7");
  EXPECT_EQ(Stored("SYSTEM", "stream").BlobValue, (std::vector<std::uint8_t>{0, 255}));
  // A point is stored as text and shares its type 1, a memo has a type of its own, and a stream
  // leaves the type unset.
  const std::pair<const char*, std::optional<int>> types[] = {
      {"text", 1},    {"memo", 5},  {"integer", 2},           {"double", 3},
      {"boolean", 4}, {"point", 1}, {"stream", std::nullopt},
  };
  for (const auto& [item, type] : types) EXPECT_EQ(Stored("SYSTEM", item).ValueType, type) << item;

  table.Refresh();
  EXPECT_EQ(IZRString(station, "text").GetValue(), "Größe");
  EXPECT_EQ(IZRString(station_memo, "memo").GetValue(), memo);
  EXPECT_EQ(IZRPoint(station, "point").GetValue(), (TPoint{5, -7}));
  EXPECT_EQ(IZRStream(station, "stream").GetValue().size(), 2);
}

TEST_F(ConfigTableTest, FindsATextInEitherColumn) {
  // Each row fills just one of the two text columns, and both kinds of text setting have to find
  // it there.
  database.Add({.UserName = "SYSTEM", .Item = "long", .BlobString = "text"});
  database.Add({.UserName = "SYSTEM", .Item = "short", .StrValue = "text"});
  Open();
  for (const char* item : {"long", "short"}) {
    EXPECT_EQ(IZRString(station, item).GetValue(), "text") << item;
    EXPECT_EQ(IZRString(station_memo, item).GetValue(), "text") << item;
  }
}

TEST_F(ConfigTableTest, UnusableRowsReadAsDefaultsAndStay) {
  database.Add({.UserName = "SYSTEM", .Item = "low", .IntValue = 0});
  database.Add({.UserName = "SYSTEM", .Item = "point", .StrValue = "5,x"});
  database.Add({.UserName = "SYSTEM", .Item = "empty"});
  Open();
  EXPECT_EQ(IZRInteger(station, "low", 15, {1, 60}).GetValue(), 15);
  EXPECT_EQ(IZRPoint(station, "point", {0, -1}).GetValue(), (TPoint{0, -1}));
  // A row without any value counts as a missing password and gives the default, but for an
  // ordinary text it counts as the empty text.
  EXPECT_EQ(IZRString(station_secret, "empty", "default").GetValue(), "default");
  EXPECT_EQ(IZRString(station, "empty", "default").GetValue(), "");
  EXPECT_EQ(IZRString(station, "missing", "default").GetValue(), "default");
  table.Refresh();
  // Still three rows: reading a default neither adds a row for "missing" nor replaces the 0 that
  // is out of bounds.
  EXPECT_EQ(database.rows.size(), 3u);
  EXPECT_EQ(Stored("SYSTEM", "low").IntValue, 0);
}

TEST_F(ConfigTableTest, PasswordsAreEnciphered) {
  database.Add({.UserName = "SYSTEM", .Item = "old row", .StrValue = "A6Nu"});
  database.Add({.UserName = "SYSTEM", .Item = "Visage Integration Password", .StrValue = "A6Nu"});
  Open();
  // Both rows hold the same text, but the item's name makes the difference: this one is read as it
  // stands, "old row" is deciphered.
  IZRString once_plain(station_secret, "Visage Integration Password");
  EXPECT_EQ(once_plain.GetValue(), "A6Nu") << "though it would make a cipher";
  once_plain.SetValue("new");
  EXPECT_EQ(once_plain.GetValue(), "new");
  IZRString password(station_secret, "SmtpClient Password");
  password.SetValue("geheim, länger als zweiunddreißig Zeichen");
  table.Refresh();
  // Only the absence of the plain words is checked, so the test does not depend on the form of the
  // cipher.
  EXPECT_EQ(Stored("SYSTEM", "SmtpClient Password").StrValue->find("geheim"), std::string::npos);
  EXPECT_EQ(password.GetValue(), "geheim, länger als zweiunddreißig Zeichen");
  EXPECT_EQ(IZRString(station_secret, "old row").GetValue(), "abc");
  password.SetValue("");
  EXPECT_EQ(password.GetValue(), "");
}

TEST_F(ConfigTableTest, PasswordsMayStandThereAsTheyWereTyped) {
  // The first consists of letters and digits alone, like the enciphered "A6Nu" above, so its
  // characters don't show that it is plain.
  const std::string typed[] = {"Welcome1", "Welcome 1", "Welcome-to-the-new-house-of-radiology-1!"};
  for (const std::string& text : typed) {
    database.Add({.UserName = "SYSTEM", .Item = text, .StrValue = text});
  }
  Open();
  for (const std::string& text : typed) {
    EXPECT_EQ(IZRString(station_secret, text).GetValue(), text);
  }
}

TEST_F(ConfigTableTest, UsersHaveTheirOwnRows) {
  database.Add({.UserName = "SYSTEM", .Item = "Default Search", .IntValue = 1});
  database.Add({.UserName = "BERT", .Item = "Default Search", .IntValue = 2});
  Open();
  IZRInteger own(user, "Default Search", 0);
  // ANNA has no row yet, and the 1 of SYSTEM does not stand in for it.
  EXPECT_EQ(own.GetValue(), 0);
  own.SetValue(3);
  table.Close();
  EXPECT_EQ(Stored("ANNA", "Default Search").IntValue, 3);
  EXPECT_EQ(Stored("SYSTEM", "Default Search").IntValue, 1);
  Open("BERT");
  // The same setting object follows the user for whom the table was last opened.
  EXPECT_EQ(own.GetValue(), 2);
  table.Close();

  Open("");  // Nobody is logged in.
  // Without a user there is no row to write to: the 4 is dropped, and the three rows of SYSTEM,
  // BERT and ANNA remain.
  own.SetValue(4);
  EXPECT_EQ(own.GetValue(), 0);
  table.Refresh();
  EXPECT_EQ(database.rows.size(), 3u);
}

TEST_F(ConfigTableTest, TwoSettingsMayShareARow) {
  Open();
  IZRInteger resolution(station, "ActiveFax Cover Page");
  IZRString cover_page(station, "ActiveFax Cover Page");
  cover_page.SetValue("cover.doc");
  // Refreshing between the changes sends them separately, so the second must leave the text column
  // of the row as it was.
  table.Refresh();
  resolution.SetValue(2);
  table.Refresh();
  EXPECT_EQ(cover_page.GetValue(), "cover.doc");
  EXPECT_EQ(resolution.GetValue(), 2);
}

TEST_F(ConfigTableTest, FailuresOfTheDatabaseLoseNothing) {
  database.Add({.UserName = "SYSTEM", .Item = "old", .IntValue = 1});
  Open();
  IZRInteger old(station, "old"), changed(station, "changed"), refused(station, "refused");
  changed.SetValue(2);
  refused.SetValue(3);
  const auto expect_all = [&] {
    EXPECT_EQ(old.GetValue(), 1);
    EXPECT_EQ(changed.GetValue(), 2);
    EXPECT_EQ(refused.GetValue(), 3);
  };
  database.unreachable = true;
  // Refresh does not throw here, unlike opening with an unreachable database, and the changes wait
  // for the next exchange.
  table.Refresh();
  expect_all();
  database.unreachable = false;
  database.refused_item = "refused";
  table.Refresh();
  // One refused change does not hold back the others; it is kept and sent again by Close.
  EXPECT_EQ(Stored("SYSTEM", "changed").IntValue, 2);
  expect_all();
  database.refused_item.clear();
  table.Close();
  EXPECT_EQ(Stored("SYSTEM", "refused").IntValue, 3);
}

// The exchange with the database may take long: settings are read and changed meanwhile.
TEST_F(ConfigTableTest, GoesOnWhileTheDatabaseWorks) {
  Open();
  IZRInteger setting(station, "Maximum Query Records", 50);
  setting.SetValue(60);
  int next = 61;
  // Runs in the middle of each exchange, so the table must not keep settings locked while it calls
  // the source. The first call finds 60 and sets 61, the next finds 61, and so on: an exchange
  // must not overwrite newer changes with what it fetched or sent.
  database.while_working = [&] {
    EXPECT_EQ(setting.GetValue(), next - 1);
    setting.SetValue(next++);
  };
  table.Refresh();
  EXPECT_EQ(setting.GetValue(), next - 1);
  // The callback refers to local variables that die before the fixture does, and Close shall have
  // a last value to write.
  database.while_working = nullptr;
  table.Close();
  EXPECT_EQ(Stored("SYSTEM", "Maximum Query Records").IntValue, next - 1);
}

TEST_F(ConfigTableTest, ThreadsNeverSeeAnOlderValue) {
  Open();
  IZRInteger number(station, "number");
  // The default "0" lets std::stoi work in a reader that comes before the first SetValue; an empty
  // text would make it throw.
  IZRString text(station, "text", "0");
  std::atomic<bool> done{false};
  std::vector<std::thread> readers;
  for (int i = 0; i < 4; ++i) {
    readers.emplace_back([&] {
      // The writer only counts upwards, so a value below the one seen last is an old one that has
      // come back.
      for (int last_number = 0, last_text = 0; !done;) {
        const int next_number = number.GetValue(), next_text = std::stoi(text.GetValue());
        if (next_number < last_number || next_text < last_text) {
          ADD_FAILURE() << next_number << " after " << last_number << ", " << next_text << " after "
                        << last_text;
          return;
        }
        last_number = next_number;
        last_text = next_text;
      }
    });
  }
  for (int i = 1; i < 20'000; ++i) {
    number.SetValue(i);
    text.SetValue(std::to_string(i));
    if (number.GetValue() == i) continue;
    ADD_FAILURE() << number.GetValue() << " instead of " << i;
    // Leaves the loop rather than the test, since the threads still have to be stopped and joined;
    // destroying a joinable std::thread ends the process.
    break;
  }
  done = true;
  for (std::thread& reader : readers) reader.join();
}

TEST_F(ConfigTableTest, FindsItemsByTheirBeginning) {
  // The rows hold no value at all: it is enough that the item exists. The last check fails to find
  // "Other" because that row belongs to SYSTEM.
  database.Add({.UserName = "ANNA", .Item = "Anna's printer\\Print Duplex"});
  database.Add({.UserName = "SYSTEM", .Item = "Other\\Print Duplex"});
  Open();
  EXPECT_TRUE(table.HasItemsStartingWith(ConfigUser::Current, "Anna's printer\\"));
  EXPECT_FALSE(table.HasItemsStartingWith(ConfigUser::Current, "Anna's printer 2"));
  EXPECT_FALSE(table.HasItemsStartingWith(ConfigUser::Current, "Other\\"));
}

TEST_F(ConfigTableTest, InstallationStandsInForMissingRows) {
  const TempFolder folder;
  TZRRegistry key(std::make_shared<RegistryStore>(folder.Path()), RegistryRoot::Machine,
                  R"(\SOFTWARE\Tolvane\PACS\Installation)");
  key.Write("Referring Physician Default Password", std::string("from the installation"));
  TableSettings secret(table, ConfigUser::System, ConfigText::Secret, key);
  IZRString password(secret, "Referring Physician Default Password");
  // The table was never opened, so there is no row and the registry key answers; a value that is
  // set then takes precedence.
  EXPECT_EQ(password.GetValue(), "from the installation");
  password.SetValue("own");
  EXPECT_EQ(password.GetValue(), "own");

  key.Write("Server URL", std::string("https://practice"));
  TableSettings open(table, ConfigUser::System, ConfigText::Short, key);
  IZRString url(open, "Server URL", "none");
  // The setting created last is the last one declared, and its value is the one from the
  // installation rather than the default "none".
  EXPECT_EQ(std::get<std::string>(table.Declared().back().Value()), "https://practice");
}

}  // namespace
}  // namespace station
