/*
 * Checks what the searches behind pick lists return for physicians, facilities, codes, study types
 * and patients. A test puts rows into the database, directly or through helpers, calls a service
 * as a logged-in user and compares one field of the returned records with an expected list. As
 * most comparisons go through In and ElementsAre, they fix the order of the records as well as
 * their choice. Rows and settings add up within a test, so later expectations depend on the
 * statements before them, and moving a block can change its result.
 */
#include <gmock/gmock.h>

#include "contract/patient_registration_info_service.h"
#include "contract/ris_patient_order_info_service.h"
#include "contract/ris_study_info_service.h"
#include "contract/template_manager_service.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "host/config_viewer.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;
using testing::SizeIs;

using Names = std::vector<std::string>;

class PickListsTest : public WorklistTest {
 protected:
  // R is deduced from the member pointer alone, so one helper serves lists of any record type. The
  // order of the list is kept, which lets the callers check sorting too.
  template <class List, class R>
  static Names In(const List& list, std::string R::*member) {
    Names names;
    for (const R& record : list) names.push_back(record.*member);
    return names;
  }

  // GoogleTest builds a new fixture for each test, so both logins are made afresh, after the base
  // class has been constructed and before the test body runs.
  CoRISStudyInfoService forms_{LogIn(TestDatabase::kAdministrator)};
  CoRISPatientOrderInfoService orders_{LogIn(TestDatabase::kAdministrator)};
};

TEST_F(PickListsTest, PhysiciansAreFoundByNameRoleFacilityAndIssuer) {
  for (const char* name : {"North", "South"}) {
    Insert("FACILITIES", {{"FACILITYNAME", name}, {"REFERRING", "Y"}});
  }
  // North gets CITY and South gets WEST. The issuer cases below depend on this split.
  Execute("UPDATE FACILITIES SET ISSUEROFPATIENTID = IIF(FACILITYNAME = 'North', 'CITY', 'WEST')");
  // The rows differ in one respect each: u3 matches "Smith" only by first name and has no
  // facility, u4 has another role, smith5 matches only by login, and u6 has a comma inside the
  // last name.
  const struct {
    const char *login, *last, *first, *role;
    std::vector<const char*> facilities;
    const char* issuer;  // null: all
  } users[] = {{"u1", "Smith", "Ann", "ISREADINGPHYSICIAN", {"North"}, nullptr},
               {"u2", "Smith", "Joan", "ISREADINGPHYSICIAN", {"North", "South"}, nullptr},
               {"u3", "Jones", "Smithy", "ISREADINGPHYSICIAN", {}, "CITY"},
               {"u4", "Smith", "Tom", "ISTRANSCRIPTIONIST", {}, nullptr},
               {"smith5", "O'Brien", "Pat", "ISREFERRINGPHYSICIAN", {"North"}, nullptr},
               {"u6", "Drs. House, Wilson", "", "ISREADINGPHYSICIAN", {}, nullptr}};
  for (const auto& u : users) {
    const int id = AddUser(u.login);
    // Everybody gets an e-mail address but no fax number, which the two searches for "Pat" further
    // down tell apart.
    Execute(
        "UPDATE USERLIST SET LASTNAME = :LAST, FIRSTNAME = :FIRST, EMAIL = 'x@y' WHERE USERID ="
        " :ID",
        {{"LAST", u.last}, {"FIRST", u.first}, {"ID", id}});
    // A column name can't be a bound parameter, so it is joined into the statement. It comes from
    // the table above. The role and the group are looked up by the login, so each user's flags can
    // be set alone.
    Execute("UPDATE ROLELIST SET " + std::string(u.role) + " = 'Y' WHERE ROLENAME = :NAME",
            {{"NAME", u.login}});
    // Without a row here the group isn't tied to an issuer. Only u3 gets one, for CITY.
    if (u.issuer) {
      Execute(
          "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
          " SELECT GROUPID, :ISSUER FROM GROUPLIST WHERE GROUPNAME = :NAME",
          {{"ISSUER", u.issuer}, {"NAME", u.login}});
    }
    for (const char* facility : u.facilities) {
      Execute(
          "INSERT INTO USERTOFACILITYMAP (INTERNALUSERID, INTERNALFACILITYID)"
          " SELECT :ID, INTERNALFACILITYID FROM FACILITIES WHERE FACILITYNAME = :NAME",
          {{"ID", id}, {"NAME", facility}});
    }
  }
  Execute(
      "UPDATE USERLIST SET MIDDLENAME = 'Lee', NAMESUFFIX = 'MD', NAMEPREFIX = 'Dr.'"
      " WHERE FIRSTNAME = 'Joan'");
  const struct {
    // A caret or a comma parts last from first name, case is ignored and % stands for any
    // characters, so "Smith, J%n" finds Joan. A plain word is tried on last name, first name and
    // login. The whole text is also tried as a last name, or "drs. house, w" would miss u6. Blank
    // text finds nobody, and quotes are ordinary characters.
    const char* text;
    // A person must belong to all the facilities, and a repeated name counts once: North and South
    // leave u2, North twice leaves u1 and u2. Issuers work alike: CITY keeps u3, CITY with WEST
    // drops u3. For STATION-1 the results follow the facility's issuer instead: u3 stays for
    // North, which has CITY, and goes for South, which has WEST.
    StringArray facilities, issuers;
    // True also lets in people who have no facility at all. For North and South this adds u3 but
    // not u1, who has a facility, just not both.
    bool also_without;
    // Sorted by last name, then first name: Jones (u3), Smith Ann (u1), Smith Joan (u2).
    Names found;
  } cases[] = {
      {"Smith", {}, {}, true, {"u3", "u1", "u2"}},
      {"smith^jo", {}, {}, true, {"u2"}},
      {"Smith, Jo", {}, {}, true, {"u2"}},
      {"Smith, Joan Lee MD Dr.", {}, {}, true, {"u2"}},
      {"Smith, J%n", {}, {}, true, {"u2"}},
      {"^Smithy", {}, {}, true, {"u3"}},
      {"u1", {}, {}, true, {"u1"}},
      {"drs. house, w", {}, {}, true, {"u6"}},
      {"  ", {}, {}, true, {}},
      {"Smith", {"North", "South"}, {}, false, {"u2"}},
      {"Smith", {"North", "North"}, {}, false, {"u1", "u2"}},
      {"Smith", {"North", "South"}, {}, true, {"u3", "u2"}},
      {"Smith", {}, {"CITY"}, true, {"u3", "u1", "u2"}},
      {"Smith", {}, {"CITY", "WEST"}, true, {"u1", "u2"}},
      {"Smith", {"North"}, {"STATION-1"}, true, {"u3", "u1", "u2"}},  // the patient has no ID
      {"Smith", {"South"}, {"STATION-1"}, true, {"u2"}},
      {"x' OR 'x' = 'x", {}, {}, true, {}},
  };
  for (const auto& c : cases) {
    EXPECT_THAT(In(forms_.FindReadingPhysicians(c.text, c.facilities, c.issuers, c.also_without),
                   &TRISPhysicianSummaryInfo::UserName),
                ElementsAreArray(c.found))
        << c.text;
  }
  EXPECT_EQ(forms_.FindTranscriptionists("Smith", {}, {}).size(), 1);
  // The user found has the referring role, and the apostrophe in the name is searched for like a
  // letter.
  EXPECT_EQ(forms_.FindConsultingPhysicians("O'Brien", {}, {}).size(), 1);
  // This search finds O'Brien even when the apostrophe is left out.
  EXPECT_EQ(CoTemplateManagerService(LogIn(TestDatabase::kAdministrator))
                .GetRefPhysicianListForMetaSearch("obrien, p")
                .size(),
            1);
  EXPECT_EQ(
      forms_.FindPhysicianByPhysicianQueryType("Pat", -1, TPhysicianQueryType::pqtRegisteredFax, "")
          .size(),
      0);
  EXPECT_EQ(
      forms_
          .FindPhysicianByPhysicianQueryType("Pat", -1, TPhysicianQueryType::pqtRegisteredEmail, "")
          .size(),
      1);
  // These are u1 and u2. The user smith5 is mapped to North too, but isn't a reading physician.
  EXPECT_EQ(
      forms_.GetUserFacilityMapForFacility("North", "CITY", TStudyPlayerType::sptReadingPhysician)
          .size(),
      2);

  // Facilities where the person can have the role.
  using enum TStudyPlayerType;
  const int both = Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'u2'");
  const auto facilities = [&](const char* text, int user, TStudyPlayerType role) {
    return In(forms_.GetInstitutionsByNameAndUserIDEx(text, user, role),
              &TFacilityInfo::FacilityName);
  };
  EXPECT_THAT(facilities("", both, sptReadingPhysician), ElementsAre("North", "South"));
  // u2 has no referring role, yet South is offered: what counts here is that the facility was
  // inserted with REFERRING set.
  EXPECT_THAT(facilities("S", both, sptReferringPhysician), ElementsAre("South"));
  EXPECT_THAT(facilities("", both, sptPerformingTechnologist), IsEmpty()) << "no images there";
  EXPECT_THAT(facilities("", both, sptTranscriptionist), IsEmpty()) << "nobody transcribes there";
  // With -1 in place of a user, a text is needed: "N" finds North, while the empty text in the
  // next check finds nothing.
  EXPECT_THAT(facilities("N", -1, sptReferringPhysician), ElementsAre("North"));
  EXPECT_THAT(facilities("", -1, sptReferringPhysician), IsEmpty());

  // Those that can get a fax, with their whole address.
  Execute(
      "UPDATE FACILITIES SET FAXNUMBER = '555', ADDRESS = '1200 North Michigan Avenue'"
      " WHERE FACILITYNAME = 'South'");
  const TFacilityInfoList by_fax =
      forms_.GetInstitutionsByFacilityQueryType("", -1, TFacilityQueryType::fqtRegisteredFax);
  // Must stop the test on failure, as the next line reads the first element.
  ASSERT_EQ(by_fax.size(), 1);
  EXPECT_EQ(by_fax[0].Address, "1200 North Michigan Avenue");

  // Forms that are open go on with the former name, and others may have the new one already.
  Execute("UPDATE FACILITIES SET FACILITYNAME = 'Central' WHERE FACILITYNAME = 'North'");
  // North no longer names a facility and is passed over. If it still had to be matched, nobody
  // could belong to both names and the list would be empty.
  EXPECT_THAT(In(forms_.FindReadingPhysicians("Smith", {"North", "Central"}, {}, false),
                 &TRISPhysicianSummaryInfo::UserName),
              ElementsAre("u1", "u2"));
}

TEST_F(PickListsTest, AdministratorsGiveAwayOnlyWhatTheyHave) {
  for (const char* name : {"East", "North", "West"}) Insert("FACILITIES", {{"FACILITYNAME", name}});
  // West gets an issuer of its own. As the group of NEW loses access to all issuers below, West is
  // not offered for that user.
  Execute("UPDATE FACILITIES SET ISSUEROFPATIENTID = 'FAR' WHERE FACILITYNAME = 'West'");
  const int chief = AddUser("CHIEF"), target = AddUser("NEW");
  Execute("UPDATE GROUPLIST SET ACCESSALLISSUERS = 'N' WHERE GROUPNAME = 'NEW'");
  // Logs in again on each call, so each check starts from the rows as they are at that moment.
  const auto offered = [&](const char* text) {
    return In(CoRISStudyInfoService(LogIn("CHIEF"))
                  .GetInstitutionsByNameForTargetUser(text, 1, target, "NEW", "NEW"),
              &TFacilitySummaryInfo::FacilityName);
  };
  EXPECT_THAT(offered(""), ElementsAre("East", "North"));
  // Until now the chief had no facility and could offer East and North. With one row in the map
  // the choice shrinks to that facility, so "E" no longer finds East.
  Insert("USERTOFACILITYMAP",
         {{"INTERNALUSERID", chief},
          {"INTERNALFACILITYID", Number("SELECT INTERNALFACILITYID FROM FACILITIES"
                                        " WHERE FACILITYNAME = 'North'")}});
  EXPECT_THAT(offered(""), ElementsAre("North"));
  EXPECT_THAT(offered("E"), IsEmpty());
}

TEST_F(PickListsTest, CodesAndStudyTypesAreFoundByTheirWords) {
  // Counts on through both loops, so procedure and diagnosis codes get different keys, from 501
  // up.
  int key = 500;
  for (const auto& [code, text, active] : {std::tuple{"71250", "CT chest without contrast", "Y"},
                                           {"07125", "X-ray of the chest", "Y"},
                                           {"71260", "Chest, old", "N"}}) {
    Insert("PROCCODES", {{"PROCCODEID", ++key},
                         {"PROCCODENAME", code},
                         {"DESCRIPTION", text},
                         {"ISACTIVE", active}});
  }
  // The first tuple fixes the type for the whole list. Its last part has to be a DbValue because
  // R05 has no sex, which a plain string couldn't express.
  for (const auto& [code, text, sex] : {std::tuple{"J45", "Asthma", DbValue("B")},
                                        {"N40", "Enlarged prostate", DbValue("M")},
                                        {"O80", "Delivery of asthma patients", DbValue("F")},
                                        {"M17.11", "Worn right knee", DbValue("B")},
                                        {"M1712", "Worn left knee", DbValue("B")},
                                        {"R05", "Cough", DbValue()}}) {
    Insert("DIAGCODES", {{"DIAGCODEID", ++key},
                         {"DIAGCODENAME", code},
                         {"DESCRIPTION", text},
                         {"SEX", sex},
                         {"INTERNALCODINGSYSTEMID", 1},
                         {"ISACTIVE", "Y"}});
  }
  const auto codes = [](const TProcAndStudyDetailSummaryListInfo& list) {
    return In(list, &TProcAndStudyDetailSummaryInfo::ProcCodeName);
  };
  // The digits may stand anywhere in the code: 07125 holds 7125 after its zero. Results are sorted
  // by code.
  EXPECT_THAT(codes(forms_.FindProcCodesWithProcCode("7125")), ElementsAre("07125", "71250"));
  // Every word must occur, with outer blanks removed: the description ends in "chest", so " chest
  // " would not match as typed. 71250 lacks "ray".
  EXPECT_THAT(codes(forms_.FindProcCodesWithProcDescription({" chest ", "ray"})),
              ElementsAre("07125"));
  EXPECT_THAT(codes(forms_.FindProcCodesWithProcCodeOrDesc({"071"})), ElementsAre("07125"));
  EXPECT_THAT(codes(forms_.FindProcCodesWithProcCodeOrDesc({})), IsEmpty());

  const auto diagnoses = [](const TDiagCodeList& list) {
    return In(list, &TDiagCodeInfo::DiagCodeName);
  };
  EXPECT_THAT(diagnoses(forms_.FindDiagCodesWithDiagDescription({"asthma"}, "", 1)),
              ElementsAre("J45", "O80"));
  // O80 is for F and drops out for M, while J45 with B fits either. An empty sex, as in the check
  // before, filters nothing.
  EXPECT_THAT(diagnoses(forms_.FindDiagCodesWithDiagDescription({"asthma"}, "M", 1)),
              ElementsAre("J45"));
  EXPECT_THAT(diagnoses(forms_.FindDiagCodesWithDiagCode("j4", "F", 1)), ElementsAre("J45"));
  // Dots are ignored in the typed text and in the stored code, so both spellings find M17.11 as
  // well as M1712.
  for (const char* const typed : {"m17.1", "M171"}) {
    EXPECT_THAT(diagnoses(forms_.FindDiagCodesWithDiagCode(typed, "F", 1)),
                ElementsAre("M17.11", "M1712"));
  }
  EXPECT_THAT(diagnoses(forms_.FindDiagCodesWithDiagCode("N4", "F", 1)), IsEmpty());
  // A code without a sex fits every patient.
  EXPECT_THAT(diagnoses(forms_.FindDiagCodesWithDiagCode("R05", "F", 1)), ElementsAre("R05"));
  // All the codes were inserted with coding system 1, so system 2 has none.
  EXPECT_THAT(diagnoses(forms_.FindDiagCodesWithDiagCode("N4", "", 2)), IsEmpty());
  EXPECT_THAT(diagnoses(forms_.FindDiagCodesWithDiagCodeOrDesc({"", "asthma"}, "", 1)), IsEmpty());

  // With this setting on, a description must start with the first word and the others don't count:
  // " ct " finds 71250 although "ray" isn't in it. The reference leads to the shared
  // configuration, so the value holds until it is set back below.
  IZRBoolean& from_beginning = ViewerConfiguration().System().UseStartingWithProcAndDiagCodeQuery;
  from_beginning.SetValue(true);
  EXPECT_THAT(codes(forms_.FindProcCodesWithProcDescription({" ct ", "ray"})),
              ElementsAre("71250"));
  EXPECT_THAT(codes(forms_.FindProcCodesWithProcDescription({"", "CT"})), IsEmpty());
  EXPECT_THAT(codes(forms_.FindProcCodesWithProcCodeOrDesc({"", "CT"})), IsEmpty());
  // Here the empty first word is passed over, unlike in the procedure searches above. O80 is
  // missing because its description only contains "asthma" further on.
  EXPECT_THAT(diagnoses(forms_.FindDiagCodesWithDiagDescription({"", "asthma"}, "", 1)),
              ElementsAre("J45"));
  from_beginning.SetValue(false);

  const int ct = Number("SELECT MODALITYID FROM MODALITIES WHERE MODALITYNAME = 'CT'");
  for (const auto& [id, code, text, modality] : {std::tuple{1, "CHEST1", "Lungs", DbValue(ct)},
                                                 {2, "CT2", "CT of the chest", DbValue(ct)},
                                                 {3, "ANY", "Chest, any", DbValue()}}) {
    Insert("STUDYTYPES", {{"INTERNALSTUDYTYPEID", id},
                          {"STUDYTYPECODE", code},
                          {"DESCRIPTION", text},
                          {"MODALITYID", modality},
                          {"ISACTIVE", "Y"}});
  }
  // Matches by code come first, then those by description. ANY has no modality and so fits CT, and
  // also MR below.
  EXPECT_THAT(In(forms_.FindStudyTypes("CHEST", {"CT"}, "", 0), &TStudyTypeInfo::StudyTypeCode),
              ElementsAre("CHEST1", "ANY", "CT2"));
  EXPECT_THAT(In(forms_.FindStudyTypes("an", {}, "", 0), &TStudyTypeInfo::StudyTypeCode),
              ElementsAre("ANY"));
  EXPECT_THAT(forms_.FindStudyTypes("\"", {}, "", 0), IsEmpty()) << "the first of a quoted text";
  EXPECT_THAT(In(forms_.FindStudyTypes("CHEST", {"MR"}, "", 0), &TStudyTypeInfo::StudyTypeCode),
              ElementsAre("ANY"));
  // Given one empty modality name, this service returns the two types that have a modality and not
  // ANY.
  EXPECT_THAT(In(orders_.GetStudyTypesWithCodeOrDescription("chest", {""}),
                 &TRISStudyTypeSummaryInfo::StudyTypeCode),
              ElementsAre("CHEST1", "CT2"));

  Execute(
      "UPDATE STUDYTYPES SET LATERALITYID ="
      " (SELECT LATERALITYID FROM LATERALITIES WHERE LATERALITYNAME = 'LEFT')"
      " WHERE STUDYTYPECODE = 'CT2'");
  // A type without laterality fits both sides, so CHEST1 and ANY count each time, and CT2 only for
  // the left, whether given as LEFT or L.
  for (const auto& [laterality, found] : {std::pair("LEFT", 3), {"L", 3}, {"R", 2}}) {
    EXPECT_THAT(forms_.FindStudyTypes("CHEST", {}, laterality, 0), SizeIs(found)) << laterality;
  }

  Insert("STUDYTYPES",
         {{"INTERNALSTUDYTYPEID", 4}, {"STUDYTYPECODE", "chest0"}, {"ISACTIVE", "Y"}});
  IZRInteger& limit = ViewerConfiguration().System().MetaSearchMaxRecordNumber;
  // The limit applies to code matches and description matches separately. With 1, chest0 comes
  // before CHEST1 among the codes and ANY before CT2 among the descriptions, so two records
  // return.
  limit.SetValue(1);
  EXPECT_THAT(In(forms_.FindStudyTypes("CHEST", {}, "", 0), &TStudyTypeInfo::StudyTypeCode),
              ElementsAre("chest0", "ANY"))
      << "as many of either kind";
  limit.SetValue(100);
}

TEST_F(PickListsTest, PatientsAreFoundByWhateverSomebodyTypes) {
  using enum TPatientMatchCriteria;
  // The values overlap, so that one text can hit several fields: 555 starts the third patient's ID
  // and SSN and is also the first one's phone number.
  const struct {
    const char *id, *last, *first, *middle, *phone, *ssn, *birth;
  } patients[] = {{"A1", "Müller", "Jo", "", "555", "901", "1950-01-31"},
                  {"A2", "Jones", "Muriel", "Ann", "556", "902-45-6789", "1960-01-31"},
                  {"555X", "Smith", "Jo", "", "(557", "555", "1970-01-31"}};
  for (const auto& p : patients) {
    AddPatient(p.id, {{"FAMILYNAME", p.last},
                      {"GIVENNAME", p.first},
                      {"MIDDLENAME", p.middle},
                      {"NAMEPREFIX", "Dr."},
                      {"HOMEPHONE", p.phone},
                      {"SSN", p.ssn},
                      {"BIRTHDATE", p.birth}});
  }
  Execute(
      "INSERT INTO PATIENTIDHISTORY (INTERNALPATIENTID, PATIENTID)"
      " SELECT INTERNALPATIENTID, 'H77' FROM PATIENTMODULE WHERE PATIENTID = 'A1'");
  const struct {
    const char* text;
    Names found;
    // How the first record was matched. Records found by ID come before those found by phone: 555
    // gives 555X, then A1.
    TPatientMatchCriteria first_by;
  } cases[] = {
      {"mu", {"A1", "A2"}, pmcLastNameFirstName},
      {"muller^jo", {"A1"}, pmcLastNameFirstName},
      {"^Jo", {"A1", "555X"}, pmcLastNameFirstName},
      {"Jones, Muriel Ann Dr.", {"A2"}, pmcLastNameFirstName},
      {"Jones, M%l", {"A2"}, pmcLastNameFirstName},
      {"Smith, Jo Dr.", {"555X"}, pmcLastNameFirstName},
      {"a2", {"A2"}, pmcPatientID},
      {"h77", {"A1"}, pmcPatientID},  // of a registration that was merged
      {"555", {"555X", "A1"}, pmcPatientID},
      {"902", {"A2"}, pmcSSN},
      {"902456789", {"A2"}, pmcSSN},
      {"556", {"A2"}, pmcHomePhone},
      {"(55)6", {"A2"}, pmcHomePhone},
      {"55-7", {"555X"}, pmcHomePhone},
      {"(55)\u00A07", {"555X"}, pmcHomePhone},  // copied from a letter
      {"902\u201145\u20116789", {"A2"}, pmcSSN},
      {"(", {"555X"}, pmcHomePhone},
      {"1/31/1950", {"A1"}, pmcBirthDate},
      {"1/31/1950 8:15", {"A1"}, pmcBirthDate},
      {" ", {}, pmcPatientID},
  };
  constexpr int kAmericanEnglish = 1033;
  for (const auto& c : cases) {
    const TPatientSummaryInfoList found = orders_.GetPatientsSimple(c.text, "", kAmericanEnglish);
    EXPECT_THAT(In(found, &TPatientSummaryInfo::PatientID), ElementsAreArray(c.found)) << c.text;
    // The blank text finds nobody, so there is no first record to look at and its criterion in the
    // table is never compared.
    if (!found.empty()) {
      EXPECT_EQ(found[0].MatchedCriteria, c.first_by) << c.text;
    }
  }
  AddPatient("N1", {{"FAMILYNAME", "Nash"}, {"GIVENNAME", "Zoe"}});
  AddPatient("N2", {{"FAMILYNAME", "NASH"}, {"GIVENNAME", "Élise"}});
  AddPatient("N3", {{"FAMILYNAME", "Nash"}, {"GIVENNAME", "Frank"}});
  // Nash and NASH count as the same name, so first names decide: Élise, Frank, Zoe, with the
  // accent ignored.
  EXPECT_THAT(
      In(orders_.GetPatientsSimple("nash", "", kAmericanEnglish), &TPatientSummaryInfo::PatientID),
      ElementsAre("N2", "N3", "N1"));
  Execute("UPDATE PATIENTMODULE SET FAMILYNAME = 'Reed' WHERE PATIENTID = 'N3'");  // by marriage
  // Somebody else's, by mistake.
  AddPatient("N4", {{"FAMILYNAME", "Nash"}, {"GIVENNAME", "Frank"}});
  Execute("UPDATE PATIENTMODULE SET FAMILYNAME = 'Lee', GIVENNAME = 'Ann' WHERE PATIENTID = 'N4'");
  // N3 is still found by the former last name because the first name is unchanged. N4 was once
  // Nash, Frank too, but both names have been replaced.
  EXPECT_THAT(In(orders_.GetPatientsSimple("Nash, Frank", "", kAmericanEnglish),
                 &TPatientSummaryInfo::PatientID),
              ElementsAre("N3"));
  // A birth date can't lie in the future, so the short year must be read as the past century. If
  // tomorrow were 3/5/31 in 2031, the patient would be born in 1931. Tomorrow is the nearest day
  // for which this matters.
  const TDateTime tomorrow = Now() + 1;  // a hundred years ago, typed with two digits for the year
  AddPatient("OLD", {{"BIRTHDATE", std::to_string(DecodeDateTime(tomorrow).year - 100) +
                                       FormatDateTime("-mm-dd", tomorrow)}});
  // The quotes inside the format keep the slashes as they are, whatever date separator is set.
  EXPECT_THAT(In(orders_.GetPatientsSimple(FormatDateTime("m\"/\"d\"/\"yy", tomorrow), "",
                                           kAmericanEnglish),
                 &TPatientSummaryInfo::PatientID),
              ElementsAre("OLD"));
  constexpr int kUsersOwn = 1024;
  // ZRDateToStr writes the date and the search reads it back, so no particular order of day and
  // month is assumed. The patient is A1.
  EXPECT_THAT(orders_.GetPatientsSimple(ZRDateToStr(EncodeDate(1950, 1, 31)), "", kUsersOwn),
              SizeIs(1));
  EXPECT_THAT(orders_.GetPatientsSimple(std::string(5000, 'm'), "", kAmericanEnglish), IsEmpty())
      << "a pasted page";

  // A user whose group sees the patients of some issuers finds no others.
  AddUser("CLERK");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4 WHERE GROUPNAME = 'CLERK'");
  Execute(
      "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
      " SELECT GROUPID, 'WEST' FROM GROUPLIST WHERE GROUPNAME = 'CLERK'");
  // Logs in after the group has been restricted to WEST, so the session starts with that limit. It
  // holds for the search by text and for the one by patient ID.
  CoRISPatientOrderInfoService clerk(LogIn("CLERK"));
  EXPECT_TRUE(clerk.GetPatientsSimple("mu", "", 0).empty());
  EXPECT_TRUE(clerk.GetPatients({}, "A1", "", 0).empty());

  // Users who see only their own studies find others' patients when they order for them.
  const int physician_id = AddUser("CUDDY");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'CUDDY'");
  AddStudy(1, "A2");
  // Makes the study of A2 one of this user's own, which is why A2 is visible before the right to
  // order is given.
  Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", 1}, {"PLAYERTYPE", 1}, {"USERID", physician_id}});
  // Both services used below share this session.
  const ServiceConnection session = LogIn("CUDDY");
  CoRISPatientOrderInfoService physician(session);
  // Called before and after the role changes, with the same text, so that only the right to order
  // can make the difference.
  const auto found = [&] {
    return In(physician.GetPatientsSimple("mu", "", 0), &TPatientSummaryInfo::PatientID);
  };
  const int other = Number("SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'A1'");
  Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", other}, {"ALLERGYNAME", "Iodine"}});
  EXPECT_THAT(found(), ElementsAre("A2"));
  EXPECT_THAT(physician.GetPatientAllergies(other), IsEmpty());
  // The session stays open, so the new right has to take effect without another login. It opens
  // the search, the allergies of A1 and the patient summary.
  Execute("UPDATE ROLELIST SET CANMAKENEWORDER = 'Y' WHERE ROLENAME = 'CUDDY'");
  EXPECT_THAT(found(), ElementsAre("A1", "A2"));
  EXPECT_THAT(physician.GetPatientAllergies(other), SizeIs(1));
  EXPECT_THAT(
      CoPatientRegistrationInfoService(session).GetPatientSummaryInfo(other).PatientAllergyList,
      SizeIs(1));
}

}  // namespace
}  // namespace station
