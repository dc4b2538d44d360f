#include <gtest/gtest.h>

#include "database/connection/db_statement.h"
#include "database/connection/pools.h"
#include "foundation/config/archiving_settings.h"
#include "foundation/config/config_main.h"
#include "foundation/config/drawing_settings.h"
#include "foundation/config/system_settings.h"
#include "tests/host/station_test.h"
#include "tests/support/eventually.h"

namespace station {
namespace {

using ConfigSourceTest = StationTest;

// One setting for each column of the CONFIG table.
TEST_F(ConfigSourceTest, SettingsSurviveARestart) {
  const std::string notice(3000, 'x');
  const std::vector<std::uint8_t> institutions{0, 1, 255};
  TConfigMain& before = Configuration();
  before.System().Institution.SetValue("Klinik Süd");
  before.System().PasswordLength.SetValue(8);
  before.System().DefaultPaperSizeWidth.SetValue(8.27);
  before.System().RenderReportHeadings.SetValue(false);
  before.System().WebNotice.SetValue(notice);
  before.System().EmailSmtpClientPassword.SetValue("geheim");
  before.Drawing().WindowLevelContrastMoreDirection.SetValue({-1, 0});
  before.Archiving().Institutions.SetValue(institutions);
  TerminateHandler();
  EXPECT_EQ(Configuration().System().PasswordLength.GetValue(), 3);

  InitializeHandler({.DBName = database.Name()});
  StartupHandler();
  TConfigMain& after = Configuration();
  EXPECT_EQ(after.System().Institution.GetValue(), "Klinik Süd");
  EXPECT_EQ(after.System().PasswordLength.GetValue(), 8);
  EXPECT_EQ(after.System().DefaultPaperSizeWidth.GetValue(), 8.27);
  EXPECT_FALSE(after.System().RenderReportHeadings.GetValue());
  EXPECT_EQ(after.System().WebNotice.GetValue(), notice);
  EXPECT_EQ(after.System().EmailSmtpClientPassword.GetValue(), "geheim");
  EXPECT_EQ(after.Drawing().WindowLevelContrastMoreDirection.GetValue(), (TPoint{-1, 0}));
  EXPECT_EQ(after.Archiving().Institutions.GetValue(), institutions);
}

// The database is all that they have in common.
TEST_F(ConfigSourceTest, FollowsTheSettingsOfOtherStations) {
  Configuration().System().FileDeletionTaskInterval.SetValue(1);
  const IZRInteger& signed_status = Configuration().System().SignedStatusValue;
  for (const int status : {210, 190}) {
    const LentConnection other = BorrowConnection(*GetADODBPool());
    DbStatement(*other,
                "UPDATE OR INSERT INTO CONFIG (USERNAME, ITEM, INTVALUE) VALUES ('SYSTEM',"
                " 'SIGNED status value', :STATUS) MATCHING (USERNAME, ITEM)")
        .Execute({{"STATUS", status}});
    EXPECT_TRUE(Eventually([&] { return signed_status.GetValue() == status; }));
  }
}

}  // namespace
}  // namespace station
