/*
 * The tests put patients, studies and access rights straight into a database, query them through
 * the patient and study services, and compare the patients and studies returned, mostly in their
 * exact order. The first fixture starts with three patients and five studies, and its two helpers
 * turn a search into a list of patient IDs while keeping the whole response for closer checks.
 * Those checks therefore refer to the latest search only. Many tests change tables between two
 * searches, so their steps build on each other and can't be reordered. The second fixture starts
 * without patients of its own and covers looking up single studies, object counts and recently
 * opened studies.
 */
#include <gmock/gmock.h>

#include <limits>

#include "contract/patient_merge_service.h"
#include "contract/patient_registration_info_service.h"
#include "foundation/dates.h"
#include "host/exceptions.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using ::testing::ThrowsMessage;
using ::testing::UnorderedElementsAre;

// The tests depend on details of this data. P1 and P2 differ in their family names by the umlaut
// alone, and X3 shares no name or ID with them but has an account number that starts with P like
// their IDs. Changing a value here can alter results far below.
class PatientSearchTest : public WorklistTest {
 protected:
  PatientSearchTest() : admin_(Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'admin'")) {
    const TDateTime today = DayNumber(Now());
    AddPatient("P1", {{"FAMILYNAME", "Müller"},
                      {"GIVENNAME", "Anna"},
                      {"SSN", "123-45"},
                      {"BIRTHDATE", "1980-05-17"},
                      {"SEX", "F"},
                      {"ETHNICITY", "HL"}});
    // P2 turns 18 on the day the test runs, whichever day that is, so an age range of 18 to 18
    // must include this patient and one of 17 to 17 must not.
    AddPatient("P2",
               {{"FAMILYNAME", "Muller"}, {"BIRTHDATE", YearsBefore(today, 18)}, {"SEX", "M"}});
    AddPatient("X3", {{"FAMILYNAME", "Smith"}, {"ACCOUNTNUMBER", "P77"}});
    // The time of 18:00 matters: a search that ends on 2024-01-01 must still include this study,
    // and it comes back as that day plus 0.75.
    AddStudy(1, "P1", {{"STUDYDATETIME", "2024-01-01 18:00"}});
    AddStudy(2, "P1", {{"STUDYDATETIME", "2024-03-01"}});
    AddStudy(3, "P2", {{"STUDYDATETIME", "2024-02-01"}});
    // X3 has just this study and one a week ahead. The clinical list leaves the patient out until
    // a test sets the studies to status 120, while the search form finds X3 at once.
    AddStudy(4, "X3", {{"STUDYDATETIME", "2024-02-01"}, {"STATUSORDER", 70}});  // cancelled
    AddStudy(5, "X3", {{"STUDYDATETIME", today + 7}});
  }

  // Days in February are capped at 28, because the target year may have no 29th: 18 years before
  // 2024-02-29 gives 2006-02-28. Other months have the same length every year and keep their day.
  static double YearsBefore(TDateTime day, int years) {
    const CalendarTime date = DecodeDateTime(day);
    return EncodeDate(date.year - years, date.month,
                      date.month == 2 ? std::min(date.day, 28) : date.day);
  }

  // IDs of the patients that the search form finds.
  std::vector<std::string> Find(const TPatientSearchRequest& request) {
    // Tests reuse one request for several searches, so the user and the default count go into a
    // copy. A count of zero becomes 50, more than enough for these tests to get everything in one
    // page.
    TPatientSearchRequest of_admin = request;
    of_admin.RequestingUserID = admin_;
    if (!request.NumberOfRecords) of_admin.NumberOfRecords = 50;
    response_ = CoPatientAndStudyQueryService(FrontEnd()).GetPatientsMatchingCriteria(of_admin);
    std::vector<std::string> ids;
    for (const auto& patient : response_.PatientSourceInfoList) ids.push_back(patient.PatientID);
    return ids;
  }

  // Of the clinical patient list.
  std::vector<std::string> List(const TPatientListQueryInfo& wanted, int count = 50,
                                int last = -1) {
    // Unlike in Find, the count is passed on as given. The default of -1 for the last patient
    // starts at the beginning; to get the next page, a test passes the internal ID of the last
    // patient it received.
    TPatientListSearchRequestInfo request;
    request.PatientListQueryInfo = wanted;
    request.NumberOfRecords = count;
    request.LastInternalPatientID = last;
    TDetailedUser user;
    user.UserID = admin_;
    list_ = CoPatientAndStudyQueryService(FrontEnd()).GetPatientListMatchingCriteria(request, user);
    std::vector<std::string> ids;
    for (const auto& patient : list_.PatientRecordInfoList) ids.push_back(patient.PatientID);
    return ids;
  }

  const int admin_;
  // Overwritten by each call of Find, as the next member is by each call of List. Copy what is
  // needed before searching again.
  TPatientSearchResponse response_;
  TPatientListSearchResultInfo list_;
};

TEST_F(PatientSearchTest, FindsByNumbersNamesAndBirthDate) {
  TPatientSearchRequest request;
  // A request without criteria restricts nothing, so X3 appears here although the clinical list
  // would leave it out.
  EXPECT_THAT(Find(request), ElementsAre("P1", "P2", "X3"));
  EXPECT_TRUE(response_.HaveAllRecordsBeenReceived);
  const TPatientSourceInfo& anna = response_.PatientSourceInfoList[0];
  EXPECT_EQ(anna.PatientName, "Müller^Anna");
  // The expected age is computed from the current date, so the test doesn't go stale with the
  // years.
  EXPECT_EQ(anna.Age, YearsBetweenDates(EncodeDate(1980, 5, 17), Now()));
  // A missing birth date is reported as age -1, which can't be confused with a newborn's 0.
  EXPECT_EQ(response_.PatientSourceInfoList[2].Age, -1);
  EXPECT_EQ(response_.PatientSourceInfoList[2].BirthDate, kNoDate);

  // A reference into the request, so changes made through it apply to the searches that follow.
  TPatientQueryInfo& wanted = *request.PatientQueryInfo;
  // The start of a number is enough, and not only of the patient ID: X3 is found by its account
  // number P77.
  wanted.PatientID = "P";
  EXPECT_THAT(Find(request), ElementsAre("P1", "P2", "X3"));
  // P1 is found by the social security number 123-45. Hyphens don't count, so 1234 fits as the
  // start of 12345.
  for (const char* const number : {"123-4", "1234"}) {
    wanted.PatientID = number;
    EXPECT_THAT(Find(request), ElementsAre("P1")) << number;
  }
  wanted.PatientID = "p77";  // an account
  EXPECT_THAT(Find(request), ElementsAre("X3"));
  // Without its hyphen nothing is left of this number. It must then find nobody, rather than count
  // as an empty criterion that finds everybody.
  wanted.PatientID = "-";
  EXPECT_THAT(Find(request), IsEmpty());
  wanted = {};
  wanted.LastName = "muller";
  EXPECT_THAT(Find(request), ElementsAre("P2")) << "case doesn't count, accents do";
  request.SupportAccentInsensitiveSearch = true;
  EXPECT_THAT(Find(request), ElementsAre("P1", "P2"));
  // Criteria add up: the name still fits both patients, and the birth date leaves P1.
  wanted.DateOfBirth = EncodeDate(1980, 5, 17);
  EXPECT_THAT(Find(request), ElementsAre("P1"));
}

// Imported names and numbers are in capitals, whatever users type.
TEST_F(PatientSearchTest, FindsWhatIsStoredInCapitals) {
  AddPatient("AB12", {{"FAMILYNAME", "IŞIL"}});
  AddPatient("Q5", {{"FAMILYNAME", "Işık"}});
  TPatientSearchRequest request;
  TPatientQueryInfo& wanted = *request.PatientQueryInfo;
  wanted.PatientID = "ab12";
  EXPECT_THAT(Find(request), ElementsAre("AB12"));
  // Clears the patient ID, which would otherwise keep restricting the searches by name.
  wanted = {};
  for (const bool any_accent : {false, true}) {
    request.SupportAccentInsensitiveSearch = any_accent;
    wanted.LastName = "Işıl";
    EXPECT_THAT(Find(request), ElementsAre("AB12"));
    wanted.LastName = "Işık";
    EXPECT_THAT(Find(request), ElementsAre("Q5"));
  }
}

TEST_F(PatientSearchTest, FindsANameWithEitherApostropheOrNone) {
  AddPatient("Q5", {{"FAMILYNAME", "O'Neill"}});
  AddPatient("Q6", {{"FAMILYNAME", "O’Neill"}});
  AddPatient("Q7", {{"FAMILYNAME", "ONEILL"}});
  TPatientSearchRequest request;
  for (const bool any_accent : {false, true}) {
    request.SupportAccentInsensitiveSearch = any_accent;
    // The percent sign stands for any text, here for the O. The others show that the kind of
    // apostrophe, its absence, capitals and a missing end make no difference, with or without the
    // search that ignores accents.
    for (const char* const typed : {"o'neill", "O’Ne", "%’neill", "oneill"}) {
      request.PatientQueryInfo->LastName = typed;
      EXPECT_THAT(Find(request), ElementsAre("Q5", "Q6", "Q7")) << typed;
    }
  }
}

TEST_F(PatientSearchTest, FindsANameWithAndWithoutItsUmlauts) {
  AddPatient("Q5", {{"FAMILYNAME", "MUELLER"}});
  TPatientSearchRequest request;
  for (const auto& [typed, any_accent] :
       {std::pair("Müller", false), {"Muell", false}, {"Mueller", true}}) {
    request.SupportAccentInsensitiveSearch = any_accent;
    request.PatientQueryInfo->LastName = typed;
    EXPECT_THAT(Find(request), ElementsAre("P1", "Q5")) << typed;
  }
  // The last round of the loop left the accent-insensitive search switched on, and it stays on for
  // the rest of this test.
  AddPatient("Q6", {{"FAMILYNAME", "Bräuer-Köhler"}});
  request.PatientQueryInfo->LastName = "BRAEUER-KOEHLER";
  EXPECT_THAT(Find(request), ElementsAre("Q6"));
  AddPatient("Q7", {{"FAMILYNAME", "Größler"}});
  AddPatient("Q8", {{"FAMILYNAME", "GROESSLER"}});
  // Both replacements apply within one name: ö becomes OE and ß becomes SS, so Größler meets
  // GROESSLER. Typing just one of the two special letters, as in grössler, works as well.
  for (const char* const typed : {"Größl", "GROESSLER", "grössler"}) {
    request.PatientQueryInfo->LastName = typed;
    EXPECT_THAT(Find(request), ElementsAre("Q7", "Q8")) << typed;
  }
  AddPatient("Q9", {{"FAMILYNAME", "Søgård"}});
  AddPatient("R1", {{"FAMILYNAME", "SOEGAARD"}});
  AddPatient("R2", {{"FAMILYNAME", "Jonas"}});
  // Here ø stands for OE and å for AA, which turns Søgård into SOEGAARD.
  for (const char* const typed : {"Søgård", "soegaard", "SOEG"}) {
    request.PatientQueryInfo->LastName = typed;
    EXPECT_THAT(Find(request), ElementsAre("Q9", "R1")) << typed;
  }
  // The replacement must not run the wrong way. If a typed OE were shortened to O, Joe would
  // become Jo and find Jonas.
  request.PatientQueryInfo->LastName = "Joe";
  EXPECT_THAT(Find(request), ElementsAre());
}

TEST_F(PatientSearchTest, FindsANameWithAndWithoutItsHyphen) {
  AddPatient("Q1", {{"FAMILYNAME", "García-Márquez"}, {"GIVENNAME", "Hans Peter"}});
  AddPatient("Q2", {{"FAMILYNAME", "GARCIA MARQUEZ"}, {"GIVENNAME", "HANS-PETER"}});
  // The same two given names as above, but split between two columns. A search for "hans peter"
  // therefore has to look at given and middle name together.
  AddPatient("Q3",
             {{"FAMILYNAME", "Garcia-Marquez"}, {"GIVENNAME", "Hans"}, {"MIDDLENAME", "Peter"}});
  TPatientSearchRequest request;
  request.SupportAccentInsensitiveSearch = true;
  TPatientQueryInfo& wanted = *request.PatientQueryInfo;
  // The pairs cover a blank in place of a hyphen, a trailing blank, a first name that reaches into
  // the middle name, and one that breaks off inside it. An empty last name doesn't restrict the
  // search.
  for (const auto& [last, first] : {std::pair("garcia marquez", ""),
                                    {"Garcia-Marquez ", "hans"},
                                    {"garcia", "hans peter"},
                                    {"", "Hans-Pe"}}) {
    wanted.LastName = last;
    wanted.FirstName = first;
    EXPECT_THAT(Find(request), ElementsAre("Q1", "Q2", "Q3")) << last << ", " << first;
  }
}

TEST_F(PatientSearchTest, FindsANameAsDevicesWriteIt) {
  TPatientSearchRequest request;
  // Two-digit numbers keep these IDs apart from the fixture's. The spellings below take up Q10 to
  // Q59.
  int number = 10;
  for (const std::vector<const char*>& ways :
       {std::vector{"St. John", "ST JOHN", "STJOHN", "St.John"},
        {"McDonald", "MC DONALD", "mc donald"},
        {"MacLean", "MAC LEAN"},
        {"Vander Ploeg", "VANDERPLOEG"},
        {"de la Cruz-Lopez", "DE LA CRUZ LOPEZ", "DELACRUZ LOPEZ", "Dela Cruz Lopez"},
        {"O'Hara-Strauß", "OHARA STRAUSS", "O HARA-STRAUSS", "O’Hara Strauß", "O‘HARA–STRAUSS"},
        {"'t Hooft", "T HOOFT", "THOOFT"},
        {"Wałowski", "WAŁOWSKI", "Walowski"},
        {"Sørensen", "SØRENSEN", "SORENSEN"},
        {"Nørgaard", "NOERGAARD", "Nørgård"},
        {"Saalmüller", "SAALMUELLER"},
        {"Đorđe", "DJORDJE"},
        {"Þorgeir", "THORGEIR"},
        {"Sigurðsson", "SIGURDSSON"},
        {"Yıldırım", "YILDIRIM", "Yildirim"},
        {"İnce", "INCE", "ince"},
        {"Lebœuf", "LEBŒUF", "LEBOEUF"},
        {"."}}) {
    std::vector<std::string> ids;
    // The spellings of a group are stored first, and then each of them has to find the whole
    // group. Groups from earlier rounds remain in the database, so a rule that is too generous
    // shows up as extra patients.
    for (const char* const stored : ways) {
      AddPatient(ids.emplace_back("Q" + std::to_string(number++)), {{"FAMILYNAME", stored}});
    }
    for (const char* const typed : ways) {
      for (const bool any_accent : {false, true}) {
        request.SupportAccentInsensitiveSearch = any_accent;
        request.PatientQueryInfo->LastName = typed;
        EXPECT_THAT(Find(request), ElementsAreArray(ids)) << typed;
      }
    }
  }
}

TEST_F(PatientSearchTest, PagesGoOnBehindTheLastPatient) {
  TPatientSearchRequest request;
  request.NumberOfRecords = 2;
  EXPECT_THAT(Find(request), ElementsAre("P1", "P2"));
  EXPECT_FALSE(response_.HaveAllRecordsBeenReceived);
  // The next page is requested by naming the last patient received, ID and issuer together.
  // Further down the issuer is left empty, and the ID alone suffices.
  request.LastPatientID = "P2";
  request.LastIssuerOfPatientID = "CITY";
  EXPECT_THAT(Find(request), ElementsAre("X3"));
  EXPECT_TRUE(response_.HaveAllRecordsBeenReceived);
  request.LastIssuerOfPatientID = "";
  EXPECT_THAT(Find(request), ElementsAre("X3"));
  request.LastIssuerOfPatientID = "CITY";
  // A last patient who can't be found gives an empty page that is marked as complete, so that a
  // caller who reads until everything has arrived comes to an end.
  request.LastPatientID = "gone";
  EXPECT_THAT(Find(request), IsEmpty());
  EXPECT_TRUE(response_.HaveAllRecordsBeenReceived);

  // A colleague corrects the last one's ID, or merges the patient, before the next page is read.
  request.NumberOfRecords = 1;
  request.LastPatientID = "P1";
  // The caller still holds the number P1 from the previous page. The search has to know where that
  // patient stood and go on with P2, not end as it does for an unknown number.
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'P9' WHERE PATIENTID = 'P1'");
  EXPECT_THAT(Find(request), ElementsAre("P2"));
  // The procedure takes internal IDs, so the block looks them up first. P9 goes into X3, and a
  // page requested behind P9 must still continue with P2 instead of jumping to the place of X3.
  Execute(
      "EXECUTE BLOCK AS DECLARE A INTEGER; DECLARE B INTEGER; BEGIN"
      " SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P9' INTO A;"
      " SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'X3' INTO B;"
      " EXECUTE PROCEDURE MERGEPATIENTS(A, B, 'desk'); END");
  request.LastPatientID = "P9";
  EXPECT_THAT(Find(request), ElementsAre("P2"));
}

TEST_F(PatientSearchTest, TheSessionDecidesWhoseIssuersCount) {
  // The tests rely on AddUser creating a group and a role named like the user; the statements that
  // follow select them by that name.
  AddUser("smith");
  Execute(
      "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
      " SELECT GROUPID, 'STATE' FROM GROUPLIST WHERE GROUPNAME = 'smith'");
  TPatientSearchRequest request;
  // The request names the administrator, but the session is smith's. His group is limited to the
  // issuer STATE while the patients belong to CITY, so naming somebody else must not widen what he
  // finds. Find isn't used because it would replace both the user and the session.
  request.RequestingUserID = admin_;
  request.NumberOfRecords = 50;
  CoPatientAndStudyQueryService smith(LogIn("smith"));
  EXPECT_TRUE(smith.GetPatientsMatchingCriteria(request).PatientSourceInfoList.empty());
}

TEST_F(PatientSearchTest, APatientOfTwoIssuersStaysWithBothWhenTheRegistrationsAreMerged) {
  AddUser("smith");
  Execute(
      "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
      " SELECT GROUPID, 'STATE' FROM GROUPLIST WHERE GROUPNAME = 'smith'");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4, STATUSEND = 999 WHERE GROUPNAME = 'smith'");
  // Status 120 is within the limit of 999 just set for the group, so the status hides nothing and
  // the issuers alone decide.
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 120");
  // One patient of STATE and one of CITY are merged into P1 of CITY. Smith sees only STATE, so he
  // can reach P1 solely through the former number S-9.
  for (const auto& [number, issuer] : {std::pair{"S-9", "STATE"}, {"C9", "CITY"}}) {
    Insert("PATIENTMODULE", {{"PATIENTID", number}, {"ISSUEROFPATIENTID", issuer}});
    TMergeOperationInfo merge;
    merge.OldPatientID = number;
    merge.OldIssuerOfPatientID = issuer;
    merge.NewPatientID = "P1";
    merge.NewIssuerOfPatientID = "CITY";
    CoPatientMergeService(FrontEnd()).Merge(merge, false);
  }

  const ServiceConnection smith = LogIn("smith");
  TPatientSearchRequest request;
  TStudySearchRequest studies = Request();
  request.NumberOfRecords = 50;
  // No number, the number in small letters, and the number with a non-breaking hyphen must all
  // lead to P1. The escape takes exactly four digits, 2011, so the 9 after it belongs to the
  // number.
  for (const char* const number : {"", "s-9", "s\u20119"}) {  // stands on letters
    request.PatientQueryInfo->PatientID = studies.StudyQueryInfo->PatientID = number;
    EXPECT_EQ(CoPatientAndStudyQueryService(smith)
                  .GetPatientsMatchingCriteria(request)
                  .PatientSourceInfoList.size(),
              1u);
    EXPECT_THAT(Search(studies, smith), UnorderedElementsAre(1, 2));
  }
  // Front ends list a patient's exams that way. Somebody else's former number may be the same.
  request.PatientQueryInfo->IssuerOfPatientID = studies.StudyQueryInfo->IssuerOfPatientID = "CITY";
  // With the issuer given, a former number counts only together with its own issuer. S-9 was
  // STATE's, so it finds nothing under CITY; C9 was CITY's and finds P1 with both studies, hence
  // twice the count.
  for (const auto& [number, count] : {std::pair{"S-9", 0u}, {"C9", 1u}}) {
    request.PatientQueryInfo->PatientID = studies.StudyQueryInfo->PatientID = number;
    EXPECT_EQ(CoPatientAndStudyQueryService(smith)
                  .GetPatientsMatchingCriteria(request)
                  .PatientSourceInfoList.size(),
              count)
        << number;
    EXPECT_THAT(Search(studies, smith), SizeIs(2 * count)) << number;
  }
}

// A station has hundreds of thousands, and may have hundreds of issuers.
TEST_F(PatientSearchTest, StudiesOfOneIssuerAreFoundWithoutReadingAllOthers) {
  AddUser("smith");
  Execute(
      "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
      " SELECT GROUPID, 'STATE' FROM GROUPLIST WHERE GROUPNAME = 'smith'");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4 WHERE GROUPNAME = 'smith'");
  // Adds 500 studies of the other issuer, numbered 101 to 600, directly to the worklist table. The
  // system table serves merely as a source of rows.
  Execute(
      "INSERT INTO WORKLISTDISPLAY (INTERNALSTUDYID, ISSUEROFPATIENTID, STATUSORDER)"
      " SELECT 100 + ROW_NUMBER() OVER (), 'CITY', 120 FROM (SELECT FIRST 500 1 AS N FROM"
      " RDB$FIELDS)");
  TStudySearchRequest of_patient = Request();
  of_patient.StudyQueryInfo->PatientID = "P2";
  of_patient.StudyQueryInfo->IssuerOfPatientID = "CITY";
  EXPECT_THAT(Search(of_patient), ElementsAre(3));
  EXPECT_THAT(Search(Request(), LogIn("smith")), IsEmpty());
  // Firebird's monitoring tables count the records read from the worklist table, by index or in
  // sequence, over the open connections. Going through the added rows even once would take 500
  // reads, so staying below that shows that the searches skipped them.
  EXPECT_LT(Number("SELECT SUM(R.MON$RECORD_IDX_READS + R.MON$RECORD_SEQ_READS)"
                   " FROM MON$TABLE_STATS T"
                   " JOIN MON$RECORD_STATS R ON R.MON$STAT_ID = T.MON$RECORD_STAT_ID"
                   " JOIN MON$ATTACHMENTS A ON A.MON$STAT_ID = T.MON$STAT_ID"
                   " WHERE T.MON$TABLE_NAME = 'WORKLISTDISPLAY'"),
            500);
}

// As patients come in an emergency, or to the front desk for the first time.
TEST_F(PatientSearchTest, PatientsWithoutAnIDBelongToThoseWhoLookAfterThem) {
  for (const auto& [user, issuer] : {std::pair{"smith", "STATE"}, std::pair{"jones", "TOWN"}}) {
    AddUser(user);
    Execute(
        "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
        " SELECT GROUPID, :ISSUER FROM GROUPLIST WHERE GROUPNAME = :NAME",
        {{"ISSUER", issuer}, {"NAME", user}});
    // The facility is named like its issuer, so that a study done at TOWN can lead to the issuer
    // TOWN below.
    Insert("FACILITIES", {{"FACILITYNAME", issuer}, {"ISSUEROFPATIENTID", issuer}});
  }
  // Logs in anew for each count. The request names no user, so the session alone decides.
  const auto count_found = [](const char* user) {
    TPatientSearchRequest request;
    request.NumberOfRecords = 50;
    return CoPatientAndStudyQueryService(LogIn(user))
        .GetPatientsMatchingCriteria(request)
        .PatientSourceInfoList.size();
  };
  // The same object is passed as input and as last argument of the registration. The merge at the
  // end reads its patient ID and issuer, which the test itself never sets.
  TPatientRegistrationInfo newcomer;
  newcomer.LastName = "Newcomer";
  Execute("UPDATE ROLELIST SET CANCREATENEWPATIENT = 'Y' WHERE ROLENAME = 'smith'");
  EXPECT_EQ(CoPatientRegistrationInfoService(LogIn("smith"))
                .AddPatientRegistration(newcomer, "", "", newcomer)
                .ErrorMessage,
            "");
  // Makes the administrator the last one to change the record. That must not take the newcomer
  // away from smith, who registered the patient.
  Execute("UPDATE PATIENTMODULE SET MIDDLENAME = 'ANN', LASTUPDATEUSER = 'admin'");
  EXPECT_EQ(count_found("smith"), 1u);
  EXPECT_EQ(count_found("jones"), 0u);
  AddUser("miller");
  // Miller joins smith's group before smith is deleted, since the statement reads the group from
  // smith's row. The patient has to stay with the group even when the account that registered it
  // is gone.
  Execute(
      "UPDATE USERLIST SET GROUPID = (SELECT GROUPID FROM USERLIST WHERE USERNAME = 'smith')"
      " WHERE USERNAME = 'miller'");
  Execute("DELETE FROM USERLIST WHERE USERNAME = 'smith'");
  EXPECT_EQ(count_found("miller"), 1u) << "whose colleague has left";
  EXPECT_EQ(count_found("jones"), 0u);

  // The newcomer was added last and so has the highest internal ID. This first study, done at
  // TOWN, hands the patient over from smith's group to that of jones.
  Insert("PATIENTSTUDY",
         {{"STUDYINSTANCEUID", "1.2.9"},
          {"INSTITUTIONNAME", "TOWN"},
          {"INTERNALSTUDYID", 9},
          {"INTERNALPATIENTID", Number("SELECT MAX(INTERNALPATIENTID) FROM PATIENTMODULE")}});
  EXPECT_EQ(count_found("miller"), 0u);
  EXPECT_EQ(count_found("jones"), 1u);
  // The assignment to TOWN has to outlast the facility's row, so it can't depend on looking up the
  // facility at each search.
  Execute("DELETE FROM FACILITIES WHERE FACILITYNAME = 'TOWN'");
  EXPECT_EQ(count_found("jones"), 1u) << "whose facility was closed";

  TMergeOperationInfo merge;
  merge.OldPatientID = newcomer.PatientID;
  merge.OldIssuerOfPatientID = newcomer.IssuerOfPatientID;
  // P1 belongs to CITY, which neither user may see. Jones must still find the patient after the
  // merge, because the newcomer's link to TOWN passes on to P1.
  merge.NewPatientID = "P1";
  merge.NewIssuerOfPatientID = "CITY";
  CoPatientMergeService(LogIn("admin")).Merge(merge, false);
  EXPECT_EQ(count_found("jones"), 1u) << "the newcomer turns out to be known";
  EXPECT_EQ(count_found("miller"), 0u);
}

// A user who orders an exam finds its patient, but reads no records of other users' patients.
TEST_F(PatientSearchTest, UsersFindThePatientsWhomTheySee) {
  const int smith = AddUser("smith");
  // Makes smith take part in study 3, so P2 is the one patient he sees under access type 1.
  Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", 3}, {"PLAYERTYPE", 1}, {"USERID", smith}});
  struct Case {
    const char* rights;
    // The number of patients in the search form and in the clinical list.
    std::size_t found, listed;
  };
  // The changes accumulate, so the order of the cases matters. The right to order exams opens the
  // search form to all three patients but not the list; the right to update patients adds P1 to
  // the list, while X3 stays out. In the fifth case, statuses 70 to 70 leave only the cancelled
  // study of X3, which the form finds and the list omits.
  for (const auto& [rights, found, listed] :
       {Case{"UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'smith'", 1, 1},
        Case{"UPDATE ROLELIST SET CANMAKENEWORDER = 'Y' WHERE ROLENAME = 'smith'", 3, 1},
        Case{"UPDATE ROLELIST SET CANUPDATEPATIENTINFO = 'Y' WHERE ROLENAME = 'smith'", 3, 2},
        Case{"UPDATE ROLELIST SET CANMAKENEWORDER = 'N', CANUPDATEPATIENTINFO = 'N'"
             " WHERE ROLENAME = 'smith'",
             1, 1},
        Case{"UPDATE GROUPLIST SET ACCESSTYPE = 4, STATUSSTART = 70, STATUSEND = 70"
             " WHERE GROUPNAME = 'smith'",
             1, 0},
        Case{"UPDATE GROUPLIST SET ACCESSTYPE = 0 WHERE GROUPNAME = 'smith'", 0, 0}}) {
    Execute(rights);
    // An administrator's session that names smith must get smith's results, not its own wider
    // ones.
    for (const char* caller : {"smith", "admin"}) {  // an administrator on behalf of the user
      CoPatientAndStudyQueryService service(LogIn(caller));
      TPatientSearchRequest search;
      TPatientListSearchRequestInfo list;
      TDetailedUser user;
      search.RequestingUserID = user.UserID = smith;
      search.NumberOfRecords = list.NumberOfRecords = 50;
      EXPECT_EQ(service.GetPatientsMatchingCriteria(search).PatientSourceInfoList.size(), found)
          << rights << " " << caller;
      EXPECT_EQ(service.GetPatientListMatchingCriteria(list, user).PatientRecordInfoList.size(),
                listed)
          << rights << " " << caller;
    }
  }
}

TEST_F(PatientSearchTest, ListsPatientsByTheirLatestStudyAndRecord) {
  TPatientListQueryInfo wanted;
  EXPECT_THAT(List(wanted), ElementsAre("P1", "P2"));
  EXPECT_EQ(list_.PatientRecordInfoList[0].StudyDateTime, EncodeDate(2024, 3, 1));
  // The end date includes its whole day, up to the study at 18:00. The later study of P1 falls
  // outside, so the time reported is now that of the first one.
  wanted.StudyDateEnd = EncodeDate(2024, 1, 1);
  wanted.Gender = "F";
  EXPECT_THAT(List(wanted), ElementsAre("P1"));
  EXPECT_EQ(list_.PatientRecordInfoList[0].StudyDateTime, EncodeDate(2024, 1, 1) + 0.75);

  wanted = {};
  wanted.AgeStart = wanted.AgeEnd = 18;  // P2 has become so today
  EXPECT_THAT(List(wanted), ElementsAre("P2"));
  EXPECT_EQ(list_.PatientRecordInfoList[0].Age, 18);
  // The largest integer means no upper limit, so computing a birth date from it must not overflow.
  wanted.AgeEnd = std::numeric_limits<int>::max();  // without a limit
  EXPECT_THAT(List(wanted), ElementsAre("P1", "P2"));
  wanted.AgeStart = wanted.AgeEnd = 17;
  EXPECT_THAT(List(wanted), IsEmpty());

  // Brings X3 into the list, which gives three pages of one patient each.
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 120");
  int last = -1;
  for (const char* patient : {"P1", "P2", "X3"}) {
    EXPECT_THAT(List({}, 1, last), ElementsAre(patient)) << "behind the last one alone";
    last = list_.PatientRecordInfoList[0].InternalPatientID;
  }
}

TEST_F(PatientSearchTest, EachPatientIsListedOnceWithAFittingEntry) {
  for (const char* allergy : {"Nuts", "Bees", "Pollen"}) {
    Execute(
        "INSERT INTO PATIENTALLERGIES (INTERNALPATIENTID, ALLERGYNAME)"
        " SELECT INTERNALPATIENTID, :NAME FROM PATIENTMODULE WHERE PATIENTID = 'P1'",
        {{"NAME", allergy}});
  }
  Execute(
      "INSERT INTO PATIENTALLERGIES (INTERNALPATIENTID, ALLERGYNAME, STATUS)"
      " SELECT INTERNALPATIENTID, 'Dust', 'I' FROM PATIENTMODULE WHERE PATIENTID = 'P1'");
  Execute(
      "INSERT INTO PATIENTALLERGIES (INTERNALPATIENTID, ALLERGYNOTES)"
      " SELECT INTERNALPATIENTID, 'Hives' FROM PATIENTMODULE WHERE PATIENTID = 'P1'");
  TPatientListQueryInfo wanted;
  wanted.Option = TPatientListOptionType::plotAllergies;
  // The list is sorted by allergy, with P2 first for having none. P1 appears once despite several
  // entries, with Bees as the first name in the alphabet; the entry that has only a note doesn't
  // displace it.
  EXPECT_THAT(List(wanted), ElementsAre("P2", "P1"));
  EXPECT_EQ(list_.PatientRecordInfoList[1].Allergy, "Bees");
  EXPECT_THAT(List(wanted, 1), ElementsAre("P2"));
  EXPECT_FALSE(list_.HaveAllRecordsBeenReceived);
  // P1 was added before P2 but follows it here. The next page thus has to continue in the order of
  // the allergies, not in that of the patients' internal IDs.
  EXPECT_THAT(List(wanted, 1, list_.PatientRecordInfoList[0].InternalPatientID), ElementsAre("P1"));
  EXPECT_TRUE(list_.HaveAllRecordsBeenReceived);

  // The backslash separates alternatives, of which one has to fit, in capitals or not. The entry
  // shown is the one that fits, Nuts, and no longer the alphabetically first, Bees.
  wanted.Allergy = "Dust\\NUTS";
  EXPECT_THAT(List(wanted), ElementsAre("P1"));
  EXPECT_EQ(list_.PatientRecordInfoList[0].Allergy, "Nuts");
  wanted.Allergy = "Dust";
  EXPECT_THAT(List(wanted), IsEmpty());
}

TEST_F(PatientSearchTest, AnAllergyWithoutANameHidesNoOther) {
  // One entry with a name, one with just a note and one with neither. The empty texts are stored
  // as nulls, and in SQL joining a null to a text makes the whole result null, which would lose
  // the other allergies.
  for (const auto& [name, note] : {std::pair{"Nuts", ""}, {"", "Hives from iodine"}, {"", ""}}) {
    Execute(
        "INSERT INTO PATIENTALLERGIES (INTERNALPATIENTID, ALLERGYNAME, ALLERGYNOTES)"
        " SELECT INTERNALPATIENTID, NULLIF(:NAME, ''), NULLIF(:NOTE, '') FROM PATIENTMODULE"
        " WHERE PATIENTID = 'P1'",
        {{"NAME", name}, {"NOTE", note}});
  }
  TPatientSearchRequest request;
  request.PatientQueryInfo->PatientID = "P1";
  EXPECT_THAT(Find(request), ElementsAre("P1"));
  EXPECT_EQ(response_.PatientSourceInfoList[0].Allergies, "Nuts, Hives from iodine");
}

TEST_F(PatientSearchTest, ProblemsMedicationsAndResultsAreSearchedToo) {
  Execute(
      "INSERT INTO PROBCODES (PROBCODEID, PROBCODENAME, DESCRIPTION) VALUES (9001, 'J45', "
      "'Asthma')");
  // The tail shared by the statements below, which turns the patient number into the internal ID.
  const std::string patient = " FROM PATIENTMODULE WHERE PATIENTID = 'P1'";
  Execute(
      "INSERT INTO PATIENTPROBLEM (INTERNALPATIENTID, PROBCODEID, PROBLEMMODIFIEDDATE)"
      " SELECT INTERNALPATIENTID, 9001, '2024-01-05'" +
      patient);
  Execute(
      "INSERT INTO PATIENTMEDICATIONS (INTERNALPATIENTID, DRUGNAME, PRESCRIPTIONDATE)"
      " SELECT INTERNALPATIENTID, 'Aspirin', '2024-01-05'" +
      patient);
  Execute(
      "INSERT INTO PATIENTLABRESULT (INTERNALPATIENTID, TESTNAME, RESULTNAME, RESULTVALUE, "
      "RESULTUNIT)"
      " SELECT INTERNALPATIENTID, 'Kidney panel', 'Creatinine', 1.1, 'mg/dl'" +
      patient);
  // The table is emptied so that the test can assign its own IDs. White gets the lower ID but is
  // added second, here and for the patient, so the expected W\A shows that races come in the order
  // of these IDs, not of insertion or the alphabet.
  Execute("DELETE FROM RACE");
  Execute("INSERT INTO RACE (ID, CODE, NAME) VALUES (2, 'A', 'Asian')");
  Execute("INSERT INTO RACE (ID, CODE, NAME) VALUES (1, 'W', 'White')");
  Execute("INSERT INTO PATIENTRACE SELECT INTERNALPATIENTID, 'A'" + patient);
  Execute("INSERT INTO PATIENTRACE SELECT INTERNALPATIENTID, 'W'" + patient);

  TPatientListQueryInfo wanted;
  wanted.Option = TPatientListOptionType::plotLabResult;
  wanted.Problem = "J45";
  wanted.Medication = "ASPIRIN";
  // The start of a test's name is enough, and capitals don't matter. The criteria in this request
  // have to be met together.
  wanted.TestName = "kid";
  wanted.ResultName = "Creatinine";
  wanted.Race = "A";
  wanted.Ethnicity = "HL";
  ASSERT_THAT(List(wanted), ElementsAre("P1"));
  const TPatientRecordInfo& found = list_.PatientRecordInfoList[0];
  EXPECT_EQ(found.LabTestName, "Kidney panel");
  EXPECT_TRUE(found.LabResultValueIsValid);
  EXPECT_EQ(found.LabResultValue, 1.1);
  EXPECT_EQ(found.Race, "W\\A");

  TPatientListQueryInfo blank;
  // A test name of blanks counts as none, and the unit is then ignored too. Otherwise P2, who has
  // no results, would drop out.
  blank.TestName = " ";
  blank.ResultUnit = "mg/dl";
  EXPECT_THAT(List(blank), ElementsAre("P1", "P2")) << "a unit says nothing without a test";

  // P1 still has a study on 2024-03-01, so it is the entries of 2024-01-05 that no longer fit.
  wanted.StudyDateStart = EncodeDate(2024, 2, 1);  // what was prescribed before does not count
  EXPECT_THAT(List(wanted), IsEmpty());
}

TEST_F(PatientSearchTest, ResultsAreListedByTheNamesOfTheirTests) {
  Execute("INSERT INTO LOINC (LOINC_NUM, LONGCOMMONNAME) VALUES ('2160-0', 'Creatinine in serum')");
  // The latest result is stored second, so taking the first or the last row would not give 2.4.
  const std::pair<const char*, double> results[] = {
      {"2024-01-05", 0.9}, {"2024-02-05", 2.4}, {"2023-01-05", 1.1}};
  for (const auto& [day, value] : results) {
    Execute(
        "INSERT INTO PATIENTLABRESULT (INTERNALPATIENTID, TESTNAME, RESULTVALUE, TESTREPORTDATE)"
        " SELECT INTERNALPATIENTID, '2160-0', :RESULT, :DAY FROM PATIENTMODULE"
        " WHERE PATIENTID = 'P1'",
        {{"RESULT", value}, {"DAY", day}});
  }
  // The result is stored under its LOINC code. Both the start of the code and that of the long
  // name must find it, and the long name is shown either way.
  for (const char* test : {"creat", "2160"}) {
    TPatientListQueryInfo wanted;
    wanted.Option = TPatientListOptionType::plotLabResult;
    wanted.TestName = test;
    ASSERT_THAT(List(wanted), ElementsAre("P1")) << test;
    const TPatientRecordInfo& found = list_.PatientRecordInfoList[0];
    EXPECT_EQ(found.LabTestName, "Creatinine in serum");
    EXPECT_EQ(found.LabResultValue, 2.4) << "the latest";
    EXPECT_TRUE(found.LabResultValueIsValid);
  }
  Execute("INSERT INTO LOINC (LOINC_NUM, LONGCOMMONNAME) VALUES ('9000-0', 'Albumin in serum')");
  Execute(
      "INSERT INTO PATIENTLABRESULT (INTERNALPATIENTID, TESTNAME, RESULTVALUE, TESTREPORTDATE)"
      " SELECT INTERNALPATIENTID, '9000-0', 1, '2024-01-05' FROM PATIENTMODULE"
      " WHERE PATIENTID = 'P2'");
  TPatientListQueryInfo all;
  all.Option = TPatientListOptionType::plotLabResult;
  // By code, 2160-0 of P1 would come before 9000-0 of P2, so this order shows that the names
  // decide.
  EXPECT_THAT(List(all), ElementsAre("P2", "P1")) << "albumin before creatinine";
}

// A separate fixture, because these tests need a database without the patients above; one of them
// checks what happens when there is none at all.
class StudyLookupTest : public WorklistTest {};

TEST_F(StudyLookupTest, CountsObjectsAndFindsRecentStudies) {
  AddPatient("P1", {{"FAMILYNAME", "Smith"}});
  AddStudy(1, "P1");
  CoPatientAndStudyQueryService service(FrontEnd());
  Execute("UPDATE OR INSERT INTO STUDYDETAILCOUNT (INTERNALSTUDYID, NUMOBJECTS) VALUES (1, 12)");
  // Makes Uid(5) a former identifier of study 1, which has to lead to the same count.
  Insert("STUDYUIDHISTORY", {{"STUDYINSTANCEUID", Uid(5)}, {"INTERNALSTUDYID", 1}});
  // The counts come in the order of the request. A study that doesn't exist gets 0 instead of
  // being left out, so callers can match them by position.
  EXPECT_THAT(service.GetObjectCount({Uid(2), Uid(1), Uid(5)}), ElementsAre(0, 12, 12));
  EXPECT_THAT(service.GetObjectCount({}), IsEmpty());

  AddStudy(2, "P1", {{"STUDYDATETIME", "2023-12-01"}});
  // Study 2 is opened on days 1 and 3 and study 1 on day 2. Each study is expected once, with its
  // last access, so study 2 leads with start + 2. Study 3 was never added and is left out.
  for (const auto& [day, study] : {std::pair{1, 2}, {3, 2}, {2, 1}, {4, 3}}) {  // 3 is deleted
    Insert("STUDYACCESS", {{"STUDYINSTANCEUID", Uid(study)},
                           {"USERNAME", "admin"},
                           {"PATIENTFULLNAME", "Young"},  // before her marriage
                           {"STUDYDATETIME", "2023-12-24"},
                           {"ACCESSTIME", EncodeDate(2024, 1, day)}});
  }
  AddStudy(4, "P1");
  Insert("STUDYACCESS", {{"STUDYINSTANCEUID", Uid(4)},  // found, but not opened
                         {"USERNAME", "admin"},
                         {"ACCESSTYPE", "EMERGENCY ACCESS SEARCH"},
                         {"ACCESSTIME", EncodeDate(2024, 1, 2)}});
  const TDateTime start = EncodeDate(2024, 1, 1);
  // A booked appointment takes precedence over the study's own time. Study 2 has none and reports
  // its study date, taken from the study and not from the outdated access entry.
  Insert("APPOINTMENTS", {{"INTERNALSTUDYID", 1}, {"RESOURCEID", 1}, {"STARTTIME", start + 9}});
  const auto recent = service.FindRecentStudy("admin", start, start + 5, 5);
  ASSERT_EQ(recent.size(), 2u);
  EXPECT_EQ(recent[0].StudyInstanceUID, Uid(2));
  EXPECT_EQ(recent[0].AccessTime, start + 2);
  EXPECT_EQ(recent[0].PatientFullName, "Smith");
  EXPECT_EQ(recent[0].ScheduleTime, EncodeDate(2023, 12, 1));
  EXPECT_EQ(recent[1].ScheduleTime, start + 9) << "booked";
  // A range from a day to the same day covers that one day, on which only study 2 was opened.
  EXPECT_EQ(service.FindRecentStudy("admin", start, start, 5).size(), 1u);
  Execute("UPDATE STUDYACCESS SET ACCESSTIME = DATEADD(9 HOUR TO ACCESSTIME)");
  EXPECT_EQ(service.FindRecentStudy("admin", start, start, 5).size(), 1u) << "all of that day";
  EXPECT_EQ(service.FindRecentStudy("admin", start, start + 5, 1).size(), 1u);
  // An empty user name, an end before the start and a limit of zero are rejected with an
  // exception, not answered with an empty list.
  EXPECT_THROW(service.FindRecentStudy("", start, start, 1), EPatientAndStudyQuery);
  EXPECT_THROW(service.FindRecentStudy("admin", start, start - 1, 1), EPatientAndStudyQuery);
  EXPECT_THROW(service.FindRecentStudy("admin", start, start, 0), EPatientAndStudyQuery);

  AddUser("reader");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4, STATUSEND = 150 WHERE GROUPNAME = 'reader'");
  Execute("UPDATE STUDYACCESS SET USERNAME = 'reader'");
  AddPatient("P9");
  // Status 180 lies beyond the reader's limit of 150. With a limit of one record, study 1 must
  // still be returned, so studies the user may not see have to be removed before the limit is
  // applied.
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 180, PATIENTID = 'P9' WHERE INTERNALSTUDYID = 2");
  const auto left =
      CoPatientAndStudyQueryService(LogIn("reader")).FindRecentStudy("reader", start, start + 5, 1);
  ASSERT_EQ(left.size(), 1u) << "the latest one is signed by now";
  EXPECT_EQ(left[0].StudyInstanceUID, Uid(1));
}

TEST_F(StudyLookupTest, AStudyStaysRecentWhenItIsMergedWithAnother) {
  AddPatient("P1");
  for (const int study : {1, 2, 3}) {
    AddStudy(study, "P1");
    Execute("EXECUTE PROCEDURE LOGIMAGESACCESS('" + Uid(study) + "', 'admin')");
  }
  Execute("EXECUTE PROCEDURE MERGESTUDIES('" + Uid(2) + "', '" + Uid(1) + "', 'tech')");
  // Moves the access to study 1 itself out of the range searched. The study can then be recent
  // only through the access to study 2, which was merged into it.
  Execute("UPDATE STUDYACCESS SET ACCESSTIME = '2024-01-01' WHERE STUDYINSTANCEUID = '" + Uid(1) +
          "'");
  // One minute later than the rest, so that study 3 reliably comes first.
  Execute(
      "UPDATE STUDYACCESS SET ACCESSTIME = DATEADD(1 MINUTE TO ACCESSTIME)"
      " WHERE STUDYINSTANCEUID = '" +
      Uid(3) + "'");
  const auto recent =
      CoPatientAndStudyQueryService(FrontEnd()).FindRecentStudy("admin", Now() - 1, Now() + 1, 5);
  ASSERT_EQ(recent.size(), 2u);
  EXPECT_EQ(recent[1].StudyInstanceUID, Uid(1)) << "opened as the other one";
}

TEST_F(StudyLookupTest, ADatabaseOfOnePatientOpensWithTheLatestStudy) {
  // Left without values on purpose: the service sets them even when it returns false, to -1 for
  // the patient and an empty text for the study.
  int patient, group;
  std::string study;
  const auto open = [&] {
    return CoPatientAndStudyQueryService(FrontEnd())
        .GetMostRecentStudyForSinglePatientDB(patient, study, group);
  };
  EXPECT_FALSE(open());
  EXPECT_EQ(patient, -1);
  AddPatient("P1");
  // The study added first has the later date, so the latest is determined by date, not by number.
  AddStudy(1, "P1", {{"STUDYDATETIME", "2024-02-01"}});
  AddStudy(2, "P1", {{"STUDYDATETIME", "2024-01-01"}});
  EXPECT_TRUE(open());
  EXPECT_EQ(study, Uid(1));
  EXPECT_EQ(group, 0);
  AddPatient("P2");
  AddStudy(3, "P2");
  EXPECT_FALSE(open());
  // The identifier from the successful call before must not remain.
  EXPECT_EQ(study, "");

  // P2 stays in the database without a study. Only patients with studies count, so P1 is the
  // single one again.
  Execute("DELETE FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 3");
  AddUser("reader");
  CoPatientAndStudyQueryService reader(LogIn("reader"));
  EXPECT_TRUE(reader.GetMostRecentStudyForSinglePatientDB(patient, study, group));
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'reader'");
  EXPECT_FALSE(reader.GetMostRecentStudyForSinglePatientDB(patient, study, group));
  EXPECT_EQ(study, "") << "the patient is somebody else's";
}

TEST_F(StudyLookupTest, AStudyIsFoundByItsPatientAndLinkedOnes) {
  AddPatient("P1", {{"FAMILYNAME", "Smith"}});
  AddPatient("P2");
  AddPatient("P3");
  AddStudy(1, "P1", {{"PRIORITY", 5}});
  // Puts P1 and P2 under the same link, which lets P2's number find a study of P1. P3 has no link
  // and gets -1 for both IDs rather than an exception.
  Execute(
      "INSERT INTO LINKEDPATIENT (LINKID, INTERNALPATIENTID)"
      " SELECT 1, INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID IN ('P1', 'P2')");
  CoStudyQueryService service(FrontEnd());
  EXPECT_EQ(service.GetStudy("P1", Uid(1)).PatientName, "Smith");
  EXPECT_EQ(service.GetStudy("P2", Uid(1)).InternalStudyID, 1);
  // Neither date was entered, and each has its own mark for that: kNoDate for the birth date and 0
  // for the study.
  EXPECT_EQ(service.GetStudy("P2", Uid(1)).BirthDate, kNoDate);
  EXPECT_EQ(service.GetStudy("P2", Uid(1)).StudyDateTime, 0);
  EXPECT_EQ(service.GetStudy("P3", Uid(1)).InternalStudyID, -1);
  EXPECT_EQ(service.GetStudy("P3", Uid(1)).InternalPatientID, -1);
  // The test changes nothing but the number itself, so the database has to remember the former one
  // on its own.
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'P9' WHERE PATIENTID = 'P1'");
  EXPECT_EQ(service.GetStudy("P1", Uid(1)).PatientID, "P9") << "a link in an earlier report";
}

}  // namespace
}  // namespace station
