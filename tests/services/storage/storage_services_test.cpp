/*
 * Drives the volume, patient search, import and image rendering services through their contract
 * classes, as an administrator, a plain user or the front end, and checks the outcome through the
 * services and with SQL on the tables behind them. Volume lists make a round trip: they are
 * fetched, altered and given back to Update, after which the global DICOM file system has to show
 * the same IDs as the table. The temporary folder serves as the disk for volumes and for the files
 * to import.
 */
#include <gmock/gmock.h>

#include "contract/db_regeneration_service.h"
#include "contract/patient_object_services.h"
#include "contract/volume_provider_service.h"
#include "contract/wadolibrary.h"
#include "data/storage/dicom_file_system.h"
#include "platform/rpc/exceptions.h"
#include "tests/services/service_test.h"
#include "tests/support/at_once.h"
#include "tests/support/ct_image.h"
#include "tests/support/eventually.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testing::ThrowsMessage;

class StorageServicesTest : public ServiceTest {
 protected:
  static VolumeArray Volumes(std::initializer_list<TVolumeInfo> volumes) {
    VolumeArray list;
    for (const TVolumeInfo& volume : volumes) list.Add(volume);
    return list;
  }

  // Type, account and reserved space stay at their defaults, so a list built from these holds
  // nothing but IDs and paths.
  static TVolumeInfo Volume(const std::string& id, const std::string& base_path) {
    TVolumeInfo volume;
    volume.ID = id;
    volume.BasePath = base_path;
    return volume;
  }

  const TempFolder folder_;
};

TEST_F(StorageServicesTest, VolumesAreKeptWithTheirKeys) {
  const ServiceConnection admin = LogIn(TestDatabase::kAdministrator);
  CoVolumeProviderService service(admin);
  // The blanks around account name and key must be gone when they are read back below.
  service.Add("CLOUD", "images", 5, " clinic ", " secret ", 1);
  // An ID that is taken is refused, and the entry that has it keeps its values.
  EXPECT_THROW(service.Add("CLOUD", "other", 0, "", "", 0), EROException);
  // CONTAINING ignores case, so the key must not be readable in the table in any spelling.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM VOLUMES WHERE ACCOUNTKEY CONTAINING 'secret'"), 0);

  VolumeArray volumes = service.GetVolumes();
  ASSERT_EQ(volumes.size(), 1);
  EXPECT_EQ(volumes[0].AccountName, "clinic");
  EXPECT_EQ(volumes[0].AccountKey, "secret");

  // As somebody has written it into the table by hand: Base64, as enciphered ones.
  const std::string plain =
      "f4CBgoOEhYaHiImKi4yNjo+QkZKTlJWWl5iZmpucnZ6foKGio6SlpqeoqaqrrK2ur7CxsrO0tba3uLm6u7y9vg==";
  // Written past the service, so GetVolumes meets a key that it never enciphered and has to hand
  // it out unchanged.
  Execute("INSERT INTO VOLUMES (VOLUMEID, BASEPATH, ACCOUNTKEY) VALUES ('HAND', 'x', '" + plain +
          "')");
  EXPECT_EQ(service.GetVolumes()[1].AccountKey, plain);
  service.Delete("HAND");

  AddUser("READER");
  CoVolumeProviderService reader(LogIn("READER"));
  // A user without the right still gets the list, only with the key left empty.
  EXPECT_EQ(reader.GetVolumes()[0].AccountKey, "");
  EXPECT_THAT([&] { reader.Delete("CLOUD"); }, ThrowsMessage<EROException>(HasSubstr("ISADMIN")));

  // The list comes back as others see it, and the keys stay.
  volumes = reader.GetVolumes();
  volumes[0].VolumeType = 0;
  volumes[0].BasePath = folder_.Path();
  volumes.Add(Volume("DISK", folder_ / "disk "));  // as it was pasted
  // The reader's list has an empty key for CLOUD. Update must take that as "not changed", or
  // saving a list once fetched by such a user would wipe the key.
  service.Update(volumes);
  EXPECT_EQ(service.GetVolumes()[0].AccountKey, "secret");
  EXPECT_EQ(service.GetVolumes()[1].BasePath, folder_ / "disk");
  EXPECT_THAT(GlobalDICOMFileSystem().GetVolumeIDList(), ElementsAre("CLOUD", "DISK"));

  // What a colleague has changed while the list was open stays, most of all a new volume.
  CoVolumeProviderService colleague(LogIn(TestDatabase::kAdministrator));
  VolumeArray older = service.GetVolumes(), newer = colleague.GetVolumes();
  newer[0].ReservedSpace = 9;
  newer.Add(Volume("NEW", folder_ / "new"));
  // The colleague saves first: CLOUD gets 9 and NEW is added, while the older list knows of
  // neither.
  colleague.Update(newer);
  // Only what the older list itself changed may be written: DISK takes 7, CLOUD stays at 9 and NEW
  // survives. The second round with 8 repeats this with a list that is still out of date after its
  // own save.
  for (const int space : {7, 8}) {
    older[1].ReservedSpace = space;
    service.Update(older);
    volumes = colleague.GetVolumes();
    ASSERT_THAT(volumes, SizeIs(3));
    EXPECT_EQ(volumes[0].ReservedSpace, 9);
    EXPECT_EQ(volumes[1].ReservedSpace, space);
  }
  volumes.Delete(2);
  volumes[1].ID = "DISC";
  colleague.Update(volumes);
  // Both sides have renamed the same volume, and the later save wins: "DISK 1" replaces "DISC"
  // instead of standing beside it. NEW, which the colleague has deleted, doesn't come back.
  older[1].ID = "DISK 1";
  service.Update(older);
  EXPECT_THAT(GlobalDICOMFileSystem().GetVolumeIDList(), ElementsAre("CLOUD", "DISK 1"));
  older[1].ID = "DISK";
  service.Update(older);

  // A program may delete and add volumes by themselves before it saves the list.
  volumes = service.GetVolumes();
  for (const TVolumeInfo& volume : std::as_const(volumes)) service.Delete(volume.ID);
  service.Add("OWN", folder_ / "own", 5, "", "", 0);
  volumes.Add(Volume("OWN", folder_ / "own"));
  // The list names volumes that were deleted since it was fetched and one that was added since.
  // The former have to be created again, and OWN takes the 0 of the list in place of the 5 it was
  // added with.
  service.Update(volumes);
  volumes = service.GetVolumes();
  ASSERT_THAT(volumes, SizeIs(3));
  EXPECT_EQ(volumes[2].ReservedSpace, 0);
  volumes.Delete(2);
  service.Update(volumes);

  // Nothing is saved of what can't be used.
  EXPECT_THROW(service.Update(Volumes({Volume("A", "a"), Volume("A", "b")})), EROException);
  TVolumeInfo cloud = Volume("A", "https://x.example/c");
  cloud.VolumeType = 1;
  cloud.AccountKey = "no key!";
  EXPECT_THROW(service.Update(Volumes({cloud})), EROException);
  EXPECT_EQ(service.GetVolumes().size(), 2);

  // Of those who save at once, the last one's list holds, for the station as in the database.
  EXPECT_THAT(AtOnce(6,
                     [&](int i) {
                       const std::string own = "OWN" + std::to_string(i);
                       CoVolumeProviderService administrator(Another(admin));
                       for (int round = 0; round < 10; ++round) {
                         administrator.Update(Volumes(
                             {Volume("DISK", folder_ / "disk"), Volume(own, folder_ / own)}));
                       }
                     }),
              IsEmpty());
  std::vector<std::string> stored;
  for (const TVolumeInfo& volume : service.GetVolumes()) stored.push_back(volume.ID);
  // Two remain, DISK and the OWN of a single thread; lists that got mixed would leave more.
  EXPECT_THAT(stored, SizeIs(2));
  // The file system's list must come from the same save as the rows, which fails if two saves
  // reach the table in one order and the file system in the other.
  EXPECT_EQ(GlobalDICOMFileSystem().GetVolumeIDList(), stored);
}

TEST_F(StorageServicesTest, PatientsAreFoundWithTheirFilesAsTheirNamesAreWritten) {
  // P1 and P2 differ only in the case of the family name, P3 shares the beginning of it, and P4
  // has no given name.
  Execute(R"(
      EXECUTE BLOCK AS BEGIN
        INSERT INTO PATIENTMODULE (INTERNALPATIENTID, PATIENTID, FAMILYNAME, GIVENNAME)
        SELECT 1, 'P1', 'Smith', 'Ann' FROM RDB$DATABASE UNION
        SELECT 2, 'P2', 'smith', 'Ann' FROM RDB$DATABASE UNION
        SELECT 3, 'P3', 'Smithson', 'Bo' FROM RDB$DATABASE UNION
        SELECT 4, 'P4', 'Smith', NULL FROM RDB$DATABASE;
      END)");
  CoFQTProviderService finder(LogIn(TestDatabase::kAdministrator));
  const auto find = [&](const char* last, const char* first, const char* id) {
    std::string found;
    for (const TFQTPatientInfo& patient : finder.Find("", last, first, id)) {
      found += patient.PatientID + " ";
    }
    return found;
  };
  // Names match from their beginning and by case: "Smith" finds Smithson but not smith. P4 is
  // missing because its given name is NULL, although none was asked for.
  EXPECT_EQ(find("Smith", "", ""), "P1 P3 ");
  // The ID is an alternative to the names and doesn't narrow them: "A" finds P1 and P2, and P3 is
  // added by its ID.
  EXPECT_EQ(find("", "A", "P3"), "P1 P2 P3 ");
  // The underscore stands for any one character, so both spellings are found; P3 drops out by its
  // given name.
  EXPECT_EQ(find("_mith", "Ann", "P1"), "P1 P2 ");
  EXPECT_EQ(find("", "", "P4"), "P4 ");
  // With nothing to look for, nobody is returned, not everybody.
  EXPECT_EQ(find("", "", ""), "");
}

TEST_F(StorageServicesTest, NewFoldersStayClearOfOldOnes) {
  CoVolumeProviderService service(FrontEnd());
  service.UpdateInternalIDValues(5000, 50);
  // The results fit a margin of 2000 above the values given, and a generator is only ever raised
  // here. The first call leads to 7000 and 2050; in the second, 2100 is below 7000 and changes
  // nothing for patients, but is above 2050 and counts for studies.
  service.UpdateInternalIDValues(100, 100);
  // GEN_ID with a step of 0 reads the generator without moving it.
  EXPECT_EQ(Number("SELECT GEN_ID(INTERNALPATIENTID, 0) FROM RDB$DATABASE"), 7000);
  EXPECT_EQ(Number("SELECT GEN_ID(INTERNALSTUDYID, 0) FROM RDB$DATABASE"), 2100);
}

TEST_F(StorageServicesTest, ImportedObjectIsHandedOutWithItsCorrections) {
  const ServiceConnection admin = LogIn(TestDatabase::kAdministrator);
  std::filesystem::create_directory(folder_ / "volume");
  CoVolumeProviderService(admin).Update(Volumes({Volume("V1", folder_ / "volume")}));
  const CTImage image;
  image.Make()->SaveToFile(folder_ / "disc/image");
  WriteWholeFile(folder_ / "disc/notes.txt", "Follow-up in May");

  AddUser("READER");
  EXPECT_THAT([&] { CoDBRegenerationService(LogIn("READER")).ImportFolder(folder_ / "disc"); },
              ThrowsMessage<EROException>(HasSubstr("CANIMPORTDICOM")));

  CoDBRegenerationService imports(admin);
  imports.ImportFolder(folder_ / "disc");
  // ImportFolder may return before the work is done, so the status is read only once the import
  // says that it is complete.
  ASSERT_TRUE(Eventually([&] { return imports.CheckImportComplete(); }));
  std::int64_t processed, skipped;
  std::string file;
  StringArray errors;
  EXPECT_TRUE(imports.GetImportStatus(processed, skipped, file, errors));
  EXPECT_EQ(processed, 1);
  EXPECT_EQ(skipped, 1);
  // The text file isn't passed over silently: it counts as skipped and is named among the errors.
  EXPECT_THAT(errors, ElementsAre(HasSubstr("notes.txt")));
  EXPECT_TRUE(CoVolumeProviderService(admin).CheckVolumeContainsObjects("V1"));
  EXPECT_FALSE(CoVolumeProviderService(admin).CheckVolumeContainsObjects("V2"));
  // A volume also counts as in use through attachments of messages, and further down through
  // second copies, even if no object has it as its main volume.
  Execute("INSERT INTO MESSAGEATTACHMENTLIST (VOLUMEID, FILEEXISTS) VALUES ('V2', 'Y')");
  EXPECT_TRUE(CoVolumeProviderService(admin).CheckVolumeContainsObjects("V2"));
  Execute("UPDATE SERIESOBJECTS SET BACKUPVOLUMEID = 'V3'");
  EXPECT_TRUE(CoVolumeProviderService(admin).CheckVolumeContainsObjects("V3"));

  TImageRequestInfo request;
  request.StudyInstanceUID = image.StudyInstanceUID;
  request.ImageSOPInstanceUID = image.SOPInstanceUID();
  const auto name = [&] {
    Binary object;
    EXPECT_EQ(CoImageRenderService(admin).GetDICOMObject(request, object).ErrorCode, 0);
    return ReadDicomObject(object)->PatientAttribute.PatientsName();
  };
  EXPECT_EQ(name(), "DOE^JANE");
  // Only the table changes, not the stored file. The object handed out must therefore be filled
  // from the database each time, with the given name kept.
  Execute("UPDATE PATIENTMODULE SET FAMILYNAME = 'SMITH'");
  EXPECT_EQ(name(), "SMITH^JANE");
}

}  // namespace
}  // namespace station
