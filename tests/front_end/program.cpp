#include <cstdlib>
#include <string>

#include "foundation/process.h"
#include "gmock/gmock.h"
#include "platform/guid.h"
#include "tests/front_end/run_program.h"
#include "tests/support/ct_image.h"
#include "tests/support/rows.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

class FrontEndTest : public ::testing::Test {
 protected:
  FrontEndTest() {
    setenv("STATION_REGISTRY", folder_.Path().c_str(), 1);
    setenv("STATION_PASSWORD", TestDatabase::kPassword, 1);
  }

  Outcome Run(const std::string& arguments) const {
    const std::string program = GetProcessModuleFileName().parent_path() / "front_end";
    return RunProgram(program + " --log " + (folder_ / "station.log").string() + " --database " +
                      database_.Name() + " " + arguments);
  }

  const TempFolder folder_;
  const TestDatabase database_;
};

TEST_F(FrontEndTest, LogsInAndCalls) {
  const Outcome login = Run("login admin");
  EXPECT_EQ(login.exit_code, 0);
  const std::string session = login.output.substr(0, login.output.find('\n'));
  EXPECT_TRUE(Guid::FromText(session)) << login.output;

  const std::string call = " call LogUserAccessService.ValidateStudyAccess EntryID";
  const std::string result = "{\n  \"Result\": \"vrUnknown\"\n}\n";
  EXPECT_EQ(Run("--authenticate --session " + session + call + "=5").output, result);
  // As nobody else on the machine can see it.
  setenv("STATION_SESSION", session.c_str(), 1);
  WriteWholeFile(folder_ / "entry", "5\n");
  EXPECT_EQ(Run("--authenticate" + call + "@" + (folder_ / "entry").string()).output, result);
  EXPECT_EQ(Run("--authenticate call PriorityService.GetPriorities").exit_code, 0);
  unsetenv("STATION_SESSION");
  EXPECT_EQ(Run("--authenticate call PriorityService.GetPriorities").exit_code, 1);

  EXPECT_THAT(Run("services").output, HasSubstr("\nLogin\n"));
}

TEST_F(FrontEndTest, TellsWhatTheContractSays) {
  EXPECT_EQ(Run("describe StringArray").output, "array StringArray of text\n");
  EXPECT_THAT(Run("--help").output, HasSubstr("describe NAME"));
  EXPECT_THAT(Run("describe Login.KeepAlive").output, EndsWith("  KeepAlive(GUID: text secret)\n"));
}

TEST_F(FrontEndTest, ShowsADiscWhoseImagesLieElsewhereNow) {
  const CTImage image;
  const auto odd = CTImage{.StudyInstanceUID = "1.2.3.2", .SeriesInstanceUID = "../../odd"}.Make();
  odd->StudyAttribute.StudyDate = "20250301";
  const auto video = CTImage{.InstanceNumber = 2}.Make();
  const std::string movie(
      "\0\0\0\x8"
      "ftyp",
      8);  // that a browser may know how to play
  DCMAddFrame(DCMPrepareMultiFrame(video->Handle(), QUENNIC_SYNTAX_MPEG4_LEVEL_4_1), movie.data(),
              static_cast<std::uint32_t>(movie.size()));
  video->SetTransferSyntax(QUENNIC_SYNTAX_MPEG4_LEVEL_4_1);
  const auto plan = CTImage{.StudyInstanceUID = "1.2.3.3", .SeriesInstanceUID = "1.2.3.3.1"}.Make();
  plan->SeriesObjectAttribute.SOPClassUID = "1.2.840.10008.5.1.4.1.1.481.5";
  for (const DcmTagKey tag : {DcmTagKey{0x0028, 0x0010}, {0x0028, 0x0011}, {0x7FE0, 0x0010}}) {
    plan->DicomInfo().RemoveTag(tag);
  }
  for (const auto& [name, object] : {std::pair("ct.dcm", image.Make()), std::pair("odd.dcm", odd),
                                     std::pair("us.dcm", video), std::pair("plan.dcm", plan)}) {
    const auto file = object->ToBytes();
    WriteWholeFile(folder_ / "in" / name,
                   {reinterpret_cast<const char*>(file.data()), file.size()});
  }
  std::filesystem::create_directories(folder_ / "made");
  Run("call VolumeProviderService.Add ID=IMAGES BasePath=" + (folder_ / "made").string());
  const std::string session = Run("login admin").output.substr(0, 38);
  WriteWholeFile(folder_ / "in/README", "What is on this disc");
  WriteWholeFile(folder_ / "in/cut.dcm", ReadWholeFile(folder_ / "in/ct.dcm").substr(0, 1000));
  for (const char* name : {"in/gone.dcm", "in/lost.dcm"}) {
    std::filesystem::create_symlink("nowhere", folder_ / name);
  }
  const Outcome import = Run("--session " + session + " import " + (folder_ / "in/").string());
  EXPECT_EQ(import.exit_code, 0);
  EXPECT_THAT(import.output,
              AllOf(HasSubstr("4 files taken in, 4 passed over\n"
                              "  No DICOM files: 1,"),
                    HasSubstr("object does: 1\n    " + (folder_ / "in/cut.dcm\n").string()),
                    HasSubstr("  No such file or directory: 2\n"), Not(HasSubstr("README"))));
  const Outcome of_a_file =
      Run("--session " + session + " import " + (folder_ / "in/ct.dcm").string());
  EXPECT_EQ(of_a_file.exit_code, 1);
  EXPECT_THAT(of_a_file.output, HasSubstr("ct.dcm is no folder"));
  // Images stay on the volume that somebody has set up.
  EXPECT_EQ(Run("show " + (folder_ / "in").string() + " " + (folder_ / "shown").string()).exit_code,
            0);
  EXPECT_THAT(Run("call VolumeProviderService.GetVolumes").output,
              HasSubstr((folder_ / "made").string()));
  std::filesystem::rename(folder_ / "made", folder_ / "mounted");
  EXPECT_EQ(Run("--session " + session + " regenerate").exit_code, 1) << "nothing could be read";

  const Outcome outcome =
      Run("show_disc " + (folder_ / "mounted").string() + " " + (folder_ / "pictures").string());
  EXPECT_EQ(outcome.exit_code, 0);
  EXPECT_THAT(outcome.output, HasSubstr("Wrote 2 of 3 images"));
  EXPECT_TRUE(std::filesystem::exists(folder_ / "pictures/image-000001.jpg"));
  const std::string page = ReadWholeFile(folder_ / "pictures/index.html");
  EXPECT_THAT(page, AllOf(HasSubstr("image-000002.jpg"), HasSubstr("src=\"video-000001.mp4\""),
                          HasSubstr("Only other programs can show")));
  EXPECT_LT(page.find("2025-03-01"), page.find("2024-02-01")) << "the latest study comes first";
  EXPECT_EQ(ReadWholeFile(folder_ / "pictures/video-000001.mp4"), movie);
}

TEST_F(FrontEndTest, KeepsItsSessionWhileItImports) {
  const std::string session = Run("login admin").output.substr(0, 38);
  WriteWholeFile(folder_ / "in/README", "No image");
  const std::string import =
      "--authenticate --session " + session + " import " + (folder_ / "in").string();
  EXPECT_THAT(Run(import).output, HasSubstr("The station has no volume"));
  Run("call VolumeProviderService.Add ID=IMAGES BasePath=" + folder_.Path().string());
  {
    DbConnection connection({.login = database_.Login()});
    connection.Open();
    DbStatement(connection, "UPDATE SESSIONS SET LASTALIVE = DATEADD(-50 MINUTE TO LASTALIVE)")
        .Execute();
  }
  EXPECT_THAT(Run(import).output, HasSubstr("0 files taken in"));
  DbConnection connection({.login = database_.Login()});
  connection.Open();
  EXPECT_EQ(ReadRows(connection,
                     "SELECT COUNT(*) FROM SESSIONS"
                     " WHERE LASTALIVE > DATEADD(-10 MINUTE TO UTC_NOW())"),
            "1");
}

TEST_F(FrontEndTest, ReceivesImagesByTheSettingsOfWhoHasSentThem) {
  std::filesystem::create_directories(folder_ / "images");
  Run("call VolumeProviderService.Add ID=V1 BasePath=" + (folder_ / "images").string());
  Run(R"(call StationSetupService.PostStationList ADeletionIDs=[] 'AUpdatesAndInserts=[{)"
      R"("ServiceID": -1, "GeneralServiceName": "Scanner", "GeneralServiceAETitle": "CT1",)"
      R"("ReceiveServiceSupport": true, "ReceiveServiceIssuerOfPatientID": "CLINIC"},)"
      R"({"ServiceID": -2, "GeneralServiceName": "Test bench", "GeneralServiceAETitle": "TEST",)"
      R"("ReceiveServiceSupport": true, "ReceiveServiceCustomScript":)"
      R"("begin MyDicomObject.SetSkipObject(True) end."}]')");
  int study = 0;
  for (const char* sender : {"CT1", "MR1", "TEST"}) {
    const std::string uid = "1.2." + std::to_string(++study);
    const auto image =
        CTImage{.PatientID = sender, .StudyInstanceUID = uid, .SeriesInstanceUID = uid + ".1"}
            .Make();
    image->DicomInfo().SetMetaInfoTagStr({0x0002, 0x0016}, sender);
    const auto file = image->ToBytes();
    WriteWholeFile(folder_ / "inbox" / sender / "image",
                   {reinterpret_cast<const char*>(file.data()), file.size()});
  }
  for (const char* time : {"first", "again"}) {
    SCOPED_TRACE(time);
    const Outcome outcome = Run("receive " + (folder_ / "inbox").string());
    EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
    EXPECT_THAT(outcome.output, AllOf(HasSubstr("2 objects are stored"), HasSubstr("TEST/image: "),
                                      Not(HasSubstr("CT1/image"))));
  }
  DbConnection connection({.login = database_.Login()});
  connection.Open();
  EXPECT_EQ(ReadRows(connection,
                     "SELECT ORIGINALRECEIVEDAETITLE, ISSUEROFPATIENTID"
                     " FROM PATIENTSTUDY ORDER BY 1"),
            "CT1 CLINIC; MR1 HOSPITAL");
  WriteWholeFile(folder_ / "inbox/README", "No image");
  EXPECT_EQ(Run("receive " + (folder_ / "inbox").string()).exit_code, 1);
}

TEST_F(FrontEndTest, FailuresAreToldAndSetTheExitCode) {
  const struct {
    const char* arguments;
    const char* message;
  } cases[] = {
      {"login nobody", "Wrong user name or password"},
      {"call Login.Nothing", "There is no operation Login.Nothing"},
      {"call Login.Logout Session=1", "Session=1 is not NAME=VALUE for one of: GUID"},
      {"call StudyPurgeService.Purge", "Purge needs NAME=VALUE for one of: AllowedStudyCount"},
      {"call VolumeConfigService.SetupVolumeArray AVolumeRecArray=5", "AVolumeRecArray"},
      {"call VolumeProviderService.Update UpdatedVolumeArray='[{\"ID\": \"A\",}]'",
       "UpdatedVolumeArray isn't valid JSON: [json.exception.parse_error.101] parse error at line "
       "1"},
      {"--session 12 services", "12 is no session"},
      {"--session '' services", "the login before has failed"},
      {"call Login.Logout GUID@/nowhere", "/nowhere can't be read"},
      {"dance", "Unknown command dance"},
      {"import /", "STATION_SESSION"},
      {"describe TNowhere", "The contract has no TNowhere"},
  };
  for (const auto& [arguments, message] : cases) {
    const Outcome outcome = Run(arguments);
    EXPECT_EQ(outcome.exit_code, 1) << arguments;
    EXPECT_THAT(outcome.output, HasSubstr(message)) << arguments;
  }
}

}  // namespace
}  // namespace station
