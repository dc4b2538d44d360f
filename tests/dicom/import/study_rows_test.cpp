// Status, people, codes and places of imported studies, allergies and visits of their patients.

#include <chrono>
#include <thread>

#include "data/dicomtypes/dicom_errors.h"
#include "dicom/import/parent_info.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "tests/dicom/import/import_rows.h"
#include "tests/support/time_zone.h"

namespace station {
namespace {

// Answers as a coordinator would, and remembers what it was asked.
struct Rules : ImportRules {
  // It stays blank unless a test fills it in. GetSendingStation returns a copy, so a test may
  // change it between two imports and the next one sees the new value.
  SendingStation station;
  // While this is empty, UpdateStatus leaves ExpectedStatusOrder as it found it, so an expectation
  // that an import or a test put into the row survives.
  std::optional<int> expected;
  // This is the answer UpdateStatus gives whatever the two statuses are. The first test sets it to
  // false to get a row that stays at 30 while 160 is expected.
  bool can_override = true;
  // It holds the last question only, since UpdateStatus overwrites it, so a test has to read it
  // before the next import.
  std::string asked;

  SendingStation GetSendingStation() override { return station; }
  // The question is kept as the study's status, then the object's. A study at 120 that gets an
  // object of 30 leaves "120 30", and a study without a status shows as -1.
  bool UpdateStatus(StudyStatus& study, int object_status) override {
    asked = std::to_string(study.StatusOrder.value_or(-1)) + " " + std::to_string(object_status);
    if (expected) study.ExpectedStatusOrder = expected;
    return can_override;
  }
  // Both conditions are needed. A study at 200 refuses an object that brings a status, but takes
  // one that brings none, such as the drawing that is imported into a signed study further down.
  void ProcessStatusAttribute(int study_status, int object_status, const TZRDicomObject&) override {
    if (study_status >= 200 && object_status > 0) throw std::runtime_error("The study is locked");
  }
};

// Tests write objects through Import and read the result back as text with Rows. There a space
// parts the columns, "; " parts the rows and "-" stands for NULL, so "120 -" is a status of 120
// without an expected one. As many queries have no WHERE or ORDER BY, their tests rely on how few
// rows there are.
class ImportStudyRowsTest : public ImportRowsTest {
 protected:
  // Without a WHERE this gives one pair for each study, so the expected texts hold only while the
  // test has a single study. "30 160" means that the study is at 30 and 160 is expected.
  std::string Status() { return Rows("SELECT STATUSORDER, EXPECTEDSTATUSORDER FROM PATIENTSTUDY"); }
  // The object is not const because the import writes the study's values back into it. Many tests
  // check both sides, the rows and the object that they passed in.
  RecordedObject Import(TZRDicomObject& object, const ImportOptions& options = {}) {
    return module_.ProcessObject(connection_, object, options, rules_);
  }
  // Of a study that is too new to be a prior one.
  std::shared_ptr<TZRDicomObject> MakeFreshObject(int number, const std::string& status) {
    // The object has to be newer than the rows, or its values might lose against those that are
    // stored already.
    auto object = MakeNewerObject(number);
    // Today's date is what makes the study fresh. The same kind of object with its own old date
    // ends at 210 in the test of prior studies.
    object->StudyAttribute.StudyDate = ConvertDateTimeToDicomDA(Now());
    // The status may be blank, for an object that says nothing about it.
    object->StudyAttribute.StudyStatusID = status;
    return object;
  }

  // As the desk does, before there are images.
  void Order(const std::string& time, const std::string& utc_offset) {
    // The patient comes first, and the study below repeats the same PATIENTID and issuer, which is
    // how the two rows find each other. Both keys are fixed, so a test that orders twice has to
    // delete both rows in between.
    DbStatement(connection_,
                "INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME)"
                " VALUES ('P1', 'CLINIC', 'GRUEN', 'ANNA')")
        .Execute();
    // Time and offset are pasted in as SQL, so callers bring the quotes themselves: "'2020-02-05
    // 07:00'" for a time, but a bare NULL for none. The UID and the number A77 are those that
    // MakeObject uses, so that its images find this row. HL7UPDATED marks the study as ordered.
    DbStatement(connection_,
                "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID,"
                " ACCESSIONNUMBER, STUDYDATETIME, UTCOFFSET, HL7UPDATED)"
                " VALUES ('1.2.3', 'P1', 'CLINIC', 'A77', " +
                    time + ", " + utc_offset + ", 'Y')")
        .Execute();
  }
  // Further exams for the ordered one's day.
  void OrderAlso(std::initializer_list<const char*> numbers) {
    // Order has to run before this, because the new row is a copy of study 1.2.3 and without that
    // row nothing is inserted and nothing fails.
    for (const char* const number : numbers) {
      // The UID is made of the number without its first letter: A78 becomes 1.2.4.78. Two numbers
      // that differ in the letter alone would therefore get the same UID.
      DbStatement(connection_,
                  "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID,"
                  " ACCESSIONNUMBER, STUDYDATETIME, UTCOFFSET, HL7UPDATED)"
                  " SELECT '1.2.4.' || SUBSTRING(:NUMBER FROM 2), PATIENTID, ISSUEROFPATIENTID,"
                  " :NUMBER, STUDYDATETIME, UTCOFFSET, HL7UPDATED FROM PATIENTSTUDY"
                  " WHERE STUDYINSTANCEUID = '1.2.3'")
          .Execute({{"NUMBER", number}});
    }
  }
  // One visit for all exams that are planned by now.
  void PlanVisit(const std::string& weight = "NULL") {
    // The visit is inserted for each patient and then given to all studies, through a subselect
    // that may return one row only. So there must be one patient and no earlier visit. The weight
    // is pasted in as SQL, either NULL or a number such as 70. Both elements have to be
    // std::string, or the type of the list could not be deduced.
    for (const std::string& sql :
         {"INSERT INTO PATIENTVISIT (INTERNALPATIENTID, VISITDATETIME, WEIGHT)"
          " SELECT INTERNALPATIENTID, '2020-02-05 07:00', " +
              weight + " FROM PATIENTMODULE",
          std::string("UPDATE PATIENTSTUDY"
                      " SET INTERNALVISITID = (SELECT INTERNALVISITID FROM PATIENTVISIT)")}) {
      DbStatement(connection_, sql).Execute();
    }
  }
  // Their first image.
  std::shared_ptr<TZRDicomObject> MakeScanFor(std::initializer_list<const char*> numbers) {
    // A single object stands for several exams, as when a device makes two ordered exams in one
    // scan.
    auto scan = MakeNewerObject(1);
    for (const char* const number : numbers) {
      // Each number gets an item of its own in the Request Attributes Sequence (0040,0275).
      // TZRStudyAttribute is laid over that item, so the assignment writes the accession number
      // there and leaves the one of the object itself alone.
      TZRStudyAttribute(scan->File(), scan->DicomInfo().AppendItem({0x0040, 0x0275}))
          .AccessionNumber = number;
    }
    return scan;
  }

  // Googletest builds a new fixture for every test, so changes to the rules last until the end of
  // one test, though they do carry over from one import to the next within it.
  Rules rules_;
};

// Each step starts from the row that the step before has left: 120, then 30 by force, then 30 with
// an expected 160, then 200. Moving a step changes what the later ones prove.
TEST_F(ImportStudyRowsTest, ObjectMovesItsStudyForwardOnly) {
  Import(*MakeFreshObject(1, "COMPLETED"));
  EXPECT_EQ(Status(), "120 -");
  // SCHEDULED stands for 30, which is behind the stored 120. The study keeps its status, and the
  // object is rewritten to COMPLETED so that it agrees with the study.
  auto object = MakeFreshObject(2, "SCHEDULED");
  Import(*object);
  EXPECT_EQ(Status(), "120 -");
  EXPECT_EQ(object->StudyAttribute.StudyStatusID(), "COMPLETED");
  EXPECT_EQ(rules_.asked, "120 30");
  // The same step back from 120 to 30 goes through once overwrite_status is set, and the returned
  // study group already shows the new value.
  EXPECT_EQ(Import(*MakeFreshObject(3, "SCHEDULED"), {.overwrite_status = true})
                .study_group.StudyStatusOrder,
            30);
  EXPECT_EQ(Status(), "30 -");

  // With the override denied, the row stays at 30 and 160 is merely noted as expected. The result
  // and the object speak of 160 all the same, as VERIFIED.
  rules_.can_override = false;
  rules_.expected = 160;
  object = MakeFreshObject(4, "READ");
  EXPECT_EQ(Import(*object).new_status, 160);
  EXPECT_EQ(Status(), "30 160");
  EXPECT_EQ(object->StudyAttribute.StudyStatusID(), "VERIFIED");

  // From 200 on, Rules throws for an object that has a status, as READ does.
  DbStatement(connection_, "UPDATE PATIENTSTUDY SET STATUSORDER = 200").Execute();
  EXPECT_THROW(Import(*MakeFreshObject(5, "READ")), std::runtime_error);
  // Objects 1 to 4 were stored. A count of 5 would mean that the refused one had left its row
  // behind.
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM SERIESOBJECTS"), "4");
}

TEST_F(ImportStudyRowsTest, AStatusCountsInWhateverLettersItIsListed) {
  // This changes nothing but the letters of the listed name. The object still says COMPLETED, and
  // the lookup has to find 120 for it.
  DbStatement(connection_,
              "UPDATE STUDYSTATUSVALUES SET STATUS = 'Completed' WHERE STATUS = 'COMPLETED'")
      .Execute();
  Import(*MakeFreshObject(1, "COMPLETED"));
  EXPECT_EQ(Status(), "120 -");
}

TEST_F(ImportStudyRowsTest, OldStudyIsAPriorOneUnlessItsStationDecides) {
  // A station that overwrites the status keeps this old study from becoming a prior one.
  rules_.station = {.AETitle = "CT1", .OverwriteStudyStatus = true, .StatusOrder = 120};
  Import(*MakeObject(1));
  EXPECT_EQ(Status(), "30 -");
  EXPECT_EQ(Rows("SELECT ORIGINALRECEIVEDAETITLE FROM PATIENTSTUDY"), "CT1");
  // Without a station to decide, the next image of the same old study moves it to 210, the status
  // of prior studies.
  rules_.station = {};
  Import(*MakeNewerObject(2));
  EXPECT_EQ(Status(), "210 -");
}

TEST_F(ImportStudyRowsTest, EachSeriesAndItsFilesTellTheDeviceThatHasMadeIt) {
  std::vector<std::shared_ptr<TZRDicomObject>> files;
  for (const char* const device : {"CT1", "MR1"}) {
    auto& file = files.emplace_back(MakeObject(static_cast<int>(files.size()) + 1));
    file->SeriesAttribute.SeriesInstanceUID = "1.2.3." + std::to_string(files.size());
    rules_.station.AETitle = device;
    // The first file is saved by the import and the second is not. The device has to reach the
    // object in both cases, or whoever writes the second file would write it without the device.
    Import(*file, {.save_file = files.size() == 1});  // or its sender writes it
    EXPECT_EQ(file->StudyAttribute.SourceAETitle(), device);
  }
  // The inner query sorts the series before LIST joins them, so that the devices come out in a
  // known order.
  constexpr const char* kDevices =
      "SELECT LIST(RECEIVEDAETITLE, ' ')"
      " FROM (SELECT RECEIVEDAETITLE FROM GENERALSERIES ORDER BY SERIESINSTANCEUID)";
  EXPECT_EQ(Rows(kDevices), "CT1 MR1");
  // The rows go and the station is blank from here on, so the objects in memory are the only place
  // left from which the devices can come.
  DbStatement(connection_, "DELETE FROM GENERALSERIES").Execute();
  rules_.station = {};
  for (const auto& file : files) Import(*file, {.save_file = false});
  EXPECT_EQ(Rows(kDevices), "CT1 MR1") << "as the database is made of the files";
}

TEST_F(ImportStudyRowsTest, AnExamIsReceivedWithItsFirstImages) {
  // This counts whole days back from now: 0 means received today, and 60 means the insertion time
  // that is moved back below.
  constexpr const char* kReceived =
      "SELECT DATEDIFF(DAY FROM RECEIVEDTIME TO UTC_NOW()) FROM WORKLISTDISPLAY";
  int number = 1;
  Import(*MakeObject(number));
  // Without this shift, an exam received now and one that still shows its insertion time would
  // both give 0.
  DbStatement(connection_,
              "UPDATE PATIENTSTUDY SET INSERTIONDATETIME = DATEADD(-60 DAY TO INSERTIONDATETIME)")
      .Execute();
  // At 20 and at 120 the first images set the time anew. At 180 they don't, and the 60 days of the
  // insertion remain. The first element is a spelled-out pair because the type of the list is
  // deduced from it.
  for (const auto& [status, days] : {std::pair("20", "0"), {"120", "0"}, {"180", "60"}}) {
    // Each round takes the series away and clears IMAGESSINCE, so that the next image counts as
    // the first one again.
    for (const std::string sql : {"DELETE FROM GENERALSERIES",
                                  "UPDATE PATIENTSTUDY SET IMAGESSINCE = NULL, STATUSORDER = "}) {
      // Only the UPDATE ends with a space, so the status is appended to that one and the DELETE
      // runs as it stands.
      DbStatement(connection_, sql.ends_with(' ') ? sql + status : sql).Execute();
    }
    // Before the import there are no images, so the view has to fall back to the insertion time.
    // Otherwise the 0 below would prove nothing.
    EXPECT_EQ(Rows(kReceived), "60");
    Import(*MakeObject(++number));
    EXPECT_EQ(Rows(kReceived), days) << status;
  }
  // Now there are images, and they came five days ago. A further image has to leave that time
  // alone, so neither 0 nor 60 is right here.
  DbStatement(connection_,
              "UPDATE PATIENTSTUDY SET STATUSORDER = 20,"
              " IMAGESSINCE = DATEADD(-5 DAY TO UTC_NOW())")
      .Execute();
  Import(*MakeObject(++number));
  EXPECT_EQ(Rows(kReceived), "5");

  // A PDF from no known station is no sign that the exam was received, and the 60 days remain.
  // From ECG1 it is one, and the time becomes today's.
  for (const auto& [sender, days] : {std::pair("", "60"), {"ECG1", "0"}}) {
    // The order's station is set back to CLINIC in each round, so that the last check can show
    // ECG1 taking its place.
    for (const char* sql : {"DELETE FROM GENERALSERIES",
                            "UPDATE PATIENTSTUDY SET IMAGESSINCE = NULL, STATUSORDER = 20,"
                            " ORIGINALRECEIVEDAETITLE = 'CLINIC'"}) {
      DbStatement(connection_, sql).Execute();
    }
    rules_.station.AETitle = sender;
    Import(*MakeObject(++number, "1.2.840.10008.5.1.4.1.1.104.1"));
    EXPECT_EQ(Rows(kReceived), days) << "as a PDF file from " << sender;
  }
  EXPECT_EQ(Rows("SELECT ORIGINALRECEIVEDAETITLE FROM PATIENTSTUDY"), "ECG1")
      << "another station has sent the order";
}

// Whatever it is at the station that sends a correction.
TEST_F(ImportStudyRowsTest, OldStudyThatSomebodyWaitsForIsNoPriorOne) {
  // The status 95 has to exist in the table before a study can be tried with it as one of the
  // practice's own.
  DbStatement(connection_,
              "INSERT INTO STUDYSTATUSVALUES (STATUSORDER, STATUS) VALUES (95, 'IN ROOM')")
      .Execute();
  Import(*MakeObject(1));
  // Each case gives the status and the expected one before the import, then both after it in the
  // form that Status() returns. An object that says PRIOR would move the study to 210, but this
  // happens at 70 and where 210 was expected already. A study at 20 goes on to 120, and the others
  // stay where they are.
  const struct {
    const char *status, *expected, *after;
  } cases[] = {{"20", "NULL", "120 -"},    // ordered
               {"80", "NULL", "80 -"},     // the patient is here
               {"90", "NULL", "90 -"},     // and waits for a device whose clock is wrong
               {"95", "NULL", "95 -"},     // in a status of the practice's own
               {"100", "NULL", "100 -"},   // being made
               {"105", "NULL", "105 -"},   // made, and on its way
               {"120", "NULL", "120 -"},   // to be read
               {"170", "NULL", "170 -"},   // to be amended
               {"180", "NULL", "180 -"},   // to be signed
               {"115", "120", "115 120"},  // to be read once it is all here
               {"115", "210", "210 210"},  // an old one that arrives
               {"70", "NULL", "210 -"}};   // cancelled
  // Object 1 is stored already, so the cases go on from 2 with a new object each.
  int number = 1;
  for (const auto& [status, expected, after] : cases) {
    // All values are pasted in as text, which lets the same column of the table hold NULL or a
    // number.
    DbStatement(connection_, std::string("UPDATE PATIENTSTUDY SET STATUSORDER = ") + status +
                                 ", EXPECTEDSTATUSORDER = " + expected)
        .Execute();
    const auto object = MakeNewerObject(++number);
    object->StudyAttribute.StudyStatusID = "PRIOR";
    Import(*object);
    EXPECT_EQ(Status(), after) << status;
  }
}

TEST_F(ImportStudyRowsTest, AnOldStudyStaysSignedWhenUsersDrawOnItOrCorrectIt) {
  Import(*MakeObject(1));
  DbStatement(connection_, "UPDATE PATIENTSTUDY SET STATUSORDER = 200").Execute();
  // The drawing is a series of its own with modality PR, in a study whose old date would otherwise
  // make it a prior one at 210.
  const auto drawing = MakeNewerObject(2);
  drawing->SeriesAttribute.SeriesInstanceUID = "1.2.3.9";
  drawing->SeriesAttribute.Modality = "PR";
  Import(*drawing);
  EXPECT_EQ(Status(), "200 -");
  for (const char* const status : {"", "PRIOR"}) {  // at the station that tells of it
    const auto correction = MakeNewerObject(3);
    correction->StudyAttribute.StudyStatusID = status;
    // This is a plain ImportRules and not rules_, because Rules throws at 200 as soon as an object
    // brings a status, as PRIOR does in the second round.
    ImportRules rules;
    module_.ProcessObject(connection_, *correction, {.process_all = true}, rules);
    EXPECT_EQ(Status(), "200 -") << status;
  }
}

TEST_F(ImportStudyRowsTest, UsersOfOtherStationsCorrectTheNumberOfAnOrderButDevicesDoNot) {
  Import(*MakeObject(1));
  // HL7UPDATED turns the imported study into an ordered one, whose number is the desk's.
  DbStatement(connection_, "UPDATE PATIENTSTUDY SET HL7UPDATED = 'Y'").Execute();
  const char* const number = "SELECT ACCESSIONNUMBER FROM PATIENTSTUDY";
  const std::string ordered = Rows(number);
  // The device goes first and must change nothing. The correction then brings the same B13 with
  // process_all set, so that this option is what makes the difference.
  for (const bool is_correction : {false, true}) {
    const auto newer = MakeNewerObject(is_correction ? 3 : 2);
    newer->StudyAttribute.AccessionNumber = "B13";
    Import(*newer, {.process_all = is_correction});
    EXPECT_EQ(Rows(number), is_correction ? "B13" : ordered);
  }
}

// It comes after the device's images when the database is rebuilt.
TEST_F(ImportStudyRowsTest, AnExamKeepsItsDateBesideAPhotographThatWasImportedFirst) {
  // The image of the device sets the date first, so that there is something for the photograph to
  // replace.
  Import(*MakeObject(1));
  const std::string date = Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY");
  const auto photograph = MakeNewerObject(2);
  // The photograph gives the time of its own creation as the time of the study. It is also the
  // newer object, so by age alone it would win and move the exam.
  auto& instance = photograph->SeriesObjectAttribute;
  instance.InstanceCreatorUID = "1.2.999.424242.1.6.4";
  photograph->StudyAttribute.StudyDate = instance.InstanceCreationDate();
  photograph->StudyAttribute.StudyTime = instance.InstanceCreationTime();
  Import(*photograph);
  EXPECT_EQ(Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY"), date);
}

TEST_F(ImportStudyRowsTest, ACancelledExamThatWasMadeAllTheSameIsToBeRead) {
  // The date has to be a fresh one: with an old date, a cancelled study at 70 becomes a prior one
  // at 210, as the table of cases above shows.
  Import(*MakeFreshObject(1, ""));
  DbStatement(connection_, "UPDATE PATIENTSTUDY SET STATUSORDER = 70").Execute();
  Import(*MakeFreshObject(2, ""));
  EXPECT_EQ(Status(), "120 -");
}

TEST_F(ImportStudyRowsTest, AnExamWaitsForItsOwnImagesOnceWrongOnesAreDeletedOneByOne) {
  // The order has no time of its own, so the planned day is known from the appointment and the
  // visit alone.
  Order("NULL", "0");
  DbStatement(connection_,
              "INSERT INTO APPOINTMENTS (INTERNALSTUDYID, STARTTIME)"
              " SELECT INTERNALSTUDYID, '2020-02-05 07:00' FROM PATIENTSTUDY")
      .Execute();
  PlanVisit();
  // "1" means that the visit is on its planned day, and "0" that it has moved to the day of the
  // images.
  const auto is_visit_planned = [&] {
    return Rows(
        "SELECT COUNT(*) FROM PATIENTVISIT WHERE CAST(VISITDATETIME AS DATE) = '2020-02-05'");
  };
  // The drawing is a presentation state in a series of its own, and nothing deletes it. It shows
  // that the exam goes back to waiting once its images are gone, even if a drawing is left over.
  const auto drawing = MakeObject(9, "1.2.840.10008.5.1.4.1.1.11.1");
  drawing->SeriesAttribute.SeriesInstanceUID = "1.2.3.9";
  drawing->SeriesAttribute.Modality = "PR";
  // The whole course runs twice, because an exam that has gone back once must be able to take
  // images and go back again.
  for (const bool again : {false, true}) {
    SCOPED_TRACE(again);
    for (const int image : {1, 2}) Import(*MakeFreshObject(image, ""));
    Import(*drawing);
    // These are the UIDs of images 1 and 2. The checks stand before each deletion, so the second
    // pass through the loop shows that one remaining image is enough to keep 120 and the day.
    for (const char* const uid : {"1.2.3.1.1", "1.2.3.1.2"}) {
      EXPECT_EQ(Status(), "120 -");
      EXPECT_EQ(is_visit_planned(), "0");
      // The procedure is run by selecting from it, and its result isn't looked at. What counts is
      // the state of the study afterwards.
      Rows("SELECT RESULT FROM DELETESERIESOBJECT('" + std::string(uid) + "', 'admin')");
    }
    EXPECT_EQ(Status(), "30 -");
    EXPECT_EQ(is_visit_planned(), "1");
  }
  Import(*MakeFreshObject(1, ""));
  // The status is back at 30 by hand before the last image goes. The visit has to return to its
  // planned day all the same, so this can't hang on the status changing.
  DbStatement(connection_, "UPDATE PATIENTSTUDY SET STATUSORDER = 30").Execute();
  Rows("SELECT RESULT FROM DELETESERIESOBJECT('1.2.3.1.1', 'admin')");
  EXPECT_EQ(is_visit_planned(), "1") << "somebody had set it back before";
  DbStatement(connection_, "UPDATE APPOINTMENTS SET STARTTIME = '2020-02-09 07:00'").Execute();
  Import(*MakeFreshObject(3, ""));
  EXPECT_EQ(is_visit_planned(), "0") << "it was booked anew";
}

TEST_F(ImportStudyRowsTest, AScannedPaperIsKeptWithAnExamThatIsStillToBeMade) {
  Order("NULL", "0");
  // With 20 as the start, a paper that counted as an image would show, since old studies at 20 go
  // on to 120.
  DbStatement(connection_, "UPDATE PATIENTSTUDY SET STATUSORDER = 20").Execute();
  // It files two papers, checks after each that the exam still waits, and returns how many days
  // from today the exam is planned, or "-" if it has no date.
  const auto add_papers = [&] {
    for (const auto& [number, modality] : {std::pair{8, "HC"}, std::pair{9, "DOC"}}) {
      const auto paper = MakeObject(number, "1.2.840.10008.5.1.4.1.1.7");
      // A date ahead of now makes the paper newer than the rows, so it is not for its age that it
      // changes nothing.
      paper->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
      paper->SeriesAttribute.SeriesInstanceUID = "1.2.3." + std::to_string(number);
      paper->SeriesAttribute.Modality = modality;
      Import(*paper);
      EXPECT_EQ(Status(), "20 -") << modality;
    }
    return Rows("SELECT CAST(STUDYDATETIME AS DATE) - CURRENT_DATE FROM PATIENTSTUDY");
  };
  EXPECT_EQ(add_papers(), "-");
  // The series go so that the same two papers can be imported once more, this time into an exam
  // with a planned day.
  DbStatement(connection_, "DELETE FROM GENERALSERIES").Execute();
  DbStatement(connection_, "UPDATE PATIENTSTUDY SET STUDYDATETIME = CURRENT_DATE + 1").Execute();
  EXPECT_EQ(add_papers(), "1") << "planned without an appointment";
  // A real image ends the waiting, which shows that the papers had not blocked the exam.
  Import(*MakeFreshObject(1, ""));
  EXPECT_EQ(Status(), "120 -");
}

// Somebody is scanned with an entry of last week.
TEST_F(ImportStudyRowsTest, AnExamReturnsToItsDayWithoutTheImagesOfALaterOne) {
  // The exam's own image gives its series the time 2020-01-31 10:15. That is the time to which the
  // exam can return later.
  const auto own = MakeObject(1);
  own->SeriesAttribute.SeriesDate = "20200131";
  own->SeriesAttribute.SeriesTime = "101500";
  Import(*own);
  for (const bool is_corrected : {false, true}) {
    // The wrong image names 7 February for the study and for its own series 1.2.3.8. Being newer,
    // it takes the exam along to that day.
    const auto wrong = MakeNewerObject(2);
    wrong->StudyAttribute.StudyDate = "20200207";
    wrong->SeriesAttribute.SeriesInstanceUID = "1.2.3.8";
    wrong->SeriesAttribute.SeriesDate = "20200207";
    Import(*wrong);
    EXPECT_EQ(Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY"), "2020-02-07 10:15");
    // In the second round a user has confirmed the wrong day, so the deletion below has to leave
    // it alone.
    if (is_corrected)
      DbStatement(connection_, "UPDATE PATIENTSTUDY SET ISCORRECTED = 'Y'").Execute();
    // The visit is made at the time that the study has by now. In the second round there are two
    // visits, and MAX picks the one just inserted.
    for (const char* const sql : {"INSERT INTO PATIENTVISIT (INTERNALPATIENTID, VISITDATETIME)"
                                  " SELECT INTERNALPATIENTID, STUDYDATETIME FROM PATIENTSTUDY",
                                  "UPDATE PATIENTSTUDY SET INTERNALVISITID ="
                                  " (SELECT MAX(INTERNALVISITID) FROM PATIENTVISIT)"}) {
      DbStatement(connection_, sql).Execute();
    }
    DbStatement(connection_, "EXECUTE PROCEDURE DELETESERIES('1.2.3.8', 'admin')").Execute();
    EXPECT_EQ(Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY"),
              is_corrected ? "2020-02-07 10:15" : "2020-01-31 10:15");
    // The count is 1 only if study and visit have the same time, so the visit must have gone back
    // with the study in the first round and stayed with it in the second.
    EXPECT_EQ(Rows("SELECT COUNT(*) FROM PATIENTSTUDY S JOIN PATIENTVISIT V"
                   " ON V.INTERNALVISITID = S.INTERNALVISITID"
                   " AND V.VISITDATETIME = S.STUDYDATETIME"),
              "1");
  }
}

TEST_F(ImportStudyRowsTest, PeopleCodesAndAllergiesGoBothWays) {
  auto object = MakeObject(1);
  auto& study = object->StudyAttribute;
  // SYSTEM is no person: the list of people below has no entry of type 0.
  study.ReadingPhysicianName = "SYSTEM";
  // The backslash parts two operators. The study keeps the first of them, Hadley, as type 3.
  study.OperatorName = "Hadley^Remy\\Taub^Chris";
  // House is the referring physician already, so he is left out here, and the other two become
  // types 5 and 6.
  study.ConsultingPhysicianNameList = {"House^Gregory", "Cuddy^Lisa", "Chase^Robert"};
  // These two codes differ in case and meaning only. They end as a single CT01 with quantity 1,
  // not as two rows or a quantity of 2.
  study.ProcedureCodeSeq.Add({"ct01", "Thorax", "99LOCAL"});
  study.ProcedureCodeSeq.Add({"CT01", "Again", "99LOCAL"});
  study.DiagnosisCodeSeq.Add({"J18", "Pneumonia", "ICD10"});
  // The values come in threes: name, notes, severity. "Iodine, rash, mild" is stored in full, and
  // the group that has notes but no name is dropped. So are those that merely say that nothing is
  // known, but NKDA with the note "Nuts" stays, and so does the sentence that goes on with eggs.
  // Names are stored in capitals, notes as they came.
  object->PatientAttribute.ContrastAllergies =
      "Iodine\\rash\\mild\\\\nameless\\\\Latex\\\\\\None known\\\\\\NKDA"
      "\\\\\\NKDA\\Nuts\\\\No known drug allergies, but eggs\\\\\\No known contrast allergy";
  Import(*object);
  EXPECT_EQ(Rows("SELECT PLAYERTYPE, LASTNAME, FIRSTNAME FROM STUDYPLAYERLIST"),
            "1 House Gregory; 3 Hadley Remy; 5 Cuddy Lisa; 6 Chase Robert");
  EXPECT_EQ(Rows("SELECT PROCCODENAME, QUANTITY FROM STUDYTOPROCEDURECODEMAP M"
                 " JOIN PROCCODES C ON C.PROCCODEID = M.PROCCODEID"),
            "CT01 1");
  EXPECT_EQ(Rows("SELECT ALLERGYNAME, ALLERGYNOTES, SEVERITY FROM PATIENTALLERGIES"),
            "IODINE rash mild; LATEX - -; NKDA Nuts -; NO KNOWN DRUG ALLERGIES, BUT EGGS - -");

  // From here on the same data go the other way. An object that lacks them is imported, and the
  // study fills it in.
  auto bare = MakeObject(2);
  bare->StudyAttribute.ReferringPhysicianName = "";
  // The operators are named in the other order. The object keeps its own list, and the study keeps
  // Hadley rather than taking the new first one.
  bare->StudyAttribute.OperatorName = "Taub^Chris\\Hadley^Remy";
  Import(*bare);
  EXPECT_EQ(bare->StudyAttribute.ReferringPhysicianName(), "House^Gregory");
  EXPECT_EQ(bare->StudyAttribute.OperatorName(), "Taub^Chris\\Hadley^Remy");
  EXPECT_EQ(Rows("SELECT LASTNAME FROM STUDYPLAYERLIST WHERE PLAYERTYPE = 3"), "Hadley");
  EXPECT_EQ(bare->StudyAttribute.ConsultingPhysicianNameList(),
            (std::vector<std::string>{"Cuddy^Lisa", "Chase^Robert"}));
  // The assertion ends the test if the list doesn't have one entry, because the next line reads
  // the first one.
  ASSERT_EQ(bare->StudyAttribute.DiagnosisCodeSeq.Items().size(), 1u);
  EXPECT_EQ(bare->StudyAttribute.DiagnosisCodeSeq.Items()[0].Code, "J18");
  // The rows are written back in threes again, with empty values for missing notes and severities,
  // so that a later import can read them by the same rule.
  EXPECT_EQ(bare->PatientAttribute.ContrastAllergies(),
            "IODINE\\rash\\mild\\LATEX\\\\\\NKDA\\Nuts\\\\"
            "NO KNOWN DRUG ALLERGIES, BUT EGGS\\\\");
}

TEST_F(ImportStudyRowsTest, ADeviceListsAllergiesByTheirNamesAlone) {
  auto object = MakeObject(1);
  // Read in threes, these four values would be Penicillin with the note "Latex" and the severity
  // "Iodine", followed by Nuts. They have to be taken as four names.
  object->PatientAttribute.ContrastAllergies = "Penicillin\\Latex\\Iodine\\Nuts";
  Import(*object);
  EXPECT_EQ(Rows("SELECT ALLERGYNAME, ALLERGYNOTES, SEVERITY FROM PATIENTALLERGIES"),
            "PENICILLIN - -; LATEX - -; IODINE - -; NUTS - -");
}

TEST_F(ImportStudyRowsTest, APhysicianReplacesAllOfAnotherAndIsNoConsultantBeside) {
  constexpr const char* kPeople = "SELECT PLAYERTYPE, LASTNAME, FIRSTNAME FROM STUDYPLAYERLIST";
  // Cuddy is the reader before the second object comes and names two readers.
  auto object = MakeObject(1);
  object->StudyAttribute.ReadingPhysicianName = "Cuddy^Lisa";
  Import(*object);
  object = MakeNewerObject(2);
  // The first name differs from the stored Gregory in case only, but it belongs to another person.
  // The row has to take both parts from the new name and keep nothing of House.
  object->StudyAttribute.ReferringPhysicianName = "WILSON^GREGORY";
  // Cuddy stays the reader because she is among those named here, although Foreman comes first.
  object->StudyAttribute.ReadingPhysicianName = "Foreman^Eric\\Cuddy^Lisa";
  // Cuddy is left out as the reader that she is already. The other two entries are one person in
  // two spellings and make one row, with the spelling that came first.
  object->StudyAttribute.ConsultingPhysicianNameList = {"Cuddy^Lisa", "Fore-Mån^Eric",
                                                        "FOREMAN^ERIC"};
  Import(*object);
  EXPECT_EQ(Rows(kPeople), "0 Cuddy Lisa; 1 WILSON GREGORY; 5 Fore-Mån Eric");
}

TEST_F(ImportStudyRowsTest, AnExamBelongsToThePracticeThatItsDeviceNames) {
  // The name of the practice contains commas and a title, and it has to be matched as a whole with
  // the last name of user 1.
  DbStatement(connection_, "UPDATE USERLIST SET LASTNAME = 'Drs. House, Wilson' WHERE USERID = 1")
      .Execute();
  auto object = MakeObject(1);
  object->StudyAttribute.ReferringPhysicianName = "Drs. House, Wilson";
  Import(*object);
  EXPECT_EQ(Rows("SELECT USERID FROM STUDYPLAYERLIST WHERE PLAYERTYPE = 1"), "1");
  EXPECT_EQ(object->StudyAttribute.ReferringPhysicianName(), "Drs. House, Wilson");

  // The user gets another name, while the device below still sends the former one.
  DbStatement(connection_, "UPDATE USERLIST SET LASTNAME = 'House Group' WHERE USERID = 1")
      .Execute();
  auto next = MakeObject(2);
  // New UIDs and a new accession number make this a second study. The two rows expected below are
  // one for each study, both with user 1.
  next->StudyAttribute.StudyInstanceUID = "1.2.3.99";
  next->SeriesAttribute.SeriesInstanceUID = "1.2.3.99.1";
  next->StudyAttribute.AccessionNumber = "A99";
  next->StudyAttribute.ReferringPhysicianName = "Drs. House, Wilson";
  Import(*next);
  EXPECT_EQ(Rows("SELECT USERID FROM STUDYPLAYERLIST WHERE PLAYERTYPE = 1"), "1; 1")
      << "devices go on with the former name";
}

// A name is compared without regard to case, accents, apostrophes, hyphens, dots, special spaces
// or titles. An umlaut may be written both ways, so Müller-Lang is found as MUELLER LANG and as
// MULLER LANG. Given names may be shortened where the user has an initial: John A. is found as
// JOHN and as JOHN ALBERT.
TEST_F(ImportStudyRowsTest, AnExamBelongsToThePhysicianWhoseNameItsDeviceWritesOtherwise) {
  // The first two fields are the name of user 1, the third is what the device writes with "^"
  // between the parts, and the last is the user found, or "-" for nobody. The refusals set the
  // limits: BERT doesn't fit the initial A, ROBERTA isn't split into Robert A., a JR that the user
  // doesn't have makes another person, Ann alone isn't Ann Marie, and a bare SMITH says too
  // little.
  const struct {
    const char *last, *first, *written, *user;
  } cases[] = {{"O’Brien", "Jörg", "OBRIEN^JOERG", "1"},
               {"O'Brien", "Jörg", "O´BRIEN^JÖRG", "1"},
               {"Müller-Lang", "Jörg", "MUELLER LANG^JOERG", "1"},
               {"Müller-Lang", "Jörg", "MULLER LANG^JOERG", "1"},
               {"Müller\u2011Lang", "Jörg", "MUELLER-LANG^JOERG", "1"},  // copied from a letter
               {"St.\u00A0Clair", "Jörg", "ST CLAIR^JOERG", "1"},
               {"St. Clair", "Jörg", "ST CLAIR^JOERG", "1"},
               {"Łoś", "Jörg", "LOS^JOERG", "1"},
               {"Þórsson", "Jörg", "THORSSON^JOERG", "1"},
               {"Thorsson", "Jörg", "ÞÓRSSON^JÖRG", "1"},
               {"O'Brien", "Jörg", "OBRIEN^JAN", "-"},
               {"O'Brien", "Jörg", "BRIEN^JOERG", "-"},
               {"Smith", "John A.", "SMITH^JOHN", "1"},
               {"Smith", "John A.", "SMITH^JOHN^ALBERT", "1"},
               {"Smith", "John A.", "SMITH^JOHN^BERT", "-"},
               {"Smith", "Robert A.", "SMITH^ROBERTA", "-"},
               {"Smith Jr.", "John", "SMITH^JOHN^^^JR", "1"},
               {"Smith", "John", "SMITH JR^JOHN", "-"},
               {"Smith", "John", "DR. SMITH^JOHN", "1"},
               {"Smith", "John", "SMITH^PROF. DR. JOHN", "1"},
               {"Smith", "John", "SMITH M.D.^JOHN", "1"},
               {"Van Dyke", "John", "DR. VAN DYKE, MD^JOHN", "1"},
               {"Dr. Smith", "John", "DR SMITH^JOHN", "1"},
               {"Smith", "John", "SMITH^JOHN A, M.D.", "1"},
               {"Smith", "J.R.", "SMITH^J^R", "1"},
               {"Smith", "J.R.", "SMITH", "-"},
               {"Smith", "Ann Marie", "SMITH^ANN^MARIE", "1"},
               {"Smith", "Ann Marie", "SMITH^ANN", "-"},
               {"Smith", "John A.", "DR. JOHN SMITH", "1"},  // as typed at a console
               {"Smith", "John A.", "SMITH JOHN MD", "1"},
               {"Smith", "John A.", "JOHN SMITH LEE", "-"},
               {"Müller", "Jörg", "DR. MED. MUELLER^JOERG", "1"}};
  int number = 0;
  for (const auto& c : cases) {
    DbStatement(connection_,
                "UPDATE USERLIST SET LASTNAME = :LAST, FIRSTNAME = :FIRST WHERE USERID = 1")
        .Execute({{"LAST", c.last}, {"FIRST", c.first}});
    // A former name still leads to its user, so one from an earlier case could produce a match
    // where "-" is expected. This has to follow the UPDATE, since the renaming itself may leave
    // such a name.
    DbStatement(connection_, "DELETE FROM FORMERPERSONNAMES").Execute();
    auto object = MakeObject(++number);
    const std::string study = "1.2.3.9" + std::to_string(number);
    object->StudyAttribute.StudyInstanceUID = study;
    object->SeriesAttribute.SeriesInstanceUID = study + ".1";
    object->StudyAttribute.AccessionNumber = "A9" + std::to_string(number);
    object->StudyAttribute.ReferringPhysicianName = c.written;
    Import(*object);
    // The row is picked by the study's UID because the studies of the earlier cases are still
    // there.
    EXPECT_EQ(Rows("SELECT P.USERID FROM STUDYPLAYERLIST P JOIN PATIENTSTUDY S"
                   " ON S.INTERNALSTUDYID = P.INTERNALSTUDYID"
                   " WHERE P.PLAYERTYPE = 1 AND S.STUDYINSTANCEUID = '" +
                   study + "'"),
              c.user)
        << c.written;
  }
}

TEST_F(ImportStudyRowsTest, ImagesMeanThePracticesOwnProcedureInAnyCase) {
  // The code has no coding system, as the practice's own codes do. Yet the object below, which
  // names the system 99LOCAL, has to find it.
  DbStatement(connection_,
              "INSERT INTO PROCCODES (PROCCODENAME, ISCRITICAL) VALUES ('Ct-Head', 'Y')")
      .Execute();
  // Unless it tells two apart.
  DbStatement(connection_,
              "INSERT INTO CODINGSYSTEM (INTERNALCODINGSYSTEMID, CODINGSYSTEMNAME)"
              " VALUES (77, '99LOCAL')")
      .Execute();
  // These two belong to the same system and differ in case alone, so here the case has to decide.
  for (const char* name : {"mr-a", "MR-A"}) {
    DbStatement(connection_,
                "INSERT INTO PROCCODES (PROCCODENAME, INTERNALCODINGSYSTEMID) VALUES (:NAME, 77)")
        .Execute({{"NAME", name}});
  }
  auto object = MakeObject(1);
  // This brings a meaning for a code that has none yet, and it is stored in capitals as HEAD. MR-A
  // has no meaning to offer and stays without one.
  object->StudyAttribute.ProcedureCodeSeq.Add({"Ct-Head", "Head", "99LOCAL"});
  object->StudyAttribute.ProcedureCodeSeq.Add({"MR-A", "", "99LOCAL"});
  Import(*object);
  EXPECT_EQ(Rows("SELECT PROCCODENAME, DESCRIPTION FROM STUDYTOPROCEDURECODEMAP M"
                 " JOIN PROCCODES C ON C.PROCCODEID = M.PROCCODEID ORDER BY M.ENTRYID"),
            "Ct-Head HEAD; MR-A -")
      << "nobody had said what the first one means";
  // ISCRITICAL on the first code is what lowers the number, and a lower number is more urgent.
  EXPECT_LT(std::stoi(Rows("SELECT PRIORITY FROM PATIENTSTUDY")), 20) << "critical";
}

TEST_F(ImportStudyRowsTest, ImagesMeanThePrioritiesOfTheList) {
  const auto run = [&](const char* sql) { DbStatement(connection_, sql).Execute(); };
  // The values are changed first, so that the numbers expected below can come from the table
  // alone.
  run("UPDATE PRIORITY SET PRIORITYVALUE = 60 WHERE PRIORITYNAME = 'ROUTINE'");
  run("UPDATE PRIORITY SET PRIORITYVALUE = 20 WHERE PRIORITYNAME = 'HIGH'");
  auto object = MakeObject(1);
  // LOW gets 60, the value that the list has for ROUTINE.
  object->StudyAttribute.StudyPriorityID = "LOW";
  Import(*object);
  EXPECT_EQ(Rows("SELECT PRIORITY FROM PATIENTSTUDY"), "60");
  object = MakeObject(2);
  object->StudyAttribute.StudyPriorityID = "HIGH";
  Import(*object);
  EXPECT_EQ(Rows("SELECT PRIORITY FROM PATIENTSTUDY"), "20");
  // This object names no priority, so it is filled in from the study, which has HIGH by now.
  object = MakeObject(3);
  Import(*object);
  EXPECT_EQ(object->StudyAttribute.StudyPriorityID(), "HIGH");

  // The list no longer has the names STAT and HIGH, but an urgent entry with a name of its own and
  // the value 0.
  run("DELETE FROM PRIORITY WHERE PRIORITYNAME IN ('STAT', 'HIGH')");
  run("INSERT INTO PRIORITY (PRIORITYID, PRIORITYNAME, PRIORITYVALUE) VALUES (9, 'Notfall', 0)");
  object = MakeNewerObject(5);
  // STAT isn't in the list by that name. It has to lead to the most urgent entry, Notfall, and so
  // to 0.
  object->StudyAttribute.RPPriority = "STAT";
  Import(*object);
  EXPECT_EQ(Rows("SELECT PRIORITY FROM PATIENTSTUDY"), "0") << "as the device's worklist told";

  // The study has to be made anew, since the configured values below are for new studies.
  run("DELETE FROM PATIENTSTUDY");
  run("INSERT INTO PROCCODES (PROCCODENAME, ISCRITICAL) VALUES ('CT01', 'Y')");
  // With 40 for critical exams and 60 for the others, the result tells which of the two settings
  // was used: the critical code CT01 has to give 40.
  Configuration().System().CriticalTestStudyPriorityValue.SetValue(40);
  Configuration().System().DefaultNewStudyPriorityValue.SetValue(60);
  object = MakeObject(4);
  object->StudyAttribute.ProcedureCodeSeq.Add({"CT01", "Thorax", "99LOCAL"});
  Import(*object);
  EXPECT_EQ(Rows("SELECT PRIORITY FROM PATIENTSTUDY"), "40") << "more urgent than the others";
}

TEST_F(ImportStudyRowsTest, AStudyIsChangedByItsPeopleAndCodesAlone) {
  Import(*MakeObject(1));
  // The value is read anew with each call, and "before" keeps the one to compare with.
  const auto version = [this] { return std::stoi(Rows("SELECT STUDYVERSION FROM PATIENTSTUDY")); };
  int before = version();
  // Another image with the same people and codes adds a row, but leaves the version as it is.
  // Whoever watches the version isn't told of a change for every image.
  Import(*MakeObject(2));
  EXPECT_EQ(version(), before);

  auto newer = MakeNewerObject(3);
  newer->StudyAttribute.ReferringPhysicianName = "Wilson^James";
  Import(*newer);
  EXPECT_GT(version(), before);

  before = version();
  // This object is not a newer one, but the study has no codes yet, so its code is taken and
  // counts as a change.
  auto coded = MakeObject(4);
  coded->StudyAttribute.ProcedureCodeSeq.Add({"71250", "CT chest", "CPT"});
  Import(*coded);
  EXPECT_GT(version(), before);
}

TEST_F(ImportStudyRowsTest, ExamsStayWithAFacilityThatHasAnotherNameByNow) {
  const auto run = [&](const char* sql) { DbStatement(connection_, sql).Execute(); };
  // The device sends EAST every time, and the returned name is the one that the import has written
  // back into the object. The number has to be new in each call.
  const auto import = [&](int number) {
    const auto object = MakeNewerObject(number);
    object->StudyAttribute.InstitutionName = "EAST";
    Import(*object);
    return object->StudyAttribute.InstitutionName();
  };
  run("INSERT INTO FACILITIES (FACILITYNAME) VALUES ('East')");
  EXPECT_EQ(import(1), "East");
  // After this, East is a former name of the facility North, and the device's EAST follows it
  // there.
  run("UPDATE FACILITIES SET FACILITYNAME = 'North'");
  EXPECT_EQ(import(2), "North") << "nobody has told the device";
  // This writes straight to the study without an import, so it is the database itself that turns
  // the former name into the present one.
  run("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'East'");
  EXPECT_EQ(Rows("SELECT INSTITUTIONNAME FROM PATIENTSTUDY"), "North") << "from a form before that";
  // Now EAST is the name of one facility and the former name of another. The present name wins.
  run("INSERT INTO FACILITIES (FACILITYNAME) VALUES ('EAST')");
  EXPECT_EQ(import(3), "EAST") << "another one by now";
  // At this moment no facility is called so, and the name stays as it was typed until the next
  // statement brings a facility that fits.
  run("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'west'");
  run("UPDATE FACILITIES SET FACILITYNAME = 'West' WHERE FACILITYNAME = 'North'");
  EXPECT_EQ(Rows("SELECT INSTITUTIONNAME FROM PATIENTSTUDY"), "West") << "its name was mistyped";
  // With EAST gone, the device's name could lead only to the facility that was once called East.
  // The import keeps the plain name instead of following it.
  run("DELETE FROM FACILITIES WHERE FACILITYNAME = 'EAST'");
  run("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'North'");
  EXPECT_EQ(import(4), "EAST") << "which the former one's users don't see";
  run("INSERT INTO FACILITIES (FACILITYNAME) VALUES ('St. Mary''s')");
  // The typographic apostrophe and the capitals have to lead to the name as the facility is
  // listed.
  run("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'ST. MARY’S'");
  EXPECT_EQ(Rows("SELECT INSTITUTIONNAME FROM PATIENTSTUDY"), "St. Mary's");
  // Here the order is turned round: the study has the name first, and inserting the facility has
  // to correct it.
  run("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'ST. LUKE’S'");
  run("INSERT INTO FACILITIES (FACILITYNAME) VALUES ('St. Luke''s')");
  EXPECT_EQ(Rows("SELECT INSTITUTIONNAME FROM PATIENTSTUDY"), "St. Luke's") << "set up later";
  run("UPDATE FACILITIES SET FACILITYNAME = 'South' WHERE FACILITYNAME = 'St. Luke''s'");
  // An acute accent in place of the apostrophe has to fit as well, even for a name that the
  // facility no longer has.
  run("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'St. Luke´s'");
  EXPECT_EQ(Rows("SELECT INSTITUTIONNAME FROM PATIENTSTUDY"), "South") << "its former name";
}

TEST_F(ImportStudyRowsTest, OnlyUsersMoveAnExamToAnotherDepartmentThanTheOrdered) {
  const auto run = [&](const char* sql) { DbStatement(connection_, sql).Execute(); };
  run("INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME) VALUES (1, 'East')");
  run("INSERT INTO DEPARTMENTS (INTERNALFACILITYID, DEPTNAME) VALUES (1, 'Surgery')");
  run("INSERT INTO DEPARTMENTS (INTERNALFACILITYID, DEPTNAME) VALUES (1, 'Radiology')");
  Order("'2020-01-31'", "60");
  // The order names Surgery through the key of its department, which the scanner below must not
  // change.
  run("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'East', INTERNALDEPARTMENTID ="
      " (SELECT INTERNALDEPTID FROM DEPARTMENTS WHERE DEPTNAME = 'Surgery')");
  // It returns the name that users see: that of the linked department, or the plain text if there
  // is no link. The object has to come back with the same name, which is checked in every call.
  const auto import = [&](int number, const char* department, bool is_correction) {
    const auto object = MakeNewerObject(number);
    object->StudyAttribute.InstitutionName = "East";
    object->StudyAttribute.DepartmentName = department;
    Import(*object, {.process_all = is_correction});
    const std::string shown = Rows(
        "SELECT COALESCE(D.DEPTNAME, S.DEPARTMENTNAME) FROM PATIENTSTUDY S"
        " LEFT JOIN DEPARTMENTS D ON D.INTERNALDEPTID = S.INTERNALDEPARTMENTID");
    EXPECT_EQ(object->StudyAttribute.DepartmentName(), shown);
    return shown;
  };
  EXPECT_EQ(import(1, "Radiology", false), "Surgery") << "as a scanner names its own";
  // The same name that was refused from the scanner is accepted with process_all, which marks a
  // user's correction.
  EXPECT_EQ(import(2, "Radiology", true), "Radiology");
  // Oncology has no row in DEPARTMENTS, so the study keeps its name as text, and COALESCE falls
  // back to that.
  EXPECT_EQ(import(3, "Oncology", true), "Oncology") << "known at another station only";

  // Without an order, the device's own department counts from here on.
  run("DELETE FROM PATIENTSTUDY");  // now one that nobody has ordered
  EXPECT_EQ(import(4, "Surgery", false), "Surgery");
  run("UPDATE DEPARTMENTS SET DEPTNAME = 'Operations' WHERE DEPTNAME = 'Surgery'");
  EXPECT_EQ(import(5, "Surgery", false), "Operations") << "nobody has told the device";
  EXPECT_EQ(import(6, "Operations", false), "Operations") << "somebody has told another one";
  // After an image with the new name, one with the former name must not turn the exam back.
  EXPECT_EQ(import(7, "Surgery", false), "Operations");
  EXPECT_EQ(import(8, "Oncology", false), "Oncology") << "as its newest images say";
  // Surgery is now the present name of one department and a former name of Operations, and again
  // the present one wins.
  run("UPDATE DEPARTMENTS SET DEPTNAME = 'Surgery' WHERE DEPTNAME = 'Radiology'");
  EXPECT_EQ(import(9, "Surgery", false), "Surgery") << "another one by now";
  // After this, two departments have once been called Surgery. The one that gave up the name last
  // is meant.
  run("UPDATE DEPARTMENTS SET DEPTNAME = 'Ward' WHERE DEPTNAME = 'Surgery'");
  EXPECT_EQ(import(10, "Surgery", false), "Ward") << "the last one that was called so";
  run("UPDATE DEPARTMENTS SET DEPTNAME = 'Women''s' WHERE DEPTNAME = 'Ward'");
  EXPECT_EQ(import(11, "WOMEN’S", false), "Women's");
}

TEST_F(ImportStudyRowsTest, CodesThatAStudyGivesItsImagesKeepTheirScheme) {
  auto first = MakeObject(1);
  first->StudyAttribute.ProcedureCodeSeq.Add({"71250", "CT chest", "CPT"});
  Import(*first);
  // This object is no newer than the study, which has codes already. So it gets the study's list
  // in place of its own, and 74150 is not added.
  auto other = MakeObject(2);
  other->StudyAttribute.ProcedureCodeSeq.Add({"74150", "CT abdomen", "CPT"});
  other->StudyAttribute.ProcedureCodeSeq.Add({"71250", "CT chest", "CPT"});
  Import(*other);
  // The scheme CPT has to come back with the code. Without it, the next station could not tell to
  // which system 71250 belongs.
  EXPECT_EQ(other->StudyAttribute.ProcedureCodeSeq.Items(),
            (std::vector<CodedEntry>{{"71250", "CT CHEST", "CPT"}}));
}

TEST_F(ImportStudyRowsTest, ACodeThatTwoSystemsHaveIsThatOfTheObjects) {
  // The same name is inserted for two systems, so the name alone can't decide.
  for (const int system : {1, 2}) {
    DbStatement(connection_,
                "INSERT INTO DIAGCODES (DIAGCODENAME, INTERNALCODINGSYSTEMID) VALUES ('V10', :ID)")
        .Execute({{"ID", system}});
  }
  const auto image = MakeObject(1);
  // The object writes the system as I10, and the diagnosis has to be the row of the one that is
  // listed as ICD10.
  image->StudyAttribute.DiagnosisCodeSeq.Add({"V10", "Pedal cyclist", "I10"});
  Import(*image);
  EXPECT_EQ(Rows("SELECT S.CODINGSYSTEMNAME FROM STUDYTODIAGNOSISMAP M"
                 " JOIN DIAGCODES D ON D.DIAGCODEID = M.DIAGCODEID JOIN CODINGSYSTEM S"
                 " ON S.INTERNALCODINGSYSTEMID = D.INTERNALCODINGSYSTEMID"),
            "ICD10");
}

// Many programs keep less of a code than the database, or change its case.
TEST_F(ImportStudyRowsTest, CodesThatUsersHaveChosenStayWhenAReportRepeatsThem) {
  Import(*MakeObject(1));
  // The code has 24 characters, more than the 16 that DICOM allows for a code value.
  const std::string code = "Mri shoulder wo contrast";
  DbStatement(connection_, "INSERT INTO PROCCODES (PROCCODENAME) VALUES ('" + code + "')")
      .Execute();
  // The tables are joined without a condition, which works as there is one study and one code. The
  // quantity of 2 is the user's, and it would be lost if the row were replaced.
  DbStatement(connection_,
              "INSERT INTO STUDYTOPROCEDURECODEMAP (INTERNALSTUDYID, PROCCODEID, QUANTITY)"
              " SELECT S.INTERNALSTUDYID, C.PROCCODEID, 2 FROM PATIENTSTUDY S, PROCCODES C")
      .Execute();
  int number = 1;
  // The second text is what a program leaves that cuts at 16 characters, drops the blank at the
  // end and writes capitals. It has to be recognized as the code that is there, not stored as a
  // new one.
  for (const std::string& repeated : {code, std::string("MRI SHOULDER WO")}) {
    auto report = MakeNewerObject(++number);
    report->StudyAttribute.ProcedureCodeSeq.Add({repeated, "", ""});
    Import(*report);
    EXPECT_EQ(Rows("SELECT PROCCODENAME, QUANTITY FROM STUDYTOPROCEDURECODEMAP M"
                   " JOIN PROCCODES C ON C.PROCCODEID = M.PROCCODEID"),
              code + " 2");
  }
}

TEST_F(ImportStudyRowsTest, ADiagnosisKeepsItsStatusWhenAnImageAddsAnother) {
  auto object = MakeObject(1);
  object->StudyAttribute.DiagnosisCodeSeq.Add({"J18", "Pneumonia", "ICD10"});
  Import(*object);
  // This status is set by a user and doesn't come with any object, so it is lost if the row is
  // made anew without it.
  DbStatement(connection_, "UPDATE STUDYTODIAGNOSISMAP SET DIAGSTATUS = 1").Execute();
  object = MakeNewerObject(2);
  // The new diagnosis stands before the known one. The rows follow this order, R05 before J18, so
  // the status has to go with the code and not with the position.
  object->StudyAttribute.DiagnosisCodeSeq.Add({"R05", "Cough", "ICD10"});
  object->StudyAttribute.DiagnosisCodeSeq.Add({"J18", "Pneumonia", "ICD10"});
  Import(*object);
  EXPECT_EQ(Rows("SELECT DIAGCODENAME, DIAGSTATUS FROM STUDYTODIAGNOSISMAP M"
                 " JOIN DIAGCODES C ON C.DIAGCODEID = M.DIAGCODEID ORDER BY M.ENTRYID"),
            "R05 -; J18 1");
}

TEST_F(ImportStudyRowsTest, CodesAreThoseInUseWhereDevicesHadThemFirst) {
  // Each code is there twice: first without a coding system, as if a device had brought it, then
  // with one and marked as active. The older row must not win because it was found first.
  for (const char* sql : {"INSERT INTO PROCCODES (PROCCODENAME) VALUES ('73721')",
                          "INSERT INTO DIAGCODES (DIAGCODENAME) VALUES ('J18')",
                          "INSERT INTO PROCCODES (PROCCODENAME, INTERNALCODINGSYSTEMID, ISACTIVE)"
                          " VALUES ('73721', 0, 'Y')",
                          "INSERT INTO DIAGCODES (DIAGCODENAME, INTERNALCODINGSYSTEMID, ISACTIVE)"
                          " VALUES ('J18', 0, 'Y')"}) {
    DbStatement(connection_, sql).Execute();
  }
  const auto object = MakeObject(1);
  // One code names its system and the other leaves it blank. Both have to lead to the active row.
  object->StudyAttribute.ProcedureCodeSeq.Add({"73721", "Knee", "CPT4"});
  object->StudyAttribute.DiagnosisCodeSeq.Add({"J18", "Pneumonia", ""});
  Import(*object);
  EXPECT_EQ(Rows("SELECT P.ISACTIVE, D.ISACTIVE FROM STUDYTOPROCEDURECODEMAP M"
                 " JOIN PROCCODES P ON P.PROCCODEID = M.PROCCODEID"
                 " JOIN STUDYTODIAGNOSISMAP N ON N.INTERNALSTUDYID = M.INTERNALSTUDYID"
                 " JOIN DIAGCODES D ON D.DIAGCODEID = N.DIAGCODEID"),
            "Y Y");
}

TEST_F(ImportStudyRowsTest, AProcedureKeepsWhatIsBilledWhenAnotherOneIsAdded) {
  auto object = MakeObject(1);
  object->StudyAttribute.ProcedureCodeSeq.Add({"73721", "Knee", "CPT4"});
  object->StudyAttribute.DiagnosisCodeSeq.Add({"J18", "Pneumonia", "ICD10"});
  Import(*object);
  // The first statement gives the row a quantity, a modifier and an order. The second adds the
  // same code once more for the other side, while there is still one row to copy. The third links
  // each row to the diagnosis and uses the quantity as MAPPEDORDER, so that 2 and 1 show
  // afterwards which link belongs to which row.
  for (const char* sql :
       {"UPDATE STUDYTOPROCEDURECODEMAP SET QUANTITY = 2, MODIFIER1 = 'LT', ORDERID = 1",
        "INSERT INTO STUDYTOPROCEDURECODEMAP (INTERNALSTUDYID, PROCCODEID, QUANTITY, MODIFIER1)"
        " SELECT INTERNALSTUDYID, PROCCODEID, 1, 'RT' FROM STUDYTOPROCEDURECODEMAP",
        "INSERT INTO STUDYTOPROCDIAGNOSISMAP (STUDYTOPROCENTRYID, DIAGCODEID, MAPPEDORDER)"
        " SELECT M.ENTRYID, D.DIAGCODEID, M.QUANTITY"
        " FROM STUDYTOPROCEDURECODEMAP M, STUDYTODIAGNOSISMAP D"}) {
    DbStatement(connection_, sql).Execute();
  }
  // The newer object names a new code first and 73721 once, although the study has two rows of it.
  // Both rows have to stay, with their modifiers and links.
  object = MakeNewerObject(2);
  object->StudyAttribute.ProcedureCodeSeq.Add({"73700", "Leg", "CPT4"});
  object->StudyAttribute.ProcedureCodeSeq.Add({"73721", "Knee", "CPT4"});
  Import(*object);
  // The LEFT JOIN keeps the new row 73700 in the result, though it has no link to a diagnosis.
  EXPECT_EQ(Rows("SELECT PROCCODENAME, QUANTITY, MODIFIER1, MAPPEDORDER"
                 " FROM STUDYTOPROCEDURECODEMAP M JOIN PROCCODES C ON C.PROCCODEID = M.PROCCODEID"
                 " LEFT JOIN STUDYTOPROCDIAGNOSISMAP D ON D.STUDYTOPROCENTRYID = M.ENTRYID"
                 " ORDER BY M.ENTRYID"),
            "73700 1 - -; 73721 2 LT 2; 73721 1 RT 1");
}

// Users' changes take the study first, then its people. In another order each would wait for the
// other.
TEST_F(ImportStudyRowsTest, PeopleOfAnImageWaitForWhoeverChangesTheStudy) {
  using std::chrono::seconds;
  Import(*MakeObject(1));
  // The desk has a connection of its own that waits for one second at most, so a wrong order of
  // locks shows as an error instead of a test that hangs.
  DbConnection desk({.login = database_.Login(), .lock_wait = seconds(1)});
  desk.Open();
  // The thread is declared before the transaction, so it is destroyed after it. If the test leaves
  // early, the transaction ends first and frees the study, and only then is the thread joined.
  std::jthread device;
  DbTransaction change(desk);
  // From here until the commit, the desk holds the study's row.
  DbStatement(desk, "UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = 'Chest'").Execute();
  // The import needs its own connection, because it has to wait while the desk's transaction goes
  // on. Ten seconds and ten retries outlast the desk.
  device = std::jthread([this] {
    DbConnection connection({.login = database_.Login(), .lock_wait = seconds(10)});
    connection.Open();
    auto newer = MakeNewerObject(2);
    newer->StudyAttribute.ReferringPhysicianName = "Wilson^James";
    EXPECT_NO_THROW(module_.ProcessObject(connection, *newer, {.max_retries = 10}, rules_));
  });
  // This gives the import time to reach the locked study. If it took the people before the study,
  // it would hold them by now.
  std::this_thread::sleep_for(seconds(1));
  // This fails after the desk's one second if the import holds the people already.
  EXPECT_NO_THROW(DbStatement(desk, "UPDATE STUDYPLAYERLIST SET FIRSTNAME = 'Greg'").Execute());
  // The commit has to come before the join. The other way round, this thread would wait for the
  // import while the import waits for the lock.
  change.Commit();
  device.join();
  // The import comes after the desk's change, and so its physician is the one that stays.
  EXPECT_EQ(Rows("SELECT LASTNAME FROM STUDYPLAYERLIST WHERE PLAYERTYPE = 1"), "Wilson");
}

// Reports and presentation states may come before their images, and without any numbers.
TEST_F(ImportStudyRowsTest, MadeNumbersGiveWayToThoseOfTheDeviceUnlessTheyWereOrdered) {
  for (const bool is_ordered : {false, true}) {
    auto first = MakeObject(1);
    // Without a number the import makes one and writes it into the object, from where it is read
    // below.
    first->StudyAttribute.AccessionNumber = "";
    Import(*first);
    const std::string made = first->StudyAttribute.AccessionNumber();
    if (is_ordered) {
      // This type is what makes the study count as ordered in the second round, and then the made
      // number is the one to keep.
      DbStatement(connection_, "UPDATE PATIENTSTUDY SET INTERNALSTUDYTYPEID = 11").Execute();
    }
    auto image = MakeObject(2);
    // The object brings A77 and S7. They replace the made ones if nobody has ordered the exam, and
    // otherwise the object gets the made number.
    image->StudyAttribute.StudyID = "S7";
    Import(*image);
    EXPECT_EQ(image->StudyAttribute.AccessionNumber(), is_ordered ? made : "A77");
    // A file that was written with the made number comes back. Though it is newer, it must not
    // undo the change to A77.
    auto read_again = MakeNewerObject(3);
    read_again->StudyAttribute.AccessionNumber = made;
    Import(*read_again);
    // REQPROCEDUREID keeps the made number in both cases. If the exam was ordered, all three
    // columns still have it.
    EXPECT_EQ(Rows("SELECT ACCESSIONNUMBER, STUDYID, REQPROCEDUREID FROM PATIENTSTUDY"),
              is_ordered ? made + " " + made + " " + made : "A77 S7 " + made);
    // The next round has to begin with a new study, or the number of this one would be found.
    DbStatement(connection_, "DELETE FROM PATIENTSTUDY").Execute();
  }
}

TEST_F(ImportStudyRowsTest, AStudyIDComesLateUnlessAUserHasEmptiedIt) {
  Import(*MakeObject(1));
  // A study ID that equals the internal key is a made one, and so this is what the second case
  // expects.
  const std::string made = Rows("SELECT INTERNALSTUDYID FROM PATIENTSTUDY");
  DbStatement(connection_, "UPDATE PATIENTSTUDY SET ISCORRECTED = 'Y', STUDYDESCRIPTION = 'Thorax'")
      .Execute();
  int number = 0;
  // Each case gives what the column holds after the import and what is written into it for the
  // next one. S7 is taken first, though the study is marked as corrected. After that the made ID,
  // then S8 and then the emptied field have to outlast the same S7.
  for (const auto& [expected, next] : {std::pair<std::string, const char*>("S7", "INTERNALSTUDYID"),
                                       {made, "'S8'"},
                                       {"S8", "NULL"},
                                       {"-", "NULL"}}) {
    auto image = MakeNewerObject(2);
    // The four objects would otherwise have the same UID, and a repeated object may be discarded
    // before its study ID is looked at.
    image->SeriesObjectAttribute.SetSOPInstanceUID("1.2.9." + std::to_string(++number));
    image->StudyAttribute.StudyID = "S7";
    Import(*image);
    EXPECT_EQ(Rows("SELECT STUDYID FROM PATIENTSTUDY"), expected);
    DbStatement(connection_, std::string("UPDATE PATIENTSTUDY SET STUDYID = ") + next).Execute();
  }
}

TEST_F(ImportStudyRowsTest, VisitIsFoundByItsNumberAndKeepsHeightAndWeight) {
  auto object = MakeObject(1);
  object->VisitAttribute.AdmissionID = "V100";
  object->VisitAttribute.AdmittingDate = "20200130";
  object->VisitAttribute.AdmittingTime = "0800";
  object->PatientAttribute.PatientsSize = 172;
  Import(*object);
  // The columns are number, height, weight and the visit's key. The key stays 1 throughout, which
  // shows that no second visit was made.
  const char* const visits =
      "SELECT V.VISITNUMBER, HEIGHT, WEIGHT, S.INTERNALVISITID"
      " FROM PATIENTVISIT V JOIN PATIENTSTUDY S"
      " ON S.INTERNALVISITID = V.INTERNALVISITID";
  EXPECT_EQ(Rows(visits), "V100 172 - 1");

  object = MakeObject(2);
  object->VisitAttribute.AdmissionID = "V100";
  object->VisitAttribute.AdmittingDate = "20200130";
  // This object brings a weight but no height. The visit gains the one, keeps the other, and gives
  // the height back to the object.
  object->PatientAttribute.PatientsWeight = 61.5;
  Import(*object);
  EXPECT_EQ(Rows(visits), "V100 172 61.5 1");
  EXPECT_EQ(object->PatientAttribute.PatientsSize(), 172);

  // Meanwhile the desk has saved a form without the weight.
  DbStatement(connection_, "UPDATE PATIENTVISIT SET WEIGHT = 0, VISITDATETIME = '2020-02-01'")
      .Execute();
  object = MakeObject(3);
  object->VisitAttribute.AdmissionID = "V100";
  object->VisitAttribute.AdmittingDate = "20200130";
  // The 0 that the form has saved counts as no weight, so 62 is taken. The visit is still found by
  // its number, although the desk has moved its day.
  object->PatientAttribute.PatientsWeight = 62;
  Import(*object);
  EXPECT_EQ(object->PatientAttribute.PatientsWeight(), 62);
  EXPECT_EQ(Rows(visits), "V100 172 62 1");

  object = MakeObject(4);
  // Another study of the same patient with another number has to get a visit of its own.
  object->StudyAttribute.StudyInstanceUID = "1.2.4";
  object->StudyAttribute.AccessionNumber = "A78";
  object->SeriesAttribute.SeriesInstanceUID = "1.2.4.1";
  object->VisitAttribute.AdmissionID = "V101";
  object->VisitAttribute.AdmittingDate = "20200131";
  // The value is stored as 173, a hundredth of what came, since no patient is that tall.
  object->PatientAttribute.PatientsSize =
      17300;  // as of a device that sends centimeters for meters
  Import(*object);
  EXPECT_EQ(Rows("SELECT HEIGHT FROM PATIENTVISIT WHERE VISITNUMBER = 'V101'"), "173");
}

TEST_F(ImportStudyRowsTest, TwoAdmissionsOfOneDayStayApart) {
  // Study 5 comes from MakeObject and is thus the older object, while the others are newer ones.
  // The hours read back are one less than those sent, 0800 as 7 and 1500 as 14, which fits visits
  // kept in UTC for images with an offset of 60 minutes.
  const auto import = [&](int number, int study, const char* admission, const char* time) {
    const auto object = study == 5 ? MakeObject(number) : MakeNewerObject(number);
    object->StudyAttribute.StudyInstanceUID = "1.2.9." + std::to_string(study);
    object->StudyAttribute.AccessionNumber = "A" + std::to_string(study);
    object->SeriesAttribute.SeriesInstanceUID = "1.2.9.1." + std::to_string(study);
    object->VisitAttribute.AdmissionID = admission;
    object->VisitAttribute.AdmittingDate = "20200130";
    object->VisitAttribute.AdmittingTime = time;
    Import(*object);
    return Rows(
        "SELECT V.VISITNUMBER, EXTRACT(HOUR FROM V.VISITDATETIME) FROM PATIENTSTUDY S"
        " JOIN PATIENTVISIT V ON V.INTERNALVISITID = S.INTERNALVISITID ORDER BY S.INTERNALSTUDYID");
  };
  import(1, 1, "V100", "0800");
  EXPECT_EQ(import(2, 2, "V200", "1500"), "V100 7; V200 14");
  // After this the number that the device sends is no longer in the table. Its exam has to stay in
  // its visit, with the user's number and the hour 7, although the device now says 0900.
  DbStatement(connection_,
              "UPDATE PATIENTVISIT SET VISITNUMBER = 'V1000' WHERE VISITNUMBER = 'V100'")
      .Execute();
  EXPECT_EQ(import(3, 1, "V100", "0900"), "V1000 7; V200 14") << "a user has corrected it";

  // The desk knows of the visit, but not its number.
  DbStatement(connection_, "UPDATE PATIENTVISIT SET VISITNUMBER = 'TLV' || INTERNALVISITID")
      .Execute();
  import(4, 3, "V300", "1500");
  // V300 at 15 o'clock is taken for the visit that is known at that hour, so there are still two
  // and not three.
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM PATIENTVISIT"), "2");

  // Two exams are ordered for one visit, as long as nobody has heard of the second admission.
  for (const char* const sql :
       {"UPDATE PATIENTVISIT SET VISITDATETIME = '2020-01-29', VISITNUMBER = 'OLD' ||"
        " INTERNALVISITID",
        "INSERT INTO PATIENTVISIT (INTERNALPATIENTID, VISITDATETIME, WEIGHT)"
        " SELECT INTERNALPATIENTID, '2020-01-30 06:00', 70 FROM PATIENTMODULE",
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, ACCESSIONNUMBER, INTERNALPATIENTID,"
        " INTERNALVISITID) SELECT '1.2.9.' || N, 'A' || N, V.INTERNALPATIENTID,"
        " V.INTERNALVISITID FROM PATIENTVISIT V, (SELECT 4 N FROM RDB$DATABASE UNION ALL"
        " SELECT 5 FROM RDB$DATABASE) WHERE V.WEIGHT = 70"}) {
    // The earlier visits are moved to another day so that they can't be taken by mistake. Then
    // there is one visit for the day, with a weight of 70, and studies 4 and 5 are both planned in
    // it.
    DbStatement(connection_, sql).Execute();
  }
  import(5, 4, "V400", "0800");
  import(6, 5, "V500", "1500");  // made before the other exam came, which has changed their visit
  import(7, 4, "V400", "0800");
  // The first admission takes over the planned visit with its weight, and the other one gets a
  // visit of its own without a weight. When study 4 comes again, nothing changes any more.
  EXPECT_EQ(Rows("SELECT V.VISITNUMBER, EXTRACT(HOUR FROM V.VISITDATETIME), V.WEIGHT"
                 " FROM PATIENTSTUDY S JOIN PATIENTVISIT V"
                 " ON V.INTERNALVISITID = S.INTERNALVISITID"
                 " WHERE S.STUDYINSTANCEUID IN ('1.2.9.4', '1.2.9.5') ORDER BY 1"),
            "V400 7 70; V500 14 -");
}

// Otherwise the next exam that is planned for that day would join it.
TEST_F(ImportStudyRowsTest, AVisitIsOnTheDayOnWhichItsExamIsMade) {
  const char* const visit = "SELECT EXTRACT(MONTH FROM VISITDATETIME) FROM PATIENTVISIT";
  // The plan is for February and the images are of January, so the month alone tells on which day
  // the visit is.
  Order("'2020-02-05 07:00'", "60");
  OrderAlso({"A78"});
  PlanVisit();
  // Both exams of the visit are made with this scan, so the visit itself can move. No one is left
  // behind in it.
  Import(*MakeScanFor({"A77", "A78"}));
  EXPECT_EQ(Rows(visit), "1");
  const auto next = MakeNewerObject(2);
  next->VisitAttribute.AdmissionID = Rows("SELECT VISITNUMBER FROM PATIENTVISIT");
  // The device still names the planned day together with the visit's right number. That must not
  // move the visit back to February.
  next->VisitAttribute.AdmittingDate = "20200205";
  Import(*next);
  EXPECT_EQ(Rows(visit), "1") << "the device repeats what was planned";

  // The month is neither the planned nor the made one, so a change by the import would show either
  // way.
  DbStatement(connection_, "UPDATE PATIENTVISIT SET VISITDATETIME = '2020-03-05'").Execute();
  Import(*MakeNewerObject(3));
  EXPECT_EQ(Rows(visit), "3") << "a user has corrected it";
}

TEST_F(ImportStudyRowsTest, ExamsThatOneScanMakesAreInTheVisitOfItsDay) {
  Order("'2020-02-05 07:00'", "60");
  OrderAlso({"A78", "A79"});
  PlanVisit();
  // The scan makes two of the three exams. The visit can't move as a whole here: A77 and A78 go to
  // January, and A79 keeps the planned visit in February.
  Import(*MakeScanFor({"A77", "A78"}));
  EXPECT_EQ(Rows("SELECT S.ACCESSIONNUMBER, EXTRACT(MONTH FROM V.VISITDATETIME)"
                 " FROM PATIENTSTUDY S JOIN PATIENTVISIT V"
                 " ON V.INTERNALVISITID = S.INTERNALVISITID ORDER BY 1"),
            "A77 1; A78 1; A79 2");
}

// Devices repeat the number that the planned day's visit has on their worklist.
TEST_F(ImportStudyRowsTest, AnExamStaysInTheVisitOfItsDayWhenMoreOfItsImagesCome) {
  Order("'2020-02-05 07:00'", "60");
  // The exam becomes one at 20 that no order protects, and a second exam is planned for the same
  // time. That second one has to keep the planned visit.
  for (const char* const sql :
       {"UPDATE PATIENTSTUDY SET HL7UPDATED = NULL, STATUSORDER = 20",
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALPATIENTID, STUDYDATETIME)"
        " SELECT '1.2.4', INTERNALPATIENTID, STUDYDATETIME FROM PATIENTSTUDY"}) {
    DbStatement(connection_, sql).Execute();
  }
  // The weight of 70 marks the planned visit, so it shows if it is carried over or overwritten.
  PlanVisit("70");
  const std::string planned = Rows("SELECT VISITNUMBER FROM PATIENTVISIT");
  const std::string joined = Rows("SELECT NEXT VALUE FOR G_VISITID FROM RDB$DATABASE");
  for (const int number : {1, 2, 3, 4, 5}) {
    const auto image = MakeNewerObject(number);
    // The first three images repeat the planned visit's number, though their exam has left that
    // visit with image 1. The last two name other numbers, with and without the prefix TLV. None
    // of them may take the exam to another visit.
    image->VisitAttribute.AdmissionID = number < 4 ? planned : (number < 5 ? "" : "TLV") + joined;
    if (number >= 3) {
      // From the third image on, the planned day and a weight come along as well. The 72 has to go
      // to the visit of January, while the planned one keeps its 70.
      image->VisitAttribute.AdmittingDate = "20200205";
      image->PatientAttribute.PatientsWeight = 72;
    }
    Import(*image);
    EXPECT_EQ(Rows("SELECT EXTRACT(MONTH FROM V.VISITDATETIME), V.WEIGHT FROM PATIENTSTUDY S"
                   " JOIN PATIENTVISIT V ON V.INTERNALVISITID = S.INTERNALVISITID"
                   " ORDER BY S.STUDYINSTANCEUID"),
              number < 3 ? "1 -; 2 70" : "1 72; 2 70");
  }
}

// The device still had the former one on its worklist.
TEST_F(ImportStudyRowsTest, ARegisteredExamStaysInTheVisitThatItGotAfterItsImagesWereMade) {
  Order("'2020-01-31 07:00'", "60");
  // Two visits have the same time, so it can't decide between them, and the exam is put into V2.
  for (const char* const sql :
       {"INSERT INTO PATIENTVISIT (INTERNALPATIENTID, VISITNUMBER, VISITDATETIME)"
        " SELECT INTERNALPATIENTID, 'V' || N, '2020-01-31 06:00' FROM PATIENTMODULE,"
        " (SELECT 1 N FROM RDB$DATABASE UNION ALL SELECT 2 FROM RDB$DATABASE)",
        "UPDATE PATIENTSTUDY SET INTERNALVISITID ="
        " (SELECT V.INTERNALVISITID FROM PATIENTVISIT V WHERE V.VISITNUMBER = 'V2')"}) {
    DbStatement(connection_, sql).Execute();
  }
  const auto image = MakeObject(1);
  // The device names V1, which does exist and is on the right day. Even so, the exam has to stay
  // where the desk has put it.
  image->VisitAttribute.AdmissionID = "V1";
  image->VisitAttribute.AdmittingDate = "20200131";
  Import(*image);
  EXPECT_EQ(Rows("SELECT V.VISITNUMBER FROM PATIENTSTUDY S"
                 " JOIN PATIENTVISIT V ON V.INTERNALVISITID = S.INTERNALVISITID"),
            "V2");
}

TEST_F(ImportStudyRowsTest, SeriesIsListedByWhatItsObjectsAre) {
  // Each case gives the class, the modality that is sent and the one that is stored. The class
  // decides where the sent value is blank or just OT: a structured report becomes SR, a key object
  // selection KO, a PDF file DOC. SPL says more than the class and stays. A secondary capture that
  // calls itself DOC becomes HC, and "ct" is put into capitals.
  const struct {
    const char* sop_class;
    const char* modality;
    const char* stored;
  } cases[] = {{"1.2.840.10008.5.1.4.1.1.88.33", "OT", "SR"},
               {"1.2.840.10008.5.1.4.1.1.88.33", "SPL", "SPL"},
               {"1.2.840.10008.5.1.4.1.1.88.59", "", "KO"},
               {"1.2.840.10008.5.1.4.1.1.104.1", "OT", "DOC"},
               {"1.2.840.10008.5.1.4.1.1.7", "DOC", "HC"},
               {"1.2.840.10008.5.1.4.1.1.2", "ct", "CT"},
               {"1.2.840.10008.5.1.4.1.1.7", "", "OT"}};
  int number = 0;
  for (const auto& [sop_class, modality, stored] : cases) {
    auto object = MakeObject(++number, sop_class);
    // The modality belongs to the series, so each case needs one of its own.
    const std::string series = "1.2.3." + std::to_string(100 + number);
    object->SeriesAttribute.SeriesInstanceUID = series;
    object->SeriesAttribute.SetSeriesNumber(100 + number);
    object->SeriesAttribute.Modality = modality;
    Import(*object);
    EXPECT_EQ(Rows("SELECT MODALITY FROM GENERALSERIES WHERE SERIESINSTANCEUID = '" + series + "'"),
              stored);
    // The object has to agree with the row, or a file written from it would be listed otherwise
    // when it is read again.
    EXPECT_EQ(object->SeriesAttribute.Modality(), stored);
  }
}

TEST_F(ImportStudyRowsTest, SeriesOfOneNumberGetNumbersOfTheirOwn) {
  // The three series come with the same number. The first keeps its 4, and the next ones get 5 and
  // 6, which are also written into the objects.
  for (const int number : {1, 2, 3}) {
    auto object = MakeObject(number);
    object->SeriesAttribute.SeriesInstanceUID = "1.2.3." + std::to_string(number);
    Import(*object);
    EXPECT_EQ(object->SeriesAttribute.SeriesNumber(), 3 + number);
  }
  auto document = MakeObject(4);
  document->SeriesAttribute.SeriesInstanceUID = "1.2.3.4";
  // A number of -1 asks for the next free one, which is 7 after 4, 5 and 6.
  document->SeriesAttribute.SetSeriesNumber(-1);
  Import(*document);
  EXPECT_EQ(document->SeriesAttribute.SeriesNumber(), 7) << "of a series that somebody just began";
}

TEST_F(ImportStudyRowsTest, RowsMadeAnewFromFilesKeepTheirKeys) {
  auto object = MakeObject(1);
  // The keys are read from the folder names, with A counting as 0: the one that ends in C gives
  // patient 2, and the one that ends in E gives study 4.
  object->SeriesObjectAttribute.SetFileName("\\AAAAAAAC\\AAAAAAAE\\4_1.DCM");
  Import(*object);
  EXPECT_EQ(Rows("SELECT INTERNALPATIENTID, INTERNALSTUDYID FROM PATIENTSTUDY"), "2 4");
  // The two new patients must not get the key 2 that came from the file name. N1 gets 1, and N2
  // gets 3.
  for (const int patient : {1, 2}) {
    object = MakeObject(10 + patient);
    object->PatientAttribute.PatientID = "N" + std::to_string(patient);
    object->StudyAttribute.StudyInstanceUID = "1.2.5" + std::to_string(patient);
    // Both new studies come without a number, so that they can't be found by the one of the first
    // study.
    object->StudyAttribute.AccessionNumber = "";
    object->SeriesAttribute.SeriesInstanceUID = "1.2.5.1" + std::to_string(patient);
    Import(*object);
  }
  EXPECT_EQ(Rows("SELECT INTERNALPATIENTID FROM PATIENTMODULE ORDER BY PATIENTID"), "1; 3; 2");
}

TEST_F(ImportStudyRowsTest, OnlyReportsReplaceAReaderWhomUsersHaveNamed) {
  Import(*MakeObject(1));
  // All four objects name a reader, but only the text report in the last case may do so. It has to
  // be the last one, because it replaces the user's choice for the rest of the round.
  const struct {
    const char *sop_class, *modality;
    bool names_reader = false;
  } cases[] = {{"1.2.840.10008.5.1.4.1.1.2", "CT"},
               {"1.2.840.10008.5.1.4.1.1.88.67", "SR"},  // a dose
               {"1.2.840.10008.5.1.4.1.1.88.59", "KO"},
               {"1.2.840.10008.5.1.4.1.1.88.11", "SR", true}};
  int number = 1;
  // In the second round the entry has no name, only a facility. That is a choice of the users too
  // and has to stay empty.
  for (const std::string present : {"Present", ""}) {  // or any reader of a facility
    // This sets the reader back to the users' choice at the start of each round, also after the
    // report of the round before has replaced it. ISCORRECTED marks it as theirs.
    DbStatement(
        connection_,
        "UPDATE OR INSERT INTO STUDYPLAYERLIST"
        " (INTERNALSTUDYID, PLAYERTYPE, LASTNAME, INTERNALFACILITYID, ISCORRECTED)"
        " VALUES ((SELECT INTERNALSTUDYID FROM PATIENTSTUDY), 0, NULLIF(:NAME, ''), 7, 'Y')")
        .Execute({{"NAME", present}});
    for (const auto& [sop_class, modality, names_reader] : cases) {
      const auto object = MakeObject(++number, sop_class);
      object->SeriesAttribute.Modality = modality;
      object->SeriesAttribute.SeriesInstanceUID = "1.2.9." + std::to_string(number);
      // The objects are newer than the rows, so that a reader who stays does so because of the
      // kind of object and not because of its age.
      object->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
      object->StudyAttribute.ReadingPhysicianName = "Named";
      Import(*object);
      EXPECT_EQ(Rows("SELECT COALESCE(LASTNAME, '') FROM STUDYPLAYERLIST WHERE PLAYERTYPE = 0"),
                names_reader ? "Named" : present)
          << sop_class;
    }
  }
}

TEST_F(ImportStudyRowsTest, ADoseReportBeforeTheImagesTellsWhenAPlannedExamWasMade) {
  // The exam is planned for 07:00 on the day on which it is made, so the hour shows which of the
  // two is listed.
  Order("'2020-01-31 07:00'", "60");
  auto report = MakeObject(1, "1.2.840.10008.5.1.4.1.1.88.67");
  report->SeriesAttribute.Modality = "SR";
  // The report is newer than the order, and unlike a scanned paper it may set the time of the
  // exam.
  report->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
  Import(*report);
  EXPECT_EQ(Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY"), "2020-01-31 10:15");
}

TEST_F(ImportStudyRowsTest, AnExamPlannedForSummerIsListedAtTheHourOfItsWinterDay) {
  Order("'2020-07-01 07:00'", "120");
  // At 120 the exam still has its planned summer date and offset, as the import finds them.
  DbStatement(connection_, "UPDATE PATIENTSTUDY SET STATUSORDER = 120").Execute();
  const auto image = MakeNewerObject(1);
  // The winter image brings its own offset. Hour and offset have to change together: 10:15 belongs
  // to 60 minutes, not to the planned 120.
  image->SeriesObjectAttribute.UTCOffset = "+0100";
  Import(*image);
  EXPECT_EQ(Rows("SELECT STUDYDATETIME, UTCOFFSET FROM PATIENTSTUDY"), "2020-01-31 10:15 60");
}

// Archives tell by the image's clock when they have changed it.
TEST_F(ImportStudyRowsTest, AnImageThatAnArchiveHasChangedHasTheTimeAtWhichItWasMade) {
  const auto image = MakeObject(1);
  // The offset doesn't fit the time of the image here. If it were applied, the content time below
  // would be shifted by hours.
  image->SeriesObjectAttribute.UTCOffset = "-0500";
  // This tag is the Instance Coercion DateTime, which shows that something else has changed the
  // object after it was made.
  image->DicomInfo().SetTagStr({0x0008, 0x0015}, "20200131102500");
  Import(*image);
  EXPECT_EQ(image->SeriesObjectAttribute.ContentTime(), "102000");
}

// A device sends an image again, with corrected times.
TEST_F(ImportStudyRowsTest, AllTimesOfAStudyFollowItsUTCOffset) {
  // Series and content have the same fixed time, so that a shift of either one shows in the last
  // query.
  const auto image = [&](int number, const std::string& series) {
    auto object = MakeFreshObject(number, "SCHEDULED");
    object->SeriesAttribute.SeriesInstanceUID = series;
    object->SeriesAttribute.SeriesDate = "20200131";
    object->SeriesAttribute.SeriesTime = "101500";
    object->SeriesObjectAttribute.ContentDate = "20200131";
    object->SeriesObjectAttribute.ContentTime = "101500";
    return object;
  };
  Import(*image(1, "1.2.3.1"));
  Import(*image(2, "1.2.3.2"));
  const auto again = image(1, "1.2.3.1");
  // A later creation date makes the repeated image count as a correction.
  again->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 3);
  // The offset goes from 60 to 120 minutes. The repeated image brings its times for the new
  // offset, but those of the other series have to be converted: 10:15 at 60 becomes 11:15 at 120.
  again->SeriesObjectAttribute.UTCOffset = "+0200";
  again->StudyAttribute.StudyTime = "101000";
  Import(*again);
  EXPECT_EQ(Rows("SELECT UTCOFFSET, EXTRACT(HOUR FROM STUDYDATETIME) FROM PATIENTSTUDY"), "120 10");
  EXPECT_EQ(Rows("SELECT G.SERIESDATETIME, O.CONTENTDATETIME FROM GENERALSERIES G"
                 " JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
                 " ORDER BY G.SERIESINSTANCEUID"),
            "2020-01-31 10:15 2020-01-31 10:15; 2020-01-31 11:15 2020-01-31 11:15");
}

// Scanned pages and reports often tell the day only, and may come first or last.
TEST_F(ImportStudyRowsTest, AnExamKeepsItsTimeWhenAnObjectTellsTheDayOnly) {
  // Series and study get the same time, or none if it is blank, while the day is the same for all.
  const auto image = [&](int number, const std::string& time) {
    const auto object = MakeNewerObject(number);
    object->SeriesAttribute.SeriesDate = "20200131";
    object->SeriesAttribute.SeriesTime = time;
    object->StudyAttribute.StudyTime = time;
    return object;
  };
  const auto times = [&] {
    return Rows(
        "SELECT S.STUDYDATETIME, G.SERIESDATETIME FROM PATIENTSTUDY S"
        " JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID");
  };
  Import(*image(1, ""));
  EXPECT_EQ(times(), "2020-01-31 00:00 2020-01-31 00:00");
  const auto timed = image(2, "101500");
  // By its age this object would change nothing. But the rows have only the day, and a real time
  // fills that gap.
  timed->SeriesObjectAttribute.InstanceCreationDate = "20200131";  // older than the rows by now
  Import(*timed);
  EXPECT_EQ(times(), "2020-01-31 10:15 2020-01-31 10:15");
  // This one is newer and has no time. Taking its midnight would lose the 10:15, so the study's
  // time goes back into the object instead.
  const auto last = image(3, "");
  Import(*last);
  EXPECT_EQ(times(), "2020-01-31 10:15 2020-01-31 10:15");
  EXPECT_EQ(last->StudyAttribute.StudyTime(), "101500");
  const auto scanned_elsewhere = image(4, "");
  // A day without an hour says nothing about the clock. If its offset were taken, 10:15 at 60
  // minutes would turn into 12:15 at 180.
  scanned_elsewhere->SeriesObjectAttribute.UTCOffset = "+0300";
  Import(*scanned_elsewhere);
  EXPECT_EQ(times(), "2020-01-31 10:15 2020-01-31 10:15");
}

// A database that is rebuilt from the files may find a drawing of the winter before the images.
TEST_F(ImportStudyRowsTest, AnExamGoesByTheClockOfItsImagesAlsoIfADrawingComesFirst) {
  // The first letter of the modality picks the class: a presentation state for PR, or else a CT
  // image. The offset also serves to tell the two series apart.
  const auto make = [&](int number, const char* modality, const char* offset, const char* time) {
    auto object = MakeObject(number, *modality == 'P' ? "1.2.840.10008.5.1.4.1.1.11.1" : kCT);
    object->SeriesAttribute.SeriesInstanceUID = std::string("1.2.3.") + offset;
    object->SeriesAttribute.Modality = modality;
    object->SeriesObjectAttribute.UTCOffset = offset;
    object->StudyAttribute.StudyDate = "20200701";
    object->StudyAttribute.StudyTime = time;
    return object;
  };
  // 11:15 at +0100 and 12:15 at +0200 are the same moment. So the image changes only the clock by
  // which the exam is listed, and its own time comes back as it was sent.
  Import(*make(1, "PR", "+0100", "111500"));
  const auto image = make(2, "CT", "+0200", "121500");
  Import(*image);
  EXPECT_EQ(Rows("SELECT STUDYDATETIME, UTCOFFSET FROM PATIENTSTUDY"), "2020-07-01 12:15 120");
  EXPECT_EQ(image->StudyAttribute.StudyTime(), "121500");
}

// Somebody reconstructs the images once more, at a device that doesn't tell its offset.
TEST_F(ImportStudyRowsTest, AnExamKeepsItsHourWhenMoreImagesComeAfterTheClocksHaveChanged) {
  // The objects tell no offset, so it has to come from a time zone: in Vienna 120 minutes in July
  // and 60 in January.
  const TimeZone vienna("Europe/Vienna");
  for (const char* status : {"SCHEDULED", "COMPLETED"}) {
    // Both statuses start without a study, and so the numbers can begin at 1 again.
    DbStatement(connection_, "DELETE FROM PATIENTSTUDY").Execute();
    int number = 0;
    // The study is of July, and the later images are made in January. The offset of their own day
    // would be 60, but the exam keeps its 120 and its 12:15. A blank time changes nothing, while
    // 12:25 is a real correction and is taken, still by the summer's clock.
    for (const auto& [made, time, listed] : {std::tuple("20980701", "121500", "12:15"),
                                             {"20990115", "121500", "12:15"},
                                             {"20990116", "", "12:15"},
                                             {"20990117", "122500", "12:25"}}) {
      const auto image = MakeObject(++number);
      image->SeriesObjectAttribute.UTCOffset = "";
      image->SeriesObjectAttribute.InstanceCreationDate = made;
      image->StudyAttribute.StudyDate = "20980701";
      image->StudyAttribute.StudyTime = time;
      image->StudyAttribute.StudyStatusID = status;
      Import(*image);
      EXPECT_EQ(Rows("SELECT STUDYDATETIME, UTCOFFSET FROM PATIENTSTUDY"),
                std::string("2098-07-01 ") + listed + " 120")
          << made << " " << status;
    }
  }
}

TEST_F(ImportStudyRowsTest, AnExamGetsTheHourThatItsDeviceTellsWithAnotherDate) {
  const TimeZone vienna("Europe/Vienna");
  int number = 0;
  for (const char* const date : {"20980701", "20990115"}) {
    const auto image = MakeObject(++number);
    image->SeriesObjectAttribute.UTCOffset = "";
    image->SeriesObjectAttribute.InstanceCreationDate = date;
    // Here the date of the study changes together with the day on which the image is made, unlike
    // in the test above. So the exam moves to January, with that day's offset of 60.
    image->StudyAttribute.StudyDate = date;
    image->StudyAttribute.StudyStatusID = "SCHEDULED";
    Import(*image);
  }
  EXPECT_EQ(Rows("SELECT STUDYDATETIME, UTCOFFSET FROM PATIENTSTUDY"), "2099-01-15 10:15 60");
}

TEST_F(ImportStudyRowsTest, AnExamWithoutADateIsOfTheDayOfItsImages) {
  for (const int number : {1, 2}) {
    const auto image = MakeObject(number);
    // With no date for the study, the time of acquisition is used. The first image sets 10:12, and
    // the 10:17 of the second one doesn't move it.
    image->StudyAttribute.StudyDate = "";
    image->StudyAttribute.StudyTime = "";
    image->SeriesObjectAttribute.AcquisitionDate = "20200131";
    image->SeriesObjectAttribute.AcquisitionTime = number == 1 ? "101200" : "101700";
    Import(*image);
  }
  EXPECT_EQ(Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY"), "2020-01-31 10:12");

  DbStatement(connection_, "DELETE FROM PATIENTSTUDY").Execute();
  const auto image = MakeObject(3);
  // DICOM writes times without dots, so this one can't be read. The day still counts, and the time
  // falls back to midnight.
  image->StudyAttribute.StudyTime = "10.15.00";
  Import(*image);
  EXPECT_EQ(Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY"), "2020-01-31 00:00");

  // Planning systems tell only when they have written a plan, its structures or its dose.
  for (const char* const sop_class :
       {"1.2.840.10008.5.1.4.1.1.481.2", "1.2.840.10008.5.1.4.1.1.481.3",
        "1.2.840.10008.5.1.4.1.1.481.5"}) {
    DbStatement(connection_, "DELETE FROM PATIENTSTUDY").Execute();
    const auto plan = MakeObject(4);
    plan->SeriesObjectAttribute.SOPClassUID = sop_class;
    // These are the dates of study, series, acquisition and content, and the combined acquisition
    // time. Without them, the creation of the instance is the only time left.
    for (const DcmTagKey tag : {DcmTagKey{0x0008, 0x0020},
                                {0x0008, 0x0021},
                                {0x0008, 0x0022},
                                {0x0008, 0x0023},
                                {0x0008, 0x002A}}) {
      plan->DicomInfo().RemoveTag(tag);
    }
    plan->SeriesObjectAttribute.InstanceCreationDate = "20200201";
    plan->SeriesObjectAttribute.InstanceCreationTime = "091500";
    Import(*plan);
    EXPECT_EQ(Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY"), "2020-02-01 09:15");
    // The scan has a real study date, and this replaces the date that was merely taken from the
    // writing of the plan.
    const auto scan = MakeObject(5);
    scan->SeriesAttribute.SeriesInstanceUID = "1.2.3.5";
    Import(*scan);
    EXPECT_EQ(Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY"), "2020-01-31 10:15");
  }

  // Two days after its appointment.
  for (const char* const date : {"20200131", ""}) {
    // The studies go before their patients. Order inserts the same patient again, so the former
    // row has to be gone.
    for (const char* const table : {"PATIENTSTUDY", "PATIENTMODULE"}) {
      DbStatement(connection_, "DELETE FROM " + std::string(table)).Execute();
    }
    Order("'2020-01-29 08:00'", "60");
    const auto late = MakeNewerObject(4);
    late->StudyAttribute.StudyDate = date;
    // The time can't be read, and in the second round the date is missing as well. Both times the
    // acquisition has to give 10:12, instead of midnight or the planned 08:00.
    late->StudyAttribute.StudyTime = "10.15.00";
    late->SeriesObjectAttribute.AcquisitionDate = "20200131";
    late->SeriesObjectAttribute.AcquisitionTime = "101200";
    Import(*late);
    EXPECT_EQ(Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY"), "2020-01-31 10:12") << date;
  }
}

// A letter of the winter is filed in an exam of the summer, for which no form has told an offset.
TEST_F(ImportStudyRowsTest, APlannedExamGoesByTheClockOfItsDay) {
  const TimeZone vienna("Europe/Vienna");
  // The order has a time but no offset, so the one for that day has to be worked out from the time
  // zone.
  Order("'2020-07-01 12:00'", "NULL");
  auto letter = MakeObject(1, "1.2.840.10008.5.1.4.1.1.104.1");
  letter->SeriesAttribute.Modality = "DOC";
  // The letter takes over the study's data, as it would when somebody files it from the list. Its
  // time is then the planned one and must come back unchanged.
  DescribeStudy(connection_, "1.2.3", *letter);
  Import(*letter);
  const char* const time = "SELECT STUDYDATETIME, UTCOFFSET FROM PATIENTSTUDY";
  EXPECT_EQ(Rows(time), "2020-07-01 12:00 120");
  const auto image = MakeNewerObject(2);
  image->SeriesObjectAttribute.UTCOffset = "+0200";
  // The image has the true time, five minutes after the plan, and it replaces the planned one at
  // the same offset.
  image->StudyAttribute.StudyDate = "20200701";
  image->StudyAttribute.StudyTime = "120500";
  Import(*image);
  EXPECT_EQ(Rows(time), "2020-07-01 12:05 120");
}

TEST_F(ImportStudyRowsTest, AnOrderNewerThanTheImagesLeavesThemTheirTime) {
  // The order has no time, but it does have an offset of 0. Both have to give way to the image,
  // though its row is the newer one.
  Order("NULL", "0");
  Import(*MakeObject(1));
  EXPECT_EQ(Rows("SELECT STUDYDATETIME, UTCOFFSET FROM PATIENTSTUDY"), "2020-01-31 10:15 60");
}

// The desk has saved its form while the exam was being made.
TEST_F(ImportStudyRowsTest, AnExamIsListedWhenItWasMadeNotWhenItWasPlanned) {
  Order("'2020-01-29 07:00'", "60");
  // The user's mark doesn't hold the planned date here, since at that moment there are no images
  // yet.
  DbStatement(connection_, "UPDATE PATIENTSTUDY SET ISCORRECTED = 'Y'").Execute();
  Import(*MakeObject(1));
  EXPECT_EQ(Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY"), "2020-01-31 10:15");
  // Now there are images, and the date is changed once more. This time it is a correction of when
  // the exam was made, and a newer image must not undo it.
  DbStatement(connection_, "UPDATE PATIENTSTUDY SET STUDYDATETIME = '2020-01-30 10:15'").Execute();
  Import(*MakeNewerObject(2));
  EXPECT_EQ(Rows("SELECT STUDYDATETIME FROM PATIENTSTUDY"), "2020-01-30 10:15") << "corrected";
}

// Its device goes on with the exam that has joined another one.
TEST_F(ImportStudyRowsTest, LateImagesOfAMergedExamDoNotRenameTheOneThatStays) {
  // Description, time and physician all depend on the study, so any of them shows if the wrong
  // exam has named the one that stays.
  const auto image = [&](int number, const std::string& study, bool is_late) {
    auto object = is_late ? MakeNewerObject(number) : MakeObject(number);
    object->StudyAttribute.StudyInstanceUID = study;
    object->SeriesAttribute.SeriesInstanceUID = study + "." + std::to_string(number);
    object->StudyAttribute.AccessionNumber = study;
    object->StudyAttribute.StudyDescription = study == "1.2.3" ? "Thorax" : "Abdomen";
    object->StudyAttribute.StudyTime = study == "1.2.3" ? "101500" : "113000";
    object->StudyAttribute.ReferringPhysicianName = study == "1.2.3" ? "House" : "Wilson";
    return object;
  };
  Import(*image(1, "1.2.3", false));
  Import(*image(2, "1.2.4", false));
  // Whatever users have corrected there.
  DbStatement(connection_,
              "UPDATE PATIENTSTUDY SET ISCORRECTED = 'Y' WHERE STUDYINSTANCEUID = '1.2.4'")
      .Execute();
  // The first UID is the exam that disappears and the second the one that stays. The late image
  // below still comes with the first.
  DbStatement(connection_, "EXECUTE PROCEDURE MERGESTUDIES('1.2.4', '1.2.3', 'admin')").Execute();
  Import(*image(3, "1.2.4", true));
  const char* const exam =
      "SELECT S.STUDYDESCRIPTION, S.STUDYDATETIME, P.LASTNAME FROM PATIENTSTUDY S"
      " JOIN STUDYPLAYERLIST P ON P.INTERNALSTUDYID = S.INTERNALSTUDYID";
  EXPECT_EQ(Rows(exam), "Thorax 2020-01-31 10:15 House");

  // A newer image of the exam that stays may still change its description, so the merge hasn't
  // closed it to its own device.
  const auto own = image(4, "1.2.3", true);
  own->StudyAttribute.StudyDescription = "Thorax and abdomen";
  Import(*own);
  EXPECT_EQ(Rows(exam), "Thorax and abdomen 2020-01-31 10:15 House");
}

TEST_F(ImportStudyRowsTest, AMergedExamKeepsItsMadeNumberWhenReadersSaveWhatTheyHadOpened) {
  const auto image = [](int number, const std::string& study) {
    auto object = MakeObject(number);
    object->StudyAttribute.StudyInstanceUID = study;
    object->SeriesAttribute.SeriesInstanceUID = study + "." + std::to_string(number);
    object->StudyAttribute.AccessionNumber = "";
    return object;
  };
  Import(*image(1, "1.2.3"));
  const auto shown = image(2, "1.2.4");
  Import(*shown);
  // This is what the reader has on the screen when the merge takes the exam away.
  const std::string number = shown->StudyAttribute.AccessionNumber();
  DbStatement(connection_, "EXECUTE PROCEDURE MERGESTUDIES('1.2.4', '1.2.3', 'admin')").Execute();
  const char* const kept = "SELECT ACCESSIONNUMBER FROM PATIENTSTUDY";
  const std::string made = Rows(kept);
  // If both numbers were the same, the checks below would hold whatever the import does.
  ASSERT_NE(number, made);
  const auto saved = image(3, "1.2.4");
  saved->StudyAttribute.AccessionNumber = number;
  // The reader didn't type this number but only sends back what was shown. So the study keeps its
  // own, and the object is corrected.
  Import(*saved, {.is_from_reader = true});
  EXPECT_EQ(Rows(kept), made);
  EXPECT_EQ(saved->StudyAttribute.AccessionNumber(), made);
}

TEST_F(ImportStudyRowsTest, AnExamThatComesAgainKeepsItsNumberWhenReadersSaveWhatTheyHadOpened) {
  const auto image = [](int number) {
    auto object = MakeObject(number);
    object->StudyAttribute.AccessionNumber = "";
    return object;
  };
  const auto shown = image(1);
  Import(*shown);
  // The study goes and comes back with image 2, and a number is made for it again. The first
  // object still has the former one.
  DbStatement(connection_, "DELETE FROM PATIENTSTUDY").Execute();
  Import(*image(2));
  const char* const kept = "SELECT ACCESSIONNUMBER, STUDYID FROM PATIENTSTUDY";
  const std::string made = Rows(kept);
  // The report is newer than the rows and so would win with its former number and study ID, if
  // is_from_reader didn't tell where they come from.
  const auto report = MakeNewerObject(3);
  report->StudyAttribute.AccessionNumber = shown->StudyAttribute.AccessionNumber();
  report->StudyAttribute.StudyID = shown->StudyAttribute.StudyID();
  Import(*report, {.is_from_reader = true});
  EXPECT_EQ(Rows(kept), made);
  EXPECT_EQ(report->StudyAttribute.AccessionNumber() + " " + report->StudyAttribute.StudyID(),
            made);
}

// Two stations that send each other everything would do so for ever.
TEST_F(ImportStudyRowsTest, AnImageThatComesBackIsSentToNobodyAgain) {
  // The rule sends everything to one station, whose title is WARD. It is the receiver here, and
  // below it is a sender too.
  for (const char* sql :
       {"INSERT INTO SERVICELIST (SERVICEID, SERVICENAME, AETITLE) VALUES (7, 'Ward', 'WARD')",
        "INSERT INTO ROUTINGLIST (RULEID) VALUES ('All')",
        "INSERT INTO ROUTINGDESTINATIONMAP (RULEID, DESTINATIONNAME, DESTINATIONTYPE)"
        " VALUES ('All', 'Ward', 0)"}) {
    DbStatement(connection_, sql).Execute();
  }
  auto object = MakeObject(1);
  // The object is imported and stored first, so that the copies below are repeats of one that is
  // there already.
  Import(*object);
  Store(*object);
  // The title is written in small letters here, though the list has WARD, and it has to be
  // recognized as the same station. It comes first because the queue isn't emptied between the
  // rounds, and an entry from SCANNER would still be there.
  for (const char* const sender : {"ward", "SCANNER"}) {
    rules_.station.AETitle = sender;
    // The repeated image is discarded with an exception in both rounds, so the queue is what tells
    // the two senders apart.
    EXPECT_THROW(Import(*MakeObject(1)), EDiscardObject);
    EXPECT_EQ(Rows("SELECT SENDERAETITLE FROM ROUTINGOBJECTQUEUE"),
              sender == std::string("SCANNER") ? "SCANNER" : "");
  }
}

}  // namespace
}  // namespace station
