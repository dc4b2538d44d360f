/*
 * Checks settings that are kept in the registry, here in files below a temporary folder. A setting
 * is read or changed through one key, then a second key on a new store shows what has really
 * reached the files. The machine's settings are tested for their forms, bounds and defaults. The
 * user's seeded settings also take their first value from the machine's key.
 */
#include "foundation/config/registry_settings.h"

#include <gtest/gtest.h>

#include "platform/registry_store.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

constexpr const char* kPath = R"(\SOFTWARE\Tolvane\PACS\Server)";

class RegistrySettingsTest : public testing::Test {
 protected:
  // Each call sees the files as a new process does.
  TZRRegistry Key(RegistryRoot root, TZRRegistryView view = rv64Bit) const {
    return TZRRegistry(std::make_shared<RegistryStore>(folder.Path()), root, kPath, view);
  }
  void WriteMachine(const std::string& content) const {
    WriteWholeFile(folder / "machine.reg", "Windows Registry Editor Version 5.00\n\n" + content);
  }

  TempFolder folder;
  // The machine's key uses the 64-bit view and the user's the 32-bit one, as the tests of seeding
  // need to cross from one to the other.
  TZRRegistry machine = Key(RegistryRoot::Machine);
  TZRRegistry user = Key(RegistryRoot::User, rv32Bit);
  RegistrySettings machine_key{machine};
  SeededRegistrySettings seeded_key{user};
};

TEST_F(RegistrySettingsTest, EveryKindComesBack) {
  const auto round_trip = [&]<class T>(const T& value) {
    Setting<T>(machine_key, "value").SetValue(value);
    // There is no Flush before this, so SetValue alone must have brought the value into the file.
    RegistrySettings other(Key(RegistryRoot::Machine));
    EXPECT_EQ(Setting<T>(other, "value").GetValue(), value);
  };
  round_trip(std::string("Größe \"1\"\r\n"));
  round_trip(std::vector<std::string>{"<a b=\"c\"/>", "ü"});
  // Written as a difference because 2147483648 does not fit into an int.
  round_trip(std::int32_t{-2147483647 - 1});
  round_trip(std::int64_t{-2});
  round_trip(true);
  round_trip(-0.1);
  round_trip(TPoint{-1, 2});
  round_trip(TRect{-1, 2, 3, -4});
  round_trip(std::vector<std::uint8_t>{0, 255});
}

TEST_F(RegistrySettingsTest, ReadsNumbersOfAnyWidth) {
  WriteMachine(R"([HKEY_LOCAL_MACHINE\SOFTWARE\Tolvane\PACS\Server]
"all bits"=dword:ffffffff
"large"=hex(b):00,00,00,00,01,00,00,00
"minus one"=hex(b):ff,ff,ff,ff,ff,ff,ff,ff
"text"="7"
"cut"=hex:00,00,00,01
)");
  // The same 32 bits read as 4294967295 in 64 bits and as -1 in 32. Of the 64-bit values, "minus
  // one" fits into 32 bits, but "large" is 4294967296 (low byte first) and gives the default.
  EXPECT_EQ(IZRInt64(machine_key, "all bits").GetValue(), 4294967295);
  EXPECT_EQ(IZRInteger(machine_key, "all bits").GetValue(), -1);
  EXPECT_EQ(IZRInteger(machine_key, "minus one").GetValue(), -1);
  // In a form of another kind: the default, and the administrator finds the written text.
  EXPECT_EQ(IZRInteger(machine_key, "large", 5).GetValue(), 5);
  EXPECT_EQ(IZRInteger(machine_key, "text", 5).GetValue(), 5);
  // Four bytes are too few for a double, which takes eight.
  EXPECT_EQ(IZRDouble(machine_key, "cut", 5).GetValue(), 5);
  EXPECT_FALSE(IZRBoolean(machine_key, "text").Exists());
  // Even after a flush the text "7" is still in the file, so the default was not written over it.
  machine.Flush();
  EXPECT_EQ(*Key(RegistryRoot::Machine).Read("text", std::string()),
            SettingValue(std::string("7")));
}

TEST_F(RegistrySettingsTest, DefaultsFillInWhatIsMissingOrOutOfBounds) {
  machine_key.Write("low", 0);
  machine_key.Write("high", 101);
  machine_key.Write("good", 100);
  const struct {
    const char* name;
    int value;
  } cases[] = {{"low", 5}, {"high", 5}, {"good", 100}, {"missing", 5}};
  for (const auto& [name, value] : cases) {
    EXPECT_EQ(IZRInteger(machine_key, name, 5, {1, 100}).GetValue(), value) << name;
  }
  // Here the defaults do get written: "low", "high" and "missing" are all 5 in the file
  // afterwards, and "good" keeps its 100, the upper bound itself.
  machine.Flush();
  for (const auto& [name, value] : cases) {
    EXPECT_EQ(Key(RegistryRoot::Machine).Read(name, 0), SettingValue(value)) << name;
  }
}

TEST_F(RegistrySettingsTest, UserStartsWithTheMachinesValue) {
  for (const char* key : {R"([HKEY_LOCAL_MACHINE\SOFTWARE\Tolvane\PACS\Server])",
                          R"([HKEY_LOCAL_MACHINE\SOFTWARE\WOW6432Node\Tolvane\PACS\Server])"}) {
    // The user's file from the first round would otherwise answer in the second, and the 32-bit
    // key would go untested.
    std::filesystem::remove(folder / "user.reg");
    WriteMachine(std::string(key) +
                 "\n\"Interval\"=dword:0000000a\n\"Wild\"=dword:ffff0000\n"
                 "\"Name\"=\"CT\"\n\"Empty\"=\"\"\n");
    TZRRegistry own = Key(RegistryRoot::User, rv32Bit);
    SeededRegistrySettings settings(own);
    EXPECT_TRUE(IZRBoolean(settings, "Interval").Exists());
    EXPECT_EQ(IZRInteger(settings, "Interval", 60, {5}).GetValue(), 10);
    // ffff0000 is -65536 as a signed number and lies below the minimum 5, so the machine's value
    // is not taken over.
    EXPECT_EQ(IZRInteger(settings, "Wild", 60, {5}).GetValue(), 60);
    EXPECT_EQ(IZRString(settings, "Name", "RG").GetValue(), "CT");
    EXPECT_EQ(IZRString(settings, "Empty", "RG").GetValue(), "RG");
    own.Flush();

    // From now on the user's own value counts.
    std::filesystem::remove(folder / "machine.reg");
    // The machine's file is gone, so 10 and "CT" can only come from the user's own, to which
    // reading and flushing have copied them.
    SeededRegistrySettings later(Key(RegistryRoot::User, rv32Bit));
    EXPECT_EQ(IZRInteger(later, "Interval", 60, {5}).GetValue(), 10);
    EXPECT_EQ(IZRString(later, "Name", "RG").GetValue(), "CT");
  }
}

TEST_F(RegistrySettingsTest, UsersEmptyTextStandsForTheDefault) {
  IZRString setting(seeded_key, "Font Name", "Arial");
  setting.SetValue("");
  EXPECT_EQ(setting.GetValue(), "Arial");
  user.Flush();
  // The file keeps the empty text; the default replaces it only on reading. This key uses the
  // 64-bit view, yet finds what the 32-bit one wrote.
  EXPECT_EQ(Key(RegistryRoot::User).Read("Font Name", std::string()), SettingValue(std::string()));
}

TEST_F(RegistrySettingsTest, ListsLoseTheirEmptyLines) {
  IZRMultiString setting(machine_key, "list");
  EXPECT_TRUE(setting.GetValue().empty());
  // A line of blanks counts as empty too.
  setting.SetValue({"one", "", "  ", "two"});
  EXPECT_EQ(setting.GetValue(), (std::vector<std::string>{"one", "two"}));
}

// Nobody loses a setting because the disk is full or the folder closed.
TEST_F(RegistrySettingsTest, ValueHoldsThoughItCannotBeStored) {
  // A file stands where the store expects its folder, so nothing can be created below it.
  const std::filesystem::path blocked = folder / "file";
  WriteWholeFile(blocked, "");
  TZRRegistry key(std::make_shared<RegistryStore>(blocked), RegistryRoot::User, kPath);
  RegistrySettings settings(key);
  IZRInteger setting(settings, "Columns", 2);
  setting.SetValue(7);
  // SetValue does not throw, and the 7 is read back instead of the default 2.
  EXPECT_EQ(setting.GetValue(), 7);
}

}  // namespace
}  // namespace station
