// Images that lie in the cloud, and what becomes of them while the link to it is cut.

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "contract/patient_study_series_record_service.h"
#include "data/storage/azure_transfer.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "services/storage/volume_move.h"
#include "tests/services/storage/volumes_test.h"

namespace station {
namespace {

class CloudTest : public VolumesTest {
 protected:
  void SetVolumes() { VolumesTest::SetVolumes({{"CLOUD", 0}, {"OLD", 0}}); }

  // As after some time, in which nobody has asked for it.
  void RestoreLink() {
    account_.SetLink(BlobAccount::kUp);
    SetVolumes();
    DeleteOldFiles();
  }
};

TEST_F(CloudTest, WithoutALinkImagesGoToADisk) {
  SetVolumes();
  Store(1, 4);
  EXPECT_EQ(account_.CountBlobs(), 4);
  account_.SetLink(BlobAccount::kDown);
  Store(3, 6);  // two of them are there already
  EXPECT_EQ(CountFiles("OLD"), 2);
  RestoreLink();
  EXPECT_EQ(CountReadable(6), 6);
  EXPECT_EQ(account_.CountBlobs(), 4);
}

// The study goes to another patient by mistake. Given back, its image has the name of the old file,
// which the station is just deleting.
TEST_F(CloudTest, NoFileIsWrittenWhileItsNameIsBeingDeleted) {
  SetVolumes();
  Store(1, 1);
  const CTImage other{.PatientID = "P2", .StudyInstanceUID = "1.9", .SeriesInstanceUID = "1.9.1"};
  CoObjectStorageService(admin_).StoreObject(other.Make()->ToBytes(), "");
  const auto give_to = [&](int patient) {
    CoPatientStudySeriesRecordService records(admin_);
    TStudyRecord study = *records.GetDetailedStudyRecordWithStudyUID(CTImage{}.StudyInstanceUID);
    study.InternalPatientID = patient;
    records.SaveAndReturnUpdatedStudyRecord(study, 0, "");
  };
  give_to(2);
  const auto expected_files = [] {
    return Number("SELECT COUNT(*) FROM FILEDELETEQUEUE WHERE NEXTATTEMPT > UTC_NOW()");
  };
  const int expected_before = expected_files();
  std::jthread correction;
  account_.BeforeDeletion([&] {
    correction = std::jthread([&] { give_to(1); });
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_EQ(expected_files(), expected_before);
  });
  while (!DeleteQueuedFiles(ServerConnection())) continue;
  ASSERT_TRUE(correction.joinable());
  correction.join();
  DeleteOldFiles();
  EXPECT_EQ(CountReadable(1), 1);
  EXPECT_EQ(account_.CountBlobs(), 2);
}

TEST_F(CloudTest, NothingStaysOfAnImageWhoseArrivalTheAccountCouldNotConfirm) {
  SetVolumes();
  account_.SetLink(BlobAccount::kLosesAnswers);
  Store(1, 1);
  EXPECT_EQ(account_.CountBlobs(), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FILEDELETEQUEUE Q"
                   " JOIN SERIESOBJECTS O ON O.SOPINSTANCEUID = Q.SOPINSTANCEUID"),
            1);
  RestoreLink();
  EXPECT_EQ(account_.CountBlobs(), 0);
  EXPECT_EQ(CountReadable(1), 1);
}

TEST_F(CloudTest, NothingStaysOfAnImportThatWasKilledWhenTheNextOneChoosesAnotherVolume) {
  VolumesTest::SetVolumes({{"OLD", 0}});
  Store(1, 1);
  Execute("UPDATE SERIESOBJECTS SET VOLUMEID = 'UNASSIGNED', FILEEXISTS = 'N'");
  SetVolumes();
  Store(1, 1);
  EXPECT_EQ(account_.CountBlobs(), 1);
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("OLD"), 0);
  EXPECT_EQ(CountReadable(1), 1);
}

TEST_F(CloudTest, WithoutALinkTheSecondCopyServesAndNoImageIsPassedOver) {
  SetVolumes();
  Store(1, 2);
  Execute("UPDATE SERIESOBJECTS SET LOCALFILEID = '\\copy.dcm' WHERE OBJECTNUMBER = 1");
  Execute("UPDATE SERIESOBJECTS SET BACKUPVOLUMEID = 'OLD' WHERE OBJECTNUMBER = 1");
  CTImage{}.Make()->SaveToFile(folder_ / "OLD/copy.dcm");
  account_.SetLink(BlobAccount::kDown);
  EXPECT_EQ(CountReadable(2), 1);
  EXPECT_THROW(CoUpdateInfoService(ServerConnection()).UpdateAllImagesInfo(), EZRWinHttpException);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFIG WHERE ITEM CONTAINING 'Missing DICOM Image'"
                   " AND STRVALUE = '1.2.3.1.1.2'"),
            0);
}

TEST_F(CloudTest, WithoutALinkNoMoveMakesAnOldFileTheImage) {
  VolumesTest::SetVolumes({{"OLD", 0}});
  Store(1, 1);
  SetVolumes();
  const auto newer = CTImage{}.Make();
  newer->SeriesObjectAttribute.InstanceCreationDate = "20300101";
  CoObjectStorageService(admin_).StoreObject(newer->ToBytes(), "");
  EXPECT_EQ(account_.CountBlobs(), 1);
  StartMove("OLD");
  account_.SetLink(BlobAccount::kDown);
  MoveObjects(ServerConnection());
  EXPECT_EQ(CountReadable(1), 0);
}

// It sends the header ahead, and gets the address for the file.
TEST_F(CloudTest, AFrontEndWritesAnImageByItself) {
  VolumesTest::SetVolumes({{"OLD", 0}});
  Store(1, 1);
  SetVolumes();
  AddUser("COLLEAGUE");
  Execute("UPDATE ROLELIST SET CANTRANSCRIBE = 'Y'");
  Execute("UPDATE SERIESOBJECTS SET LASTUPDATEUSER = 'COLLEAGUE'");
  CoObjectStorageService storage(admin_), colleague(LogIn("COLLEAGUE"));
  const auto write = [&](TZRDicomObject& image) {
    image.SeriesObjectAttribute.InstanceCreationDate = "20300101";
    Binary header;
    std::string name, url;
    storage.StoreObjectHeaders(image.HeaderToBytes(), header, name, url);
    const std::string uid = image.SeriesObjectAttribute.SOPInstanceUID();
    EXPECT_FALSE(storage.MarkObjectAsSaved(uid, url, ""));
    const std::vector<std::byte> bytes = image.ToBytes();
    UploadBlob(TZRAzureBlobStorage(url), "",
               {bytes.size(),
                [&](std::uint64_t offset, std::span<std::byte> buffer) {
                  std::copy_n(bytes.begin() + offset, buffer.size(), buffer.begin());
                }},
               /*verification=*/false, {});
    EXPECT_TRUE(storage.MarkObjectAsSaved(uid, url, ""));
    EXPECT_TRUE(colleague.MarkObjectAsSaved(uid, url, ""));
  };
  for (const int number : {1, 2}) {  // the first one anew
    write(*CTImage{.InstanceNumber = number}.Make());
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTS WHERE LASTUPDATEUSER = 'COLLEAGUE'"), 0)
      << "who has written no version that is here";
  DeleteOldFiles();
  EXPECT_EQ(account_.CountBlobs(), 2);
  EXPECT_EQ(CountFiles("OLD"), 0);
  EXPECT_EQ(CountReadable(2), 2);

  // A colleague has put the exam behind another one, where viewers look for its sound.
  const CTImage first{.StudyInstanceUID = "1.9", .SeriesInstanceUID = "1.9.1"};
  storage.StoreObject(first.Make()->ToBytes(), "");
  Execute(
      "INSERT INTO STUDYGROUP (INTERNALSTUDYID, PRIMARYINTERNALSTUDYID)"
      " SELECT S.INTERNALSTUDYID, F.INTERNALSTUDYID FROM PATIENTSTUDY S"
      " JOIN PATIENTSTUDY F ON F.STUDYINSTANCEUID = '1.9'");
  const auto sound = CTImage{.SeriesInstanceUID = "1.2.3.1.6"}.Make();
  sound->SeriesAttribute.Modality = "AU";
  write(*sound);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM GENERALSERIES WHERE STUDYINSTANCEUID = '1.9'"), 2);
}

// The window of an image stands in its file alone.
TEST_F(CloudTest, AnImageThatTheStationChangesComesHereFirst) {
  SetVolumes();
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME, AETITLE) VALUES (7, 'Ward', 'WARD')");
  Execute(
      "INSERT INTO RECEIVESERVICE (SERVICEID, CUSTOMSCRIPT)"
      " VALUES (7, 'begin MyDicomObject.WriteTagString($0028, $1050, ''7'') end.')");
  CoObjectStorageService storage(admin_);
  const auto url_for = [&](const CTImage& image) {
    Binary header;
    std::string name, url;
    storage.StoreObjectHeaders(image.Make()->HeaderToBytes(), header, name, url);
    return url;
  };
  EXPECT_NE(url_for({.InstanceNumber = 1}), "");
  Configuration().Dicom().DICOMIngestionStation.SetValue("Ward");
  EXPECT_EQ(url_for({.InstanceNumber = 2}), "");
  Configuration().Dicom().DICOMIngestionStation.SetValue("");
}

TEST_F(CloudTest, ImagesMoveThereAndBack) {
  VolumesTest::SetVolumes({{"CLOUD", 100}, {"OLD", 0}});  // new ones stay here
  Store(1, 5);
  EXPECT_EQ(CountFiles("OLD"), 5);
  StartMove("CLOUD");
  account_.SetLink(BlobAccount::kDown);
  EXPECT_TRUE(MoveObjects(ServerConnection()));
  account_.SetLink(BlobAccount::kUp);
  VolumesTest::SetVolumes({{"CLOUD", 100}, {"OLD", 0}});
  while (!MoveObjects(ServerConnection())) continue;
  DeleteOldFiles();
  EXPECT_EQ(account_.CountBlobs(), 5);
  EXPECT_EQ(CountFiles("OLD"), 0);
  EXPECT_EQ(CountReadable(5), 5);

  StartMove("OLD");
  while (!MoveObjects(ServerConnection())) continue;
  DeleteOldFiles();
  EXPECT_EQ(account_.CountBlobs(), 0);
  EXPECT_EQ(CountReadable(5), 5);
}

}  // namespace
}  // namespace station
