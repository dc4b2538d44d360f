/*
 * Checks that a stored image, when it is read back, shows its patient, study and series as the
 * database has them now, and keeps from its file what nobody has corrected. The tests with a
 * database share one path: CTImage makes an object, ProcessObject stores it, Execute changes the
 * tables, and ReadParentInfo with ApplyParentInfo brings their state into the object read from the
 * file. Corrections to an image's rows have to follow its ProcessObject, which makes these rows.
 * Some tests store a second image after the correction, since late images must not bring the old
 * values back. The tests at the end do without the fixture and try the cache and the conversion of
 * times directly.
 */
#include "dicom/import/parent_info.h"

#include <gmock/gmock.h>

#include "dcmtk/dcmdata/dcitem.h"
#include "dcmtk/dcmdata/dcvrobow.h"
#include "dicom/import/former_patient.h"
#include "dicom/import/import_manager.h"
#include "dicom/import/station_time.h"
#include "dicom/parent_info_object.h"
#include "tests/dicom/import/import_station.h"

namespace station {
namespace {

using testing::ElementsAre;

class ParentInfoTest : public ImportStation {
 protected:
  // The stored image of this number, as the database knows it now.
  static std::shared_ptr<TZRDicomObject> Shown(int number) {
    // Expects exactly one row with this number, since the text that Rows gives is used as the
    // file's name; more rows would be joined by semicolons. Tests therefore number their images
    // across all their series. Each call reads the file anew, so what an earlier call applied
    // isn't in the object.
    auto object = ReadStoredDicomObject(
        "V1", Rows("SELECT LOCALFILEID FROM SERIESOBJECTS WHERE OBJECTNUMBER = " +
                   std::to_string(number)));
    ApplyParentInfo(*ReadParentInfo(*BorrowConnection(*GetADODBPool()),
                                    object->SeriesAttribute.SeriesInstanceUID()),
                    *object);
    return object;
  }
};

TEST_F(ParentInfoTest, WhatAStudyRefersToHasTheNameThatItBearsToday) {
  // The user has to exist before the image comes, with the same misspelt name, so that the image's
  // physician is linked to user 7. Only through this link can a later change in USERLIST reach the
  // study.
  Execute("INSERT INTO USERLIST (USERID, LASTNAME, FIRSTNAME) VALUES (7, 'Huose', 'Gregory')");
  Execute("INSERT INTO DEPARTMENTS (INTERNALDEPTID, DEPTNAME) VALUES (7, 'Radilogy')");
  const auto image = CTImage{}.Make();
  image->StudyAttribute.ReferringPhysicianName = "Huose^Gregory";
  image->StudyAttribute.ProcedureCodeSeq.Add({"71250", "CT chset", "CPT"});
  image->StudyAttribute.DiagnosisCodeSeq.Add({"R05", "Cuogh", "I10"});
  ProcessObject(*image);
  Execute("UPDATE PATIENTSTUDY SET INTERNALDEPARTMENTID = 7");
  const auto state = [] {
    return Rows("SELECT STATE_OF_SERIES(SERIESINSTANCEUID) FROM GENERALSERIES");
  };
  // Each of these touches another table that the shown values depend on, and each has to change
  // the state by itself. The two changes of PLAYERTYPE belong together: the second brings the
  // physician back to type 1, which the check of ReferringPhysicianName below needs.
  for (const char* const correction :
       {"UPDATE USERLIST SET LASTNAME = 'House' WHERE USERID = 7",
        "UPDATE STUDYPLAYERLIST SET PLAYERTYPE = 2 WHERE PLAYERTYPE = 1",
        "UPDATE STUDYPLAYERLIST SET PLAYERTYPE = 1 WHERE PLAYERTYPE = 2",
        "UPDATE DEPARTMENTS SET DEPTNAME = 'Radiology' WHERE INTERNALDEPTID = 7",
        "UPDATE PROCCODES SET DESCRIPTION = 'CT chest' WHERE PROCCODENAME = '71250'",
        "UPDATE DIAGCODES SET DESCRIPTION = 'Cough' WHERE DIAGCODENAME = 'R05'",
        "UPDATE STUDYSTATUSVALUES SET STATUS = STATUS || '!'",
        "UPDATE PRIORITY SET PRIORITYNAME = PRIORITYNAME || '!'",
        "UPDATE RACE SET NAME = LEFT(NAME, 60) || '!'"}) {
    // Taken anew for each correction, so the state is compared with the one just before and not
    // with the first. A state that stays the same after one of them can't hide behind an earlier
    // change.
    const std::string before = state();
    Execute(correction);
    EXPECT_NE(state(), before) << "whoever has kept what was shown would go on with it: "
                               << correction;
  }
  const auto shown = Shown(1);
  EXPECT_EQ(shown->StudyAttribute.ReferringPhysicianName(), "House^Gregory");
  EXPECT_EQ(shown->StudyAttribute.DepartmentName(), "Radiology");
  EXPECT_EQ(shown->StudyAttribute.ProcedureCodeSeq.Items().at(0).Description, "CT chest");
}

TEST_F(ParentInfoTest, StoredObjectsFollowTheDatabase) {
  const auto image = CTImage{.PatientsName = "Doe^Jane"}.Make();
  image->StudyAttribute.ReferringPhysicianName = "House^Gregory";
  image->StudyAttribute.ReadingPhysicianName = "Cuddy^Lisa";
  image->StudyAttribute.OperatorName = "Hadley^Remy\\Taub^Chris";
  image->StudyAttribute.ProcedureCodeSeq.Add({"71250", "CT chest", "CPT"});
  image->PatientAttribute.PatientComments = "Pacemaker";
  image->PatientAttribute.ContrastAllergies = "IODINE\\\\severe";
  ProcessObject(*image);
  Execute("UPDATE PATIENTMODULE SET NOTES = NULL, BIRTHDATE = NULL");
  Execute("DELETE FROM PATIENTALLERGIES");
  // The given name isn't touched, yet comes back as JANE, because the database has it in capitals;
  // the bytes C3 9C are a capital U with umlaut in UTF-8. The telephone number is expected as
  // 0123, without brackets and space.
  Execute("UPDATE PATIENTMODULE SET FAMILYNAME = 'M\xC3\x9CLLER', HOMEPHONE = '(01) 23'");
  Execute("UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = 'Thorax', SYMPTOM = 'Cough'");
  // Takes away the referring physician alone. The reading physician and the operators have rows of
  // other types and must still be shown, so a missing row means an empty name here and not the
  // name from the file.
  Execute("DELETE FROM STUDYPLAYERLIST WHERE PLAYERTYPE = 1");
  Execute("DELETE FROM STUDYTOPROCEDURECODEMAP");
  // Has to come after the updates to NULL above. While the table says that a column was emptied,
  // the object loses the value, as ObjectsForgetWhatUsersHaveEmptied expects for the birth date;
  // without that entry NULL means unknown, and the file's 19700131 stands.
  Execute("DELETE FROM EMPTIEDCOLUMNS");  // the database has never known notes and birth date

  const auto object = ReadStoredDicomObject("V1", Rows("SELECT LOCALFILEID FROM SERIESOBJECTS"));
  const std::string uid = object->SeriesObjectAttribute.SOPInstanceUID();
  const auto info = ReadParentInfo(*BorrowConnection(*GetADODBPool()),
                                   object->SeriesAttribute.SeriesInstanceUID());
  ASSERT_TRUE(info);
  ApplyParentInfo(*info, *object);
  EXPECT_EQ(object->PatientAttribute.PatientsName(), "M\xC3\x9CLLER^JANE");
  EXPECT_THAT(object->PatientAttribute.PatientsTelephoneNumbers(), ElementsAre("0123"));
  EXPECT_EQ(object->PatientAttribute.PatientsBirthDate(), "19700131");
  EXPECT_EQ(object->PatientAttribute.PatientComments(), "Pacemaker");
  // The rows of the allergies were deleted and not marked as refuted, so the file's own entry
  // stays. ObjectsNameNoAllergyThatThePatientTurnedOutNotToHave has the opposite case.
  EXPECT_EQ(object->PatientAttribute.ContrastAllergies(), "IODINE\\\\severe");
  EXPECT_EQ(object->StudyAttribute.StudyDescription(), "Thorax");
  EXPECT_EQ(object->StudyAttribute.SuspectedDiagnosis(), "Cough");
  EXPECT_EQ(object->StudyAttribute.StudyTime(), "101500");
  EXPECT_EQ(object->StudyAttribute.ReadingPhysicianName(), "Cuddy^Lisa");
  EXPECT_EQ(object->StudyAttribute.OperatorName(), "Hadley^Remy\\Taub^Chris");
  EXPECT_EQ(object->StudyAttribute.ReferringPhysicianName(), "");
  EXPECT_THAT(object->StudyAttribute.ProcedureCodeSeq.Items(), testing::IsEmpty());
  EXPECT_EQ(object->SeriesObjectAttribute.SOPInstanceUID(), uid);
  EXPECT_EQ(object->SeriesObjectAttribute.SOPClassUID(), "1.2.840.10008.5.1.4.1.1.2");
  EXPECT_EQ(object->SeriesObjectAttribute.InstanceNumber(), 1);
}

// Devices go on with the former name of a user, and what users save has the present one.
TEST_F(ParentInfoTest, BothNamesOfAUserMeanOnePerson) {
  for (const std::string name : {"Ann", "Bob"}) {
    Execute("INSERT INTO USERLIST (USERNAME, LASTNAME, FIRSTNAME) VALUES ('" + name +
            "', 'Miller', '" + name + "')");
  }
  int number = 0;
  // The first image has the name of that day, the second still has the old one after the users
  // were renamed, and the third has the new one. Each time both physicians must lead to the same
  // two users.
  for (const std::string name : {"Miller", "Miller", "Smith"}) {
    const auto image = CTImage{.InstanceNumber = ++number}.Make();
    image->StudyAttribute.ReferringPhysicianName = name + "^Ann";
    image->StudyAttribute.ConsultingPhysicianNameList = {name + "^Bob"};
    ProcessObject(*image);
    // The LEFT JOIN keeps players without a user in the result, so a name that wasn't recognized
    // would show up as a missing user instead of vanishing. A player added twice would make the
    // list longer.
    EXPECT_EQ(Rows("SELECT U.USERNAME FROM STUDYPLAYERLIST P"
                   " LEFT JOIN USERLIST U ON U.USERID = P.USERID ORDER BY P.PLAYERTYPE"),
              "Ann; Bob")
        << number;
    // Changes something in the first round only; after that no user has the old name any more.
    Execute("UPDATE USERLIST SET LASTNAME = 'Smith' WHERE LASTNAME = 'Miller'");
  }
}

TEST_F(ParentInfoTest, ObjectsForgetWhatUsersHaveEmptied) {
  constexpr DcmTagKey kOtherIDs{0x0010, 0x1000};
  const auto image = CTImage{}.Make();
  image->PatientAttribute.SetTagStr(kOtherIDs, "12\\B7");
  image->PatientAttribute.PatientsPrimaryLanguage = "de";
  image->StudyAttribute.StudyDescription = "Left knee";
  image->StudyAttribute.StudyID = "S7";
  image->StudyAttribute.AccessionNumber = "A7";
  image->SeriesAttribute.SeriesDescription = "Left knee";
  ProcessObject(*image);
  // These updates leave their entries in EMPTIEDCOLUMNS, unlike in StoredObjectsFollowTheDatabase,
  // so NULL now means that the value was taken away and the object has to lose it.
  Execute("UPDATE PATIENTMODULE SET BIRTHDATE = NULL, LANGUAGE = NULL, SSN = NULL");
  Execute("UPDATE PATIENTSTUDY SET MADENUMBER = 'A7'");  // for the order
  Execute(
      "UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = NULL, STUDYID = NULL, ACCESSIONNUMBER = NULL");
  Execute("UPDATE GENERALSERIES SET SERIESDESCRIPTION = NULL");
  const auto object = Shown(1);
  EXPECT_EQ(object->PatientAttribute.PatientsBirthDate(), "");
  EXPECT_EQ(object->PatientAttribute.PatientsPrimaryLanguage(), "");
  // SSN stands for the first of the other IDs only. Its place is held by a dash, so that B7 stays
  // the second value and isn't taken for the first.
  EXPECT_EQ(object->PatientAttribute.GetTagStr(kOtherIDs), "-\\B7");
  EXPECT_EQ(object->StudyAttribute.StudyDescription() + object->StudyAttribute.StudyID(), "");
  EXPECT_EQ(object->StudyAttribute.AccessionNumber(), "");
  EXPECT_EQ(object->SeriesAttribute.SeriesDescription(), "");
}

TEST_F(ParentInfoTest, ImagesAreOfTheSideThatAUserHasGivenTheirSeries) {
  int number = 0;
  // The columns are the side that the file tells for the series, the sides of the first and of the
  // two later images, and what the three show together after the user chose R. Images that all say
  // L become R. With L, R, R the series has both sides, and each image keeps its own. With no side
  // on the first image one of the three shows none, hence two letters. Where the file already told
  // R for the series, the images keep their L.
  for (const auto& [told, first, second, expected] : {std::tuple("", "L", "L", "RRR"),
                                                      {"L", "L", "L", "RRR"},
                                                      {"", "L", "R", "LRR"},
                                                      {"", "", "L", "RR"},
                                                      {"R", "L", "L", "LLL"}}) {
    // number is 0, 3, 6, 9 and 12 at this point, which gives each case a series of its own.
    const std::string series = "1.2.3.9." + std::to_string(number);
    for (const char* const side : {first, second, second}) {  // the last one comes later
      const auto image = std::dynamic_pointer_cast<TZRDicomImage>(
          CTImage{.SeriesInstanceUID = series, .InstanceNumber = ++number}.Make());
      image->SeriesAttribute.Laterality = told;
      image->ImageAttribute.SetImageLaterality(side);
      ProcessObject(*image);
      // True after the second image of each case, for the numbers 2, 5, 8, 11 and 14, so that two
      // images are there before the correction and one comes after it. The update also meets the
      // series of earlier cases, which have these values already and were checked in their own
      // round.
      if (number % 3 == 2) {
        Execute("UPDATE GENERALSERIES SET LATERALITY = 'R', ISCORRECTED = 'Y'");
      }
    }
    std::string shown;
    for (const int image : {number - 2, number - 1, number}) {
      shown +=
          std::dynamic_pointer_cast<TZRDicomImage>(Shown(image))->ImageAttribute.ImageLaterality();
    }
    EXPECT_EQ(shown, expected) << told << " " << first << " " << second;
  }
}

TEST_F(ParentInfoTest, CodesOfAnImageKeepTheirScheme) {
  const auto image = CTImage{}.Make();
  image->StudyAttribute.ProcedureCodeSeq.Add({"ct01", "Chest", "99LOCAL"});
  image->StudyAttribute.DiagnosisCodeSeq.Add({"J18", "Pneumonia", "ICD10"});
  ProcessObject(*image);
  Execute("UPDATE PROCCODES SET DESCRIPTION = 'Thorax'");
  const auto object = Shown(1);
  // The code comes back in capitals and with the corrected description, while the scheme is still
  // that of the image. The diagnosis, whose table wasn't changed, has to come back just as it was
  // given.
  EXPECT_THAT(object->StudyAttribute.ProcedureCodeSeq.Items(),
              ElementsAre(CodedEntry{"CT01", "Thorax", "99LOCAL"}));
  EXPECT_THAT(object->StudyAttribute.DiagnosisCodeSeq.Items(),
              ElementsAre(CodedEntry{"J18", "Pneumonia", "ICD10"}));
}

TEST_F(ParentInfoTest, OnlyTheOtherIDThatTheStationKnowsIsCorrected) {
  constexpr DcmTagKey kOtherIDs{0x0010, 0x1000};
  const auto image = CTImage{}.Make();
  image->PatientAttribute.SetTagStr(kOtherIDs, "A12\\B7");
  ProcessObject(*image);
  // A known number of 12 counts as the same ID as A12, so the file's fuller form stays. 99 is
  // another ID and replaces the first value, but the second one, B7, isn't the station's and stays
  // in both rounds.
  for (const auto& [known, ids] : {std::pair("12", "A12\\B7"), std::pair("99", "99\\B7")}) {
    Execute(std::string("UPDATE PATIENTMODULE SET SSN = ") + known);
    const auto object = ReadStoredDicomObject("V1", Rows("SELECT LOCALFILEID FROM SERIESOBJECTS"));
    ApplyParentInfo(*ReadParentInfo(*BorrowConnection(*GetADODBPool()),
                                    object->SeriesAttribute.SeriesInstanceUID()),
                    *object);
    EXPECT_EQ(object->PatientAttribute.GetTagStr(kOtherIDs), ids);
  }
}

TEST_F(ParentInfoTest, AnAddressKeepsItsPartsUntilItIsCorrected) {
  // On the left is the address as it came, on the right what is shown once the city is Ulm. The
  // correction rebuilds the address from the columns: the state goes, and 80 331 becomes 80331.
  // Text without separators counts as the street. In the last case the postal code without space
  // and hyphen is 7805012345, of which the first seven characters come back.
  const std::pair<const char*, const char*> cases[] = {
      {"5 Main St^Munich^Bavaria^80 331", "5 Main St^Ulm^^80331"},
      {"Nr. 9^^3610^^Wachau^A", "Nr. 9^Ulm^^"},
      {"5 Main St, Munich", "5 Main St, Munich^Ulm^^"},
      {"5 Main St^Ulm-Wiblingen^Bavaria^89079", "5 Main St^Ulm^^89079"},
      {"5 Main St^ Villingen-Schwenningen am Neckar^Baden^78 050-12 345", "5 Main St^Ulm^^7805012"},
  };
  int number = 0;
  for (const auto& [address, corrected] : cases) {
    const std::string id = "P" + std::to_string(++number), study = "1.2.3." + id.substr(1);
    const auto image = CTImage{.PatientID = id,
                               .StudyInstanceUID = study,
                               .SeriesInstanceUID = study + ".1",
                               .InstanceNumber = number}
                           .Make();
    image->PatientAttribute.PatientsAddress = address;
    ProcessObject(*image);
    // Looked at before the correction as well: as long as the columns still say what was read from
    // the address, it must be shown letter by letter, with the parts that the columns don't give
    // back.
    EXPECT_EQ(Shown(number)->PatientAttribute.PatientsAddress(), address);
    Execute("UPDATE PATIENTMODULE SET CITY = 'Ulm' WHERE PATIENTID = '" + id + "'");
    EXPECT_EQ(Shown(number)->PatientAttribute.PatientsAddress(), corrected);
  }
}

TEST_F(ParentInfoTest, TextsAreNoShorterThanTheyCameUntilTheyAreCorrected) {
  const auto image = CTImage{}.Make();
  // Makes 73 characters, 64 and nine more. The whole text has to come back as long as nobody has
  // changed the description.
  const std::string comments = std::string(64, 'x') + " and more";
  image->VisitAttribute.AdmissionID = "V1";
  image->VisitAttribute.AdmittingDate = "20200131";
  image->VisitAttribute.AdmittingTime = "090000";
  image->VisitAttribute.VisitComments = comments;
  image->PatientAttribute.PatientsMotherMaidenName = "Doe^Ann^Mary";
  image->PatientAttribute.PatientsTelephoneNumbers = {"1", "2", "3"};
  const std::string work = "^WPN^Internet^doe@example.com", own = "^PRN^Internet^ann@example.org";
  image->PatientAttribute.PatientsTelecomInfo = work + "~" + own;
  ProcessObject(*image);
  auto shown = Shown(1);
  EXPECT_EQ(shown->VisitAttribute.VisitComments(), comments);
  EXPECT_EQ(shown->PatientAttribute.PatientsMotherMaidenName(), "Doe^Ann^Mary");
  EXPECT_THAT(shown->PatientAttribute.PatientsTelephoneNumbers(), ElementsAre("1", "2", "3"));
  EXPECT_EQ(shown->PatientAttribute.PatientsTelecomInfo(), work + "~" + own);

  Execute("UPDATE PATIENTVISIT SET VISITDESCRIPTION = 'x'");
  Execute(
      "UPDATE PATIENTMODULE SET MOTHERMAIDENFIRSTNAME = 'Anna', BUSINESSPHONE = '5', EMAIL = NULL");
  shown = Shown(1);
  EXPECT_EQ(shown->VisitAttribute.VisitComments(), "x");
  // A correction of one part makes the whole name come from the columns, so the third part, which
  // they don't give back, is gone. Until then the name was shown with all three.
  EXPECT_EQ(shown->PatientAttribute.PatientsMotherMaidenName(), "Doe^Anna");
  // The first number is the one from home and the second the one from work. Correcting the second
  // makes the list come from the database, and the third number goes. Emptying the second below
  // then leaves the first alone.
  EXPECT_THAT(shown->PatientAttribute.PatientsTelephoneNumbers(), ElementsAre("1", "5"));
  // EMAIL stands for the entry with PRN, the patient's own address. Emptying it takes out this
  // entry and the separator, and leaves the one from work.
  EXPECT_EQ(shown->PatientAttribute.PatientsTelecomInfo(), work);
  Execute("UPDATE PATIENTMODULE SET BUSINESSPHONE = NULL");
  EXPECT_THAT(Shown(1)->PatientAttribute.PatientsTelephoneNumbers(), ElementsAre("1"));
}

TEST_F(ParentInfoTest, WhoIsNamedAnewHasNothingOfTheFormerPerson) {
  // The telephone number and the identification of the referring physician, which belong to the
  // person and not to the study. They may stay only as long as the name stays.
  constexpr DcmTagKey kTelephone{0x0008, 0x0094}, kReferring{0x0008, 0x0096};
  const auto make = [](int number) {
    const auto image = CTImage{.InstanceNumber = number}.Make();
    image->StudyAttribute.ReferringPhysicianName = "House^Gregory";
    image->DicomInfo().SetTagStr(kTelephone, "4711");
    image->DicomInfo().FirstItem(kReferring);
    return image;
  };
  ProcessObject(*make(1));
  // Shows that both are there before the correction. Without this the checks for their absence
  // below would also pass if they had never been stored.
  EXPECT_EQ(Shown(1)->DicomInfo().GetTagStr(kTelephone), "4711");
  EXPECT_TRUE(Shown(1)->DicomInfo().TagExists(kReferring));

  Execute("UPDATE STUDYPLAYERLIST SET LASTNAME = 'Wilson', ISCORRECTED = 'Y' WHERE PLAYERTYPE = 1");
  // This image still has the old name with its number and identification. It joins a study whose
  // physician was corrected, so it has to be shown like the first one.
  ProcessObject(*make(2));
  for (const int number : {1, 2}) {
    const auto shown = Shown(number);
    EXPECT_EQ(shown->StudyAttribute.ReferringPhysicianName(), "Wilson^Gregory");
    EXPECT_FALSE(shown->DicomInfo().TagExists(kTelephone)) << number;
    EXPECT_FALSE(shown->DicomInfo().TagExists(kReferring)) << number;
  }
}

TEST_F(ParentInfoTest, OrdersBearTheCorrectedNumberOfTheirStudy) {
  constexpr DcmTagKey kOrders{0x0040, 0x0275}, kNumber{0x0008, 0x0050};
  const auto image = CTImage{}.Make();
  image->StudyAttribute.AccessionNumber = "A1";
  // The first order has the number of the study itself, the second has another one. After the
  // correction to B1 only the first may follow, since A2 was never the number of this study.
  for (const char* const number : {"A1", "A2"}) {
    TDicomInfo(image->File(), image->DicomInfo().AppendItem(kOrders)).SetTagStr(kNumber, number);
  }
  ProcessObject(*image);
  Execute("UPDATE PATIENTSTUDY SET ACCESSIONNUMBER = 'B1'");
  const auto shown = Shown(1);
  std::vector<std::string> numbers;
  for (DcmItem* const item : shown->DicomInfo().ListTagSQ(kOrders)) {
    numbers.push_back(TDicomInfo(shown->File(), item).GetTagStr(kNumber));
  }
  EXPECT_THAT(numbers, ElementsAre("B1", "A2"));
}

TEST_F(ParentInfoTest, CodesMeanWhatTheirDeviceSaysUntilTheyAreCorrected) {
  constexpr DcmTagKey kProcedures{0x0008, 0x1032}, kVersion{0x0008, 0x0103};
  constexpr DcmTagKey kLanguage{0x0010, 0x0101};
  const CodedEntry german{"de", "German", "RFC5646"};
  const auto image = CTImage{}.Make();
  image->StudyAttribute.ProcedureCodeSeq.Add({"71250", "CT chest", "CPT"});
  TDicomInfo(image->File(), image->DicomInfo().GetTagSQ(kProcedures)).SetTagStr(kVersion, "4");
  WriteCode(image->DicomInfo(), kLanguage, german);
  ProcessObject(*image);
  auto shown = Shown(1);
  // Captures shown by reference, so after shown is replaced below, the same call reads the version
  // from the new object.
  const auto version = [&] {
    return TDicomInfo(shown->File(), shown->DicomInfo().GetTagSQ(kProcedures)).GetTagStr(kVersion);
  };
  EXPECT_EQ(version(), "4");
  EXPECT_EQ(ReadCode(shown->DicomInfo(), kLanguage), german);

  // The corrected description no longer is what the device meant with version 4 of its scheme, so
  // the version has to go with the old text. The language likewise loses the device's coded entry.
  Execute("UPDATE PROCCODES SET DESCRIPTION = 'CT OF THE CHEST'");
  Execute("UPDATE PATIENTMODULE SET LANGUAGE = 'fr'");
  shown = Shown(1);
  EXPECT_EQ(version(), "");
  EXPECT_EQ(ReadCode(shown->DicomInfo(), kLanguage).Code, "fr");
}

TEST_F(ParentInfoTest, ObjectsNameNoAllergyThatThePatientTurnedOutNotToHave) {
  const auto image = CTImage{}.Make();
  // Each allergy takes three values: the name, an empty one and the severity. Removing one has to
  // take all three, or the rest would shift and be read as something else.
  image->PatientAttribute.ContrastAllergies = "IODINE\\\\severe\\LATEX\\\\mild";
  ProcessObject(*image);
  // The first round leaves the second allergy with its severity. The status set in that round
  // stays, so after the second round both are refuted and the text is empty.
  for (const auto& [refuted, left] :
       {std::pair("IODINE", "LATEX\\\\mild"), std::pair("LATEX", "")}) {
    Execute(std::string("UPDATE PATIENTALLERGIES SET STATUS = 'I' WHERE ALLERGYNAME = '") +
            refuted + "'");
    const auto object = ReadStoredDicomObject("V1", Rows("SELECT LOCALFILEID FROM SERIESOBJECTS"));
    ApplyParentInfo(*ReadParentInfo(*BorrowConnection(*GetADODBPool()),
                                    object->SeriesAttribute.SeriesInstanceUID()),
                    *object);
    EXPECT_EQ(object->PatientAttribute.ContrastAllergies(), left);
  }
}

// A patient whose record lacks something isn't shown with what was known of somebody else.
TEST_F(ParentInfoTest, ObjectsOfAStudyThatWasGivenToAnotherPatientForgetTheFirst) {
  static constexpr DcmTagKey kOtherIDsWithIssuers{0x0010, 0x1002}, kOriginals{0x0400, 0x0561};
  static constexpr DcmTagKey kState{0x0038, 0x0500};
  static constexpr DcmTagKey kLastMenstruation{0x0010, 0x21D0};
  static constexpr DcmTagKey kResponsiblePerson{0x0010, 0x2297};
  static constexpr DcmTagKey kTrialSubject{0x0012, 0x0040};
  static constexpr DcmTagKey kOrientationType{0x0010, 0x2210};
  // Both images carry the same data of the first patient, so that the one stored before the change
  // and the one that comes late can be checked alike.
  const auto make = [](int number) {
    const auto image = CTImage{.InstanceNumber = number}.Make();
    image->PatientAttribute.PatientComments = "Pacemaker";
    image->PatientAttribute.ContrastAllergies = "IODINE\\\\severe";
    image->PatientAttribute.PatientsWeight = 70;
    image->PatientAttribute.AppendItem(kOtherIDsWithIssuers);
    image->PatientAttribute.AppendItem(kOriginals);
    image->PatientAttribute.SetTagStr(kLastMenstruation, "20240120");
    image->PatientAttribute.SetTagStr(kResponsiblePerson, "Doe^Mary");
    image->PatientAttribute.SetTagStr(kTrialSubject, "17");
    image->PatientAttribute.SetTagStr(kState, "DISORIENTED");
    image->PatientAttribute.SetTagStr(kOrientationType, "QUADRUPED");
    return image;
  };
  ProcessObject(*make(1));
  // The record has just a family name besides its ID. Whatever else an object showed of a patient
  // could only come from its file, and thus from the former patient.
  Execute(
      "INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, FAMILYNAME)"
      " VALUES ('P7', 'HOSPITAL', 'MAIER')");
  Execute(
      "UPDATE PATIENTSTUDY SET INTERNALPATIENTID ="
      " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P7')");
  ProcessObject(*make(2));  // comes late
  for (const int number : {1, 2}) {
    const auto object = Shown(number);
    const TZRPatientAttribute& patient = object->PatientAttribute;
    EXPECT_EQ(patient.PatientsName(), "MAIER") << number;
    // The sum is empty only if each part is, so one check covers them all.
    EXPECT_EQ(patient.PatientsBirthDate() + patient.PatientsSex() + patient.PatientComments() +
                  patient.ContrastAllergies() + patient.GetTagStr(kLastMenstruation) +
                  patient.GetTagStr(kResponsiblePerson) + patient.GetTagStr(kTrialSubject) +
                  patient.GetTagStr(kState),
              "")
        << number;
    EXPECT_FALSE(patient.TagExists(kOtherIDsWithIssuers)) << number;
    EXPECT_FALSE(patient.TagExists(kOriginals)) << number;
    EXPECT_EQ(patient.PatientsWeight(), 70) << "was measured with the images";
    EXPECT_EQ(patient.GetTagStr(kOrientationType), "QUADRUPED") << "tells how to read positions";
  }
}

TEST_F(ParentInfoTest, ObjectsOfAPatientWhoseIDWasCorrectedForgetNothing) {
  constexpr DcmTagKey kAlerts{0x0010, 0x2000};
  const auto make = [](int number) {
    const auto image = CTImage{.InstanceNumber = number}.Make();
    image->PatientAttribute.SetTagStr(kAlerts, "PACEMAKER");
    image->PatientAttribute.PatientsMotherMaidenName = "DOE^ANN^MARY";
    return image;
  };
  ProcessObject(*make(1));
  // Changes the ID within the same row, so the study still belongs to the same patient, unlike in
  // the test above, where it gets another INTERNALPATIENTID. A different ID in the file alone must
  // not count as another person.
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'P9', HL7UPDATED = 'Y'");
  // Comes with the old ID and still has to be found under P9.
  ProcessObject(*make(2));
  for (const int number : {1, 2}) {
    const auto object = Shown(number);
    EXPECT_EQ(object->PatientAttribute.PatientID(), "P9") << number;
    EXPECT_EQ(object->PatientAttribute.GetTagStr(kAlerts), "PACEMAKER") << number;
    EXPECT_EQ(object->PatientAttribute.PatientsMotherMaidenName(), "DOE^ANN^MARY") << number;
  }
}

// Such as those that another system has left on a volume.
TEST_F(ParentInfoTest, FilesWithIDsInSmallLettersForgetNothing) {
  const auto image = CTImage{.PatientID = "p1"}.Make();
  image->PatientAttribute.SetTagStr({0x0010, 0x21D0}, "20240120");
  // Stores a clone, so that image itself still has the ID in small letters when the information is
  // applied. The database has it as P1, and this difference must not pass for a change of patient.
  ProcessObject(*image->Clone());
  ApplyParentInfo(*ReadParentInfo(*BorrowConnection(*GetADODBPool()),
                                  image->SeriesAttribute.SeriesInstanceUID()),
                  *image);
  EXPECT_EQ(image->PatientAttribute.PatientID(), "P1");
  EXPECT_EQ(image->PatientAttribute.GetTagStr({0x0010, 0x21D0}), "20240120");
}

// Such as those of an emergency.
TEST_F(ParentInfoTest, ObjectsWithoutANameForgetNothingOnceThePatientIsKnown) {
  constexpr DcmTagKey kAlerts{0x0010, 0x2000};
  const auto image = CTImage{.PatientsName = ""}.Make();
  image->PatientAttribute.SetTagStr(kAlerts, "PACEMAKER");
  ProcessObject(*image);
  // After both updates the name and the ID differ from those in the file. As the file had no name
  // at all, this isn't the sign of another patient, and the alert has to stay.
  Execute("UPDATE PATIENTMODULE SET FAMILYNAME = 'DOE', GIVENNAME = 'JANE'");
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'P9'");
  EXPECT_EQ(Shown(1)->PatientAttribute.PatientsName(), "DOE^JANE");
  EXPECT_EQ(Shown(1)->PatientAttribute.GetTagStr(kAlerts), "PACEMAKER");
}

// What fails to be stored goes to others as it came.
TEST_F(ParentInfoTest, WhatAnObjectForgetsComesBackWhole) {
  const auto image = CTImage{}.Make();
  // Has a zero byte and 92, which is the backslash that separates values in DICOM texts. Such
  // bytes would suffer if they were put back as text and not as they are.
  const std::uint8_t bytes[] = {1, 0, 92, 255};
  auto unknown = std::make_unique<::DcmOtherByteOtherWord>(::DcmTag(0x0010, 0x0099, EVR_UN));
  ASSERT_TRUE(unknown->putUint8Array(bytes, 4).good());
  ASSERT_TRUE(image->PatientAttribute.Dataset()->insert(unknown.release()).good());
  // A broken name, as few files have it.
  auto name = std::make_unique<::DcmOtherByteOtherWord>(::DcmTag(0x0010, 0x0010, EVR_UN));
  ASSERT_TRUE(name->putUint8Array(bytes, 4).good());
  // The image already has a name, so the second argument tells insert to replace it; without it
  // the insertion would fail. The dataset owns the element from then on.
  ASSERT_TRUE(image->PatientAttribute.Dataset()->insert(name.release(), true).good());
  image->PatientAttribute.AppendItem({0x0010, 0x1002});
  const auto before = image->ToBytes();
  const auto undo = ForgetPatient(image->PatientAttribute);
  // Makes sure that something was forgotten at all, as otherwise equal bytes at the end would
  // prove nothing.
  EXPECT_FALSE(image->PatientAttribute.TagExists({0x0010, 0x0099}));
  undo();
  EXPECT_EQ(image->ToBytes(), before);
}

TEST_F(ParentInfoTest, PatientsWithoutANameDontGetTheFormerOne) {
  ProcessObject(*CTImage{.PatientsName = "Doe^Jane", .InstanceNumber = 1}.Make());
  Execute("INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID) VALUES ('P7', 'HOSPITAL')");
  Execute(
      "UPDATE PATIENTSTUDY SET INTERNALPATIENTID ="
      " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P7')");
  ProcessObject(*CTImage{.PatientsName = "Doe^Jane", .InstanceNumber = 2}.Make());
  // The dash is how Rows shows NULL. The late image has a name, but it is that of the former
  // patient and must not fill the empty record.
  EXPECT_EQ(Rows("SELECT FAMILYNAME FROM PATIENTMODULE WHERE PATIENTID = 'P7'"), "-");
  for (const int number : {1, 2}) {
    EXPECT_EQ(Shown(number)->PatientAttribute.PatientsName(), "") << number;
  }
}

// Which may be another patient's.
TEST_F(ParentInfoTest, ASeriesThatWasMovedTellsNothingOfItsFormerStudy) {
  const auto make = [](int number) {
    const auto image = CTImage{.InstanceNumber = number}.Make();
    image->StudyAttribute.StudyDescription = "Lung";
    image->StudyAttribute.AdditionalPatientHistory = "Smokes";
    image->StudyAttribute.SetSuspectedDiagnosis("Cancer");
    image->StudyAttribute.InstitutionName = "Clinic";
    return image;
  };
  ProcessObject(*make(1));
  const auto other =
      CTImage{.StudyInstanceUID = "1.2.3.2", .SeriesInstanceUID = "1.2.3.2.1", .InstanceNumber = 3}
          .Make();
  // The target study has no description, so any text shown there after the move would have come
  // from the former study.
  other->StudyAttribute.StudyDescription = "";
  ProcessObject(*other);
  Execute(
      "EXECUTE PROCEDURE MOVE_SERIES((SELECT INTERNALSTUDYID FROM PATIENTSTUDY"
      " WHERE STUDYINSTANCEUID = '1.2.3.1'), '1.2.3.2')");
  ProcessObject(*make(2));  // comes late
  for (const int number : {1, 2}) {
    const auto shown = Shown(number);
    const TZRStudyAttribute& study = shown->StudyAttribute;
    EXPECT_EQ(study.StudyInstanceUID(), "1.2.3.2");
    EXPECT_EQ(
        study.StudyDescription() + study.AdditionalPatientHistory() + study.SuspectedDiagnosis(),
        "")
        << number;
    EXPECT_EQ(study.InstitutionName(), "Clinic") << "where the image was made";
  }
}

TEST_F(ParentInfoTest, ASeriesKeepsItsTimeInAStudyOfAnotherUTCOffset) {
  // Both images were made at the same hour by their own clocks, but with offsets of one and two
  // hours, so the move has to tell the hour on the clock from the moment itself.
  for (const auto& [study, offset] : {std::pair("1.2.3.1", "+0100"), {"1.2.3.2", "+0200"}}) {
    const auto image = CTImage{.StudyInstanceUID = study,
                               .SeriesInstanceUID = std::string(study) + ".1",
                               .InstanceNumber = study == std::string("1.2.3.1") ? 1 : 2}
                           .Make();
    image->SeriesObjectAttribute.UTCOffset = offset;
    image->SeriesAttribute.SeriesDate = "20240201";
    image->SeriesAttribute.SeriesTime = "101700";
    image->SeriesObjectAttribute.ContentDate = "20240201";
    image->SeriesObjectAttribute.ContentTime = "101800";
    ProcessObject(*image);
  }
  Execute(
      "EXECUTE PROCEDURE MOVE_SERIES((SELECT INTERNALSTUDYID FROM PATIENTSTUDY"
      " WHERE STUDYINSTANCEUID = '1.2.3.1'), '1.2.3.2')");
  EXPECT_EQ(Shown(1)->SeriesAttribute.SeriesTime(), "101700");
  // The moved image's content time of 10:18 at +0100 is 11:18 on the clock of the study at +0200,
  // hence 11. The other image was at +0200 from the start and stays at 10. The object itself,
  // checked above, still shows its series time by its own offset.
  EXPECT_EQ(Rows("SELECT EXTRACT(HOUR FROM CONTENTDATETIME) FROM SERIESOBJECTS"
                 " ORDER BY OBJECTNUMBER"),
            "11; 10")
      << "as the study's clock showed it";
}

TEST(ParentInfoCache, AsksAgainForWhatHasChangedOrLeft) {
  // Holds two series. Each call of the function adds the UID to asked, so the string tells when
  // the cache had to ask. A new state of A asks again but replaces the entry, and B stays. C then
  // pushes out B, while A is still there with state 2, and B has to be asked for once more.
  TZRParentInfoCache cache(2);
  std::string asked;
  const auto get = [&](const std::string& series, const std::string& state) {
    cache.Get(series, state, [&](const std::string& uid) {
      asked += uid;
      return ParentInfo();
    });
  };
  get("A", "1");
  get("A", "1");
  get("B", "1");
  EXPECT_EQ(asked, "AB");
  get("A", "2");
  EXPECT_EQ(asked, "ABA");
  get("C", "1");
  get("A", "2");
  EXPECT_EQ(asked, "ABAC") << "B was the oldest";
  get("B", "1");
  EXPECT_EQ(asked, "ABACB");

  const auto fail = [](const std::string&) -> std::optional<ParentInfo> {
    throw std::runtime_error("no database");
  };
  // An exception of the function doesn't leave Get; the caller gets a null pointer instead and has
  // to be ready for it.
  EXPECT_EQ(cache.Get("D", "1", fail), nullptr);
}

// Else a series would seem to begin hours after its own images, and a tracer to have decayed.
TEST(ParentInfo, ComesInTheTimeZoneOfTheObject) {
  const auto corrected = CreateEmptyDicomObject(TZRDicomParentInfo::kSOPClassUID);
  corrected->SeriesObjectAttribute.UTCOffset = "+0300";
  corrected->StudyAttribute.StudyDate = "20240202";
  corrected->SeriesAttribute.SeriesDate = "20240202";
  corrected->StudyAttribute.StudyTime = "003000";
  corrected->SeriesAttribute.SeriesTime = "010000";
  corrected->SeriesObjectAttribute.InstanceCreationDate = "20240202";
  corrected->SeriesObjectAttribute.InstanceCreationTime = "010000";
  const ParentInfo info{corrected->ToBytes()};
  // The series begins at 01:00 on February 2 at +0300, which is 22:00 UTC on February 1 and so
  // 23:00 of that day at +0100. An object whose offset is empty or can't be read takes the times
  // unchanged, together with the offset +0300 that they are meant in.
  const struct {
    const char *offset, *series_date, *series_time, *kept_offset;
  } cases[] = {{"+0100", "20240201", "230000", "+0100"},
               {"+0300", "20240202", "010000", "+0300"},
               {"", "20240202", "010000", "+0300"},
               {"summer", "20240202", "010000", "+0300"}};
  for (const auto& c : cases) {
    const auto image = CTImage().Make();
    image->SeriesObjectAttribute.UTCOffset = c.offset;
    image->SeriesObjectAttribute.AcquisitionTime = "230500";
    image->VisitAttribute.AdmittingDate = "20240131";
    image->VisitAttribute.AdmittingTime = "233000";
    // 180 is the offset of the information in minutes, +0300, and is the same whatever offset the
    // object has.
    EXPECT_EQ(ApplyParentInfo(info, *image), 180);
    EXPECT_EQ(image->VisitAttribute.AdmittingTime(), "233000") << "which nobody has corrected";
    EXPECT_EQ(image->SeriesAttribute.SeriesDate(), c.series_date) << c.offset;
    EXPECT_EQ(image->SeriesAttribute.SeriesTime(), c.series_time) << c.offset;
    EXPECT_EQ(image->SeriesObjectAttribute.InstanceCreationTime(), c.series_time) << c.offset;
    // The acquisition time isn't part of what is applied. At +0100 it lies five minutes after the
    // converted beginning of the series, 23:00, as it should for an image of that series.
    EXPECT_EQ(image->SeriesObjectAttribute.AcquisitionTime(), "230500");
    EXPECT_EQ(image->SeriesObjectAttribute.UTCOffset(), c.kept_offset);
  }
}

// The next station or a disc would show an image of years ago as made today.
TEST(ParentInfo, IsNoTimeForAnImageThatTellsNone) {
  const auto corrected = CreateEmptyDicomObject(TZRDicomParentInfo::kSOPClassUID);
  corrected->SeriesObjectAttribute.UTCOffset = "+0300";
  corrected->SeriesObjectAttribute.InstanceCreationDate = "20240202";
  corrected->SeriesObjectAttribute.InstanceCreationTime = "010000";
  const ParentInfo info{corrected->ToBytes()};
  for (const bool tells_when_made : {true, false}) {
    const auto image = CTImage().Make();
    auto& instance = image->SeriesObjectAttribute;
    instance.UTCOffset = "+0100";
    // Later than the creation time in info, so of the two this one is the image's own and the more
    // recent.
    instance.InstanceCreationDate = "20240203";  // after the last correction
    instance.InstanceCreationTime = "010000";
    // Up to here the image is the same in both rounds, so the different answers below come from
    // this call alone, and ApplyParentInfo must not turn either into the other. It comes after the
    // creation time has been set.
    if (!tells_when_made) TellWhenStored(*image);
    ApplyParentInfo(info, *image);
    EXPECT_EQ(IsTimeOfMaking(TimeOfRevision(instance), *image), tells_when_made);
  }
}

}  // namespace
}  // namespace station
