// Patients are reminded again and again, each time once, and what has happened with their visits is
// known.

#include <gmock/gmock.h>

#include "contract/patient_reminder_services.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/patient_visit_stats_service.h"
#include "foundation/dates.h"
#include "host/server_connection.h"
#include "tests/services/during_change.h"
#include "tests/services/worklist/worklist_test.h"
#include "tests/support/at_once.h"

namespace station {
namespace {

using enum TDBResultStatus;

class PatientReminderTest : public WorklistTest {
 protected:
  PatientReminderTest() { AddPatient("P1", {{"INTERNALPATIENTID", 7}, {"CELLPHONE", "0171"}}); }

  static TPatientReminderTrackerInfo Tracker(int reminder) {
    TPatientReminderTrackerInfo tracker;
    tracker.InternalPatientReminderID = reminder;
    return tracker;
  }
  // What the station does at intervals.
  static void WorkOffQueue(int timeout) {
    CoPatientReminderService station{TZRServerConnectionImpl(ServerConnection())};
    EXPECT_TRUE(station.ProcessPatientReminderTrackerListQueue(100, timeout));
  }

  const ServiceConnection admin_ = LogIn(TestDatabase::kAdministrator);
};

TEST_F(PatientReminderTest, OneRemindsAndTheNextTimeIsSet) {
  CoPatientReminderTemplateService templates(admin_);
  TPatientReminderTemplateInfoList texts, saved_texts, refused_texts;
  for (const char* const name : {"Mammography", "Mammography", "Recall"}) {
    TPatientReminderTemplate& text = texts.Add();
    text.TemplateID = -static_cast<int>(texts.size());
    text.TemplateName = name;
    text.IssuerOfPatientID = "CITY";
    text.Subject = "Your next visit";
    text.HTMLBody = "<p>Come\tagain</p>";
  }
  IntArray keys;
  EXPECT_EQ(templates.PostReminderTemplates(texts, {}, saved_texts, refused_texts, keys).Status,
            dbrsKeyViolation);
  EXPECT_EQ(keys, (IntArray{-1, -3}));
  TPatientReminderTemplateInfoList unfinished, none;
  unfinished.Add(texts[1]);
  unfinished[0].TemplateName = "Vaccination";
  unfinished[0].Subject.clear();
  EXPECT_EQ(templates.PostReminderTemplates(unfinished, {}, none, none, keys).ErrorMessage,
            "Subject is missing");
  EXPECT_EQ(templates.GetReminderTemplates()[0].HTMLBody, "<p>Comeagain</p>");

  CoPatientReminderService service(admin_);
  TPatientReminderInfoList reminders, saved;
  TPatientReminder& yearly = reminders.Add();
  yearly.InternalPatientReminderID = -5;
  yearly.InternalTemplateID = saved_texts[0].TemplateID;
  yearly.InternalUserID = AddUser("leaver");
  yearly.FrequencyInDays = 365;
  yearly.StartDate = DayNumber(Now()) - 400;  // nobody was here last year
  yearly.IsActive = true;
  keys = {};
  ASSERT_EQ(service.PostPatientReminderList(7, reminders, {}, "", saved, keys).ErrorMessage, "");
  EXPECT_EQ(keys, IntArray{-5});
  const int id = saved[0].InternalPatientReminderID;
  yearly.InternalTemplateID = 999;  // somebody has deleted it, and nobody would ever send this
  EXPECT_NE(service.PostPatientReminderList(7, reminders, {}, "", saved, keys).ErrorMessage, "");
  Execute("DELETE FROM USERLIST WHERE USERNAME = 'leaver'");
  const auto due = service.GetAllPatientReminderList(10, {});
  ASSERT_EQ(due.size(), 1u) << "whoever entered it, the patient is waiting";
  EXPECT_EQ(due[0].PatientCellPhone, "0171");
  TDetailedUser elsewhere;
  elsewhere.Group->VisibilitySpecifier->AccessType = TGroupAccessType::gatCanAccessAllStudies;
  elsewhere.Group->VisibilitySpecifier->IssuerOfPatientIDs = {"VILLAGE"};
  EXPECT_TRUE(service.GetAllPatientReminderList(10, elsewhere).empty());

  // Two want to call the patient. The one who does holds the reminder until the call or the session
  // ends.
  AddUser("clerk");
  CoPatientReminderService clerk(LogIn("clerk"));
  EXPECT_TRUE(clerk.AttachPatientReminderTracker(Tracker(id)));
  EXPECT_FALSE(service.AttachPatientReminderTracker(Tracker(id)));
  const auto form = service.GetPatientReminderList(7);
  EXPECT_EQ(service.PostPatientReminderList(7, form, {}, "", saved, keys).ErrorMessage, "");
  EXPECT_FALSE(service.AttachPatientReminderTracker(Tracker(id))) << "also once it is saved";
  WorkOffQueue(5);
  EXPECT_EQ(service.GetPatientReminderList(7)[0].Status, TPatientReminderStatus::prsPending);
  Execute("UPDATE PATIENTREMINDERSTRKLIST SET TIMEUPDATED = DATEADD(-1 HOUR TO TIMEUPDATED)");
  WorkOffQueue(5);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTREMINDERSTRKLIST"), 0);
  EXPECT_TRUE(service.AttachPatientReminderTracker(Tracker(id)));
  const auto close_forms = [&](int) {
    CoPatientReminderService form(Another(admin_));
    for (int i = 0; i < 20; ++i) form.DetachPatientReminderTracker(Tracker(id));
  };
  EXPECT_THAT(AtOnce(6, close_forms), testing::IsEmpty());

  TPatientReminderInfoList open_form = service.GetPatientReminderList(7);
  TDateTime sent;
  for (int i = 0; i < 2; ++i) {  // by two users who both have it in their lists
    ASSERT_EQ(service.PostReminderSent(7, id, sent).ErrorMessage, "");
  }
  for (const TDateTime known : {open_form[0].LastSentDate, sent}) {
    open_form[0].LastSentDate = known;
    EXPECT_EQ(service.PostPatientReminderList(7, open_form, {}, "", saved, keys).ErrorMessage, "");
    const TPatientReminder next = service.GetPatientReminderList(7)[0];
    EXPECT_EQ(next.Status, TPatientReminderStatus::prsDue);
    EXPECT_EQ(next.NextReminderDate, yearly.StartDate + 2 * 365);
  }
  Execute(
      "UPDATE PATIENTREMINDERS SET FREQUENCYINDAYS = 7, LASTSENTDATE = CURRENT_DATE - 3,"
      " NEXTREMINDERDATE = DATEADD(-1 SECOND TO CAST(CURRENT_DATE + 1 AS TIMESTAMP))");
  ASSERT_EQ(service.PostReminderSent(7, id, sent).ErrorMessage, "");
  EXPECT_EQ(DayNumber(service.GetPatientReminderList(7)[0].NextReminderDate), DayNumber(sent) + 7)
      << "due this evening, after one that was late";
  TPatientReminderInfoList moved = service.GetPatientReminderList(7);
  moved[0].FrequencyInDays = 365;
  moved[0].NextReminderDate = DayNumber(Now()) + 3;
  ASSERT_EQ(service.PostPatientReminderList(7, moved, {}, "", saved, keys).ErrorMessage, "");
  Execute("UPDATE PATIENTREMINDERS SET LASTSENTDATE = CURRENT_DATE - 40");
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(service.PostReminderSent(7, id, sent).ErrorMessage, "");
    EXPECT_EQ(service.GetPatientReminderList(7)[0].NextReminderDate,
              moved[0].NextReminderDate + 365)
        << "sent early, for a date that was moved";
  }
  TPatientReminderInfoList once = service.GetPatientReminderList(7);
  once[0].FrequencyInDays = 0;
  ASSERT_EQ(service.PostPatientReminderList(7, once, {}, "", saved, keys).ErrorMessage, "");
  EXPECT_EQ(service.GetAllPatientReminderList(10, {}).size(), 1u);
  ASSERT_EQ(service.PostReminderSent(7, id, sent).ErrorMessage, "");
  EXPECT_TRUE(service.GetAllPatientReminderList(10, {}).empty());
  once = service.GetPatientReminderList(7);
  once[0].StartDate = once[0].NextReminderDate = DayNumber(Now()) + 5;
  ASSERT_EQ(service.PostPatientReminderList(7, once, {}, "", saved, keys).ErrorMessage, "");
  EXPECT_EQ(service.GetAllPatientReminderList(10, {}).size(), 1u);
  once = service.GetPatientReminderList(7);
  ASSERT_EQ(service.PostReminderSent(7, id, once[0].LastSentDate).ErrorMessage, "");
  ASSERT_EQ(service.PostPatientReminderList(7, once, {}, "", saved, keys).ErrorMessage, "");
  EXPECT_TRUE(service.GetAllPatientReminderList(10, {}).empty()) << "sent early, then saved";
  once[0].NextReminderDate += 1;
  ASSERT_EQ(service.PostPatientReminderList(7, once, {}, "", saved, keys).ErrorMessage, "");
  EXPECT_EQ(service.GetAllPatientReminderList(10, {}).size(), 1u) << "wanted again";

  // Others hear of it, and that it is gone.
  TPatientReminderTrackerInfoList trackers;
  trackers.Add(Tracker(id));
  TPatientReminderNotificationInfoList changes;
  EXPECT_TRUE(service.UpdateTrackerAndGetNotifications(trackers, changes));
  EXPECT_TRUE(changes.empty()) << "by the user";
  EXPECT_TRUE(clerk.UpdateTrackerAndGetNotifications(trackers, changes));
  ASSERT_EQ(changes.size(), 1u);
  EXPECT_EQ(changes[0].ReasonForNotification, TTrackerNotificationReason::nrUpdate);
  EXPECT_EQ(service.PostPatientReminderList(7, {}, {id}, "", saved, keys).ErrorMessage, "");
  EXPECT_TRUE(service.UpdateTrackerAndGetNotifications(trackers, changes));
  EXPECT_EQ(changes[0].ReasonForNotification, TTrackerNotificationReason::nrDelete);
}

TEST_F(PatientReminderTest, ATemplateStaysWhileSomebodyEntersAReminder) {
  Insert("PATIENTREMINDERTEMPLATES",
         {{"TEMPLATEID", 9}, {"TEMPLATENAME", "Recall"}, {"SUBJECT", "Your next visit"}});
  TPatientReminderTemplateInfoList none, refused_texts;
  IntArray keys;
  TDBPostResultInfo result;
  DuringChange(
      "EXECUTE BLOCK AS BEGIN"
      " UPDATE PATIENTREMINDERTEMPLATES SET TEMPLATENAME = TEMPLATENAME;"
      " INSERT INTO PATIENTREMINDERS (INTERNALPATIENTID, PATIENTREMINDERTEMPLATEID)"
      " VALUES (7, 9); END",
      [&] {
        result = CoPatientReminderTemplateService(admin_).PostReminderTemplates(
            none, {9}, none, refused_texts, keys);
      });
  EXPECT_EQ(result.ErrorCode, 4);

  TPatientReminderInfoList reminders, saved;
  TPatientReminder& reminder = reminders.Add();
  reminder.InternalPatientReminderID = -1;
  reminder.InternalTemplateID = 9;
  reminder.InternalUserID = AddUser("clerk");
  DuringChange("DELETE FROM PATIENTREMINDERTEMPLATES", [&] {
    result =
        CoPatientReminderService(admin_).PostPatientReminderList(7, reminders, {}, "", saved, keys);
  });
  EXPECT_THAT(result.ErrorMessage, testing::HasSubstr("has been deleted"));
}

TEST_F(PatientReminderTest, TheFirstTimeGoesByTheStart) {
  Insert("PATIENTREMINDERTEMPLATES",
         {{"TEMPLATEID", 4}, {"TEMPLATENAME", "Recall"}, {"SUBJECT", "Your next visit"}});
  CoPatientReminderService service(admin_);
  const int today = DayNumber(Now());
  const struct {
    int start, next, after;  // in days from today
  } cases[] = {{0, 365, 365}, {-10, 355, 355}, {-355, 10, 375}, {5, 5, 370}, {-300, 20, 385}};
  for (const auto& [start, next, after] : cases) {
    TPatientReminderInfoList reminders, saved;
    TPatientReminder& yearly = reminders.Add();
    yearly.InternalPatientReminderID = -1;
    yearly.InternalTemplateID = 4;
    yearly.InternalUserID = 1;
    yearly.FrequencyInDays = 365;
    yearly.StartDate = today + start;
    yearly.NextReminderDate = today + next;
    IntArray keys;
    ASSERT_EQ(service.PostPatientReminderList(7, reminders, {}, "", saved, keys).ErrorMessage, "");
    const int id = saved[0].InternalPatientReminderID;
    TDateTime sent;
    service.PostReminderSent(7, id, sent);
    TPatientReminderTemplate text;
    EXPECT_EQ(service.GetSinglePatientReminder(id, text).NextReminderDate, today + after) << start;
  }

  TPatientReminderInfoList without_next = service.GetPatientReminderList(7), stored;
  const TDateTime next_date = without_next[0].NextReminderDate;
  without_next[0].NextReminderDate = 0;
  IntArray keys;
  ASSERT_EQ(service.PostPatientReminderList(7, without_next, {}, "", stored, keys).ErrorMessage,
            "");
  EXPECT_EQ(service.GetPatientReminderList(7)[0].NextReminderDate, next_date);

  Execute("UPDATE PATIENTREMINDERS SET LASTSENTDATE = NULL, NEXTREMINDERDATE = STARTDATE");
  const struct { int start, next; } moves[] = {{30, 30}, {10, 10}, {-400, 10}, {20, 20}};
  for (const auto& [start, next] : moves) {
    TPatientReminderInfoList form = service.GetPatientReminderList(7), saved;
    form[0].StartDate = today + start;
    ASSERT_EQ(service.PostPatientReminderList(7, form, {}, "", saved, keys).ErrorMessage, "");
    EXPECT_EQ(service.GetPatientReminderList(7)[0].NextReminderDate, today + next);
  }

  // One that was sent starts anew.
  for (const auto& [days, again] : {std::pair{365, 40}, {0, 60}}) {
    Execute("UPDATE PATIENTREMINDERS SET FREQUENCYINDAYS = " + std::to_string(days));
    TPatientReminderInfoList form = service.GetPatientReminderList(7);
    TDateTime sent;
    service.PostReminderSent(7, form[0].InternalPatientReminderID, sent);
    form = service.GetPatientReminderList(7);
    form[0].StartDate = today + again;
    ASSERT_EQ(service.PostPatientReminderList(7, form, {}, "", stored, keys).ErrorMessage, "");
    EXPECT_EQ(service.GetPatientReminderList(7)[0].NextReminderDate, today + again);
  }

  // One that was sent for the only time is to recur.
  TDateTime sent;
  service.PostReminderSent(7, stored[0].InternalPatientReminderID, sent);
  TPatientReminderInfoList form = service.GetPatientReminderList(7);
  form[0].FrequencyInDays = 365;
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(service.PostPatientReminderList(7, form, {}, "", stored, keys).ErrorMessage, "");
    EXPECT_EQ(service.GetPatientReminderList(7)[0].NextReminderDate, today + 365);
  }

  // Likewise, but it had been due for 40 days.
  Execute(
      "UPDATE PATIENTREMINDERS SET FREQUENCYINDAYS = 0,"
      " NEXTREMINDERDATE = DATEADD(-40 DAY TO CURRENT_DATE)");
  form = service.GetPatientReminderList(7);
  form[0].FrequencyInDays = 30;
  ASSERT_EQ(service.PostPatientReminderList(7, form, {}, "", stored, keys).ErrorMessage, "");
  EXPECT_EQ(service.GetPatientReminderList(7)[0].NextReminderDate, today + 20);
}

// Whoever moves its date still sees the reminder as it was before a colleague stopped it.
TEST_F(PatientReminderTest, WhatAColleagueHasStoppedStaysSoBesideAnOlderForm) {
  Insert("PATIENTREMINDERTEMPLATES",
         {{"TEMPLATEID", 4}, {"TEMPLATENAME", "Recall"}, {"SUBJECT", "Your next visit"}});
  Insert("PATIENTREMINDERS", {{"INTERNALPATIENTREMINDERID", 5},
                              {"INTERNALPATIENTID", 7},
                              {"PATIENTREMINDERTEMPLATEID", 4},
                              {"USERID", 1},
                              {"NEXTREMINDERDATE", "2030-01-01"},
                              {"ISACTIVE", "Y"}});
  CoPatientReminderService service(admin_), colleague(LogIn(TestDatabase::kAdministrator));
  TPatientReminderInfoList form = service.GetPatientReminderList(7), saved;
  TPatientReminderInfoList stopped = colleague.GetPatientReminderList(7);
  ASSERT_EQ(stopped.size(), 1u);
  IntArray keys;
  stopped[0].IsActive = false;
  ASSERT_EQ(colleague.PostPatientReminderList(7, stopped, {}, "", saved, keys).ErrorMessage, "");
  service.GetAllPatientReminderList(10, {});  // in another window
  for (const int days : {1, 2, 0}) {
    const TDateTime date = EncodeDate(2030, 1, 1) + days;
    form[0].NextReminderDate = date;
    ASSERT_EQ(service.PostPatientReminderList(7, form, {}, "", saved, keys).ErrorMessage, "");
    const TPatientReminder reminder = service.GetPatientReminderList(7)[0];
    EXPECT_FALSE(reminder.IsActive);
    EXPECT_EQ(reminder.NextReminderDate, date);
  }
  // The saved reminder says so, and the user starts it again.
  ASSERT_EQ(saved.size(), 1u);
  saved[0].IsActive = true;
  form = saved;
  service.PostPatientReminderList(7, form, {}, "", saved, keys);
  form = service.GetPatientReminderList(7);
  EXPECT_TRUE(form[0].IsActive);

  Execute("UPDATE PATIENTMODULE SET PREFERREDCONTACT = 'PHONE'");
  service.GetAllPatientReminderList(10, {});  // shows how to reach the patient today
  form[0].PreferredContact = "PHONE";
  service.PostPatientReminderList(7, form, {}, "", saved, keys);
  EXPECT_EQ(service.GetPatientReminderList(7)[0].PreferredContact, "PHONE");

  AddPatient("P2", {{"INTERNALPATIENTID", 8}});
  CoPatientStudySeriesRecordService(admin_).MergePatientRecords("", 7, 8);
  form[0].PreferredContact = "FAX";
  EXPECT_EQ(service.PostPatientReminderList(7, form, {}, "", saved, keys).ErrorMessage, "");
  EXPECT_EQ(service.GetPatientReminderList(8)[0].PreferredContact, "FAX");
}

TEST_F(PatientReminderTest, VisitsKnowWhatHappened) {
  for (const int visit : {1, 2}) {
    Insert(
        "PATIENTVISIT",
        {{"INTERNALVISITID", visit}, {"INTERNALPATIENTID", 7}, {"VISITDATETIME", 46000 + visit}});
  }
  Insert("PATIENTVISIT",  // the next check, which is booked already
         {{"INTERNALVISITID", 3}, {"INTERNALPATIENTID", 7}, {"VISITDATETIME", Now() + 90}});
  AddStudy(1, "P1", {{"INTERNALVISITID", 1}});
  CoPatientVisitStatsService service(admin_);
  EXPECT_TRUE(service.CanDeclineClinicalSummary(7));
  service.AddPatientVisitStatsQueue(7, 1, "REPORTSIGNED", true, 0, 0);
  Insert("STUDYUIDHISTORY", {{"INTERNALSTUDYID", 1}, {"FORMERKEY", 9}});  // of one that joined it
  service.AddPatientVisitStatsQueue(7, 9, "CLINICALSUMMARYCONVERTTOAPPOINTMENT", true, 3, 46010);
  service.AddRecentPatientVisitOnQueue(7, std::string(64, 'X'), true);  // unknown, and skipped
  service.AddRecentPatientVisitOnQueue(7, "CLINICALSUMMARYPRINTED", true);
  service.AddPatientVisitStatsQueueList({"x", "2"}, "VITALSIGNSRECORDED", true);
  service.AddPatientVisitStatsQueueByStudyList({" 1"}, "STUDYCOMPLETED", true);
  EXPECT_THROW(service.AddPatientVisitStatsQueueByStudyList({"1 of 2"}, "CCDUPLOADED", true),
               EROException);
  service.AddAllPatientVisitsOnQueue(7, "INTERNALVISITID = 0 --", true);
  AddUser("visitor");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 0 WHERE GROUPNAME = 'visitor'");
  CoPatientVisitStatsService(LogIn("visitor"))
      .AddAllPatientVisitsOnQueue(7, "CLINICALSUMMARYDECLINED", true);
  const int visit = Number("SELECT INTERNALVISITID FROM PATIENTSTUDY");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTVISITSTATSQUEUE"), 9);
  CoPatientVisitStatsService station{TZRServerConnectionImpl(ServerConnection())};
  EXPECT_TRUE(station.ProcessPatientVisitStatsQueue(2));
  EXPECT_TRUE(station.ProcessPatientVisitStatsQueue(0));
  EXPECT_EQ(Number("SELECT CLINICALSUMMARYUSERID FROM PATIENTVISITSTATS WHERE REPORTSIGNED = 'Y'"
                   " AND EXTRACT(MILLISECOND FROM REPORTSIGNEDTIME) = 0 AND INTERNALVISITID = " +
                   std::to_string(visit)),
            3);
  EXPECT_EQ(Number("SELECT INTERNALVISITID FROM PATIENTVISITSTATS WHERE VITALSIGNSRECORDED = 'Y'"
                   " AND CLINICALSUMMARYPRINTTIME IS NOT NULL"),
            2);
  EXPECT_FALSE(service.CanDeclineClinicalSummary(7));
}

}  // namespace
}  // namespace station
