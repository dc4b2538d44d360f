// Every object has a second file on a volume of its own, which follows what happens to the first.

#include <gmock/gmock.h>

#include "contract/file_deletion_service.h"
#include "data/dicomtypes/dicom_dates.h"
#include "dicom/import/object_turn.h"
#include "foundation/config/system_settings.h"
#include "foundation/files.h"
#include "services/storage/file_copies.h"
#include "services/storage/object_backup.h"
#include "services/storage/volume_move.h"
#include "tests/services/storage/volumes_test.h"

namespace station {
namespace {

class ObjectBackupTest : public VolumesTest {
 protected:
  ObjectBackupTest() {
    std::filesystem::create_directory(folder_ / "COPY");
    SetVolumes({{"COPY", 0}, {"OLD", 0}});
    SetText("Object Backup Volume ID", "COPY");
    ViewerConfiguration().System().ObjectBackupEnabled.SetValue(true);
  }
  ~ObjectBackupTest() override {
    ViewerConfiguration().System().ObjectBackupEnabled.SetValue(false);
  }

  static void BackUp() {
    while (!BackUpObjects(ServerConnection())) continue;
  }

  std::vector<std::filesystem::path> Files(const std::string& volume) const {
    std::vector<std::filesystem::path> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_ / volume)) {
      if (entry.is_regular_file()) files.push_back(entry.path());
    }
    std::ranges::sort(files);
    return files;
  }

  Binary Read(int number) {
    TEnhancedSeriesObjectDescriptor object;
    object.SOPInstanceUID = CTImage{.InstanceNumber = number}.SOPInstanceUID();
    return CoObjectStorageService(admin_).GetObjectByEnhancedDescriptor(object);
  }

  void Delete(int number) {
    EXPECT_TRUE(CoObjectStorageService(admin_).DeleteObject(
        CTImage{.InstanceNumber = number}.SOPInstanceUID(), ""));
  }
};

TEST_F(ObjectBackupTest, CopiesFollowTheirObjects) {
  Store(1, 8);
  EXPECT_EQ(CountFiles("COPY"), 0);  // though it comes first
  BackUp();
  EXPECT_EQ(CountFiles("COPY"), 8);

  // The disk is lost.
  std::filesystem::rename(folder_ / "OLD", folder_ / "AWAY");
  EXPECT_EQ(CountReadable(8), 8);
  std::filesystem::rename(folder_ / "AWAY", folder_ / "OLD");

  Delete(1);
  const auto corrected = CTImage{.InstanceNumber = 2}.Make();
  corrected->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
  CoObjectStorageService(admin_).StoreObject(corrected->ToBytes(), "");
  std::filesystem::rename(folder_ / "OLD", folder_ / "AWAY");
  EXPECT_TRUE(Read(2).empty());  // the copy is that of the old file
  std::filesystem::rename(folder_ / "AWAY", folder_ / "OLD");
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("COPY"), 6);  // the old file of the second one is no copy of the new one
  BackUp();
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("COPY"), 7);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTS WHERE BACKUPVOLUMEID = 'COPY'"), 7);
}

TEST_F(ObjectBackupTest, ACopyThatNobodyHasRecordedGoes) {
  Store(1, 2);
  const auto objects = CoUpdateInfoService(ServerConnection()).GetBackupObjectList(10, "");
  ASSERT_THAT(objects, testing::SizeIs(2));
  for (const TBackupSeriesObject& object : objects) {  // and then the station was killed
    const ObjectFileTurn turn(object.SOPInstanceUID);
    EXPECT_TRUE(CopyObjectFile(object.SOPInstanceUID, object.VolumeID, object.LocalFileID, "COPY"));
  }
  Delete(1);
  BackUp();
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("COPY"), 1);
  EXPECT_EQ(CountFiles("OLD"), 1);
}

TEST_F(ObjectBackupTest, ACopyThatIsMadeWhileItsPredecessorGoesIsNotForgotten) {
  Store(1, 1);
  Execute(
      "INSERT INTO FILEDELETEQUEUE (FAILURES, SOPINSTANCEUID, BASEPATH, FILENAME)"
      " SELECT 0, O.SOPINSTANCEUID, V.BASEPATH, O.LOCALFILEID"
      "   FROM SERIESOBJECTS O JOIN VOLUMES V ON V.VOLUMEID = 'COPY'");
  CoFileDeletionService queue(ServerConnection());
  const auto deleted = queue.GetFileDeletionList(10);
  const auto objects = CoUpdateInfoService(ServerConnection()).GetBackupObjectList(10, "");
  {
    const ObjectFileTurn turn(objects[0].SOPInstanceUID);
    EXPECT_TRUE(CopyObjectFile(objects[0].SOPInstanceUID, "OLD", objects[0].LocalFileID, "COPY"));
  }
  queue.ProcessList(deleted, {});
  Delete(1);  // before the copy was recorded
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("COPY"), 0);
}

TEST_F(ObjectBackupTest, CopiesMoveToAnotherVolumeWhenItGetsTheirTask) {
  Store(1, 4);
  BackUp();
  SetVolumes({{"COPY", 100}, {"OLD", 0}, {"NEW", 0}});
  SetText("Object Backup Volume ID", "NEW");
  Store(5, 5);
  BackUp();
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("COPY"), 0);
  EXPECT_EQ(CountFiles("NEW"), 5);

  // An object that is moved to where its copy lies has one file, and keeps it.
  SetText("Object Backup Volume ID", "");
  SetText("Object Migration Volume ID", "NEW");
  CoUpdateInfoService(ServerConnection()).UpdateMigrationProgress("", false);
  while (!MoveObjects(ServerConnection())) continue;
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("OLD"), 0);
  EXPECT_EQ(CountFiles("NEW"), 5);
  EXPECT_EQ(CountReadable(5), 5);
}

TEST_F(ObjectBackupTest, ALostFileKeepsNoOtherFromItsNextCopy) {
  Store(1, 3);
  BackUp();
  for (const char* volume : {"OLD", "COPY"}) std::filesystem::remove(Files(volume)[0]);
  std::filesystem::create_directory(folder_ / "NEXT");
  SetVolumes({{"COPY", 0}, {"OLD", 0}, {"NEW", 0}, {"NEXT", 0}});
  for (const char* volume : {"NEW", "NEXT"}) {
    SetText("Object Backup Volume ID", volume);
    BackUp();
    EXPECT_EQ(CountFiles(volume), 2);
  }
}

TEST_F(ObjectBackupTest, AFolderIsNoCopyOfItself) {
  Store(1, 1);
  std::filesystem::create_directory_symlink(folder_ / "OLD", folder_ / "SAME");
  SetVolumes({{"OLD", 0}, {"SAME", 0}});
  SetText("Object Backup Volume ID", "SAME");
  BackUp();
  DeleteOldFiles();
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTS WHERE BACKUPVOLUMEID IS NULL"), 1);
  EXPECT_EQ(CountReadable(1), 1);
}

TEST_F(ObjectBackupTest, NoCopyIsMadeWhereTheDiskIsMissing) {
  Store(1, 2);
  BackUp();
  std::filesystem::rename(folder_ / "COPY", folder_ / "AWAY");
  std::filesystem::create_directory(folder_ / "COPY");  // where it was mounted
  Store(3, 3);
  Delete(1);
  BackUp();
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("COPY"), 0);
  EXPECT_THROW(CheckBackupVolume(), EVolumeNotFound);
  std::filesystem::remove(folder_ / "COPY");
  std::filesystem::rename(folder_ / "AWAY", folder_ / "COPY");
  BackUp();
  EXPECT_NO_THROW(CheckBackupVolume());
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("COPY"), 2);
}

// A file may be cut short, overwritten, or gone.
TEST_F(ObjectBackupTest, TheWholeFileServesAndIsTheOneThatMoves) {
  Store(1, 4);
  BackUp();
  const Binary whole = Read(1);
  const auto files = Files("OLD");
  std::filesystem::resize_file(files[0], std::filesystem::file_size(files[0]) / 2);
  WriteWholeFile(files[1], std::string(5000, '\0'));
  std::filesystem::remove(files[2]);
  EXPECT_EQ(Read(1).size(), whole.size());
  EXPECT_EQ(CountReadable(4), 4);

  SetVolumes({{"COPY", 0}, {"OLD", 0}, {"NEW", 0}});
  StartMove("NEW");
  while (!MoveObjects(ServerConnection())) continue;
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("NEW"), 4);
  SetText("Object Backup Volume ID", "");
  std::filesystem::rename(folder_ / "COPY", folder_ / "AWAY");
  EXPECT_EQ(Read(1).size(), whole.size());
  EXPECT_EQ(CountReadable(4), 4);
}

}  // namespace
}  // namespace station
