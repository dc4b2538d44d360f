/*
 * Logs appointments under one study's key, its UID, a former UID and a former key, then under a
 * later study, an unknown or empty UID and a guest. Nothing is checked between the calls, so the
 * two closing queries judge them all together. One entry object is reused, and each call carries
 * whatever was set before it.
 */
#include "contract/log_study_appointment_history_service.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

class AppointmentHistoryTest : public WorklistTest {};

TEST_F(AppointmentHistoryTest, HoldsAppointmentsOfStudiesThatHaveNotBegun) {
  AddPatient("P1");
  AddStudy(1, "P1", {{"STATUSORDER", 90}});
  AddStudy(2, "P1", {{"STATUSORDER", 100}});
  CoLogStudyAppointmentHistoryService service(LogIn(TestDatabase::kAdministrator));
  TZRStudyAppointmentHistoryInfo entry;
  entry.ResourceName = "CT 1";
  entry.StartTime = 45000.5;
  entry.UserName = "somebody else";
  entry.InternalStudyID = 1;
  service.LogStudyAppointmentHistory(entry);
  entry.StudyUID = Uid(1);
  entry.StartTime = 0;
  for (const int no_key : {0, -1}) {
    entry.InternalStudyID = no_key;
    service.LogStudyAppointmentHistory(entry);
  }
  Insert("STUDYUIDHISTORY",
         {{"INTERNALSTUDYID", 1}, {"STUDYINSTANCEUID", "9.9"}, {"FORMERKEY", 9}});
  entry.StudyUID = "9.9";  // which has joined the study since
  service.LogStudyAppointmentHistory(entry);
  entry.InternalStudyID = 9;
  service.LogStudyAppointmentHistory(entry);
  entry.InternalStudyID = -1;
  for (const std::string& uid : {Uid(2), Uid(3), std::string()}) {
    entry.StudyUID = uid;
    service.LogStudyAppointmentHistory(entry);
  }
  AddUser("GUEST");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'GUEST'");
  entry.StudyUID = Uid(1);
  CoLogStudyAppointmentHistoryService(LogIn("GUEST")).LogStudyAppointmentHistory(entry);
  // One row for key 1, two for keys 0 and -1 with Uid(1), and two for 9.9 with keys -1 and 9.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM APPOINTMENTLOG"), 5);
  // COUNT of a column skips nulls, so the later start of 0 must not count as a time here.
  EXPECT_EQ(Number("SELECT COUNT(STARTTIME) FROM APPOINTMENTLOG"
                   " WHERE INTERNALSTUDYID = 1 AND RESOURCENAME = 'CT 1'"
                   " AND UPDATEUSERNAME = 'admin'"),
            1);
}

}  // namespace
}  // namespace station
