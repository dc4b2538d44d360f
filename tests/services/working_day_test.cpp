// One day at a station: a receptionist, two radiologists and a coordinator at their screens, and
// the scanner that sends images.

#include <gmock/gmock.h>

#include <functional>

#include "contract/patient_study_series_record_service.h"
#include "contract/patient_study_tracker_service.h"
#include "contract/ris_study_info_service.h"
#include "contract/study_match_service.h"
#include "contract/study_player_service.h"
#include "contract/worklist_query_service.h"
#include "data/dicomtypes/dicom_dates.h"
#include "foundation/dates.h"
#include "tests/services/records/storing_test.h"
#include "tests/support/ct_image.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

using Uids = std::vector<std::string>;

// The members set up two facilities and four users anew for each test. The usual pattern is then
// to store an image with Scan, change the record through a service as a user would, scan the same
// study again with the device's old values, and look at which of the two has won.
class WorkingDayTest : public StoringTest {
 protected:
  // A user who sees the studies of one facility.
  struct Colleague {
    Colleague(const std::string& user_name, const std::string& facility, const std::string& rights)
        : name(user_name), id(AddUser(user_name)) {
      Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4 WHERE GROUPNAME = :NAME", {{"NAME", name}});
      // The columns are pasted into the statement, since names of columns can't be bound as
      // parameters. The text gets its last " = 'Y'" here, so a list must leave its last column
      // bare: "A = 'Y', B" becomes "A = 'Y', B = 'Y'", as desk_ does it.
      Execute("UPDATE ROLELIST SET " + rights + " = 'Y' WHERE ROLENAME = :NAME", {{"NAME", name}});
      // If no facility has that name, the SELECT is empty and no row is inserted, without an
      // error. The facility therefore has to exist before the user.
      Execute(
          "INSERT INTO USERTOFACILITYMAP (INTERNALUSERID, INTERNALFACILITYID)"
          " SELECT :ID, INTERNALFACILITYID FROM FACILITIES WHERE FACILITYNAME = :FACILITY",
          {{"ID", id}, {"FACILITY", facility}});
      Insert("USERWORKLIST", {{"USERID", id}, {"WORKLISTNAME", "All"}});
      // The same list but for MATCHREADPHY, which narrows it to studies whose reading physician is
      // this user.
      Insert("USERWORKLIST", {{"USERID", id}, {"WORKLISTNAME", "Mine"}, {"MATCHREADPHY", 1}});
      screen = LogIn(name);
    }

    // Keeps the order in which the service lists the studies, and the tests rely on it: the later
    // study comes first. At most 50 are asked for.
    Uids Sees(const std::string& worklist) const {
      TWorklistReaderRequest request;
      request.WorklistToOpen = worklist;
      request.NumberOfRecords = 50;
      Uids studies;
      for (const TStudySourceInfo& study :
           CoWorklistQueryService(screen).OpenWorklist(request).StudySourceInfoList) {
        studies.push_back(study.StudyInstanceUID);
      }
      return studies;
    }

    // Only the two keys are filled in. The result is handed on unchecked, because a warning is a
    // proper answer here: the first to open a study gets code 0, the second gets 33 and the name
    // of the other.
    TDBPostResultInfo Open(const TStudyRecord& study) const {
      TPatientTrackerInfo patient_tracker;
      TStudyTrackerInfo study_tracker;
      patient_tracker.InternalPatientID = study.InternalPatientID;
      study_tracker.InternalStudyID = study.InternalStudyID;
      return CoPatientStudyTrackerService(screen).AttachPatientAndStudyTrackerAndCheck(
          patient_tracker, study_tracker);
    }

    std::string name;
    int id;
    ServiceConnection screen;
  };

  // Before the colleagues, who work there.
  struct Facility {
    explicit Facility(const std::string& name) { Insert("FACILITIES", {{"FACILITYNAME", name}}); }
  };

  static void Scan(const std::string& patient_id, const std::string& study_uid, const char* date,
                   int number = 1) {
    CTImage image;
    image.InstanceNumber = number;
    image.PatientID = patient_id;
    image.PatientsName = "O'Neil, Jr.^Jane";
    image.StudyInstanceUID = study_uid;
    image.SeriesInstanceUID = study_uid + ".1";
    const auto object = image.Make();
    object->PatientAttribute.IssuerOfPatientID = "CITY";
    object->PatientAttribute.PatientsTelephoneNumbers = {"555"};
    object->PatientAttribute.PatientsWeight = 700;
    object->VisitAttribute.AdmissionID = "V" + study_uid;
    object->VisitAttribute.AdmittingDate = date;
    object->VisitAttribute.AdmittingTime = "0800";
    object->VisitAttribute.VisitComments = "Emergency";
    object->StudyAttribute.InstitutionName = "EAST";
    object->StudyAttribute.DepartmentName = "WARD";
    object->StudyAttribute.StudyDate = date;
    object->StudyAttribute.StudyDescription = "Knee";
    object->StudyAttribute.StudyID = "S1";
    object->StudyAttribute.AccessionNumber = "A" + study_uid;
    object->StudyAttribute.ReferringPhysicianName = "Wrong^Doctor";
    object->StudyAttribute.TranscriptionistName = "Typist";
    object->StudyAttribute.AdditionalPatientHistory = "Fall";
    object->StudyAttribute.ProcedureCodeSeq.Add({"WRONG", "Wrong", "99LOCAL"});
    object->SeriesAttribute.Laterality = "R";
    // A day ahead, so each image claims to be newer than what a user enters during the test. The
    // corrections have to hold all the same.
    object->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 1);
    Store(*object);
  }

  static TPatientRecord Person(const std::string& patient_id) {
    TPatientRecord person;
    person.PatientID = patient_id;
    person.IssuerOfPatientID = "CITY";
    person.Name->LastName = "O'Neil, Jr.";
    person.Name->FirstName = "Jane";
    return person;
  }

  // Members are set up in the order of their declaration. The facilities must stay above the
  // colleagues, who look them up by name.
  const Facility east_{"EAST"}, west_{"WEST"};
  const Colleague anna_{"anna", "EAST", "ISREADINGPHYSICIAN"};
  const Colleague ben_{"ben", "EAST", "ISREADINGPHYSICIAN"};
  const Colleague carl_{"carl", "WEST", "ISREADINGPHYSICIAN"};
  const Colleague desk_{"desk", "EAST",
                        "CANCREATENEWPATIENT = 'Y', CANUPDATEPATIENTINFO = 'Y',"
                        " CANMERGEPATIENTS = 'Y', CANDELETESTUDIES = 'Y', CANASSIGNSTUDYPLAYERS"};
};

TEST_F(WorkingDayTest, FromRegistrationToReading) {
  // The patient was here before, and is registered a second time.
  CoPatientStudySeriesRecordService records(desk_.screen);
  // Both records have the same name and issuer and differ only in their ID. The images scanned
  // below go to one each, by ID and issuer.
  const int known =
      records.SaveAndReturnUpdatedPatientRecord(Person("OLD"), "", "", false)->InternalPatientID;
  const int again =
      records.SaveAndReturnUpdatedPatientRecord(Person("NEW"), "", "", false)->InternalPatientID;
  Scan("OLD", "1.2.1", "20230601");
  Scan("NEW", "1.2.2", "20240601");

  // Images show where they were made, and nowhere else.
  EXPECT_THAT(anna_.Sees("All"), ElementsAre("1.2.2", "1.2.1"));
  // Carl belongs to WEST, while Scan names EAST as the institution.
  EXPECT_THAT(carl_.Sees("All"), IsEmpty());

  // The desk gives the study to Anna, to Ben, and to Anna again.
  const auto study = *records.GetDetailedStudyRecordWithStudyUID("1.2.2");
  CoStudyPlayerService players(desk_.screen);
  std::string reader;
  // Each assignment takes the study from the reader before. Anna comes twice so that giving it
  // back is tried too: at the end it is in her list and no longer in Ben's.
  for (const Colleague* colleague : {&anna_, &ben_, &anna_}) {
    EXPECT_TRUE(players.AssignStudiesToUser(TStudyPlayerType::sptReadingPhysician, colleague->id,
                                            "1.2.2", "", "", false, reader));
  }
  EXPECT_THAT(anna_.Sees("Mine"), ElementsAre("1.2.2"));
  EXPECT_THAT(ben_.Sees("Mine"), IsEmpty());

  // Both open it: the second one is warned, and the first one sees that.
  EXPECT_EQ(anna_.Open(study).ErrorCode, 0);
  const TDBPostResultInfo warning = ben_.Open(study);
  EXPECT_EQ(warning.ErrorCode, 33);
  EXPECT_THAT(warning.StringReturnArray[0], HasSubstr("anna"));
  CoPatientStudyTrackerService trackers(anna_.screen);
  // Ben was warned but not kept out, so both are listed as having it open.
  EXPECT_EQ(trackers.GetStudyTrackerList(study.InternalStudyID).size(), 2);

  // Only when the desk has merged the patients does Anna find the prior.
  TQueryModel any;
  // With this tag alone, any study of the same patient is a prior, whatever its modality. So the
  // answer depends only on whether both studies belong to one patient.
  any.QueryTags = "PatientID";
  const int model = CoStudyMatchService(admin_).StoreQueryModel(any);
  CoStudyMatchService priors(anna_.screen);
  EXPECT_THAT(priors.GetLocalRelevantPriors("1.2.2", model, 0), IsEmpty());
  // The first key is merged into the second: the record NEW goes and OLD stays, which is the ID
  // expected of both studies below.
  EXPECT_EQ(records.MergePatientRecords("", again, known).ErrorCode, 0);
  EXPECT_THAT(priors.GetLocalRelevantPriors("1.2.2", model, 0), ElementsAre("1.2.1"));

  // Nothing of either is lost, and Anna hears that the study has changed under her hands.
  const auto patient = *records.GetDetailedPatientRecordWithInternalPatID(known);
  EXPECT_EQ(patient.Name->LastName, "O'Neil, Jr.");
  ASSERT_EQ(patient.Studies.size(), 2);
  for (const TDetailedStudyRecord& merged : patient.Studies) {
    EXPECT_EQ(merged.PatientID, "OLD");
    EXPECT_EQ(merged.Series.size(), 1);
    int images, videos;
    trackers.GetNumOfImages(merged.InternalStudyID, images, videos);
    EXPECT_EQ(images, 1);
  }
  // The assignment was made before the merge and has to outlast it.
  EXPECT_THAT(anna_.Sees("Mine"), ElementsAre("1.2.2"));
  EXPECT_EQ(trackers.GetStudyNotification(study.InternalStudyID).UserActualName, "desk");

  // What still waits to be sent can't be deleted; the desk reads why.
  Insert("TRANSMITLIST",
         {{"SERVICEID", 1}, {"STUDYINSTANCEUID", "1.2.2"}, {"SOPINSTANCEUID", "1.2.2.1.1"}});
  // One waiting image is enough to refuse the whole study, and the refusal has to leave it in the
  // worklist.
  const TDBPostResultInfo refusal = records.DeleteStudyRecordWithUID("1.2.2", "");
  EXPECT_EQ(refusal.ErrorCode, 4);
  EXPECT_THAT(refusal.ErrorMessage, HasSubstr("Pending Queue"));
  EXPECT_THAT(anna_.Sees("All"), ElementsAre("1.2.2", "1.2.1"));
}

TEST_F(WorkingDayTest, WhatTheDeskHasCorrectedStays) {
  Scan("OLD", "1.2.1", "20240601");
  CoPatientStudySeriesRecordService records(desk_.screen);
  auto patient = *records.GetDetailedPatientRecordWithIssuerAndPatID("OLD", "CITY", true);
  patient.Name->LastName = "O'Neill";
  records.SaveAndReturnUpdatedPatientRecord(patient, "", "", false);
  Scan("OLD", "1.2.2", "20240602");  // the scanner has the old name
  patient = *records.GetDetailedPatientRecordWithIssuerAndPatID("OLD", "CITY", false);
  EXPECT_EQ(patient.Name->LastName, "O'Neill");
  EXPECT_EQ(patient.Studies.size(), 2);

  TPatientRecord newcomer = Person("NEW");
  newcomer.Sex = "O";
  records.SaveAndReturnUpdatedPatientRecord(newcomer, "", "", false);
  Scan("NEW", "1.2.3", "20240603");
  patient = *records.GetDetailedPatientRecordWithIssuerAndPatID("NEW", "CITY", false);
  EXPECT_EQ(patient.Sex, "O") << "as the desk has entered it";
  EXPECT_EQ(patient.Studies.size(), 1);

  CoPatientStudySeriesRecordService chief(LogIn(TestDatabase::kAdministrator));
  // The planned study has no StudyInstanceUID, only the accession number A1.2.4 that Scan makes
  // from 1.2.4. The image has to find it by that number and fill the same record, which is why it
  // is read back by its key. The notes stay as entered, not "Fall" as in the image, while the
  // empty StudyID is filled.
  TStudyRecord planned;
  planned.InternalPatientID = patient.InternalPatientID;
  planned.AccessionNumber = "A1.2.4";
  planned.ClinicalNotes = "Hit by a car";
  const int key = chief.SaveAndReturnUpdatedStudyRecord(planned, 0, "")->InternalStudyID;
  Scan("NEW", "1.2.4", "20240604");
  auto study = *chief.GetDetailedStudyRecordWithInternalStudyID(key);
  EXPECT_EQ(study.ClinicalNotes, "Hit by a car");
  EXPECT_EQ(study.StudyID, "S1") << "which nobody has entered";

  study = *chief.GetDetailedStudyRecordWithStudyUID("1.2.2");
  // The next image of this study names Wrong^Doctor again.
  study.ReferringPhysician->LastName = "Right";
  chief.SaveAndReturnUpdatedStudyRecord(study, 0, "");
  Scan("OLD", "1.2.2", "20240602", 2);
  study = *chief.GetDetailedStudyRecordWithStudyUID("1.2.2");
  EXPECT_EQ(study.ReferringPhysician->LastName, "Right");

  study = *chief.GetDetailedStudyRecordWithStudyUID("1.2.1");
  study.ClinicalNotes = "Fall from a ladder";
  chief.SaveAndReturnUpdatedStudyRecord(study, 0, "");
  Scan("OLD", "1.2.1", "20240601", 3);
  study = *chief.GetDetailedStudyRecordWithStudyUID("1.2.1");
  EXPECT_EQ(study.ClinicalNotes, "Fall from a ladder");

  // The next image still carries A1.2.1, so from here on the study can be recognized by its UID
  // but not by its accession number. The series is a record of its own and is saved separately.
  study.AccessionNumber = "RIGHT";
  study.StudyDescription = "Left knee";
  chief.SaveAndReturnUpdatedStudyRecord(study, 0, "");
  TSeriesRecord series = study.Series[0];
  series.Laterality = "L";
  chief.SaveAndReturnUpdatedSeriesRecord(series, 0, "");
  Scan("OLD", "1.2.1", "20240601", 2);
  study = *chief.GetDetailedStudyRecordWithStudyUID("1.2.1");
  EXPECT_EQ(study.AccessionNumber + " " + study.StudyDescription, "RIGHT Left knee");
  EXPECT_EQ(study.Series[0].Laterality, "L");

  // The same kind of correction through the form, which is another service, has to be remembered
  // as well.
  CoRISStudyInfoService forms(LogIn(TestDatabase::kAdministrator));
  auto form = forms.GetStudyInfo("1.2.2");
  form.AccessionNumber = "RIGHT2";
  form.StudyDescription = "Right knee";
  form.StudyID.clear();
  EXPECT_EQ(forms
                .PostStudyInfo(form, "", "", form, 0, false, false, false, false, false, false,
                               false, false, false, false, false)
                .ErrorMessage,
            "");
  series = *chief.GetSeriesRecordWithSeriesUID("1.2.2.1");
  series.Contrast = 1;  // the scanner hasn't told the agent
  chief.SaveAndReturnUpdatedSeriesRecord(series, 0, "");
  Scan("OLD", "1.2.2", "20240602", 3);
  form = forms.GetStudyInfo("1.2.2");
  EXPECT_EQ(form.AccessionNumber + " " + form.StudyDescription, "RIGHT2 Right knee");
  EXPECT_EQ(chief.GetSeriesRecordWithSeriesUID("1.2.2.1")->Contrast, 1);
  // An emptied StudyID doesn't stay empty: it becomes the key of the study as text. What matters
  // is that the image doesn't bring back S1.
  EXPECT_EQ(form.StudyID, std::to_string(form.InternalStudyID)) << "emptied";
}

TEST_F(WorkingDayTest, WhatUsersHaveRemovedFromAnExamStaysAway) {
  Scan("OLD", "1.2.1", "20240601");
  CoPatientStudySeriesRecordService chief(LogIn(TestDatabase::kAdministrator));
  auto study = *chief.GetDetailedStudyRecordWithStudyUID("1.2.1");
  // Holds study by reference, so it tells of whatever was read last, also after study is assigned
  // anew below.
  const auto told = [&] {
    return study.ClinicalNotes + study.ReferringPhysician->LastName +
           study.Transcriptionist->LastName;
  };
  // Notes, physician and typist as the image brought them. Without this look, finding them empty
  // at the end would prove nothing.
  EXPECT_EQ(told(), "FallWrongTypist");
  study.ClinicalNotes.clear();
  *study.ReferringPhysician = *study.Transcriptionist = {};
  chief.SaveAndReturnUpdatedStudyRecord(study, 0, "");
  auto patient = *chief.GetDetailedPatientRecordWithInternalPatID(study.InternalPatientID);
  EXPECT_EQ(patient.HomePhone, "555");
  patient.HomePhone.clear();
  chief.SaveAndReturnUpdatedPatientRecord(patient, "", "", false);
  TSeriesRecord series = study.Series[0];
  series.Laterality.clear();
  chief.SaveAndReturnUpdatedSeriesRecord(series, 0, "");
  CoRISStudyInfoService forms(LogIn(TestDatabase::kAdministrator));
  auto form = forms.GetStudyInfo("1.2.1");
  EXPECT_EQ(form.ProcAndStudyDetailSummaryListInfo.size(), 1);
  // A changed list of codes is posted with ProcCodeChanged set to true; the tests that leave the
  // codes alone pass false in its place.
  form.ProcAndStudyDetailSummaryListInfo.clear();
  EXPECT_EQ(form.PatientVisitInfo->VisitDescription, "Emergency");
  form.PatientVisitInfo->VisitDescription.clear();
  EXPECT_EQ(forms
                .PostStudyInfo(form, "", "", form, 0, false, false, false, /*ProcCodeChanged=*/true,
                               false, false, false, false, false, false, false)
                .ErrorMessage,
            "");
  Scan("OLD", "1.2.1", "20240601", 2);
  study = *chief.GetDetailedStudyRecordWithStudyUID("1.2.1");
  EXPECT_EQ(told(), "");
  form = forms.GetStudyInfo("1.2.1");
  EXPECT_THAT(form.ProcAndStudyDetailSummaryListInfo, IsEmpty());
  EXPECT_EQ(form.PatientVisitInfo->VisitDescription, "");
  EXPECT_EQ(study.Series[0].Laterality, "");
  // The phone number belongs to the patient, so not even the first image of another study may
  // bring it back.
  Scan("OLD", "1.2.2", "20240602");
  patient = *chief.GetDetailedPatientRecordWithInternalPatID(study.InternalPatientID);
  EXPECT_EQ(patient.HomePhone, "");
}

TEST_F(WorkingDayTest, AnExamKeepsEachValueThatAUserCorrectsAlone) {
  CoRISStudyInfoService forms(LogIn(TestDatabase::kAdministrator));
  // Each entry changes one thing and is tried on a study of its own, 1.2.1 to 1.2.5, so no
  // correction can be kept just because another one was made beside it. The weight, for one, goes
  // from the 700 of the image to 70, and the times go back by a day.
  const std::function<void(TPatientStudyInfo&)> corrections[] = {
      [](TPatientStudyInfo& form) { form.StudyDateTime -= 1; },
      [](TPatientStudyInfo& form) { form.DepartmentName = std::string("WARD 2"); },
      [](TPatientStudyInfo& form) { form.PatientVisitInfo->Weight = 70; },
      [](TPatientStudyInfo& form) { form.PatientVisitInfo->VisitDateTime -= 1; },
      [&](TPatientStudyInfo& form) { form.PatientVisitInfo = forms.CreateNewPatientVisit(); }};
  int number = 0;
  for (const auto& correct : corrections) {
    const std::string study = "1.2." + std::to_string(++number);
    Scan("OLD", study, "20240601");
    auto form = forms.GetStudyInfo(study);
    correct(form);
    const TDBPostResultInfo result =
        forms.PostStudyInfo(form, "", "", form, 0, false, false, false, false, false, false, false,
                            false, false, false, false);
    EXPECT_EQ(result.ErrorMessage, "");
    Scan("OLD", study, "20240601", 2);
    const auto after = forms.GetStudyInfo(study);
    // Everything is compared with the posted form each time, not just the value that was changed,
    // so what the user left alone has to stay too. The number tells which correction has failed.
    EXPECT_EQ(after.StudyDateTime, form.StudyDateTime) << number;
    EXPECT_EQ(after.DepartmentName, form.DepartmentName) << number;
    EXPECT_EQ(after.PatientVisitInfo->VisitNumber, form.PatientVisitInfo->VisitNumber) << number;
    EXPECT_EQ(after.PatientVisitInfo->Weight, form.PatientVisitInfo->Weight) << number;
    EXPECT_EQ(after.PatientVisitInfo->VisitDateTime, form.PatientVisitInfo->VisitDateTime)
        << number;
  }
}

// Its first image still names the former one, as the worklist had it by then.
TEST_F(WorkingDayTest, AnOrderedExamStaysInTheVisitThatAUserHasChosen) {
  CoRISStudyInfoService forms(LogIn(TestDatabase::kAdministrator));
  Scan("OLD", "1.2.1", "20240601");
  // Gives the only visit so far the number that Scan will send with 1.2.2, so that the image will
  // name a visit that exists.
  Execute("UPDATE PATIENTVISIT SET VISITNUMBER = 'V1.2.2'");
  // PATIENTSTUDY holds a single row here, so the SELECT makes exactly one new study, of the same
  // patient and in the same visit. Its accession number is the one Scan derives from 1.2.2.
  Execute(
      "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, ACCESSIONNUMBER, INTERNALPATIENTID,"
      " INTERNALVISITID, STATUSORDER)"
      " SELECT '1.2.2', 'A1.2.2', INTERNALPATIENTID, INTERNALVISITID, 20 FROM PATIENTSTUDY");
  auto form = forms.GetStudyInfo("1.2.2");
  form.PatientVisitInfo = forms.CreateNewPatientVisit();
  EXPECT_EQ(forms
                .PostStudyInfo(form, "", "", form, 0, false, false, false, false, false, false,
                               false, false, false, false, false)
                .ErrorMessage,
            "");
  const std::string chosen = forms.GetStudyInfo("1.2.2").PatientVisitInfo->VisitNumber;
  // If the new visit had the same number as the former one, the last comparison couldn't tell them
  // apart.
  EXPECT_NE(chosen, "V1.2.2");
  Scan("OLD", "1.2.2", "20240601");
  EXPECT_EQ(forms.GetStudyInfo("1.2.2").PatientVisitInfo->VisitNumber, chosen);
}

TEST_F(WorkingDayTest, AnExamWithoutAVisitStaysInTheOneThatAUserPutsItInto) {
  CoRISStudyInfoService forms(LogIn(TestDatabase::kAdministrator));
  Scan("OLD", "1.2.1", "20240601");
  TPatientVisitInfo entered;
  entered.VisitNumber = "E7";
  // Counted up before each scan: the two rounds send images 2 and 3, then 4 and 5, so no image is
  // sent twice.
  int number = 1;
  // First a visit that is already stored, that of the other study with the number V1.2.1, then one
  // that the user types in with nothing but a number.
  for (const TPatientVisitInfo& chosen : {*forms.GetStudyInfo("1.2.1").PatientVisitInfo, entered}) {
    Scan("OLD", "1.2.2", "20240602", ++number);
    // Takes the study out of its visit and also forgets that one was chosen, so the second round
    // starts like the first.
    Execute(
        "UPDATE PATIENTSTUDY SET INTERNALVISITID = NULL, ISVISITCHOSEN = NULL"
        " WHERE STUDYINSTANCEUID = '1.2.2'");
    auto form = forms.GetStudyInfo("1.2.2");
    form.PatientVisitInfo = chosen;
    // The flag after the 0 is true for a visit that has no key yet.
    EXPECT_EQ(forms
                  .PostStudyInfo(form, "", "", form, 0, chosen.InternalVisitID < 1, false, false,
                                 false, false, false, false, false, false, false, false)
                  .ErrorMessage,
              "");
    Scan("OLD", "1.2.2", "20240602", ++number);
    EXPECT_EQ(forms.GetStudyInfo("1.2.2").PatientVisitInfo->VisitNumber, chosen.VisitNumber);
  }
}

TEST_F(WorkingDayTest, AVisitStaysCorrectedWhenItsExamIsGivenToAnotherPatient) {
  CoPatientStudySeriesRecordService chief(LogIn(TestDatabase::kAdministrator));
  CoRISStudyInfoService forms(LogIn(TestDatabase::kAdministrator));
  TPatientRecord other = Person("NEW");
  other.Name->FirstName = "Paula";
  const int owner =
      chief.SaveAndReturnUpdatedPatientRecord(other, "", "", false)->InternalPatientID;
  int number = 0;
  // Emptying the description is a correction as much as writing another one, so both are tried.
  for (const std::string description : {"Check-up", ""}) {
    const std::string uid = "1.2." + std::to_string(++number);
    const std::string day = "2024060" + std::to_string(number);
    Scan("OLD", uid, day.c_str());
    auto form = forms.GetStudyInfo(uid);
    form.PatientVisitInfo->VisitDescription = description;
    EXPECT_EQ(forms
                  .PostStudyInfo(form, "", "", form, 0, false, false, false, false, false, false,
                                 false, false, false, false, false)
                  .ErrorMessage,
              "");
    auto study = *chief.GetDetailedStudyRecordWithStudyUID(uid);
    // The visit is corrected first and the study moved afterwards, so the correction has to go
    // along to the new owner. The device still says OLD in the next image, but a patient chosen by
    // a user has to stay as well.
    study.InternalPatientID = owner;
    chief.SaveAndReturnUpdatedStudyRecord(study, 0, "");
    Scan("OLD", uid, day.c_str(), 2);
    form = forms.GetStudyInfo(uid);
    EXPECT_EQ(form.PatientID, "NEW");
    EXPECT_EQ(form.PatientVisitInfo->VisitDescription, description);
  }
}

TEST_F(WorkingDayTest, AFormThatKeepsWholeSecondsCorrectsNoTime) {
  Scan("OLD", "1.2.1", "20240601");
  // The stored time has a fraction of a second that the form below drops. The 0.4567 seconds
  // between the two must not pass for a correction, or posting an untouched form would shut out
  // later values from the device.
  Execute("UPDATE PATIENTSTUDY SET STUDYDATETIME = '2024-06-01 10:15:30.4567'");
  CoRISStudyInfoService forms(LogIn(TestDatabase::kAdministrator));
  auto form = forms.GetStudyInfo("1.2.1");
  form.StudyDateTime = EncodeDate(2024, 6, 1) + EncodeTime(10, 15, 30);
  forms.PostStudyInfo(form, "", "", form, 0, false, false, false, false, false, false, false, false,
                      false, false, false);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE ISCORRECTED = 'Y'"), 0);
}

TEST_F(WorkingDayTest, PeopleAndCodesOfAnExamAreUpToUsersOnceTheyHaveChangedThem) {
  Scan("OLD", "1.2.1", "20240601");
  const ServiceConnection admin = LogIn(TestDatabase::kAdministrator);
  TStudyPlayer right;
  right.LastName = "Right";
  right.PlayerType = TStudyPlayerType::sptReferringPhysician;
  CoStudyPlayerService(admin).AssignStudiesToPlayer(right, {"1.2.1"}, "", "");
  // Written past the services, so nothing marks it as the work of a user. The next image may
  // therefore replace it, while the physician assigned above stays.
  Execute("UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = 'Knie'");
  Scan("OLD", "1.2.1", "20240601", 2);
  const auto study =
      *CoPatientStudySeriesRecordService(admin).GetDetailedStudyRecordWithStudyUID("1.2.1");
  EXPECT_EQ(study.ReferringPhysician->LastName, "Right");
  EXPECT_EQ(study.StudyDescription, "Knee") << "which no user has corrected";

  CoRISStudyInfoService forms(admin);
  auto form = forms.GetStudyInfo("1.2.1");
  ASSERT_EQ(form.ProcAndStudyDetailSummaryListInfo.size(), 1);
  // The code has to be in the table first, because the form refers to it by key. Only that key is
  // changed in the one entry, and the name RIGHT expected at the end is looked up from it.
  Execute("INSERT INTO PROCCODES (PROCCODENAME, DESCRIPTION) VALUES ('RIGHT', 'Right')");
  form.ProcAndStudyDetailSummaryListInfo[0].InternalProcCodeID =
      Number("SELECT PROCCODEID FROM PROCCODES WHERE PROCCODENAME = 'RIGHT'");
  EXPECT_EQ(forms
                .PostStudyInfo(form, "", "", form, 0, false, false, false, /*ProcCodeChanged=*/true,
                               false, false, false, false, false, false, false)
                .ErrorMessage,
            "");
  Scan("OLD", "1.2.1", "20240601", 3);
  form = forms.GetStudyInfo("1.2.1");
  ASSERT_EQ(form.ProcAndStudyDetailSummaryListInfo.size(), 1);
  EXPECT_EQ(form.ProcAndStudyDetailSummaryListInfo[0].ProcCodeName, "RIGHT");

  // Puts in a wrong name and takes away the mark that a user has set it. The next image has to win
  // here, although the codes of the same study were corrected: people and codes are remembered
  // separately.
  Execute("UPDATE STUDYPLAYERLIST SET LASTNAME = 'Mistyped', ISCORRECTED = NULL");
  Scan("OLD", "1.2.1", "20240601", 4);
  EXPECT_EQ(forms.GetStudyInfo("1.2.1").ReferringPhysician->LastName, "Wrong")
      << "whom no user has named, though they have corrected the codes";
}

TEST_F(WorkingDayTest, ADeviceCorrectsWhoseAnExamIsThatUsersHaveCorrected) {
  Scan("P1", "1.2.1", "20240601");
  CoPatientStudySeriesRecordService records(LogIn(TestDatabase::kAdministrator));
  auto study = *records.GetDetailedStudyRecordWithStudyUID("1.2.1");
  study.StudyDescription = "Left knee";
  records.SaveAndReturnUpdatedStudyRecord(study, 0, "");
  // The same study now comes with another patient ID. The user has corrected the description but
  // never the patient, so the device may still move the study to P2, and the description has to go
  // along unchanged.
  Scan("P2", "1.2.1", "20240601", 2);
  study = *records.GetDetailedStudyRecordWithStudyUID("1.2.1");
  EXPECT_EQ(study.PatientID + " " + study.StudyDescription, "P2 Left knee");
}

}  // namespace
}  // namespace station
