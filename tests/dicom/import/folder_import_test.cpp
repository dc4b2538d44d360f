#include "dicom/import/folder_import.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <climits>
#include <cstring>

#include <thread>

#include "dicom/import/bulk_import.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/config/system_settings.h"
#include "tests/dicom/import/import_station.h"

namespace station {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class FolderImportTest : public ImportStation {
 protected:
  ~FolderImportTest() override {
    Configuration().Dicom().DICOMIngestionStation.SetValue("");
    Configuration().System().SkipImportingOfFoldersInLogfile.SetValue(false);
  }

  void Import() {
    imports_.Start(disc_.Path());
    while (!imports_.IsStopped()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }

  std::string Journal() const {
    std::string name = disc_.Path();
    std::ranges::replace(name, '/', '_');
    return ReadWholeFile(journals_ / (name + ".log"));
  }

  const TempFolder journals_;
  TZRFolderImportMgr imports_{journals_.Path()};
};

TEST_F(FolderImportTest, TakesInWhatItCanAndNamesTheRest) {
  for (int number = 1; number <= 12; ++number) {
    CTImage{.InstanceNumber = number}.Make()->SaveToFile(disc_ / "good" / std::to_string(number));
  }
  CTImage{.SeriesInstanceUID = "1.2.3.1.2"}.Make()->SaveToFile(disc_ / "mixed/deep/1");
  WriteWholeFile(disc_ / "mixed/readme.txt", "Thank you for your visit");
  WriteWholeFile(disc_ / "mixed/busy.LCK");

  EXPECT_TRUE(imports_.IsStopped());
  Import();
  EXPECT_EQ(imports_.GetStatus().ProcessedCount, 13);
  EXPECT_EQ(imports_.GetStatus().SkippedCount, 1);
  EXPECT_THAT(imports_.GetErrorLog(),
              ElementsAre(AllOf(HasSubstr("Failed processing file '"),
                                HasSubstr((disc_ / "mixed/readme.txt").native()))));
  EXPECT_THAT(imports_.GetErrorLog(), IsEmpty());
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM SERIESOBJECTS WHERE FILEEXISTS = 'Y'"), "13");

  // Folders with a failure below them are seen again.
  const std::string journal = Journal();
  EXPECT_THAT(journal, AllOf(HasSubstr((disc_ / "good").native() + "\r\n"),
                             HasSubstr((disc_ / "mixed/deep").native() + "\r\n")));
  EXPECT_EQ(std::ranges::count(journal, '\n'), 2);

  imports_.Stop();
  Configuration().System().SkipImportingOfFoldersInLogfile.SetValue(true);
  std::filesystem::remove(disc_ / "mixed/readme.txt");
  CTImage{.SeriesInstanceUID = "1.2.3.1.3"}.Make()->SaveToFile(disc_ / "mixed/2");
  Import();
  EXPECT_EQ(imports_.GetStatus().ProcessedCount, 1);
  EXPECT_EQ(Journal(), journal + (disc_ / "mixed").native() + "\r\n");
}

TEST_F(FolderImportTest, LongPathsHaveAJournalAndCaseCountsInIt) {
  std::string name;
  for (int i = 0; i < 80; ++i) name += "画";
  const std::filesystem::path folder = disc_ / name / name;
  CTImage{}.Make()->SaveToFile(folder / "img/1");
  const auto import_again = [&] {
    imports_.Start(folder);
    while (!imports_.IsStopped()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    const int processed = imports_.GetStatus().ProcessedCount;
    imports_.Stop();
    return processed;
  };
  EXPECT_EQ(import_again(), 1);
  Configuration().System().SkipImportingOfFoldersInLogfile.SetValue(true);
  CTImage{.InstanceNumber = 2}.Make()->SaveToFile(folder / "IMG/1");
  EXPECT_EQ(import_again(), 1);
  EXPECT_EQ(import_again(), 0);
}

// A folder deeper than a path can say is one that nobody can read, not even root.
TEST_F(FolderImportTest, UnreadableFolderIsNamedAndSparesTheOthers) {
  std::filesystem::create_directory(disc_ / "deep");
  const std::string name(200, 'x');
  FileHandle folder(open((disc_ / "deep").c_str(), O_RDONLY));
  for (int length = 0; length < PATH_MAX; length += name.size()) {
    ASSERT_EQ(mkdirat(folder.Get(), name.c_str(), 0700), 0);
    folder = FileHandle(openat(folder.Get(), name.c_str(), O_RDONLY));
  }
  for (const char* file : {"a/1", "deep/2", "z/3"}) {
    CTImage{.SeriesInstanceUID = std::string("1.2.3.1.") + file[strlen(file) - 1]}
        .Make()
        ->SaveToFile(disc_ / file);
  }

  Import();
  EXPECT_EQ(imports_.GetStatus().ProcessedCount, 3);
  EXPECT_THAT(imports_.GetErrorLog(), ElementsAre(HasSubstr("File name too long")));
  EXPECT_THAT(Journal(), AllOf(HasSubstr("/a\r\n"), HasSubstr("/z\r\n")));
  EXPECT_THAT(Journal(), testing::Not(HasSubstr("deep")));
}

TEST_F(FolderImportTest, FolderThatIsNotThereIsAnError) {
  imports_.Start(disc_ / "none");
  while (!imports_.IsStopped()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_THAT(imports_.GetErrorLog(), ElementsAre(HasSubstr((disc_ / "none").native())));
}

// As for objects that are handed in one by one: the first gets its number by the script, the second
// isn't wanted, and the third is stored though the script fails.
TEST_F(FolderImportTest, FollowsTheRulesForWhatIsHandedIn) {
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME, AETITLE) VALUES (7, 'Ward', 'WARD')");
  Execute(
      "INSERT INTO RECEIVESERVICE (SERVICEID, ISSUEROFPATIENTID, CUSTOMSCRIPT) VALUES (7, 'HOSP',"
      " 'var N: string; begin MyDicomObject.ReadTagString($0020, $0013, N);"
      " MyDicomObject.SetSkipObject(N = ''2''); if N = ''3'' then StrToInt(''x'');"
      " MyDicomObject.WriteTagString($0008, $0050, ''W'' + N) end.')");
  Configuration().Dicom().DICOMIngestionStation.SetValue("Ward");
  for (int number = 1; number <= 3; ++number) {
    const std::string study = "1.2.3." + std::to_string(number);
    const auto image =
        CTImage{
            .StudyInstanceUID = study, .SeriesInstanceUID = study + ".1", .InstanceNumber = number}
            .Make();
    image->StudyAttribute.AccessionNumber = "A" + std::to_string(number);
    image->SaveToFile(disc_ / std::to_string(number));
  }
  Import();
  EXPECT_EQ(imports_.GetStatus().ProcessedCount, 3);
  EXPECT_THAT(imports_.GetErrorLog(), IsEmpty());
  EXPECT_EQ(Rows("SELECT ACCESSIONNUMBER, ISSUEROFPATIENTID FROM PATIENTSTUDY ORDER BY 1"),
            "A3 HOSP; W1 HOSP");
}

// Files that say the same UID hold different images: database and file must speak of one of them.
TEST_F(FolderImportTest, OneOfManyObjectsWithTheSameUIDIsStored) {
  constexpr int kFiles = 40;
  for (int i = 0; i < kFiles; ++i) {
    CTImage{.Size = 16 + i}.Make()->SaveToFile(disc_ / std::to_string(i));
  }
  std::vector<ImportResult> results;
  {
    BulkImport import({}, [&](const auto&, const ImportResult& r) { results.push_back(r); });
    for (int i = 0; i < kFiles; ++i) import.Add(disc_ / std::to_string(i));
    import.Finish();
  }
  EXPECT_EQ(results.size(), kFiles);
  EXPECT_EQ(std::ranges::count(results, TStoreStatus::ssSuccess, &ImportResult::status), kFiles);
  const auto stored = ReadStoredDicomObject("V1", Rows("SELECT LOCALFILEID FROM SERIESOBJECTS"));
  EXPECT_EQ(Rows("SELECT COLS FROM SERIESOBJECTS"),
            std::to_string(stored->DicomInfo().GetTagUint16({0x0028, 0x0011})));
}

// What a batch can't take is imported alone, and what fails there undoes nothing else.
TEST_F(FolderImportTest, AnObjectThatTheDatabaseRefusesSparesTheOthers) {
  Execute(
      "CREATE TRIGGER REFUSE FOR SERIESOBJECTS BEFORE INSERT AS BEGIN"
      " IF (NEW.OBJECTNUMBER = 7) THEN EXCEPTION ENTRY_TAKEN 'Seven is refused'; END");
  std::vector<std::string> failures;
  {
    BulkImport import({.max_retries = 0}, [&](const auto& file, const ImportResult& result) {
      if (result.status != TStoreStatus::ssSuccess)
        failures.push_back(file.filename().string() + ": " + result.message);
    });
    for (int number = 1; number <= 20; ++number) {
      const std::filesystem::path file = disc_ / std::to_string(number);
      CTImage{.InstanceNumber = number}.Make()->SaveToFile(file);
      import.Add(file);
    }
    import.Finish();
  }
  EXPECT_THAT(failures, ElementsAre(AllOf(HasSubstr("7: "), HasSubstr("Seven is refused"))));
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM SERIESOBJECTS WHERE FILEEXISTS = 'Y'"), "19");
}

}  // namespace
}  // namespace station
