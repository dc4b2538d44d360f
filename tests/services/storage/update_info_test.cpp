// What the database knows of stored objects is brought up to date, from their files and by others.

#include <gmock/gmock.h>

#include <filesystem>

#include "contract/update_info_service.h"
#include "contract/volume_provider_service.h"
#include "data/dicomtypes/dicom_dates.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/import/import_manager.h"
#include "host/server_connection.h"
#include "platform/rpc/exceptions.h"
#include "tests/services/worklist/worklist_test.h"
#include "tests/support/ct_image.h"
#include "tests/support/rows.h"

namespace station {
namespace {

using testing::SizeIs;

// The order makes two readings comparable as plain text.
constexpr const char* kFrames = "SELECT * FROM SERIESOBJECTSFRAMES ORDER BY FRAMENUMBER";

// Prepares a station with two volumes, DISK for what is stored and COPY for second copies. Images
// are stored directly through the import code, and the tests then damage or extend the rows by SQL
// before they call the service.
class UpdateInfoTest : public WorklistTest {
 protected:
  UpdateInfoTest() {
    VolumeArray volumes;
    for (const char* id : {"DISK", "COPY"}) {
      TVolumeInfo& volume = volumes.Add();
      volume.ID = id;
      volume.BasePath = folder_ / id;
      std::filesystem::create_directory(folder_ / id);
      // The size already includes the entry just added, so it is 1 for DISK, which gets 0, and 2
      // for COPY, which gets 100. The tests rely on new images landing on DISK.
      volume.ReservedSpace = volumes.size() == 1 ? 0 : 100;
    }
    CoVolumeProviderService(FrontEnd()).Update(volumes);
  }

  // Gives the columns separated by blanks and the rows by "; ", with "-" for a value that is
  // missing.
  static std::string Rows(const std::string& sql) {
    return ReadRows(*BorrowConnection(*GetADODBPool()), sql);
  }

  // A failed ASSERT leaves only this function, not the test that called it, so what follows there
  // still runs.
  static void Store(TZRDicomObject& object) {
    const ImportResult result = StoreObject(object, {});
    ASSERT_EQ(result.status, TStoreStatus::ssSuccess) << result.message;
  }

  const TempFolder folder_;
  // Calls as the station itself, without a user. Tests that are about rights log in and make a
  // service of their own.
  CoUpdateInfoService service_{ServerConnection()};
};

TEST_F(UpdateInfoTest, ASeriesComesWithAllThatIsKnownOfItsStudyAndPatient) {
  Store(*CTImage{}.Make());
  const int study = Number("SELECT INTERNALSTUDYID FROM PATIENTSTUDY");
  const int patient = Number("SELECT INTERNALPATIENTID FROM PATIENTMODULE");
  // Without codes the array is absent, which callers can tell from one that is present but empty.
  EXPECT_FALSE(
      service_.GetDicomUpdateInfo(CTImage{}.SeriesInstanceUID).ProcCodeUpdateInfoArray.IsPresent())
      << "there are none";
  // The rows are tied to the image by the internal IDs read above, since the service starts from
  // nothing but the UID of the series.
  Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", patient},
                              {"ALLERGYNAME", "Iodine"},
                              {"ALLERGYNOTES", "Rash"},
                              {"SEVERITY", "Mild"}});
  Insert("PATIENTVISIT",
         {{"INTERNALVISITID", 70}, {"INTERNALPATIENTID", patient}, {"VISITNUMBER", "V7"}});
  Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", study}, {"PLAYERTYPE", 3}, {"LASTNAME", "House"}});
  Insert("CODINGSYSTEM", {{"INTERNALCODINGSYSTEMID", 90}, {"CODINGSYSTEMNAME", "Codes"}});
  Insert("PROCCODES",
         {{"PROCCODEID", 501}, {"PROCCODENAME", "71250"}, {"INTERNALCODINGSYSTEMID", 90}});
  // Codes belong to a study only by way of the map tables; the name of their coding system takes a
  // further step from the code.
  Insert("STUDYTOPROCEDURECODEMAP", {{"INTERNALSTUDYID", study}, {"PROCCODEID", 501}});
  Insert("DIAGCODES",
         {{"DIAGCODEID", 502}, {"DIAGCODENAME", "J18"}, {"INTERNALCODINGSYSTEMID", 90}});
  Insert("STUDYTODIAGNOSISMAP", {{"INTERNALSTUDYID", study}, {"DIAGCODEID", 502}});
  // The visit belongs to the patient, but it is this reference in the study that decides which
  // visit is reported.
  Execute("UPDATE PATIENTSTUDY SET INTERNALVISITID = 70, PRIORITY = 5, DEPARTMENTNAME = 'Lungs'");

  const TZRDicomUpdateInfo info = service_.GetDicomUpdateInfo(CTImage{}.SeriesInstanceUID);
  EXPECT_EQ(info.PatientUpdateInfo->PatientID, "P1");
  EXPECT_EQ(info.PatientUpdateInfo->FamilyName, "DOE");
  ASSERT_THAT(info.PatientUpdateInfo->PatientAllergyList, SizeIs(1));
  EXPECT_EQ(info.PatientUpdateInfo->PatientAllergyList[0].AllergyNote, "Rash");
  EXPECT_EQ(info.StudyUpdateInfo->StudyDescription, "Chest");
  // The study holds the number 5, and the service translates it into a name.
  EXPECT_EQ(info.StudyUpdateInfo->PriorityName, "HIGH");
  EXPECT_EQ(info.StudyUpdateInfo->DeptName, "Lungs");
  EXPECT_EQ(info.SeriesUpdateInfo->SeriesNumber, 2);
  EXPECT_EQ(info.SeriesUpdateInfo->Modality, "CT");
  ASSERT_THAT(info.StudyPlayerUpdateInfoArray, SizeIs(1));
  EXPECT_EQ(info.StudyPlayerUpdateInfoArray[0].LastName, "House");
  ASSERT_THAT(info.ProcCodeUpdateInfoArray, SizeIs(1));
  EXPECT_EQ(info.ProcCodeUpdateInfoArray[0].Name, "71250");
  EXPECT_EQ(info.ProcCodeUpdateInfoArray[0].CodingSystemName, "Codes");
  ASSERT_THAT(info.DiagCodeUpdateInfoArray, SizeIs(1));
  EXPECT_EQ(info.DiagCodeUpdateInfoArray[0].Name, "J18");
  EXPECT_EQ(info.PatientVisitUpdateInfo->VisitNumber, "V7");

  // Codes that came with images have no coding system, and some allergies pass.
  Insert("PROCCODES", {{"PROCCODEID", 503}, {"PROCCODENAME", "71260"}});
  // A lookup that insists on a coding system would lose this code, so two are expected below.
  Insert("STUDYTOPROCEDURECODEMAP", {{"INTERNALSTUDYID", study}, {"PROCCODEID", 503}});
  Insert("PATIENTALLERGIES",
         {{"INTERNALPATIENTID", patient}, {"ALLERGYNAME", "Milk"}, {"STATUS", "I"}});
  Insert("USERLIST", {{"USERID", 504}, {"USERNAME", "house"}, {"LASTNAME", "Laurie"}});
  // Once a player is linked to a user, the name in the user list goes before the one written down
  // with the study: Laurie instead of House.
  Execute("UPDATE STUDYPLAYERLIST SET USERID = 504");
  const TZRDicomUpdateInfo later = service_.GetDicomUpdateInfo(CTImage{}.SeriesInstanceUID);
  EXPECT_EQ(later.StudyPlayerUpdateInfoArray[0].LastName, "Laurie") << "by now";
  EXPECT_THAT(later.ProcCodeUpdateInfoArray, SizeIs(2));
  // The allergy with status "I" is left out, so only the first is reported.
  EXPECT_THAT(later.PatientUpdateInfo->PatientAllergyList, SizeIs(1));

  Execute("UPDATE PATIENTSTUDY SET PRIORITY = 7");  // one that has no name
  // A priority between or beyond the named ones still gets a name, here "STAT" for 7, and not an
  // empty text.
  EXPECT_EQ(service_.GetDicomUpdateInfo(CTImage{}.SeriesInstanceUID).StudyUpdateInfo->PriorityName,
            "STAT");
  // An unknown series is no error. The answer still has its study part, with an empty UID, so
  // callers have to look at that.
  EXPECT_EQ(service_.GetDicomUpdateInfo("1.2.3.404").StudyUpdateInfo->StudyInstanceUID, "");
}

TEST_F(UpdateInfoTest, ImagesAreReadAgainButLostAndCorrectedOnesPassedOver) {
  for (const int number : {1, 2, 3, 4}) {
    const auto image = CTImage{.InstanceNumber = number}.Make();
    // These two tags, the acquisition number and the laterality, are what the service is to read
    // from the files again.
    image->DicomInfo().SetTagStr({0x0020, 0x0012}, "7");
    image->DicomInfo().SetTagStr({0x0020, 0x0062}, "L");
    Store(*image);
  }
  const std::string lost = Rows("SELECT LOCALFILEID FROM SERIESOBJECTS WHERE SOPINSTANCEUID = '" +
                                CTImage{.InstanceNumber = 2}.SOPInstanceUID() + "'");
  // Removes the file but leaves the row, so the object is known and can't be read.
  GlobalDICOMFileSystem().DeleteFile("DISK", lost);
  // Clears both columns as if they had never been filled, except that image 4 gets "R" where its
  // file says "L", as a correction by hand would.
  Execute(
      "UPDATE SERIESOBJECTS SET ACQUISITIONNUMBER = NULL,"
      " IMAGELATERALITY = IIF(OBJECTNUMBER = 4, 'R', NULL)");

  // False means that this call still found something to do, true that nothing was left.
  EXPECT_FALSE(service_.UpdateAllImagesInfo());
  // Images 1 and 3 get both values back. Image 2 has no file and stays empty. Image 4 keeps its
  // "R" and is passed over entirely: even its acquisition number stays empty, although the file
  // has one.
  EXPECT_EQ(Rows("SELECT ACQUISITIONNUMBER, IMAGELATERALITY FROM SERIESOBJECTS"
                 " ORDER BY SOPINSTANCEUID"),
            "7 L; - -; 7 L; - R");
  // The lost image must not count as work still to do, or whoever repeats the call until it
  // returns true would never end.
  EXPECT_TRUE(service_.UpdateAllImagesInfo());
  EXPECT_TRUE(service_.UpdateAllImagesInfo());
}

TEST_F(UpdateInfoTest, FramesOfAnEnhancedImageComeBackAsTheyWere) {
  // This is the class of enhanced CT images, which hold many frames in one object and describe
  // each of them in groups of its own.
  const auto object = CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.2.1");
  std::vector<std::int16_t> pixels(64 * 64);
  for (int frame = 1; frame <= 3; ++frame) {
    // Frames are counted from 1 here, but from 0 in the groups below. The size is given in bytes:
    // 64 * 64 pixels of 2 bytes are 8192.
    DCMSetImagePixel(object->Handle(), frame, 1, "MONOCHROME2", 64, 64, 16, 12, 11, 0, 1, 0,
                     pixels.data(), pixels.size() * sizeof pixels[0], nullptr, 75, 30, false);
  }
  object->PatientAttribute.PatientID = "P1";
  object->PatientAttribute.PatientsName = "Doe^Jane";
  object->StudyAttribute.StudyInstanceUID = CTImage{}.StudyInstanceUID;
  object->SeriesAttribute.SeriesInstanceUID = CTImage{}.SeriesInstanceUID;
  object->SeriesAttribute.Modality = "CT";
  object->SeriesObjectAttribute.SetSOPInstanceUID(CTImage{}.SOPInstanceUID());
  // Opened over the same file as the object above, so what is written into the groups here is part
  // of what gets stored below.
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(CreateDicomObject(object->File()));
  for (int frame = 0; frame < 3; ++frame) {
    FrameGroups& groups = image->ImageAttribute.Groups();
    // The frames lie 5 apart, at 0, 5 and 10, so that no two of their rows are alike.
    groups.Write(macro::kPlanePosition, frame)
        .SetTagFloatArray({0x0020, 0x0032}, {-10, -20, 5.0 * frame});
    groups.Write(macro::kPlaneOrientation, frame)
        .SetTagFloatArray({0x0020, 0x0037}, {1, 0, 0, 0, 1, 0});
    groups.Write(macro::kPixelMeasures, frame).SetTagFloatArray({0x0028, 0x0030}, {0.5, 0.25});
    TDicomInfo content = groups.Write(macro::kFrameContent, frame);
    content.SetTagStr({0x0020, 0x9056}, "S1");
    // The position within the stack runs from 1 to 3, which the expected rows at the end build on.
    content.SetTagInt({0x0020, 0x9057}, frame + 1);
  }
  Store(*CreateDicomObject(object->File()));
  const std::string imported = Rows(kFrames);
  // Makes sure that the comparison below isn't one between two empty texts.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTSFRAMES WHERE STACKID = 'S1'"), 3);

  Execute("DELETE FROM SERIESOBJECTSFRAMES");
  // The rows must be rebuilt from the stored file alone and equal those of the import in every
  // column. The call reports false because it had work to do, and the next one true.
  EXPECT_FALSE(service_.UpdateAllEnhancedImageFramesInfo());
  EXPECT_EQ(Rows(kFrames), imported);
  EXPECT_TRUE(service_.UpdateAllEnhancedImageFramesInfo());

  // Only what is known of a frame is changed.
  TImageDescriptor described;
  described.SOPInstanceUID = CTImage{}.SOPInstanceUID();
  // Frame numbers count from 0 here: 1 is the second row and 2 the third, while 9 doesn't exist
  // and is ignored.
  for (const int frame : {1, 2, 9}) {
    TImageFrameDescriptor& change = described.FrameDescriptorArray.Add();
    change.FrameNumber = frame;
    change.EffectiveEchoTime = 4;
    // Without a stack ID, the position that comes with it isn't taken either. The second row
    // becomes "S2 8", and the third stays "S1 3" in spite of the 8 below.
    change.StackID = frame == 2 ? "" : "S2";
    change.InStackPositionNumber = 8;
  }
  CoUpdateInfoService(LogIn(TestDatabase::kAdministrator)).UpdateSeriesObjectFrames(described);
  EXPECT_EQ(Rows("SELECT STACKID, INSTACKPOSITIONNUMBER FROM SERIESOBJECTSFRAMES"
                 " ORDER BY FRAMENUMBER"),
            "S1 1; S2 8; S1 3");
}

TEST_F(UpdateInfoTest, AdministratorsCorrectTheViewOfImages) {
  Store(*CTImage{}.Make());
  TEnhancedSeriesObjectDescriptorArray objects;
  // A reference into the list, so the change made to it further down is also part of what
  // UpdateSeriesObjectList gets.
  TEnhancedSeriesObjectDescriptor& object = objects.Add();
  object.SOPInstanceUID = CTImage{}.SOPInstanceUID();
  object.ViewCode = "R-10242";
  object.ImageLaterality = "R";
  AddUser("READER");
  // Reading aside, a user without the right must not be able to alter how an image is described.
  EXPECT_THROW(CoUpdateInfoService(LogIn("READER")).UpdateSeriesObject(object), EROException);
  CoUpdateInfoService admin(LogIn(TestDatabase::kAdministrator));
  admin.UpdateSeriesObject(object);
  // The descriptor gives no echo number, and the column must stay empty instead of getting a
  // default number.
  EXPECT_EQ(Rows("SELECT VIEWCODE, IMAGELATERALITY, ECHONUMBER FROM SERIESOBJECTS"), "R-10242 R -");
  // An empty view code is a value too: it clears the stored one, whereas the laterality is sent
  // again and stays.
  object.ViewCode = "";
  admin.UpdateSeriesObjectList(objects);
  EXPECT_EQ(Rows("SELECT VIEWCODE, IMAGELATERALITY, ECHONUMBER FROM SERIESOBJECTS"), "- R -");
}

TEST_F(UpdateInfoTest, ReferencesGetTheClassOfWhatTheyNameOnce) {
  Store(*CTImage{.InstanceNumber = 1}.Make());
  Store(*CTImage{.InstanceNumber = 2}.Make());
  // The reference is written without the class of the object that it names, as only the UID may be
  // known at first.
  Insert("REFSERIESOBJECTSMAPPING",
         {{"SOPINSTANCEUID", CTImage{}.SOPInstanceUID()},
          {"REFSOPINSTANCEUID", CTImage{.InstanceNumber = 2}.SOPInstanceUID()},
          {"REFFRAMENUMBER", 0}});
  // The class is looked up in the record of the object referred to, a CT image. The call that
  // fills it returns false, the next one finds nothing left and returns true.
  EXPECT_FALSE(service_.UpdateAllSeriesObjectsMappingInfo());
  EXPECT_EQ(Rows("SELECT REFSOPCLASSUID FROM REFSERIESOBJECTSMAPPING"),
            "1.2.840.10008.5.1.4.1.1.2");
  EXPECT_TRUE(service_.UpdateAllSeriesObjectsMappingInfo());
}

TEST_F(UpdateInfoTest, ACopyOfAFileThatWasReplacedDoesntCount) {
  Store(*CTImage{}.Make());
  EXPECT_THAT(service_.GetBackupObjectList(10, ""), SizeIs(0));  // no volume for copies
  // Names COPY as the volume for second copies. MATCHING replaces a setting that is already there
  // instead of adding a second row for it.
  Execute(
      "UPDATE OR INSERT INTO CONFIG (USERNAME, ITEM, STRVALUE, FIRSTCAT, SECONDCAT, THIRDCAT,"
      " VALUETYPE) VALUES ('SYSTEM', 'Object Backup Volume ID', 'COPY', 'System', 'Database', '*',"
      " 1) MATCHING (USERNAME, ITEM)");
  const auto before = service_.GetBackupObjectList(10, "");
  ASSERT_THAT(before, SizeIs(1));
  EXPECT_EQ(before[0].VolumeID, "DISK");
  // The list already says where the copy is to go, together with the file version that the copier
  // has to report back.
  EXPECT_EQ(before[0].BackupVolumeID, "COPY");

  const auto replaced = CTImage{}.Make();
  // Dates count in days, so this object is two days newer than the stored one with the same UID
  // and takes its place.
  replaced->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
  EXPECT_EQ(StoreObject(*replaced, {.process_all = true}).status, TStoreStatus::ssSuccess);
  // The copy reported here was made of the earlier file. Its version no longer fits, so the object
  // must stay on the list, or the new file would be left without a copy.
  service_.UpdateBackupObject(before[0].SOPInstanceUID, "COPY", before[0].FileVersion);
  const auto after = service_.GetBackupObjectList(10, "");
  ASSERT_THAT(after, SizeIs(1));
  // With the version of the present file the report is accepted, and the list is empty.
  service_.UpdateBackupObject(after[0].SOPInstanceUID, "COPY", after[0].FileVersion);
  EXPECT_THAT(service_.GetBackupObjectList(10, ""), SizeIs(0));
  // Progress is kept in the settings, so it is there for whoever continues the work later.
  service_.UpdateBackupProgress(after[0].SOPInstanceUID);
  EXPECT_EQ(Rows("SELECT STRVALUE FROM CONFIG WHERE ITEM = 'Object Backup Last SOP Instance UID'"),
            after[0].SOPInstanceUID);
}

}  // namespace
}  // namespace station
