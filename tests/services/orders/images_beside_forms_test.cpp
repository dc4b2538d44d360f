// Images arrive while the desk has a form of their exam or patient open.

#include <gtest/gtest.h>

#include <functional>
#include <thread>
#include <vector>

#include "contract/insured_coverage_info_service.h"
#include "contract/object_storage_service.h"
#include "contract/patient_registration_info_service.h"
#include "contract/ris_study_info_service.h"
#include "contract/study_player_service.h"
#include "tests/services/records/storing_test.h"
#include "tests/support/ct_image.h"

namespace station {
namespace {

using Study = TPatientStudyInfo;
using Patient = TPatientRegistrationInfo;

// The first four are compared with or written to StatusOrder, whereas kUpdated is the ErrorCode of
// a refused save.
constexpr int kArrived = 80, kDone = 105, kDiscontinued = 110, kComplete = 120, kUpdated = 24;

// The tests open a form through one session, let images or another session change the same rows,
// and then save the form, which by now is stale. What Save hands back, or its ErrorCode, shows how
// the changes were merged or refused.
class ImagesBesideFormsTest : public StoringTest {
 protected:
  ImagesBesideFormsTest() {
    // OpenPatient and the insurance test rely on the key 7.
    AddPatient("P1", {{"INTERNALPATIENTID", 7},
                      {"FAMILYNAME", "Doe"},
                      {"GIVENNAME", "Jane"},
                      {"SEX", "F"},
                      {"BIRTHDATE", "1970-01-31"}});
    // Gives the names D501 and D502; an image refers to the second by name, a form to the first by
    // its number.
    for (const int code : {501, 502}) {
      Insert("DIAGCODES", {{"DIAGCODEID", code}, {"DIAGCODENAME", "D" + std::to_string(code)}});
    }
  }

  // The orders share one patient and one day, which the weight test needs.
  void Order(int study) {
    AddStudy(study, "P1", {{"STATUSORDER", 20}, {"STUDYDATETIME", "2024-02-01 09:00"}});
  }

  // The next image of the study, as a modality sends it.
  void Receive(int study, const std::function<void(TZRDicomObject&)>& tell = {}) {
    CTImage image;
    image.StudyInstanceUID = Uid(study);
    image.SeriesInstanceUID = Uid(study) + ".1";
    // Counts up across all studies of a test, so no two images share a number.
    image.InstanceNumber = ++images_;
    const auto object = image.Make();
    object->PatientAttribute.IssuerOfPatientID = "CITY";
    // Runs after the defaults are set and before the bytes are made, so a test can override any
    // attribute and still have it sent.
    if (tell) tell(*object);
    const std::vector<std::byte> bytes = object->ToBytes();
    Binary data;
    data.assign(bytes.begin(), bytes.end());
    // Goes through a session of its own, so the station can tell the arrival of images from a
    // change made at the desk.
    const TStoreResult result = CoObjectStorageService(receiver_).StoreObjectWithOption(
        data, "", true, false, "CT1", "", "");
    EXPECT_EQ(result.StoreStatus, TStoreStatus::ssSuccess) << result.Message;
  }
  // Calls the database procedure directly. Receive doesn't do it, so a test that expects kComplete
  // has to call this after its images.
  static void Complete(int study) {
    Execute("EXECUTE PROCEDURE SET_STUDYSTATUS_RECEIVECOMPLETE(-1, '" + Uid(study) + "', 'CT1')");
  }

  static TDBPostResultInfo Save(const ServiceConnection& desk, Study& study) {
    // The argument also takes the result, so the input is copied first. Afterwards the caller's
    // form holds what the station returned, no longer what was sent.
    const Study form = study;
    return CoRISStudyInfoService(desk).PostStudyInfo(form, "", "", study, 0, false, false, false,
                                                     false, true, false, false, false, false, false,
                                                     true);
  }
  static TDBPostResultInfo Save(const ServiceConnection& desk, Patient& patient) {
    const Patient form = patient;
    return CoPatientRegistrationInfoService(desk).UpdatePatientRegistration(form, "", "", patient,
                                                                            {});
  }
  // The session matters as well as the study: a save is judged by what its own session was shown,
  // so open and save a form through the same connection.
  static Study Open(const ServiceConnection& desk, int study) {
    return CoRISStudyInfoService(desk).GetStudyInfo(Uid(study));
  }
  static Patient OpenPatient(const ServiceConnection& desk) {
    return CoPatientRegistrationInfoService(desk).GetPatientRegistration(7);
  }

  const ServiceConnection receiver_ = LogIn(TestDatabase::kAdministrator);
  // Logs in as the same user as receiver_, so a colleague is told apart by the session and not by
  // the user name.
  const ServiceConnection other_desk_ = LogIn(TestDatabase::kAdministrator);
  int images_ = 0;
};

TEST_F(ImagesBesideFormsTest, AnOrderKeepsWhatBothHaveTold) {
  Order(1);
  // Opened before the image arrives, so the form knows none of the values below.
  Study form = Open(admin_, 1);
  Receive(1, [](TZRDicomObject& image) {
    image.StudyAttribute.StudyComments = "Pacemaker";
    image.StudyAttribute.AdditionalPatientHistory = "Fall";
    image.StudyAttribute.OperatorName = "Tech^Tim";
    image.StudyAttribute.DiagnosisCodeSeq.Add({"D502", "Fracture", "I10"});
    image.VisitAttribute.AdmissionID = "A17";
    image.VisitAttribute.AdmittingDate = "20240201";
    image.PatientAttribute.PatientsSize = 1.8;
  });
  Complete(1);
  form.Comments = "Call back";
  form.Priority = 3;
  form.StatusOrder = kDone;
  form.PatientVisitInfo->Weight = 70;
  form.DiagCodeList.Add().InternalDiagCodeID = 501;
  // Kept because Save overwrites form; this copy still lacks everything the image told.
  Study sent = form;
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  // Text from both sides is joined, the image's first, with a line break between.
  EXPECT_EQ(form.Comments, "Pacemaker\r\nCall back");
  EXPECT_EQ(form.ClinicalNotes, "Fall");
  EXPECT_EQ(form.Priority, 3);
  // The form asked for 105, but the images had completed the exam in the meantime, so 120 stays.
  EXPECT_EQ(form.StatusOrder, kComplete) << "or nobody would read it";
  EXPECT_EQ(form.PerformingTechnologist->LastName, "Tech");
  EXPECT_EQ(form.PatientVisitInfo->VisitNumber, "A17");
  EXPECT_NEAR(form.PatientVisitInfo->Height, 1.8, 0.001);
  EXPECT_EQ(form.PatientVisitInfo->Weight, 70);
  // D502 came with the image and 501 from the form.
  EXPECT_EQ(form.DiagCodeList.size(), 2);

  // Some front ends go on with what they have sent.
  sent.Comments = "Call back at 5";
  // Saving the stale copy again must replace the desk's own part and keep the image's: neither a
  // second "Pacemaker" nor the former "Call back" may remain.
  ASSERT_EQ(Save(admin_, sent).ErrorMessage, "");
  EXPECT_EQ(sent.Comments, "Pacemaker\r\nCall back at 5");
  EXPECT_EQ(sent.StatusOrder, kComplete);

  form = sent;
  // 110 is below 120 as well, yet it is accepted here, so the higher number doesn't simply win.
  // This form was returned by the last save and has shown the completed status.
  form.StatusOrder = kDiscontinued;
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  EXPECT_EQ(form.StatusOrder, kDiscontinued);
}

TEST_F(ImagesBesideFormsTest, AWeightIsEnteredWhileTheyArriveForAnotherExamOfTheDay) {
  Study form;
  // Study 1 comes last, so form stays with it while the threads below change study 2.
  for (const int study : {2, 1}) {
    Order(study);
    form = Open(admin_, study);
    form.PatientVisitInfo->Weight = 70;
    ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  }
  std::vector<std::jthread> images;
  // Four threads with 40 updates each make 160 changes that compete with the eight saves. They
  // stand in for arriving images by naming STATION as the session.
  for (int i = 0; i < 4; ++i) {
    images.emplace_back([] {
      for (int change = 0; change < 40; ++change) {
        Execute("UPDATE PATIENTSTUDY SET CHANGEDBYSESSION = 'STATION' WHERE INTERNALSTUDYID = 2");
      }
    });
  }
  for (const int weight : {80, 81, 82, 83, 84, 85, 86, 87}) {
    form.PatientVisitInfo->Weight = weight;
    EXPECT_EQ(Save(admin_, form).ErrorMessage, "");
  }
  // Destroying a jthread joins it, so all updates have ended before the result is read.
  images.clear();
  // Read from study 2 although the weights were saved with study 1: exams of the same day share
  // it.
  EXPECT_EQ(Open(admin_, 2).PatientVisitInfo->Weight, 87);
}

TEST_F(ImagesBesideFormsTest, AnOrderIsRefusedOnceAColleagueHasChangedItBeforeOrAfterThem) {
  // Each case runs before and after the image, on a fresh order each time, which makes ten
  // studies. The second order shows whether a later image hides a colleague's change, the first
  // whether it is noticed when it is the latest.
  const struct {
    const char* what;
    std::function<void(int study)> happen;
    int code;
  } cases[] = {
      {"nothing else", [](int) {}, 0},
      {"the same desk has assigned it",
       [&](int study) {
         TStudyPlayer reader;
         reader.LastName = "Reed";
         CoStudyPlayerService(admin_).AssignStudiesToPlayer(reader, {Uid(study)}, "", "");
       },
       0},
      {"a colleague has assigned it",
       [&](int study) {
         TStudyPlayer reader;
         reader.LastName = "Reed";
         CoStudyPlayerService(other_desk_).AssignStudiesToPlayer(reader, {Uid(study)}, "", "");
       },
       kUpdated},
      {"a colleague has written a note",
       [&](int study) {
         Study theirs = Open(other_desk_, study);
         theirs.ClinicalNotes = "Left knee";
         EXPECT_EQ(Save(other_desk_, theirs).ErrorMessage, "");
       },
       kUpdated},
      {"the report was signed",
       [](int study) {
         // Written straight to the table, without naming a session that made the change.
         Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 200 WHERE INTERNALSTUDYID = " +
                 std::to_string(study));
       },
       kUpdated},
  };
  int study = 0;
  for (const auto& c : cases) {
    for (const bool is_before : {true, false}) {
      Order(++study);
      Study form = Open(admin_, study);
      if (is_before) c.happen(study);
      Receive(study);
      if (!is_before) c.happen(study);
      Complete(study);
      // Copied before the saves, so both sessions send the same stale content.
      Study unknown = form;
      form.Symptom = unknown.Symptom = "Pain";
      // A new session has opened nothing, so it is refused even where nothing else happened. It
      // goes first, and its refusal must leave the order as it was for the save below.
      EXPECT_EQ(Save(LogIn(TestDatabase::kAdministrator), unknown).ErrorCode, kUpdated)
          << c.what << ": the station doesn't know what that form has shown";
      EXPECT_EQ(Save(admin_, form).ErrorCode, c.code) << c.what << is_before;
    }
  }
}

// Such as a field of the form that is saved at once.
TEST_F(ImagesBesideFormsTest, AnOrderKeepsWhatTheyHaveToldAlsoIfItsDeskHasChangedItSince) {
  Order(1);
  Study form = Open(admin_, 1);
  Receive(1, [](TZRDicomObject& image) { image.StudyAttribute.StudyComments = "Pacemaker"; });
  Complete(1);
  // Comes after the image, so the desk itself made the latest change. That must not pass for the
  // desk having seen the comment or the completion.
  CoRISStudyInfoService(admin_).UpdateScheduledModality(Uid(1), "MR", "", "");
  form.Comments = "Call back";
  form.StatusOrder = kDone;
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  EXPECT_EQ(form.Comments, "Pacemaker\r\nCall back");
  EXPECT_EQ(form.StatusOrder, kComplete);
}

TEST_F(ImagesBesideFormsTest, ARegistrationTakesWhatTheyTellOfThePatientButNotAColleaguesChange) {
  Order(1);
  Patient form = OpenPatient(admin_);
  Receive(1, [](TZRDicomObject& image) {
    image.PatientAttribute.SetPatientsPersonalEmail("jane@doe.org");
    image.PatientAttribute.PatientComments = "Deaf";
  });
  form.ContactCity = "Bonn";
  form.Notes = "Prefers mornings";
  form.PatientAllergyList.Add().AllergyName = "Nuts";
  // The desk and the image changed different fields, apart from the notes, which are joined.
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  EXPECT_EQ(form.ContactEmail, "jane@doe.org");
  EXPECT_EQ(form.ContactCity, "Bonn");
  EXPECT_EQ(form.Notes, "Deaf\r\nPrefers mornings");

  form = OpenPatient(admin_);
  // From here a colleague's change lies between opening the form and the image.
  Patient theirs = OpenPatient(other_desk_);
  theirs.ContactHomePhone = "1";
  ASSERT_EQ(Save(other_desk_, theirs).ErrorMessage, "");
  Receive(1, [](TZRDicomObject& image) { image.PatientAttribute.CountryOfResidence = "DE"; });
  // Makes sure that the image did reach the patient after the colleague. It is read through the
  // other desk, so that admin_ isn't shown the new state before it saves.
  ASSERT_EQ(OpenPatient(other_desk_).ContactCountry, "DE");
  form.ContactCity = "Ulm";
  // The image's change alone would be merged, as above; the phone number beneath it still has to
  // cause the refusal.
  EXPECT_EQ(Save(admin_, form).ErrorCode, kUpdated);
}

TEST_F(ImagesBesideFormsTest, AnOrderWithoutThemGetsTheStatusThatItsDeskHasChosenLast) {
  Order(1);
  Study form = Open(admin_, 1);
  CoRISStudyInfoService(admin_).UpdateScheduledModality(Uid(1), "MR", "", "");
  // Marks the completion as made by the session that last updated the row, so no image accounts
  // for it. The update has no condition because this test has a single order.
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = " + std::to_string(kComplete) +
          ", CHANGEDBYSESSION = LASTUPDATEUSERSESSIONGUID");
  form.StatusOrder = kArrived;
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  // 80 replaces 120 here, unlike in the tests where images had completed the exam.
  EXPECT_EQ(form.StatusOrder, kArrived);
}

// Such as an insurance, which is saved at once.
TEST_F(ImagesBesideFormsTest, ARegistrationKeepsTheirNotesAlsoIfItsDeskHasChangedThePatientSince) {
  Insert("FINANCIALTYPE", {{"FINANCIALTYPEID", 5}, {"FINANCIALTYPENAME", "INSURED"}});
  Insert("INSURANCECOMPANY", {{"COMPANYID", 9}, {"COMPANYNAME", "Rock"}, {"FINANCIALTYPEID", 5}});
  Order(1);
  Patient form = OpenPatient(admin_);
  Receive(1, [](TZRDicomObject& image) { image.PatientAttribute.PatientComments = "Deaf"; });
  TInsuredCoverageInfo coverage;
  coverage.InsuranceCompanyID = 9;
  coverage.ActiveCoverage = "A";
  // Changes the patient from the same desk after the image, while the form is still open.
  EXPECT_EQ(CoInsuredCoverageInfoService(admin_)
                .AddInsuredCoverage(7, coverage, "", "", coverage)
                .ErrorMessage,
            "");
  form.Notes = "Prefers mornings";
  // Taken before Save puts the joined notes into form.
  Patient sent = form;
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  EXPECT_EQ(form.Notes, "Deaf\r\nPrefers mornings");
  sent.Notes = "Prefers evenings";
  ASSERT_EQ(Save(admin_, sent).ErrorMessage, "");
  // The second save starts from notes without "Deaf", which must appear once, with "evenings" in
  // place of "mornings".
  EXPECT_EQ(sent.Notes, "Deaf\r\nPrefers evenings");
}

}  // namespace
}  // namespace station
