/*
 * Tests what the station stores when the form of a study is saved, and what it hands back to the
 * form. A fixture sets up one patient, one facility and a few codes. The tests then fill in a
 * Study, post it through the fixture's helper, and check the returned Study, a fresh read or the
 * tables themselves. Posting overwrites the Study it is given, so posting the same object again
 * acts as a form that goes on with the station's answer, while posting a copy kept from earlier
 * acts as one that was left open. Many tests depend on the order of their saves, since the
 * station's answer depends on who changed the study last and what was sent before.
 */
#include <gmock/gmock.h>

#include <functional>
#include <map>

#include "contract/patient_studies_and_linked_patient_studies_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/report_info_service.h"
#include "contract/ris_study_info_service.h"
#include "contract/study_group_service.h"
#include "contract/study_player_service.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/utc_offset.h"
#include "host/config_viewer.h"
#include "tests/services/worklist/worklist_test.h"
#include "tests/support/at_once.h"
#include "tests/support/each.h"
#include "tests/support/time_zone.h"

namespace station {
namespace {

using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

using Study = TPatientStudyInfo;

// Which parts of the form the user has filled in.
struct Filled {
  bool codes = false;
  bool people = false;
  bool custom = false;
  bool new_visit = false;
};

// The rows set up here are what the numbers in the tests refer to: patient 7 is Ann Smith,
// facility 1 is North, and the codes are 501 and 502. A test that adds facilities, departments or
// patients has to use other keys.
class StudyFormTest : public WorklistTest {
 protected:
  StudyFormTest() {
    AddPatient("P1", {{"INTERNALPATIENTID", 7}, {"FAMILYNAME", "Smith"}, {"GIVENNAME", "Ann"}});
    Insert("FACILITIES",
           {{"INTERNALFACILITYID", 1}, {"FACILITYNAME", "North"}, {"REFERRING", "Y"}});
    // Procedures and diagnoses get the same keys, so that one number can serve for both: 501 is
    // the procedure CODE501 and also the diagnosis D501. AddProcedure relies on this.
    for (const int code : {501, 502}) {
      Insert("PROCCODES", {{"PROCCODEID", code},
                           {"PROCCODENAME", "CODE" + std::to_string(code)},
                           {"ISACTIVE", "Y"}});
      Insert("DIAGCODES", {{"DIAGCODEID", code}, {"DIAGCODENAME", "D" + std::to_string(code)}});
    }
  }

  // Saves the form and puts the station's answer into the same object, so that the caller finds
  // new keys, the version and merged values there. One flag for codes goes to two arguments of the
  // service and one for people to six; a test that needs them apart has to call PostStudyInfo
  // itself.
  static TDBPostResultInfo Post(CoRISStudyInfoService& service, Study& study,
                                const Filled& filled = {}) {
    // The service reads one study and writes another. Without this copy both would be the same
    // object, and values could be overwritten before they are read.
    const Study form = study;
    // The names are bound by position, in the order in which Filled declares its fields. Since
    // they are bool without exception, swapping two fields there would still compile and quietly
    // send the wrong flags.
    const auto [codes, people, custom, new_visit] = filled;
    return service.PostStudyInfo(form, "", "", study, 0, new_visit, custom, false, codes, codes,
                                 people, people, people, people, people, people);
  }

  // Adds a procedure together with one diagnosis of the same number, so a code that is missing
  // from either table makes the form invalid.
  static void AddProcedure(Study& study, int code, const char* modifier = "") {
    auto& procedure = study.ProcAndStudyDetailSummaryListInfo.Add();
    procedure.InternalProcCodeID = code;
    procedure.StudyQuantity = 1;
    // The size is taken after the Add, so the first procedure gets 1 and the second 2.
    procedure.OrderID = study.ProcAndStudyDetailSummaryListInfo.size();
    procedure.Modifier1 = modifier;
    procedure.DiagCodeList.Add().InternalDiagCodeID = code;
  }

  // This has to stay above forms_, which is built from it: members are initialized in the order of
  // their declaration. Both exist before the constructor's body inserts its rows.
  const ServiceConnection admin_ = LogIn(TestDatabase::kAdministrator);
  CoRISStudyInfoService forms_{admin_};
};

// Each odd value that is filled in here has its counterpart among the expectations: "ct" comes
// back as CT, a single blank as nothing, the front ends' first day as 0, and the facility's name
// as its key, 1. Fields left out get defaults, such as the study's own key for the accession
// number.
TEST_F(StudyFormTest, ANewStudyIsReadBackAsItWasFilledIn) {
  const int reader = AddUser("READER");
  Study study;
  // A key of -1 asks for a new study. The tests find it again by the StudyInstanceUID that the
  // save returns.
  study.InternalStudyID = -1;
  study.InternalPatientID = 7;
  study.StatusOrder = 80;
  study.Priority = 5;
  study.InstitutionName = "North";
  study.ScheduledLaterality = "LEFT";
  study.ScheduledModality = "ct";
  study.StudyDateTime = std::floor(Now()) + 0.4;
  study.CustomEdit1 = "window seat";
  study.ClinicalNotes = "  - indented";
  study.Symptom = " ";
  study.InsuranceStatus = " ";
  study.AuthorizationStartDate = -693'593;  // the first day that some front ends know
  AddProcedure(study, 501, "26");
  // This one is added second and gets no OrderID, while the one before it has 1. The expectations
  // below find it first in the list that is read back.
  auto& unknown = study.ProcAndStudyDetailSummaryListInfo.Add();
  unknown.ProcCodeName = "ELSEWHERE";
  unknown.UnknownProcedureCode = true;
  // The same diagnosis is added two times, and one is expected to be stored.
  for (const int chosen_twice : {502, 502}) {
    study.DiagCodeList.Add().InternalDiagCodeID = chosen_twice;
  }
  study.ReadingPhysician->InternalUserID = reader;
  study.ReferringPhysician->FacilityInfo->InternalFacilityID = 1;
  for (const char* name : {"House", "Grey", "Grey"}) {
    study.ConsultingPhysicians.Add().LastName = name;
  }
  // Index 2 is the second Grey. The suffix is what tells the two apart, so both have to be kept,
  // unlike the diagnosis that was chosen twice.
  study.ConsultingPhysicians[2].Suffix = "Jr";
  ASSERT_EQ(Post(forms_, study, {.codes = true, .people = true, .custom = true}).ErrorMessage, "");

  const Study read = forms_.GetStudyInfo(study.StudyInstanceUID);
  EXPECT_EQ(read.StudyVersion, study.StudyVersion);
  EXPECT_EQ(read.AccessionNumber, std::to_string(read.InternalStudyID));
  EXPECT_EQ(read.PatientName->LastName, "Smith");
  EXPECT_EQ(read.InternalFacilityID, 1);
  EXPECT_EQ(read.Status, "ARRIVED");
  EXPECT_EQ(read.InsuranceStatus, "UNK");
  EXPECT_EQ(read.InternalLateralityID,
            Number("SELECT LATERALITYID FROM LATERALITIES WHERE LATERALITYNAME = 'LEFT'"));
  EXPECT_EQ(read.ScheduledModality, "CT") << "as the lists of rooms and devices ask for it";
  EXPECT_EQ(read.CustomEdit1, "window seat");
  EXPECT_EQ(read.ClinicalNotes, "  - indented");
  EXPECT_EQ(read.Symptom, "");
  EXPECT_EQ(read.AuthorizationStartDate, 0);
  ASSERT_EQ(read.ProcAndStudyDetailSummaryListInfo.size(), 2);
  EXPECT_TRUE(read.ProcAndStudyDetailSummaryListInfo[0].UnknownProcedureCode);
  EXPECT_EQ(read.ProcAndStudyDetailSummaryListInfo[1].Modifier1, "26");
  EXPECT_EQ(Number("SELECT COMBINEDMODIFIER FROM STUDYTOPROCEDURECODEMAP"), 26);
  EXPECT_EQ(read.ProcAndStudyDetailSummaryListInfo[1].DiagCodeList[0].DiagCodeName, "D501");
  ASSERT_EQ(read.DiagCodeList.size(), 1);
  EXPECT_EQ(read.DiagCodeList[0].DiagCodeName, "D502");
  EXPECT_EQ(read.ReadingPhysician->UserName, "READER");
  EXPECT_EQ(read.ReferringPhysician->FacilityInfo->FacilityName, "North");
  EXPECT_EQ(read.Transcriptionist->InternalUserID, -1);
  EXPECT_EQ(read.Transcriptionist->GroupID, -1);
  ASSERT_EQ(read.ConsultingPhysicians.size(), 3);
  EXPECT_EQ(read.ConsultingPhysicians[1].LastName, "Grey");
  EXPECT_EQ(read.ConsultingPhysicians[2].Suffix, "Jr");
  EXPECT_EQ(read.PatientVisitInfo->VisitDateTime, study.StudyDateTime);

  // The next exam of the day belongs to the same visit.
  Study second;
  second.InternalStudyID = -1;
  second.InternalPatientID = 7;
  second.StatusOrder = 20;
  // The first exam is at 0.4 of today and this one at 0.5, that is 09:36 and 12:00, so they share
  // the day and therefore the visit. The weight and visit number sent here must then show up when
  // the first exam is read.
  second.StudyDateTime = study.StudyDateTime + 0.1;
  second.PatientVisitInfo->Weight = 80;
  second.PatientVisitInfo->VisitNumber = "V2";
  // Filled.custom isn't set in the save that follows, so this text must neither be stored nor come
  // back.
  second.CustomEdit1 = "from the first exam";
  ASSERT_EQ(Post(forms_, second).ErrorMessage, "");
  EXPECT_EQ(second.CustomEdit1, "") << "the form doesn't show it";
  const auto visit = forms_.GetStudyInfo(study.StudyInstanceUID).PatientVisitInfo;
  EXPECT_EQ(visit->Weight, 80);
  EXPECT_EQ(visit->VisitNumber, "V2");
  EXPECT_EQ(second.PatientVisitInfo->InternalVisitID, read.PatientVisitInfo->InternalVisitID);
  EXPECT_EQ(forms_.GetPatientVisitList(7).size(), 1);
}

// Saves a complete study first, and then a form that is nearly empty. What the flags don't mark as
// filled in has to survive, and rows of codes and people that stay the same must not be replaced
// by new ones.
TEST_F(StudyFormTest, ASaveTakesNothingAwayThatTheFormDoesntShow) {
  AddStudy(1, "P1",
           {{"STATUSORDER", 20},
            {"ACCESSIONNUMBER", "A1"},
            {"STUDYID", "S1"},
            {"CUSTOMEDIT1", "kept"},
            {"SCHEDULEDBODYPARTEXAMINED", "Chest"}});
  Study study = forms_.GetStudyInfo(Uid(1));
  EXPECT_EQ(study.BodyPartID,
            Number("SELECT BODYPARTID FROM BODYPARTS WHERE BODYPARTNAME = 'CHEST'"));
  AddProcedure(study, 501);
  study.DiagCodeList.Add().InternalDiagCodeID = 501;
  study.ReadingPhysician->LastName = "House";
  ASSERT_EQ(Post(forms_, study, {.codes = true, .people = true}).ErrorMessage, "");
  // The old dates mark the rows. A save that deletes its rows and inserts them anew would lose the
  // marks, which the counts at the end of the test would reveal.
  Execute("UPDATE STUDYTODIAGNOSISMAP SET DIAGDATE = '2020-01-01'");
  Execute("UPDATE STUDYPLAYERLIST SET ASSIGNEDTIME = '2020-01-01'");

  // The form knows the study's key and version, its lists of diagnoses and its reader, but no
  // procedures, accession number or custom text. The patient's key is wrong on purpose: the study
  // has to stay with patient 7.
  Study form;
  form.InternalStudyID = 1;
  form.StudyVersion = study.StudyVersion;
  form.StatusOrder = 80;
  form.InternalPatientID = 999;  // an old form
  form.DiagCodeList = study.DiagCodeList;
  form.ReadingPhysician = study.ReadingPhysician;
  ASSERT_EQ(Post(forms_, form).ErrorMessage, "");
  // Here people are marked and codes are not, and the one procedure is still expected afterwards.
  // The form already holds the answer of the save before.
  ASSERT_EQ(Post(forms_, form, {.people = true}).ErrorMessage, "");
  EXPECT_EQ(form.InternalPatientID, 7);
  EXPECT_EQ(form.AccessionNumber, "A1");
  EXPECT_EQ(form.StudyID, "1") << "emptied, so that the key serves";
  EXPECT_EQ(form.CustomEdit1, "kept");
  EXPECT_EQ(form.ProcAndStudyDetailSummaryListInfo.size(), 1);

  form.DiagCodeList = {};
  // Diagnosis 501 was stored alone and now comes second, behind the new 502. The order has to
  // change while the row of 501 keeps its date, so exactly one marked row is expected below.
  for (const int code : {502, 501}) form.DiagCodeList.Add().InternalDiagCodeID = code;
  form.ProcAndStudyDetailSummaryListInfo.Add(forms_.FindProcCodesWithProcCode("CODE502")[0]);
  ASSERT_EQ(Post(forms_, form, {.codes = true}).ErrorMessage, "");
  EXPECT_EQ(form.DiagCodeList[0].InternalDiagCodeID, 502) << "which the user has put first";
  EXPECT_EQ(form.ProcAndStudyDetailSummaryListInfo[1].InternalProcCodeID, 502) << "the second one";
  EXPECT_EQ(form.ProcAndStudyDetailSummaryListInfo[1].StudyQuantity, 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYTODIAGNOSISMAP WHERE DIAGDATE = '2020-01-01'"), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST WHERE ASSIGNEDTIME = '2020-01-01'"), 1);
}

// The rows are inserted as 502 and then 501, without saying which comes first. The second round
// reads what the first one has saved, so a save that sorted the codes by key would show there.
TEST_F(StudyFormTest, CodesOfImagesStayInTheirOrder) {
  AddStudy(1, "P1");
  for (const int code : {502, 501}) {
    Insert("STUDYTOPROCEDURECODEMAP", {{"INTERNALSTUDYID", 1}, {"PROCCODEID", code}});
  }
  for (const char* when : {"before", "after a save"}) {
    Study study = forms_.GetStudyInfo(Uid(1));
    ASSERT_EQ(study.ProcAndStudyDetailSummaryListInfo.size(), 2);
    EXPECT_EQ(study.ProcAndStudyDetailSummaryListInfo[0].InternalProcCodeID, 502) << when;
    EXPECT_EQ(Post(forms_, study, {.codes = true}).ErrorMessage, "");
  }
}

TEST_F(StudyFormTest, AFacilityGoesWithThePersonWhoWorksThere) {
  AddStudy(1, "P1", {{"STATUSORDER", 20}});
  const int user = AddUser("GREY");
  Insert("USERTOFACILITYMAP", {{"INTERNALFACILITYID", 1}, {"INTERNALUSERID", user}});
  Study study = forms_.GetStudyInfo(Uid(1));
  // Puts a fresh person into the form, so nothing remains of the one before, and returns the
  // facility that the save has settled on. The result depends on whom the previous call has
  // stored, so the calls below can't be reordered.
  const auto refer = [&](const char* name, int facility, int user_id = -1) {
    TRISPhysicianSummaryInfo person;
    person.InternalUserID = user_id;
    person.LastName = name;
    person.FacilityInfo->InternalFacilityID = facility;
    *study.ReferringPhysician = person;
    EXPECT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
    return study.ReferringPhysician->FacilityInfo->InternalFacilityID;
  };
  // House brings facility 1, and Wilson, a different person without one, must not inherit it. Grey
  // is then saved with 1 and sent again with -1: for the same person that means the user has
  // removed it, and it stays removed even when GREY is named by key.
  EXPECT_EQ(refer("House", 1), 1);
  EXPECT_EQ(refer("Wilson", -1), -1) << "another person";
  EXPECT_EQ(refer("Grey", 1), 1);
  EXPECT_EQ(refer("Grey", -1), -1) << "the user has removed it";
  EXPECT_EQ(refer("", -1, user), -1) << "though the physician works at no other";
  // Storing House in between makes the next call a change of person. That is why GREY, who works
  // at facility 1, gets it from there, though the same call returned -1 a moment ago.
  EXPECT_EQ(refer("House", -1), -1);
  EXPECT_EQ(refer("", -1, user), 1) << "chosen from a search, which names none";
  EXPECT_EQ(refer("House", -1), -1);
  EXPECT_EQ(refer("Grey", -1), 1) << "typed in other letters";
  study.ReadingPhysician->InternalUserID = user;
  // In the first round the reader was just chosen by key, and facility 1 is filled in. The loop
  // then takes it out of the form, and the second round must leave it empty instead of looking it
  // up again.
  for (const int facility : {1, -1}) {  // the user removes it
    ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
    EXPECT_EQ(study.ReadingPhysician->FacilityInfo->InternalFacilityID, facility);
    study.ReadingPhysician->FacilityInfo->InternalFacilityID = -1;
  }
  const int colleague = AddUser("SHEPHERD");
  Insert("FACILITIES", {{"INTERNALFACILITYID", 77}, {"FACILITYNAME", "Night readers"}});
  for (const int facility : {1, 77}) {
    Insert("USERTOFACILITYMAP", {{"INTERNALFACILITYID", facility}, {"INTERNALUSERID", colleague}});
  }
  // Works for both, or for none, or is no user.
  for (const int reader : {colleague, AddUser("NOMAD"), -1}) {
    // None of these readers points to a single facility, so the study keeps the one it had, be it
    // -1 or 77. The first save stores that facility, the second replaces the reader by somebody
    // without one, and the third clears the reader so that the next round starts anew.
    for (const int facility : {-1, 77}) {
      study.ReadingPhysician->FacilityInfo->InternalFacilityID = facility;
      ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
      TRISPhysicianSummaryInfo other;
      other.InternalUserID = reader;
      other.LastName = "Locum";
      *study.ReadingPhysician = other;
      ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
      EXPECT_EQ(study.ReadingPhysician->FacilityInfo->InternalFacilityID, facility);
      *study.ReadingPhysician = TRISPhysicianSummaryInfo();
      ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
      study.ReadingPhysician->LastName = "House";
    }
  }
  // The second round adds the same user to a list that already holds him, and the list must still
  // have one entry.
  for (int chosen_again = 0; chosen_again < 2; ++chosen_again) {
    study.ConsultingPhysicians.Add().InternalUserID = user;
    ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
    EXPECT_EQ(study.ConsultingPhysicians.size(), 1);
  }
  // The first round sees the facility that was looked up for the user and then removes it. The
  // other two expect it to stay away. The name added in each round is the other change, which must
  // not bring the facility back.
  for (const int facility : {1, -1, -1}) {  // the user removes it, and changes something else
    ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
    EXPECT_EQ(study.ConsultingPhysicians[0].FacilityInfo->InternalFacilityID, facility);
    study.ConsultingPhysicians[0].FacilityInfo->InternalFacilityID = -1;
    study.ConsultingPhysicians.Add().LastName = "House " + std::to_string(facility);
  }
  refer("", -1, 999);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST WHERE PLAYERTYPE = 1"), 0)
      << "a user who has been deleted";
}

// The business phone is empty, so the cell phone 555-2 has to serve as the contact number. It is
// checked in the result of the search and again in the saved study, which must not differ.
TEST_F(StudyFormTest, TellsAsTheSearchDoesHowToReachAPhysician) {
  AddStudy(1, "P1", {{"STATUSORDER", 20}});
  AddUser("GREY");
  Execute("UPDATE ROLELIST SET ISREFERRINGPHYSICIAN = 'Y' WHERE ROLENAME = 'GREY'");
  Execute(
      "UPDATE USERLIST SET BUSINESSPHONE = '', CELLPHONE = '555-2', FAXNUMBER = '555-3'"
      " WHERE USERNAME = 'GREY'");
  const TRISPhysicianSummaryInfoList found = forms_.FindReferringPhysicians("GREY", {}, {});
  ASSERT_EQ(found.size(), 1);
  Study study = forms_.GetStudyInfo(Uid(1));
  study.ReferringPhysician = found[0];
  ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
  for (const TRISPhysicianSummaryInfo& person : {found[0], *study.ReferringPhysician}) {
    EXPECT_EQ(std::tuple(person.ContactNumber, person.Fax), std::tuple("555-2", "555-3"));
    EXPECT_TRUE(person.IsReferringPhysician);
  }
}

TEST_F(StudyFormTest, AConsultantWhoWasThereBeforeCanBeTakenAwayByAnOlderForm) {
  AddStudy(1, "P1", {{"STATUSORDER", 20}});
  Study study = forms_.GetStudyInfo(Uid(1));
  for (const char* name : {"House", "Grey"}) study.ConsultingPhysicians.Add().LastName = name;
  ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");

  CoPatientStudySeriesRecordService records(admin_);
  // This form has to be read before Wilson is added below, because it stands for one that knows of
  // House and Grey alone.
  TStudyRecord form = *records.GetDetailedStudyRecordWithInternalStudyID(1);
  study.ConsultingPhysicians.Add().LastName = "Wilson";
  ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
  // Index 1 is Grey. The form sends him alone, which takes away House, whom it knew. Wilson isn't
  // in it either, but the form has not seen him, so he must stay: House and Grey plus Wilson less
  // House leaves Grey and Wilson.
  const TName stays = form.ConsultingPhysicians[1];
  form.ConsultingPhysicians.clear();
  form.ConsultingPhysicians.Add(stays);
  const auto saved = records.SaveAndReturnUpdatedStudyRecord(form, 0, "");
  ASSERT_EQ(saved->ConsultingPhysicians.size(), 2);
  EXPECT_EQ(saved->ConsultingPhysicians[0].LastName, "Grey");
  EXPECT_EQ(saved->ConsultingPhysicians[1].LastName, "Wilson");
}

TEST_F(StudyFormTest, AConsultantWhomAListHasAddedStaysWhenTheOpenFormBringsAnother) {
  AddStudy(1, "P1", {{"STATUSORDER", 20}});
  Study study = forms_.GetStudyInfo(Uid(1));
  study.ConsultingPhysicians.Add().LastName = "House";
  ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
  TName wilson;
  wilson.LastName = "Wilson";
  // The open form isn't told of this, so its list still consists of House. When it then has Grey
  // in his place, House goes and Wilson stays.
  CoStudyPlayerService(admin_).AddConsultingPhyToStudy(wilson, 0, Uid(1), {}, "", "");
  study.ConsultingPhysicians[0].LastName = "Grey";
  ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
  EXPECT_THAT(Each(study.ConsultingPhysicians, &TRISPhysicianSummaryInfo::LastName),
              ElementsAre("Grey", "Wilson"));
}

TEST_F(StudyFormTest, PeopleToldByKeyAloneChangeAlsoInAFormThatGoesOnWithWhatItHasSent) {
  AddStudy(1, "P1", {{"STATUSORDER", 20}});
  const int house = AddUser("HOUSE"), grey = AddUser("GREY");
  const Study read = forms_.GetStudyInfo(Uid(1));
  // Each round starts from the copy that was read when there were no consultants, and adds bare
  // keys. The lists go from one person to two, to the other one, and to none. The last equals what
  // was read at first, so a comparison with that alone would see no change and leave Grey in
  // place.
  for (const IntArray& people : {IntArray{house}, {house, grey}, {grey}, {}}) {
    Study sent = read;
    for (const int user : people) sent.ConsultingPhysicians.Add().InternalUserID = user;
    ASSERT_EQ(Post(forms_, sent, {.people = true}).ErrorMessage, "");
    EXPECT_EQ(Each(sent.ConsultingPhysicians, &TRISPhysicianSummaryInfo::InternalUserID),
              std::vector<int>(people.begin(), people.end()));
  }
}

// The device told the name only.
TEST_F(StudyFormTest, TheNamesakeWhomTheUserChoosesGetsTheStudy) {
  AddStudy(1, "P1", {{"STATUSORDER", 120}});
  // The players are stored by last name without a user, as a device would leave them.
  for (const int type : {0, 1}) {
    Insert("STUDYPLAYERLIST",
           {{"INTERNALSTUDYID", 1}, {"PLAYERTYPE", type}, {"LASTNAME", "House"}});
  }
  const int first = AddUser("HOUSE1"), second = AddUser("HOUSE2");
  // Both accounts now have the same last name and no first name, so the stored name fits either.
  // The key must stay -1 until the user chooses one.
  Execute("UPDATE USERLIST SET LASTNAME = 'House', FIRSTNAME = NULL WHERE USERID IN (" +
          std::to_string(first) + ", " + std::to_string(second) + ")");
  Study study = forms_.GetStudyInfo(Uid(1));
  ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
  EXPECT_EQ(study.ReferringPhysician->InternalUserID, -1) << "nobody knows which one";
  study.ReferringPhysician->InternalUserID = study.ReadingPhysician->InternalUserID = second;
  ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
  EXPECT_EQ(study.ReferringPhysician->InternalUserID, second);
  EXPECT_EQ(study.ReadingPhysician->InternalUserID, second);

  // The form's list of people was read before their accounts were merged.
  Execute("EXECUTE PROCEDURE MERGEUSERS(" + std::to_string(second) + ", " + std::to_string(first) +
          ")");
  study = forms_.GetStudyInfo(Uid(1));
  study.PerformingPhysician->InternalUserID = second;
  ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
  EXPECT_EQ(study.PerformingPhysician->InternalUserID, first);
}

// Study 1 is the primary one of the group, but the form is that of study 2. Status, priority and
// reader have to reach study 1 all the same.
TEST_F(StudyFormTest, StudiesReadTogetherHaveOneStatusAndReader) {
  for (const int study : {1, 2}) {
    AddStudy(study, "P1", {{"STATUSORDER", 120}});
    Insert("STUDYGROUP", {{"INTERNALSTUDYID", study}, {"PRIMARYINTERNALSTUDYID", 1}});
  }
  Study study = forms_.GetStudyInfo(Uid(2));
  EXPECT_EQ(study.PrimaryStudyInstanceUID, Uid(1));
  study.StatusOrder = 180;
  study.Priority = 0;
  study.ReadingPhysician->LastName = "House";
  ASSERT_EQ(Post(forms_, study, {.people = true}).ErrorMessage, "");
  const Study first = forms_.GetStudyInfo(Uid(1));
  EXPECT_EQ(first.StatusOrder, 180);
  EXPECT_EQ(first.Priority, 0);
  EXPECT_EQ(first.ReadingPhysician->LastName, "House");

  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 200");
  // Study 2 no longer has a record of having been at 180, while study 1 still has. Going back from
  // 200 is asked for study 2, and both are expected at 180, so the former status can't be taken
  // from study 2 alone.
  Execute("DELETE FROM STUDYSTATUSTRANSITIONS WHERE INTERNALSTUDYID = 2 AND STATUSORDER = 180");
  forms_.SetStatusPreviousToSigned(2, Uid(2));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE STATUSORDER = 180"), 2);
}

TEST_F(StudyFormTest, AnExamIsToBeReadAgainThatWasSignedWhileItsImagesArrived) {
  // The two studies of the group are given different expected statuses, 160 and 210. After both
  // are set to 200 and the first is taken back, both have to be at 160, since studies that are
  // read together share one status.
  for (const auto& [study, expected] : {std::pair{1, 160}, {2, 210}}) {
    AddStudy(study, "P1", {{"STATUSORDER", 115}, {"EXPECTEDSTATUSORDER", expected}});
    Insert("STUDYGROUP", {{"INTERNALSTUDYID", study}, {"PRIMARYINTERNALSTUDYID", 1}});
  }
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 200");
  forms_.SetStatusPreviousToSigned(1, Uid(1));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE STATUSORDER = 160"), 2);

  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 200");
  // The expected status is now 200 itself and so no longer tells where to go back to. The studies
  // also pass through 100 and 115 again, and neither may become the result: 160 is still expected.
  for (const int status : {100, 115, 200}) {  // its device goes on with it
    Execute("UPDATE PATIENTSTUDY SET EXPECTEDSTATUSORDER = 200, STATUSORDER = " +
            std::to_string(status));
  }
  forms_.SetStatusPreviousToSigned(1, Uid(1));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE STATUSORDER = 160"), 2);

  // This study is in no group, and its expected status was 200 from the beginning, so there is no
  // earlier one to return to. The result is 120.
  AddStudy(3, "P1", {{"STATUSORDER", 115}, {"EXPECTEDSTATUSORDER", 200}});
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 200 WHERE INTERNALSTUDYID = 3");
  forms_.SetStatusPreviousToSigned(3, Uid(3));
  EXPECT_EQ(Number("SELECT STATUSORDER FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 3"), 120)
      << "signed elsewhere";
}

// Every desk sends a copy of the same read, and so the same version. One save must win and the
// other seven must get code 24, which tells that the study has changed since the form was read.
TEST_F(StudyFormTest, OfEightWhoEditAStudyAtOnceSevenLearnIt) {
  AddStudy(1, "P1", {{"STATUSORDER", 20}});
  AddUser("CLERK");
  Execute("UPDATE ROLELIST SET CANUPDATESTUDYINFO = 'Y'");
  const Study read = forms_.GetStudyInfo(Uid(1));
  std::vector<ServiceConnection> desks;
  for (int i = 0; i < 8; ++i)
    desks.push_back(LogIn(i == 0 ? TestDatabase::kAdministrator : "CLERK"));
  // The vector has its full size before the desks start. Each call writes its own element, so they
  // need no lock; appending from several calls at once would need one.
  std::vector<TDBPostResultInfo> results(8);
  EXPECT_THAT(AtOnce(8,
                     [&](int i) {
                       CoRISStudyInfoService desk(desks[i]);
                       Study form = read;
                       form.StudyDescription = "by " + std::to_string(i);
                       results[i] = Post(desk, form);
                     }),
              IsEmpty());
  std::vector<int> codes;
  for (const TDBPostResultInfo& result : results) codes.push_back(result.ErrorCode);
  EXPECT_EQ(std::ranges::count(codes, 0), 1) << testing::PrintToString(codes);
  EXPECT_EQ(std::ranges::count(codes, 24), 7) << testing::PrintToString(codes);

  // A form whose study has been deleted gets code 25, another code than that for a changed study.
  // The count afterwards makes sure that the save hasn't brought the study back as a new one.
  Study gone = read;
  Execute("DELETE FROM PATIENTSTUDY");
  EXPECT_EQ(Post(forms_, gone).ErrorCode, 25);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY"), 0);
}

// The form's own session has changed the study last before, so it may save over what it did itself.
TEST_F(StudyFormTest, AFormLeftOpenUndoesNothingThatHappenedMeanwhile) {
  Insert("PATIENTVISIT", {{"INTERNALVISITID", 1}, {"INTERNALPATIENTID", 7}, {"WEIGHT", 70}});
  for (const int study : {1, 2}) {
    AddStudy(study, "P1",
             {{"STATUSORDER", 115}, {"EXPECTEDSTATUSORDER", 120}, {"INTERNALVISITID", 1}});
  }
  AddUser("CLERK");
  Execute("UPDATE ROLELIST SET CANUPDATESTUDYINFO = 'Y'");
  const ServiceConnection other_desk = LogIn("CLERK");
  // Weighs the patient through study 2, while the open form is that of study 1. The two share
  // visit 1, so this changes what the form shows without touching its own study.
  const auto weigh = [](const ServiceConnection& desk, double weight) {
    CoRISStudyInfoService forms(desk);
    Study study = forms.GetStudyInfo(Uid(2));
    study.PatientVisitInfo->Weight = weight;
    EXPECT_EQ(Post(forms, study).ErrorMessage, "");
  };
  // Code 0 means that the form is saved and 24 that it is refused. The cases run in this order on
  // the same rows, and signing comes last because it leaves the studies at status 200 for whatever
  // follows.
  const struct {
    const char* what;
    std::function<void()> happen;
    int code;
  } cases[] = {
      {"nothing", [] {}, 0},
      {"the same desk has changed it", [&] { weigh(admin_, 71); }, 0},
      {"another desk has weighed the patient", [&] { weigh(other_desk, 72); }, 24},
      {"images have brought another weight",
       [] { Execute("UPDATE PATIENTVISIT SET WEIGHT = 73, CHANGEDBYSESSION = 'STATION'"); }, 0},
      {"the last image has come",
       [] { Execute("EXECUTE PROCEDURE SET_STUDYSTATUS_RECEIVECOMPLETE(-1, '1.2.1', NULL)"); }, 0},
      {"the report was signed", [] { Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 200"); }, 24},
  };
  for (const auto& c : cases) {
    Study form = forms_.GetStudyInfo(Uid(1));
    // The form is read anew in each case and saved once before anything happens. That makes its
    // own session the last to have changed the study, whatever the case before has left.
    ASSERT_EQ(Post(forms_, form).ErrorMessage, "") << c.what;
    c.happen();
    EXPECT_EQ(Post(forms_, form).ErrorCode, c.code) << c.what;
  }
}

// The station can't refuse the form, since the last change was the same desk's.
TEST_F(StudyFormTest, AFormLeftOpenKeepsWhatAColleagueSavedBeforeOnesOwnLastChange) {
  AddStudy(1, "P1", {{"STATUSORDER", 20}, {"STUDYDATETIME", "2024-03-07 10:15"}});
  AddUser("CLERK");
  Execute("UPDATE ROLELIST SET CANUPDATESTUDYINFO = 'Y'");
  Study form = forms_.GetStudyInfo(Uid(1));
  ASSERT_EQ(Post(forms_, form).ErrorMessage, "");  // it has a visit now

  CoRISStudyInfoService other_desk(LogIn("CLERK"));
  Study theirs = other_desk.GetStudyInfo(Uid(1));
  theirs.Comments = "Left knee";
  theirs.PatientVisitInfo->Weight = 70;
  AddProcedure(theirs, 501);
  ASSERT_EQ(Post(other_desk, theirs, {.codes = true}).ErrorMessage, "");
  // This reads the colleague's values and saves them with a new priority. The last change is now
  // this session's own, while form still dates from before the colleague's.
  Study own = forms_.GetStudyInfo(Uid(1));
  own.Priority = 3;
  ASSERT_EQ(Post(forms_, own).ErrorMessage, "");

  Study unchanged = form;
  // Nothing has been changed in this form, though it differs from what is stored. The version must
  // stay that of the last save, which shows that nothing was written.
  ASSERT_EQ(Post(forms_, unchanged).ErrorMessage, "");
  EXPECT_EQ(unchanged.StudyVersion, own.StudyVersion);
  form.Symptom = "Pain";
  form.PatientVisitInfo->VisitDescription = "Fall";
  const Study sent = form;
  // Codes are marked as filled in and the form's list of procedures is empty, as it was when it
  // was read. The colleague's procedure has to stay, because the user of this form hasn't removed
  // it.
  ASSERT_EQ(Post(forms_, form, {.codes = true}).ErrorMessage, "");
  EXPECT_EQ(form.PatientVisitInfo->VisitDescription, "Fall");
  EXPECT_EQ(form.Comments, "Left knee");
  EXPECT_EQ(form.Symptom, "Pain");
  EXPECT_EQ(form.Priority, 3);
  EXPECT_EQ(form.PatientVisitInfo->Weight, 70);
  EXPECT_EQ(form.ProcAndStudyDetailSummaryListInfo.size(), 1u);

  // A front end may go on with what it has sent, and the user changes it back.
  form = sent;
  // The symptom was empty when the form was read, then sent as Pain, and is now empty again.
  // Compared with the first state this is no change, so what was sent last has to be taken into
  // account for the text to be cleared.
  form.Symptom = "";
  // The custom part isn't marked in this save, so its text isn't stored. The save after it sends
  // the same text with the mark, and must not take it for something that was sent before.
  form.CustomEdit1 = "yes";
  ASSERT_EQ(Post(forms_, form).ErrorMessage, "");
  EXPECT_EQ(form.Symptom, "");
  EXPECT_EQ(form.Comments, "Left knee");
  form = sent;
  form.CustomEdit1 = "yes";  // saved only now
  ASSERT_EQ(Post(forms_, form, {.custom = true}).ErrorMessage, "");
  EXPECT_EQ(form.CustomEdit1, "yes");
}

// Its own session has changed the study beside it.
TEST_F(StudyFormTest, AnOlderFormIsSavedWhereItsUserHasChangedIt) {
  AddStudy(1, "P1", {{"STUDYDATETIME", "2024-03-07 10:15"}, {"SCHEDULEDMODALITY", "CT"}});
  Study form = forms_.GetStudyInfo(Uid(1));
  ASSERT_EQ(Post(forms_, form).ErrorMessage, "");  // it has a visit now
  // The modality changes from CT to MR without the form, which still shows CT. Asking for mr
  // afterwards must not raise the version, as letters alone make no difference.
  forms_.UpdateScheduledModality(Uid(1), "MR", "", "");
  const int version = Number("SELECT STUDYVERSION FROM PATIENTSTUDY");
  forms_.UpdateScheduledModality(Uid(1), "mr", "", "");
  EXPECT_EQ(Number("SELECT STUDYVERSION FROM PATIENTSTUDY"), version) << "it is MR already";
  form.Symptom = "Pain";
  const auto save = [&](const char* modality) {  // the form stays open
    Study sent = form;
    sent.ScheduledModality = modality;
    EXPECT_EQ(Post(forms_, sent).ErrorMessage, "");
    return sent.ScheduledModality;
  };
  // The same value has different outcomes. CT is what the form was read with, so the first save
  // leaves MR alone. US is a change and is stored. CT is now a change from the US that was sent
  // last, so it is stored too.
  EXPECT_EQ(save("CT"), "MR") << "left alone";
  EXPECT_EQ(save("US"), "US");
  EXPECT_EQ(save("CT"), "CT") << "put back";
}

TEST_F(StudyFormTest, AStudyThatIsSignedBesideItsOpenFormStaysSigned) {
  AddStudy(1, "P1", {{"STATUSORDER", 120}, {"STUDYDATETIME", "2024-03-07 10:15"}});
  Study form = forms_.GetStudyInfo(Uid(1));
  constexpr int kSigned = 200;
  CoStudyGroupService(admin_).SetStudyListStatusOrder({Uid(1)}, kSigned, "", "", true);
  for (const int chosen : {kSigned, 160}) {
    // The first round sends the status that the form was read with, 120, and the study must stay
    // at 200. The second one chooses 160 in the form, and that has to be taken. The symptom grows
    // each time, so that there is something to save.
    if (chosen != kSigned) form.StatusOrder = chosen;
    form.Symptom += "Pain";
    ASSERT_EQ(Post(forms_, form).ErrorMessage, "");
    EXPECT_EQ(form.StatusOrder, chosen);
  }
}

TEST_F(StudyFormTest, TheVisitKeepsWhatItsOtherExamWasSavedWith) {
  std::vector<Study> exams(2);
  for (int i = 0; i < 2; ++i) {
    AddStudy(i + 1, "P1", {{"STUDYDATETIME", "2024-03-07 10:15"}});
    exams[i] = forms_.GetStudyInfo(Uid(i + 1));
    ASSERT_EQ(Post(forms_, exams[i]).ErrorMessage, "");
  }
  // Both exams are read again before either is saved, so the second form doesn't know of the
  // weight that the first one brings. It sends its own height along with the old weight, and the
  // 80 must survive.
  for (Study& exam : exams) exam = forms_.GetStudyInfo(exam.StudyInstanceUID);
  exams[0].PatientVisitInfo->Weight = 80;
  exams[1].PatientVisitInfo->Height = 1.8;
  for (Study& exam : exams) ASSERT_EQ(Post(forms_, exam).ErrorMessage, "");
  EXPECT_EQ(exams[1].PatientVisitInfo->Weight, 80);
  EXPECT_EQ(exams[1].PatientVisitInfo->Height, 1.8);
}

// Eight sessions save a new exam of the same patient at once, at times from 0.0 to 0.7 of today,
// the last being 16:48. They must agree on one visit, and no exam may be left without it.
TEST_F(StudyFormTest, ExamsOfOneDayAreOneVisitWhoeverSavesThem) {
  const double today = std::floor(Now());
  EXPECT_THAT(AtOnce(8,
                     [&](int i) {
                       CoRISStudyInfoService own(Another(admin_));
                       Study study;
                       study.InternalStudyID = -1;
                       study.InternalPatientID = 7;
                       study.StatusOrder = 80;
                       study.StudyDateTime = today + 0.1 * i;
                       EXPECT_EQ(Post(own, study).ErrorMessage, "");
                     }),
              IsEmpty());
  EXPECT_EQ(forms_.GetPatientVisitList(7).size(), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE INTERNALVISITID > 0"), 8);
}

// Colleagues would be told of a change, and lose what they have filled in.
TEST_F(StudyFormTest, AFormLeavesAloneWhatItsUserHasNotChanged) {
  for (const int exam : {1, 2}) {
    AddStudy(exam, "P1", {{"STATUSORDER", 20}, {"STUDYDATETIME", "2024-03-07 10:15:37"}});
    Study study = forms_.GetStudyInfo(Uid(exam));
    ASSERT_EQ(Post(forms_, study).ErrorMessage, "");  // both get the same visit
    Insert("STUDYGROUP", {{"INTERNALSTUDYID", exam}, {"PRIMARYINTERNALSTUDYID", 1}});
  }
  Execute(
      "UPDATE PATIENTSTUDY SET UTCOFFSET = NULL, INSURANCESTATUS = NULL,"
      " DEPARTMENTNAME = 'Surgery', SYMPTOM = 'Pain' || ASCII_CHAR(13) || ASCII_CHAR(10) || "
      "'Fever'");
  Execute("UPDATE PATIENTVISIT SET HEIGHT = NULL, WEIGHT = NULL");
  for (const int type : {1, 5, 6}) {  // whom its device has named, and who have no account
    Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", 1},
                               {"PLAYERTYPE", type},
                               {"LASTNAME", "House " + std::to_string(type)}});
  }
  // The version shows whether a save has touched the study, even when the values look the same
  // afterwards.
  const auto version = [](int exam) {
    return Number("SELECT STUDYVERSION FROM PATIENTSTUDY WHERE INTERNALSTUDYID = " +
                  std::to_string(exam));
  };
  Execute("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'North'");
  Insert("DEPARTMENTS", {{"INTERNALDEPTID", 4}, {"DEPTNAME", "CT"}, {"INTERNALFACILITYID", 1}});
  Insert("ROOMS", {{"ROOM", "CT 1"}, {"INTERNALDEPTID", 4}});
  // Both versions and the count of the access log are taken after the last direct change to the
  // tables and before the form is read, so a difference later on comes from the saves.
  const int first = version(1);
  const int second = version(2);
  const int logged = Number("SELECT COUNT(*) FROM STUDYACCESS");

  Study study = forms_.GetStudyInfo(Uid(1));
  // Some front ends call all parts changed, or leave out the others. They turn or add line ends,
  // have 0 for what isn't there and their own date for none, and leave out seconds or what they
  // only show.
  for (const bool marks_all : {false, true}) {
    study.Symptom = "Pain\nFever\n";
    study.FacilityInfo = nullptr;
    *study.PerformingPhysician = {};
    study.InternalDepartmentID = 0;
    study.AuthorizationEndDate = -693'593;
    if (!marks_all) study.ConsultingPhysicians = {};
    // 615 minutes are 10:15, while the study was made at 10:15:37. Leaving out the seconds must
    // not count as a change, and neither must the other differences made above, so version and log
    // stay as they were in both rounds.
    study.StudyDateTime = EncodeDate(2024, 3, 7) + 615 / 1440.0;
    const Filled filled{.codes = marks_all, .people = marks_all, .custom = true};
    ASSERT_EQ(Post(forms_, study, filled).ErrorMessage, "");
    EXPECT_EQ(study.StudyVersion, first);
    EXPECT_EQ(version(1), first);
    EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYACCESS"), logged);
  }

  const Filled all{.codes = true, .people = true, .custom = true};
  study.InternalDepartmentID = 0;
  // This is a real change, unlike those in the loop. It still must not mark the study or its
  // people as corrected by hand.
  study.AuthorizationNumber = "77";
  study.Symptom = "Pain\nFever";
  study.StudyDateTime = EncodeDate(2024, 3, 7) + 615 / 1440.0;
  ASSERT_EQ(Post(forms_, study, all).ErrorMessage, "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE ISCORRECTED = 'Y'"), 0)
      << "devices don't tell that";
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST WHERE ISCORRECTED = 'Y'"), 0)
      << "its device may go on to correct them";
  // Changing the comments raises the version of study 1. Study 2 has the same visit and is read
  // together with it, but nothing of its own has changed, so its version must stay.
  study.Comments = "Left knee";
  ASSERT_EQ(Post(forms_, study, all).ErrorMessage, "");
  EXPECT_GT(version(1), first);
  EXPECT_EQ(version(2), second) << "though both show the visit, and have one reader";
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE DEPARTMENTNAME = 'Surgery'"), 2)
      << "though the form shows it in capitals";

  const TDateTime day = EncodeDate(2027, 8, 4);
  // The minutes are 09:02 and then 09:01. If the first is stored a moment early, cutting it to the
  // minute would give 09:01, and the second save would look like no change. The tolerance of 1e-6
  // days is less than a tenth of a second.
  for (const int minute : {542, 541}) {  // the first one is stored as a moment before
    study.StudyDateTime = day + minute / 1440.0;
    ASSERT_EQ(Post(forms_, study).ErrorMessage, "");
    EXPECT_NEAR(study.StudyDateTime, day + minute / 1440.0, 1e-6);
  }
}

TEST_F(StudyFormTest, ADepartmentIsTheOneThatTheUserHasTyped) {
  for (const auto& [key, name] : {std::pair{4, "CT"}, {5, "Magnet"}}) {
    Insert("DEPARTMENTS", {{"INTERNALDEPTID", key}, {"DEPTNAME", name}, {"INTERNALFACILITYID", 1}});
  }
  // Department 5 was called Magnet and is now MR. It has to be found by either name.
  Execute("UPDATE DEPARTMENTS SET DEPTNAME = 'MR' WHERE INTERNALDEPTID = 5");
  AddStudy(1, "P1", {{"INSTITUTIONNAME", "North"}, {"INTERNALDEPARTMENTID", 4}});
  // Upper and lower case don't matter, and an empty name leaves the department as it is, here 5
  // from the round before. A name that no department has gives -1 but is kept as text. Each form
  // is sent two times, and the second save must come to the same result.
  for (const auto& [typed, key] :
       {std::pair{"mr", 5}, {"", 5}, {"Ward", -1}, {"magnet", 5}, {"ct", 4}, {"Ward 3", -1}}) {
    Study study = forms_.GetStudyInfo(Uid(1));
    study.DepartmentName = typed;
    const Study sent = study;
    for (int i = 0; i < 2; ++i) {  // the form stays open
      study = sent;
      ASSERT_EQ(Post(forms_, study).ErrorMessage, "");
      EXPECT_EQ(study.InternalDepartmentID, key) << typed;
    }
  }
  EXPECT_EQ(forms_.GetStudyInfo(Uid(1)).DepartmentName, "WARD 3");

  // The exam goes to another facility, and its user leaves the department's name.
  Insert("FACILITIES", {{"INTERNALFACILITYID", 2}, {"FACILITYNAME", "South"}});
  Insert("DEPARTMENTS", {{"INTERNALDEPTID", 6}, {"DEPTNAME", "CT"}, {"INTERNALFACILITYID", 2}});
  AddStudy(2, "P1", {{"INSTITUTIONNAME", "North"}, {"INTERNALDEPARTMENTID", 4}});
  // North and South each have a department CT, with the keys 4 and 6. The name stays while the
  // facility changes, so the key has to follow it, and becomes -1 where the facility is unknown.
  // Returning to North has to find 4 again.
  for (const auto& [facility, key] :
       {std::pair{"South", 6}, {"SOUTH", 6}, {"Elsewhere", -1}, {"North", 4}}) {
    Study study = forms_.GetStudyInfo(Uid(2));
    study.InstitutionName = facility;
    const Study sent = study;
    for (int i = 0; i < 2; ++i) {
      study = sent;
      ASSERT_EQ(Post(forms_, study).ErrorMessage, "");
      EXPECT_EQ(study.InternalDepartmentID, key) << facility;
      EXPECT_EQ(study.DepartmentName, "CT") << facility;
    }
  }
  CoPatientStudySeriesRecordService records(admin_);  // whose form shows no department
  TStudyRecord record = *records.GetDetailedStudyRecordWithStudyUID(Uid(2));
  // The same moves are made through the other service. The record is replaced by each answer, so
  // the next move starts from the version just saved.
  for (const auto& [facility, key] : {std::pair{"South", 6}, {"Elsewhere", -1}, {"North", 4}}) {
    record.InstitutionName = facility;
    record = *records.SaveAndReturnUpdatedStudyRecord(record, 0, "");
    const Study study = forms_.GetStudyInfo(Uid(2));
    EXPECT_EQ(study.InternalDepartmentID, key) << facility;
    EXPECT_EQ(study.DepartmentName, "CT") << facility;
  }

  Study added;
  added.InternalStudyID = -1;
  added.InternalPatientID = 7;
  added.StatusOrder = 20;
  added.InstitutionName = "North";
  // A new study has no department to compare with. The name alone, with the facility North, has to
  // lead to 5.
  added.DepartmentName = "mr";
  ASSERT_EQ(Post(forms_, added).ErrorMessage, "");
  EXPECT_EQ(added.InternalDepartmentID, 5);
}

// The group's access type hides the visits of patient 7 from CLERK until the role may create
// studies. CLERK logs in again after that change, so the test doesn't depend on whether a running
// session notices it.
TEST_F(StudyFormTest, WhoeverOrdersForAPatientOfOthersFindsTheVisits) {
  Insert("PATIENTVISIT", {{"INTERNALPATIENTID", 7}, {"VISITNUMBER", "ADM1"}});
  AddUser("CLERK");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'CLERK'");
  EXPECT_THAT(CoRISStudyInfoService(LogIn("CLERK")).GetPatientVisitList(7), IsEmpty());
  Execute("UPDATE ROLELIST SET CANCREATENEWSTUDY = 'Y' WHERE ROLENAME = 'CLERK'");
  EXPECT_EQ(CoRISStudyInfoService(LogIn("CLERK")).GetPatientVisitList(7).size(), 1);
}

TEST_F(StudyFormTest, AVisitIsAddedOnceAndGetsItsDateWithTheExam) {
  Study study;
  study.InternalStudyID = -1;
  study.InternalPatientID = 7;
  study.StatusOrder = 20;
  study.PatientVisitInfo = forms_.CreateNewPatientVisit();
  ASSERT_EQ(Post(forms_, study, {.new_visit = true}).ErrorMessage, "");
  // Returns the key of the visit that another exam on the given day would join, or -1 if there is
  // none. The texts that the call also fills in aren't looked at.
  const auto visit_on = [&](TDateTime day) {  // as the form of another exam asks for it
    std::string texts[2];
    return forms_.GetPatientVisitAndStudyFormValidateContent(7, day, "", texts[0], "", texts[1])
        .InternalVisitID;
  };
  EXPECT_EQ(visit_on(0), -1) << "nobody knows yet whether they are made on one day";
  study.StudyDateTime = std::floor(Now()) + 0.5;
  for (int i = 0; i < 2; ++i) {  // the first answer got lost
    // Both rounds send a copy of the same study with a visit marked as new, as a front end does
    // that never got the answer. One visit must come of it, and the exam's date must become that
    // of the visit.
    Study form = study;
    EXPECT_EQ(Post(forms_, form, {.new_visit = true}).ErrorMessage, "");
  }
  const auto visits = forms_.GetPatientVisitList(7);
  ASSERT_EQ(visits.size(), 1);
  EXPECT_EQ(visits[0].VisitDateTime, study.StudyDateTime);
  EXPECT_EQ(visit_on(std::floor(Now())), visits[0].InternalVisitID);
}

TEST_F(StudyFormTest, AWeightIsTakenBackAlsoByAFormThatGoesOnWithWhatItHasSent) {
  AddStudy(1, "P1", {{"STUDYDATETIME", "2024-03-07 10:15"}});  // without a visit
  const Study shown = forms_.GetStudyInfo(Uid(1));
  // The weight goes from 700, a slip, to 70 and then to nothing, each time in a copy of the form
  // as first read. The final 0 equals what that form showed, so it has to be compared with the 70
  // that was sent last.
  for (const double weight : {700, 70, 0}) {
    Study form = shown;
    form.PatientVisitInfo->Weight = weight;
    ASSERT_EQ(Post(forms_, form).ErrorMessage, "");
    EXPECT_EQ(form.PatientVisitInfo->Weight, weight);
  }
}

// Otherwise the next exam that is planned for the former day would join it, and a weight that is
// measured next month would count for today's exam.
TEST_F(StudyFormTest, ExamsShareTheVisitOfTheirDay) {
  const TDateTime today = std::floor(Now()) + 0.5;
  Study exams[2];
  for (Study& exam : exams) {
    exam.InternalStudyID = -1;
    exam.InternalPatientID = 7;
    exam.StatusOrder = 20;
    exam.StudyDateTime = today;
    exam.PatientVisitInfo->AmbulatoryStatus = "WHEELCHAIR";
    ASSERT_EQ(Post(forms_, exam).ErrorMessage, "");
  }
  // Saves the exam's form with another date and weight, and returns the visits with their weights.
  const auto move = [&](int exam, int days, double weight) {
    Study form = forms_.GetStudyInfo(exams[exam].StudyInstanceUID);
    EXPECT_EQ(form.PatientVisitInfo->AmbulatoryStatus, "WHEELCHAIR");
    form.StudyDateTime = today + days;
    form.PatientVisitInfo->Weight = weight;
    EXPECT_EQ(Post(forms_, form).ErrorMessage, "");
    std::map<long, double> visits;
    for (const auto& visit : forms_.GetPatientVisitList(7)) {
      // The keys are whole days counted from today, so {7, 70} is a visit in a week with a weight
      // of 70. Rounding removes the small error that subtracting two dates can leave.
      visits[std::lround(visit.VisitDateTime - today)] = visit.Weight;
    }
    return visits;
  };
  using Visits = std::map<long, double>;
  CoPatientStudySeriesRecordService records(admin_);
  // After the first move exam 1 still holds today's visit, so there are two. After the second both
  // exams are on day 7, and today's visit is gone.
  EXPECT_EQ(move(0, 7, 0), (Visits{{0, 0}, {7, 0}})) << "the other one is still today";
  EXPECT_EQ(move(1, 7, 0), (Visits{{7, 0}}));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTVISIT WHERE ISCORRECTED = 'Y'"), 0)
      << "the weight that a device measures still counts";
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE ISVISITCHOSEN = 'Y'"), 0);
  EXPECT_EQ(move(0, 7, 70), (Visits{{7, 70}}));
  EXPECT_EQ(move(1, 30, 70), (Visits{{7, 70}, {30, 0}})) << "it was measured for the other one";
  // The weight that stood in the form doesn't go along to day 30, but 65 is entered with this move
  // and so counts for day 31. On returning to day 7 the form merely shows its 65, and the 70
  // measured there stays.
  EXPECT_EQ(move(1, 31, 65), (Visits{{7, 70}, {31, 65}}));
  EXPECT_EQ(move(1, 7, 65), (Visits{{7, 70}}));
  // The other service moves the exam too, to day 8 and then 9. The count below makes sure that the
  // study isn't recorded as changed by SYSTEM.
  TStudyRecord record = *records.GetDetailedStudyRecordWithStudyUID(exams[1].StudyInstanceUID);
  for (const int days : {8, 9}) {
    record.StudyDateTime = today + days;
    record = *records.SaveAndReturnUpdatedStudyRecord(record, 0, "");
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE LASTUPDATEUSER = 'SYSTEM'"), 0);
  EXPECT_EQ(move(1, 9, 0), (Visits{{7, 70}, {9, 0}}));
  EXPECT_EQ(move(1, 7, 0), (Visits{{7, 70}}));
  exams[0] = forms_.GetStudyInfo(exams[0].StudyInstanceUID);
  // A visit with a number is an admission, which can last for days. Moving both exams to day 8
  // therefore leaves them in it, and it keeps its date on day 7.
  exams[0].PatientVisitInfo->VisitNumber = "ADM7";
  ASSERT_EQ(Post(forms_, exams[0]).ErrorMessage, "");
  EXPECT_EQ(move(0, 8, 70), (Visits{{7, 70}}));
  EXPECT_EQ(move(1, 8, 70), (Visits{{7, 70}})) << "an admission stays";
}

TEST_F(StudyFormTest, AVisitThatAUserHasChosenMovesWithItsExam) {
  AddStudy(1, "P1", {{"STUDYDATETIME", "2024-03-07 10:15"}, {"STATUSORDER", 20}});
  Study form = forms_.GetStudyInfo(Uid(1));
  ASSERT_EQ(Post(forms_, form).ErrorMessage, "");  // it has a visit now
  // This visit is chosen by the user, not found by the day. Since the exam is alone in it, moving
  // the exam by a week must move the visit as well.
  form.PatientVisitInfo = forms_.CreateNewPatientVisit();
  ASSERT_EQ(Post(forms_, form, {.new_visit = true}).ErrorMessage, "");
  form.StudyDateTime += 7;
  ASSERT_EQ(Post(forms_, form).ErrorMessage, "");
  EXPECT_EQ(std::floor(form.PatientVisitInfo->VisitDateTime), std::floor(form.StudyDateTime));

  AddStudy(2, "P1", {{"STUDYDATETIME", "2024-03-07 10:15"}, {"STATUSORDER", 20}});
  Study other = forms_.GetStudyInfo(Uid(2));
  ASSERT_EQ(Post(forms_, other).ErrorMessage, "");
  form.StudyDateTime += 7;
  // The exam is now on March 21, two weeks after the day of the other one's visit. The user has
  // chosen that visit in the same save, and this must outweigh the search by day.
  form.PatientVisitInfo = other.PatientVisitInfo;
  ASSERT_EQ(Post(forms_, form).ErrorMessage, "");
  EXPECT_EQ(form.PatientVisitInfo->InternalVisitID, other.PatientVisitInfo->InternalVisitID)
      << "chosen with the new day";
}

// Patients who stay for days have one number for all that is done.
TEST_F(StudyFormTest, ExamsAreOneVisitIfTheyNameIt) {
  // Saves a new exam so many days from today. A visit handed in is sent as a new one; without it
  // the station has to find or make one from the number and the day.
  const auto save = [&](int day, const char* number, const Ref<TPatientVisitInfo>& visit = {}) {
    Study study;
    study.InternalStudyID = -1;
    study.InternalPatientID = 7;
    study.StatusOrder = 20;
    study.StudyDateTime = std::floor(Now()) + day;
    if (visit) study.PatientVisitInfo = visit;
    study.PatientVisitInfo->VisitNumber = number;
    EXPECT_EQ(Post(forms_, study, {.new_visit = static_cast<bool>(visit)}).ErrorMessage, "");
    return study;
  };
  // Days 1, 3 and 4 name ADM7 and share a visit, even though the last one asks for a new visit.
  // The exam of day 2 has no number and AMB9 is a different one, so each of them has its own:
  // three visits in all.
  save(1, "ADM7");
  Study second = save(2, "");
  save(3, "ADM7");
  save(4, "ADM7", forms_.CreateNewPatientVisit());
  save(1, "AMB9");  // another one of the first day
  EXPECT_EQ(forms_.GetPatientVisitList(7).size(), 3);

  // This copies the visit of day 2 before that visit goes away. Once second is given the number
  // ADM7, its exam joins the other three and its former visit is left empty, so next refers to a
  // visit that no longer exists and still has to be saved without an error.
  Study next;  // whose form is open
  next.InternalStudyID = -1;
  next.InternalPatientID = 7;
  next.StatusOrder = 20;
  next.StudyDateTime = second.StudyDateTime;
  *next.PatientVisitInfo = *second.PatientVisitInfo;
  second.PatientVisitInfo->VisitNumber = "ADM7";
  EXPECT_EQ(Post(forms_, second).ErrorMessage, "");
  const auto exams = [](const std::string& number) {
    return Number(
        "SELECT COUNT(*) FROM PATIENTSTUDY S JOIN PATIENTVISIT V"
        " ON V.INTERNALVISITID = S.INTERNALVISITID WHERE V.VISITNUMBER = '" +
        number + "'");
  };
  EXPECT_EQ(exams("ADM7"), 4);
  EXPECT_EQ(forms_.GetPatientVisitList(7).size(), 2) << "one has lost its only exam";
  EXPECT_EQ(Post(forms_, next).ErrorMessage, "") << "which was its visit when the form was opened";
  EXPECT_EQ(exams("AMB9"), 1);
  EXPECT_EQ(forms_.FindPatientVisits("adm7", 7)[0].VisitDateTime, std::floor(Now()) + 1);
}

// Lists show that of the exam's record first.
TEST_F(StudyFormTest, ThePatientClassIsTheOneThatSomebodyHasEnteredLast) {
  for (const int number : {1, 2, 3}) {
    AddStudy(number, "P1",
             {{"STUDYDATETIME", number < 3 ? "2024-03-07 10:15" : "2024-03-09 10:15"},
              {"PATIENTCLASS", "E"}});
  }
  const auto fill_in = [&](int number, const Ref<TPatientVisitInfo>& new_visit,
                           const std::string& entered = {}) {
    Study study = forms_.GetStudyInfo(Uid(number));
    // The new visit has to be put in before the class is entered, or the class would go into the
    // visit that is being replaced.
    if (new_visit) study.PatientVisitInfo = new_visit;
    if (!entered.empty()) study.PatientVisitInfo->PatientClass = entered;
    EXPECT_EQ(Post(forms_, study, {.new_visit = new_visit.IsPresent()}).ErrorMessage, "");
  };
  // COUNT of a column leaves out NULL, so this tells how many studies still have a class of their
  // own. The number falls when a class entered in a visit takes the place of theirs.
  const char* const own_classes = "SELECT COUNT(PATIENTCLASS) FROM PATIENTSTUDY";
  fill_in(1, forms_.CreateNewPatientVisit());
  fill_in(2, {});
  EXPECT_EQ(Number(own_classes), 3) << "new visits are an outpatient's by themselves";
  fill_in(1, {}, "I");
  EXPECT_EQ(Number(own_classes), 1) << "both exams are of one visit";
  // Here the new visit and its class come in one save, and the last study loses its own class too.
  fill_in(3, forms_.CreateNewPatientVisit(), "I");
  EXPECT_EQ(Number(own_classes), 0);
}

// The images have made study 1 for patient 7 before any form was filled in. A form for a new study
// with the same UID has to be merged into it, or refused if it is for somebody else.
TEST_F(StudyFormTest, AFormIsFilledInForImagesThatCameFirstIfTheyAreThePatients) {
  AddPatient("P2", {{"INTERNALPATIENTID", 8}});
  AddStudy(1, "P1",
           {{"STATUSORDER", 120},
            {"COMMENTS", "Pacemaker"},
            {"SYMPTOM", "Cough, no pain"},
            {"PATLOCDESC", "Ward 3"},
            {"STUDYDATETIME", 45000.5}});
  Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", 1}, {"PLAYERTYPE", 1}, {"LASTNAME", "Grey"}});
  const auto post = [&](int patient) {
    Study study, out;
    study.InternalStudyID = -1;
    study.InternalPatientID = patient;
    study.StudyInstanceUID = Uid(1);
    study.StatusOrder = 20;
    study.StudyDescription = "for " + std::to_string(patient);
    study.Comments = "Call back";
    study.Symptom = "pain";
    study.PerformingPhysician->FacilityInfo->InternalFacilityID = 1;
    for (const char* side : {"LT", "RT"}) AddProcedure(study, 501, side);
    // The service is called directly because the flags differ within a group here: procedures are
    // marked without diagnoses, and just two of the people. The argument after the custom flag,
    // which Post leaves false, is true. The answer goes to a second study, so the form isn't
    // overwritten.
    return forms_
        .PostStudyInfo(study, "", "", out, 0, false, false, true, true, false, false, true, true,
                       false, false, false)
        .ErrorMessage;
  };
  EXPECT_EQ(post(7), "");
  // Patient 8 is refused because the study belongs to 7, and the description read below must still
  // be the one from the first call.
  EXPECT_THAT(post(8), HasSubstr("another patient"));
  const Study stored = forms_.GetStudyInfo(Uid(1));
  EXPECT_EQ(stored.StudyDescription, "for 7");
  EXPECT_EQ(stored.StatusOrder, 120);
  EXPECT_EQ(stored.Comments, "Pacemaker\r\nCall back");
  // The old text already contains the word pain, but it says the opposite. The new text has to be
  // added as a line of its own, which a plain search for the word would prevent.
  EXPECT_EQ(stored.Symptom, "Cough, no pain\r\npain");
  EXPECT_EQ(stored.PatLocDesc, "Ward 3") << "of which the form says nothing";
  EXPECT_EQ(stored.StudyDateTime, 45000.5);
  EXPECT_EQ(stored.ReferringPhysician->LastName, "Grey");
  // The performing physician has a facility but no name or key, so no row may be made for him. The
  // one that remains is Grey's.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST"), 1) << "nobody has performed it";
  // Both procedures have the code 501 and differ in the modifier, LT and RT. They must not be
  // taken for duplicates.
  EXPECT_EQ(stored.ProcAndStudyDetailSummaryListInfo.size(), 2) << "of either side";
}

TEST_F(StudyFormTest, WhatIsntThereIsRefusedAndLeavesNothingBehind) {
  // Spoils one detail of an otherwise valid new study. Neither a study nor a visit may remain,
  // even if the fault is found late in the save, so each case starts with empty tables. It returns
  // an empty text for a success, which makes the expectations below fail.
  const auto refused = [&](auto change) {
    Study study;
    study.InternalStudyID = -1;
    study.InternalPatientID = 7;
    study.StatusOrder = 20;
    change(study);
    const auto result = Post(forms_, study, {.codes = true, .people = true});
    EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY"), 0);
    EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTVISIT"), 0);
    return result.Status == TDBResultStatus::dbrsSuccess ? "" : result.ErrorMessage;
  };
  EXPECT_THAT(refused([](Study& s) { s.InternalPatientID = 999; }), HasSubstr("deleted or merged"));
  EXPECT_NE(refused([](Study& s) { s.StatusOrder = 12345; }), "");
  EXPECT_NE(refused([](Study& s) { AddProcedure(s, 999); }), "");
  EXPECT_NE(refused([](Study& s) { s.DiagCodeList.Add().InternalDiagCodeID = 999; }), "");
  EXPECT_THAT(refused([](Study& s) { s.PatientVisitInfo->InternalVisitID = 999; }),
              HasSubstr("no such visit"));
}

// The time zone is the first base class, so it is set before the fixture is constructed and put
// back after that is destroyed.
struct StationInViennaTest : TimeZoneOfBoth, StudyFormTest {
  StationInViennaTest() : TimeZoneOfBoth("Europe/Vienna") {}
};

TEST_F(StationInViennaTest, AnExamGoesByTheClockOfTheDayForWhichItIsPlanned) {
  const auto expect_at = [](TDateTime time, const char* how) {
    // The offset is that of the planned day, not of the day on which the test runs. Noon in Vienna
    // is 11:00 UTC in January and 10:00 UTC in July, so using today's offset would be an hour off
    // for one of them.
    const TDateTime utc = ConvertTimeToUTC(GetLocalUTCOffset(time), time);
    EXPECT_EQ(Number("SELECT COUNT(*) FROM WORKLISTDISPLAY WHERE STUDYDATETIMEUTC = '" +
                     DateTimeToISO8601(utc).replace(10, 1, " ") + "'"),
              1)
        << how;
    EXPECT_EQ(Number("SELECT DATEDIFF(SECOND FROM RECEIVEDTIMESTUDY TO CAST('NOW' AS TIMESTAMP))"
                     " / 600 FROM WORKLISTDISPLAY"),
              0)
        << how;
  };
  // Taking the next year puts both dates in the future, whenever the test runs.
  const int next_year = DecodeDateTime(Now()).year + 1;
  const TDateTime winter = EncodeDate(next_year, 1, 15) + 0.5;
  const TDateTime summer = EncodeDate(next_year, 7, 15) + 0.5;

  Study form;
  form.InternalStudyID = -1;
  form.InternalPatientID = 7;
  form.StatusOrder = 20;
  // The exam goes from winter to summer and back, so the offset has to change in both directions
  // and not merely when the study is created.
  for (const TDateTime time : {winter, summer, winter}) {
    form.StudyDateTime = time;
    ASSERT_EQ(Post(forms_, form).ErrorMessage, "");
    expect_at(time, "a form");
  }
  CoPatientStudySeriesRecordService records(admin_);
  TStudyRecord record = *records.GetDetailedStudyRecordWithInternalStudyID(form.InternalStudyID);
  record.StudyDateTime = summer;
  records.SaveAndReturnUpdatedStudyRecord(record, 0, "");
  expect_at(summer, "a record");

  for (const char* offset : {"0", "NULL"}) {
    Execute(std::string("UPDATE PATIENTSTUDY SET UTCOFFSET = ") + offset);
    expect_at(summer, "an exam of an earlier version");
    Study old = forms_.GetStudyInfo(form.StudyInstanceUID);
    // The comment is different in each round, so there is a change to save. That save has to
    // replace the missing or zero offset by the one for the summer date.
    old.Comments = offset;
    ASSERT_EQ(Post(forms_, old).ErrorMessage, "");
    EXPECT_EQ(old.UTCOffset, GetLocalUTCOffset(summer));
  }

  // Its images tell when they were made.
  Insert("GENERALSERIES",
         {{"SERIESINSTANCEUID", "1.9"}, {"STUDYINSTANCEUID", form.StudyInstanceUID}});
  Insert("SERIESOBJECTS", {{"SOPINSTANCEUID", "1.9.1"},
                           {"SERIESINSTANCEUID", "1.9"},
                           {"SOPCLASSUID", "1.2.840.10008.5.1.4.1.1.2"}});
  Study made = forms_.GetStudyInfo(form.StudyInstanceUID);
  // The date moves to winter, but the offset has to stay that of summer: now that there are
  // images, the planned date no longer decides it.
  made.StudyDateTime = winter;
  ASSERT_EQ(Post(forms_, made).ErrorMessage, "");
  EXPECT_EQ(made.UTCOffset, GetLocalUTCOffset(summer));
}

TEST_F(StationInViennaTest, LettersForAnOrderTellTheTimeByTheStationsClock) {
  CoReportInfoService letters(admin_);
  // Places a new order without a date, which therefore has to get the present offset, and returns
  // the details that a letter about it would show. The header goes to the caller, who checks the
  // last one after the loop.
  const auto order = [&](TReportInfo& header) {
    Study form;
    form.InternalStudyID = -1;
    form.InternalPatientID = 7;
    form.StatusOrder = 20;
    EXPECT_EQ(Post(forms_, form).ErrorMessage, "");
    EXPECT_EQ(forms_.GetStudyReadingPhysicianStatusInfo(form.StudyInstanceUID).StudyUTCOffset,
              GetLocalUTCOffset());
    TStudySummaryInfo summary;
    CoPatientStudiesAndLinkedPatientStudiesService(admin_).GetStudySummary(form.StudyInstanceUID,
                                                                           summary);
    EXPECT_EQ(summary.UTCOffset, GetLocalUTCOffset());
    letters.GetHeaderInfo(form.StudyInstanceUID, header);
    TBookmarkRetrieveInfo caller;
    caller.UTCOffset = GetLocalUTCOffset();
    TReportBookmarkInfo letter;
    letters.GetBookmarkInfo(form.StudyInstanceUID, caller, letter);
    return letter;
  };
  // Keeps the first 14 characters, so that the end of the two times, which may well differ, isn't
  // compared.
  const auto hour = [](const std::string& time) { return time.substr(0, 14); };
  TReportInfo header;
  for (const bool by_study_clock : {false, true}) {
    ViewerConfiguration().System().ReportUseStudyUTCTime.SetValue(by_study_clock);
    // The two orders are placed one after the other. The current time told for the first lies
    // between the moments at which the two were received, so if the hour turns in between, it
    // still agrees with one of them. Both settings of the clock must give this result.
    const TReportBookmarkInfo before = order(header), after = order(header);
    EXPECT_THAT(hour(before.CurrentDateTime),
                AnyOf(hour(before.ReceivedDateTime), hour(after.ReceivedDateTime)));
  }
  // The tolerance of 0.01 days is a little over 14 minutes, enough for a slow run and too little
  // to hide an offset of an hour.
  EXPECT_NEAR(header.ReceiveDateTime, Now(), 0.01);
}

}  // namespace
}  // namespace station
