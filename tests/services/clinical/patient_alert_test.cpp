// What a practice is told when it opens a patient.

#include <gmock/gmock.h>

#include "contract/patient_alert_service.h"
#include "foundation/dates.h"
#include "host/server_connection.h"
#include "tests/services/during_change.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The output lists are members, so that a test can look at them after Save or ShownTo. The next
// call writes them anew.
class PatientAlertTest : public WorklistTest {
 protected:
  PatientAlertTest() {
    AddPatient("P1", {{"INTERNALPATIENTID", 7}, {"SEX", "F"}, {"BIRTHDATE", 7306}});
    AddStudy(1, "P1");
  }

  // Dates are given in days from today: -3 and -1 make an alert that began three days ago and
  // ended yesterday. A 0 leaves the date unset. The key -1 stands for an alert that isn't stored
  // yet.
  static TPatientAlertInfo Alert(const std::string& text, const IntArray& roles, int from = 0,
                                 int until = 0, int patient = 7) {
    TPatientAlertInfo alert;
    alert.AlertID = -1;
    alert.InternalPatientID = patient;
    alert.Text = text;
    alert.RoleIDs = roles;
    if (from != 0) alert.StartDate = DayNumber(Now()) + from;
    if (until != 0) alert.EndDate = DayNumber(Now()) + until;
    return alert;
  }
  // Saves as the administrator. Afterwards failed_ has the alerts that couldn't be saved as they
  // were, and stored_ those that the patient has now, not just the ones of this call.
  TPatientAlertPostResultInfo Save(const std::vector<TPatientAlertInfo>& alerts) {
    TPatientAlertInfoList list;
    for (const TPatientAlertInfo& alert : alerts) list.Add(alert);
    return service_.SavePatientAlerts(list, failed_, stored_);
  }

  // Sorts the texts, so that expectations don't depend on the order of the service. The lists
  // themselves keep theirs, so an index into shown_ or stored_ doesn't match the sorted texts.
  template <class List>
  static std::vector<std::string> Texts(const List& alerts) {
    std::vector<std::string> texts;
    for (const auto& alert : alerts) texts.push_back(alert.Text);
    std::ranges::sort(texts);
    return texts;
  }
  // Asks for role 1, whoever is logged in. It also fills the lists of rules, procedures and
  // diagnoses, which some tests call it for.
  std::vector<std::string> ShownTo(CoPatientAlertService& service) {
    service.GetAlertsForPatientAndRole(7, 1, 1, true, true, true, shown_, rules_, procedures_,
                                       diagnoses_);
    return Texts(shown_);
  }

  // Declared before service_, which is built from it.
  const ServiceConnection admin_ = LogIn(TestDatabase::kAdministrator);
  CoPatientAlertService service_{admin_};
  TPatientAlertInfoList failed_, stored_, shown_;
  TClinicalDecisionSupportInfoList rules_;
  TProcCodeList procedures_;
  TDiagCodeList diagnoses_;
};

TEST_F(PatientAlertTest, ARoleSeesWhatIsMeantForItThatDay) {
  const int clerk = AddUser("clerk");
  const int clerks = Number("SELECT ROLEID FROM USERLIST WHERE USERNAME = 'clerk'");
  ASSERT_GT(clerk, 0);
  TPatientAlertInfo pacemaker = Alert("Pacemaker", {1, clerks});
  pacemaker.EndDate = -1;  // none
  EXPECT_EQ(Save({pacemaker, Alert("Next week", {1}, 7), Alert("Last day", {1}, -3, -0),
                  Alert("Over", {1}, -3, -1)})
                .Status,
            TDBResultStatus::dbrsSuccess);
  // "Over" had ended before it was saved and isn't among the stored ones, though the call
  // succeeds.
  EXPECT_THAT(Texts(stored_), ElementsAre("Last day", "Next week", "Pacemaker"));
  EXPECT_EQ(stored_[0].Username, TestDatabase::kAdministrator);
  EXPECT_EQ(stored_[0].EndDate, 0);
  // "Next week" is stored but not told yet, since it begins in seven days.
  EXPECT_THAT(ShownTo(service_), ElementsAre("Last day", "Pacemaker"));

  // Whatever role callers name, they see what their own is told, and delete what they have written.
  CoPatientAlertService clerks_service(LogIn("clerk"));
  EXPECT_THAT(ShownTo(clerks_service), ElementsAre("Pacemaker"));
  EXPECT_TRUE(clerks_service.ExistPatientAlertsForPatientAndRole(7, 1));
  Execute(
      "UPDATE ROLELIST SET CANADDPATIENTALERTS = 'Y', CANDELETEPATIENTALERTS = 'Y'"
      " WHERE ROLENAME = 'clerk'");
  // The right to delete isn't enough: the administrator has written this alert, not the clerk.
  EXPECT_ANY_THROW(clerks_service.DeletePatientAlerts({stored_[0].AlertID}));

  TPatientAlertInfoList own;
  own.Add() = Alert("Deaf", {clerks});
  // The result goes into shown_, because stored_ has to keep the administrator's alerts for the
  // deletions below.
  ASSERT_EQ(clerks_service.SavePatientAlerts(own, failed_, shown_).Status,
            TDBResultStatus::dbrsSuccess);
  // Under a new name the user is still the writer of the alert and can delete it.
  Execute("UPDATE USERLIST SET USERNAME = 'secretary' WHERE USERNAME = 'clerk'");
  CoPatientAlertService(LogIn("secretary")).DeletePatientAlerts({shown_[0].AlertID});

  // Cleaning up works on a connection without a login, and leaves the three alerts that haven't
  // ended.
  CoPatientAlertService(TZRServerConnectionImpl(ServerConnection())).CleanupPatientAlerts();
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTALERTS"), 3);
  service_.DeletePatientAlerts({stored_[0].AlertID, stored_[1].AlertID});
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTALERTS"), 1);
}

TEST_F(PatientAlertTest, AnOlderFormKeepsWhatAColleagueHasCorrected) {
  ASSERT_EQ(Save({Alert("Allergic to latx", {1})}).ErrorMessage, "");
  // A copy of the alert as the user's form has it, with the misspelt text, while the colleague
  // corrects the stored one.
  TPatientAlertInfo older = stored_[0];
  CoPatientAlertService colleague(LogIn(TestDatabase::kAdministrator));
  TPatientAlertInfoList newer = colleague.GetAlertsForPatient(7, 0);
  newer[0].Text = "Allergic to latex";
  ASSERT_EQ(colleague.SavePatientAlerts(newer, failed_, shown_).ErrorMessage, "");
  // Only the end date is changed in the older form. So the date is taken from it, and the text
  // stays as the colleague has corrected it.
  older.EndDate = DayNumber(Now()) + 7;
  ASSERT_EQ(Save({older}).ErrorMessage, "");
  EXPECT_EQ(stored_[0].Text, "Allergic to latex");
  EXPECT_EQ(stored_[0].EndDate, older.EndDate);
  EXPECT_THAT(stored_[0].RoleIDs, ElementsAre(1));

  older = stored_[0];
  newer = colleague.GetAlertsForPatient(7, 0);
  // The same change from both sides is no conflict, and the added line mustn't appear twice.
  newer[0].Text = older.Text = "Allergic to latex\r\nAnd to nuts";
  ASSERT_EQ(colleague.SavePatientAlerts(newer, failed_, shown_).ErrorMessage, "");
  ASSERT_EQ(Save({older}).ErrorMessage, "");
  EXPECT_EQ(stored_[0].Text, older.Text) << "both have added the same";

  ASSERT_EQ(Save({Alert("Deaf", {1})}).ErrorMessage, "");
  // Holds both alerts of the patient, "Deaf" first. The colleague then deletes that one while the
  // form is open.
  TPatientAlertInfoList form = stored_;
  colleague.DeletePatientAlerts({form[0].AlertID});
  // An emptied user name isn't a change by the user. If it were taken for one, the deleted alert
  // would be stored again.
  form[0].Username = "";  // forms only show it
  form[1].Text = "Allergic to nuts";
  ASSERT_EQ(service_.SavePatientAlerts(form, failed_, stored_).ErrorMessage, "");
  EXPECT_THAT(Texts(stored_), ElementsAre("Allergic to nuts"));
}

TEST_F(PatientAlertTest, AlertsThatTheUserHasNotChangedKeepTheirTime) {
  ASSERT_EQ(Save({Alert("Deaf", {1}, -3), Alert("Diabetic", {1}, 0, 7)}).ErrorMessage, "");
  // Gives both alerts an old time, so that a new one can be told from it.
  Execute("UPDATE PATIENTALERTS SET TIMECREATED = '2020-05-04 10:00'");
  TPatientAlertInfoList form = service_.GetAlertsForPatient(7, 0);
  form[0].Text += ", type 2";
  ASSERT_EQ(service_.SavePatientAlerts(form, failed_, stored_).ErrorMessage, "");
  EXPECT_EQ(stored_[0].Text, form[0].Text);
  // The changed alert gets the time of this save, which is less than a day ago. The other one was
  // in the same list and keeps its own.
  EXPECT_GT(stored_[0].TimeCreated, Now() - 1);
  EXPECT_EQ(stored_[1].TimeCreated, form[1].TimeCreated);
}

// As a merge does at its end. It would fail over an alert that came in between.
TEST_F(PatientAlertTest, AnAlertWaitsForWhoeverDeletesItsPatient) {
  // The constructor has added a study, which has to go before its patient can.
  Execute("DELETE FROM PATIENTSTUDY");
  // The alert is saved while the deletion is under way. It has to wait for the outcome and then
  // say that the patient is gone, rather than be stored for nobody.
  DuringChange("DELETE FROM PATIENTMODULE WHERE INTERNALPATIENTID = 7", [&] {
    EXPECT_EQ(Save({Alert("Diabetic", {1})}).ErrorMessage, "The patient of the alert isn't there.");
  });
}

TEST_F(PatientAlertTest, WhatCantBeSavedIsNamedAndTheRestStays) {
  EXPECT_EQ(Save({}).ErrorRoleID, 0);
  // An alert can fail in part: "Half" is stored for role 1 and also listed as failed, because role
  // 999 doesn't exist. "Unseen" has no role at all and isn't stored.
  const auto half_seen = Save({Alert("Half", {1, 999}), Alert("Whole", {1}), Alert("Unseen", {})});
  EXPECT_EQ(half_seen.ErrorCode, 21);
  EXPECT_EQ(half_seen.ErrorRoleID, 999);
  EXPECT_THAT(Texts(failed_), ElementsAre("Half", "Unseen"));
  EXPECT_THAT(ShownTo(service_), ElementsAre("Half", "Whole"));

  // A missing patient ends the call. "Kept" came before and stays; "Late" comes after and is
  // neither stored nor listed as failed.
  const auto nobody = Save({Alert("Kept", {1}), Alert("Lost", {1}, 0, 0, 999), Alert("Late", {1})});
  EXPECT_EQ(nobody.ErrorCode, 22);
  EXPECT_THAT(Texts(failed_), ElementsAre("Lost"));
  EXPECT_THAT(ShownTo(service_), ElementsAre("Half", "Kept", "Whole"));

  // Somebody has deleted it while it was edited.
  TPatientAlertInfo edited = shown_[0];
  edited.RoleIDs = {1};
  service_.DeletePatientAlerts({edited.AlertID});
  // The form that is saved after the deletion brings the alert back.
  EXPECT_EQ(Save({edited}).Status, TDBResultStatus::dbrsSuccess);
  EXPECT_THAT(ShownTo(service_), ElementsAre("Half", "Kept", "Whole"));
  // The form still has the key of the deleted row. This save has to find the alert that the last
  // one stored and change it, so "Halved" takes the place of "Kept" and doesn't stand beside it.
  edited.Text = "Halved";
  EXPECT_EQ(Save({edited}).Status, TDBResultStatus::dbrsSuccess);
  EXPECT_THAT(ShownTo(service_), ElementsAre("Half", "Halved", "Whole"))
      << "the same form once more";
}

TEST_F(PatientAlertTest, RulesAndCodesAreTold) {
  Insert("PATIENTPROBLEM",
         {{"INTERNALPATIENTPROBID", 1}, {"INTERNALPATIENTID", 7}, {"PROBCODEID", 5}});
  Insert("PROBCODES", {{"PROBCODEID", 5}, {"PROBCODENAME", "44054006"}});
  Insert("PATIENTLABRESULT", {{"INTERNALPATIENTID", 7}, {"RESULTVALUE", 9.5}});
  // The rule that can't be run is passed over and doesn't keep the others from being told.
  // "Diabetes" needs rows of three tables at once and writes one prefix in small letters;
  // "Unnamed" has a column without a prefix.
  const std::pair<const char*, const char*> rules[] = {
      {"Broken", "PLAB.NOTHING = 1"},
      {"Diabetes", "PB.PROBCODENAME = '44054006' AND PM.AGE > 65 AND plab.RESULTVALUE > 9"},
      {"Unnamed", "RESULTVALUE > 9"},
      {"Unmet", "PA.ALLERGYNAME = 'Latex'"}};
  // The rules are written straight into the tables, as the service would refuse a condition with
  // an unknown column. The number goes up only in the second insert, so a rule and its role get
  // the same one.
  for (int id = 1; const auto& [name, criteria] : rules) {
    Insert("CLINICALDECISIONSUPPORT", {{"INTERNALCLINSUPPID", id},
                                       {"CLINSUPPNAME", name},
                                       {"CRITERIA", criteria},
                                       {"ISACTIVE", "Y"}});
    Insert("CLINSUPPROLES", {{"INTERNALCLINSUPPID", id++}, {"ROLEID", 1}});
  }
  Insert("DIAGCODES", {{"DIAGCODEID", 3},
                       {"DIAGCODENAME", "I21"},
                       {"ISCRITICAL", "Y"},
                       {"ALERTMESSAGE", "Call the ward"}});
  Insert("STUDYTODIAGNOSISMAP", {{"INTERNALSTUDYID", 1}, {"DIAGCODEID", 3}});
  // Only the lists that it fills are of interest here.
  ShownTo(service_);
  ASSERT_EQ(rules_.size(), 2u);
  EXPECT_EQ(rules_[0].ClinSuppName, "Diabetes");
  EXPECT_EQ(rules_[1].ClinSuppName, "Unnamed");
  ASSERT_EQ(diagnoses_.size(), 1u);
  EXPECT_TRUE(diagnoses_[0].Critical);
  EXPECT_EQ(diagnoses_[0].AlertMessage, "Call the ward");
  // No procedure with an alert was entered, so this list stays empty while the others are filled.
  EXPECT_THAT(procedures_.Elements(), IsEmpty());
}

}  // namespace
}  // namespace station
