// Two stations with one database, as a practice with several rooms has them.

#include "contract/patient_study_series_record_service.h"
#include "contract/volume_provider_service.h"
#include "tests/services/practice.h"
#include "tests/support/at_once.h"
#include "tests/support/ct_image.h"
#include "tests/support/documents.h"
#include "tests/support/eventually.h"

namespace station {
namespace {

// Drives two stations, practice_ and second_, that work on one database: they store, delete and
// work off queues, partly at the same moments. The tests then count rows and files, so that work
// done twice or not at all shows up as a wrong number. Where a station must first learn what the
// other did, the checks poll through Eventually instead of looking once. Without a second station
// the tests are skipped.
class SharedDatabaseTest : public PracticeTest {
 protected:
  void SetUp() override {
    // A skip here keeps the test bodies from running, so they may dereference second_ without a
    // check.
    if (!second_) GTEST_SKIP() << "Only a server lets two stations work on one database";
  }

  static void Store(const ServiceConnection& screen, const CTImage& image) {
    const TStoreResult result =
        CoObjectStorageService(screen).StoreObject(image.Make()->ToBytes(), "");
    EXPECT_EQ(result.StoreStatus, TStoreStatus::ssSuccess) << result.Message;
  }

  // Within the seconds that a station takes to hear of the other one.
  static bool Shows(const ServiceConnection& screen, const CTImage& image) {
    TEnhancedSeriesObjectDescriptor object;
    object.SOPInstanceUID = image.SOPInstanceUID();
    // An empty answer means that the image isn't known yet, so the request is repeated until it
    // brings bytes or the time is up.
    return Eventually([&] {
      return !CoObjectStorageService(screen).GetObjectByEnhancedDescriptor(object).empty();
    });
  }
};

TEST_F(SharedDatabaseTest, ANewVolumeServesBothStations) {
  const std::filesystem::path added = folder_ / "added";
  std::filesystem::create_directories(added);
  CoVolumeProviderService service(admin_);
  VolumeArray volumes = service.GetVolumes();
  volumes[0].ReservedSpace = 100;  // takes nothing new
  TVolumeInfo& volume = volumes.Add();
  volume.ID = "NEW";
  volume.BasePath = added;
  // The whole list goes back, the old volume with its changed reserve and the new one together.
  service.Update(volumes);

  const CTImage first{.InstanceNumber = 1}, second{.InstanceNumber = 2};
  Store(admin_, first);
  EXPECT_TRUE(Shows(reader_, first));
  Store(scanner_, second);
  EXPECT_TRUE(Shows(physician_, second));
  const std::filesystem::recursive_directory_iterator entries(added);
  // One file for each of the two images: both must have landed in the new volume, whichever
  // connection stored them.
  EXPECT_EQ(std::count_if(begin(entries), end(entries),
                          [](const auto& entry) { return entry.is_regular_file(); }),
            2);
}

// From two scanners, or because one sends again what it thinks is lost.
TEST_F(SharedDatabaseTest, AnImageThatBothTakeInAtOnceIsThereOnce) {
  constexpr int kImages = 10;
  // Threads 0 and 2 use one station, 1 and 3 the other. Each sends all ten images, so 40 arrive
  // and the study must still count 10.
  const auto failures = AtOnce(4, [&](int i) {
    const auto screen = (i % 2 ? *second_ : practice_).LogIn(TestDatabase::kAdministrator);
    for (int number = 1; number <= kImages; ++number) Store(screen, {.InstanceNumber = number});
  });
  EXPECT_THAT(failures, testing::IsEmpty());
  const Studies studies{{"Chest", {"P1 DOE^JANE", "10 CT", "PRIOR"}}};
  for (const ServiceConnection& screen : {desk_, reader_}) Awaits(screen, studies, true);
  for (int number = 1; number <= kImages; ++number) {
    EXPECT_TRUE(Shows(reader_, {.InstanceNumber = number}));
  }
}

TEST_F(SharedDatabaseTest, AStudyThatBothDeleteLeavesItsDocumentsOnce) {
  const auto store = [&](TZRDicomObject& object) {
    EXPECT_EQ(CoObjectStorageService(admin_).StoreObject(object.ToBytes(), "").StoreStatus,
              TStoreStatus::ssSuccess);
  };
  for (int round = 0; round < 5; ++round) {
    const std::string study = "1.2.3.1" + std::to_string(round);
    for (const std::string& uid : {std::string("1.2.3.9"), study}) {
      store(*CTImage{.StudyInstanceUID = uid, .SeriesInstanceUID = uid + ".1"}.Make());
    }
    const auto letter = MakeReport(study + ".9.1", QUENNIC_REPORT_BASIC_TEXT);
    letter->StudyAttribute.StudyInstanceUID = study;
    letter->SeriesAttribute.SeriesInstanceUID = study + ".9";
    // This lets the letter outlive the study that it came with.
    letter->SetIsPatientLevelDocument(true);
    store(*letter);
    // One thread for each station. Neither may report an error, even if the other has already
    // removed the study.
    AtOnce(2, [&](int i) {
      const auto screen = (i ? *second_ : practice_).LogIn(TestDatabase::kAdministrator);
      EXPECT_EQ(CoPatientStudySeriesRecordService(screen)
                    .DeleteStudyRecordWithUID(study, "")
                    .ErrorMessage,
                "");
    });
  }
  // Five rounds leave five letters; if both stations kept one, there would be more. The join
  // counts only letters that still have their object.
  EXPECT_EQ(practice_.Read("SELECT COUNT(*) FROM SROBJECTS R"
                           " JOIN SERIESOBJECTS O ON O.SOPINSTANCEUID = R.SOPINSTANCEUID"),
            "5")
      << "a letter of each study";
}

// Both look into the queues of the database at the same moments.
TEST_F(SharedDatabaseTest, WhatWaitsIsDoneOnce) {
  constexpr const char* kStudies = "400";
  // The order matters: later statements copy from PATIENTSTUDY. Each of the 400 studies uses its
  // UID for its one series and one object too, so each queue gets 400 entries. RDB$FIELDS, a
  // system table of Firebird, merely supplies enough rows to select from. The entries in
  // RECEIVELIST are dated a day back.
  for (const char* sql :
       {"INSERT INTO ROUTINGLIST (RULEID) VALUES ('R')",
        "INSERT INTO ROUTINGDESTINATIONMAP (RULEID, DESTINATIONNAME, DESTINATIONTYPE)"
        " VALUES ('R', 'GONE', 0)",
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID)"
        " SELECT FIRST 400 UUID_TO_CHAR(GEN_UUID()) FROM RDB$FIELDS",
        "INSERT INTO GENERALSERIES (SERIESINSTANCEUID, STUDYINSTANCEUID, INTERNALSTUDYID)"
        " SELECT STUDYINSTANCEUID, STUDYINSTANCEUID, INTERNALSTUDYID FROM PATIENTSTUDY",
        "INSERT INTO SERIESOBJECTS (SOPINSTANCEUID, SERIESINSTANCEUID, FILEEXISTS)"
        " SELECT STUDYINSTANCEUID, STUDYINSTANCEUID, 'Y' FROM PATIENTSTUDY",
        "INSERT INTO ROUTINGOBJECTQUEUE (SOPINSTANCEUID, STUDYINSTANCEUID)"
        " SELECT STUDYINSTANCEUID, STUDYINSTANCEUID FROM PATIENTSTUDY",
        "INSERT INTO RECEIVELIST (STUDYINSTANCEUID, AETITLE, TIMEUPDATED)"
        " SELECT STUDYINSTANCEUID, 'CT', CURRENT_TIMESTAMP - 1 FROM PATIENTSTUDY",
        "INSERT INTO STUDYTRACKERLISTQUEUE (INTERNALSTUDYID, USERID, REASONFORACCESS, OPERATIONSTR,"
        " SESSIONGUID) SELECT INTERNALSTUDYID, 1, 0, 'INSERT', 'any' FROM PATIENTSTUDY"}) {
    practice_.Change(sql);
  }
  // The tracker is summed by SESSIONREFCOUNT, as work done twice may raise a count there instead
  // of adding a row.
  const struct {
    std::string queue, done;
  } works[] = {{"ROUTINGOBJECTQUEUE", "SELECT COUNT(*) FROM COMMUNICATIONLOG"},
               {"RECEIVELIST", "SELECT COUNT(*) FROM RECEIVESTUDYLOG"},
               {"STUDYTRACKERLISTQUEUE", "SELECT SUM(SESSIONREFCOUNT) FROM STUDYTRACKERLIST"}};
  for (const auto& [queue, done] : works) {
    EXPECT_TRUE(Eventually([&] {
      return practice_.Read("SELECT FIRST 1 'more' FROM " + queue).empty();
    })) << queue;
    // More than 400 means that both stations took the same entry, fewer that one got lost on the
    // way out of the queue.
    EXPECT_EQ(practice_.Read(done), kStudies) << queue;
  }
}

}  // namespace
}  // namespace station
