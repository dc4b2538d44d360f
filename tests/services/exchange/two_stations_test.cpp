// Two stations keep copies for each other, while they are killed and the link between them is cut.

#include <map>
#include <random>
#include <thread>

#include "contract/db_regeneration_service.h"
#include "contract/object_storage_service.h"
#include "contract/patient_merge_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/reportinfo.h"
#include "contract/sign_report_service.h"
#include "data/dicomtypes/dicom_dates.h"
#include "dicom/factory.h"
#include "dicom/pstate/presentation_state.h"
#include "gmock/gmock.h"
#include "tests/services/served_station.h"
#include "tests/support/ct_image.h"
#include "tests/support/documents.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

using std::chrono::milliseconds;

// The fixture runs two stations that have each been told to keep their copies at the other one.
// Tests store images through a running station's service, and use Change, Read, BackUp and Restore
// while the station concerned is not running, so they work on a database at rest. Settle lets
// running stations pass on what they have queued. Exchange does that between two stopped states,
// which is why most tests alternate between Change, Exchange and Read.
class TwoStationsTest : public ::testing::Test {
 protected:
  TwoStationsTest() {
    // Each call needs the other station as an object, so this can't happen in the member
    // initializers: first_ is built before second_ exists.
    first_.KeepCopiesAt(second_);
    second_.KeepCopiesAt(first_);
  }

  // The object behind Make() is a temporary, but it lives until the full expression ends, and by
  // then the other overload has sent it.
  static void Store(ServedStation& station, const CTImage& image) { Store(station, *image.Make()); }
  static void Store(ServedStation& station, TZRDicomObject& object) {
    // The bytes are made once, outside the lambda, so what is sent stays the same object with the
    // same UID however often Ask has to try. HoldEverythingOnceInTheEnd calls this while stations
    // are being killed and still expects success.
    const Binary bytes = object.ToBytes();
    EXPECT_TRUE(station.Ask<CoObjectStorageService>([&](CoObjectStorageService& storage) {
      return storage.StoreObject(bytes, "").StoreStatus == TStoreStatus::ssSuccess;
    }));
  }

  // Of a patient who was registered twice.
  static std::string Merge(const std::string& from, const std::string& to) {
    // Looks up the internal key when the statement runs. Patients are therefore named by the ID
    // they have at that moment, and a patient renamed or merged by an earlier statement is no
    // longer found under the old one.
    const auto patient = [](const std::string& id) {
      return "(SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = '" + id + "')";
    };
    // The first patient is absorbed by the second: after Merge("P4", "P2") the exam of P4 belongs
    // to P2, and a test that needs P4 again has to register it anew.
    return "EXECUTE PROCEDURE MERGEPATIENTS(" + patient(from) + ", " + patient(to) + ", 'ADMIN')";
  }

  // Only the ID, the issuer and the name are filled in. Tests that need an address, a phone number
  // or allergies add them with further statements, which must come after this one because they
  // look the patient up by ID.
  static std::string Register(const std::string& patient, const std::string& first_name,
                              const std::string& last_name = "DOE") {
    return "INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME,"
           " HL7UPDATED) VALUES ('" +
           patient + "', 'HOSPITAL', '" + last_name + "', '" + first_name + "', 'Y')";
  }

  static std::string Give(const std::string& study, const std::string& patient) {
    // The exam may be given by accession number or by UID, as both columns are compared with the
    // same text: Give("A5", "P55") finds it by the first, Give("1.2.66", "P66") by the second. The
    // patient must already be registered, otherwise the subquery yields NULL as the new owner.
    return "UPDATE PATIENTSTUDY SET INTERNALPATIENTID ="
           " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = '" +
           patient + "') WHERE ACCESSIONNUMBER = '" + study + "' OR STUDYINSTANCEUID = '" + study +
           "'";
  }

  static std::string Move(const std::string& series, const std::string& study) {
    // The first argument is the study in which the series lies right now, looked up as the
    // statement runs, so moves of one series can follow each other. The target is given by its
    // UID.
    return "EXECUTE PROCEDURE MOVE_SERIES((SELECT INTERNALSTUDYID FROM GENERALSERIES"
           " WHERE SERIESINSTANCEUID = '" +
           series + "'), '" + study + "', '" + series + "')";
  }

  // What one of them gets may be news for the other one again.
  void Settle() {
    // The order makes a round trip: first_ delivers, second_ delivers what it had and what became
    // news through that, and the second turn of first_ covers what it has just received. Both
    // stations have to be running.
    for (ServedStation* station : {&first_, &second_, &first_}) station->Settle();
  }

  // What a station has.
  static constexpr const char* kObjects =
      "SELECT S.STUDYINSTANCEUID, P.PATIENTID, P.FAMILYNAME, COUNT(*) FROM SERIESOBJECTS O"
      " JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID"
      " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID"
      " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
      " WHERE O.FILEEXISTS = 'Y' GROUP BY 1, 2, 3 ORDER BY 1";

  // Kills one of them or cuts the link, at any moment.
  void MakeTrouble(int rounds) {
    // The seed differs with each run, so the interruptions hit other moments every time. A failure
    // that depends on timing may not show again on the next run.
    std::minstd_rand random(std::random_device{}());
    for (int round = 0; round < rounds; ++round) {
      // The pause lies between 300 and 1799 ms, long enough for some work to get under way before
      // the next blow.
      std::this_thread::sleep_for(milliseconds(300 + random() % 1500));
      // The victims alternate while every third round cuts the link instead of killing. Five
      // rounds give: kill first_, kill second_, cut the link of first_, kill second_, kill first_.
      // With three rounds, as in Exchange(3), only the first three of these happen.
      ServedStation& victim = round % 2 == 0 ? first_ : second_;
      if (round % 3 == 2) {
        victim.CutLink();
      } else {
        // SIGKILL can't be caught, so the station gets no chance to finish or tidy up, unlike with
        // the SIGTERM used elsewhere. It is started again at once, so both are up when this method
        // returns, as Settle needs.
        victim.Stop(SIGKILL);
        victim.Start();
      }
    }
  }

  // Starts both, and stops them when each has what the other one had for it.
  void Exchange(int trouble = 0) {
    // Both stations have to be stopped when this is called, and both are stopped again at the end,
    // so the caller can go on with Read and Change directly.
    first_.Start();
    second_.Start();
    // With the default of 0 the loop inside does nothing. Settle comes after the trouble, as it
    // could not finish its work with a station that is about to be killed.
    MakeTrouble(trouble);
    Settle();
    first_.Stop(SIGTERM);
    second_.Stop(SIGTERM);
  }

  // The folder is declared before the stations because they are built with it. Members are
  // destroyed in reverse order, so the stations are gone before their folder is.
  const TempFolder folder_;
  ServedStation first_{"FIRST", folder_}, second_{"SECOND", folder_};
};

// Sixty images are stored, thirty at each station, while five interruptions go on. COUNT(*) counts
// rows, so an image that got lost and one that was entered twice would both spoil the expected 30.
TEST_F(TwoStationsTest, HoldEverythingOnceInTheEnd) {
  constexpr int kImages = 30;
  first_.Start();
  second_.Start();
  // The interruptions run beside the loop below, so a kill can hit a station in the middle of
  // storing, sending or receiving.
  std::jthread trouble([&] { MakeTrouble(5); });
  for (int number = 1; number <= kImages; ++number) {
    Store(first_, {.InstanceNumber = number});
    // The images of second_ belong to a patient and study of their own, so the expected result
    // shows for each direction separately whether the copies arrived.
    Store(second_, {.PatientID = "P2",
                    .StudyInstanceUID = "1.2.3.2",
                    .SeriesInstanceUID = "1.2.3.2.1",
                    .InstanceNumber = number});
  }
  // Joined by hand instead of by the destructor: the thread starts and stops the same stations, so
  // Settle and the final stops must not overlap with it.
  trouble.join();
  Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);

  // Read joins columns with a space and rows with "; ", gives NULL as "-" and an empty result as
  // "". Here each row is study, patient ID, family name and the number of objects whose file
  // exists.
  EXPECT_EQ(first_.Read(kObjects), "1.2.3.1 P1 DOE 30; 1.2.3.2 P2 DOE 30");
  EXPECT_EQ(second_.Read(kObjects), first_.Read(kObjects));

  // Corrections made here reach the other one.
  first_.Change("UPDATE PATIENTMODULE SET FAMILYNAME = 'SMITH' WHERE PATIENTID = 'P1'");
  // This correction is made at the station that received P2's images itself, the one before at the
  // station that received those of P1. One exchange has to carry a correction each way.
  second_.Change("UPDATE PATIENTMODULE SET PATIENTID = 'P9' WHERE PATIENTID = 'P2'");
  Exchange();
  EXPECT_EQ(first_.Read(kObjects), "1.2.3.1 P1 SMITH 30; 1.2.3.2 P9 DOE 30");
  EXPECT_EQ(second_.Read(kObjects), first_.Read(kObjects));
  for (ServedStation* station : {&first_, &second_}) {
    // Entries leave the queue once they are delivered. A remaining one would mean that something
    // is still to be sent, or is being sent again and again.
    EXPECT_EQ(station->Read("SELECT SOPINSTANCEUID FROM REPLICATIONOBJECTQUEUE"), "");
  }
}

TEST_F(TwoStationsTest, AStationThatIsOffKeepsNothingFromTheOther) {
  // Adds a destination at a local port that stands for a station that is switched off. Its number
  // 6 is lower than the 7 under which the other station is entered, so it may well get its turn
  // first.
  first_.Change(
      "INSERT INTO SERVICELIST (SERVICEID, SERVICENAME, AETITLE, URL, USEREPLICATION)"
      " VALUES (6, 'Off', 'OFF', '127.0.0.1:1', 'Y')");
  first_.Change("INSERT INTO SENDSERVICE (SERVICEID) VALUES (6)");
  // The interval is raised far beyond the length of the test, so the images can't owe their
  // arrival to the next regular round.
  first_.Change("UPDATE CONFIG SET INTVALUE = 100000 WHERE ITEM = 'Replication Service Interval'");
  first_.Start();
  second_.Start();
  constexpr int kStudies = 5;
  std::string last;
  for (int number = 1; number <= kStudies; ++number) {
    const std::string study = "1.2.3." + std::to_string(number);
    const auto image = CTImage{.StudyInstanceUID = study, .SeriesInstanceUID = study + ".1"}.Make();
    last = study + ".1.1";
    // Sets the UID by hand so that the test knows what to look for. After the loop, last holds
    // "1.2.3.5.1.1", the image of the fifth study.
    image->SeriesObjectAttribute.SetSOPInstanceUID(last);
    Store(first_, *image);
  }
  // Its next attempts come every twenty seconds.
  const auto start = std::chrono::steady_clock::now();
  // Ask serves as a wait here: the image is still on its way when the call begins, and the time
  // until FindObject succeeds is what gets measured.
  EXPECT_TRUE(second_.Ask<CoObjectStorageService>(
      [&](CoObjectStorageService& storage) { return storage.FindObject(last); }));
  // If each of the five studies had to wait for one attempt at the dead station, 5 x 20 s = 100 s
  // would pass, well beyond the limit of 60 s.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60));
  first_.Stop(SIGTERM);
  // What could not be delivered must still be queued for station 6, with its failures counted and
  // its priority of 20 kept. Had nothing failed, MAX would yield NULL and the text would be "-".
  EXPECT_EQ(first_.Read("SELECT MAX(PRIORITY) FROM REPLICATIONSTUDYQUEUE"
                        " WHERE SERVICEID = 6 AND NUMFAILURES > 0"),
            "20")
      << "urgent ones still go first once it is back";
}

TEST_F(TwoStationsTest, StudiesThatCantBeReadKeepNoOthersBack) {
  // The other station is marked with status 1 and isn't running while the images are stored, so
  // the five studies pile up in the queue. The status goes back to 0 just before both are started.
  first_.Change("UPDATE SERVICELIST SET ENABLEHEARTBEAT = 'Y', CONNECTIONSTATUS = 1");
  first_.Change("UPDATE CONFIG SET INTVALUE = 100000 WHERE ITEM = 'Replication Service Interval'");
  first_.Start();
  constexpr int kStudies = 5;
  std::string last;
  for (int number = 1; number <= kStudies; ++number) {
    const std::string study = "1.2.3." + std::to_string(number);
    const CTImage image{.StudyInstanceUID = study, .SeriesInstanceUID = study + ".1"};
    Store(first_, image);
    // Ends up as the image of the fifth study, the one that stays readable and is queued behind
    // four that do not.
    last = image.SOPInstanceUID();
  }
  first_.Stop(SIGTERM);
  // The database keeps paths with backslashes, which std::filesystem on Linux doesn't take as
  // separators. Without REPLACE, filename() would return the whole path, no file would match it
  // below, and the readable image would be emptied along with the others.
  const std::string last_file =
      std::filesystem::path(
          first_.Read(
              "SELECT REPLACE(LOCALFILEID, '\\', '/') FROM SERIESOBJECTS WHERE SOPINSTANCEUID = '" +
              last + "'"))
          .filename();
  // The files are emptied, not deleted, so the database still lists them and the station finds out
  // only when it reads them. Everything under this folder except the last image is hit.
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder_ / "FIRST")) {
    if (file.is_regular_file() && file.path().filename() != last_file) {
      std::filesystem::resize_file(file.path(), 0);
    }
  }
  first_.Change("UPDATE SERVICELIST SET CONNECTIONSTATUS = 0");
  // The receiver is started first, so it is there when first_ begins to send and no attempt is
  // lost on a station that isn't up yet.
  second_.Start();
  first_.Start();
  // Its next attempts would come every twenty seconds.
  const auto start = std::chrono::steady_clock::now();
  EXPECT_TRUE(second_.Ask<CoObjectStorageService>(
      [&](CoObjectStorageService& storage) { return storage.FindObject(last); }));
  // One wait of twenty seconds for each of the four unreadable studies would add up to 80 s, more
  // than the limit. The last one has to get past them without such waits.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60));
}

// Its image came just then and is queued under the former study. It has to wait for the corrections
// of the present one.
TEST_F(TwoStationsTest, AStudyThatWasMergedKeepsNoOthersBack) {
  first_.Start();
  // The other station isn't running yet, so the image stays in the queue, where the statements
  // below can rearrange it.
  Store(first_, {.StudyInstanceUID = "1.2.3.1", .SeriesInstanceUID = "1.2.3.1.1"});
  first_.Stop(SIGTERM);
  // Queues a correction for the present study 1.2.3.1. Such entries have CORRECTEDROWS filled, and
  // the next statement uses this to move the image's entry alone to the former study 1.2.3.0.
  first_.Change("UPDATE PATIENTMODULE SET FAMILYNAME = 'SMITH'");
  first_.Change(
      "UPDATE REPLICATIONOBJECTQUEUE SET STUDYINSTANCEUID = '1.2.3.0' WHERE CORRECTEDROWS IS NULL");
  first_.Change("DELETE FROM REPLICATIONSTUDYQUEUE");
  first_.Change(
      "INSERT INTO REPLICATIONSTUDYQUEUE (STUDYINSTANCEUID, SERVICEID, STATUS, NUMFAILURES,"
      " PRIORITY) VALUES ('1.2.3.0', 7, 0, 0, 20)");
  Exchange();
  // The row ends in the family name and the number of images, so this matches when the correction
  // and the one image have both arrived, whatever the study's UID.
  EXPECT_THAT(second_.Read(kObjects), testing::HasSubstr("SMITH 1"));
}

TEST_F(TwoStationsTest, TheLogOfCopiesLeavesOutWhatAScriptKeepsBack) {
  // The script lets P1 pass and holds back every object whose patient ID, tag (0010,0020), is P2.
  // Apostrophes are doubled because the script stands inside an SQL literal.
  first_.Change(
      "UPDATE SENDSERVICE SET CUSTOMSCRIPT = 'var ID: string; begin"
      " MyDicomObject.ReadTagString($0010, $0020, ID);"
      " if ID = ''P2'' then MyDicomObject.SetSkipObject(True); end.'");
  first_.Start();
  Store(first_, {});
  Store(first_,
        {.PatientID = "P2", .StudyInstanceUID = "1.2.3.2", .SeriesInstanceUID = "1.2.3.2.1"});
  first_.Stop(SIGTERM);
  Exchange();
  EXPECT_EQ(second_.Read(kObjects), "1.2.3.1 P1 DOE 1");
  // The log must count what really went out, not what was queued: one object of P1 and no row for
  // P2.
  EXPECT_EQ(first_.Read("SELECT PATIENTID, NUMOBJECTS FROM REPLICATEDLIST"), "P1 1");
  // The object that was held back must leave the queue as well, or the station would take it up
  // again in every round.
  EXPECT_EQ(first_.Read("SELECT SOPINSTANCEUID FROM REPLICATIONOBJECTQUEUE"), "");
}

// Or it would be drawn twice there, and the image be turned once more.
TEST_F(TwoStationsTest, OnlyWhatIsKeptBackIsBurntIntoImages) {
  // With BURNPS on, a presentation state may be drawn into the pixels. The script holds back the
  // state of P2 but not that of P1, so the two patients show both cases: P1's state travels as an
  // object of its own, P2's survives only in the image.
  first_.Change(
      "UPDATE SENDSERVICE SET BURNPS = 'Y', CUSTOMSCRIPT = 'var ID, Kind: string; begin"
      " MyDicomObject.ReadTagString($0010, $0020, ID);"
      " MyDicomObject.ReadTagString($0008, $0060, Kind);"
      " if (ID = ''P2'') and (Kind = ''PR'') then MyDicomObject.SetSkipObject(True); end.'");
  first_.Start();
  std::map<std::string, PixelBuffer> sent;
  for (const std::string patient : {"P1", "P2"}) {
    const std::string study = "1.2.3." + patient.substr(1);
    const CTImage ct{
        .PatientID = patient, .StudyInstanceUID = study, .SeriesInstanceUID = study + ".1"};
    const auto image = std::dynamic_pointer_cast<TZRDicomImage>(ct.Make());
    const auto state = TZRDicomPS::CreateFromImage(*image);
    state->PSAttribute.AttachImage(image, 0);
    // The turn by 90 degrees gives the state an effect on the pixels, so a burnt copy can be told
    // from an untouched one.
    state->PSAttribute.SetRotationAngle(90);
    Store(first_, *image);
    Store(first_, *state);
    // Keeps the pixels as they were before sending, to compare them with the copy that second_ has
    // on its disk.
    sent[patient] = image->ReadPicture(0).Pixels;
  }
  first_.Stop(SIGTERM);
  Exchange();
  std::map<std::string, bool> is_burnt;
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder_ / "SECOND")) {
    if (!file.is_regular_file()) continue;
    // The folder also holds the presentation state that was sent. It isn't an image, so the cast
    // yields null and the file is skipped.
    const auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(file.path()));
    if (!image) continue;
    const std::string patient = image->PatientAttribute.PatientID();
    is_burnt[patient] = image->ReadPicture(0).Pixels != sent[patient];
  }
  // The map is sorted by patient and must have exactly these two entries, so a missing image fails
  // the test just as a wrong burn does.
  EXPECT_THAT(is_burnt,
              testing::ElementsAre(testing::Pair("P1", false), testing::Pair("P2", true)));
}

// With a script, each copy that comes is a new version: two such stations would go on for ever.
TEST_F(TwoStationsTest, ANewVersionIsSentOnToAllButWhomItComesFrom) {
  // The order of the statements matters. The destinations are copied from SERVICELIST as it stands
  // at that moment, so 7 and 8 become destinations, while 9, which is added afterwards, does not.
  // Station 9 has the host name of 7 in other letter case, so both entries mean the same machine.
  for (const char* sql :
       {"UPDATE RECEIVESERVICE SET CUSTOMSCRIPT = 'begin MyDicomObject.WriteTagString($0008, $1030,"
        " ''Chest''); end.'",
        "INSERT INTO SERVICELIST (SERVICEID, SERVICENAME, AETITLE) VALUES (8, 'Ward', 'WARD')",
        "UPDATE SERVICELIST SET NETWORKNAME = 'first.local' WHERE SERVICEID = 7",
        "INSERT INTO ROUTINGLIST (RULEID) VALUES ('All')",
        "INSERT INTO ROUTINGDESTINATIONMAP (RULEID, DESTINATIONNAME, DESTINATIONTYPE)"
        " SELECT 'All', SERVICENAME, 0 FROM SERVICELIST",
        // Once more, as the one that is searched.
        "INSERT INTO SERVICELIST (SERVICEID, SERVICENAME, AETITLE, NETWORKNAME)"
        " VALUES (9, 'Search', 'First', 'FIRST.local')"}) {
    second_.Change(sql);
  }
  const auto image = CTImage{}.Make();
  // Each round pairs a creation time with the destinations expected for it. The first arrival is
  // routed to both. The second is a new version and goes to 8 but not back to its sender 7. The
  // third goes to both again, as the sender is no longer clear. The times are plain char pointers,
  // which is why the comparison below wraps one in a std::string.
  for (const auto& [time, stations] :
       {std::pair("102000", "7; 8"), {"112000", "8"}, {"122000", "7; 8"}}) {
    // The same object is stored again with a later time, which makes it a new version and not a
    // repetition of the former one.
    image->SeriesObjectAttribute.InstanceCreationTime = time;
    first_.Start();
    Store(first_, *image);
    first_.Stop(SIGTERM);
    Exchange();
    EXPECT_EQ(second_.Read("SELECT SERVICEID FROM TRANSMITLIST ORDER BY 1"), stations) << time;
    // Without this the 7 from the first round would still be listed in the second, where its
    // absence is what the test is about.
    second_.Change("DELETE FROM TRANSMITLIST");
    // From now on it may come from either.
    if (time == std::string("112000")) {
      // Entries 7 and 9 now name different hosts. The sender can't be pinned down to one of them
      // any more, so nobody is left out in the next round.
      second_.Change("UPDATE SERVICELIST SET NETWORKNAME = 'old.local' WHERE SERVICEID = 9");
    }
  }
}

// The first one loses its database while the second one is away, which lacks an image then and has
// corrected a name meanwhile. What was corrected before, the second one knows.
TEST_F(TwoStationsTest, AfterARebuildEachGetsWhatItLacks) {
  const auto image = [](int patient, int number) {
    const std::string id = std::to_string(patient);
    return CTImage{.PatientID = "P" + id,
                   .StudyInstanceUID = "1.2.3." + id,
                   .SeriesInstanceUID = "1.2.3." + id + ".1",
                   .InstanceNumber = number,
                   .Size = 512};
  };
  // Taken before any image exists but after the constructor has made the two stations partners.
  // Restoring it simulates a lost database, while the image files stay in the station's folder.
  first_.BackUp(folder_ / "empty.fdb");
  first_.Start();
  second_.Start();
  for (const int number : {1, 2, 3}) Store(first_, image(1, number));
  Store(second_, image(2, 1));
  Store(first_, image(3, 1));
  Store(first_, image(4, 1));
  Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  first_.Change(
      "EXECUTE PROCEDURE MERGEPATIENTS("
      " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P3'),"
      " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P2'), 'ADMIN')");
  first_.Change("UPDATE PATIENTMODULE SET FAMILYNAME = 'MILLER' WHERE PATIENTID = 'P2'");
  second_.Change(
      "EXECUTE PROCEDURE DELETEPATIENT_INTPATID("
      " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P4'), 'ADMIN')");
  Exchange();
  EXPECT_EQ(second_.Read(kObjects), "1.2.3.1 P1 DOE 3; 1.2.3.2 P2 MILLER 1; 1.2.3.3 P2 MILLER 1");
  first_.Start();
  // second_ is still down, so first_ can't hear of this correction, nor second_ of the image
  // stored next. Each lacks something of the other when the database is lost.
  second_.Change("UPDATE PATIENTMODULE SET FAMILYNAME = 'SMITH' WHERE PATIENTID = 'P1'");
  Store(first_, image(1, 4));

  // Killed right after storing, so image 4 exists as a file of first_ but hasn't reached second_.
  // The restored database knows nothing of it, nor that it was waiting to be sent.
  first_.Stop(SIGKILL);
  first_.Restore(folder_ / "empty.fdb");
  first_.Start();
  // Fills the empty database again from the files of volume V1. The call only starts this; the
  // next one waits until it is complete.
  EXPECT_TRUE(first_.Ask<CoDBRegenerationService>([](CoDBRegenerationService& regeneration) {
    regeneration.RegenerateDB(true, 0, StringArray({"V1"}));
    return true;
  }));
  // The rebuild has to be finished before second_ comes up, or the stations would compare notes
  // while first_ doesn't yet know what it has.
  EXPECT_TRUE(first_.Ask<CoDBRegenerationService>([](CoDBRegenerationService& regeneration) {
    return regeneration.CheckRegenerateComplete();
  }));
  const int images_before = second_.ImagesFromOthers();
  second_.Start();
  Settle();
  // second_ lacks just the fourth image of P1. A greater number would mean that the rebuilt
  // station sends images the other one already holds.
  EXPECT_EQ(second_.ImagesFromOthers() - images_before, 1);
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  const std::string both = "1.2.3.1 P1 SMITH 4; 1.2.3.2 P2 MILLER 1; 1.2.3.3 P2 MILLER 1";
  // SMITH was entered at second_ alone, and the merge and MILLER were lost with the old database,
  // so these have to come back from second_.
  EXPECT_EQ(first_.Read(kObjects), both + "; 1.2.3.4 P4 DOE 1");
  EXPECT_EQ(second_.Read(kObjects), both);  // it has deleted the other one
}

TEST_F(TwoStationsTest, CopiesFollowTheirStudiesThroughCorrectionsAndMerges) {
  first_.Start();
  second_.Start();
  for (const auto& [patient, study, series] : {std::tuple("P1", "1.2.3.1", "1.2.3.1.1"),
                                               {"P1", "1.2.3.1", "1.2.3.1.2"},
                                               {"P1", "1.2.3.2", "1.2.3.2.1"},
                                               {"P1", "1.2.3.2", "1.2.3.2.2"},
                                               {"P3", "1.2.3.3", "1.2.3.3.1"},
                                               {"P3", "1.2.3.3", "1.2.3.3.2"},
                                               {"P4", "1.2.3.4", "1.2.3.4.1"},
                                               {"P6", "1.2.3.6", "1.2.3.6.1"},
                                               {"P7", "1.2.3.7", "1.2.3.7.1"}}) {
    for (const int number : {1, 2}) {
      const auto image = CTImage{.PatientID = patient,
                                 .StudyInstanceUID = study,
                                 .SeriesInstanceUID = series,
                                 .InstanceNumber = number}
                             .Make();
      // Every series and study gets a description and a physician, so later changes, and above all
      // removals, can be told from values that were never there.
      image->SeriesAttribute.SeriesDescription = "Scout";
      image->StudyAttribute.ReferringPhysicianName = "Grey";
      Store(first_, *image);
    }
  }
  first_.Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);

  for (const char* change :
       {// two records of one exam
        "EXECUTE PROCEDURE MERGESTUDIES('1.2.3.2', '1.2.3.1', 'ADMIN')",
        "UPDATE PATIENTSTUDY SET ACCESSIONNUMBER = 'A1', INSTITUTIONNAME = 'Clinic'"
        " WHERE STUDYINSTANCEUID = '1.2.3.1'",
        "UPDATE GENERALSERIES SET SERIESDESCRIPTION = 'Lung' WHERE SERIESINSTANCEUID = '1.2.3.1.2'",
        "UPDATE STUDYPLAYERLIST SET LASTNAME = 'Reed' WHERE PLAYERTYPE = 1 AND INTERNALSTUDYID ="
        " (SELECT INTERNALSTUDYID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.3.1')",
        "DELETE FROM STUDYPLAYERLIST WHERE INTERNALSTUDYID ="
        " (SELECT INTERNALSTUDYID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.3.6')",
        "UPDATE GENERALSERIES SET SERIESDESCRIPTION = NULL WHERE SERIESINSTANCEUID = '1.2.3.6.1'",
        // a patient who was registered twice
        "EXECUTE PROCEDURE MERGEPATIENTS("
        " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P6'),"
        " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P3'), 'ADMIN')",
        // half of a study was somebody else's, and belongs to a new one
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, STUDYDATETIME, INTERNALPATIENTID)"
        " SELECT '1.2.3.5', '2024-02-02', INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = "
        "'P4'",
        "UPDATE GENERALSERIES SET STUDYINSTANCEUID = '1.2.3.5'"
        " WHERE SERIESINSTANCEUID = '1.2.3.3.2'",
        "UPDATE PATIENTMODULE SET SEX = NULL WHERE PATIENTID = 'P3'",
        "UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = NULL WHERE STUDYINSTANCEUID = '1.2.3.3'",
        "UPDATE PATIENTMODULE SET PATIENTID = 'P8' WHERE PATIENTID = 'P7'",
        "UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = 'Heart' WHERE STUDYINSTANCEUID = '1.2.3.4'"}) {
    first_.Change(change);
  }
  // Meanwhile the other one has worked with its copies, corrected one, too, and made room.
  second_.Change("UPDATE PATIENTSTUDY SET STATUSORDER = 130");
  // Touches the patient whose studies first_ has merged. Both corrections have to end up in one
  // record, as the check for "A1 JANET" shows.
  second_.Change("UPDATE PATIENTMODULE SET GIVENNAME = 'JANET' WHERE PATIENTID = 'P1'");
  // The copy is dropped to make room, while first_ has corrected the same study. That correction
  // must not bring the study back here.
  second_.Change("EXECUTE PROCEDURE DELETESTUDY('1.2.3.4', 'SYSTEM')");
  // Someone else already has the ID P8 at this station when first_ renames its P7 to P8. The two
  // must not become one person.
  second_.Change(
      "INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME, BIRTHDATE)"
      " VALUES ('P8', 'HOSPITAL', 'MILLER', 'ANN', '1980-05-05')");
  // Three rounds of trouble kill each station once and cut the link of first_ once while the
  // corrections travel.
  Exchange(3);

  const std::string series =
      "SELECT S.STUDYINSTANCEUID, P.PATIENTID, P.GIVENNAME, S.STUDYDATETIME, S.INSTITUTIONNAME,"
      " L.LASTNAME, G.SERIESINSTANCEUID, G.SERIESDESCRIPTION, G.CONTRAST,"
      " (SELECT COUNT(*) FROM SERIESOBJECTS O"
      " WHERE O.SERIESINSTANCEUID = G.SERIESINSTANCEUID AND O.FILEEXISTS = 'Y')"
      " FROM PATIENTSTUDY S JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
      " LEFT JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID"
      " LEFT JOIN STUDYPLAYERLIST L ON L.INTERNALSTUDYID = S.INTERNALSTUDYID AND L.PLAYERTYPE = 1"
      " WHERE S.STUDYINSTANCEUID NOT IN ('1.2.3.4', '1.2.3.7') ORDER BY 1, 7";
  EXPECT_EQ(second_.Read(series), first_.Read(series));
  EXPECT_EQ(second_.Read("SELECT ACCESSIONNUMBER, GIVENNAME FROM PATIENTSTUDY S"
                         " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
                         " WHERE STUDYINSTANCEUID = '1.2.3.1'"),
            "A1 JANET");
  // The patient's sex and the study description were removed at first_, so the expected row is
  // built with two NULLs. A removal has to travel like any other change.
  EXPECT_EQ(second_.Read("SELECT FAMILYNAME, SEX, STUDYDESCRIPTION FROM PATIENTSTUDY S"
                         " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
                         " WHERE STUDYINSTANCEUID = '1.2.3.3'"),
            first_.Read("SELECT FAMILYNAME, NULL, NULL FROM PATIENTMODULE WHERE PATIENTID = 'P3'"));
  // The new ID is somebody else's there.
  EXPECT_EQ(second_.Read("SELECT FAMILYNAME, P.PATIENTID FROM PATIENTSTUDY S JOIN PATIENTMODULE P"
                         " ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
                         " WHERE STUDYINSTANCEUID = '1.2.3.7'"),
            "DOE P7");
  EXPECT_EQ(second_.Read("SELECT COUNT(*) FROM PATIENTSTUDY"), "5");  // none has come back
  EXPECT_EQ(second_.Read("SELECT STUDYINSTANCEUID FROM REPLICATIONOBJECTQUEUE"), "");
  // No echo. Its own correction may go there before or after it hears that two studies are one.
  EXPECT_EQ(second_.Read("SELECT STUDYINSTANCEUID FROM REPLICATEDLIST"
                         " WHERE STUDYINSTANCEUID NOT IN ('1.2.3.1', '1.2.3.2')"),
            "");

  // Its scanner still knows the merged patient by the old ID.
  second_.Start();
  // The image arrives with the old ID P6 at the station that only heard of the merge. It has to be
  // filed under P3 at once, without P6 being created anew at either station.
  Store(second_,
        {.PatientID = "P6", .StudyInstanceUID = "1.2.3.9", .SeriesInstanceUID = "1.2.3.9.1"});
  second_.Stop(SIGTERM);
  Exchange();
  for (ServedStation* station : {&first_, &second_}) {
    EXPECT_EQ(station->Read("SELECT PATIENTID FROM PATIENTSTUDY"
                            " WHERE STUDYINSTANCEUID = '1.2.3.9'"),
              "P3");
    EXPECT_EQ(station->Read("SELECT 1 FROM PATIENTMODULE WHERE PATIENTID = 'P6'"), "");
  }
}

// Each works with its copies before it hears of the other one.
TEST_F(TwoStationsTest, TheLaterCorrectionStandsAtBoth) {
  // Kept for later: a second image of P6's exam that still bears the name and description from
  // before the corrections.
  const CTImage late{.PatientID = "P6",
                     .StudyInstanceUID = "1.2.3.6",
                     .SeriesInstanceUID = "1.2.3.6.1",
                     .InstanceNumber = 2};
  first_.Start();
  second_.Start();
  for (const auto& [patient, study, series] : {std::tuple("P1", "1.2.3.1", "1.2.3.1.1"),
                                               {"P1", "1.2.3.1", "1.2.3.1.2"},
                                               {"P1", "1.2.3.2", "1.2.3.2.1"},
                                               {"P3", "1.2.3.3", "1.2.3.3.1"},
                                               {"P6", "1.2.3.6", "1.2.3.6.1"},
                                               {"P8", "1.2.3.8", "1.2.3.8.1"},
                                               {"P9", "1.2.3.9", "1.2.3.9.1"}}) {
    Store(first_, {.PatientID = patient, .StudyInstanceUID = study, .SeriesInstanceUID = series});
  }
  first_.Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  // The changes at second_ are made first and those at first_ after them, so where both touch the
  // same thing, first_ has the later word. Swapping the two blocks would turn the expected result
  // around.
  second_.Change(Merge("P8", "P9"));
  second_.Change(Move("1.2.3.1.2", "1.2.3.3"));
  // first_ does nothing with this series, so the move made here has no rival and must stand at
  // both stations, although the station's other two changes are overruled.
  second_.Change(Move("1.2.3.2.1", "1.2.3.3"));
  first_.Change(Merge("P9", "P8"));
  first_.Change(Move("1.2.3.1.2", "1.2.3.2"));
  first_.Change("UPDATE PATIENTMODULE SET GIVENNAME = 'JANET' WHERE PATIENTID = 'P1'");
  first_.Change("UPDATE PATIENTMODULE SET FAMILYNAME = 'SMITH' WHERE PATIENTID = 'P6'");
  first_.Change("UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = 'Lung' WHERE PATIENTID = 'P6'");
  first_.Change(
      "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME, ISCORRECTED)"
      " SELECT INTERNALSTUDYID, 1, 'RIGHT', 'Y' FROM PATIENTSTUDY"
      " WHERE STUDYINSTANCEUID = '1.2.3.3'");
  first_.Change(
      "UPDATE PATIENTSTUDY SET STUDYDATETIME = '2020-01-31', ISCORRECTED = 'Y'"
      " WHERE STUDYINSTANCEUID = '1.2.3.3'");
  Exchange();
  const char* series =
      "SELECT SERIESINSTANCEUID, G.STUDYINSTANCEUID, PATIENTID FROM GENERALSERIES G"
      " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID ORDER BY 1";
  EXPECT_EQ(first_.Read(series),
            "1.2.3.1.1 1.2.3.1 P1; 1.2.3.1.2 1.2.3.2 P1; 1.2.3.2.1 1.2.3.3 P3;"
            " 1.2.3.3.1 1.2.3.3 P3; 1.2.3.6.1 1.2.3.6 P6; 1.2.3.8.1 1.2.3.8 P8;"
            " 1.2.3.9.1 1.2.3.9 P8");
  EXPECT_EQ(second_.Read(series), first_.Read(series));

  // A late image brings a deleted study back, as it was before it was corrected.
  first_.Change(
      "EXECUTE PROCEDURE DELETEPATIENT_INTPATID("
      " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P6'), 'ADMIN')");
  first_.Start();
  second_.Start();
  Store(first_, late);
  // Only second_ is stopped after this. first_ keeps running for the rest of the test.
  first_.Settle();
  second_.Stop(SIGTERM);
  // The count of 2 is the copy that second_ had kept plus the late image. SMITH and Lung must
  // survive although the new image says otherwise.
  EXPECT_EQ(second_.Read("SELECT FAMILYNAME, STUDYDESCRIPTION, COUNT(*) FROM PATIENTMODULE P"
                         " JOIN PATIENTSTUDY S ON S.INTERNALPATIENTID = P.INTERNALPATIENTID"
                         " JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID"
                         " JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
                         " WHERE S.STUDYINSTANCEUID = '1.2.3.6' GROUP BY 1, 2"),
            "SMITH Lung 2");

  // The device sends more of an exam to the station that only heard of the right physician and day.
  const auto more = CTImage{.PatientID = "P3",
                            .StudyInstanceUID = "1.2.3.3",
                            .SeriesInstanceUID = "1.2.3.3.1",
                            .InstanceNumber = 2}
                        .Make();
  more->StudyAttribute.ReferringPhysicianName = "Wrong";
  // Dated two days ahead, so the image is newer than the correction. Even then its physician must
  // not replace the corrected one.
  more->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
  second_.Start();
  Store(second_, *more);
  second_.Stop(SIGTERM);
  EXPECT_EQ(second_.Read("SELECT LASTNAME FROM STUDYPLAYERLIST"
                         " JOIN PATIENTSTUDY USING (INTERNALSTUDYID)"
                         " WHERE PLAYERTYPE = 1 AND STUDYDATETIME = '2020-01-31'"),
            "RIGHT");
}

// The other one doesn't know the second patient of each pair yet.
TEST_F(TwoStationsTest, WhatWaitsForASeriesGoesWithItToAnotherPatientsStudy) {
  const auto store = [&](const std::string& patient, const std::string& series, int number = 1) {
    Store(first_, {.PatientID = "P" + patient,
                   .PatientsName = "Doe^P" + patient,
                   .StudyInstanceUID = "1.2." + patient,
                   .SeriesInstanceUID = "1.2." + patient + "." + series,
                   .InstanceNumber = number});
  };
  first_.Start();
  second_.Start();
  store("1", "1");
  store("3", "1");
  first_.Settle();
  // From here on second_ hears nothing. It knows the first series of P1 and P3, but neither P2 and
  // P4 nor the later images.
  second_.Stop(SIGTERM);
  store("1", "2");
  store("2", "1");
  store("3", "1", 2);
  store("3", "2");
  store("4", "1");
  store("4", "2");
  first_.Stop(SIGTERM);
  first_.Change("UPDATE PATIENTMODULE SET FAMILYNAME = 'SMITH'");
  first_.Change(Move("1.2.1.1", "1.2.2"));
  // This move and the next one exchange series between P3 and P4, so each study waits for
  // something that comes with the other. Sending one study completely before the other would not
  // be enough.
  first_.Change(Move("1.2.3.1", "1.2.4"));
  first_.Change(Move("1.2.4.1", "1.2.3"));
  Exchange();
  const char* series =
      "SELECT G.SERIESINSTANCEUID, P.PATIENTID, P.FAMILYNAME,"
      " (SELECT COUNT(*) FROM SERIESOBJECTS O WHERE O.SERIESINSTANCEUID = G.SERIESINSTANCEUID)"
      " FROM GENERALSERIES G JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID"
      " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID ORDER BY 1";
  EXPECT_EQ(second_.Read(series),
            "1.2.1.1 P2 SMITH 1; 1.2.1.2 P1 SMITH 1; 1.2.2.1 P2 SMITH 1; 1.2.3.1 P4 SMITH 2;"
            " 1.2.3.2 P3 SMITH 1; 1.2.4.1 P3 SMITH 1; 1.2.4.2 P4 SMITH 1");
  EXPECT_EQ(first_.Read(series), second_.Read(series));
}

// Messages have told both of the orders.
TEST_F(TwoStationsTest, AnOrderWaitsOrIsToBeReadAtBothWhenItsImagesAreMovedOrMerged) {
  for (ServedStation* station : {&first_, &second_}) {
    for (const std::string patient : {"P1", "P2"}) {
      station->Change(
          "INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, HL7UPDATED)"
          " VALUES ('" +
          patient + "', 'HOSPITAL', 'DOE', 'Y')");
    }
    // The orders are entered in the same sequence into two fresh databases, so 1.2.1 gets the
    // internal key 1 and 1.2.2 the key 2 at both. The moves below use these numbers.
    for (const auto& [study, patient] : {std::pair("1.2.1", "P1"),
                                         {"1.2.2", "P1"},
                                         {"1.2.3", "P2"},
                                         {"1.2.4", "P2"},
                                         {"1.2.5", "P1"}}) {
      station->Change(
          std::string("INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID,"
                      " STATUSORDER) VALUES ('") +
          study + "', '" + patient + "', 'HOSPITAL', 20)");
    }
  }
  first_.Start();
  second_.Start();
  Store(first_, {.PatientID = "P1", .StudyInstanceUID = "1.2.1", .SeriesInstanceUID = "1.2.1.1"});
  Settle();
  const char* statuses = "SELECT STATUSORDER FROM PATIENTSTUDY ORDER BY STUDYINSTANCEUID";
  // 20 is the status of an order that waits, 120 that of an exam to be read. When the one series
  // moves to study 2, study 1 has no images left and goes back to 20. The second round moves it
  // back and must reverse both.
  for (const auto& [study, expected] :
       {std::pair(2, "20; 120; 20; 20; 20"), {1, "120; 20; 20; 20; 20"}}) {
    const auto move = [&](CoPatientStudySeriesRecordService& records) {
      // Reads the record afresh in each round and changes nothing but the study, so the save
      // expresses a move and no other correction.
      TSeriesRecord series = *records.GetSeriesRecordWithSeriesUID("1.2.1.1");
      series.InternalStudyID = study;
      records.SaveAndReturnUpdatedSeriesRecord(series, 1, "");
      return true;
    };
    EXPECT_TRUE(first_.Ask<CoPatientStudySeriesRecordService>(move));
    Settle();
    first_.Stop(SIGTERM);
    second_.Stop(SIGTERM);
    EXPECT_EQ(first_.Read(statuses), expected);
    EXPECT_EQ(second_.Read(statuses), expected);
    // The stations are left running, for the next round as well as for the merges after the loop.
    first_.Start();
    second_.Start();
  }
  // They were taken for another patient, and there are more orders for them, one of that patient.
  for (const auto& [old_study, new_study] :
       {std::pair("1.2.1", "1.2.3"), {"1.2.4", "1.2.1"}, {"1.2.5", "1.2.1"}}) {
    EXPECT_TRUE(first_.Ask<CoPatientMergeService>([&](CoPatientMergeService& merging) {
      TMergeStudyOperationInfo merge;
      // The first merge takes the images from P1's order to P2's, yet the result keeps the images'
      // UID 1.2.1. That is why the next two merges name 1.2.1 as their target.
      merge.OldStudyInstanceUID = old_study;
      merge.NewStudyInstanceUID = new_study;
      merging.MergeTwoStudies(merge);
      return true;
    }));
    Settle();
  }
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  const char* exams =
      "SELECT STUDYINSTANCEUID, PATIENTID, STATUSORDER FROM PATIENTSTUDY ORDER BY STUDYINSTANCEUID";
  // The three merges have used up 1.2.3, 1.2.4 and 1.2.5. What remains is the exam, now of P2, and
  // the untouched order 1.2.2.
  EXPECT_EQ(second_.Read(exams), "1.2.1 P2 120; 1.2.2 P1 20");

  const auto order_again = [&](ServedStation& station, const std::string& study,
                               const std::string& patient) {
    station.Change(
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID, STATUSORDER)"
        " VALUES ('" +
        study + "', '" + patient + "', 'HOSPITAL', 20)");
  };
  // Makes a correction to the merged exam through the service, as a user would. It expects both
  // stations to be stopped and leaves both running, so the caller has to stop them before reading.
  const auto describe = [&](const std::string& description) {
    first_.Start();
    second_.Start();
    Settle();
    EXPECT_TRUE(first_.Ask<CoPatientStudySeriesRecordService>([&](auto& records) {
      // The internal key is looked up through the series, as merges may have put the series under
      // a different one.
      const int key = records.GetSeriesRecordWithSeriesUID("1.2.1.1")->InternalStudyID;
      TStudyRecord study = *records.GetDetailedStudyRecordWithInternalStudyID(key);
      study.StudyDescription = description;
      records.SaveAndReturnUpdatedStudyRecord(study, 1, "");
      return true;
    }));
    Settle();
  };
  // The last one was a mistake, and its order comes again.
  for (ServedStation* station : {&first_, &second_}) order_again(*station, "1.2.5", "P1");
  // Correcting the exam sends its state to second_ once more. The new order 1.2.5 must not be
  // swallowed again just because an order with this UID was merged into the exam before.
  describe("Chest");
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  EXPECT_EQ(second_.Read(exams), "1.2.1 P2 120; 1.2.2 P1 20; 1.2.5 P1 20");
  EXPECT_EQ(
      second_.Read("SELECT STUDYDESCRIPTION FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.1'"),
      "Chest");

  // So was the one before, and only the other station is told.
  order_again(second_, "1.2.4", "P2");
  describe("Lung");
  // The images for the order that only second_ knows arrive there. first_, which still remembers
  // merging 1.2.4, has to take them as an exam of their own.
  Store(second_, {.PatientID = "P2", .StudyInstanceUID = "1.2.4", .SeriesInstanceUID = "1.2.4.1"});
  Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  EXPECT_EQ(second_.Read(exams), "1.2.1 P2 120; 1.2.2 P1 20; 1.2.4 P2 120; 1.2.5 P1 20");
  const char* series = "SELECT SERIESINSTANCEUID, STUDYINSTANCEUID FROM GENERALSERIES ORDER BY 1";
  EXPECT_EQ(first_.Read(series), "1.2.1.1 1.2.1; 1.2.4.1 1.2.4");
}

// The stations get them in different order.
TEST_F(TwoStationsTest, StudiesOfTwoPatientsWithOneUIDStayApartWhenOneIsMerged) {
  const auto store = [&](ServedStation& station, const std::string& patient,
                         const std::string& study = "1.2.1") {
    Store(station, {.PatientID = patient,
                    .PatientsName = patient == "P1" ? "Adams^Ann" : "Baker^Ben",
                    .StudyInstanceUID = study,
                    .SeriesInstanceUID = study + "." + patient.substr(1)});
  };
  // second_ receives P2 before P1 and first_ the other way round. A station that simply took the
  // first study with this UID would pick a different patient at each.
  second_.Start();
  store(second_, "P2");
  store(second_, "P1");
  second_.Stop(SIGTERM);
  first_.Start();
  store(first_, "P1");
  store(first_, "P2");
  store(first_, "P1", "1.2.2");
  second_.Start();
  Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  // The UID 1.2.1 fits two studies. Study 1.2.2 is of P1, so it has to join the one of P1, and at
  // the other station as well.
  first_.Change("EXECUTE PROCEDURE MERGESTUDIES('1.2.2', '1.2.1', 'ADMIN')");
  Exchange();
  const char* owners =
      "SELECT SERIESINSTANCEUID, PATIENTID FROM GENERALSERIES G"
      " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID ORDER BY 1";
  EXPECT_EQ(first_.Read(owners), "1.2.1.1 P1; 1.2.1.2 P2; 1.2.2.1 P1");
  EXPECT_EQ(second_.Read(owners), first_.Read(owners));

  first_.Start();
  second_.Start();
  // A further series of P1 with the shared UID, sent to the station whose first study of that name
  // is P2's. It must neither go to P2 nor open a third study.
  Store(second_, {.PatientID = "P1",
                  .PatientsName = "Adams^Ann",
                  .StudyInstanceUID = "1.2.1",
                  .SeriesInstanceUID = "1.2.1.3"});
  Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  for (ServedStation* station : {&first_, &second_}) {
    EXPECT_EQ(station->Read("SELECT PATIENTID FROM PATIENTSTUDY ORDER BY 1"), "P1; P2");
  }
}

// Messages have told both of the orders. The first one's users merge two people by mistake, and
// part them again.
TEST_F(TwoStationsTest, ExamsOfThoseWhoWereMergedByMistakeGoToTheRightOneAtBoth) {
  const auto store = [&](ServedStation& station, const std::string& study, bool is_first) {
    Store(station, {.PatientID = is_first ? "P1" : "P2",
                    .PatientsName = is_first ? "Adams^Ann" : "Baker^Ben",
                    .StudyInstanceUID = study,
                    .SeriesInstanceUID = study + ".1"});
  };
  // Needs both stations running and leaves both stopped, so each block of the test starts them
  // anew. An order without images has no series and appears under its study UID, thanks to
  // COALESCE.
  const auto expect = [&](const std::string& owners) {
    Settle();
    first_.Stop(SIGTERM);
    second_.Stop(SIGTERM);
    const char* series =
        "SELECT COALESCE(G.SERIESINSTANCEUID, S.STUDYINSTANCEUID), S.PATIENTID FROM PATIENTSTUDY S"
        " LEFT JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID ORDER BY 1";
    EXPECT_EQ(first_.Read(series), owners);
    EXPECT_EQ(second_.Read(series), owners);
  };
  for (ServedStation* station : {&first_, &second_}) {
    station->Change(Register("P1", "ANN", "ADAMS"));
    station->Change(Register("P2", "BEN", "BAKER"));
    for (const std::string study : {"1.2.1", "1.2.2"}) {
      station->Change(
          "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID, STATUSORDER)"
          " VALUES ('" +
          study + "', 'P1', 'HOSPITAL', 20)");
    }
  }
  // Its device sends it to both, which hear of each other later.
  const auto store_at_both = [&](const std::string& study, bool is_first,
                                 const std::string& correction = {}) {
    // second_ takes the images, is stopped and perhaps corrected before first_ gets the same
    // images. Both then hold copies of their own and an opinion on the owner before they meet.
    second_.Start();
    store(second_, study, is_first);
    second_.Stop(SIGTERM);
    if (!correction.empty()) second_.Change(correction);
    first_.Start();
    store(first_, study, is_first);
    second_.Start();
  };
  first_.Change(Merge("P1", "P2"));
  store_at_both("1.2.1", false);
  // The mistaken merge has given both of Ann's orders to Ben. 1.2.1 has got its images and is
  // listed by series, 1.2.2 has none yet and is listed by study.
  expect("1.2.1.1 P2; 1.2.2 P2");

  // The merge removed P1, so she has to be registered again before her order can be given back.
  first_.Change(Register("P1", "ANN", "ADAMS"));
  first_.Change(Give("1.2.2", "P1"));
  first_.Start();
  second_.Start();
  store(first_, "1.2.2", true);
  Settle();
  // A new exam of P1, sent after both stations have heard of the merge. It has to stay with her
  // and must not be redirected to P2 on the strength of the undone merge.
  store(first_, "1.2.3", true);
  expect("1.2.1.1 P2; 1.2.2.1 P1; 1.2.3.1 P1");

  // What users decide stands also where the images come later.
  first_.Change(Give("1.2.1", "P1"));
  // The device says P1 at both stations and the user of second_ says P2. first_ stores its images
  // after that, yet the user's decision must win at both.
  store_at_both("1.2.4", true, Give("1.2.4", "P2"));
  expect("1.2.1.1 P1; 1.2.2.1 P1; 1.2.3.1 P1; 1.2.4.1 P2");
}

// The other one reads the exams one by one. Lists show what lies in the first exam of a group.
TEST_F(TwoStationsTest, ReportsStayInSightWhereTheirExamsAreReadTogether) {
  first_.Start();
  second_.Start();
  for (const std::string study : {"1.2.3.1", "1.2.3.2", "1.2.3.3"}) {
    Store(first_, {.StudyInstanceUID = study, .SeriesInstanceUID = study + ".1"});
    // The second study gets images but no report, so a report found there later must have come
    // from another study.
    if (study == "1.2.3.2") continue;
    const auto report = MakePDF(study + ".9.1");
    report->StudyAttribute.StudyInstanceUID = study;
    report->SeriesAttribute.SeriesInstanceUID = study + ".9";
    report->SetDocumentType("DIAGNOSTIC REPORT");
    report->SetTitle("FINAL");
    Store(first_, *report);
  }
  first_.Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  for (const std::string study : {"1.2.3.1", "1.2.3.2"}) {
    first_.Change("EXECUTE PROCEDURE INSERT_STUDYGROUP('" + study + "', '1.2.3.1')");
  }
  second_.Change(Move("1.2.3.1.9", "1.2.3.2"));
  second_.Change("EXECUTE PROCEDURE MERGESTUDIES('1.2.3.3', '1.2.3.2', 'ADMIN')");
  Exchange();
  const char* series = "SELECT SERIESINSTANCEUID, STUDYINSTANCEUID FROM GENERALSERIES ORDER BY 1";
  EXPECT_EQ(first_.Read(series),
            "1.2.3.1.1 1.2.3.1; 1.2.3.1.9 1.2.3.1; 1.2.3.2.1 1.2.3.2; 1.2.3.3.1 1.2.3.2;"
            " 1.2.3.3.9 1.2.3.1");
  EXPECT_EQ(second_.Read(series),
            "1.2.3.1.1 1.2.3.1; 1.2.3.1.9 1.2.3.2; 1.2.3.2.1 1.2.3.2; 1.2.3.3.1 1.2.3.2;"
            " 1.2.3.3.9 1.2.3.2");
}

// The report says nothing of the second exam there.
TEST_F(TwoStationsTest, WhatIsUrgentOrReadTogetherAtOneIsSoAtTheOther) {
  first_.Start();
  for (const std::string study : {"1.2.3.1", "1.2.3.2"}) {
    Store(first_, {.StudyInstanceUID = study, .SeriesInstanceUID = study + ".1"});
  }
  first_.Stop(SIGTERM);
  Exchange();
  // DISTINCT folds the two studies into one row if they agree. A station that updated just one of
  // them would show two rows.
  const char* state = "SELECT DISTINCT PRIORITY, STATUSORDER FROM PATIENTSTUDY";
  for (const std::string study : {"1.2.3.1", "1.2.3.2"}) {
    first_.Change("EXECUTE PROCEDURE INSERT_STUDYGROUP('" + study + "', '1.2.3.1')");
  }
  second_.Change("UPDATE PATIENTSTUDY SET STATUSORDER = 120");
  // The changes add up, and each is exchanged and checked by itself. The first gives first_ the
  // status that second_ has already set for itself, so here the two merely have to stay in
  // agreement.
  for (const char* change : {"STATUSORDER = 120", "PRIORITY = 0", "STATUSORDER = 200"}) {
    first_.Change(std::string("UPDATE PATIENTSTUDY SET ") + change);
    Exchange();
    EXPECT_EQ(second_.Read(state), first_.Read(state)) << change;
  }
}

// The versions in between never reach the other one.
TEST_F(TwoStationsTest, ADocumentThatIsFiledAnewTwiceReplacesItsFirstVersion) {
  first_.Start();
  second_.Start();
  Store(first_, CTImage());
  // Front ends save a draft as a new document, too, and delete the former one.
  const auto draft = MakeReport("1.2.3.1.9.3", QUENNIC_REPORT_BASIC_TEXT);
  const auto scan = MakePDF("1.2.3.1.9.4");
  scan->SetDocumentType("DIAGNOSTIC REPORT");
  // The list needs its type spelled out, as the two pointers are to different classes and no
  // common type would be deduced.
  for (TZRDicomObject* const document : std::initializer_list<TZRDicomObject*>{&*draft, &*scan}) {
    Store(first_, *document);
  }
  const auto pdf = MakePDF("1.2.3.1.9.1");
  pdf->SetDocumentType("DIAGNOSTIC REPORT");
  Store(first_, *pdf);
  Store(first_, *MakeReport("1.2.3.1.9.2", QUENNIC_REPORT_BASIC_TEXT));
  // second_ now has the first version of all four documents. It is off during everything that
  // follows, so it misses the versions in between.
  first_.Settle();
  second_.Stop(SIGTERM);
  for (std::string uid : {"1.2.3.1.9.1", "1.2.3.1.9.2"}) {
    for (const char* const title : {"KNEE", "LEFT KNEE", "RIGHT KNEE"}) {
      EXPECT_TRUE(first_.Ask<CoSRInfoService>([&](CoSRInfoService& reports) {
        // Each title is given to whatever version uid names at that moment. The copy keeps the UID
        // of the version being replaced, as uid itself is also handed over as the last argument
        // and may change during the call.
        const std::string former = uid;
        return reports.UpdateReportTypeAndTitle("1.2.3.1", former, 1, title, uid).ErrorCode == 0;
      }));
    }
  }
  for (int version = 1; version <= 4; ++version) {
    const std::string former_scan = scan->SeriesObjectAttribute.SOPInstanceUID();
    const std::string former_draft = draft->SeriesObjectAttribute.SOPInstanceUID();
    // The scan is linked to its former version by hand, and the UID was saved beforehand because
    // the next call replaces it. The draft gets its new version through CreateRevisedVersion.
    scan->PDFAttribute.PredecessorSOPInstanceUID = former_scan;
    scan->GenerateNewSOPInstanceUID();
    draft->CreateRevisedVersion();
    Store(first_, *scan);
    Store(first_, *draft);
    // The former version isn't deleted in round 3, so version 2 remains. Round 4 then deletes
    // version 3, which leaves 2 and 4 with the link between them gone.
    if (version == 3) continue;  // somebody has printed the second one, say
    EXPECT_TRUE(first_.Ask<CoSRInfoService>([&](CoSRInfoService& reports) {
      return reports.DeleteSRObject(former_scan, "") && reports.DeleteSRObject(former_draft, "");
    }));
  }
  second_.Start();
  Settle();
  for (ServedStation* const station : {&first_, &second_}) {
    std::size_t waiting = 0;
    EXPECT_TRUE(station->Ask<CoSignReportService>([&](CoSignReportService& reports) {
      waiting = reports.GetReportsToSignList("1.2.3.1").size();
      return true;
    }));
    // One each for the PDF, the report, the scan and the draft. Version 2 of the last two still
    // exists but must not count, although the version that replaced it has been deleted.
    EXPECT_EQ(waiting, 4u);
  }
}

// What users do at one of them while the other one is down.
TEST_F(TwoStationsTest, CopiesFollowWhateverUsersCorrectAndWherever) {
  const auto image = [](const std::string& patient, const std::string& study, int number = 1) {
    return CTImage{.PatientID = patient,
                   .PatientsName = "Doe^" + patient,
                   .StudyInstanceUID = study,
                   .SeriesInstanceUID = study + ".1",
                   .InstanceNumber = number};
  };
  // Ordered at one station, made at the other.
  const auto allergy = [](const std::string& patient, const char* name, const char* status) {
    // Inserts as many rows as there are patients with this ID, so for an unknown one it does
    // nothing and reports nothing. The patient has to be registered first.
    return std::string("INSERT INTO PATIENTALLERGIES (INTERNALPATIENTID, ALLERGYNAME, STATUS)") +
           " SELECT INTERNALPATIENTID, '" + name + "', '" + status +
           "' FROM PATIENTMODULE WHERE PATIENTID = '" + patient + "'";
  };
  first_.Change(Register("P5", "P5"));
  first_.Change(allergy("P5", "LATEX", "A"));
  // The order's UID 1.9 differs from that of the images, which will come with 1.2.5. The accession
  // number A5 is what connects them.
  first_.Change(
      "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID, ACCESSIONNUMBER,"
      " INTERNALSTUDYTYPEID, COMMENTS, STUDYDESCRIPTION)"
      " VALUES ('1.9', 'P5', 'HOSPITAL', 'A5', 1, 'Cough', 'Lung')");
  // Entered with the patient's record, where nobody chooses a type.
  first_.Change(
      "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID, ACCESSIONNUMBER,"
      " COMMENTS) VALUES ('1.8', 'P5', 'HOSPITAL', 'A8', 'Pain')");
  // This order has no accession number, so its images find it by the study UID 1.2.88.
  first_.Change(
      "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID, STUDYDESCRIPTION)"
      " VALUES ('1.2.88', 'P5', 'HOSPITAL', 'Liver')");
  first_.Start();
  second_.Start();
  const auto ordered = image("P5", "1.2.5").Make();
  ordered->StudyAttribute.AccessionNumber = "A5";
  Store(second_, *ordered);
  const auto entered = image("P5", "1.2.8").Make();
  entered->StudyAttribute.AccessionNumber = "A8";
  Store(second_, *entered);
  // 5 and 8 are missing because these two exams were just made at second_, for orders that only
  // first_ knows.
  for (const char* number : {"1", "2", "3", "4", "6", "7", "9"}) {
    Store(first_, image(std::string("P") + number, std::string("1.2.") + number));
  }
  Store(first_, image("P5", "1.2.88"));
  Store(first_, image("P6", "1.2.66"));
  Store(first_, image("P7", "1.2.77"));
  Settle();
  // Another device of the other station adds to it what was typed there.
  const auto added = image("P5", "1.2.88", 2).Make();
  // Dated a day ahead, so the image is newer than the typed description. "Liver" must outlast it
  // nevertheless.
  added->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 1);
  Store(second_, *added);
  // The device goes on with what was typed there.
  ordered->SeriesObjectAttribute.SetSOPInstanceUID("1.2.5.1.2");
  ordered->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 1);
  Store(second_, *ordered);
  Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  // Comments, description and allergy were entered at first_ alone. They have to reach the station
  // that made the exam.
  EXPECT_EQ(second_.Read("SELECT COMMENTS, STUDYDESCRIPTION, ALLERGYNAME FROM PATIENTSTUDY"
                         " JOIN PATIENTALLERGIES USING (INTERNALPATIENTID)"
                         " WHERE ACCESSIONNUMBER = 'A5'"),
            "Cough Lung LATEX");
  EXPECT_EQ(second_.Read("SELECT COMMENTS FROM PATIENTSTUDY WHERE ACCESSIONNUMBER = 'A8'"), "Pain");

  first_.Change(
      "UPDATE PATIENTMODULE SET FAMILYNAME = 'SMITH', MIDDLENAME = 'ANN', HL7UPDATED = 'Y'"
      " WHERE PATIENTID = 'P1'");
  first_.Change(
      "UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = 'Heart' WHERE ACCESSIONNUMBER = 'A5'"
      " OR STUDYINSTANCEUID = '1.2.77'");
  first_.Change(allergy("P6", "IODINE", "A"));
  // Entered as inactive and activated by the next statement, so a changed status has to arrive as
  // well as a new entry.
  first_.Change(allergy("P7", "LATEX", "I"));
  first_.Change("UPDATE PATIENTALLERGIES SET STATUS = 'A' WHERE STATUS = 'I'");
  second_.Change("UPDATE PATIENTMODULE SET HOMEPHONE = '0123' WHERE PATIENTID = 'P7'");
  first_.Change(Register("P60", "P6"));
  // The allergy hangs on the double record P60. The merge into P6 must bring it along, next to the
  // IODINE that P6 has already.
  first_.Change(allergy("P60", "PENICILLIN", "A"));
  first_.Change(Merge("P60", "P6"));
  first_.Change(Register("P55", "RIGHT"));
  first_.Change(Give("A5", "P55"));
  // Registered twice, while users of the other station correct the ID, before or after that.
  first_.Change(Merge("P4", "P2"));
  // Renames P2 while first_ merges P4 into P2. Both exams have to end up under P22, though neither
  // station saw the other's step. P3 and P9 go through the same below, where the renaming comes
  // before the merge.
  second_.Change("UPDATE PATIENTMODULE SET PATIENTID = 'P22' WHERE PATIENTID = 'P2'");
  second_.Change("UPDATE PATIENTMODULE SET PATIENTID = 'P33' WHERE PATIENTID = 'P3'");
  first_.Change(Merge("P9", "P3"));
  // One of two exams is a namesake's.
  first_.Change(Register("P66", "P6"));
  // Only one of P6's two exams goes to P66, so the other and the allergies have to stay with P6.
  first_.Change(Give("1.2.66", "P66"));
  // Of a wrong patient, and sent again with the right one.
  first_.Change("EXECUTE PROCEDURE DELETESTUDY('1.2.7', 'ADMIN')");
  first_.Start();
  CTImage again = image("P7", "1.2.7");
  // The study UID is unchanged while the patient is another one. second_ still has the deleted
  // version under P7 and has to hand the exam over to P8.
  again.PatientID = "P8";
  again.PatientsName = "Miller^Eve";
  Store(first_, again);
  // The other one has images of the patient, too, before it hears of the new name.
  Store(first_, image("P10", "1.2.10"));
  first_.Stop(SIGTERM);
  first_.Change("UPDATE PATIENTMODULE SET FAMILYNAME = 'SMITH' WHERE PATIENTID = 'P10'");
  second_.Start();
  // second_ files this exam under the old name DOE, as it hasn't heard of the correction. After
  // the exchange both exams of P10 have to say SMITH.
  Store(second_, image("P10", "1.2.11"));
  second_.Stop(SIGTERM);
  Exchange();
  // Now the correction goes the other way and also removes the middle name that first_ had
  // entered. The "-" in the expected row for P1 shows that the removal arrives.
  second_.Change(
      "UPDATE PATIENTMODULE SET FAMILYNAME = 'MILLER', MIDDLENAME = NULL, HL7UPDATED = 'Y'"
      " WHERE PATIENTID = 'P1'");
  Exchange();

  const char* studies =
      "SELECT O.SOPINSTANCEUID, P.PATIENTID, P.FAMILYNAME, P.MIDDLENAME, S.STUDYDESCRIPTION"
      " FROM SERIESOBJECTS O JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID"
      " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID"
      " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID ORDER BY 1";
  EXPECT_EQ(first_.Read(studies),
            "1.2.1.1.1 P1 MILLER - Chest; 1.2.10.1.1 P10 SMITH - Chest;"
            " 1.2.11.1.1 P10 SMITH - Chest; 1.2.2.1.1 P22 DOE - Chest;"
            " 1.2.3.1.1 P33 DOE - Chest; 1.2.4.1.1 P22 DOE - Chest; 1.2.5.1.1 P55 DOE - Heart;"
            " 1.2.5.1.2 P55 DOE - Heart;"
            " 1.2.6.1.1 P6 DOE - Chest; 1.2.66.1.1 P66 DOE - Chest;"
            " 1.2.7.1.1 P8 MILLER - Chest; 1.2.77.1.1 P7 DOE - Heart;"
            " 1.2.8.1.1 P5 DOE - Chest; 1.2.88.1.1 P5 DOE - Liver; 1.2.88.1.2 P5 DOE - Liver;"
            " 1.2.9.1.1 P33 DOE - Chest");
  EXPECT_EQ(second_.Read(studies), first_.Read(studies));
  // A patient who became known through a correction must arrive with a complete name, not as a
  // record with little more than an ID.
  EXPECT_EQ(second_.Read("SELECT PATIENTID FROM PATIENTMODULE WHERE GIVENNAME IS NULL"), "");
  // P55 and P66 have taken over exams but no allergies, so they must be missing here.
  EXPECT_EQ(second_.Read("SELECT PATIENTID, ALLERGYNAME FROM PATIENTMODULE"
                         " JOIN PATIENTALLERGIES USING (INTERNALPATIENTID)"),
            "P5 LATEX; P6 IODINE; P6 PENICILLIN; P7 LATEX");
}

// The first one's patients come to the second one, one of them with an order and a new address.
TEST_F(TwoStationsTest, WhatEitherDeskHasRegisteredLaterCountsAtBoth) {
  const auto enter = [](ServedStation& station, const std::string& patient,
                        const std::string& address) {
    station.Change(Register(patient, "JANE"));
    station.Change("UPDATE PATIENTMODULE SET ADDRESS = '" + address + "' WHERE PATIENTID = '" +
                   patient + "'");
  };
  enter(first_, "P1", "Old Street");
  enter(first_, "P2", "Main Street");
  first_.Change(
      "INSERT INTO PATIENTALLERGIES (INTERNALPATIENTID, ALLERGYNAME, STATUS)"
      " SELECT INTERNALPATIENTID, 'LATEX', 'A' FROM PATIENTMODULE");
  first_.Change(
      "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID, STATUSORDER)"
      " VALUES ('1.2.1', 'P1', 'HOSPITAL', 20)");
  // Entered after the record of P1 at first_, so the new address is the later one and must win at
  // both.
  enter(second_, "P1", "New Street");
  second_.Change("UPDATE PATIENTMODULE SET HOMEPHONE = '0123'");  // which the other one completes
  first_.Start();
  second_.Start();
  for (const std::string number : {"1", "2"}) {
    Store(second_, {.PatientID = "P" + number,
                    .StudyInstanceUID = "1.2." + number,
                    .SeriesInstanceUID = "1.2." + number + ".1"});
  }
  Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  for (ServedStation* station : {&first_, &second_}) {
    // For P1 the address and phone come from second_ and the allergy from first_. P2 was unknown
    // to second_ until the images came, so its record is that of first_, without a phone number.
    EXPECT_EQ(station->Read("SELECT PATIENTID, ADDRESS, HOMEPHONE, ALLERGYNAME FROM PATIENTMODULE"
                            " JOIN PATIENTALLERGIES USING (INTERNALPATIENTID) ORDER BY 1"),
              "P1 New Street 0123 LATEX; P2 Main Street - LATEX");
  }
}

// Of two who came without a name, a user finds out who they are.
TEST_F(TwoStationsTest, WhoeverIsIdentifiedAfterTheExamGetsTheAllergiesThatTheOtherDeskKnows) {
  for (const std::string patient : {"P1", "P2"}) second_.Change(Register(patient, "JANE"));
  second_.Change(
      "INSERT INTO PATIENTALLERGIES (INTERNALPATIENTID, ALLERGYNAME, STATUS)"
      " SELECT INTERNALPATIENTID, 'LATEX', 'A' FROM PATIENTMODULE");
  first_.Start();
  second_.Start();
  for (const std::string number : {"1", "2"}) {
    Store(first_, {.PatientID = "T" + number,
                   .PatientsName = "TRAUMA",
                   .StudyInstanceUID = "1.2." + number,
                   .SeriesInstanceUID = "1.2." + number + ".1"});
  }
  Settle();
  first_.Stop(SIGTERM);
  // The first way to identify someone: the nameless record itself is given the ID and name. P2
  // goes the second way, where a new record is registered and the exam is given to it. Both have
  // to fetch the allergy from second_, which keeps running meanwhile.
  first_.Change(
      "UPDATE PATIENTMODULE SET PATIENTID = 'P1', FAMILYNAME = 'DOE', GIVENNAME = 'JANE',"
      " HL7UPDATED = 'Y' WHERE PATIENTID = 'T1'");
  first_.Change(Register("P2", "JANE"));
  first_.Change(Give("1.2.2", "P2"));
  first_.Start();
  Settle();
  first_.Stop(SIGTERM);
  EXPECT_EQ(first_.Read("SELECT PATIENTID, ALLERGYNAME FROM PATIENTMODULE"
                        " JOIN PATIENTALLERGIES USING (INTERNALPATIENTID) ORDER BY 1"),
            "P1 LATEX; P2 LATEX");
}

// Each desk and reader enters something else while the line is down.
TEST_F(TwoStationsTest, WhatIsEnteredAtEitherIsKnownAtBothAndOutlastsLaterImages) {
  first_.Start();
  second_.Start();
  Store(first_, {});
  Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  // The changes hit different columns of the same three rows, alternately at each station. Sending
  // whole rows would overwrite what the other one entered. No WHERE is needed, as there is just
  // one patient, study and series.
  const std::pair<ServedStation*, const char*> changes[] = {
      {&first_, "PATIENTMODULE SET ADDRESS = 'Main Street 1'"},
      {&first_, "GENERALSERIES SET BODYPARTEXAMINED = 'KNEE'"},
      {&first_, "PATIENTSTUDY SET STUDYDESCRIPTION = NULL, ISCORRECTED = 'Y'"},
      {&second_, "PATIENTMODULE SET HOMEPHONE = '0123'"},
      {&second_, "GENERALSERIES SET SERIESDESCRIPTION = 'Left', ISCORRECTED = 'Y'"},
      {&second_, "PATIENTSTUDY SET COMMENTS = 'Fall'"},
      {&first_,
       "PATIENTSTUDY SET CLINICALNOTES = 'Pain', SYMPTOM = 'Limp',"
       " SUSPECTEDDIAGNOSIS = 'Tear'"}};
  for (const auto& [station, change] : changes) station->Change(std::string("UPDATE ") + change);
  const auto expect_all = [&] {
    for (ServedStation* station : {&first_, &second_}) {
      EXPECT_EQ(station->Read("SELECT ADDRESS, HOMEPHONE, BODYPARTEXAMINED, SERIESDESCRIPTION,"
                              " COMMENTS, CLINICALNOTES, SYMPTOM, SUSPECTEDDIAGNOSIS,"
                              " STUDYDESCRIPTION FROM PATIENTMODULE"
                              " JOIN PATIENTSTUDY USING (INTERNALPATIENTID)"
                              " JOIN GENERALSERIES USING (INTERNALSTUDYID)"),
                "Main Street 1 0123 KNEE Left Fall Pain Limp Tear -");
    }
  };
  Exchange();
  expect_all();

  first_.Start();
  const auto next = CTImage{.InstanceNumber = 2}.Make();
  // The new image contradicts the typed "Left" and is dated a day ahead. The second check expects
  // every entry as before, including the study description that was removed.
  next->SeriesAttribute.SeriesDescription = "Right";
  next->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 1);
  Store(first_, *next);
  first_.Stop(SIGTERM);
  Exchange();
  expect_all();
}

// The other station loses its database, and asks which of its images are still wanted here.
TEST_F(TwoStationsTest, WhatWasDeletedStaysDeletedWhenTheOtherOneIsRebuilt) {
  // The empty state to which second_ falls back later. Its image files are not part of it and stay
  // on disk.
  second_.BackUp(folder_ / "empty.fdb");
  first_.Start();
  second_.Start();
  for (const char* study : {"1.2.1", "1.2.2", "1.2.3"}) {
    for (const int series : {1, 2}) {
      for (const int number : {1, 2}) {
        // Three studies with two series of two images each make twelve images, all received by
        // second_ and copied to first_.
        Store(second_, {.StudyInstanceUID = study,
                        .SeriesInstanceUID = std::string(study) + "." + std::to_string(series),
                        .InstanceNumber = number});
      }
    }
  }
  Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGKILL);
  // Four ways to lose images: one image, then a series of two, then a study that was merged into
  // another and deleted with it, eight together. Of the twelve, 1.2.1.1.2 alone is left at first_.
  for (const char* change : {"EXECUTE PROCEDURE DELETESERIESOBJECT('1.2.1.1.1', 'ADMIN')",
                             "EXECUTE PROCEDURE DELETESERIES('1.2.1.2', 'ADMIN')",
                             "EXECUTE PROCEDURE MERGESTUDIES('1.2.2', '1.2.3', 'ADMIN')",
                             "EXECUTE PROCEDURE DELETESTUDY('1.2.3', 'ADMIN')"}) {
    first_.Change(change);
  }
  second_.Restore(folder_ / "empty.fdb");
  first_.Start();
  second_.Start();
  // The database is rebuilt from files that include everything first_ has deleted. To second_
  // these look like images the other station lacks.
  EXPECT_TRUE(second_.Ask<CoDBRegenerationService>([](CoDBRegenerationService& regeneration) {
    regeneration.RegenerateDB(true, 0, StringArray({"V1"}));
    return true;
  }));
  EXPECT_TRUE(second_.Ask<CoDBRegenerationService>([](CoDBRegenerationService& regeneration) {
    return regeneration.CheckRegenerateComplete();
  }));
  // A new image for the series from which one was deleted. It has to reach first_, so the series
  // as a whole must not be refused.
  Store(second_,
        {.StudyInstanceUID = "1.2.1", .SeriesInstanceUID = "1.2.1.1", .InstanceNumber = 3});
  Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  EXPECT_EQ(first_.Read("SELECT SOPINSTANCEUID FROM SERIESOBJECTS ORDER BY 1"),
            "1.2.1.1.2; 1.2.1.1.3");
  // The twelve images from the files and the new one: deletions at first_ leave the copies at
  // second_ alone.
  EXPECT_EQ(second_.Read("SELECT COUNT(*) FROM SERIESOBJECTS"), "13");
}

// The backup was made while a correction waited.
TEST_F(TwoStationsTest, ARestoredBackupUndoesNothingAtTheOther) {
  first_.Start();
  second_.Start();
  Store(first_, {});
  first_.Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  first_.Change("UPDATE PATIENTMODULE SET FAMILYNAME = 'SMITH'");
  // The backup contains SMITH both as the patient's name and as a correction that is still to be
  // sent.
  first_.BackUp(folder_ / "yesterday.fdb");
  Exchange();
  second_.Change("UPDATE PATIENTMODULE SET FAMILYNAME = 'MILLER'");
  Exchange();
  EXPECT_EQ(first_.Read(kObjects), "1.2.3.1 P1 MILLER 1");
  first_.Restore(folder_ / "yesterday.fdb");
  // The restored station sends SMITH a second time. second_ has had that correction already and
  // has a later one of its own, so MILLER must stay.
  Exchange();
  EXPECT_EQ(second_.Read(kObjects), "1.2.3.1 P1 MILLER 1");
}

// The order waits at both when the first one's users merge it into its images and correct the
// result.
TEST_F(TwoStationsTest, WhatUsersCallAnExamCountsWhereItsOrderStillWaits) {
  for (ServedStation* station : {&first_, &second_}) {
    station->Change(Register("P1", "JANE"));
    // The order 1.2.9 has a type, a description and a physician of its own, and each differs from
    // what the image will say, so it can be seen which source wins.
    station->Change(
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALPATIENTID, STATUSORDER,"
        " INTERNALSTUDYTYPEID, STUDYDESCRIPTION)"
        " SELECT '1.2.9', INTERNALPATIENTID, 20, 1, 'Liver' FROM PATIENTMODULE");
    station->Change(
        "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME)"
        " SELECT INTERNALSTUDYID, 1, 'House' FROM PATIENTSTUDY");
  }
  first_.Start();
  second_.Start();
  const auto image = CTImage{}.Make();
  image->StudyAttribute.ReferringPhysicianName = "Hous";
  Store(first_, *image);
  Settle();
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  first_.Change("EXECUTE PROCEDURE MERGESTUDIES('1.2.9', '1.2.3.1', 'ADMIN')");
  // No WHERE is needed: the order has gone into the exam, so there is one study left.
  first_.Change("UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = 'Spleen', ISCORRECTED = 'Y'");
  first_.Change(
      "UPDATE STUDYPLAYERLIST SET LASTNAME = 'Wilson', ISCORRECTED = 'Y' WHERE PLAYERTYPE = 1");
  Exchange();
  for (ServedStation* station : {&first_, &second_}) {
    // One row at each station means that the waiting order has disappeared at second_, too.
    // Neither the order's Liver and House nor the image's values may outweigh what the users
    // entered last.
    EXPECT_EQ(
        station->Read("SELECT STUDYINSTANCEUID, STUDYDESCRIPTION, LASTNAME FROM PATIENTSTUDY S"
                      " JOIN STUDYPLAYERLIST L ON L.INTERNALSTUDYID = S.INTERNALSTUDYID"
                      " AND PLAYERTYPE = 1"),
        "1.2.3.1 Spleen Wilson");
  }
}

}  // namespace
}  // namespace station
