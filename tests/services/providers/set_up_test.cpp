// What set-up screens do with lists that they read and write by name.

#include <gmock/gmock.h>

#include <map>

#include "contract/provider_services.h"
#include "data/access/client_dataset.h"
#include "foundation/config/config_main.h"
#include "foundation/config/config_table.h"
#include "foundation/config/system_settings.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

using testing::HasSubstr;

// Adds a row and returns why that was refused; empty when it wasn't.
std::string Add(const ServiceConnection& user, const std::string& service, const std::string& list,
                const std::vector<DbParam>& row) {
  TZRCDSModule module(user, service);
  TZRClientDataSet rows(&module, list);
  rows.Open();
  rows.Append();
  for (const auto& [column, value] : row) rows.Set(column, value);
  try {
    return rows.ApplyUpdates() == 0 ? "" : rows.Data().refusals.front().message;
  } catch (const std::exception& refusal) {
    return refusal.what();
  }
}

TEST_F(ServiceTest, UsersSaveTheirOwnSettingsAndNoOthers) {
  AddUser("smith");
  const ServiceConnection smith = LogIn("smith");
  const auto save = [&](const std::string& user) {
    return Add(smith, "AdminProviderService", "ConfigUserProvider",
               {{"USERNAME", user}, {"ITEM", "Color"}, {"STRVALUE", "red"}});
  };
  EXPECT_EQ(save("smith"), "");
  for (const char* other : {"admin", "SYSTEM", ""}) {
    EXPECT_THAT(save(other), HasSubstr("needs the right"));
  }

  TZRCDSModule module(smith, "AdminProviderService");
  TZRClientDataSet own(&module, "ConfigUserProvider");
  ASSERT_TRUE(own.Open());
  own.Set("STRVALUE", "blue");
  EXPECT_EQ(own.ApplyUpdates(), 0);
  own.Set("USERNAME", "admin");
  EXPECT_THROW(own.ApplyUpdates(), std::exception);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFIG WHERE ITEM = 'Color' AND STRVALUE = 'blue'"
                   " AND USERNAME = 'smith'"),
            1);
}

TEST_F(ServiceTest, ANewWindowPresetIsItsUsers) {
  const int smith = AddUser("smith");
  const ServiceConnection admin = LogIn("admin");
  const std::vector<DbParam> bone{
      {"USERNAME", "smith"}, {"MODALITY", "CT"}, {"PRESET", "Bone"}, {"WINDOW", 2000}};
  EXPECT_EQ(Add(admin, "DisplayProviderService", "WindowLevelProvider", bone), "");
  TZRCDSModule module(LogIn("smith"), "DisplayProviderService");
  TZRClientDataSet presets(&module, "WindowLevelProvider");
  presets.Open({{"USERID", smith}});
  EXPECT_TRUE(presets.Locate({"PRESET"}, {"Bone"}));
  EXPECT_EQ(presets->AsString("PRESET"), "Bone");
}

// And the others of the list are saved.
TEST_F(ServiceTest, ImagesHaveOneCompressionSetting) {
  const ServiceConnection admin = LogIn("admin");
  TCompressionSettingsInfoList settings, saved, refused;
  IntArray keys;
  TDBPostResultInfo result;
  int key = 0;
  for (const char* modality : {"XX", "XX", "YY"}) {
    TCompressionSettingsInfo& setting = settings.Add();
    setting.EntryID = --key;
    setting.Preset = "High";
    setting.Modality = modality;
    setting.BodyPart = "%";
  }
  CoAdminProviderService(admin).PostCompressionSettingsList(settings, {}, saved, refused, keys,
                                                            result);
  EXPECT_EQ(result.Status, TDBResultStatus::dbrsKeyViolation);
  EXPECT_EQ(saved.size(), 2U);
  EXPECT_EQ(refused.size(), 1U);
}

TEST_F(ServiceTest, SettingsFollowTheNumbersOfStatuses) {
  // The database knows which settings these are, and what they begin with.
  std::map<std::string, std::int32_t> declared;
  for (const DeclaredSetting& setting : Configuration().Module().Declared()) {
    const SettingValue value = setting.Value();
    if (const auto* number = std::get_if<std::int32_t>(&value)) declared[setting.Item] = *number;
  }
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  DbStatement known(*connection, "SELECT ITEM, DEFAULTVALUE FROM STATUSSETTINGS");
  known.Open();
  while (known.Fetch()) {
    const std::string item = known[0].AsString();
    ASSERT_TRUE(declared.contains(item)) << item;
    EXPECT_EQ(declared[item], known[1].AsInteger()) << item;
  }

  const int ordered = Configuration().System().OrderedStatusValue.GetValue();
  CoStatusProviderService(LogIn("admin")).UpdateStatus(1, ordered);
  EXPECT_EQ(Configuration().System().OrderedStatusValue.GetValue(), 30);
  EXPECT_EQ(Configuration().System().DefaultNewStudyStatusOrder.GetValue(), ordered);
}

}  // namespace
}  // namespace station
