/*
 * Runs the whole configuration against registry files in a temporary folder and a CONFIG table in
 * memory. The fixture points STATION_REGISTRY at the folder before a test creates its TConfigMain.
 * Tests then fill the files or the table, open the configuration if they need the table, and
 * compare settings with what is stored. The last test needs no configuration: it scans the headers
 * that declare the settings for names used twice.
 */
#include "foundation/config/config_main.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <cstdio>
#include <fstream>
#include <set>

#include "foundation/config/config_storage.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/config/drawing_settings.h"
#include "foundation/config/plugin_settings.h"
#include "foundation/config/printing_settings.h"
#include "foundation/config/scanning_settings.h"
#include "foundation/config/system_settings.h"
#include "platform/registry_store.h"
#include "tests/foundation/config/memory_source.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

class ConfigMainTest : public testing::Test {
 protected:
  // The members exist before this body runs, so the folder already has its path.
  ConfigMainTest() { setenv("STATION_REGISTRY", folder.Path().c_str(), 1); }
  ~ConfigMainTest() override { unsetenv("STATION_REGISTRY"); }

  // The source only refers to the database, so rows and counters can still be examined after the
  // configuration has closed.
  void Open(TConfigMain& config) {
    config.OpenConfig(std::make_unique<MemorySource>(database), "SYSTEM");
  }
  void WriteRegistry(const char* file, const std::string& content) const {
    WriteWholeFile(folder / file, "Windows Registry Editor Version 5.00\n\n" + content);
  }

  TempFolder folder;
  MemoryTable database;
};

// The machine's settings are read where the installation has put them.
TEST_F(ConfigMainTest, ChoosesTheViewThatIsFilled) {
  // The URL decides which view counts, not the port. With URLs in both, the 64-bit view wins
  // (0x40); with one only in the 32-bit view, or with none, the 32-bit port 0x20 is read. Without
  // any keys the default 104 remains.
  const std::string in64 = "[HKEY_LOCAL_MACHINE\\SOFTWARE\\Tolvane\\PACS\\Server]\n";
  const std::string in32 = "[HKEY_LOCAL_MACHINE\\SOFTWARE\\WOW6432Node\\Tolvane\\PACS\\Server]\n";
  const std::string url = "\"PACS Server URL (Local)\"=\"http://pacs\"\n";
  const std::string port64 = "\"DICOM TCP/IP Port\"=dword:00000040\n";
  const std::string port32 = "\"DICOM TCP/IP Port\"=dword:00000020\n";
  const struct {
    std::string registry;
    int port;
  } cases[] = {
      {in64 + url + port64 + in32 + url + port32, 0x40},
      {in64 + port64 + in32 + url + port32, 0x20},
      {in64 + port64 + in32 + port32, 0x20},
      {"", 104},
  };
  for (const auto& [registry, port] : cases) {
    WriteRegistry("machine.reg", registry);
    EXPECT_EQ(TConfigMain().Dicom().DICOMPortReg.GetValue(), port) << registry;
  }
}

TEST_F(ConfigMainTest, ReadsTheTableBetweenOpenAndClose) {
  database.Add({.UserName = "SYSTEM", .Item = "Replication Max Try Count", .IntValue = 20});
  TConfigMain config;
  // The reference is taken before the table is opened and stays usable through Open and
  // CloseConfig.
  IZRInteger& tries = config.System().ReplicationMaxTryCount;
  EXPECT_EQ(tries.GetValue(), 1);  // A default that lies out of its own bounds.
  Open(config);
  EXPECT_EQ(tries.GetValue(), 20);
  // A second Open while the table is open does not fetch again.
  Open(config);
  EXPECT_EQ(database.fetches, 1);

  // 5 is out of bounds, although 20 was accepted above, so the default 1 is read instead.
  tries.SetValue(5);
  EXPECT_EQ(tries.GetValue(), 1);
  config.System().Institution.SetValue("Klinik");
  config.CloseConfig();
  EXPECT_EQ((database.rows[{"SYSTEM", "Institution Name"}].StrValue), "Klinik");
  // After closing, the row still holds "Klinik", but the setting no longer looks there and gives
  // its default.
  EXPECT_EQ(config.System().Institution.GetValue(), "");
  EXPECT_EQ(config.Scanning().ScanDPI.GetValue(), 150);
}

TEST_F(ConfigMainTest, FailureToFetchReachesTheCaller) {
  TConfigMain config;
  database.unreachable = true;
  EXPECT_THROW(Open(config), std::runtime_error);
  database.unreachable = false;
  Open(config);
  // The failed attempt is not counted, as the source throws before it counts. The one fetch shows
  // that the failure did not leave the configuration marked as open.
  EXPECT_EQ(database.fetches, 1);
}

TEST_F(ConfigMainTest, WritesDefaultsWhenItCloses) {
  {
    TConfigMain config;
    // Just reading a setting that is stored nowhere is enough for its default to be written when
    // the configuration is destroyed.
    config.Dicom().DICOMAETitleReg.GetValue();
    config.System().DefaultModality.GetValue();
    EXPECT_FALSE(std::filesystem::exists(folder / "user.reg"));
  }
  EXPECT_NE(ReadWholeFile(folder / "machine.reg").find("\"DICOM AE Title\"=\"TOLVANE\""),
            std::string::npos);
  EXPECT_NE(ReadWholeFile(folder / "user.reg").find("\"Default Modality\"=\"RG\""),
            std::string::npos);
}

TEST_F(ConfigMainTest, ProcessHasOneConfiguration) {
  EXPECT_EQ(&Configuration(), &Configuration());
  auto own = std::make_unique<TConfigMain>();
  TConfigMain* const expected = own.get();
  SetConfiguration(std::move(own));
  EXPECT_EQ(&Configuration(), expected);
  // Otherwise a configuration made for this test's folder would stay in place for tests that run
  // later in the process.
  SetConfiguration(nullptr);
}

TEST_F(ConfigMainTest, PrinterSettingsLieWhereTheyWereStored) {
  database.Add({.UserName = "SYSTEM", .Item = "HP2\\Print Duplex", .IntValue = 3});
  database.Add({.UserName = "SYSTEM", .Item = "All Printers\\Print Columns", .IntValue = 4});
  WriteRegistry("user.reg",
                "[HKEY_CURRENT_USER\\SOFTWARE\\Tolvane\\PACS\\HP]\n"
                "\"Print Columns\"=dword:00000005\n");
  TConfigMain config;
  Open(config);
  TConfigPrinting& printing = config.Printing();
  EXPECT_TRUE(printing.IsPrinterStored("HP2"));
  // Names match regardless of case, but only as a whole: "H" is not found though "HP" and "HP2"
  // are.
  EXPECT_TRUE(printing.IsPrinterStored("hp"));
  EXPECT_FALSE(printing.IsPrinterStored("H"));

  printing.SetCurrentPrinter("HP2", cpssAuto);
  EXPECT_EQ(printing.CurrentPrinter()->PrintDuplex.GetValue(), 3);
  // HP2 has no row for its columns, so the row of "All Printers" supplies the 4.
  EXPECT_EQ(printing.CurrentPrinter()->PrintCol.GetValue(), 4);
  ASSERT_TRUE(printing.CurrentPrinter()->HeaderAndFooter());
  EXPECT_EQ(printing.CurrentPrinter()->HeaderAndFooter()->PrintFooterCenterTitle.GetValue(),
            "Page [Page #] of [Total Pages]");

  // Rows of "HP2" are none of "HP", so that one is found in the registry.
  printing.SetCurrentPrinter("HP", cpssAuto);
  EXPECT_EQ(printing.CurrentPrinter()->PrintCol.GetValue(), 5);
  EXPECT_FALSE(printing.CurrentPrinter()->HeaderAndFooter());
  // Now the table is demanded, and the 5 in the registry no longer counts: columns come from "All
  // Printers", and duplex is the default 1, not the 3 of HP2.
  printing.SetCurrentPrinter("HP", cppsDatabase);
  EXPECT_EQ(printing.CurrentPrinter()->PrintCol.GetValue(), 4);
  EXPECT_EQ(printing.CurrentPrinter()->PrintDuplex.GetValue(), 1);
}

TEST_F(ConfigMainTest, KnowsTheSizeOfAScreenPixel) {
  TConfigMain config;
  TConfigDrawing& drawing = config.Drawing();
  // An unknown monitor has spacing 0 here, while GetMonitorSetup throws for one.
  EXPECT_EQ(drawing.GetPixelSpacingX(0), 0);

  drawing.SetupMonitors({{0, 0, 1920, 1080}, {1920, 0, 3456, 2048}}, false);
  drawing.GetMonitorSetup(0).Width.SetValue(520);
  drawing.GetMonitorSetup(0).Height.SetValue(292.5);
  // 520 mm over 1920 pixels and 292.5 mm over 1080 both give 0.2708333 mm. 25.4 divided by that is
  // 93.8, hence the 94 DPI below.
  EXPECT_NEAR(drawing.GetPixelSpacingX(0), 0.2708333, 1e-7);
  EXPECT_NEAR(drawing.GetPixelSpacingY(0), 0.2708333, 1e-7);
  EXPECT_EQ(drawing.GetPixelSpacingX(1), 0);
  const std::vector<TMonitorPhysicalSize> sizes = drawing.PhysicalSizes();
  ASSERT_EQ(sizes.size(), 2);
  EXPECT_EQ(sizes[0].DPI, 94);
  EXPECT_EQ(sizes[1].DPI, 0);

  // The monitor's index becomes part of the stored name, "Monitor Bits1", and 10 is written as
  // 0000000a.
  drawing.GetMonitorSetup(1).Bits.SetValue(10);
  config.CloseConfig();
  EXPECT_NE(ReadWholeFile(folder / "user.reg").find("\"Monitor Bits1\"=dword:0000000a"),
            std::string::npos);

  drawing.SetupMonitors({{0, 0, 1920, 1080}}, true);
  EXPECT_TRUE(drawing.PhysicalSizes().empty());
  EXPECT_EQ(drawing.MonitorCount(), 1);
  EXPECT_THROW(drawing.GetMonitorSetup(1), std::out_of_range);
}

// Two settings of one store and one name would read each other's values.
TEST(SettingTables, NamesAreUniqueInTheirStore) {
  std::set<std::pair<std::string, std::string>> names, twice;
  int count = 0;
  for (const auto& file : std::filesystem::directory_iterator(SETTING_TABLES)) {
    if (!file.path().string().ends_with("_settings.h")) continue;
    std::ifstream in(file.path());
    for (std::string text; std::getline(in, text);) {
      char store[32], name[200];
      // Matches a declaration that has its type, member name, brace, store and quoted name on one
      // line. The result is 2 only if both store and name were read; the widths 31 and 199 leave
      // room for the final NUL.
      if (std::sscanf(text.c_str(), " IZR%*s %*[^{]{%31[a-z_], \"%199[^\"]", store, name) != 2)
        continue;
      ++count;
      // What is stored in another form still lies in the same rows.
      const std::string place = std::string_view(store).starts_with("station") ? "station" : store;
      if (!names.emplace(place, name).second) twice.emplace(place, name);
    }
  }
  // Guards against a pattern that has come to miss most of the declarations and so would overlook
  // duplicates.
  EXPECT_GT(count, 1000);
  // These three pairs are expected. A new duplicate fails the test, and so does one of these when
  // it disappears.
  EXPECT_EQ(twice, (std::set<std::pair<std::string, std::string>>{
                       {"station", "ActiveFax Cover Page"},
                       {"station", "Default Issuer of PatientID"},
                       {"station", "Lock Issuer of PatientID"},
                   }));
}

}  // namespace
}  // namespace station
