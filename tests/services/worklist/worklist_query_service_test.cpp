/*
 * Tests the opening and editing of worklists end to end: SQL puts patients, studies, users and
 * worklists into a test database, the service opens or saves a worklist, and the study numbers or
 * worklist names that come back are compared. The fixture stores three studies of two patients, to
 * which the expected numbers refer. A user's own worklists go by their plain names, those of a
 * role by the name with an asterisk before it. The first tests use no fixture and check the
 * helpers for date periods, criteria lists in XML and scheduler resources.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "contract/priority.h"
#include "contract/user_info_service.h"
#include "contract/worklist_query_service.h"
#include "data/access/field_objects.h"
#include "data/access/row_set_codec.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/import/import_manager.h"
#include "foundation/dates.h"
#include "foundation/utc_offset.h"
#include "host/exceptions.h"
#include "platform/rpc/value_reader.h"
#include "services/worklist/date_periods.h"
#include "services/worklist/worklist_definition.h"
#include "tests/services/worklist/worklist_test.h"
#include "tests/support/at_once.h"
#include "tests/support/ct_image.h"
#include "tests/support/rows.h"
#include "tests/support/time_zone.h"

namespace station {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::ThrowsMessage;
using ::testing::UnorderedElementsAre;

using Found = std::vector<int>;

// Both days are at an edge: on the first of January the last month lies in another year, and on a
// Sunday a week that begins on Monday is in its last day. LAST TWO WEEKS means the two whole weeks
// before the current one: from the Sunday, sunday - 6 is this week's Monday, so they run from
// sunday - 20 up to it. LAST 7 DAYS counts today: 26 December to 1 January.
TEST(DatePeriodsTest, CoverTheirDays) {
  const TDateTime monday = EncodeDate(2024, 1, 1), sunday = EncodeDate(2024, 12, 15);
  const struct {
    std::string_view name;
    TDateTime today;
    // The end is the first day that no longer belongs to the period, so TODAY at 0.9 of a day
    // still runs from midnight to monday + 1.
    TDateTime first, end;
  } cases[] = {
      {"TODAY", monday + 0.9, monday, monday + 1},
      {"YESTERDAY", monday, EncodeDate(2023, 12, 31), monday},
      {"LAST 7 DAYS", monday, EncodeDate(2023, 12, 26), EncodeDate(2024, 1, 2)},
      {"LAST MONTH", monday, EncodeDate(2023, 12, 1), EncodeDate(2024, 1, 1)},
      {"NEXT MONTH", EncodeDate(2024, 11, 30), EncodeDate(2024, 12, 1), EncodeDate(2025, 1, 1)},
      {"NEXT MONTH", sunday, EncodeDate(2025, 1, 1), EncodeDate(2025, 2, 1)},
      {"THIS YEAR", sunday, EncodeDate(2024, 1, 1), EncodeDate(2025, 1, 1)},
      {"THIS WEEK", monday, monday, monday + 7},
      {"THIS WEEK", sunday, sunday - 6, sunday + 1},
      {"LAST TWO WEEKS", sunday, sunday - 20, sunday - 6},
      {"NEXT TWO WEEKS", monday, monday + 7, monday + 21},
  };
  for (const auto& c : cases) {
    const auto periods = DatePeriods(c.today, /*first_day_of_week=*/1);
    const auto period = std::ranges::find(periods, c.name, &DatePeriod::name);
    // Stops the test here, because the lines below dereference the iterator.
    ASSERT_NE(period, periods.end()) << c.name;
    EXPECT_EQ(period->first, c.first) << c.name;
    EXPECT_EQ(period->end, c.end) << c.name;
  }
  // With 7 the week begins on Sunday, so the same day starts its own week, where 1 above gave
  // sunday - 6.
  const auto periods = DatePeriods(sunday, /*first_day_of_week=*/7);
  EXPECT_EQ(std::ranges::find(periods, "THIS WEEK", &DatePeriod::name)->first, sunday);
}

// Writing and reading must mirror each other, and reading must also put up with XML of another
// shape.
TEST(GWLFObjectsTest, AreReadAsTheyAreWritten) {
  // The second name holds a character that XML reserves, so it comes back whole just when it is
  // escaped on writing and unescaped on reading.
  const TZRGWLFObjectBO objects[] = {{1, "CT"}, {2, "A < B"}};
  const std::string xml = WriteGWLFObjects(7, objects);
  EXPECT_THAT(xml, HasSubstr("<Author>Tessarondel</Author>"));
  const auto read = ReadGWLFObjects(xml);
  ASSERT_EQ(read.size(), 2u);
  EXPECT_EQ(read[1].ItemID, 2);
  EXPECT_EQ(read[1].ElementName, "A < B");

  // One BusinessObject lies within another, an unknown element stands beside it, and the ID is no
  // number. This yields one object with an empty name, not two and not an exception.
  const auto odd = ReadGWLFObjects(
      "<?xml version=\"1.0\"?><L><Author/><BusinessObject><Other/><BusinessObject ID=\"x\"/>"
      "</BusinessObject></L>");
  ASSERT_EQ(odd.size(), 1u);
  EXPECT_EQ(odd[0].ElementName, "");
  EXPECT_THAT(ReadGWLFObjects("<?xml version=\"1.0\"?><L/>"), IsEmpty());
}

// Conditions on modality and institution are carried over to the columns RC.CLASSNAME and
// F.FACILITYNAME; a condition on anything else is dropped together with the operator that joined
// it. In the last case AND S.SEX = 'F' disappears while NOT and OR stay. A result that isn't empty
// gets brackets around it, and the brackets within 'EAST (OLD)' are text, not structure.
TEST(SchedulerResourceCriteriaTest, KeepsWhatResourcesHave) {
  const std::pair<const char*, const char*> cases[] = {
      {"", ""},
      {"S.SEX = 'F'", ""},
      {"S.SCHEDULEDMODALITY = 'CT'", "(RC.CLASSNAME = 'CT')"},
      {"(S.SEX = 'F') AND (S.INSTITUTIONNAME = 'EAST (OLD)')", "((F.FACILITYNAME = 'EAST (OLD)'))"},
      {"NOT (S.SCHEDULEDMODALITY = 'CT') OR (S.INSTITUTIONNAME = 'EAST') AND S.SEX = 'F'",
       "(NOT (RC.CLASSNAME = 'CT') OR (F.FACILITYNAME = 'EAST'))"},
  };
  for (const auto& [criteria, resources] : cases) {
    EXPECT_EQ(GetSchedulerResourceCriteria(criteria), resources);
  }
}

// Gives the tests three studies that differ in date, status, modality and institution, so that a
// filter shows by the numbers it lets through, and helpers that store a worklist and open it.
class WorklistQueryTest : public WorklistTest {
 protected:
  // Study 1 is of today, status 120, CT, EAST; study 2 is five days old, status 180, MR, WEST;
  // study 3 has status 200 and US, but neither date nor institution. Many expectations below rest
  // on what study 3 lacks, since a comparison with NULL is neither true nor false.
  WorklistQueryTest() {
    // The birth date is yesterday's for the criterion IS YESTERDAY, and the state is in mixed case
    // to show that criteria ignore case.
    AddPatient("P1", {{"FAMILYNAME", "Miller"}, {"BIRTHDATE", Now() - 1}, {"STATE", "Tx"}});
    AddPatient("P2", {{"FAMILYNAME", "St. M. Jones"}});
    const int offset = GetLocalUTCOffset();
    AddStudy(1, "P1",
             {{"STUDYDATETIME", Now()},
              {"UTCOFFSET", offset},
              {"STATUSORDER", 120},
              {"SCHEDULEDMODALITY", "CT"},
              {"SCHEDULEDBODYPARTEXAMINED", "Head"},
              {"INSTITUTIONNAME", "EAST"},
              {"STUDYDESCRIPTION", "Head, with contrast"},
              {"PATLOCDESC", "WARD"}});
    AddStudy(2, "P2",
             {{"STUDYDATETIME", Now() - 5},
              {"UTCOFFSET", offset},
              {"STATUSORDER", 180},
              {"SCHEDULEDMODALITY", "MR"},
              {"INSTITUTIONNAME", "WEST"}});
    AddStudy(3, "P2", {{"STATUSORDER", 200}, {"SCHEDULEDMODALITY", "US"}});
  }

  // Reads the role from the user's row, so it also holds for users whose role a test has changed.
  static int RoleOf(int user) {
    return Number("SELECT ROLEID FROM USERLIST WHERE USERID = " + std::to_string(user));
  }
  // The columns are taken by value, so the user and the name are added to a copy and the caller's
  // list can serve again, as in a loop over cases.
  static void AddUserWorklist(int user, const std::string& name, Columns columns = {}) {
    columns.push_back({"USERID", user});
    columns.push_back({"WORKLISTNAME", name});
    Insert("USERWORKLIST", columns);
  }
  static void AddRoleWorklist(int role, const std::string& name, Columns columns = {}) {
    columns.push_back({"ROLEID", role});
    columns.push_back({"WORKLISTNAME", name});
    Insert("ROLEWORKLIST", columns);
  }

  // Opens a worklist over the given connection; an empty name leaves the choice to the service, an
  // empty user means the one logged in. The request says admin whoever is connected, and users
  // without that right are still refused below, so it is the login that counts.
  static TWorklistReaderResponse Open(const ServiceConnection& front_end, const std::string& name,
                                      const std::string& user = "") {
    TWorklistReaderRequest request;
    request.RequestingUser = "admin";
    request.WorklistUser = user;
    request.WorklistToOpen = name;
    // Far more than the fixture's three studies, so no result is cut into pages; the test of
    // paging builds its own request.
    request.NumberOfRecords = 50;
    request.ClientUTCOffset = GetLocalUTCOffset();
    return CoWorklistQueryService(front_end).OpenWorklist(request);
  }
  // Sorted, so that expected numbers can be written in ascending order. The order in which the
  // service sends studies isn't checked by tests that use this.
  static Found Studies(const TWorklistReaderResponse& response) {
    Found numbers;
    for (const TStudySourceInfo& study : response.StudySourceInfoList) {
      numbers.push_back(study.InternalStudyID);
    }
    std::ranges::sort(numbers);
    return numbers;
  }
};

// However the database comes to them: study 1 has code 70 and payer A, study 2 codes 71 and 72.
// Nobody pays by the coverage that has ended.
TEST_F(WorklistQueryTest, StudiesAreFoundByWhatOtherTablesHold) {
  // Each code's name is its number, so that the criteria below can say '70' for code 70.
  Execute(
      "INSERT INTO PROCCODES (PROCCODEID, PROCCODENAME) SELECT N, N FROM"
      " (SELECT 70 AS N FROM RDB$DATABASE UNION SELECT 71 FROM RDB$DATABASE"
      " UNION SELECT 72 FROM RDB$DATABASE)");
  // The first element is written as std::pair so that the type of the list can be deduced; the
  // braces after it are converted to that type.
  for (const auto& [study, code] : {std::pair(1, 70), {2, 71}, {2, 72}}) {
    Insert("STUDYTOPROCEDURECODEMAP", {{"INTERNALSTUDYID", study}, {"PROCCODEID", code}});
  }
  Insert("INSURANCECOMPANY", {{"COMPANYID", 7}, {"COMPANYNAME", "A"}});
  // Both coverages have the same payer, but 8 has another status. Every patient gets 8 and P1
  // alone gets 7 as well, so a query that overlooked the status would find payer A for studies 2
  // and 3 too.
  for (const auto& [coverage, status] : {std::pair(7, "A"), {8, "I"}}) {
    Insert("INSURANCECOVERAGE", {{"INTERNALCOVERAGEID", coverage},
                                 {"INTERNALPAYERID", 7},
                                 {"STATUS", status},
                                 {"COPAYAMOUNT", 123456789},  // the policy's number, by mistake
                                 {"EFFECTIVEENDDATE", "9999-12-31"}});  // for good
  }
  Execute(
      "INSERT INTO PATIENTCOVERAGEMAP (INTERNALPATIENTID, INTERNALCOVERAGEID)"
      " SELECT INTERNALPATIENTID, 7 FROM PATIENTMODULE WHERE PATIENTID = 'P1'"
      " UNION ALL SELECT INTERNALPATIENTID, 8 FROM PATIENTMODULE");
  // The desk entered it on the day of study 1, after that.
  Execute(
      "UPDATE INSURANCECOVERAGE SET EFFECTIVESTARTDATE = (SELECT CAST(STUDYDATETIME AS DATE)"
      " + CAST('23:59:59' AS TIME) FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 1)");
  // Now one description contains "contrast", one is KNEE and that of study 2 is missing, which
  // tells a negated condition from one on NULL.
  Execute("UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = 'KNEE' WHERE INTERNALSTUDYID = 3");
  // Of as many others as a practice has.
  Execute(
      "INSERT INTO STUDYDESCRIPTIONS (STUDYDESCRIPTION) SELECT FIRST 60 TRIM(RDB$FIELD_NAME)"
      " FROM RDB$FIELDS");

  // The operator <> also finds studies that have no value, NOT (... = ...) doesn't: <> '70' gives
  // 2 and 3, NOT (= '70') just 2. A study with several codes is found if one of them fits, and is
  // listed once. Conditions from two tables may be joined by OR as well as AND: code 71 belongs to
  // study 2 and payer A to study 1, so asking for both finds nothing.
  const std::pair<const char*, Found> cases[] = {
      {"S.PROCCODENAME = '70'", {1}},
      {"S.PROCCODENAME IN ('71', '72')", {2}},
      {"(S.PROCCODENAME = '70') OR (S.PROCCODENAME = '72')", {1, 2}},
      {"(S.PROCCODENAME = '70') OR (S.SEX IS NULL)", {1, 2, 3}},
      {"(S.PROCCODENAME = '70') OR (S.INSURANCEPAYER = 'A')", {1}},
      {"(S.PROCCODENAME = '71') AND (S.INSURANCEPAYER = 'A')", {}},
      {"(S.SEX IS NULL) AND (S.PROCCODENAME > '70')", {2}},
      {"S.PROCCODENAME <> '70'", {2, 3}},
      {"NOT (S.PROCCODENAME = '70')", {2}},
      {"S.PROCCODENAME IS NOT NULL", {1, 2}},
      {"S.PROCCODENAME IS NULL", {3}},
      {"S.INSURANCEPAYER LIKE 'A%'", {1}},
      {"S.INSURANCEPAYER <> 'A'", {2, 3}},
      {"S.INSURANCEPAYER IS NULL", {2, 3}},
      {"PS.STUDYDESCRIPTION CONTAINING 'CONTRAST'", {1}},
      {"PS.STUDYDESCRIPTION CONTAINING 'knee'", {3}},
      {"PS.STUDYDESCRIPTION = 'KNEE'", {3}},
      {"PS.STUDYDESCRIPTION CONTAINING 'HIP'", {}},
      {"NOT (PS.STUDYDESCRIPTION CONTAINING 'HIP')", {1, 3}},
      {"(PS.STUDYDESCRIPTION IS NULL) OR (PS.STUDYDESCRIPTION LIKE '%ntr%')", {1, 2}},
  };
  const int admin = Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'admin'");
  for (const auto& [criteria, studies] : cases) {
    // The name List is used again in each round, so the former worklist has to go first.
    Execute("DELETE FROM USERWORKLIST");
    AddUserWorklist(admin, "List", {{"CRITERIA", criteria}});
    EXPECT_EQ(Studies(Open(FrontEnd(), "List")), studies) << criteria;
  }
}

// Takes the columns of a definition one by one and in pairs, each worklist opened by the
// administrator who owns it.
TEST_F(WorklistQueryTest, EachDefinitionFindsItsStudies) {
  const TZRGWLFObjectBO modalities[] = {{1, "CT"}, {2, "MR"}};
  // No study has the status 7, so if the two conditions were joined by AND nothing would be found;
  // the expected result is all three studies, as OR gives.
  const TZRGWLFObjectBO conditions[] = {{1, "S.SEX IS NULL"}, {2, "S.STATUSORDER = 7"}};
  const int admin = Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'admin'");
  Insert("FACILITIES", {{"INTERNALFACILITYID", 7}, {"FACILITYNAME", "NORTH"}});
  // Makes the administrator a player of study 2, which the cases with MATCHREADPHY need: 1 finds
  // study 2, 5 the other two. The facility is there for READINGFACILITY LIKE 'nor%'.
  Insert("STUDYPLAYERLIST",
         {{"INTERNALSTUDYID", 2}, {"PLAYERTYPE", 0}, {"USERID", admin}, {"INTERNALFACILITYID", 7}});
  // Status bounds include their ends: 100 to 180 takes 120 and 180. Today is neither PAST nor
  // FUTURE, so the two joined by OR leave study 2. A date range of 5 doesn't reach back to study
  // 2, five days ago, but 6 does, as today counts. With range type 1 the unit is the hour: the
  // study is 120 hours old, so 119 is too little and 121 enough. With type 2, 121 is too little
  // and 242 enough. Study 3, without a date, shows when the range is unlimited (-1) or
  // INCLUDENULLDATETIME is set.
  const std::pair<Columns, Found> cases[] = {
      {{}, {1, 2, 3}},
      {{{"MODALITY", "CT\\MR"}}, {1, 2}},
      {{{"MODALITY", WriteGWLFObjects(1, modalities)}}, {1, 2}},
      {{{"MATCHREADPHY", 1}}, {2}},
      {{{"MATCHREADPHY", 5}}, {1, 3}},
      {{{"STATUSMIN", 100}, {"STATUSMAX", 180}}, {1, 2}},
      {{{"STATUSMIN", 3}}, {}},
      {{{"CRITERIA", "S.SCHEDULEDMODALITY = 'CT'\r\nOR S.SCHEDULEDMODALITY = 'US'"},
        {"STATUSMIN", 1},
        {"STATUSMAX", 199}},
       {1}},
      {{{"CRITERIA", WriteGWLFObjects(1, conditions)}}, {1, 2, 3}},
      {{{"CRITERIA", "(READINGFACILITY IS NULL) AND (M.PATLOCDESC = 'WARD')"}}, {1}},
      {{{"CRITERIA", "S.FAMILYNAME = 'St. M. Jones'"}}, {2, 3}},
      {{{"CRITERIA", "S.SCHEDULEDBODYPARTEXAMINED = 'HEAD'"}}, {1}},
      {{{"CRITERIA", "S.INSTITUTIONNAME = 'East'"}}, {1}},
      {{{"CRITERIA", "(S.STATE = 'TX') OR (S.READINGFACILITY LIKE 'nor%')"}}, {1, 2}},
      {{{"CRITERIA", "(S.PATIENTID LIKE 'p1%') OR (S.ISSUEROFPATIENTID IN ('Town'))"}}, {1}},
      {{{"CRITERIA", "(S.PROCCODENAME IS NULL) AND (S.INSURANCEPAYER IS NULL)"}}, {1, 2, 3}},
      {{{"CRITERIA", "S.BIRTHDATE IS YESTERDAY"}}, {1}},
      {{{"CRITERIA", "NOT S.STUDYDATETIME IS LAST 7 DAYS"}}, {}},
      {{{"CRITERIA", "S.STUDYDATETIME IS PAST OR S.STUDYDATETIME IS FUTURE"}}, {2}},

      {{{"DATERANGEVALUE", -1}}, {1, 2, 3}},
      {{{"DATERANGEVALUE", 0}}, {1}},
      {{{"DATERANGEVALUE", 0}, {"DATETIMEZONE", 1}}, {1}},
      {{{"DATERANGEVALUE", 0}, {"DATETIMEZONE", 2}}, {1}},
      {{{"DATERANGEVALUE", 0}, {"INCLUDENULLDATETIME", "Y"}}, {1, 3}},
      {{{"DATERANGEVALUE", 1}}, {}},
      {{{"DATERANGEVALUE", 5}}, {1}},
      {{{"DATERANGEVALUE", 6}}, {1, 2}},
      {{{"DATERANGEVALUE", -3}}, {}},
      {{{"DATERANGEVALUE", 119}, {"DATETIMERANGETYPE", 1}}, {1}},
      {{{"DATERANGEVALUE", 121}, {"DATETIMERANGETYPE", 1}}, {1, 2}},
      {{{"DATERANGEVALUE", 121}, {"DATETIMERANGETYPE", 2}}, {1}},
      {{{"DATERANGEVALUE", 242}, {"DATETIMERANGETYPE", 2}}, {1, 2}},
  };
  int number = 0;
  for (const auto& [columns, studies] : cases) {
    // Numbered from 1 in the order of the cases, so the name in a failure message leads to its
    // case; these worklists stay stored side by side.
    const std::string name = "List " + std::to_string(++number);
    AddUserWorklist(admin, name, columns);
    EXPECT_EQ(Studies(Open(FrontEnd(), name)), studies) << name;
  }
  // A period makes sense for dates alone. The row is stored by plain SQL, which accepts the text,
  // so the mistake comes out on opening.
  AddUserWorklist(admin, "Spoilt", {{"CRITERIA", "S.SEX IS TODAY"}});
  EXPECT_THROW(Open(FrontEnd(), "Spoilt"), EPatientAndStudyQuery);
}

// A date without a time stands for the whole day, one with a time for that moment.
TEST_F(WorklistQueryTest, ADayOfTheCriteriaIsAllOfIt) {
  // DECODE has no default here, so study 3 keeps no date and can't turn up in a result, not even
  // with <> or NOT IN.
  Execute(
      "UPDATE PATIENTSTUDY SET STUDYDATETIME ="
      " DECODE(INTERNALSTUDYID, 1, '2024-06-01 09:00', 2, '2024-06-02 23:59:30')");
  // Study 1 is at 09:00 on 1 June, study 2 at 23:59:30 on 2 June. Compared as midnight, =
  // '6/1/2024' would miss study 1 and BETWEEN ... AND '6/2/2024' would miss study 2; > '6/1/2024'
  // would wrongly take study 1. With a time, <= '6/2/2024 12:00:00' leaves study 2 out, since it
  // comes later that day.
  const std::pair<const char*, Found> cases[] = {
      {"S.STUDYDATETIME = '6/1/2024'", {1}},
      {"S.STUDYDATETIME <> '6/1/2024'", {2}},
      {"S.STUDYDATETIME > '6/1/2024'", {2}},
      {"S.STUDYDATETIME <= '2024-06-01'", {1}},
      {"S.STUDYDATETIME < '6/2/2024'", {1}},
      {"S.STUDYDATETIME >= '6/2/2024'", {2}},
      {"S.STUDYDATETIME BETWEEN '5/1/2024' AND '6/2/2024'", {1, 2}},
      {"S.STUDYDATETIME NOT BETWEEN '5/1/2024' AND '6/1/2024'", {2}},
      {"S.STUDYDATETIME IN ('6/1/2024', '6/2/2024')", {1, 2}},
      {"S.STUDYDATETIME NOT IN ('6/1/2024')", {2}},
      {"S.STUDYDATETIME = '6/1/2024 09:00'", {1}},
      {"S.STUDYDATETIME <= '6/2/2024 12:00:00'", {1}},
  };
  const int admin = Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'admin'");
  for (const auto& [criteria, studies] : cases) {
    Execute("DELETE FROM USERWORKLIST");
    AddUserWorklist(admin, "List", {{"CRITERIA", criteria}});
    EXPECT_EQ(Studies(Open(FrontEnd(), "List")), studies) << criteria;
  }

  // One hour ahead: if 'now' were widened to the whole day, a study later today wouldn't count as
  // after it.
  Execute(
      "UPDATE PATIENTSTUDY SET STUDYDATETIME = DATEADD(1 HOUR TO LOCALTIMESTAMP)"
      " WHERE INTERNALSTUDYID = 1");
  AddUserWorklist(admin, "Later", {{"CRITERIA", "S.STUDYDATETIME > 'now'"}});
  EXPECT_EQ(Studies(Open(FrontEnd(), "Later")), Found{1}) << "also those of today";
}

// A worklist with just a start time runs to midnight and one with just an end time from midnight,
// where midnight is that of the user's zone.
TEST_F(WorklistQueryTest, HoursBeginOrEndAtTheMidnightOfTheUser) {
  // Has a name so that it lives to the end of the test, and comes before the first call of Open,
  // which sends the local offset.
  const TimeZone tokyo("Asia/Tokyo");
  // The offset is in minutes, 540 being nine hours. In UTC study 1 falls on 22:00 of the day
  // before and study 2 on 14:00. Noon in Tokyo is 03:00 UTC, so hours that ran on to midnight UTC
  // would take study 1 into the afternoon.
  Execute(
      "UPDATE PATIENTSTUDY SET UTCOFFSET = 540, STUDYDATETIME ="
      " DECODE(INTERNALSTUDYID, 1, '2026-01-02 07:00', 2, '2026-01-02 23:00')");
  const int admin = Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'admin'");
  // The two dates differ on purpose: studies of 2026 are found with a start time dated 1899, so
  // the time of day is what counts.
  const DbParam noon{"TIMESTART", "1899-12-30 12:00"}, until_noon{"TIMEEND", "2026-01-02 12:00"};
  AddUserWorklist(admin, "Afternoon", {{"DATETIMEZONE", 2}, noon});
  AddUserWorklist(admin, "Morning", {{"DATETIMEZONE", 2}, until_noon});
  EXPECT_EQ(Studies(Open(FrontEnd(), "Afternoon")), (Found{2}));
  EXPECT_EQ(Studies(Open(FrontEnd(), "Morning")), (Found{1}));
  // Exactly at the bound, which belongs to the hours that begin there; this time with the time
  // zone setting 0.
  Execute("UPDATE PATIENTSTUDY SET STUDYDATETIME = '2026-01-02 12:00' WHERE INTERNALSTUDYID = 1");
  AddUserWorklist(admin, "From noon", {{"DATETIMEZONE", 0}, noon});
  EXPECT_EQ(Studies(Open(FrontEnd(), "From noon")), (Found{1, 2})) << "booked for noon";
}

// Worklists hold names as text: in lists of priorities, in XML and within criteria. When the thing
// named is renamed, the stored text has to follow, or the worklist would lose its studies without
// a word.
TEST_F(WorklistQueryTest, WorklistsFollowWhatGetsAnotherName) {
  // Study 1 gets priority 0, study 2 gets 5 and study 3, by the default of DECODE, 20. The results
  // below show that the first goes with the first entry of the priority list and the second with
  // the next.
  Execute("UPDATE PATIENTSTUDY SET PRIORITY = DECODE(INTERNALSTUDYID, 1, 0, 2, 5, 20)");
  const int admin = Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'admin'");
  const TZRGWLFObjectBO high[] = {{1, "HIGH"}};
  AddUserWorklist(admin, "Urgent", {{"PRIORITY", "STAT\\HIGH"}});
  AddUserWorklist(admin, "High", {{"PRIORITY", WriteGWLFObjects(1, high)}});
  CoPriorityService service(FrontEnd());
  // Posts the whole list back with new names for its first two entries, both in one call, so that
  // they can also exchange their names.
  const auto rename = [&](const std::string& stat, const std::string& high_name) {
    TZRPriorityInfoList priorities = service.GetPriorities(), saved, refused;
    priorities[0].PriorityName = stat;
    priorities[1].PriorityName = high_name;
    IntArray keys;
    TDBPostResultInfo result;
    service.PostPriorities(priorities, {}, saved, refused, keys, result);
    EXPECT_EQ(result.ErrorMessage, "");
  };
  // The first round brings in an ampersand, which needs escaping in XML. The second exchanges the
  // two names: replacing them one after the other would turn STAT and R&D into the same name
  // twice. The third changes case as well.
  for (const auto& [stat, high_name] :
       {std::pair("STAT", "R&D"), {"R&D", "STAT"}, {"stat", "High"}}) {
    rename(stat, high_name);
    EXPECT_EQ(Studies(Open(FrontEnd(), "Urgent")), (Found{1, 2})) << stat;
    EXPECT_EQ(Studies(Open(FrontEnd(), "High")), Found{2}) << stat;
  }
  // 7 characters and 57 ampersands make 64. As each ampersand takes five characters in XML, the
  // stored form is several times as long as the name.
  const std::string longest = "> 24 h " + std::string(57, '&');
  rename("stat", longest);
  const TZRGWLFObjectBO later[] = {{1, longest}};
  AddUserWorklist(admin, "Later", {{"PRIORITY", WriteGWLFObjects(1, later)}});
  rename("stat", "High");
  EXPECT_EQ(Studies(Open(FrontEnd(), "Later")), Found{2});
  // Deletes by position in the list as it is now, which is read afresh, and returns the message
  // instead of expecting success.
  const auto remove = [&](int index) {
    TZRPriorityInfoList saved, refused;
    IntArray keys;
    TDBPostResultInfo result;
    service.PostPriorities({}, {service.GetPriorities()[index].PriorityID}, saved, refused, keys,
                           result);
    return result.ErrorMessage;
  };
  // Refused, since the worklist High names this priority alone and would be left without one.
  EXPECT_THAT(remove(1), HasSubstr("High is in use by the worklist High of admin"));
  // Allowed, although Urgent names it, because that worklist still has High beside it.
  EXPECT_EQ(remove(0), "");
  EXPECT_EQ(Studies(Open(FrontEnd(), "Urgent")), (Found{1, 2})) << "both are shown as High now";

  Execute("INSERT INTO FACILITIES (FACILITYNAME) VALUES ('EAST')");
  const TZRGWLFObjectBO east[] = {{1, "(S.INSTITUTIONNAME = 'EAST')"}};
  AddUserWorklist(admin, "East", {{"CRITERIA", "(S.INSTITUTIONNAME = 'EAST') OR S.SEX = 'F'"}});
  AddUserWorklist(admin, "East, too", {{"CRITERIA", WriteGWLFObjects(1, east)}});
  // Here the same word is also the name of a room, which must stay as it is when the facility is
  // renamed.
  AddUserWorklist(admin, "Ward",
                  {{"CRITERIA", "(S.INSTITUTIONNAME = 'EAST') AND (S.ROOM = 'EAST')"}});
  // The first name needs its apostrophe doubled within SQL and its other signs escaped within XML;
  // the next two differ from each other just in case.
  for (const char* name : {"O'Neil & <Sons>", "east", "EAST"}) {
    Execute("UPDATE FACILITIES SET FACILITYNAME = :NAME", {{"NAME", name}});
    // Runs before the worklists are opened, so that they are tried against what the procedure
    // leaves behind.
    Execute("EXECUTE PROCEDURE PROCESSWORKLDISPQUEUE(100)");
    EXPECT_EQ(Studies(Open(FrontEnd(), "East")), Found{1}) << name;
    EXPECT_EQ(Studies(Open(FrontEnd(), "East, too")), Found{1}) << name;
    // Finds the worklist Ward by the room's condition, which must have kept the old word through
    // each renaming.
    EXPECT_EQ(
        Number("SELECT COUNT(*) FROM USERWORKLIST WHERE CRITERIA LIKE '%(S.ROOM = ''EAST'')'"), 1)
        << name;
  }

  // Criteria as people type them: in lower case, with the value before the column, across lines,
  // or in a list. The value compared with the facility's column is replaced, whatever its case,
  // and the rest of the text stays as typed, line breaks included. 'EAST 2' is another value, not
  // a match for its beginning, and the new name's apostrophe is doubled.
  const struct {
    const char *name, *before, *after;
  } typed[] = {{"Small", "s.institutionname = 'east'", "s.institutionname = 'St. John''s'"},
               {"Both", "S.INSTITUTIONNAME = 'EAST' AND S.ROOM = 'EAST'",
                "S.INSTITUTIONNAME = 'St. John''s' AND S.ROOM = 'EAST'"},
               {"Turned", "'EAST' = S.ROOM AND S.INSTITUTIONNAME = 'EAST'",
                "'EAST' = S.ROOM AND S.INSTITUTIONNAME = 'St. John''s'"},
               {"Between", "'EAST'\n= S.INSTITUTIONNAME AND 'EAST' = S.ROOM",
                "'St. John''s'\n= S.INSTITUTIONNAME AND 'EAST' = S.ROOM"},
               {"Some", "S.INSTITUTIONNAME IN ('O''Neil (old)',\r\n 'East', 'EAST 2')",
                "S.INSTITUTIONNAME IN ('O''Neil (old)',\r\n 'St. John''s', 'EAST 2')"}};
  // Stored before the renaming, since it is the renaming that rewrites them.
  for (const auto& worklist : typed) {
    AddUserWorklist(admin, worklist.name, {{"CRITERIA", worklist.before}});
  }
  Execute("UPDATE FACILITIES SET FACILITYNAME = 'St. John''s'");
  // Compares the stored text itself: opening the worklists wouldn't show whether the other
  // conditions were left untouched.
  for (const auto& worklist : typed) {
    EXPECT_EQ(ReadRows(*BorrowConnection(*GetADODBPool()),
                       fmt::format("SELECT CRITERIA FROM USERWORKLIST WHERE WORKLISTNAME = '{}'",
                                   worklist.name)),
              worklist.after);
  }
  Execute("EXECUTE PROCEDURE PROCESSWORKLDISPQUEUE(100)");
  // Stored after the renaming but with the former name, so nothing has rewritten it; it still has
  // to find study 1.
  AddUserWorklist(admin, "Saved by an older form", {{"CRITERIA", "S.INSTITUTIONNAME = 'East'"}});
  EXPECT_EQ(Studies(Open(FrontEnd(), "Saved by an older form")), Found{1});

  // Two companies may share a name and differ just in their address.
  for (const char* city : {"Bonn", "Ulm"}) {
    Insert("INSURANCECOMPANY", {{"COMPANYNAME", "Union"}, {"ADDRESS", city}});
  }
  AddUserWorklist(admin, "Union", {{"CRITERIA", "S.INSURANCEPAYER = 'Union'"}});
  // Ulm goes first, and the criteria keep 'Union' because Bonn still bears that name. Once Bonn is
  // renamed too, nobody does, and the criteria follow to 'Union Bonn'.
  for (const auto& [city, payer] : {std::pair("Ulm", "Union"), {"Bonn", "Union Bonn"}}) {
    Execute("UPDATE INSURANCECOMPANY SET COMPANYNAME = 'Union ' || ADDRESS WHERE ADDRESS = :CITY",
            {{"CITY", city}});
    EXPECT_EQ(Number("SELECT COUNT(*) FROM USERWORKLIST WHERE CRITERIA LIKE '%''" +
                     std::string(payer) + "'''"),
              1)
        << city;
  }

  // Lists are saved under temporary names first, so that two can exchange theirs.
  const struct {
    // The column that holds the name in the list may be called otherwise in the criteria:
    // LANGUAGES has it in CODE, while criteria say S.LANGUAGE.
    const char *table, *key, *column, *field;
  } lists[] = {{"PROCCODES", "PROCCODEID", "PROCCODENAME", "PROCCODENAME"},
               {"LANGUAGES", "ID", "CODE", "LANGUAGE"},
               {"ROOMS", "INTERNALROOMID", "ROOM", "ROOM"}};
  for (const auto& list : lists) {
    const auto criteria = [&](const std::string& name) {
      return fmt::format("S.{} = '{}'", list.field, name);
    };
    for (const int id : {1001, 1002}) {
      const std::string name = "X" + std::to_string(id);
      Insert(list.table, {{list.key, id}, {list.column, name}});
      // The worklist is called after the entry's first name, such as ROOMX1001, and keeps that
      // name, so it can be found again after the entry has been renamed.
      AddUserWorklist(admin, list.field + name, {{"CRITERIA", criteria(name)}});
    }
    Execute(
        "UPDATE ROOMS SET INTERNALFACILITYID = (SELECT MAX(INTERNALFACILITYID) FROM FACILITIES)");
    // First the two entries exchange their names. Then the second becomes Y, next they exchange
    // again, and at last the first becomes Z while the second takes over the Y that it gave up. A
    // worklist must follow its own entry, not whoever bears the name now.
    for (const auto& [first, second] :
         {std::pair("X1002", "X1001"), {"X1002", "Y"}, {"Y", "X1002"}, {"Z", "Y"}}) {
      // One block makes the four updates a single statement: both entries get a temporary name,
      // then each its final one, so two entries don't bear the same name in between.
      std::string save = "EXECUTE BLOCK AS BEGIN";
      for (const auto& [id, name] : {std::pair(1001, "1234567.12345671"),
                                     {1002, "1234567.12345672"},
                                     {1001, first},
                                     {1002, second}}) {
        save += fmt::format(" UPDATE {} SET {} = '{}' WHERE {} = {};", list.table, list.column,
                            name, list.key, id);
      }
      Execute(save + " END");
      // The first of each pair is the name the worklist was made for, the second the one its entry
      // has by now.
      for (const auto& [former, name] : {std::pair("X1001", first), {"X1002", second}}) {
        EXPECT_EQ(
            ReadRows(*BorrowConnection(*GetADODBPool()),
                     fmt::format("SELECT CRITERIA FROM USERWORKLIST WHERE WORKLISTNAME = '{}{}'",
                                 list.field, former)),
            criteria(name));
      }
    }
  }

  const int role = RoleOf(admin);
  for (const char* name : {"All", "Mine"}) AddRoleWorklist(role, name);
  // The asterisk marks the default as a worklist of the role, so renaming the role's worklist has
  // to change this text too.
  Execute("UPDATE USERLIST SET DEFAULTWORKLIST = '*Mine' WHERE USERNAME = 'admin'");
  Execute("UPDATE ROLEWORKLIST SET WORKLISTNAME = 'Ours' WHERE WORKLISTNAME = 'Mine'");
  EXPECT_EQ(Open(FrontEnd(), "").CurrentWorklist, "*Ours");
}

// One worklist for all, opened by people of all kinds of groups.
TEST_F(WorklistQueryTest, StudiesShowInTheWorklistsOfThoseWhoMaySeeThem) {
  // Bears the institution name of study 1, which is how the user limited to facilities comes to
  // see that study.
  Execute("INSERT INTO FACILITIES (FACILITYNAME) VALUES ('EAST')");
  const struct {
    // Also the name of the user's group, on which the update of GROUPLIST below relies.
    const char* name;
    // The SET clause for the group's row. The status range includes both ends, so 180 to 200 shows
    // studies 2 and 3.
    const char* group;
    Found studies;
  } users[] = {
      {"all", "ACCESSTYPE = 5", {1, 2, 3}},
      {"own", "ACCESSTYPE = 1", {2}},
      {"group", "ACCESSTYPE = 2", {2}},
      {"status", "ACCESSTYPE = 4, STATUSSTART = 180, STATUSEND = 200", {2, 3}},
      {"facility", "ACCESSTYPE = 4", {1}},
  };
  // The role, and with it the worklist, is shared; what each user sees then differs by the group
  // alone.
  const int role = RoleOf(AddUser("colleague"));
  AddRoleWorklist(role, "Everything");
  for (const auto& user : users) {
    const int id = AddUser(user.name);
    Execute("UPDATE USERLIST SET ROLEID = :ROLE WHERE USERID = :ID", {{"ROLE", role}, {"ID", id}});
    Execute(std::string("UPDATE GROUPLIST SET ") + user.group + " WHERE GROUPNAME = :NAME",
            {{"NAME", user.name}});
    // Compared as a string, since two char pointers would be compared by address.
    if (user.name == std::string("facility")) {
      Execute(
          "INSERT INTO USERTOFACILITYMAP (INTERNALUSERID, INTERNALFACILITYID)"
          " SELECT :ID, INTERNALFACILITYID FROM FACILITIES",
          {{"ID", id}});
    }
    // Hands study 2 over to the user of this round, so that those who see just their own or their
    // group's studies have one to find.
    Execute("DELETE FROM STUDYPLAYERLIST");
    Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", 2}, {"PLAYERTYPE", 0}, {"USERID", id}});
    const ServiceConnection front_end = LogIn(user.name);
    EXPECT_EQ(Studies(Open(front_end, "*Everything")), user.studies) << user.name;
    // Refused even for the user who sees every study: seeing studies gives no right to a
    // colleague's worklists.
    EXPECT_THROW(Open(front_end, "", "colleague"), EROException) << user.name;
  }
  // An administrator may look at a colleague's worklist.
  const TWorklistReaderResponse others = Open(LogIn("admin"), "*Everything", "own");
  // Study 2 belongs to the last user of the loop by now, so "own" has none left. The empty list
  // shows that the limits of the worklist's user apply, not those of the administrator who looks.
  EXPECT_EQ(others.WorklistUserRoleName, "colleague");
  EXPECT_THAT(Studies(others), IsEmpty());
}

TEST_F(WorklistQueryTest, ArrivingStudiesShowWhereTheirPatientsAreKnown) {
  // Declared first, so that the folder outlives the import that writes into it.
  const TempFolder volume;
  GlobalDICOMFileSystem().Update({{.ID = "V1", .BasePath = volume.Path()}});
  ProcessObject(*CTImage().Make());
  // Takes the volume out again, as its folder goes away with this test while the file system is
  // shared by the process.
  GlobalDICOMFileSystem().Update({});
  // The image names the patient P1 as the fixture does, but with an issuer, and this tells the new
  // study from study 1.
  const int arrived = Number(
      "SELECT INTERNALSTUDYID FROM PATIENTSTUDY WHERE PATIENTID = 'P1'"
      " AND ISSUEROFPATIENTID = 'HOSPITAL'");
  for (const char* issuer : {"HOSPITAL", "CITY"}) {
    AddUser(issuer);
    Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4 WHERE GROUPNAME = :NAME", {{"NAME", issuer}});
    // Group and issuer bear the same name here, so GROUPNAME serves as the issuer.
    Execute(
        "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
        " SELECT GROUPID, GROUPNAME FROM GROUPLIST WHERE GROUPNAME = :NAME",
        {{"NAME", issuer}});
  }
  // The new study shows to the group of its issuer alone; the other group sees the three of the
  // fixture instead.
  EXPECT_EQ(Studies(Open(LogIn("HOSPITAL"), "")), (Found{arrived}));
  EXPECT_EQ(Studies(Open(LogIn("CITY"), "")), (Found{1, 2, 3}));
}

TEST_F(WorklistQueryTest, OpensWhatWasChosenLast) {
  const int smith = AddUser("smith");
  const int role = RoleOf(smith);
  const ServiceConnection front_end = LogIn("smith");
  const auto opened = [&](const std::string& name) {
    return Open(front_end, name).CurrentWorklist;
  };
  // The test has added no worklist yet, but one is there and shows all studies. Opening again must
  // give the same one.
  const TWorklistReaderResponse first = Open(front_end, "");
  EXPECT_THAT(first.AllWorklists, ElementsAre(first.CurrentWorklist));
  EXPECT_EQ(Studies(first), (Found{1, 2, 3}));
  EXPECT_EQ(opened(""), first.CurrentWorklist);

  // From here on the test knows which worklists there are.
  Execute("DELETE FROM ROLEWORKLIST");
  AddRoleWorklist(role, "CT");
  AddRoleWorklist(role, "Arrived");
  for (const char* name : {"Mine", "Übersicht", "angio"}) AddUserWorklist(smith, name);
  // With nothing chosen so far, the role's first worklist opens, although the user has three of
  // their own.
  EXPECT_EQ(opened(""), "*Arrived");
  // The user's own come first, then the role's, each part in order of the alphabet: case is
  // ignored and Ü comes after M.
  EXPECT_EQ(Open(front_end, "*CT").AllWorklists,
            (StringArray{"angio", "Mine", "Übersicht", "*Arrived", "*CT"}));

  // The blank is part of the name and has to survive being saved as the last choice.
  AddUserWorklist(smith, " Behind a blank");
  TWorklistReaderRequest request;
  // Open leaves this flag alone, so the calls of opened read the choice back without changing it.
  request.SaveWorklist = true;
  for (const char* name : {"*CT", " Behind a blank", "Mine"}) {
    request.WorklistToOpen = name;
    CoWorklistQueryService(front_end).OpenWorklist(request);
    EXPECT_EQ(opened(""), name);
  }
  // A name that doesn't exist leads back to the last choice and doesn't replace it.
  request.WorklistToOpen = "Gone";
  EXPECT_EQ(CoWorklistQueryService(front_end).OpenWorklist(request).CurrentWorklist, "Mine");
  EXPECT_EQ(opened("*Mine"), "Mine") << "the role's worklist is gone";
  Execute("DELETE FROM USERWORKLIST");
  // The saved choice is gone as well, so the role's first worklist opens as at the start.
  EXPECT_EQ(opened(""), "*Arrived");
}

// A front end goes on with the name by which its user has logged in.
TEST_F(WorklistQueryTest, WhoGetsAnotherNameWhileLoggedInGoesOnWorking) {
  AddUserWorklist(AddUser("smith"), "Mine");
  const ServiceConnection smith = LogIn("smith");
  const ServiceConnection admin = LogIn(TestDatabase::kAdministrator);
  // The sessions stay open, and from here on requests carry a name that USERLIST no longer has.
  Execute("UPDATE USERLIST SET USERNAME = 'smyth' WHERE USERNAME = 'smith'");

  // The former name is also given as the worklist's user, and must be taken for the user's own
  // rather than for somebody else's.
  const TWorklistReaderResponse opened = Open(smith, "Mine", "smith");
  EXPECT_EQ(opened.CurrentWorklist, "Mine");
  EXPECT_EQ(Studies(opened), (Found{1, 2, 3}));
  TStudySearchRequest search = Request();
  search.RequestingUserName = "smith";
  EXPECT_EQ(Search(search, smith).size(), 3);
  TWorklistDefRequest worklists;
  worklists.OwnerName = "smith";
  EXPECT_NO_THROW(CoWorklistQueryService(smith).GetWorklistDefForUser(worklists));
  TConfigSettingsInfoList looks;
  looks.Add().UserName = "smith";
  looks[0].Item = "GeneralSearch";
  CoWorklistQueryService(smith).SaveConfigSettingsForUser("smith", looks);
  // Settings sent under the former name are stored under the present one, where the next login
  // will look for them.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFIG WHERE USERNAME = 'smyth'"), 1);

  // The administrator's list may be old too, so the former name must still end the right session.
  CoUserInfoService(admin).KickOffUser("smith");
  EXPECT_THROW(Open(smith, "Mine", "smith"), EZRSessionNotFound);
}

TEST_F(WorklistQueryTest, PagesFollowEachOther) {
  const ServiceConnection front_end = LogIn("admin");
  TWorklistReaderRequest request;
  // With three studies this makes a full page and a last one with a single study.
  request.NumberOfRecords = 2;
  const auto first = CoWorklistQueryService(front_end).OpenWorklist(request);
  ASSERT_EQ(first.StudySourceInfoList.size(), 2u);
  EXPECT_FALSE(first.AllDataReceived);
  EXPECT_TRUE(first.ReadingPhysicianArray.IsPresent());
  request.WorklistToOpen = first.CurrentWorklist;
  // The next page begins after this record, so the key is that of the last study received, and the
  // counts go back with it.
  request.LastRecordKey = first.StudySourceInfoList[1].StudyInstanceUID;
  request.CurrentRecCountOnClient = 2;
  request.CurrentRecCountOnServer = first.CurrentRecCountOnServer;
  const auto second = CoWorklistQueryService(front_end).OpenWorklist(request);
  EXPECT_EQ(Studies(second), (Found{3}));
  EXPECT_TRUE(second.AllDataReceived);
  EXPECT_FALSE(second.ReceivedFromTheFirstRecord);
  // The same request, key included, but this call returns the whole worklist from the beginning.
  EXPECT_EQ(Studies(CoWorklistQueryService(front_end).OpenWorklistAll(request)), (Found{1, 2, 3}));
}

// Adds what an editor does with a definition: it decodes the rows, changes them and sends back the
// changes.
class WorklistEditorTest : public WorklistQueryTest {
 protected:
  // The rows with one more worklist.
  static TWorklistDef WithNew(TWorklistDef definition, const std::string& name,
                              const DbValue& owner = {}) {
    // The definition came by value, so the one the caller holds stays unchanged and can be the
    // base of several updates.
    RowSet rows = DecodeVariant(definition.Data);
    DataRow& row = rows.rows.emplace_back(rows.columns);
    // The first column is the owner's ID. Left empty, the row goes to the owner of the definition;
    // a test below puts a foreign ID here.
    row.Set(0, owner);
    row.Set("WORKLISTNAME", name);
    row.Set("MODALITY", "CT");
    // Just the added row is sent, not those that were there before.
    definition.Data = EncodeAsVariant(rows.Changes());
    definition.DefaultWorklist = name;
    return definition;
  }
  static StringArray Names(const TWorklistDef& definition) {
    StringArray names;
    for (const DataRow& row : DecodeVariant(definition.Data).rows) {
      names.push_back(row.AsString("WORKLISTNAME"));
    }
    return names;
  }
};

TEST_F(WorklistEditorTest, UsersEditTheirOwnWorklists) {
  const int smith = AddUser("smith");
  const int jones = AddUser("jones");
  AddRoleWorklist(RoleOf(smith), "Shared");
  // Studies below status 180 are hidden from smith, among them the only CT, which has 120.
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4, STATUSSTART = 180 WHERE GROUPNAME = 'smith'");
  const ServiceConnection front_end = LogIn("smith");
  CoWorklistQueryService service(front_end);

  TWorklistEditorRequest request;
  request.FetchCriteriaFields = true;
  const TWorklistEditorResponse info = service.GetWorklistEditorInfo(request);
  EXPECT_THAT(info.RoleList, ElementsAre("smith"));
  EXPECT_THAT(info.UserList, IsEmpty());
  EXPECT_EQ(info.CriteriaFields.size(), 32u);
  EXPECT_EQ(DecodeVariant(info.StatusList).rows.front().AsString("STATUS"), "READ");
  // Kept as the base for the updates below, so these start from an editor that has loaded no
  // worklists.
  const TWorklistDef mine = *info.MyWorklistDef;
  EXPECT_THAT(Names(mine), IsEmpty());
  EXPECT_EQ(UnreadBytes(mine.Data).Plain<std::uint32_t>(), 8209u) << "as front ends expect it";

  TWorklistUpdateRequest update;
  update.MyWorklistDef = WithNew(mine, "Mine");
  // Names no worklist that exists and comes without rows; the user's own change must be saved all
  // the same.
  update.RoleWorklistDef->DefaultWorklist = "nobody's";
  update.FetchAllWLForUser = "smith";
  EXPECT_THAT(service.UpdateWorklistDef(update).AllWorklists, ElementsAre("Mine", "*Shared"));
  EXPECT_EQ(Studies(Open(front_end, "")), Found{}) << "the only CT isn't read yet";

  // All or nothing.
  update.MyWorklistDef = WithNew(mine, "Second");
  // Mine exists already, so this half fails, and Second, fine by itself, must not be stored
  // either.
  update.UserWorklistDef = WithNew(mine, "Mine");
  EXPECT_THROW(service.UpdateWorklistDef(update), EWorklistUpdateException);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM USERWORKLIST"), 1);

  // Not what could never be opened.
  const std::pair<const char*, const char*> refused[] = {{" ", "results. A worklist needs a name"},
                                                         {"*Mine", "worklists of roles"},
                                                         {"Mine", "another worklist \"Mine\""}};
  for (const auto& [name, reason] : refused) {
    // Emptied in each round, so that the reason comes from this name and not from what an earlier
    // update left behind.
    update = {};
    update.MyWorklistDef = WithNew(mine, name);
    EXPECT_THAT([&] { service.UpdateWorklistDef(update); },
                ThrowsMessage<EWorklistUpdateException>(HasSubstr(reason)));
  }

  // Not what belongs to others, however they are named.
  update = {};
  // The foreign owner is hidden in a row of smith's own definition; below it is named openly as
  // the definition's owner. The two are refused with different exceptions.
  update.MyWorklistDef = WithNew(mine, "Foreign", jones);
  EXPECT_THROW(service.UpdateWorklistDef(update), EWorklistUpdateException);
  update.MyWorklistDef = WithNew(mine, "Foreign");
  update.MyWorklistDef->OwnerName = "jones";
  EXPECT_THROW(service.UpdateWorklistDef(update), EROException);
  TWorklistDefRequest role;
  role.OwnerName = "smith";
  // Smith may read the worklists of the own role, but saving to them is refused, and those of
  // another role can't even be read.
  const TWorklistDef shared = *service.GetWorklistDefForRole(role).WorklistDef;
  EXPECT_THAT(Names(shared), ElementsAre("Shared"));
  role.PendingDef = WithNew(shared, "Foreign");
  EXPECT_THROW(service.GetWorklistDefForRole(role), EROException);
  role = {};
  role.OwnerName = "jones";
  EXPECT_THROW(service.GetWorklistDefForRole(role), EROException);
  EXPECT_THROW(service.GetWorklistDefForUser(role), EROException);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM USERWORKLIST"), 1);
}

TEST_F(WorklistEditorTest, AdministratorsEditThoseOfRoles) {
  AddUser("smith");
  CoWorklistQueryService service(LogIn("admin"));
  TWorklistEditorRequest request;
  request.WorklistUser = "smith";
  // Has the role's definition sent along, on which the rest of the test builds.
  request.DefaultWLToDisplay = TWorklistOwnerType::wtRoleWorklist;
  const TWorklistEditorResponse info = service.GetWorklistEditorInfo(request);
  EXPECT_THAT(info.RoleList, Contains("INTERPRETING MD"));
  EXPECT_THAT(info.CriteriaFields, IsEmpty());
  EXPECT_THAT(info.UserList, IsEmpty()) << "smith's role sees no worklists";
  Execute(
      "UPDATE ROLELIST SET CANSEEWORKLIST = 'Y', CANACCESSTESSARONDEL = 'Y'"
      " WHERE ROLENAME = 'smith'");
  EXPECT_THAT(service.GetWorklistEditorInfo(request).UserList, ElementsAre("smith"));

  TWorklistDefRequest pending;
  pending.OwnerName = "smith";
  // One call both saves and loads: the pending changes are stored first, then the definition is
  // returned as it now stands.
  pending.PendingDef = WithNew(*info.RoleWorklistDef, "Shared");
  TWorklistDef shared = *service.GetWorklistDefForRole(pending).WorklistDef;
  EXPECT_THAT(Names(shared), ElementsAre("Shared"));
  EXPECT_EQ(shared.DefaultWorklist, "Shared");

  RowSet rows = DecodeVariant(shared.Data);
  // Just the row is renamed; the definition still gives Shared as its default, which the service
  // has to translate.
  rows.rows[0].Set("WORKLISTNAME", "Renamed");
  shared.Data = EncodeAsVariant(rows.Changes());
  pending.PendingDef = shared;
  const TWorklistDef renamed = *service.GetWorklistDefForRole(pending).WorklistDef;
  EXPECT_THAT(Names(renamed), ElementsAre("Renamed"));
  EXPECT_EQ(renamed.DefaultWorklist, "Renamed") << "sent as it was called before";
  // Without rows there is no renaming to learn from, and the default is still sent as Shared. It
  // must not overwrite the one already translated.
  pending.PendingDef->Data = {};
  EXPECT_EQ(service.GetWorklistDefForRole(pending).WorklistDef->DefaultWorklist, "Renamed")
      << "sent again";
  EXPECT_EQ(Open(LogIn("smith"), "").CurrentWorklist, "*Renamed");

  const int admin = Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'admin'");
  TRole copy;
  copy.RoleName = "copy";
  // The last argument is the role to copy from, whose worklists the new role has to receive with
  // their columns.
  const int id = CoUserInfoService(LogIn("admin"))
                     .SaveAndReturnUpdatedRole(copy, admin, info.RoleWorklistDef->OwnerID)
                     ->RoleID;
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROLEWORKLIST W WHERE WORKLISTNAME = 'Renamed'"
                   " AND CAST(MODALITY AS VARCHAR(9)) = 'CT' AND ROLEID = " +
                   std::to_string(id)),
            1);

  // Emptied first, because the next line sends this same request to load the definition and would
  // otherwise save the former changes again.
  pending.PendingDef = {};
  pending.PendingDef = WithNew(*service.GetWorklistDefForRole(pending).WorklistDef, "Late");
  // The editor was loaded before the renaming and still says smith, so the name alone no longer
  // leads to the role.
  Execute("UPDATE ROLELIST SET ROLENAME = 'jones' WHERE ROLENAME = 'smith'");
  EXPECT_THAT(Names(*service.GetWorklistDefForRole(pending).WorklistDef),
              ElementsAre("Late", "Renamed"));
}

TEST_F(WorklistEditorTest, WorklistsExchangeTheirNames) {
  const int role = Number("SELECT ROLEID FROM ROLELIST WHERE ROLENAME = 'INTERPRETING MD'");
  // The description repeats the first name, so a row can still be recognised once its name has
  // changed.
  for (const char* name : {"A", "B", "C"}) AddRoleWorklist(role, name, {{"DESCRIPTION", name}});
  CoWorklistQueryService service(LogIn("admin"));
  TWorklistDefRequest request;
  request.OwnerName = "INTERPRETING MD";
  TWorklistDef lists = *service.GetWorklistDefForRole(request).WorklistDef;
  RowSet rows = DecodeVariant(lists.Data);
  // A becomes B, B becomes A and C becomes D in one save. Stored row by row, the first would
  // collide with the B that still exists.
  const char* const names[] = {"B", "A", "D"};
  for (std::size_t i = 0; i < 3; ++i) rows.rows[i].Set("WORKLISTNAME", names[i]);
  lists.Data = EncodeAsVariant(rows.Changes());
  // B is the new name of one row and the former name of another; the default has to be taken by
  // its new meaning.
  lists.DefaultWorklist = "B";
  request.PendingDef = lists;
  const TWorklistDef saved = *service.GetWorklistDefForRole(request).WorklistDef;
  EXPECT_THAT(Names(saved), ElementsAre("A", "B", "D"));
  EXPECT_EQ(DecodeVariant(saved.Data).rows[0].AsString("DESCRIPTION"), "B");
  EXPECT_EQ(saved.DefaultWorklist, "B");

  rows = DecodeVariant(saved.Data);
  // Takes the name of a row that is deleted in the same save, which works out only if the deletion
  // counts before the new name is checked.
  rows.rows[0].Set("WORKLISTNAME", "D");
  rows.rows[2].Delete();
  request.PendingDef->Data = EncodeAsVariant(rows.Changes());
  const TWorklistDefResponse response = service.GetWorklistDefForRole(request);
  EXPECT_THAT(Names(*response.WorklistDef), ElementsAre("B", "D"));
  // Brings the editor's own copy up to date from the response, so that it can go on without
  // loading again.
  rows.Reconcile(DecodeVariant(response.PendingUpdateResults));
  EXPECT_EQ(rows.rows[0].AsString("DESCRIPTION"), "B") << "in the editor, which goes on";
}

TEST_F(WorklistEditorTest, ASlipInTheCriteriaIsToldBeforeItIsSaved) {
  CoWorklistQueryService service(LogIn("admin"));
  TWorklistDefRequest request;
  request.OwnerName = "INTERPRETING MD";
  const TWorklistDef empty = *service.GetWorklistDefForRole(request).WorklistDef;
  const auto save = [&](const std::string& criteria) {
    request.PendingDef = WithNew(empty, "Open");
    RowSet rows = DecodeVariant(request.PendingDef->Data);
    rows.rows.front().Set("CRITERIA", criteria);
    // The whole set can be sent here, as it was decoded from changes and holds just the new row.
    request.PendingDef->Data = EncodeAsVariant(rows);
    service.GetWorklistDefForRole(request);
  };
  const TZRGWLFObjectBO slip[] = {{1, "(S.SEX = 'F'"}};
  // In turn: a column that doesn't exist, text compared with a number, a thirteenth month, and a
  // bracket left open within the XML. The elements are all std::string, as the type of the list
  // couldn't be deduced from mixed ones.
  for (const std::string& criteria :
       {std::string("S.SEXX = 'F'"), std::string("S.STATUSORDER = 'READ'"),
        std::string("S.BIRTHDATE >= '13/31/1970'"), WriteGWLFObjects(1, slip)}) {
    EXPECT_THAT([&] { save(criteria); },
                ThrowsMessage<EWorklistUpdateException>(HasSubstr("criteria of the worklist")));
  }
  save("(S.SEX = 'F')");
  // Exactly one row also shows that none of the refused attempts was stored under the same name.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROLEWORKLIST WHERE WORKLISTNAME = 'Open'"), 1);
}

TEST_F(WorklistEditorTest, AdministratorsWhoSaveAtOnceLoseNothing) {
  constexpr int kAdministrators = 8, kRounds = 4;
  const ServiceConnection admin = LogIn("admin");
  TWorklistDefRequest request;
  request.OwnerName = "INTERPRETING MD";
  // Everybody starts from this one state, which is out of date as soon as the first has saved.
  const TWorklistDef empty =
      *CoWorklistQueryService(admin).GetWorklistDefForRole(request).WorklistDef;
  EXPECT_THAT(AtOnce(kAdministrators,
                     [&](int i) {
                       // Each has a connection of their own, so that the saves really meet in the
                       // database.
                       CoWorklistQueryService service(Another(admin));
                       for (int round = 0; round < kRounds; ++round) {
                         const std::string name =
                             "List " + std::to_string(i) + "." + std::to_string(round);
                         TWorklistUpdateRequest update;
                         // The new worklist also becomes the role's default, so all of them write
                         // to the same role, not just to rows of their own.
                         update.RoleWorklistDef = WithNew(empty, name);
                         service.UpdateWorklistDef(update);
                       }
                     }),
              IsEmpty());
  // The names differ by administrator and round, so 8 times 4 makes 32 rows if none was lost.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROLEWORKLIST WHERE WORKLISTNAME STARTING WITH 'List'"),
            kAdministrators * kRounds);
}

TEST_F(WorklistEditorTest, KeepsHowWorklistsLook) {
  const int smith = AddUser("smith");
  const int role = RoleOf(smith);
  AddRoleWorklist(role, "CT");
  AddRoleWorklist(role, "MR");
  // The key of a look holds the role's number and the worklist's name as text, which is why
  // renaming or deleting a worklist has to reach these settings.
  const auto item = [&](const std::string& worklist) {
    return "GeneralSearch.Sarvinel." + std::to_string(role) + "." + worklist;
  };
  const auto setting = [](const std::string& user, const std::string& name) {
    TConfigSettingsInfo setting;
    setting.UserName = user;
    setting.Item = name;
    setting.BlobValue = Binary(std::vector<std::byte>{std::byte{7}});
    return setting;
  };
  TConfigSettingsInfoList settings;
  // Those of SYSTEM apply to everybody who has none of their own for that worklist.
  settings.Add(setting("SYSTEM", item("CT")));
  settings.Add(setting("SYSTEM", item("MR")));
  CoWorklistQueryService(LogIn("admin")).SaveConfigSettingsForUser("admin", settings);

  settings.clear();
  settings.Add(setting("", item("CT")));  // of the one for whom they are saved
  CoWorklistQueryService service(LogIn("smith"));
  service.SaveConfigSettingsForUser("smith", settings);
  settings.Add(setting("smith", item("MR")));
  // A user may not change what applies to everybody. The whole call is refused, so the setting for
  // MR that came with it isn't stored either.
  settings.Add(setting("SYSTEM", item("US")));
  EXPECT_THROW(service.SaveConfigSettingsForUser("smith", settings), EROException);

  StringArray items;
  for (const TConfigSettingsInfo& found : Open(LogIn("admin"), "", "smith").ConfigSettings) {
    // CT is smith's own and MR comes from SYSTEM, yet both are sent under smith's name.
    EXPECT_EQ(found.UserName, "smith");
    EXPECT_EQ(found.BlobValue.size(), 1u);
    items.push_back(found.Item);
  }
  EXPECT_THAT(items, UnorderedElementsAre(item("CT"), item("MR")));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFIG WHERE USERNAME = 'smith'"
                   " AND ITEM STARTING WITH 'GeneralSearch'"),
            1);

  // The key contains the worklist's name, so both settings for CT, that of SYSTEM and that of
  // smith, have to move along.
  Execute("UPDATE ROLEWORKLIST SET WORKLISTNAME = 'Head CT' WHERE WORKLISTNAME = 'CT'");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFIG WHERE ITEM = '" + item("Head CT") + "'"), 2)
      << "everybody's and smith's own";

  // The former name is the beginning of this one, so a look matched by its beginning would end up
  // with the wrong worklist.
  AddRoleWorklist(role, "Head CT 2");
  // Smith's own look now belongs to the longer name, and Head CT falls back to that of SYSTEM.
  Execute("UPDATE CONFIG SET ITEM = ITEM || ' 2' WHERE USERNAME = 'smith' AND ITEM = '" +
          item("Head CT") + "'");
  items.clear();
  for (const TConfigSettingsInfo& found : Open(LogIn("admin"), "", "smith").ConfigSettings) {
    items.push_back(found.Item);
  }
  EXPECT_THAT(items, UnorderedElementsAre(item("Head CT"), item("Head CT 2"), item("MR")));
  Execute("DELETE FROM ROLEWORKLIST WHERE WORKLISTNAME = 'Head CT 2'");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFIG WHERE USERNAME = 'smith'"
                   " AND ITEM STARTING WITH 'GeneralSearch'"),
            0)
      << "a new worklist of that name would look like the former one";
}

}  // namespace
}  // namespace station
