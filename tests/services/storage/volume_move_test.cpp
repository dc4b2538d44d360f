// A disk is to be replaced: its objects move to another one while the station is at work.

#include <gmock/gmock.h>

#include <filesystem>
#include <span>
#include <thread>

#include "contract/db_regeneration_service.h"
#include "contract/message_service.h"
#include "data/dicomtypes/dicom_dates.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/import/bulk_import.h"
#include "dicom/import/parent_info.h"
#include "foundation/files.h"
#include "services/exchange/correction_times.h"
#include "services/records/study_file_move.h"
#include "services/storage/volume_move.h"
#include "tests/services/during_change.h"
#include "tests/services/storage/volumes_test.h"
#include "tests/support/eventually.h"

namespace station {
namespace {

constexpr DcmTagKey kComments{0x0020, 0x4000};

// Objects are sent a second time under the same UID in several tests. The comment "new" in the
// later ones is what tells their files from the earlier ones.
class VolumeMoveTest : public VolumesTest {
 protected:
  // Corrected since it was stored.
  static std::shared_ptr<TZRDicomObject> NewImage(int number) {
    const auto image = CTImage{.InstanceNumber = number}.Make();
    // Two days ahead, so that the object is newer than the stored one and replaces it.
    image->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
    image->DicomInfo().SetTagStr(kComments, "new");
    return image;
  }

  void PostAttachment() const {
    TMessageAttachmentInfo attachment;
    attachment.FileName = "letter.pdf";
    attachment.FileContent = {std::byte{'%'}};
    std::string guid;
    EXPECT_EQ(CoMessageService(admin_).PostAttachment(attachment, "", "admin", guid).ErrorMessage,
              "");
  }

  // Asks the service for each object and doesn't look into the folders, so it counts what the
  // database leads to, not what merely lies on the disk.
  int CountNew(int last) {
    int count = 0;
    CoObjectStorageService storage(admin_);
    for (int number = 1; number <= last; ++number) {
      TEnhancedSeriesObjectDescriptor object;
      object.SOPInstanceUID = CTImage{.InstanceNumber = number}.SOPInstanceUID();
      const Binary bytes = storage.GetObjectByEnhancedDescriptor(object);
      // An object that can't be had comes back empty and must not be parsed; it simply isn't
      // counted.
      count += !bytes.empty() &&
               ReadDicomObject(std::span(bytes))->DicomInfo().GetTagStr(kComments) == "new";
    }
    return count;
  }
};

// Each may be the last chance to know of its file.
TEST_F(VolumeMoveTest, FilesAreDeletedAlsoWhileTheVolumesAreSaved) {
  SetVolumes({{"OLD", 0}, {"NEW", 0}});
  // Saves the same volumes over and over, so that the notes below are written while the rows of
  // the volumes are being changed.
  std::jthread administrator([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) SetVolumes({{"OLD", 0}, {"NEW", 0}});
  });
  constexpr int kCount = 5000;
  for (int i = 0; i < kCount; ++i) {
    // Not due yet, or the station would begin to delete them.
    Execute("EXECUTE PROCEDURE DELETE_FILE('1', 'OLD', :NAME, NULL, DATEADD(1 DAY TO UTC_NOW()))",
            {{"NAME", i}});
  }
  // Assigning an empty thread asks the running one to stop and waits for it, so no save is under
  // way when the notes are counted.
  administrator = {};
  // Each name must be there at least once. A second note for the same file would do no harm, a
  // missing one would leave the file behind for good.
  EXPECT_EQ(Number("SELECT COUNT(DISTINCT FILENAME) FROM FILEDELETEQUEUE"), kCount);
}

TEST_F(VolumeMoveTest, VolumesThatGetOtherIDsKeepTheirImagesAndSecondCopies) {
  Store(1, 2);
  SetVolumes({{"OLD", 0}, {"NEW", 0}});
  // Stands in for the copier: the files are put on the second disk by hand, and the rows and the
  // setting below are made to fit.
  std::filesystem::copy(folder_ / "OLD", folder_ / "NEW", std::filesystem::copy_options::recursive);
  Execute("UPDATE SERIESOBJECTS SET BACKUPVOLUMEID = 'NEW'");
  SetText("Object Backup Volume ID", "NEW");
  CoVolumeProviderService service(admin_);
  // The first two rounds differ only by a blank at the end. In the third, COPIES passes from one
  // volume to the other in a single save, so a rename done one after the other could mix up the
  // images of both.
  const struct {
    std::string id, copies;
  } names[] = {{"DISK ", "COPIES"}, {"DISK", "COPIES"}, {"COPIES", "ARCHIVE"}, {"A", "B"}};
  for (const auto& [id, copies] : names) {
    VolumeArray volumes = service.GetVolumes();
    for (TVolumeInfo& volume : volumes) {
      // The IDs change from round to round, so the volume is told by its folder. Only the
      // beginning is compared, since the last round adds a slash.
      const bool is_old = volume.BasePath.starts_with((folder_ / "OLD").string());
      volume.ID = is_old ? id : copies;
      // The same folder written differently must not be taken for another disk.
      if (id == std::string("A")) volume.BasePath += '/';  // as some write folders
    }
    service.Update(volumes);
    EXPECT_EQ(CountReadable(2), 2) << id;
    // Had a rename been taken for the removal of a volume, its files would be noted for deletion
    // and vanish here.
    DeleteOldFiles();
    EXPECT_EQ(CountFiles("OLD"), 2) << id;
    EXPECT_EQ(CountFiles("NEW"), 2) << id;
  }
  // The setting for second copies must have followed the volume to its last ID, B, so that the new
  // images go to the other one.
  Store(3, 4);
  EXPECT_EQ(CountFiles("NEW"), 2) << "a volume for second copies remains one";
  for (const char* const change :
       {"DELETE FROM SERIESOBJECTS WHERE OBJECTNUMBER = 4",
        "UPDATE SERIESOBJECTS SET LASTUPDATEUSER = 'scanner' WHERE OBJECTNUMBER = 3"}) {
    // The volumes are renamed while somebody else is changing one of the images. The save must not
    // fail over that row; it may be left with its former ID for now.
    DuringChange(change, [&] {
      VolumeArray volumes = service.GetVolumes();
      // Two rounds turn A into A2 and then into A22.
      for (TVolumeInfo& volume : volumes) volume.ID += "2";
      EXPECT_NO_THROW(service.Update(volumes)) << "it can follow later: " << change;
    });
  }
  EXPECT_GE(Number("SELECT COUNT(*) FROM SERIESOBJECTS WHERE VOLUMEID = 'A22'"), 2);
  // Puts back an ID that is two renames old, so the station has to follow it from A to A22.
  Execute("UPDATE SERIESOBJECTS SET VOLUMEID = 'A' WHERE OBJECTNUMBER = 3");  // stored meanwhile
  // Ending the station is the last point at which such rows are brought up to date. Three are
  // expected, images 1 to 3, as the fourth was deleted.
  TerminateHandler();
  InitializeHandler({.DBName = database.Name()});
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTS WHERE VOLUMEID = 'A22'"), 3)
      << "at the latest when the station ends";
  // With the first disk emptied, the images can only come from their second copies, so the IDs of
  // those must have been kept up too.
  std::filesystem::remove_all(folder_ / "OLD");
  std::filesystem::create_directory(folder_ / "OLD");
  EXPECT_EQ(CountReadable(2), 2);
}

TEST_F(VolumeMoveTest, AVolumeIsEmptiedWhileObjectsArriveAndTheMoveIsBrokenOff) {
  Store(1, 12);
  // With this rule, objects that are stored get queued for routing. Moving one must not look like
  // storing it, or the first 12 would be sent out again; the last check counts them.
  Execute("INSERT INTO ROUTINGLIST (RULEID) VALUES ('any')");
  SetVolumes({{"OLD", 100}, {"NEW", 0}});
  StartMove("NEW");

  // Killed between copy and record: what lies there is nobody's.
  const auto next = CoUpdateInfoService(ServerConnection()).GetMigrationObjectList(1, "");
  ASSERT_THAT(next, testing::SizeIs(1));
  const std::string rest = "left by a move that was broken off";
  // The text isn't an image. If the move took a file that is already there for its own copy, this
  // object would become unreadable.
  GlobalDICOMFileSystem().SaveToVolume(std::as_bytes(std::span(rest)), "NEW", next[0].LocalFileID,
                                       false);
  // The new disk is gone for a while.
  std::filesystem::rename(folder_ / "NEW", folder_ / "AWAY");
  // Without the disk the move has to give up for now, and true lets the caller stop instead of
  // trying forever. The images must still be read from the old disk.
  EXPECT_TRUE(MoveObjects(ServerConnection()));
  EXPECT_EQ(CountReadable(12), 12);
  std::filesystem::rename(folder_ / "AWAY", folder_ / "NEW");

  {
    // The thread is joined at the end of the block, so all 24 objects are stored before anything
    // is counted.
    const std::jthread modality([&] { Store(13, 24); });
    while (!MoveObjects(ServerConnection())) continue;
  }
  // A move only notes the old files for deletion, so they have to be deleted before the folder can
  // be expected to be empty.
  DeleteOldFiles();
  EXPECT_FALSE(CoVolumeProviderService(admin_).CheckVolumeContainsObjects("OLD"));
  EXPECT_EQ(CountFiles("OLD"), 0);
  // 12 moved and 12 new ones, with nothing left over from the broken attempts.
  EXPECT_EQ(CountFiles("NEW"), 24);
  EXPECT_EQ(CountReadable(24), 24);
  // What arrived since may have been routed already.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROUTINGOBJECTQUEUE Q"
                   " JOIN SERIESOBJECTS O ON O.SOPINSTANCEUID = Q.SOPINSTANCEUID"
                   " WHERE O.OBJECTNUMBER <= 12"),
            0);
}

TEST_F(VolumeMoveTest, AttachmentsOfMessagesLeaveTheVolumeToo) {
  // Posted before NEW is set up, so the file lies in OLD and has to move.
  PostAttachment();
  SetVolumes({{"OLD", 100}, {"NEW", 0}});
  StartMove("NEW");
  while (!MoveObjects(ServerConnection())) continue;
  DeleteOldFiles();
  // The record has to change along with the file, or the attachment would be looked for on the
  // disk that is to be removed.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MESSAGEATTACHMENTLIST WHERE VOLUMEID = 'NEW'"), 1);
  EXPECT_FALSE(CoVolumeProviderService(admin_).CheckVolumeContainsObjects("OLD"));
  EXPECT_EQ(CountFiles("OLD"), 0);
  EXPECT_EQ(CountFiles("NEW"), 1);
}

TEST_F(VolumeMoveTest, ALostImageKeepsNothingElseThere) {
  PostAttachment();
  Store(1, 2);
  SetVolumes({{"OLD", 100}, {"NEW", 0}});
  StartMove("NEW");
  const auto objects = CoUpdateInfoService(ServerConnection()).GetMigrationObjectList(2, "");
  // The first object in line has no file any more and can't be moved, however often it is tried.
  GlobalDICOMFileSystem().DeleteFileWithException("OLD", objects[0].LocalFileID);
  // A fixed number of runs, whose results are not asked for, so the test ends even if the lost
  // image keeps the move from reporting that it is done.
  for (int run = 0; run < 4; ++run) MoveObjects(ServerConnection());
  // The other image and the attachment, neither of which may wait behind the lost one.
  EXPECT_EQ(CountFiles("NEW"), 2);
}

// Each attempt to write a file there would leave a note to delete it.
TEST_F(VolumeMoveTest, AttachmentsWaitForTheDiskThatTheyAreToGoTo) {
  PostAttachment();
  Store(1, 1);
  SetVolumes({{"OLD", 100}, {"NEW", 0}});
  StartMove("NEW");
  const auto notes = [] { return Number("SELECT COUNT(*) FROM FILEDELETEQUEUE"); };
  // There may be notes already, so only the difference counts.
  const int before = notes();
  std::filesystem::rename(folder_ / "NEW", folder_ / "AWAY");
  for (int run = 0; run < 4; ++run) MoveObjects(ServerConnection());
  // One note in four runs: the image is tried once, and the attachment not at all while the disk
  // is away.
  EXPECT_EQ(notes(), before + 1) << "for the image";
  std::filesystem::rename(folder_ / "AWAY", folder_ / "NEW");
  while (!MoveObjects(ServerConnection())) continue;
  // Once the disk is back, image and attachment both arrive, so nothing was given up for good.
  EXPECT_EQ(CountFiles("NEW"), 2);
}

TEST_F(VolumeMoveTest, ObjectsThatArriveAnewMeanwhileAreNotReplacedByTheirOldCopies) {
  constexpr int kImages = 40;
  Store(1, kImages);
  SetVolumes({{"OLD", 100}, {"NEW", 0}});
  // The files are written beforehand, so that the import below runs at the same time as the move.
  std::vector<std::string> files;
  for (int number = 1; number <= kImages; ++number) {
    files.push_back(folder_ / std::to_string(number));
    NewImage(number)->SaveToFile(files.back());
  }
  StartMove("NEW");
  {
    // For each image the new file may come before, during or after the copying of the old one. A
    // move that recorded its copy without checking for this would bring the old file back.
    const std::jthread disc([&] {
      // Objects that are already known must be processed too, since each of these has the UID of a
      // stored one.
      BulkImport import({.process_all = true}, [](const auto&, const ImportResult& result) {
        EXPECT_EQ(result.status, TStoreStatus::ssSuccess) << result.message;
      });
      for (const std::string& file : files) import.Add(file);
      import.Finish();
    });
    while (!MoveObjects(ServerConnection())) continue;
  }
  // The import is over by now, so a second move can take along whatever was stored anew behind the
  // first one.
  StartMove("NEW");
  while (!MoveObjects(ServerConnection())) continue;
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("OLD"), 0);
  // Exactly one file for each image: neither old copies nor abandoned ones may remain.
  EXPECT_EQ(CountFiles("NEW"), kImages);
  EXPECT_EQ(CountNew(kImages), kImages);
}

// Its objects have just been moved, so that the old files are still there, and one comes anew.
TEST_F(VolumeMoveTest, AStudyThatIsGivenToAnotherPatientTakesItsPresentFilesAlong) {
  Store(1, 2);
  const CTImage other{.PatientID = "P2", .StudyInstanceUID = "1.9", .SeriesInstanceUID = "1.9.1"};
  CoObjectStorageService storage(admin_);
  // Brings the second patient into the database, to whom the study is then given.
  storage.StoreObject(other.Make()->ToBytes(), "");
  SetVolumes({{"NEW", 0}, {"OLD", 0}});
  // These queues keep their own note of where a file lies. If it isn't changed along with the
  // object, they point to a file that will be deleted.
  for (const std::string queue : {"FAXPOSTQUEUE", "RPTEXPORTQUEUE"}) {
    Execute("INSERT INTO " + queue +
            " (SOPINSTANCEUID, VOLUMEID, LOCALFILEID) SELECT SOPINSTANCEUID, VOLUMEID, LOCALFILEID"
            " FROM SERIESOBJECTS WHERE OBJECTNUMBER = 2");
  }
  StartMove("NEW");
  while (!MoveObjects(ServerConnection())) continue;

  // Taken before the study changes hands, so that the report at the end refers to a file that is
  // no longer the present one.
  const int version = Number("SELECT MAX(FILEVERSION) FROM SERIESOBJECTS WHERE OBJECTNUMBER = 2");
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  struct : DbClient {
  } client;
  client.SetConnection(connection.get());
  {
    StudyFileMove files(client, 1, 1, 2);
    // Both are prepared before either is recorded, so the second finds its work already done and
    // must neither undo it nor delete the files in use.
    StudyFileMove same_files(client, 1, 1, 2);  // a front end has asked twice
    // Arrives between preparing and recording, so what was prepared for image 1 is out of date.
    // The new file has to be the one that goes along.
    storage.StoreObject(NewImage(1)->ToBytes(), "");
    files.RecordFiles(client);
    same_files.RecordFiles(client);
  }
  // Takes the connection from the client before it is used no more, as it is only lent.
  client.SetConnection(nullptr);
  // Meanwhile a copy was made of the file that the second one had.
  CoUpdateInfoService(ServerConnection())
      .UpdateBackupObject(CTImage{.InstanceNumber = 2}.SOPInstanceUID(), "OLD", version);
  // The copy is of a version that has been replaced, so it must not be recorded as a second copy.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTS WHERE BACKUPVOLUMEID IS NOT NULL"), 0);
  DeleteOldFiles();
  EXPECT_EQ(CountNew(2), 1);
  EXPECT_EQ(CountReadable(2), 2);
  EXPECT_EQ(CountFiles("OLD"), 0);
  // The two images and the one of the other patient; what the second, identical request had copied
  // must be gone.
  EXPECT_EQ(CountFiles("NEW"), 3);
  for (const std::string queue : {"FAXPOSTQUEUE", "RPTEXPORTQUEUE"}) {
    // Volume and file name both have to agree with the object's present ones.
    EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTS O JOIN " + queue +
                     " Q ON Q.LOCALFILEID = O.LOCALFILEID AND Q.VOLUMEID = O.VOLUMEID"
                     " WHERE O.VOLUMEID = 'NEW'"),
              1)
        << queue;
  }
}

// Another station has given the study to somebody else. This one fails to follow, and then somebody
// corrects it here meanwhile.
TEST_F(VolumeMoveTest, FilesFollowACorrectionOnlyWhenItStands) {
  constexpr int kImages = 20;
  const std::string series = CTImage{}.SeriesInstanceUID;
  Store(1, kImages);
  const CTImage other{.PatientID = "P2", .StudyInstanceUID = "1.9", .SeriesInstanceUID = "1.9.1"};
  CoObjectStorageService(admin_).StoreObject(other.Make()->ToBytes(), "");
  // Makes the sending station known under the title that the replicated object comes with below.
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME, AETITLE) VALUES (7, 'Ward', 'OTHER')");
  Execute("INSERT INTO RECEIVESERVICE (SERVICEID) VALUES (7)");
  // Sends what another station would: the parents of the series as this station has them, but with
  // patient P2 and the time of that correction. The answer is empty if it went well.
  const auto hear = [&](TDateTime given) {
    const auto info = ReadParentInfo(*BorrowConnection(*GetADODBPool()), series, {});
    const auto told = ReadDicomObject(std::span(info->Object));
    told->SeriesObjectAttribute.SetSOPInstanceUID(series);
    told->PatientAttribute.PatientID = "P2";
    WriteCorrectionTimes({.patient_of_study = given}, *told);
    return CoObjectStorageService(ServerConnection())
        .ReplicateObjectWithPriority(told->ToBytes(), "", 0, "OTHER", "TOLVANE")
        .Message;
  };
  // Besides counting, checks after each attempt that no image is lost and that the 20 files and
  // the one of the other patient are all there is. The result is the number of objects whose files
  // lie in the folders of P2's studies: 1 as long as only the other image does.
  const auto count_moved = [&] {
    DeleteOldFiles();
    EXPECT_EQ(CountReadable(kImages), kImages);
    EXPECT_EQ(CountFiles("OLD"), kImages + 1);
    return Number(
        "SELECT COUNT(*) FROM SERIESOBJECTS O"
        " JOIN PATIENTSTUDY S ON S.PATIENTID = 'P2'"
        " JOIN CREATE_STUDY_PATH(S.INTERNALPATIENTID, S.INTERNALSTUDYID) F ON 1 = 1"
        " WHERE O.LOCALFILEID STARTING WITH F.STUDYPATH");
  };

  // Lets the correction fail in the database while its time is being recorded, so the files must
  // stay where they were.
  Execute(
      "CREATE TRIGGER REFUSE FOR CORRECTIONTIMES BEFORE INSERT AS BEGIN"
      " EXCEPTION IS_NOT_EMPTY 'The disk is full'; END");
  EXPECT_THAT(hear(Now()), testing::HasSubstr("The disk is full"));
  Execute("DROP TRIGGER REFUSE");
  EXPECT_EQ(count_moved(), 1);
  // While the message is being handled, a correction dated a day ahead is recorded here. The one
  // that was heard is older and must give way without an error.
  DuringChange(
      "EXECUTE BLOCK AS BEGIN UPDATE PATIENTSTUDY SET LASTUPDATEUSER = 'admin';"
      " INSERT INTO CORRECTIONTIMES (SERIESINSTANCEUID, CORRECTEDROW, TIMECORRECTED)"
      " VALUES ('" +
          series + "', 16, DATEADD(1 DAY TO CURRENT_TIMESTAMP)); END",
      [&] { EXPECT_EQ(hear(Now()), ""); });
  EXPECT_EQ(count_moved(), 1);
  // Two days ahead is later than the correction made here, so this one holds and all 20 images
  // join the one already with P2.
  EXPECT_EQ(hear(Now() + 2), "");
  EXPECT_EQ(count_moved(), kImages + 1);
}

TEST_F(VolumeMoveTest, AnObjectIsNeverRecordedWhereItHasNoFile) {
  Store(1, 1);
  // Gives the same folder a second name, so that a file seems to have a copy which is in fact the
  // file itself.
  std::filesystem::create_directory_symlink(folder_ / "OLD", folder_ / "SAME");
  SetVolumes({{"OLD", 0}, {"NEW", 0}, {"SAME", 0}});
  CoUpdateInfoService service(ServerConnection());
  const std::string uid = CTImage{}.SOPInstanceUID();
  EXPECT_FALSE(service.UpdateMigrationObject(uid, "OLD", "NEW"));   // not copied
  // If this were accepted, the old file would be noted for deletion, and with it the only one
  // there is.
  EXPECT_FALSE(service.UpdateMigrationObject(uid, "OLD", "SAME"));  // the very same file
  DeleteOldFiles();
  EXPECT_EQ(CountReadable(1), 1);
}

// Front ends don't wait for each other's files.
TEST_F(VolumeMoveTest, ACopyOfAnOlderFileIsNotTakenIntoUse) {
  Store(1, 1);
  SetVolumes({{"OLD", 0}, {"NEW", 0}});
  // Whoever copies a file leaves such a note first, with the version that is being copied. The
  // date far ahead keeps it from being deleted during the test.
  Execute(
      "INSERT INTO FILEDELETEQUEUE (SOPINSTANCEUID, BASEPATH, FILENAME, FILEVERSION, NEXTATTEMPT)"
      " SELECT O.SOPINSTANCEUID, V.BASEPATH, O.LOCALFILEID, O.FILEVERSION, DATE '2999-01-01'"
      "   FROM SERIESOBJECTS O JOIN VOLUMES V ON V.VOLUMEID = 'NEW'");
  const std::string uid = CTImage{}.SOPInstanceUID();
  CoUpdateInfoService service(ServerConnection());
  std::filesystem::copy(folder_ / "OLD", folder_ / "NEW", std::filesystem::copy_options::recursive);
  // The object now counts as newer than the file that was copied, although the copy itself is
  // complete.
  Execute("UPDATE SERIESOBJECTS SET FILEVERSION = FILEVERSION + 1");  // as whoever stores it anew
  EXPECT_FALSE(service.UpdateMigrationObject(uid, "OLD", "NEW"));
  // With the note at the version of the object the same call succeeds, so it is the version that
  // decided before.
  Execute("UPDATE FILEDELETEQUEUE SET FILEVERSION = FILEVERSION + 1");
  EXPECT_TRUE(service.UpdateMigrationObject(uid, "OLD", "NEW"));
}

// Its backup was made while they moved.
TEST_F(VolumeMoveTest, ARestoredDatabaseLosesNoObjectThatHasMovedSince) {
  Store(1, 2);
  SetVolumes({{"OLD", 0}, {"NEW", 0}});
  StartMove("NEW");
  while (!MoveObjects(ServerConnection())) continue;
  DeleteOldFiles();
  // Puts the rows back to the state before the move, although the files in OLD have been deleted.
  Execute("UPDATE SERIESOBJECTS SET VOLUMEID = 'OLD'");
  // The backup also holds the notes for the copies that were about to be made. Followed blindly,
  // they would delete the only files left.
  Execute(
      "INSERT INTO FILEDELETEQUEUE (FAILURES, SOPINSTANCEUID, BASEPATH, FILENAME, FILEVERSION)"
      " SELECT 0, O.SOPINSTANCEUID, V.BASEPATH, O.LOCALFILEID, O.FILEVERSION"
      "   FROM SERIESOBJECTS O JOIN VOLUMES V ON V.VOLUMEID = 'NEW'");
  DeleteOldFiles();
  // The rows still say OLD, so the objects must be found on the other volume all the same.
  EXPECT_EQ(CountReadable(2), 2);

  CoDBRegenerationService regeneration(admin_);
  // Reads the volumes again so that the rows name the disk on which the files really are.
  regeneration.RegenerateDB(true, 0, StringArray({"OLD", "NEW"}));
  // The work goes on after the call returns, so the test waits for its end before it looks at the
  // rows.
  ASSERT_TRUE(Eventually([&] { return regeneration.CheckRegenerateComplete(); }));
  // Deletes once more, now that the rows have changed, to show that no note is left that could hit
  // a file in use.
  DeleteOldFiles();
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTS WHERE VOLUMEID = 'NEW'"), 2);
  EXPECT_EQ(CountReadable(2), 2);
}

}  // namespace
}  // namespace station
