/*
 * Saves settings through CoConfigSettingsService and reads them back, as whole records and as
 * single typed values. Item and DisplayItem build records that serve both to save and to ask; Save
 * and Get send them one at a time through the service of the fixture. Tests about rights and
 * renamed users make further services on logins of their own, and the last one lets two threads
 * save against each other.
 */
#include "contract/config_settings_service.h"

#include <thread>

#include "gmock/gmock.h"
#include "host/exceptions.h"
#include "platform/rpc/exceptions.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

class ConfigSettingsServiceTest : public ServiceTest {
 protected:
  static TConfigSettingsInfo Item(const std::string& name, const std::string& value = "") {
    TConfigSettingsInfo item;
    item.UserName = "smith";
    item.Item = name;
    item.StrValue = value;
    return item;
  }

  // Layouts share one item name and are told apart by the desktop they were saved on: its right
  // and bottom edge and, in IntValue, its number of monitors.
  static TConfigSettingsInfo DisplayItem(int right, int bottom, int monitors,
                                         const std::string& value = "") {
    TConfigSettingsInfo item = Item("Layout", value);
    item.DesktopRight = right;
    item.DesktopBottom = bottom;
    item.IntValue = monitors;
    return item;
  }

  void Save(const TConfigSettingsInfo& item) {
    TConfigSettingsInfoList items;
    items.Add(item);
    service.SaveUserConfig(items);
  }

  // Absent when there is no such item.
  Ref<TConfigSettingsInfo> Get(const TConfigSettingsInfo& wanted) {
    TConfigSettingsInfoList items;
    items.Add(wanted);
    const TConfigSettingsInfoList found = service.GetUserConfig(items);
    return found.empty() ? nullptr : Ref<TConfigSettingsInfo>(found[0]);
  }

  CoConfigSettingsService service{FrontEnd()};
};

TEST_F(ConfigSettingsServiceTest, ItemsComeBackAsTheyWereSaved) {
  // Lengths count characters: "ä" takes two bytes in UTF-8, so 256 gives a text of 512 bytes. From
  // the second pass on, Save replaces an item that is there already.
  for (const std::size_t length : {0, 256, 257, 100000}) {
    std::string text;
    while (text.size() < 2 * length) text += "ä";
    TConfigSettingsInfo item = Item("Item", text);
    item.IntValue = 7;
    item.FloatValue = 0.5;
    item.BoolValue = true;
    item.BlobValue = {std::byte{0}, std::byte{255}};
    Save(item);

    const auto found = Get(Item("Item"));
    EXPECT_EQ(found->StrValue, text) << length;
    EXPECT_EQ(found->IntValue, 7);
    EXPECT_EQ(found->FloatValue, 0.5);
    EXPECT_TRUE(found->BoolValue);
    EXPECT_EQ(found->BlobValue, item.BlobValue);
  }
  EXPECT_FALSE(Get(Item("Other")).IsPresent());

  // What is not stored stays as it was asked.
  Execute("INSERT INTO CONFIG (USERNAME, ITEM, INTVALUE) VALUES ('smith', 'Number', 3)");
  // The row names no STRVALUE, so the text sent with the question comes back, while INTVALUE is
  // filled in.
  const auto number = Get(Item("Number", "default"));
  EXPECT_EQ(number->StrValue, "default");
  EXPECT_EQ(number->IntValue, 3);
}

TEST_F(ConfigSettingsServiceTest, ItemsOfADesktopSuitSimilarOnes) {
  for (const auto& [right, monitors, value] :
       {std::tuple(1920, 1, "one"), {3840, 2, "two"}, {1920, 1, "newest"}, {5120, 1, "wide"}}) {
    Save(DisplayItem(right, 1050, monitors, value));
    std::this_thread::sleep_for(std::chrono::milliseconds(2));  // time stamps know no less
  }
  Save(DisplayItem(1920, 1200, 1, "at home"));
  // The number of monitors weighs more than the width: 1920 with two monitors gets "two" from
  // 3840. Nothing has three, so "newest" serves. With one monitor, 1080 gets the layout of height
  // 1050 although "at home", of height 1200, was saved later. 3840x2160 on one monitor gets
  // nothing, though that width and a single monitor each occur.
  const struct {
    int right, bottom, monitors;
    const char* value;
  } cases[] = {{1920, 1080, 1, "newest"}, {1920, 1200, 1, "at home"}, {3840, 1080, 2, "two"},
               {1920, 1080, 2, "two"},    {1920, 1080, 3, "newest"},  {3840, 2160, 1, nullptr}};
  for (const auto& expected : cases) {
    const auto found = Get(DisplayItem(expected.right, expected.bottom, expected.monitors));
    EXPECT_EQ(found.IsPresent(), expected.value != nullptr);
    EXPECT_EQ(found->StrValue, expected.value ? expected.value : "");
  }
  EXPECT_THROW(Get(DisplayItem(1920, 0, 1)), EZRParamInvalidException);
}

TEST_F(ConfigSettingsServiceTest, SingleItemsAreAddedWithTheirDefaults) {
  // The first question stores the default and answers -1; the next one finds the stored 5 whatever
  // default it brings. Spaces around names do not count. Strings answer "" at first, but booleans
  // answer the default itself, so only the second call shows that it was stored.
  EXPECT_EQ(service.GetConfigIntegerValue("smith", "Count", 5, 0, 10), -1);
  EXPECT_EQ(service.GetConfigIntegerValue(" smith", "Count ", 6, 0, 10), 5);
  EXPECT_EQ(service.GetConfigStringValue("smith", "Color", "red"), "");
  EXPECT_EQ(service.GetConfigStringValue("smith", "Color", "blue"), "red");
  const std::string layout(300, 'x');  // too long for the usual column
  EXPECT_EQ(service.GetConfigStringValue("smith", "Layout", layout), "");
  EXPECT_EQ(service.GetConfigStringValue("smith", "Layout", ""), layout);
  EXPECT_TRUE(service.GetConfigBooleanValue("smith", "Sound", true));
  EXPECT_TRUE(service.GetConfigBooleanValue("smith", "Sound", false));

  service.PostConfigBooleanValue("smith", "Sound", false);
  service.PostConfigStringValue("smith", "Color", " green ");
  // Posting changes items that exist and adds none.
  service.PostConfigStringValue("smith", "Missing", "value");
  EXPECT_FALSE(service.GetConfigBooleanValue("smith", "Sound", true));
  EXPECT_EQ(service.GetConfigStringValue("smith", "Color", ""), "green");
  EXPECT_FALSE(Get(Item("Missing")).IsPresent());
}

TEST_F(ConfigSettingsServiceTest, OnlyAdministratorsChangeSettingsOfTheStation) {
  AddUser("smith");
  CoConfigSettingsService smith(LogIn("smith"));
  TConfigSettingsInfoList items;
  items.Add(Item("Mine", "1"));
  smith.SaveUserConfig(items);
  // Add returns the new record, which is then put under SYSTEM. One such record is enough to make
  // the whole call of smith throw, and the space after the name makes no other user of it.
  items.Add(Item("Password Length", "1")).UserName = "SYSTEM ";
  EXPECT_THROW(smith.SaveUserConfig(items), EROException);
  EXPECT_THROW(smith.PostConfigStringValue(" SYSTEM", "Color", "red"), EROException);
  EXPECT_EQ(smith.GetConfigIntegerValue("SYSTEM", "Password Length", 0, 0, 10), 0);

  CoConfigSettingsService administrator(LogIn(TestDatabase::kAdministrator));
  // The -1 shows that the question smith asked before has not stored its default.
  EXPECT_EQ(administrator.GetConfigIntegerValue("SYSTEM", "Password Length", 8, 0, 10), -1);
  EXPECT_EQ(smith.GetConfigIntegerValue("SYSTEM", "Password Length", 0, 0, 10), 8);
  administrator.SaveUserConfig(items);
}

TEST_F(ConfigSettingsServiceTest, WhoGetsAnotherNameWhileLoggedInKeepsItsSettings) {
  AddUser("smith");
  CoConfigSettingsService smith(LogIn("smith"));
  // The first pass saves before the rename and reads after it; the second does both after it, as
  // its UPDATE finds no smith any more.
  for (const std::string value : {"red", "green"}) {
    TConfigSettingsInfoList items;
    items.Add(Item("Color", value));
    items.Add(DisplayItem(1920, 1080, 1, value));
    smith.SaveUserConfig(items);
    Execute("UPDATE USERLIST SET USERNAME = 'smyth' WHERE USERNAME = 'smith'");
    EXPECT_EQ(smith.GetConfigStringValue("smith", "Color", ""), value);
    const TConfigSettingsInfoList found = smith.GetUserConfig(items);
    ASSERT_EQ(found.size(), 2);
    EXPECT_EQ(found[0].StrValue + found[1].StrValue, value + value);
  }
}

// In opposite orders, so that each is in the other's way.
TEST_F(ConfigSettingsServiceTest, TwoWindowsMaySaveTheSameItems) {
  constexpr int kItems = 50;
  const auto save = [](const std::string& value, int first, int step) {
    TConfigSettingsInfoList items;
    for (int i = 0; i < kItems; ++i) items.Add(Item(std::to_string(first + i * step), value));
    CoConfigSettingsService(FrontEnd()).SaveUserConfig(items);
  };
  std::jthread other([&] { save("other", kItems - 1, -1); });
  save("one", 0, 1);
  other.join();
  for (int i = 0; i < kItems; ++i) {
    // One save wins as a whole: in a mixture of "one" and "other" some item would differ from item
    // 0.
    EXPECT_EQ(Get(Item(std::to_string(i)))->StrValue, Get(Item("0"))->StrValue) << i;
  }
}

}  // namespace
}  // namespace station
