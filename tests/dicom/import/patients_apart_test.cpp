// Whatever devices leave out or use twice, images stay with their own patients.

#include <algorithm>

#include "dicom/documents/sr.h"
#include "dicom/image/image.h"
#include "dicom/pstate/presentation_state.h"
#include "tests/dicom/import/import_rows.h"

namespace station {
namespace {

// The tests share one pattern: import an image, change the rows by SQL as a correction at the
// station would, import later images that still carry the old data, and compare who owns what.
// Import writes the identity it settled on back into the object, so many checks read the object
// after the call, and an image to be sent again has to be built anew.
class PatientsApartTest : public ImportRowsTest {
 protected:
  // An image of another patient, which may use Anna Gruen's UIDs again.
  static std::shared_ptr<TZRDicomObject> MakeHubers(int number) {
    // Study, series and object UIDs stay as MakeObject sets them, so these images collide with
    // Anna Gruen's study 1.2.3 unless a test changes the UIDs. Only the patient's data and the
    // accession number tell the two apart.
    auto object = MakeObject(number);
    object->PatientAttribute.PatientID = "P9";
    object->PatientAttribute.PatientsName = "HUBER^KARL";
    object->PatientAttribute.PatientsBirthDate = "19500101";
    object->StudyAttribute.AccessionNumber = "B9";
    return object;
  }

  // A second exam of the same man. Study, series and accession number all differ from those of
  // MakeHubers, so only his ID, name and birth date can lead it to his record.
  static std::shared_ptr<TZRDicomObject> MakeHubersNext(int number) {
    auto object = MakeHubers(number);
    object->StudyAttribute.StudyInstanceUID = "1.9";
    object->StudyAttribute.AccessionNumber = "B10";
    object->SeriesAttribute.SeriesInstanceUID = "1.9.1";
    return object;
  }

  // Every patient with the numbers of studies, series and objects.
  std::string Owners() {
    // The left joins keep patients who have lost their studies, shown as "0 0 0". DISTINCT is
    // needed because the joins repeat a study for each of its series and objects. Grouping is by
    // ID and family name, so two records that agree in both would merge into one entry; tests
    // where that could hide a mistake count rows themselves.
    return Rows(
        "SELECT P.PATIENTID, COALESCE(P.FAMILYNAME, '?'), COUNT(DISTINCT S.INTERNALSTUDYID),"
        " COUNT(DISTINCT G.SERIESINSTANCEUID), COUNT(O.SOPINSTANCEUID) FROM PATIENTMODULE P"
        " LEFT JOIN PATIENTSTUDY S ON S.INTERNALPATIENTID = P.INTERNALPATIENTID"
        " LEFT JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID"
        " LEFT JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
        " GROUP BY 1, 2 ORDER BY 1, 2");
  }
};

// With no study UID, series UID or accession number, the patient is the main thing left to group
// by. Images of one patient must still share one study and one series, and those of different
// patients must not.
TEST_F(PatientsApartTest, WithoutStudyAndSeriesUIDs) {
  const auto make = [](int number, const std::string& id, const std::string& name) {
    auto object = MakeObject(number);
    object->PatientAttribute.PatientID = id;
    object->PatientAttribute.PatientsName = name;
    object->StudyAttribute.StudyInstanceUID = "";
    object->StudyAttribute.AccessionNumber = "";
    object->SeriesAttribute.SeriesInstanceUID = "";
    return object;
  };
  // The patients take turns: numbers 0, 3 and 6 are PA's, 1, 4 and 7 are PB's, 2, 5 and 8 are
  // PC's. An import that simply went on with the last study would mix them.
  for (int number = 0; number < 9; ++number) {
    const std::string patient(1, static_cast<char>('A' + number % 3));
    Import(*make(number, "P" + patient, patient));
  }
  EXPECT_EQ(Owners(), "PA A 1 1 3; PB B 1 1 3; PC C 1 1 3");

  // Nobody knows whether these are of one person.
  Import(*make(20, "", ""));
  // Two missing names are no match. Merging these two images would give one row without a family
  // name instead of the expected two.
  Import(*make(21, "", ""));
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM PATIENTMODULE WHERE FAMILYNAME IS NULL"), "2");

  // The first import of image 0 stored no file, so sending it again is still accepted. Once Store
  // has written the file, the next copy must be refused. That copy is made anew, with empty UIDs,
  // so it has to be recognised without them.
  auto again = make(0, "PA", "A");
  Import(*again);
  Store(*again);
  EXPECT_THROW(Import(*make(0, "PA", "A")), EDiscardObject) << "is known when it is sent again";
}

TEST_F(PatientsApartTest, WhomNobodyKnewWhenTheyCame) {
  // The tens of the number choose the study: 10 and 11 give 1.2.1, while 20 gives 1.2.2. ID and
  // name are the same placeholders on both nights and prove nothing about the person.
  const auto scan = [&](int night) {
    auto object = MakeObject(night);
    object->PatientAttribute.PatientID = "ER";
    object->PatientAttribute.PatientsName = "UNKNOWN^UNKNOWN";
    object->PatientAttribute.PatientsBirthDate = "";
    object->StudyAttribute.StudyInstanceUID = "1.2." + std::to_string(night / 10);
    object->StudyAttribute.AccessionNumber = "";
    object->SeriesAttribute.SeriesInstanceUID = object->StudyAttribute.StudyInstanceUID() + ".1";
    Import(*object);
  };
  scan(10);
  // No WHERE is needed, as the first scan has left a single patient. The ID changes along with the
  // name, so nothing in the patient's data of scan 11 matches this record any more, and the study
  // UID has to lead there.
  DbStatement(connection_,
              "UPDATE PATIENTMODULE SET PATIENTID = 'P7', FAMILYNAME = 'MAIER', GIVENNAME = 'EVA'")
      .Execute();
  scan(11);  // late
  scan(20);  // somebody else, the next night
  // Scan 11 follows study 1.2.1 to P7. Scan 20 shares just the placeholders and must open a record
  // of its own, since P7 is no longer the unknown patient.
  EXPECT_EQ(Owners(), "ER UNKNOWN 1 1 1; P7 MAIER 1 1 2");
}

TEST_F(PatientsApartTest, WhoseIDTheStationMade) {
  auto unknown = MakeObject(1);
  unknown->PatientAttribute.PatientID = "";
  unknown->PatientAttribute.IssuerOfPatientID = "";
  unknown->PatientAttribute.PatientsName = "";
  Import(*unknown);
  // Import has filled the empty ID in the object. The test takes the number from there because it
  // can't know beforehand which one the station gives.
  const std::string id = unknown->PatientAttribute.PatientID();
  EXPECT_NE(id, "");

  // Another device happens to use the very ID that the station made up. The first record has no
  // name that could contradict, yet the equal ID must not pass it on to Smith.
  auto smith = MakeHubers(2);
  smith->PatientAttribute.PatientID = id;
  smith->PatientAttribute.IssuerOfPatientID = "";
  smith->PatientAttribute.PatientsName = "SMITH^JOHN";
  smith->StudyAttribute.StudyInstanceUID = "1.2.9";
  smith->SeriesAttribute.SeriesInstanceUID = "1.2.9.1";
  Import(*smith);
  EXPECT_EQ(smith->PatientAttribute.PatientsName(), "SMITH^JOHN");
  // Both records bear the same ID, so Owners keeps them apart by family name alone. The nameless
  // one shows as "?", which sorts before SMITH.
  EXPECT_EQ(Owners(), id + " ? 1 1 1; " + id + " SMITH 1 1 1");
}

// Huber's images carry Anna Gruen's study and series UIDs. The station has to give his study
// another UID and find that same study again for his second image, which the count "1 1 2" proves.
TEST_F(PatientsApartTest, WhoseStudiesAndSeriesHaveTheSameUIDs) {
  Import(*MakeObject(1));
  for (const int number : {11, 12}) {
    auto object = MakeHubers(number);
    Import(*object);
    EXPECT_EQ(object->PatientAttribute.PatientsName(), "HUBER^KARL");
    EXPECT_NE(object->StudyAttribute.StudyInstanceUID(), "1.2.3");
    // The file is what makes the later imports of 11 and 12 throw, as an image without a stored
    // copy would be taken again.
    Store(*object);
  }
  EXPECT_EQ(Owners(), "P1 GRUEN 1 1 1; P9 HUBER 1 1 2");
  // The patient's own ID stays, also where other stations get the studies.
  EXPECT_EQ(Rows("SELECT NEWPATIENTID, CONFLICTINGPATIENTID, PATIENTIDCHANGED FROM CONFLICTTABLE"),
            "P9 P1 N");
  EXPECT_THROW(Import(*MakeHubers(11)), EDiscardObject) << "is known when it is sent again";
  // With her study gone, UID 1.2.3 is free again. Image 12 must still be found in the study with
  // the replaced UID, or it would be stored a second time under the UID it was sent with.
  DbStatement(connection_, "DELETE FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.3'").Execute();
  EXPECT_THROW(Import(*MakeHubers(12)), EDiscardObject) << "also when the other study is gone";
}

// Whom the user at the device has chosen first by mistake, such as the mother of the same name.
TEST_F(PatientsApartTest, WhoseNamesakeHadTheUIDsFirst) {
  // Study, series and accession number are the same for all three. The first two people differ in
  // ID and in the last part of the name, A against B; the third has no such suffix and differs by
  // ID and birth date.
  const struct {
    const char *id, *name, *birth_date;
  } people[] = {{"P1", "GRUEN^ANNA^^^A", "19700131"},
                {"P7", "GRUEN^ANNA^^^B", "19700131"},
                {"P8", "GRUEN^ANNA", "19990909"}};
  int number = 0;
  for (const auto& [id, name, birth_date] : people) {
    auto object = MakeNewerObject(++number);
    object->PatientAttribute.PatientID = id;
    object->PatientAttribute.PatientsName = name;
    object->PatientAttribute.PatientsBirthDate = birth_date;
    Import(*object);
  }
  EXPECT_EQ(Owners(), "P1 GRUEN 1 1 1; P7 GRUEN 1 1 1; P8 GRUEN 1 1 1");
}

// A device may tell no birth date, and one twin may have come without an ID.
TEST_F(PatientsApartTest, WhoHaveExamsOfTheirOwn) {
  // Image 3 names study 1.1 of the first Anna, but its ID P2 belongs to the second, so it goes to
  // her in spite of the study UID. Image 6 names study 1.3 of Lea, who came without an ID; Leah's
  // P4 is already known with another given name, so it goes to Leah.
  const struct {
    const char *id, *name, *birth_date, *study;
  } images[] = {{"P1", "GRUEN^ANNA", "19700131", "1.1"}, {"P2", "GRUEN^ANNA", "19990909", "1.2"},
                {"P2", "GRUEN^ANNA", "", "1.1"},         {"", "HUBER^LEA", "19630306", "1.3"},
                {"P4", "HUBER^LEAH", "19630306", "1.4"}, {"P4", "HUBER^LEAH", "19630306", "1.3"}};
  int number = 0;
  for (const auto& [id, name, birth_date, study] : images) {
    auto object = MakeObject(++number);
    object->PatientAttribute.PatientID = id;
    object->PatientAttribute.PatientsName = name;
    object->PatientAttribute.PatientsBirthDate = birth_date;
    object->StudyAttribute.StudyInstanceUID = study;
    object->StudyAttribute.AccessionNumber = "";
    // Each image has a series of its own, for example 1.1.3 for the third, so counting series
    // below counts images.
    object->SeriesAttribute.SeriesInstanceUID = study + std::string(".") + std::to_string(number);
    Import(*object);
  }
  // Given name and birth date are selected because family names and IDs would not show what
  // matters here: both Annas are GRUEN and both twins HUBER.
  EXPECT_EQ(Rows("SELECT P.GIVENNAME, P.BIRTHDATE, COUNT(*) FROM PATIENTMODULE P"
                 " JOIN PATIENTSTUDY S ON S.INTERNALPATIENTID = P.INTERNALPATIENTID"
                 " JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID"
                 " GROUP BY 1, 2 ORDER BY 1, 2"),
            "ANNA 1970-01-31 00:00 1; ANNA 1999-09-09 00:00 2;"
            " LEA 1963-03-06 00:00 1; LEAH 1963-03-06 00:00 2");
}

// A user who forgets to begin a new exam types the next patient's name over the last one's.
TEST_F(PatientsApartTest, WithoutIDsInOneExam) {
  // All five come with the same study and series UIDs and no ID, so name and birth date decide.
  // The second HUBER^KARL must return to the record of the first. The bare GRUEN contradicts
  // nothing known of Anna and joins her, which makes two images each for GRUEN and HUBER and one
  // for MAIER.
  const std::pair<const char*, const char*> people[] = {{"GRUEN^ANNA", "19700131"},
                                                        {"HUBER^KARL", "19500101"},
                                                        {"MAIER^EVA", "19600202"},
                                                        {"HUBER^KARL", "19500101"},
                                                        {"GRUEN", ""}};
  int number = 0;
  for (const auto& [name, birth_date] : people) {
    auto object = MakeObject(++number);
    object->PatientAttribute.PatientID = "";
    object->PatientAttribute.PatientsName = name;
    object->PatientAttribute.PatientsBirthDate = birth_date;
    object->StudyAttribute.AccessionNumber = "";
    Import(*object);
  }
  EXPECT_EQ(Rows("SELECT P.FAMILYNAME, COUNT(*) FROM PATIENTMODULE P"
                 " JOIN PATIENTSTUDY S ON S.INTERNALPATIENTID = P.INTERNALPATIENTID"
                 " JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID"
                 " JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
                 " GROUP BY 1 ORDER BY 1"),
            "GRUEN 2; HUBER 2; MAIER 1");
}

TEST_F(PatientsApartTest, ButNotFromAStudyThatWasGivenToThem) {
  Import(*MakeHubers(1));
  DbStatement(connection_,
              "INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME)"
              " VALUES ('P7', 'CLINIC', 'MAIER', 'EVA')")
      .Execute();
  // There is one study so far, so no WHERE is needed. From here on the study belongs to P7, while
  // the device goes on sending Huber's name and ID.
  DbStatement(connection_,
              "UPDATE PATIENTSTUDY SET INTERNALPATIENTID ="
              " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P7')")
      .Execute();
  for (const int number : {2, 3}) {
    auto late = MakeHubers(number);
    // Whether or not it is newer than what the station knows of her, it tells nothing of her.
    if (number == 3) late->SeriesObjectAttribute.InstanceCreationDate = "20991231";
    // The study's present owner outweighs the patient data in the image, and the object itself is
    // rewritten to match, as the next check shows.
    Import(*late);
    EXPECT_EQ(late->PatientAttribute.PatientsName(), "MAIER^EVA");
  }
  // Huber's record stays, though it has nothing left. An import that trusted the ID P9 would have
  // put the late images back there.
  EXPECT_EQ(Owners(), "P7 MAIER 1 1 3; P9 HUBER 0 0 0");
  // P7 was inserted without sex and birth date. Both must stay empty even after image 3 with its
  // date of 2099, because the values in these images are Huber's.
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM PATIENTMODULE WHERE PATIENTID = 'P7' AND SEX IS NULL"
                 " AND BIRTHDATE IS NULL"),
            "1");
}

// The device still has the ID that was corrected before it began the exam.
TEST_F(PatientsApartTest, LateImagesUnderAnOldIDFollowTheirStudyToAnotherPatient) {
  Import(*MakeHubers(1));
  DbStatement(connection_, "UPDATE PATIENTMODULE SET PATIENTID = 'P10'").Execute();
  // This comes under P9, which no record bears any more. It must find the record that is now P10
  // and not make a new P9; otherwise Owners below would list a P9 HUBER as well.
  Import(*MakeHubersNext(2));
  for (const char* sql :
       {"INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME)"
        " VALUES ('P7', 'CLINIC', 'MAIER', 'EVA')",
        "UPDATE PATIENTSTUDY SET INTERNALPATIENTID ="
        " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P7')"
        " WHERE STUDYINSTANCEUID = '1.9'"}) {
    DbStatement(connection_, sql).Execute();
  }
  Import(*MakeHubersNext(3));
  EXPECT_EQ(Owners(), "P10 HUBER 1 1 1; P7 MAIER 1 1 2");

  // Now the device learns an ID that does exist. A direct match of P11 must not beat the study
  // either: image 4 belongs to study 1.9, which was given to P7.
  DbStatement(connection_, "UPDATE PATIENTMODULE SET PATIENTID = 'P11' WHERE PATIENTID = 'P10'")
      .Execute();
  auto under_new_id = MakeHubersNext(4);
  under_new_id->PatientAttribute.PatientID = "P11";
  Import(*under_new_id);
  EXPECT_EQ(Owners(), "P11 HUBER 1 1 1; P7 MAIER 1 1 3");
}

// Another clinic still has the patient's old ID, but heard of the marriage.
TEST_F(PatientsApartTest, ButNotFromTheirOwnRecordAfterTheyGotAnotherNameAndID) {
  Import(*MakeHubers(1));
  DbStatement(connection_, "UPDATE PATIENTMODULE SET PATIENTID = 'P10', FAMILYNAME = 'MAIER'")
      .Execute();
  // The old ID P9 comes with the new name. Study, series and accession number are new too, so no
  // study can lead to the record; the former ID together with the present name and birth date must
  // do it.
  auto next_exam = MakeHubersNext(2);
  next_exam->PatientAttribute.PatientsName = "MAIER^KARL";
  Import(*next_exam);
  EXPECT_EQ(Owners(), "P10 MAIER 2 2 2");

  // The name that somebody has left behind may come with the ID of today.
  DbStatement(connection_, "UPDATE PATIENTMODULE SET PATIENTID = 'P11', FAMILYNAME = 'WEBER'")
      .Execute();
  // The reverse case: today's ID P11 with the former name MAIER, and no birth date to help. A
  // different family name alone must not split off a second patient here.
  auto last_exam = MakeHubers(3);
  last_exam->PatientAttribute.PatientID = "P11";
  last_exam->PatientAttribute.PatientsName = "MAIER^KARL";
  last_exam->PatientAttribute.PatientsBirthDate = "";
  last_exam->StudyAttribute.StudyInstanceUID = "1.10";
  last_exam->StudyAttribute.AccessionNumber = "B11";
  last_exam->SeriesAttribute.SeriesInstanceUID = "1.10.1";
  Import(*last_exam);
  // One row proves that all three exams ended in one record; a second patient would appear as
  // another ID after a semicolon.
  EXPECT_EQ(Rows("SELECT PATIENTID FROM PATIENTMODULE"), "P11");
}

// Nobody knew the ID, and whom the exam was told of was somebody else.
TEST_F(PatientsApartTest, ButNotFromAStudyThatCameWithoutAnIDAndWasGivenToThem) {
  // The first round has no birth date to compare. In the second, Huber's date openly contradicts
  // Maier's 1980-02-02, and the late images must follow the study all the same.
  for (const bool has_birth_date : {false, true}) {
    const std::string study = has_birth_date ? "1.8" : "1.9";
    const auto make = [&](int number) {
      // The second round uses numbers 11 to 13, so its images are new objects and not repeats of 1
      // to 3 from the first.
      auto object = MakeHubers(number + (has_birth_date ? 10 : 0));
      object->PatientAttribute.PatientID = "";
      if (!has_birth_date) object->PatientAttribute.PatientsBirthDate = "";
      object->StudyAttribute.StudyInstanceUID = study;
      object->StudyAttribute.AccessionNumber = "";
      object->SeriesAttribute.SeriesInstanceUID = study + ".1";
      return object;
    };
    Import(*make(1));
    // MATCHING lets the second round update the P7 of the first instead of adding another. With
    // two such rows the subselect in the next statement would fail for returning more than one.
    for (const std::string& sql :
         {std::string("UPDATE OR INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID,"
                      " FAMILYNAME, GIVENNAME, BIRTHDATE) VALUES ('P7', 'CLINIC', 'MAIER', 'EVA',"
                      " '1980-02-02') MATCHING (PATIENTID)"),
          "UPDATE PATIENTSTUDY SET INTERNALPATIENTID ="
          " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P7')"
          " WHERE STUDYINSTANCEUID = '" +
              study + "'"}) {
      DbStatement(connection_, sql).Execute();
    }
    for (const int number : {2, 3}) {
      auto late = make(number);
      // For the last image Huber's own record is removed as well, so the name in the image leads
      // nowhere and only the study is left to tell whose it is. The late creation date must not
      // make his data win.
      if (number == 3) {
        late->SeriesObjectAttribute.InstanceCreationDate = "20991231";
        DbStatement(connection_, "DELETE FROM PATIENTMODULE WHERE FAMILYNAME = 'HUBER'").Execute();
      }
      Import(*late);
      EXPECT_EQ(late->PatientAttribute.PatientsName(), "MAIER^EVA") << has_birth_date << number;
    }
  }
  // Two rounds with one study, one series and three images each. No HUBER is left, so the third
  // image of a round has not made a record for him again.
  EXPECT_EQ(Owners(), "P7 MAIER 2 2 6");
}

// The device has not heard that his ID is hers now, and uses the UIDs of his exam again.
TEST_F(PatientsApartTest, WhoHadTheSameIDOneAfterTheOther) {
  Import(*MakeHubers(1));
  // P9 passes from Huber, who becomes P10, to Maier. An image with P9 now has to be sorted by
  // name: Huber's to his former ID, Maier's to her present one.
  for (const char* sql :
       {"UPDATE PATIENTMODULE SET PATIENTID = 'P10'",
        "INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME)"
        " VALUES ('P9', 'CLINIC', 'MAIER', 'EVA')"}) {
    DbStatement(connection_, sql).Execute();
  }
  Import(*MakeHubersNext(2));
  auto his = MakeHubersNext(3);
  // The value holds three parts separated by backslashes: the name, an empty one and the severity.
  // It must end as one allergy row with the name IODINE.
  his->PatientAttribute.ContrastAllergies = "IODINE\\\\severe";
  Import(*his);
  EXPECT_EQ(Rows("SELECT ALLERGYNAME FROM PATIENTALLERGIES"), "IODINE");
  // She arrives with study 1.9 and series 1.9.1, which already belong to Huber's second exam. Name
  // and birth date keep her out of it, so the station holds three images of his and one of hers.
  auto hers = MakeHubersNext(4);
  hers->PatientAttribute.PatientsName = "MAIER^EVA";
  hers->PatientAttribute.PatientsBirthDate = "19600202";
  Import(*hers);
  EXPECT_EQ(Owners(), "P10 HUBER 2 2 3; P9 MAIER 1 1 1");
}

TEST_F(PatientsApartTest, NamesakesWithTheSameOldID) {
  // The first image tells no birth date, so the 1980 entered below is what sets this Huber apart
  // from the one born in 1950 who comes next.
  auto first = MakeHubers(1);
  first->PatientAttribute.PatientsBirthDate = "";
  Import(*first);
  DbStatement(connection_, "UPDATE PATIENTMODULE SET PATIENTID = 'P10'").Execute();
  DbStatement(connection_, "UPDATE PATIENTMODULE SET BIRTHDATE = '1980-02-02'").Execute();
  // This Huber was born in 1950, so the former ID P9 and the equal name are not enough to make him
  // the man who is now P10. He gets a record with the ID P9.
  Import(*MakeHubersNext(2));
  EXPECT_EQ(Owners(), "P10 HUBER 1 1 1; P9 HUBER 1 1 1");

  // Now a record with the ID P9 exists, but the birth date 1980 fits the other man. The former ID
  // with the right date must win over the present ID with the wrong one.
  auto next_exam = MakeHubers(3);
  next_exam->PatientAttribute.PatientsBirthDate = "19800202";
  next_exam->StudyAttribute.StudyInstanceUID = "1.10";
  next_exam->StudyAttribute.AccessionNumber = "B11";
  next_exam->SeriesAttribute.SeriesInstanceUID = "1.10.1";
  Import(*next_exam);
  EXPECT_EQ(Owners(), "P10 HUBER 2 2 2; P9 HUBER 1 1 1");
}

// The device has given his exam her ID. It is Eva Maier's, and then turns out to be hers after all.
TEST_F(PatientsApartTest, LateImagesUnderSomebodyElsesIDFollowTheirStudyToAnotherPatient) {
  Import(*MakeObject(1));
  DbStatement(connection_,
              "INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME)"
              " VALUES ('P7', 'CLINIC', 'MAIER', 'EVA')")
      .Execute();
  int number = 1;
  // Each call sends the next image of study 1.9 under Anna Gruen's ID P1 but with Huber's name.
  // The creation date lies ahead, so the image counts as newer than what is stored, and still must
  // not change the owner.
  const auto import_next = [&] {
    auto object = MakeHubersNext(++number);
    object->PatientAttribute.PatientID = "P1";
    object->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
    Import(*object);
  };
  import_next();
  // The study is given first to Maier and then to Gruen. After each move one more image must
  // follow, also when the new owner is the one whose ID was wrong at first.
  for (const char* owner : {"P7", "P1"}) {
    DbStatement(connection_,
                "UPDATE PATIENTSTUDY SET INTERNALPATIENTID = (SELECT INTERNALPATIENTID"
                " FROM PATIENTMODULE WHERE PATIENTID = :OWNER) WHERE STUDYINSTANCEUID = '1.9'")
        .Execute({{"OWNER", owner}});
    import_next();
    // Asking for anything but 1.2.3 would also show a second study made by mistake. The update
    // sets INTERNALPATIENTID, yet PATIENTID is read, so the test relies on the database keeping
    // both in step.
    EXPECT_EQ(Rows("SELECT PATIENTID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID <> '1.2.3'"), owner);
  }
  // Gruen ends with her own image and Huber's three. His empty record bears the number 3 as its
  // ID, since P1 was hers.
  EXPECT_EQ(Owners(), "3 HUBER 0 0 0; P1 GRUEN 2 2 4; P7 MAIER 0 0 0");
}

// The exam was begun under the last patient's name, and its first series given to the right one.
TEST_F(PatientsApartTest, LateImagesFollowTheirSeriesToAnotherPatient) {
  auto first = MakeObject(1);
  Import(*first);
  Store(*first);
  // Only the series moves; study 1.2.3 stays with Gruen. The rows are linked by UIDs and IDs here,
  // while Owners joins the internal numbers, so the database has to fill those in.
  for (const char* sql :
       {"INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME)"
        " VALUES ('P7', 'CLINIC', 'MAIER', 'EVA')",
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID, "
        "STUDYDESCRIPTION)"
        " VALUES ('1.7', 'P7', 'CLINIC', 'Knee')",
        "UPDATE GENERALSERIES SET STUDYINSTANCEUID = '1.7'"}) {
    DbStatement(connection_, sql).Execute();
  }
  // These cover a new image, one with newer data, and a newer version of the image that was stored
  // before the move. The last replaces its predecessor, so P7 ends with three objects and not
  // four.
  for (const auto& late : {MakeObject(2), MakeNewerObject(3), MakeNewerObject(1)}) {
    Import(*late);
    EXPECT_EQ(late->PatientAttribute.PatientsName(), "MAIER^EVA");
    EXPECT_EQ(late->StudyAttribute.StudyInstanceUID(), "1.7");
  }
  // Another series of the same exam was never moved. It must stay in study 1.2.3 with Gruen, so
  // the rule holds for the series and not for the study it came from.
  auto other_series = MakeObject(4);
  other_series->SeriesAttribute.SeriesInstanceUID = "1.2.3.2";
  Import(*other_series);
  EXPECT_EQ(Owners(), "P1 GRUEN 1 1 1; P7 MAIER 1 1 3");
  // The description of Maier's study must survive. Late images still describe the exam they were
  // taken in, and that text does not belong here.
  EXPECT_EQ(Rows("SELECT STUDYDESCRIPTION FROM PATIENTSTUDY WHERE PATIENTID = 'P7'"), "Knee");
}

// The reader had the images open before they were given to the right patient.
TEST_F(PatientsApartTest, WhatIsDrawnLateFollowsItsImagesToAnotherPatient) {
  Import(*MakeObject(1));
  for (const char* sql :
       {"INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME)"
        " VALUES ('P7', 'CLINIC', 'MAIER', 'EVA')",
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID)"
        " VALUES ('1.7', 'P7', 'CLINIC')",
        "UPDATE GENERALSERIES SET STUDYINSTANCEUID = '1.7'"}) {
    DbStatement(connection_, sql).Execute();
  }
  // A fresh MakeObject stands for the copy the reader still has open, with the old study and
  // patient. The state made from it inherits both, so Import can learn the right owner only from
  // the image that the state refers to.
  const auto draw = [&] {
    const auto image = MakeObject(1);
    // Tags 0028,0010 and 0028,0011 are the rows and columns of the image, set so that the state is
    // made from a picture of 64 by 64.
    for (const std::uint16_t size : {0x0010, 0x0011}) {
      image->DicomInfo().SetTagUint16({0x0028, size}, 64);
    }
    const auto state = TZRDicomPS::CreateFromImage(dynamic_cast<TZRDicomImage&>(*image));
    Import(*state);
    return state->StudyAttribute.StudyInstanceUID() + ' ' + state->PatientAttribute.PatientsName();
  };
  EXPECT_EQ(draw(), "1.7 MAIER^EVA");
  // Without the old study, the second state names a study UID that no longer exists. It must not
  // bring that study back for Gruen.
  DbStatement(connection_, "DELETE FROM PATIENTSTUDY WHERE STUDYINSTANCEUID <> '1.7'").Execute();
  EXPECT_EQ(draw(), "1.7 MAIER^EVA");
  // Maier has three series: that of the image and one for each of the two states.
  EXPECT_EQ(Owners(), "P1 GRUEN 0 0 0; P7 MAIER 1 3 3");
}

// A reader's states may be one series, though one of its images is somebody else's by now.
TEST_F(PatientsApartTest, EachDrawingAndSelectionOfASeriesFollowsItsOwnImage) {
  Import(*MakeObject(1));
  const auto staying = MakeObject(2);
  staying->SeriesAttribute.SeriesInstanceUID = "1.2.3.2";
  Import(*staying);
  for (const char* sql :
       {"INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME)"
        " VALUES ('P7', 'CLINIC', 'MAIER', 'EVA')",
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID)"
        " VALUES ('1.7', 'P7', 'CLINIC')",
        "UPDATE GENERALSERIES SET STUDYINSTANCEUID = '1.7' WHERE SERIESINSTANCEUID = '1.2.3.1'"}) {
    DbStatement(connection_, sql).Execute();
  }
  int number = 0;
  // The document is turned to bytes before the first import, so both arrivals are as sent, without
  // what Import changes in an object. The second may be skipped or accepted; the answer is the
  // study of that one object UID, so a copy in another study would show.
  const auto import = [&](TZRDicomObject& document, const std::string& series) {
    document.SeriesAttribute.SeriesInstanceUID = series;
    document.SeriesObjectAttribute.SetSOPInstanceUID("1.2.3.99." + std::to_string(++number));
    const Binary bytes = document.ToBytes();
    for (int time = 0; time < 2; ++time) {  // again after an answer that got lost
      const auto arrived = ReadDicomObject(std::span(bytes));
      try {
        Import(*arrived);
      } catch (const ESkipObject&) {
      }
    }
    return Rows(
        "SELECT STUDYINSTANCEUID FROM SERIESOBJECTS JOIN GENERALSERIES"
        " USING (SERIESINSTANCEUID) WHERE SOPINSTANCEUID = '1.2.3.99." +
        std::to_string(number) + "'");
  };
  const auto draw = [&](const std::string& series) {
    const auto image = MakeObject(1);
    image->SeriesAttribute.SeriesInstanceUID = series;
    for (const std::uint16_t size : {0x0010, 0x0011}) {
      image->DicomInfo().SetTagUint16({0x0028, size}, 64);
    }
    return import(*TZRDicomPS::CreateFromImage(dynamic_cast<TZRDicomImage&>(*image)), "1.2.3.98");
  };
  // The selection itself names Gruen's study. The series of the image it selects appears only in
  // the evidence reference, and that has to decide the owner.
  const auto select = [&](const std::string& series) {
    const auto selection = CreateNewKO({"P1", "CLINIC", "1.2.3", "1.2.3.97", ""});
    selection->PatientAttribute.PatientsName = "GRUEN^ANNA";
    selection->SRAttribute.AddReference(ReferenceList::CurrentRequestedProcedureEvidence,
                                        {"1.2.3", series, kCT, series + ".1"});
    return import(*selection, "1.2.3.97");
  };
  for (int time = 0; time < 3; ++time) {
    EXPECT_EQ(draw("1.2.3.1"), "1.7");
    EXPECT_EQ(draw("1.2.3.2"), "1.2.3");
    EXPECT_EQ(select("1.2.3.1"), "1.7");
    EXPECT_EQ(select("1.2.3.2"), "1.2.3");
  }
  // For each patient: one image, three states and three selections make seven objects in three
  // series.
  EXPECT_EQ(Owners(), "P1 GRUEN 1 3 7; P7 MAIER 1 3 7");
}

TEST_F(PatientsApartTest, LateImagesOfAMovedSeriesChangeNothingOfItsPatient) {
  Import(*MakeObject(1));
  // P7 has the same name as the sender's patient but no birth date. The equal name makes it
  // tempting to complete the record from the late images, which is what must not happen.
  for (const char* sql :
       {"INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME)"
        " VALUES ('P7', 'CLINIC', 'GRUEN', 'ANNA')",
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID)"
        " VALUES ('1.7', 'P7', 'CLINIC')",
        "UPDATE GENERALSERIES SET STUDYINSTANCEUID = '1.7'"}) {
    DbStatement(connection_, sql).Execute();
  }
  Import(*MakeNewerObject(2));
  // Here the patient's data fit nobody, so the series alone can lead the image to P7.
  auto without_id = MakeNewerObject(3);
  without_id->PatientAttribute.PatientID = "";
  without_id->PatientAttribute.PatientsName = "UNKNOWN^FEMALE";
  Import(*without_id);
  EXPECT_EQ(Owners(), "P1 GRUEN 1 0 0; P7 GRUEN 1 1 3");
  // Rows shows an empty column as "-". The date the images bring must not be entered, since they
  // were sent for P1.
  EXPECT_EQ(Rows("SELECT BIRTHDATE FROM PATIENTMODULE WHERE PATIENTID = 'P7'"), "-");
}

// His series has a UID of its own here, as Anna Gruen's has that of the device.
TEST_F(PatientsApartTest, LateImagesFollowASeriesWhoseUIDWasTaken) {
  Import(*MakeObject(1));
  auto first = MakeHubers(11);
  Import(*first);
  Store(*first);
  // Import has replaced the study UID 1.2.3, which was Gruen's. The new one can't be foreseen, so
  // it is taken from the object for the statements below.
  const std::string study = first->StudyAttribute.StudyInstanceUID();
  DbStatement(connection_,
              "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALPATIENTID)"
              " SELECT '1.9', INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P9'")
      .Execute();
  DbStatement(connection_,
              "UPDATE GENERALSERIES SET STUDYINSTANCEUID = '1.9' WHERE STUDYINSTANCEUID = :STUDY")
      .Execute({{"STUDY", study}});
  // In the first round the study that Huber's series came from still exists, empty; in the second
  // it is deleted. The late images name UIDs that lead to Gruen's exam, and must find Huber's
  // moved series either way.
  for (const bool is_study_left : {true, false}) {
    auto newer = MakeHubers(11);
    newer->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
    for (const auto& late : {MakeHubers(is_study_left ? 12 : 13), newer}) {
      Import(*late);
      EXPECT_EQ(late->StudyAttribute.StudyInstanceUID(), "1.9");
    }
    // The plain copy of image 11 is older than the one just imported and must be refused, although
    // its series has another UID and another study by now.
    EXPECT_THROW(Import(*MakeHubers(11)), EDiscardObject);
    DbStatement(connection_, "DELETE FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = :STUDY")
        .Execute({{"STUDY", study}});
  }
  EXPECT_EQ(Owners(), "P1 GRUEN 1 1 1; P9 HUBER 1 1 3");
}

// The device uses its series UID again for an exam that was planned under a UID of the station.
TEST_F(PatientsApartTest, PlannedExamKeepsASeriesWhoseUIDWasTakenTogether) {
  Import(*MakeObject(1));
  // The plan bears the accession number B9, as do Huber's images, so they belong to study 2.1
  // although they name study 1.9. Their series UID is Gruen's, so it has to be replaced, and by
  // the same one for all three images.
  for (const char* sql :
       {"INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME)"
        " VALUES ('P9', 'CLINIC', 'HUBER', 'KARL')",
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, PATIENTID, ISSUEROFPATIENTID, ACCESSIONNUMBER)"
        " VALUES ('2.1', 'P9', 'CLINIC', 'B9')"}) {
    DbStatement(connection_, sql).Execute();
  }
  for (const int number : {11, 12, 13}) {
    auto object = MakeHubers(number);
    object->StudyAttribute.StudyInstanceUID = "1.9";
    Import(*object);
    EXPECT_EQ(object->StudyAttribute.StudyInstanceUID(), "2.1");
  }
  EXPECT_EQ(Owners(), "P1 GRUEN 1 1 1; P9 HUBER 1 1 3");
}

TEST_F(PatientsApartTest, WhomTwoDevicesNumberAlike) {
  // All six come with Gruen's ID P1. A different family name or given name makes it another
  // person, with or without a birth date. The initial A fits Anna, 19700113 is her date with two
  // digits swapped, and the last name has no Latin part that could contradict hers, so these three
  // are accepted as Gruen.
  const struct {
    const char *name, *birth_date;
    bool is_gruen;
  } cases[] = {{"HUBER^KARL", "19500101", false}, {"HUBER^KARL", "", false},
               {"GRUEN^KARL", "19500101", false}, {"GRUEN^A", "", true},
               {"GRUEN^ANNA", "19700113", true},  {"=\u7dd1^\u5b89\u5948", "19700131", true}};
  auto first = MakeObject(1);
  Import(*first);
  Store(*first);
  int number = 10;
  for (const auto& [name, birth_date, is_gruen] : cases) {
    auto object = MakeObject(++number);
    object->PatientAttribute.PatientsName = name;
    object->PatientAttribute.PatientsBirthDate = birth_date;
    object->StudyAttribute.StudyInstanceUID = "1.9." + std::to_string(number);
    object->SeriesAttribute.SeriesInstanceUID = "1.9.1." + std::to_string(number);
    Import(*object);
    // Each image names a study of its own but has the accession number of the first one. Ending in
    // 1.2.3 therefore shows that Import took the patient for Gruen; otherwise the number must not
    // join the exams.
    EXPECT_EQ(object->StudyAttribute.StudyInstanceUID() == "1.2.3", is_gruen)
        << name << ' ' << birth_date;
  }

  // The object UID is that of Gruen's stored image. Being newer, the image would normally replace
  // it, and here that would put Huber's picture in her exam, so Import has to refuse it with an
  // error.
  auto same_uid = MakeNewerObject(1);
  same_uid->PatientAttribute.PatientsName = "HUBER^KARL";
  same_uid->PatientAttribute.PatientsBirthDate = "19500101";
  same_uid->StudyAttribute.StudyInstanceUID = "1.9";
  same_uid->SeriesAttribute.SeriesInstanceUID = "1.9.1";
  EXPECT_THROW(Import(*same_uid), EDuplicateUID) << "would replace her image";
}

// The station numbers what comes without an accession number, and what it plans.
TEST_F(PatientsApartTest, ExamsWithTheNumberThatTheStationMade) {
  const auto make = [](int number, const std::string& study, const std::string& accession_number) {
    auto object = MakeObject(number);
    object->StudyAttribute.StudyInstanceUID = study;
    object->SeriesAttribute.SeriesInstanceUID = study + ".1";
    object->StudyAttribute.AccessionNumber = accession_number;
    return object;
  };
  auto first = make(1, "1.1", "");
  Import(*first);
  // The number was made by the station for study 1.1, and another device happens to send it. Equal
  // numbers normally join exams, but one that the station made for an exam without any must not.
  auto second = make(2, "1.2", first->StudyAttribute.AccessionNumber());
  Import(*second);
  EXPECT_EQ(second->StudyAttribute.StudyInstanceUID(), "1.2");

  // The order gets no accession number here; the database assigns one, which is read back below.
  // Unlike the number above, this one was given out with a plan, so images that carry it do belong
  // to study 1.3.
  DbStatement(connection_,
              "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALPATIENTID, ORDERDATETIME)"
              " SELECT '1.3', INTERNALPATIENTID, LOCALTIMESTAMP FROM PATIENTMODULE")
      .Execute();
  const std::string planned =
      Rows("SELECT ACCESSIONNUMBER FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.3'");
  for (const int number : {3, 4, 5}) {  // the last one from another session of the device
    auto object = make(number, number < 5 ? "1.4" : "1.5", planned);
    Import(*object);
    EXPECT_EQ(object->StudyAttribute.StudyInstanceUID(), "1.3");
  }
}

TEST_F(PatientsApartTest, ExamsOfOtherTimesWithTheSameNumberOrSeriesUID) {
  // The number is the same throughout, so time decides: three days later still joins 1.2.3, while
  // half a year later is a new exam, 1.5. Image 4 uses series UID 1.1 of the first exam again and
  // must stay in 1.5, where image 5 has to join it.
  const struct {
    const char *study, *day, *series, *stored_study;
  } images[] = {{"1.2.3", "20200131", "1.1", "1.2.3"},
                {"1.4", "20200203", "1.2", "1.2.3"},  // delayed
                {"1.5", "20200801", "1.3", "1.5"},
                {"1.5", "20200801", "1.1", "1.5"},
                {"1.5", "20200801", "1.1", "1.5"}};
  int number = 0;
  for (const auto& [study, day, series, stored_study] : images) {
    auto object = MakeObject(++number);
    object->StudyAttribute.StudyInstanceUID = study;
    object->StudyAttribute.StudyDate = day;
    object->SeriesAttribute.SeriesInstanceUID = series;
    object->SeriesAttribute.SeriesDate = day;
    object->SeriesAttribute.SeriesTime = "101500";
    Import(*object);
    EXPECT_EQ(object->StudyAttribute.StudyInstanceUID(), stored_study) << number;
  }
  // Four series: 1.1 and 1.2 in the first study, 1.3 and the second use of 1.1 in the other.
  EXPECT_EQ(Owners(), "P1 GRUEN 2 4 5");
}

TEST_F(PatientsApartTest, ExamsOfADeviceThatWritesNoNumbers) {
  int exam = 0;
  // These are fillers and not numbers, so they must not join exams. Four images with four study
  // UIDs remain four studies.
  for (const char* const number : {"0", "0", "NONE", "NONE"}) {
    const auto object = MakeObject(++exam);
    object->StudyAttribute.StudyInstanceUID = "1.2." + std::to_string(exam);
    object->SeriesAttribute.SeriesInstanceUID = "1.2.0." + std::to_string(exam);
    object->StudyAttribute.AccessionNumber = number;
    Import(*object);
  }
  EXPECT_EQ(Owners(), "P1 GRUEN 4 4 4");
}

TEST_F(PatientsApartTest, ExamsWhoseLongNumbersBeginAlike) {
  // An accession number in DICOM has at most 16 characters, and these have 17 and differ in the
  // last. Comparing shortened values would make one exam of two, and the object must keep the
  // number in full.
  const std::string begin(16, '7');
  for (const int exam : {1, 2}) {
    auto object = MakeObject(exam);
    object->StudyAttribute.StudyInstanceUID = "1.2." + std::to_string(exam);
    object->SeriesAttribute.SeriesInstanceUID = "1.2.0." + std::to_string(exam);
    object->StudyAttribute.AccessionNumber = begin + std::to_string(exam);
    Import(*object);
    EXPECT_EQ(object->DicomInfo().GetTagStr({0x0008, 0x0050}), begin + std::to_string(exam));
  }
  EXPECT_EQ(Owners(), "P1 GRUEN 2 2 2");
}

TEST_F(PatientsApartTest, ObjectsKeepWhatTheDatabaseLacks) {
  const char* const kStored =
      "SELECT P.NOTES, P.BIRTHDATE, A.ALLERGYNAME, A.SEVERITY FROM PATIENTMODULE P"
      " LEFT JOIN PATIENTALLERGIES A ON A.INTERNALPATIENTID = P.INTERNALPATIENTID";
  const struct {
    const char* hl7_updated;
    ImportOptions options;
  } cases[] = {{"N", {}}, {"N", {.update_rows = false}}, {"Y", {}}};
  // An image that brings a birth date, an allergy and a comment must fill the gaps in a known
  // record. This holds also when rows are not to be updated and when the record is marked by HL7,
  // so the three cases expect the same.
  for (const auto& [hl7_updated, options] : cases) {
    auto first = MakeObject(1);
    first->PatientAttribute.PatientsBirthDate = "";
    Import(*first);
    DbStatement(connection_, "UPDATE PATIENTMODULE SET HL7UPDATED = :FLAG")
        .Execute({{"FLAG", hl7_updated}});
    auto object = MakeObject(2);
    auto& patient = object->PatientAttribute;
    patient.ContrastAllergies = "IODINE\\\\severe";
    patient.PatientComments = "Pacemaker";
    Import(*object, options);
    EXPECT_EQ(patient.ContrastAllergies(), "IODINE\\\\severe");
    EXPECT_EQ(patient.PatientComments(), "Pacemaker");
    EXPECT_EQ(patient.PatientsBirthDate(), "19700131");
    EXPECT_EQ(Rows(kStored), "Pacemaker 1970-01-31 00:00 IODINE severe");
    // The next case needs an empty start, or the record would already be complete. Studies go
    // before patients because they refer to them.
    DbStatement(connection_, "DELETE FROM PATIENTSTUDY").Execute();
    DbStatement(connection_, "DELETE FROM PATIENTMODULE").Execute();
  }
}

TEST_F(PatientsApartTest, AnEmptyFileIsNoStoredCopy) {
  auto object = MakeObject(1);
  Import(*object);
  Store(*object);
  // The file stays in its place with no content, as after a write that failed. Its mere existence
  // must not count as a stored copy, or the image could never be sent again.
  std::filesystem::resize_file(
      FileBelow(volume_ / "files", object->SeriesObjectAttribute.FileName()), 0);
  EXPECT_NO_THROW(Import(*MakeObject(1)));
}

TEST_F(PatientsApartTest, SeriesMayBeNumberedFromZero) {
  for (const int number : {0, 1, 2}) {
    auto object = MakeObject(number);
    // The 5 differs from the three instance numbers, so it would show in the result if 0 were
    // taken for a missing number and replaced by it.
    object->SeriesObjectAttribute.AcquisitionNumber = 5;
    Import(*object);
    EXPECT_EQ(object->SeriesObjectAttribute.InstanceNumber(), number);
  }
  EXPECT_EQ(Rows("SELECT OBJECTNUMBER FROM SERIESOBJECTS ORDER BY 1"), "0; 1; 2");
}

TEST_F(PatientsApartTest, WhatIsMadeHereGetsBothOfItsNumbers) {
  Import(*MakeObject(1));
  auto object = MakeObject(2);
  object->SetAsNew();
  Import(*object);
  // The two numbers are given separately and need not agree: the instance number follows that of
  // the first image, and the acquisition number becomes 3.
  EXPECT_EQ(object->SeriesObjectAttribute.InstanceNumber(), 2);
  EXPECT_EQ(object->SeriesObjectAttribute.AcquisitionNumber(), 2);
}

TEST_F(PatientsApartTest, SeveralMayHaveTheLargestNumber) {
  for (const int number : {1, 2, 3, 4}) {
    auto object = MakeObject(number);
    // Halving gives 0, 1, 1 and 2, so the second and third image share a series. The next number
    // after INT32_MAX would overflow, for series and objects alike, and must not make the import
    // fail.
    object->SeriesAttribute.SeriesInstanceUID = "1.2.3." + std::to_string(number / 2);
    object->SeriesAttribute.SetSeriesNumber(INT32_MAX);
    object->SeriesObjectAttribute.InstanceNumber = INT32_MAX;
    EXPECT_NO_THROW(Import(*object));
  }
  EXPECT_EQ(Owners(), "P1 GRUEN 1 3 4");
}

// An older copy of the database knows nothing of the files that were stored since.
TEST_F(PatientsApartTest, FilesThatTheDatabaseHasForgottenStay) {
  auto object = MakeObject(1);
  Import(*object);
  Store(*object);
  const std::string name = object->SeriesObjectAttribute.FileName();
  const std::string content = ReadWholeFile(FileBelow(volume_ / "files", name));
  // The file is still on the volume, but no row speaks for its name any more, so a name chosen by
  // the database alone could be given out twice.
  DbStatement(connection_, "DELETE FROM SERIESOBJECTS").Execute();

  auto other = MakeObject(1);
  other->SeriesObjectAttribute.SetSOPInstanceUID("1.2.3.4.5");
  Import(*other);
  Store(*other);
  EXPECT_NE(other->SeriesObjectAttribute.FileName(), name);
  // A different name is not enough: the old content is compared too, since it may be the last copy
  // of that image.
  EXPECT_EQ(ReadWholeFile(FileBelow(volume_ / "files", name)), content);
}

// A series may be long, and all of its objects may bear the same number.
TEST_F(PatientsApartTest, TheNextFreeNumberIsFoundWithoutReadingTheSeries) {
  Import(*MakeObject(1));
  // Firebird's system table joined with itself merely supplies enough rows. N runs from 1 to 2999
  // and gives the numbers 2 to 3000, so with the first image the series is filled from 1 to 3000
  // without a gap.
  DbStatement(connection_,
              "INSERT INTO SERIESOBJECTS (SOPINSTANCEUID, SERIESINSTANCEUID, OBJECTNUMBER)"
              " SELECT '9.' || N, '1.2.3.1', N + 1 FROM (SELECT ROW_NUMBER() OVER () N"
              " FROM RDB$TYPES A CROSS JOIN RDB$TYPES B ROWS 2999)")
      .Execute();
  // Counts the records this connection has read, by index or in sequence. Firebird keeps the
  // monitoring tables fixed within a transaction, so the two calls tell a difference only when
  // they run in separate ones, and the import has to use the same connection.
  const auto reads = [this] {
    return std::stoll(
        Rows("SELECT R.MON$RECORD_IDX_READS + R.MON$RECORD_SEQ_READS FROM MON$RECORD_STATS R"
             " JOIN MON$ATTACHMENTS A ON A.MON$STAT_ID = R.MON$STAT_ID"
             " WHERE A.MON$ATTACHMENT_ID = CURRENT_CONNECTION"));
  };
  auto object = MakeObject(1);
  object->SeriesObjectAttribute.SetSOPInstanceUID("1.2.3.4.5");
  const auto before = reads();
  Import(*object);
  // Reading the series once would take about 3000 reads, so this limit fails for any search that
  // goes through its objects one by one.
  EXPECT_LT(reads() - before, 1000);
  // The new image brings number 1, which another object already has, and the first free one after
  // 3000 is 3001.
  EXPECT_EQ(object->SeriesObjectAttribute.InstanceNumber(), 3001);
}

}  // namespace
}  // namespace station
