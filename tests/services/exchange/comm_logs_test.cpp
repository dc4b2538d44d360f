#include <gmock/gmock.h>

#include "contract/comm_logs_provider_service.h"
#include "contract/replication_service.h"
#include "tests/services/service_test.h"
#include "tests/support/each.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

template <class List>
std::vector<std::string> Patients(const List& entries) {
  std::vector<std::string> patients;
  for (const auto& entry : entries) patients.push_back(entry.PatientID);
  return patients;
}

// The pages keep their length, however many entries are left out.
TEST_F(ServiceTest, QueuesTellUsersOfTheirOwnPatientsOnly) {
  const int smith = AddUser("smith");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'smith'");
  Execute("UPDATE ROLELIST SET CANSEND = 'Y' WHERE ROLENAME = 'smith'");
  Execute("INSERT INTO SERVICELIST (SERVICENAME) VALUES ('Archive')");
  for (const std::string number : {"1", "2", "3"}) {
    Execute("INSERT INTO PATIENTMODULE (PATIENTID, INTERNALPATIENTID) VALUES ('P" + number + "', " +
            number + ")");
    Execute(
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALSTUDYID, INTERNALPATIENTID)"
        " VALUES ('1." +
        number + "', " + number + ", " + number + ")");
    Execute(
        "INSERT INTO TRANSMITSTUDYLIST (SERVICEID, STUDYINSTANCEUID, TIMEADDED)"
        " SELECT SERVICEID, '1." +
        number + "', DATEADD(" + number + " MINUTE TO CURRENT_TIMESTAMP) FROM SERVICELIST");
    Execute(
        "INSERT INTO REQUESTLOG (PATIENTID, ISSUEROFPATIENTID, USERNAME, TIMEFINISHED)"
        " VALUES ('P" +
        number + "', 'UNKNOWN', " + (number == "3" ? "'smith'" : "'admin'") + ", DATEADD(" +
        number + " MINUTE TO CURRENT_TIMESTAMP))");
  }
  for (const std::string queue : {"MPPSTRANSMITQUEUE", "STORAGECOMMITSTUDYQUEUE"}) {
    Execute("INSERT INTO " + queue +
            " (SERVICEID, STUDYINSTANCEUID, TIMEADDED)"
            " SELECT SERVICEID, STUDYINSTANCEUID, TIMEADDED FROM TRANSMITSTUDYLIST");
  }
  Execute(
      "INSERT INTO STORAGECOMMITLOG (STUDYINSTANCEUID, ACCESSIONNUMBER)"
      " SELECT STUDYINSTANCEUID, 'A' || STUDYINSTANCEUID FROM TRANSMITSTUDYLIST");
  Execute(
      "INSERT INTO REPLICATIONSTUDYQUEUE (SERVICEID, STUDYINSTANCEUID)"
      " SELECT SERVICEID, STUDYINSTANCEUID FROM TRANSMITSTUDYLIST ORDER BY STUDYINSTANCEUID");
  Execute(
      "INSERT INTO REPLICATEDLIST (PATIENTID, ISSUEROFPATIENTID)"
      " SELECT PATIENTID, ISSUEROFPATIENTID FROM PATIENTMODULE ORDER BY PATIENTID");
  Execute("INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, USERID) VALUES (1, 0, " +
          std::to_string(smith) + ")");

  const ServiceConnection user = LogIn("smith");
  const ServiceConnection administrator = LogIn("admin");
  CoCommLogsProviderService own(user), all(administrator);
  EXPECT_THAT(Patients(all.GetCommTransmitList(true, 0, 10)), ElementsAre("P3", "P2", "P1"));
  EXPECT_THAT(Patients(own.GetCommTransmitList(true, 0, 1)), ElementsAre("P1"));
  EXPECT_THAT(Patients(all.GetCommRequestLog(true, 0, 10)), ElementsAre("P3", "P2", "P1"));
  EXPECT_THAT(Patients(own.GetCommRequestLog(true, 0, 10)), ElementsAre("P3", "P1"));
  EXPECT_EQ(all.GetCommStorageCommitLog(true, 0, 10).size(), 3);
  const auto committed = own.GetCommStorageCommitLog(true, 0, 10);
  ASSERT_EQ(committed.size(), 1);
  EXPECT_EQ(committed[0].StudyInstanceUID, "1.1");

  CoReplicationService copies(user), all_copies(administrator);
  EXPECT_THAT(Patients(all_copies.GetReplicationList(true, 0, 10)), ElementsAre("P1", "P2", "P3"));
  EXPECT_THAT(Patients(copies.GetReplicationList(true, 0, 10)), ElementsAre("P1"));
  EXPECT_THAT(Patients(copies.GetStudiesToDisplay(10)), ElementsAre("P1"));
  EXPECT_THAT(Patients(all_copies.GetReplicationLog(true, 0, 10)), ElementsAre("P3", "P2", "P1"));
  EXPECT_THAT(Patients(copies.GetReplicationLog(true, 0, 1)), ElementsAre("P1"));

  // What they have sent themselves stays in sight.
  for (const std::string queue :
       {"TRANSMITSTUDYLIST", "MPPSTRANSMITQUEUE", "STORAGECOMMITSTUDYQUEUE"}) {
    Execute("UPDATE " + queue + " SET USERNAME = 'smith' WHERE STUDYINSTANCEUID = '1.3'");
  }
  EXPECT_THAT(Patients(own.GetCommTransmitList(true, 0, 10)), ElementsAre("P3", "P1"));
  EXPECT_THAT(Patients(own.GetCommMPPSTransmitList(true, 0, 10)), ElementsAre("P3", "P1"));
  EXPECT_THAT(Patients(own.GetCommStorageCommitList(true, 0, 10)), ElementsAre("P1", "P3"));

  Execute("UPDATE REPLICATEDLIST SET STUDYINSTANCEUID = '1.1' WHERE PATIENTID = 'P1'");
  Execute("UPDATE REQUESTLOG SET STUDYINSTANCEUID = '1.1' WHERE PATIENTID = 'P1'");
  Execute(
      "INSERT INTO FAXPOSTQUEUE (PATIENTID, ISSUEROFPATIENTID, INTERNALSTUDYID, STATUS)"
      " SELECT PATIENTID, ISSUEROFPATIENTID, INTERNALSTUDYID, 0 FROM PATIENTSTUDY");
  Execute("UPDATE ROLELIST SET CANSENDFAX = 'Y', CANSENDEMAIL = 'Y' WHERE ROLENAME = 'smith'");
  Execute(
      "INSERT INTO SENTEMAILS (EMAILID, PATIENTID, ISSUEROFPATIENTID)"
      " SELECT INTERNALPATIENTID, PATIENTID, ISSUEROFPATIENTID FROM PATIENTMODULE");
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'P4' WHERE PATIENTID = 'P1'");
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'P1' WHERE PATIENTID = 'P2'");
  EXPECT_THAT(Patients(copies.GetReplicationLog(true, 0, 1)), ElementsAre("P4"))
      << "though somebody else has the ID now";
  EXPECT_THAT(Patients(own.GetCommRequestLog(true, 0, 10)), ElementsAre("P3", "P4"));
  EXPECT_THAT(Patients(own.GetCommFaxList(true, 0, 10)), ElementsAre("P4"));
  EXPECT_THAT(Patients(own.GetCommEmailLog(true, 0, 10)), ElementsAre("P4"));
  Execute("INSERT INTO REPLICATEDLIST (STUDYINSTANCEUID) VALUES ('1.2')");
  EXPECT_THAT(Patients(copies.GetReplicationLog(true, 0, 10)), ElementsAre("P4"));
  Execute("UPDATE PATIENTSTUDY SET STUDYINSTANCEUID = '1.4' WHERE STUDYINSTANCEUID = '1.1'");
  EXPECT_THAT(Patients(copies.GetReplicationLog(true, 0, 10)), ElementsAre("P4"));
  EXPECT_THAT(Patients(own.GetCommRequestLog(true, 0, 10)), ElementsAre("P3", "P4"));
  EXPECT_EQ(own.GetCommStorageCommitLog(true, 0, 10).size(), 1);

  // Somebody else's exam turns out to be that patient's.
  Execute("UPDATE REQUESTLOG SET STUDYINSTANCEUID = '1.2' WHERE PATIENTID = 'P2'");
  Execute("INSERT INTO GENERALSERIES (SERIESINSTANCEUID, INTERNALSTUDYID) VALUES ('1.2.1', 2)");
  Execute("INSERT INTO SERIESOBJECTS (SOPINSTANCEUID, SERIESINSTANCEUID) VALUES ('1.9', '1.2.1')");
  Execute("INSERT INTO SROBJECTS (SOPINSTANCEUID) VALUES ('1.9')");
  Execute("INSERT INTO RPTEXPORTLOG (SOPINSTANCEUID, PATIENTID) VALUES ('1.9', 'P2')");
  EXPECT_THAT(Patients(own.GetCommReportExportLog(true, 0, 10)), IsEmpty());
  const auto give_to = [](int patient) {
    Execute("UPDATE PATIENTSTUDY SET INTERNALPATIENTID = :PATIENT WHERE INTERNALSTUDYID = 2",
            {{"PATIENT", patient}});
  };
  give_to(1);
  EXPECT_THAT(Patients(own.GetCommReportExportLog(true, 0, 10)), ElementsAre("P4"));
  EXPECT_THAT(Patients(own.GetCommRequestLog(true, 0, 10)), ElementsAre("P3", "P4", "P4"));
  give_to(2);

  for (const char* exam : {"1.4", "1.1", "1.2", "1.9"}) {  // "1.4" was "1.1", and "1.9" is gone
    Execute("INSERT INTO COMMUNICATIONLOG (STUDYINSTANCEUID) VALUES (:EXAM)", {{"EXAM", exam}});
  }
  Execute("UPDATE PATIENTSTUDY SET ACCESSIONNUMBER = 'A4' WHERE STUDYINSTANCEUID = '1.4'");
  const TZRCommErrorLogInfoList errors = own.GetCommErrorLogList(true, 0, 0, 0, 10, 0);
  EXPECT_THAT(Patients(errors), ElementsAre("", "P4", "P4"));
  EXPECT_THAT(Each(errors, &TZRCommErrorLogInfo::AccessionNumber), ElementsAre("", "A4", "A4"));

  Execute("UPDATE USERLIST SET USERNAME = 'jones' WHERE USERNAME = 'smith'");
  EXPECT_THAT(Patients(own.GetCommTransmitList(true, 0, 10)), ElementsAre("P3", "P4"));
  AddUser("miller");
  Execute(
      "UPDATE USERLIST SET USERNAME = 'smith',"
      " GROUPID = (SELECT GROUPID FROM USERLIST WHERE USERNAME = 'jones'),"
      " ROLEID = (SELECT ROLEID FROM USERLIST WHERE USERNAME = 'jones') WHERE USERNAME = 'miller'");
  EXPECT_THAT(Patients(CoCommLogsProviderService(LogIn("smith")).GetCommTransmitList(true, 0, 10)),
              IsEmpty())
      << "what somebody else of that name has sent";
}

}  // namespace
}  // namespace station
