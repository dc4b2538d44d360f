// What administrators see of what users did.

#include <gmock/gmock.h>

#include "contract/audit_log_service.h"
#include "foundation/dates.h"
#include "platform/rpc/exceptions.h"
#include "services/station/audit_tags.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

// Writes audit entries through procedures of the database, changes patients, studies, users and
// rights with plain SQL, and checks what the audit service then shows to whoever is logged in.
// LogStudy and LogPatient put a chosen text into an entry, and What reduces a returned list to
// these texts, so expected lists read newest first. StudyLog and UserLog leave most filters of the
// long queries open. Seals are made apart from the entries, by SealAuditRows, which must run
// before a changed row can be told from an intact one.
class AuditLogTest : public WorklistTest {
 protected:
  // The two studies differ in status, 120 and 30, so that a range such as 100 to 200 admits the
  // first and not the second.
  AuditLogTest() {
    AddPatient("1", {{"FAMILYNAME", "MÜLLER"}});
    AddPatient("2", {{"FAMILYNAME", "DOE"}, {"GIVENNAME", "JANE ANN"}, {"NAMEPREFIX", "DR."}});
    AddStudy(1, "1", {{"STATUSORDER", 120}});
    AddStudy(2, "2", {{"STATUSORDER", 30}});
  }

  // The study is found by its present UID. Once study 1 has been given the UID 1.2.9, it must be
  // logged as study 9.
  static void LogStudy(int study, const std::string& user, const std::string& what) {
    Execute("EXECUTE PROCEDURE LOGSTUDY_WITHOUT_USER_CHECK(:UID, :NAME, :WHAT)",
            {{"UID", Uid(study)}, {"NAME", user}, {"WHAT", what}});
  }
  // The issuer is fixed, so this reaches only patients of CITY. The last two values say which
  // field changed and how.
  static void LogPatient(const std::string& id, const std::string& user, const std::string& what) {
    Execute(
        "EXECUTE PROCEDURE LOGPATIENT_WITHOUT_USER_CHECK(:ID, 'CITY', :NAME, :WHAT, 'NAME',"
        " 'DOE -> ROE')",
        {{"ID", id}, {"NAME", user}, {"WHAT", what}});
  }

  // A template, because the logs of studies, patients and users have list types of their own that
  // share AccessType.
  template <class List>
  static std::vector<std::string> What(const List& entries) {
    std::vector<std::string> what;
    for (const auto& entry : entries) what.push_back(entry.AccessType);
    return what;
  }

  // With last at 0 the first page is read, otherwise the page that follows the entry with that ID.
  // The default count of 9 exceeds what the tests log, so it cuts nothing off.
  static TZRStudyLogInfoList StudyLog(const ServiceConnection& reader, const std::string& name = "",
                                      int last = 0, int count = 9) {
    return CoAuditLogService(reader).GetStudyLogList(0, 0, 0, 0, 0, "", "", "", name, "ALL", "ALL",
                                                     last == 0, last, count);
  }
  // Kind 0 gives entries about patients, 1 those about studies and 2 both in one list. It reads
  // the first page only.
  static TZRUserLogInfoList UserLog(const ServiceConnection& reader, const std::string& user,
                                    int kind, int count = 9) {
    return CoAuditLogService(reader).GetUserLogList(0, 0, 0, user, "", "", "", "", "", true, 0, 0,
                                                    kind, count);
  }
};

TEST_F(AuditLogTest, WhoeverChangesARowBreaksItsSeal) {
  AddUser("smith");
  LogStudy(1, "smith", "OPEN");
  LogPatient("1", "smith", "UPDATE");
  CoAuditLogService log(FrontEnd());
  // Both lambdas ask the service anew on each call, so they show the row as it is after the latest
  // change.
  const auto study = [&] { return log.GetStudyAuditTrail(0, 0, Uid(1), true, 0, 9)[0]; };
  const auto patient = [&] { return log.GetPatientAuditTrail(0, 0, "1", "CITY", true, 0, 9)[0]; };
  EXPECT_TRUE(study().Integrity);  // its seal is under way
  EXPECT_TRUE(SealAuditRows(9));
  // An empty queue shows that both entries have got their seals, so the checks below no longer
  // pass just because a seal is pending.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM UPDATEACCESSAUTHQUEUE"), 0);
  EXPECT_TRUE(study().Integrity);
  EXPECT_TRUE(patient().Integrity);
  EXPECT_EQ(study().PatientName, "MÜLLER");
  EXPECT_EQ(study().UserName, "smith (smith)");
  EXPECT_EQ(patient().ModifiedData, "DOE -> ROE");
  // Times count in days, so 0.01 allows about 14 minutes.
  EXPECT_NEAR(patient().AccessTime, Now(), 0.01);

  // Quotes around the tag are tolerated: the seal covers what the entry says, and that hasn't
  // changed yet.
  Execute("UPDATE STUDYACCESS SET AUTHTAG = '''' || AUTHTAG || ''''");
  EXPECT_TRUE(study().Integrity);
  // Now the contents differ from what was sealed, in the user of one entry and the details of the
  // other.
  Execute("UPDATE STUDYACCESS SET USERNAME = 'jones'");
  Execute("UPDATE PATIENTACCESS SET MODIFIEDDATA = 'nothing'");
  EXPECT_FALSE(study().Integrity);
  EXPECT_FALSE(patient().Integrity);
}

// Else the whole past would seem forged when an administrator moves a status.
TEST_F(AuditLogTest, EntriesStayAsTheyWereWhenStatusesMove) {
  LogStudy(1, "admin", "completed");
  EXPECT_TRUE(SealAuditRows(9));
  // Status 120 gets another number, which the procedure returns.
  const int moved = Number("SELECT STATUSORDER FROM UPDATESTATUS(1, 120)");
  CoAuditLogService log(FrontEnd());
  // The same number as start and end of the range selects a single status.
  const auto at_status = [&](int order) {
    return log.GetStudyLogList(0, 0, 0, order, order, "", "", "", "", "", "", true, 0, 9);
  };
  // The entry is found under the new number and no longer under 120, yet its seal still holds.
  ASSERT_EQ(at_status(moved).size(), 1U);
  EXPECT_TRUE(at_status(moved)[0].Integrity);
  EXPECT_TRUE(at_status(120).empty());
  EXPECT_EQ(log.GetLatestNotMatchingStatusFromAudit(Uid(1), 120), moved);
}

TEST_F(AuditLogTest, LogsAreReadPageByPage) {
  for (const char* what : {"one", "two", "three"}) LogStudy(1, "admin", what);
  LogStudy(2, "admin", "four");
  // The name is typed without its umlaut and still finds MÜLLER. "four" belongs to the other
  // patient and stays out.
  const TZRStudyLogInfoList first = StudyLog(FrontEnd(), "muller", 0, 2);
  EXPECT_THAT(What(first), ElementsAre("three", "two"));
  // The second page starts after "two", the last entry of the first page, so nothing is repeated
  // or left out.
  EXPECT_THAT(What(StudyLog(FrontEnd(), "muller", first[1].EntryID, 2)), ElementsAre("one"));
  // Far longer than a VARCHAR of Firebird can be, so the blanks must be dealt with before the name
  // gets to the database.
  const std::string blanks(300'000, ' ');
  // Each part needs only its beginning: "Doe, J" finds JANE ANN, while "Doe, M" below finds
  // nobody.
  for (const std::string& name : std::vector<std::string>{
           "doe ", "Doe^J", "Doe, J", "Doe, Jane Ann Dr.", "Doe," + blanks + "J"}) {
    EXPECT_THAT(What(StudyLog(FrontEnd(), name)), ElementsAre("four")) << name;
  }
  EXPECT_TRUE(StudyLog(FrontEnd(), "Doe, M").empty());
}

TEST_F(AuditLogTest, ATrailFollowsWhoeverChangesItsName) {
  const int smith = AddUser("smith");
  LogStudy(1, "smith", "old UID");
  LogPatient("1", "smith", "old ID");
  // The status changes along with the UID, so the old entry carries 120 and the new one 30.
  Execute(
      "UPDATE PATIENTSTUDY SET STUDYINSTANCEUID = '1.2.9', STATUSORDER = 30 WHERE INTERNALSTUDYID "
      "= 1");
  Execute("UPDATE PATIENTMODULE SET PATIENTID = '9' WHERE PATIENTID = '1'");
  Execute("UPDATE USERLIST SET USERNAME = 'jones' WHERE USERID = " + std::to_string(smith));
  LogStudy(9, "jones", "new UID");
  LogPatient("9", "jones", "new ID");

  CoAuditLogService log(FrontEnd());
  // The period lies in the future, where there are no entries. The trail of a study is shown whole
  // all the same.
  EXPECT_THAT(What(log.GetStudyAuditTrail(Now() + 1, Now() + 2, Uid(9), true, 0, 9)),
              ElementsAre("new UID", "old UID"));
  EXPECT_THAT(What(log.GetPatientAuditTrail(0, 0, "9", "CITY", true, 0, 9)),
              ElementsAre("new ID", "old ID"));
  for (const std::string issuer : {"", "CITY"}) {
    EXPECT_THAT(What(log.GetStudyLogList(0, 0, 0, 0, 0, "", "", "9", "", issuer, "", true, 0, 9)),
                ElementsAre("new UID", "old UID"));
    EXPECT_THAT(What(log.GetPatientLogList(0, 0, 0, "9", "", issuer, "", true, 0, 9)),
                ElementsAre("new ID", "old ID"));
  }
  // The newest entry has the status asked about, 30, so the answer comes from the one before it.
  EXPECT_EQ(log.GetLatestNotMatchingStatusFromAudit(Uid(9), 30), 120);
  EXPECT_THAT(What(UserLog(FrontEnd(), "jones", 0)), ElementsAre("new ID", "old ID"));
  EXPECT_THAT(What(UserLog(FrontEnd(), "jones", 1)), ElementsAre("new UID", "old UID"));
  // Four entries fit, but only three are asked for. Both kinds are merged by time before the cut,
  // which drops "old UID".
  const TZRUserLogInfoList both = UserLog(FrontEnd(), "jones", 2, 3);
  EXPECT_THAT(What(both), ElementsAre("new ID", "new UID", "old ID"));
  // The newest entry is about a patient and has no study whose date it could show.
  EXPECT_EQ(both[0].StudyDateTime, 0);
}

TEST_F(AuditLogTest, NobodyAnswersForTheFormerUserOfAName) {
  const int smith = AddUser("smith");
  LogStudy(1, "smith", "by the first");
  LogPatient("1", "smith", "of the first");
  Insert("PRINTQUEUE", {{"PRINTJOBID", 1}, {"USERNAME", "smith"}});
  // The print entry comes from the queue row inserted above, which still names the first smith.
  Execute("EXECUTE PROCEDURE UPDATE_PRINTLOG(1, 1)");
  Execute("UPDATE USERLIST SET USERNAME = 'jones' WHERE USERID = " + std::to_string(smith));
  Execute("UPDATE PATIENTMODULE SET PATIENTID = '9' WHERE PATIENTID = '1'");
  // AddUser gives each user a group and a role of the same name. Those of the first smith must
  // make way before a second one can be added.
  Execute("UPDATE GROUPLIST SET GROUPNAME = 'jones' WHERE GROUPNAME = 'smith'");
  Execute("UPDATE ROLELIST SET ROLENAME = 'jones' WHERE ROLENAME = 'smith'");
  AddUser("smith");
  LogStudy(1, "smith", "by the second");
  LogStudy(1, "jones", "by the first, later");
  // Another patient now gets the ID that the first one gave up.
  AddPatient("1");
  LogPatient("9", "admin", "of the first, later");

  EXPECT_THAT(What(UserLog(FrontEnd(), "smith", 1)), ElementsAre("by the second"));
  EXPECT_THAT(What(UserLog(FrontEnd(), "jones", 1)),
              ElementsAre("by the first, later", "by the first"));
  const TZRStudyLogInfoList all = StudyLog(FrontEnd());
  // Newest first, the second smith's entry is at 1 and the first one's at 2. The name in brackets
  // is the one logged. The part before it stays empty for the renamed account, so that the new
  // smith isn't shown as the one who did it.
  EXPECT_EQ(all[1].UserName, "smith (smith)");
  EXPECT_EQ(all[2].UserName, " (smith)");
  EXPECT_EQ(CoAuditLogService(FrontEnd())
                .GetPrintLogList(0, 0, 0, "", "", true, 0, 9, true, {})[0]
                .UserName,
            " (smith)");
  // The ID finds what was logged under it then, but not what was logged for the first patient
  // later, as 9.
  EXPECT_THAT(
      What(CoAuditLogService(FrontEnd()).GetPatientAuditTrail(0, 0, "1", "CITY", true, 0, 9)),
      ElementsAre("of the first"));
}

TEST_F(AuditLogTest, WhoeverIsMergedAnswersForBothAccounts) {
  const int smith = AddUser("smith");
  const int jones = AddUser("jones");
  LogStudy(1, "smith", "by one");
  LogStudy(2, "jones", "by the other");
  // The account of smith goes into that of jones, who now answers for both entries.
  Execute("EXECUTE PROCEDURE MERGEUSERS(:ONE, :OTHER)", {{"ONE", smith}, {"OTHER", jones}});
  EXPECT_THAT(What(UserLog(FrontEnd(), "jones", 1)), ElementsAre("by the other", "by one"));
  // Both studies count as recent for jones, also the one that only smith opened.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FIND_RECENT_STUDY('jones', 'TODAY', 'TOMORROW', 9)"), 2);

  Execute("UPDATE GROUPLIST SET GROUPNAME = 'former' WHERE GROUPNAME = 'smith'");
  Execute("UPDATE ROLELIST SET ROLENAME = 'former' WHERE ROLENAME = 'smith'");
  // A new account with the merged one's name neither inherits the old entries nor adds its own to
  // those of jones.
  AddUser("smith");
  LogStudy(1, "smith", "by another smith");
  EXPECT_THAT(What(UserLog(FrontEnd(), "jones", 1)), ElementsAre("by the other", "by one"));
  EXPECT_THAT(What(UserLog(FrontEnd(), "smith", 1)), ElementsAre("by another smith"));
}

// Otherwise it seems that nobody has seen the patient.
TEST_F(AuditLogTest, EntriesAreFoundHoweverTheyAreTyped) {
  // The name holds an ß, an umlaut and a hyphen, which the searches below write as they are, as ss
  // and ue, or as a blank.
  AddPatient("AB1", {{"FAMILYNAME", "Weiß-Müller"}, {"GIVENNAME", "Anna"}});
  AddStudy(3, "AB1", {{"ACCESSIONNUMBER", "Ct7"}, {"INSTITUTIONNAME", "City Clinic"}});
  LogStudy(3, "admin", "open");
  LogPatient("AB1", "admin", "update");
  CoAuditLogService log(FrontEnd());
  const auto studies = [&](const std::string& number, const std::string& patient,
                           const std::string& facility = "") {
    return What(
        log.GetStudyLogList(0, 0, 0, 0, 0, facility, number, patient, "", "", "", true, 0, 9));
  };
  // Neither case nor a blank at the end may matter.
  EXPECT_THAT(studies("cT7 ", ""), ElementsAre("open"));
  EXPECT_THAT(studies("", "ab1"), ElementsAre("open"));
  for (const char* const name : {"weiß", "Weiss-Mueller, Anna", "WEISS MUELLER^A"}) {
    EXPECT_THAT(What(log.GetStudyLogList(0, 0, 0, 0, 0, "", "", "", name, "", "", true, 0, 9)),
                ElementsAre("open"))
        << name;
  }
  Execute("UPDATE PATIENTSTUDY SET ACCESSIONNUMBER = 'Ct8' WHERE ACCESSIONNUMBER = 'Ct7'");
  EXPECT_THAT(studies("ct8", ""), ElementsAre("open")) << "when it had another number";
  AddPatient("AB2");
  // The entry was logged for AB1. It must now be found by the patient to whom the study has been
  // moved.
  Execute("UPDATE PATIENTSTUDY SET PATIENTID = 'AB2' WHERE ACCESSIONNUMBER = 'Ct8'");
  EXPECT_THAT(studies("", "ab2"), ElementsAre("open")) << "when it was somebody else's";
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'AB3' WHERE PATIENTID = 'AB2'");
  EXPECT_THAT(studies("", "ab2"), ElementsAre("open")) << "by a former ID";
  EXPECT_THAT(studies("", "", "city cl"), ElementsAre("open"));
  // The facility is added only after the entry was made, then renamed. The entry must be found by
  // the new name too.
  Insert("FACILITIES", {{"INTERNALFACILITYID", 7}, {"FACILITYNAME", "City Clinic"}});
  Execute("UPDATE FACILITIES SET FACILITYNAME = 'North' WHERE INTERNALFACILITYID = 7");
  EXPECT_THAT(studies("", "", "north"), ElementsAre("open"));
  // The range starts yesterday in case midnight passes during the test, and it includes its last
  // day, today. The ID is typed with a blank in front.
  EXPECT_THAT(What(log.GetPatientLogList(0, DayNumber(Now()) - 1, DayNumber(Now()), " ab1", "", "",
                                         "", true, 0, 9)),
              ElementsAre("update"));
  EXPECT_THAT(What(log.GetPatientAuditTrail(0, 0, "ab1", "city", true, 0, 9)),
              ElementsAre("update"));
}

// A page that left out one of them would never show it.
TEST_F(AuditLogTest, WhatHappenedAtOneTimeIsListedInOrder) {
  for (const char* what : {"1", "2", "3", "4", "5", "6"}) LogStudy(1, "admin", what);
  // With all six times equal, only the order of logging can decide which three make up the page.
  Execute("UPDATE STUDYACCESS SET ACCESSTIME = TIMESTAMP '2024-02-01 12:00'");
  EXPECT_THAT(What(UserLog(FrontEnd(), "ALL", 2, 3)), ElementsAre("6", "5", "4"));
}

TEST_F(AuditLogTest, ReadersSeeOnlyWhatTheirGroupMaySee) {
  const int reader = AddUser("reader");
  LogStudy(1, "admin", "completed");
  LogStudy(2, "admin", "scheduled");
  // Without the right to see the audit trail the request fails, rather than returning an empty
  // list.
  EXPECT_THROW(StudyLog(LogIn("reader")), EROException);
  Execute("UPDATE ROLELIST SET CANVIEWAUDITTRAIL = 'Y' WHERE ROLENAME = 'reader'");
  // The login follows the grant. Later changes to the group take effect on this same connection.
  const ServiceConnection connection = LogIn("reader");
  EXPECT_THAT(What(StudyLog(connection)), ElementsAre("scheduled", "completed"));

  // Type 4 admits studies by status, here 100 to 200, type 1 only those in which the user takes
  // part, and 0 nothing at all.
  const auto restrict = [](int access_type) {
    Execute(
        "UPDATE GROUPLIST SET ACCESSTYPE = :TYPE, STATUSSTART = 100, STATUSEND = 200"
        " WHERE GROUPNAME = 'reader'",
        {{"TYPE", access_type}});
  };
  restrict(4);
  EXPECT_THAT(What(StudyLog(connection)), ElementsAre("completed"));
  EXPECT_THAT(What(UserLog(connection, "ALL", 2)), ElementsAre("completed"));
  // Asking for the hidden study by its UID gives no way around the limit, and no error either.
  EXPECT_TRUE(CoAuditLogService(connection).GetStudyAuditTrail(0, 0, Uid(2), true, 0, 9).empty());

  // What was done before the exam got its status and the facility its name, and by others.
  Insert("FACILITIES", {{"INTERNALFACILITYID", 7}, {"FACILITYNAME", "EAST"}});
  Insert("USERTOFACILITYMAP", {{"INTERNALUSERID", reader}, {"INTERNALFACILITYID", 7}});
  Execute("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'EAST' WHERE INTERNALSTUDYID = 1");
  LogStudy(1, "reader", "read");
  Execute("UPDATE FACILITIES SET FACILITYNAME = 'NORTH' WHERE INTERNALFACILITYID = 7");
  // The list leaves out what admin did before the exam belonged to the facility, while the trail
  // of the study below shows both entries.
  EXPECT_THAT(What(StudyLog(connection)), ElementsAre("read"));
  LogPatient("1", "admin", "update");
  CoAuditLogService log(connection);
  EXPECT_THAT(What(log.GetStudyAuditTrail(0, 0, Uid(1), true, 0, 9)),
              ElementsAre("read", "completed"));
  EXPECT_THAT(What(log.GetPatientAuditTrail(0, 0, "1", "CITY", true, 0, 9)), ElementsAre("update"));
  // Entries name it as it was known then.
  Execute("UPDATE PATIENTSTUDY SET STUDYINSTANCEUID = '1.2.9' WHERE INTERNALSTUDYID = 1");
  // The old UID and ID no longer name anything in the tables of studies and patients, but the
  // trails must still be found by them.
  Execute("UPDATE PATIENTMODULE SET PATIENTID = '9' WHERE PATIENTID = '1'");
  EXPECT_THAT(What(log.GetStudyAuditTrail(0, 0, Uid(1), true, 0, 9)),
              ElementsAre("read", "completed"));
  EXPECT_THAT(What(log.GetPatientAuditTrail(0, 0, "1", "CITY", true, 0, 9)), ElementsAre("update"));
  // Takes away what showed the reader these studies, the facility and the reader's own entry, so
  // that only taking part can count.
  Execute("DELETE FROM USERTOFACILITYMAP");
  Execute("DELETE FROM STUDYACCESS WHERE ACCESSTYPE = 'read'");
  restrict(1);
  EXPECT_TRUE(StudyLog(connection).empty());
  Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", 1}, {"PLAYERTYPE", 0}, {"USERID", reader}});
  EXPECT_THAT(What(StudyLog(connection)), ElementsAre("completed"));
  const auto patients = [&] {
    return What(log.GetPatientLogList(0, 0, 0, "", "", "", "", true, 0, 9));
  };
  // The patient's entry is visible because the reader takes part in a study of that patient.
  EXPECT_THAT(patients(), ElementsAre("update"));
  Execute("UPDATE STUDYPLAYERLIST SET INTERNALSTUDYID = 2");
  // Patient 2 can take the ID 1, since its former owner is now 9. The reader takes part only in a
  // study of the new owner, so matching by ID alone would wrongly show the old entry.
  Execute("UPDATE PATIENTMODULE SET PATIENTID = '1' WHERE PATIENTID = '2'");
  EXPECT_THAT(patients(), ElementsAre()) << "who has the ID now is somebody else";
  EXPECT_TRUE(log.GetPatientAuditTrail(0, 0, "1", "CITY", true, 0, 9).empty());
  restrict(0);
  EXPECT_ANY_THROW(StudyLog(connection));
}

TEST_F(AuditLogTest, ReadersSeeWhatWasDoneWithTheirPatientsWhoHaveNoID) {
  AddUser("reader");
  Execute("UPDATE ROLELIST SET CANVIEWAUDITTRAIL = 'Y' WHERE ROLENAME = 'reader'");
  // A range from 0 to 999 lets both studies through, so that only the patient's issuer can hide
  // one.
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4, STATUSSTART = 0, STATUSEND = 999");
  Execute(
      "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
      " SELECT GROUPID, 'STATE' FROM GROUPLIST WHERE GROUPNAME = 'reader'");
  Insert("FACILITIES", {{"FACILITYNAME", "EAST"}, {"ISSUEROFPATIENTID", "STATE"}});
  Insert("PATIENTMODULE", {{"FAMILYNAME", "EMERGENCY"}});
  // The highest internal ID is that of the patient just inserted, who can't be named by a patient
  // ID.
  Execute(
      "UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'EAST', INTERNALPATIENTID ="
      " (SELECT MAX(INTERNALPATIENTID) FROM PATIENTMODULE) WHERE INTERNALSTUDYID = 1");
  LogStudy(1, "admin", "opened");
  LogStudy(2, "admin", "opened in the city");
  // The ID and issuer are read back from the row and passed on just as they are stored, since the
  // patient was inserted without them.
  Execute(
      "EXECUTE BLOCK AS DECLARE ID VARCHAR(64); DECLARE ISSUER VARCHAR(64); BEGIN"
      " SELECT PATIENTID, ISSUEROFPATIENTID FROM PATIENTMODULE WHERE FAMILYNAME = 'EMERGENCY'"
      " INTO ID, ISSUER;"
      " EXECUTE PROCEDURE LOGPATIENT_WITHOUT_USER_CHECK(ID, ISSUER, 'admin', 'update', '', '');"
      " END");
  // Study 2 stays hidden, as its patient belongs to CITY and the reader's group has only STATE.
  EXPECT_THAT(What(StudyLog(LogIn("reader"))), ElementsAre("opened"));
  EXPECT_THAT(What(UserLog(LogIn("reader"), "ALL", 0)), ElementsAre("update"));
}

TEST_F(AuditLogTest, WhatColleaguesDidStaysInSightUnderTheirFormerNames) {
  Insert("FACILITIES", {{"INTERNALFACILITYID", 7}, {"FACILITYNAME", "EAST"}});
  // Whoever is added here shares facility 7 with the reader; the stranger below doesn't.
  const auto add_colleague = [](const std::string& name) {
    const int id = AddUser(name);
    Insert("USERTOFACILITYMAP", {{"INTERNALUSERID", id}, {"INTERNALFACILITYID", 7}});
    return id;
  };
  add_colleague("reader");
  const int smith = add_colleague("smith");
  const int former = add_colleague("former");
  AddUser("stranger");
  Execute("UPDATE ROLELIST SET CANVIEWAUDITTRAIL = 'Y' WHERE ROLENAME = 'reader'");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4 WHERE GROUPNAME = 'reader'");
  Execute("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'EAST'");
  for (const char* name : {"smith", "former", "stranger"}) {
    LogStudy(1, name, name);
    LogPatient("1", name, name);
    Insert("PRINTLOG", {{"TIMEFINISHED", Now()}, {"USERNAME", name}, {"SERVICENAME", name}});
    Insert("ACTIVITYAUDIT", {{"ACTIVITYTYPE", "LOGIN"}, {"USERNAME", name}});
  }
  // The order matters: former goes into smith, who is then renamed, so that jones stands for two
  // names that no longer exist.
  Execute("EXECUTE PROCEDURE MERGEUSERS(:ONE, :OTHER)", {{"ONE", former}, {"OTHER", smith}});
  Execute("UPDATE USERLIST SET USERNAME = 'jones' WHERE USERNAME = 'smith'");

  const ServiceConnection reader = LogIn("reader");
  CoAuditLogService log(reader);
  // The stranger's entry is the newest of all, but isn't shown because the stranger has no
  // facility in common with the reader.
  EXPECT_THAT(What(StudyLog(reader)), ElementsAre("former", "smith"));
  EXPECT_THAT(What(UserLog(reader, "jones", 0)), ElementsAre("former", "smith"));
  EXPECT_THAT(log.GetStudyLogList(0, 0, 0, 0, 0, "", "", "", "", "", "jones", true, 0, 9),
              SizeIs(2));
  EXPECT_THAT(log.GetPatientLogList(0, 0, 0, "", "", "", "jones", true, 0, 9), SizeIs(2));
  EXPECT_THAT(log.GetActivityAuditList(0, 0, "", "jones", true, 0, 9), SizeIs(2));
  StringArray whole_practice{"jones"};
  // Makes a list of 301 names, 300 of them of nobody. Its length must not upset the query.
  for (int i = 0; i < 300; ++i) whole_practice.push_back("colleague " + std::to_string(i));
  // Two choices of user and three lists of accessible users make six requests, each of which must
  // find the prints of smith and former.
  for (const char* chosen : {"", "jones"}) {
    for (const StringArray& accessible : {StringArray{}, StringArray{"jones"}, whole_practice}) {
      EXPECT_THAT(log.GetPrintLogList(0, 0, 0, "", chosen, true, 0, 9, false, accessible),
                  SizeIs(2));
    }
  }
}

TEST_F(AuditLogTest, PrintsAndActivitiesAreListedToo) {
  Insert("PRINTLOG", {{"TIMEFINISHED", Now() - 1}, {"USERNAME", "admin"}, {"SERVICENAME", "FILM"}});
  Insert("PRINTLOG", {{"TIMEFINISHED", Now()}, {"USERNAME", "smith"}, {"SERVICENAME", "PAPER"}});
  // The tag "0" is no valid seal, so the entry must be reported as changed.
  Insert("ACTIVITYAUDIT", {{"ACTIVITYTYPE", "LOGIN"}, {"USERNAME", "gone"}, {"AUTHTAG", "0"}});
  CoAuditLogService log(FrontEnd());
  // Prints are paged by time, not by entry: 0 asks for the first page, another value for what was
  // printed before it.
  const auto printers = [&](const std::string& printer, TDateTime before,
                            const StringArray& users) {
    std::vector<std::string> names;
    for (const TZRPrintLogInfo& print :
         log.GetPrintLogList(0, 0, 0, printer, "ALL", before == 0, before, 9, true, users)) {
      names.push_back(print.PrinterName);
    }
    return names;
  };
  EXPECT_THAT(printers("ALL", 0, {}), ElementsAre("PAPER", "FILM"));
  EXPECT_THAT(printers("FILM", 0, {}), ElementsAre("FILM"));
  // Half a day ago lies between the two prints, so only the older one is left.
  EXPECT_THAT(printers("ALL", Now() - 0.5, {}), ElementsAre("FILM"));
  EXPECT_THAT(printers("ALL", 0, {"smith"}), ElementsAre("PAPER"));

  const TZRActivityAuditInfoList activities =
      log.GetActivityAuditList(0, 0, "LOGIN", "ALL", true, 0, 9);
  ASSERT_EQ(activities.size(), 1);
  // No account is called gone, so there is just the logged name in brackets.
  EXPECT_EQ(activities[0].UserName, " (gone)");
  EXPECT_FALSE(activities[0].Integrity);

  StringArray users, issuers;
  TStatusInfoList statuses;
  log.GetComboDataList(users, issuers, statuses);
  EXPECT_THAT(users, testing::Contains(testing::HasSubstr("(admin)")));
  EXPECT_EQ(statuses.size(), 19);
  // The study has no entries here, and -1 says that no other status was found.
  EXPECT_EQ(log.GetLatestNotMatchingStatusFromAudit(Uid(1), 120), -1);
}

}  // namespace
}  // namespace station
