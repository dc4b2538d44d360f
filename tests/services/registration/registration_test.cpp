/*
 * Exercises the registration desk through its service, with one or several logged-in connections
 * that read, change and save the same patients. Save sends a form and puts the station's answer
 * into the same object, so a second Save goes on from there; a test that needs an outdated form
 * keeps a copy. Most of the rules concern what happens between opening a form and saving it: the
 * station refuses it, or keeps what others have entered and takes over what the user has changed.
 * Further tests cover arrivals whose ID or name is already known, merges of two registrations, and
 * what restricted users can reach.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <functional>

#include "contract/employer_info_service.h"
#include "contract/insured_coverage_info_service.h"
#include "contract/patient_registration_info_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/ris_patient_lab_result_service.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "host/config_viewer.h"
#include "services/base/same_record.h"
#include "tests/services/during_change.h"
#include "tests/services/worklist/worklist_test.h"
#include "tests/support/at_once.h"
#include "tests/support/each.h"

namespace station {
namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

using Patient = TPatientRegistrationInfo;

class RegistrationTest : public WorklistTest {
 protected:
  RegistrationTest() {
    AddUser("CLERK");
    // Has no WHERE, so it covers the roles that exist by now. The clerk must be added before it,
    // and a test that adds another user sets that role's rights itself.
    Execute("UPDATE ROLELIST SET CANUPDATEPATIENTINFO = 'Y', CANCREATENEWPATIENT = 'Y'");
  }

  // A key above zero means an update, anything else a new registration. The form is copied first,
  // because patient is both what is sent and where the result goes. Success has an empty
  // ErrorMessage and the ErrorCode 0.
  static TDBPostResultInfo Save(const ServiceConnection& desk, Patient& patient) {
    CoPatientRegistrationInfoService service(desk);
    const Patient form = patient;
    return form.InternalPatientID > 0 ? service.UpdatePatientRegistration(form, "", "", patient, {})
                                      : service.AddPatientRegistration(form, "", "", patient);
  }
  // Saves a user's form, has a colleague change the allergies, and adds one in the open form.
  template <class Change>
  void AddEggsBesideColleague(Patient& mine, Change change) {
    // The patient must have the ID P1, since the payer is changed by that ID below. The checks end
    // just this helper when they fail, not the test that calls it.
    ASSERT_EQ(Save(admin_, mine).ErrorMessage, "");
    const ServiceConnection clerk = LogIn("CLERK");
    Patient theirs =
        CoPatientRegistrationInfoService(clerk).GetPatientRegistration(mine.InternalPatientID);
    change(theirs.PatientAllergyList);
    ASSERT_EQ(Save(clerk, theirs).ErrorMessage, "");
    // Beside the form, which may be saved since.
    desk_.UpdateFinancialType("P1", mine.FinancialTypeID == 1 ? 2 : 1);
    // This form is older than the clerk's change. It isn't refused, because the change of payer
    // made the same desk the last one to change the patient. The station therefore has to combine
    // the two lists of allergies.
    mine.PatientAllergyList.Add().AllergyName = "Eggs";
    ASSERT_EQ(Save(admin_, mine).ErrorMessage, "");
  }

  // Declared before desk_, which is built from it.
  const ServiceConnection admin_ = LogIn(TestDatabase::kAdministrator);
  CoPatientRegistrationInfoService desk_{admin_};
};

TEST_F(RegistrationTest, AFormComesBackAsItWasFilledIn) {
  CoEmployerInfoService employers(admin_);
  TEmployerInfo employer;
  employer.EmployerName = "Mill";
  employer.Country = "The Federal Republic";
  ASSERT_EQ(employers.AddEmployer(employer, employer).ErrorMessage, "");
  // The blank at the end is ignored and the beginning of the name is enough.
  EXPECT_EQ(employers.FindEmployers("Mi ")[0].ID, employer.EmployerID);
  EXPECT_EQ(employers.GetEmployer(employer.EmployerID).Country, "Federal Republic");
  EXPECT_EQ(employers.GetEmployer(999).EmployerID, -1);

  Patient patient;
  patient.LastName = "Smith";
  patient.Sex = "female";
  patient.Language = "German";
  // A mixture of codes and a name. It comes back as the two codes in ascending order, without the
  // name.
  patient.Race = "2106-3\\Asian or Pacific Islander\\2028-9";
  // With SELF the guarantor is the patient, so Jones gives way to Smith.
  patient.GuarantorPatientRelation = "SELF";
  patient.GuarantorLastName = "Jones";
  patient.InternalEmployerID = employer.EmployerID;
  // Cut to 24 characters when it is stored, just as the emergency contact's 70 are cut to 64.
  patient.ContactCity = "Llanfairpwllgwyngyllgogerychwyrndrobwll";
  patient.EmergencyLastName = std::string(70, 'x');
  // An unknown financial type is refused, while -1 stands for none. The refusal leaves the form
  // without a key, so the next Save registers the patient.
  patient.FinancialTypeID = 4711;
  EXPECT_THAT(Save(admin_, patient).ErrorMessage, testing::HasSubstr("financial type"));
  patient.FinancialTypeID = -1;
  patient.PatientAllergyList.Add().ExternalAllergyID = "RX-7";
  ASSERT_EQ(Save(admin_, patient).ErrorMessage, "");
  EXPECT_EQ(patient.PatientAllergyList[0].ExternalAllergyID, "RX-7");
  EXPECT_EQ(patient.Language, "German");
  const Patient read = desk_.GetPatientRegistration(patient.InternalPatientID);
  EXPECT_NE(read.PatientID, "") << "the station makes one";
  EXPECT_EQ(read.Sex, "F");
  EXPECT_EQ(read.Language, "German");
  EXPECT_EQ(read.Race, "2028-9\\2106-3");
  EXPECT_EQ(read.GuarantorLastName, "Smith");
  EXPECT_EQ(read.EmployerName, "Mill");
  EXPECT_EQ(read.FinancialTypeID, -1);
  EXPECT_EQ(read.BirthDate, kNoDate);
  EXPECT_EQ(read.ContactCity, "Llanfairpwllgwyngyllgoge");
  EXPECT_EQ(read.EmergencyLastName.size(), 64) << "a newcomer isn't refused for it";
  // The table has the code, though the form shows the language's name.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE WHERE LANGUAGE = 'de'"), 1);
  Patient again;
  int conflict;
  desk_.AutoDetectPatientConflict(read, "", "", again, 0, conflict);
  EXPECT_EQ(again.InternalPatientID, read.InternalPatientID);
  EXPECT_EQ(again.Language, "German");
  // With this setting off, the form shows the stored code instead of the name.
  Insert(
      "CONFIG",
      {{"USERNAME", "SYSTEM"}, {"ITEM", "Allow Editing of Patient Language"}, {"BOOLVALUE", "N"}});
  EXPECT_EQ(desk_.GetPatientRegistration(patient.InternalPatientID).Language, "de");

  // An update with a first name that is too long is refused as a whole. The emptied race, valid by
  // itself, isn't stored either.
  patient.Race = "";
  patient.FirstName = std::string(70, 'x');
  EXPECT_NE(Save(admin_, patient).ErrorMessage, "") << "too long";
  EXPECT_EQ(desk_.GetPatientRegistration(read.InternalPatientID).Race, read.Race);
  // A blank number must not find somebody who has none.
  EXPECT_EQ(desk_.GetPatientRegistrationBySSN(" ").InternalPatientID, -1);

  // A look at the form doesn't keep devices from correcting the patient.
  Execute("UPDATE PATIENTMODULE SET HL7UPDATED = 'N'");
  Patient form;
  TInsuredCoverageSummaryList coverages;
  TFinancialTypeInfoArray types;
  desk_.GetPatientRegAndInsuredCoverageSummary(read.InternalPatientID, "NORTH", {}, form, coverages,
                                               types);
  // Saving a form without a real change leaves the version and HL7UPDATED alone. The employer's
  // name doesn't count as a change, since it belongs to the employer's key. The new city does, and
  // sets the mark to Y.
  const int version = form.PatientVersion;
  form.EmployerName = "";  // which the form only shows
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  EXPECT_EQ(form.PatientVersion, version);
  form.ContactCity = "Rome";
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE WHERE HL7UPDATED = 'Y'"), 1);
}

TEST_F(RegistrationTest, OfSeveralWhoEditAPatientOneSavesAndTheOthersLearnIt) {
  Patient patient;
  patient.LastName = "Smith";
  patient.PatientAllergyList.Add().AllergyName = "Penicillin";
  ASSERT_EQ(Save(admin_, patient).ErrorMessage, "");
  Insert(
      "PATIENTALLERGIES",
      {{"INTERNALPATIENTID", patient.InternalPatientID}, {"ALLERGYNAME", "Nuts"}, {"STATUS", "I"}});
  // Eight separate logins, because changes over one's own connection don't count as another
  // desk's. Each thread uses its own connection and its own element of codes, so they need no
  // lock.
  std::vector<ServiceConnection> desks;
  for (int i = 0; i < 8; ++i) desks.push_back(LogIn("CLERK"));
  std::vector<int> codes(8);
  EXPECT_THAT(AtOnce(8,
                     [&](int i) {
                       // All eight send the same version, so the first to be stored makes the
                       // others outdated.
                       Patient form = patient;
                       form.ContactCity = "City " + std::to_string(i);
                       codes[i] = Save(desks[i], form).ErrorCode;
                     }),
              IsEmpty());
  // One form is stored, and the other seven get code 24, which says that another desk has changed
  // the patient. The stored city must be that of the one with code 0.
  EXPECT_EQ(std::ranges::count(codes, 0), 1) << testing::PrintToString(codes);
  EXPECT_EQ(std::ranges::count(codes, 24), 7) << testing::PrintToString(codes);
  const Patient read = desk_.GetPatientRegistration(patient.InternalPatientID);
  EXPECT_EQ(read.ContactCity,
            "City " + std::to_string(std::ranges::find(codes, 0) - codes.begin()));
  EXPECT_THAT(read.PatientAllergyList, SizeIs(1));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTALLERGIES"), 2);

  desk_.DeletePatientByInternalPID(patient.InternalPatientID);
  // Code 25 says that the patient is gone. The old form must not register the patient anew, so the
  // table stays empty.
  EXPECT_EQ(Save(admin_, patient).ErrorCode, 25);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE"), 0);
}

TEST_F(RegistrationTest, AFormLeftOpenUndoesNothingThatHappenedMeanwhile) {
  Patient patient;
  patient.LastName = "Smith";
  patient.GuarantorPatientRelation = "SELF";
  patient.PatientAllergyList.Add().AllergyName = "Penicillin";
  ASSERT_EQ(Save(admin_, patient).ErrorMessage, "");
  const std::string key = std::to_string(patient.InternalPatientID);
  // The order of the cases matters. The first change of payer sets type 1, so that the other
  // desk's 1 changes nothing and its later 2 does. Code 0 means saved, 24 refused.
  const struct {
    const char* what;
    std::function<void()> happen;
    int code;
  } cases[] = {
      {"nothing", [] {}, 0},
      {"the same desk has changed who pays",
       [&] { desk_.UpdateFinancialType(patient.PatientID, 1); }, 0},
      {"another desk has said the same of who pays",
       [&] {
         CoPatientRegistrationInfoService(LogIn("CLERK")).UpdateFinancialType(patient.PatientID, 1);
       },
       0},
      {"a colleague has entered laboratory results, which the form doesn't show",
       [&] {
         CoRISPatientLabResultService(LogIn(TestDatabase::kAdministrator))
             .PostPatientLabResults(patient.InternalPatientID, {}, "", "");
       },
       0},
      {"another desk has changed who pays",
       [&] {
         CoPatientRegistrationInfoService(LogIn("CLERK")).UpdateFinancialType(patient.PatientID, 2);
       },
       24},
      {"images have brought an allergy",
       [&] {
         Execute("INSERT INTO PATIENTALLERGIES (INTERNALPATIENTID, ALLERGYNAME) VALUES (" + key +
                 ", 'Iodine')");
       },
       24},
  };
  for (const auto& c : cases) {
    Patient form = desk_.GetPatientRegistration(patient.InternalPatientID);
    // Each round makes the number longer, so this is a real change, and the form's version is the
    // latest before something else happens.
    form.ContactHomePhone += "1";
    ASSERT_EQ(Save(admin_, form).ErrorMessage, "") << c.what;
    c.happen();
    form.ContactFax += "1";
    EXPECT_EQ(Save(admin_, form).ErrorCode, c.code) << c.what;
  }
  // Penicillin and the iodine that came by SQL. The refused form, which didn't know of the iodine,
  // hasn't removed it.
  EXPECT_THAT(desk_.GetPatientRegistration(patient.InternalPatientID).PatientAllergyList,
              SizeIs(2));
}

// The station can't refuse the form, since the last change was the same desk's.
TEST_F(RegistrationTest, AFormLeftOpenKeepsWhatAColleagueSavedBeforeOnesOwnLastChange) {
  // Bonn in the open form is what the station once showed, not something the user typed. The
  // station has to compare the form with what this desk was shown: an untouched field takes the
  // colleague's Berlin, while the fax number and the new allergy count as the user's changes.
  Patient patient;
  patient.LastName = "Smith";
  patient.ContactCity = "Bonn";
  patient.PatientAllergyList.Add().AllergyName = "Penicillin";
  ASSERT_EQ(Save(admin_, patient).ErrorMessage, "");
  Patient form = desk_.GetPatientRegistration(patient.InternalPatientID);

  const ServiceConnection other_desk = LogIn("CLERK");
  Patient theirs =
      CoPatientRegistrationInfoService(other_desk).GetPatientRegistration(form.InternalPatientID);
  theirs.ContactCity = "Berlin";
  theirs.PatientAllergyList.Add().AllergyName = "Nuts";
  ASSERT_EQ(Save(other_desk, theirs).ErrorMessage, "");
  desk_.UpdateFinancialType(patient.PatientID, 1);

  form.ContactFax = "1";
  form.PatientAllergyList.Add().AllergyName = "Iodine";
  // Kept because Save overwrites form with the combined result.
  const Patient sent = form;
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  EXPECT_EQ(form.ContactCity, "Berlin");
  EXPECT_EQ(form.ContactFax, "1");
  EXPECT_EQ(form.FinancialTypeID, 1);
  EXPECT_THAT(Each(form.PatientAllergyList, &TPatientAllergyInfo::AllergyName),
              testing::UnorderedElementsAre("Penicillin", "Nuts", "Iodine"));

  // A front end may go on with what it has sent, and the user changes it back.
  form = sent;
  // The copy still says Bonn and lacks the nuts. Compared with what was sent before, the emptied
  // fax number is the one change, so it is stored and Berlin stays.
  form.ContactFax = "";
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  EXPECT_EQ(form.ContactFax, "");
  EXPECT_EQ(form.ContactCity, "Berlin");
}

// While the relation is SELF, the guarantor's fields stand for the child. When the relation
// changes, sex and birth date must not stay behind as the mother's. The last name was typed anew
// and is kept.
TEST_F(RegistrationTest, AChildsNewGuarantorHasNothingOfTheChild) {
  Patient form;
  form.LastName = "Young";
  form.Sex = "M";
  form.BirthDate = 43'000;
  form.GuarantorPatientRelation = "SELF";
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");  // it stays open
  form.GuarantorPatientRelation = "MOTHER";
  form.GuarantorLastName = "Old";
  ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
  EXPECT_EQ(form.GuarantorLastName, "Old");
  EXPECT_EQ(form.GuarantorSex, "");
  EXPECT_EQ(form.GuarantorBirthDate, kNoDate);
}

TEST_F(RegistrationTest, AnAllergyIsOnlyTakenAwayByAWindowThatShowsIt) {
  AddPatient("P1", {{"INTERNALPATIENTID", 7}});
  // Both windows belong to one desk and open with as many allergies as before says. The first adds
  // one and saves. The second, which doesn't show it, saves a fax number and must get it back: 0 +
  // 1 entries in the first round and 1 + 1 in the second.
  for (const std::size_t before : {0, 1}) {  // of the same name
    Patient windows[] = {desk_.GetPatientRegistration(7), desk_.GetPatientRegistration(7)};
    TPatientAllergyInfo& allergy = windows[0].PatientAllergyList.Add();
    allergy.AllergyName = "Other";
    allergy.AllergyNote = before ? "Nuts" : "Bees";
    windows[1].ContactFax = before ? "2" : "1";
    for (Patient& form : windows) ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
    EXPECT_THAT(windows[1].PatientAllergyList, SizeIs(before + 1));
    // Now the second window has shown both entries, so an emptied list is the user's wish and
    // removes them.
    if (before == 0) continue;
    windows[1].PatientAllergyList.clear();
    ASSERT_EQ(Save(admin_, windows[1]).ErrorMessage, "");
    EXPECT_THAT(windows[1].PatientAllergyList, SizeIs(0));
  }
}

TEST_F(RegistrationTest, AllergiesThatAUserLeavesAloneAreAsAColleagueHasLeftThem) {
  AddPatient("P1", {{"INTERNALPATIENTID", 7}});
  Patient mine = desk_.GetPatientRegistration(7);
  for (const char* name : {"Nuts", "Latex"}) mine.PatientAllergyList.Add().AllergyName = name;
  // The colleague removes the nuts and gives latex a severity. The user's form still shows both as
  // they were and adds eggs. Nuts must not return and the severity must stay, which leaves latex
  // and eggs.
  AddEggsBesideColleague(mine, [](TPatientAllergyInfoList& theirs) {
    theirs.clear();
    theirs.Add().AllergyName = "Latex";
    theirs[0].Severity = "Severe";
  });
  ASSERT_THAT(mine.PatientAllergyList, SizeIs(2));
  EXPECT_EQ(mine.PatientAllergyList[0].Severity, "Severe");
  EXPECT_EQ(mine.PatientAllergyList[1].AllergyName, "Eggs");
}

// Lists of allergies have an entry for all others, which a note explains.
TEST_F(RegistrationTest, AllergiesOfOneNameStayApart) {
  // Three entries with the same name, so the name alone can't tell which entry of one form is
  // which of the other. A change of note or severity must reach the right one.
  AddPatient("P1", {{"INTERNALPATIENTID", 7}});
  Patient mine = desk_.GetPatientRegistration(7);
  for (const char* note : {"Plaster", "Bees", "Wasps"}) {
    TPatientAllergyInfo& allergy = mine.PatientAllergyList.Add();
    allergy.AllergyName = "Other";
    allergy.AllergyNote = note;
  }
  AddEggsBesideColleague(mine, [](TPatientAllergyInfoList& theirs) {
    theirs[1].AllergyNote = "Bees and hornets";
    theirs[2].Severity = "Severe";
    theirs.Add().AllergyName = "Other";
    theirs[3].AllergyNote = "Latex";
  });
  // The blank note belongs to the eggs, fourth in the user's form. The colleague's new entry comes
  // after them.
  EXPECT_THAT(Each(mine.PatientAllergyList, &TPatientAllergyInfo::AllergyNote),
              testing::ElementsAre("Plaster", "Bees and hornets", "Wasps", "", "Latex"));
}

TEST_F(RegistrationTest, AFormThatGoesOnWithWhatItHasSentKeepsAColleaguesAllergyOfTheSameName) {
  AddPatient("P1", {{"INTERNALPATIENTID", 7}});
  Patient mine = desk_.GetPatientRegistration(7);
  mine.PatientAllergyList.Add().AllergyName = "Other";
  mine.PatientAllergyList[0].AllergyNote = "Nuts";
  // Copied before the first save, so it has neither the eggs nor the colleague's entry, nor
  // anything that the station gave the first one.
  const Patient sent = mine;
  AddEggsBesideColleague(mine, [](TPatientAllergyInfoList& theirs) {
    theirs.Add().AllergyName = "Other";
    theirs[1].AllergyNote = "Wool";
  });
  mine = sent;
  ASSERT_EQ(Save(admin_, mine).ErrorMessage, "");
  // Sending the early copy again removes nothing, although wool has the same name as the nuts and
  // the eggs are missing from the copy. Nor are the nuts entered a second time.
  EXPECT_THAT(Each(mine.PatientAllergyList, &TPatientAllergyInfo::AllergyNote),
              testing::UnorderedElementsAre("Nuts", "Wool", ""));
}

TEST_F(RegistrationTest, AnOlderFormDoesNotPutInsurancesBackIntoTheirFormerOrder) {
  AddPatient("P1", {{"INTERNALPATIENTID", 7}});
  Insert("INSURANCECOMPANY", {{"COMPANYID", 9}, {"COMPANYNAME", "Rock"}});
  CoInsuredCoverageInfoService coverages(admin_);
  TInsuredCoverageInfo coverage;
  coverage.InsuranceCompanyID = 9;
  coverage.ActiveCoverage = "A";
  coverage.CoverageLevelID = 1;
  ASSERT_EQ(coverages.AddInsuredCoverage(7, coverage, "", "", coverage).ErrorMessage, "");

  const ServiceConnection other_desk = LogIn("CLERK");
  Patient form, saved;
  TInsuredCoverageSummaryList insurances;
  TFinancialTypeInfoArray types;
  CoPatientRegistrationInfoService desk(other_desk);
  desk.GetPatientRegAndInsuredCoverageSummary(7, "", {}, form, insurances, types);
  // Saves the patient's form with its list of insurances and returns the stored level. With 0 the
  // list goes as it is. The result lands in saved, so form and insurances go on with what they
  // last sent. The longer fax number makes each save a real change.
  const auto save = [&](int chosen) {
    if (chosen > 0) insurances[0].CoverageLevelID = chosen;
    form.ContactFax += "1";
    EXPECT_EQ(desk.UpdatePatientRegistration(form, "", "", saved, insurances).ErrorMessage, "");
    return Number("SELECT COVERAGELEVELID FROM INSURANCECOVERAGE");
  };
  // Some forms change the level's key and leave its name. Saved again, they don't change it back.
  coverage.CoverageLevelID = 3;
  // The second round sends the same key with the same outdated name. The key decides both times,
  // and the result shows the name that fits it.
  for (int i = 0; i < 2; ++i) {
    TInsuredCoverageInfo stored;
    ASSERT_EQ(coverages.UpdateInsuredCoverage(7, coverage, 0, "", "", stored).ErrorMessage, "");
    EXPECT_EQ(stored.CoverageLevel, "TERTIARY");
  }
  // The list still says 1, as when it was opened, while 3 is stored. An untouched level is no
  // decision of the user.
  EXPECT_EQ(save(0), 3) << "the user has changed something else";
  EXPECT_EQ(save(2), 2);
  // The user goes back from 2 to 1. This has to count as a change although 1 was the first level
  // shown, so the comparison is with the last form sent.
  EXPECT_EQ(save(1), 1) << "the first one again";

  TInsuredCoverageSummaryList refused = insurances;
  refused[0].CoverageLevel.assign(99, 'X');
  // A refused save must hand back the form's own version. With a newer one, the next attempt could
  // pass for up to date and overwrite what others had saved.
  EXPECT_NE(desk.UpdatePatientRegistration(form, "", "", saved, refused).ErrorMessage, "");
  EXPECT_EQ(saved.PatientVersion, form.PatientVersion) << "others may save before the next attempt";

  // So does an older form of the insurance, until its user sees the new order and doesn't want it.
  const TInsuredCoverageInfo first =
      coverages.GetInsuredCoverageInfoByID(coverage.InternalCoverageID);
  // Now 2 is stored, while first still has level 1 and no insured ID.
  EXPECT_EQ(save(2), 2);
  Execute("UPDATE INSURANCECOVERAGE SET INSUREDID = 'N1'");
  CoPatientRegistrationInfoService(admin_).GetPatientRegAndInsuredCoverageSummary(
      7, "", {}, form, insurances, types);  // which shows the new order beside it
  // The same old form is sent twice. The first time the level 2 and the ID N1 stay, and the answer
  // shows them. Sent again after that, the old values are a decision and win.
  for (const int level : {2, 1}) {
    ASSERT_EQ(coverages.UpdateInsuredCoverage(7, first, 0, "", "", coverage).ErrorMessage, "");
    EXPECT_EQ(coverage.CoverageLevelID, level);
    EXPECT_EQ(coverage.InsuredID, level == 2 ? "N1" : "");
  }

  // The user has changed it in the insurance's form, which was opened from the patient's.
  desk.GetPatientRegAndInsuredCoverageSummary(7, "", {}, form, insurances, types);
  CoInsuredCoverageInfoService own(other_desk);
  // The same connection changes the insurance in a form of its own. The patient's list still says
  // 1 and must not undo the 3.
  coverage = own.GetInsuredCoverageInfoByID(coverage.InternalCoverageID);
  coverage.CoverageLevelID = 3;
  ASSERT_EQ(own.UpdateInsuredCoverage(7, coverage, 0, "", "", coverage).ErrorMessage, "");
  EXPECT_EQ(save(0), 3);
}

// A new insurance sets the patient's payer to the company's financial type, here 1. The form that
// was open beside it still has the former payer and must not bring it back.
TEST_F(RegistrationTest, AnInsuranceEnteredBesideTheFormDecidesWhoPays) {
  constexpr int kInsurance = 1, kSelfPay = 2;
  Insert("INSURANCECOMPANY",
         {{"COMPANYID", 9}, {"COMPANYNAME", "Rock"}, {"FINANCIALTYPEID", kInsurance}});
  TInsuredCoverageInfo coverage;
  coverage.InsuranceCompanyID = 9;
  coverage.ActiveCoverage = "A";
  coverage.CoverageLevelID = 1;

  Patient form;
  form.LastName = "Smith";
  form.SSN = "123-45-6789";
  for (const int paid_by : {-1, kSelfPay}) {  // just registered, and then a known patient
    form.FinancialTypeID = paid_by;
    ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
    ASSERT_EQ(CoInsuredCoverageInfoService(admin_)
                  .AddInsuredCoverage(form.InternalPatientID, coverage, "", "", coverage)
                  .ErrorMessage,
              "");
    // Read after the insurance was added, since that may have changed the version beside the form.
    // One patient exists, so the query needs no condition.
    const int version = Number("SELECT PATIENTVERSION FROM PATIENTMODULE");
    // Saving the form as it is must not count as a change. A copy is used, so that form itself
    // stays outdated for the next save.
    Patient untouched = form;
    ASSERT_EQ(Save(admin_, untouched).ErrorMessage, "");
    EXPECT_EQ(untouched.PatientVersion, version) << "devices may go on correcting the patient";
    form.ContactFax += "1";
    ASSERT_EQ(Save(admin_, form).ErrorMessage, "");
    EXPECT_EQ(form.FinancialTypeID, kInsurance);
  }

  const ServiceConnection other_desk = LogIn("CLERK");
  CoPatientRegistrationInfoService desk(other_desk);
  // The clerk's form shows the insurance as payer. The desk then switches to self-pay beside it,
  // and the older form must not switch back. The station has to remember what it showed here just
  // as for a form opened by key.
  form = desk.GetPatientRegistrationBySSN(form.SSN);
  desk.UpdateFinancialType(form.PatientID, kSelfPay);
  form.ContactFax += "1";
  ASSERT_EQ(Save(other_desk, form).ErrorMessage, "");
  EXPECT_EQ(form.FinancialTypeID, kSelfPay) << "also where the patient was found by a number";
}

TEST_F(RegistrationTest, WhoWasRegisteredByMistakeGoesWithAllThatWasEntered) {
  for (const int patient : {7, 8}) {
    AddPatient("P" + std::to_string(patient), {{"INTERNALPATIENTID", patient}});
  }
  AddStudy(1, "P7");
  Insert("PATIENTALERTS", {{"ALERTID", 1}, {"INTERNALPATIENTID", 7}});
  // Coverage 1 is patient 7's alone, while 2 is shared with patient 8, so deleting 7 may take just
  // the first.
  for (const int coverage : {1, 2}) {
    Insert("INSURANCECOVERAGE", {{"INTERNALCOVERAGEID", coverage}});
    Insert("PATIENTCOVERAGEMAP", {{"INTERNALPATIENTID", 7}, {"INTERNALCOVERAGEID", coverage}});
  }
  Insert("PATIENTCOVERAGEMAP", {{"INTERNALPATIENTID", 8}, {"INTERNALCOVERAGEID", 2}});

  // Studies stop the deletion. It works once they are gone, and the alert doesn't stand in its
  // way.
  EXPECT_THAT([&] { desk_.DeletePatientByInternalPID(7); },
              testing::ThrowsMessage<std::exception>(testing::HasSubstr("has studies")));
  Execute("DELETE FROM PATIENTSTUDY");
  desk_.DeletePatientByInternalPID(7);
  // A sum shows in one query who is left: 8 means that 7 has gone and 8 has stayed, where both
  // would give 15. For the coverages 2 is left of 1 + 2 = 3.
  EXPECT_EQ(Number("SELECT SUM(INTERNALPATIENTID) FROM PATIENTMODULE"), 8);
  EXPECT_EQ(Number("SELECT SUM(INTERNALCOVERAGEID) FROM INSURANCECOVERAGE"), 2) << "the other's";
}

// The desks ask at the same moment about somebody whom nobody has registered. One of them must
// register the newcomer and the others find that same patient, not add their own.
TEST_F(RegistrationTest, ANewcomerWhomEightDesksRegisterIsOnePatient) {
  Patient newcomer;
  newcomer.PatientID = "N1";
  newcomer.LastName = "New";
  newcomer.FirstName = "Comer";
  std::vector<int> keys(8);
  EXPECT_THAT(AtOnce(8,
                     [&](int i) {
                       CoPatientRegistrationInfoService own(Another(admin_));
                       Patient found;
                       int type = 0;
                       own.AutoDetectPatientConflict(newcomer, "", "", found, 0, type);
                       // Type 6 comes with a patient. Another type is kept as a negative number,
                       // so a failure shows it and the check for a positive key fails.
                       keys[i] = type == 6 ? found.InternalPatientID : -type;
                     }),
              IsEmpty());
  // With one argument this is gmock's matcher. The Each with a list and a member, used in other
  // tests, collects that member's values.
  EXPECT_THAT(keys, Each(keys[0]));
  EXPECT_GT(keys[0], 0);
}

TEST_F(RegistrationTest, ANewcomerWhoCannotBeLinkedIsNotRegisteredAtEachAttempt) {
  Patient newcomer;
  newcomer.InternalPatientID = -1;
  newcomer.LastName = "Doe";
  TDBPostResultInfo result;
  // Patient 999 doesn't exist, so the link fails. The registration must be undone with it;
  // otherwise two attempts and the later success would leave three Does instead of one.
  for (int attempt = 0; attempt < 2; ++attempt) {
    desk_.PostAndLinkPatient(newcomer, "", "", {999}, result);
    EXPECT_EQ(result.ErrorMessage, "The patient has been deleted or merged.");
  }
  desk_.PostAndLinkPatient(newcomer, "", "", {}, result);
  EXPECT_EQ(result.ErrorMessage, "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE WHERE FAMILYNAME = 'Doe'"), 1);

  AddPatient("P1", {{"INTERNALPATIENTID", 999}});
  const Patient known = desk_.GetPatientRegistration(
      Number("SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE FAMILYNAME = 'Doe'"));
  // Zero stands for an unregistered patient just as -1 does, so this adds a second Doe.
  newcomer.InternalPatientID = 0;
  for (const Patient& patient : {known, newcomer}) {
    desk_.PostAndLinkPatient(patient, "", "", {999}, result);
    EXPECT_EQ(result.ErrorMessage, "");
  }
  // Two links to the same patient make three rows: both Does and 999.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM LINKEDPATIENT"), 3);
}

TEST_F(RegistrationTest, AnIDStaysWithItsOwnerWhoeverElseComesWithIt) {
  Patient anna, lena, out;
  anna.PatientID = "A1";
  lena.PatientID = "L1";
  anna.LastName = lena.LastName = "Gruen";
  anna.FirstName = "Anna";
  lena.FirstName = "Lena";
  anna.BirthDate = lena.BirthDate = 25000;
  for (Patient* const twin : {&anna, &lena}) ASSERT_EQ(Save(admin_, *twin).ErrorMessage, "");

  // A device has mixed up the twins, who are both registered.
  Patient arrived = lena;
  arrived.PatientID = "A1";
  arrived.InternalPatientID = -1;
  EXPECT_TRUE(desk_.GetPatientRegistrationConflict(arrived, out));
  EXPECT_EQ(out.PatientID, "A1");
  arrived.FirstName = "Anna";
  EXPECT_FALSE(desk_.GetPatientRegistrationConflict(arrived, out)) << "herself";
  arrived.FirstName = "Lena";
  int type = 0;
  // Without a user the arrival is still taken in, but under another ID than A1. The possible match
  // with Lena's own registration L1 is noted for somebody to decide.
  desk_.AutoDetectPatientConflict(arrived, "", "", out, 0, type);
  EXPECT_EQ(type, 6);
  EXPECT_NE(out.PatientID, "A1");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFLICTTABLE WHERE CONFLICTINGPATIENTID = 'L1'"), 1);

  arrived = anna;
  arrived.PatientID = "A2";
  // With this rule the answer is type 9 and no patient: the station registers nobody and leaves
  // the choice to the user.
  constexpr int kLeaveToUser = 2;
  desk_.AutoDetectPatientConflict(arrived, "", "", out, kLeaveToUser, type);
  EXPECT_EQ(type, 9);
  EXPECT_EQ(out.InternalPatientID, -1);

  arrived = anna;
  // A blank issuer counts as the practice's own, so the ID is found to be taken and Anna is
  // returned.
  arrived.IssuerOfPatientID = "";
  TDBPostResultInfo result;
  EXPECT_TRUE(desk_.AddPatientAndCheckConflict(arrived, "", "", out, result));
  EXPECT_EQ(result.Status, TDBResultStatus::dbrsKeyViolation);
  EXPECT_EQ(out.InternalPatientID, anna.InternalPatientID);

  // The card has the ID of a registration that was merged.
  arrived.PatientID = "A3";
  ASSERT_EQ(desk_.AddPatientRegistration(arrived, "", "", out).ErrorMessage, "");
  CoPatientStudySeriesRecordService(admin_).MergePatientRecords("", out.InternalPatientID,
                                                                anna.InternalPatientID);
  // A3 now belongs to a merged registration. The refusal names A1, the ID that holds the patient,
  // and the check for conflicts returns Anna herself.
  EXPECT_THAT(desk_.AddPatientRegistration(arrived, "", "", out).ErrorMessage, HasSubstr("A1"));
  EXPECT_TRUE(desk_.AddPatientAndCheckConflict(arrived, "", "", out, result));
  EXPECT_EQ(out.InternalPatientID, anna.InternalPatientID);

  // A namesake was merged by mistake.
  Patient daughter = arrived, registered;
  // This ID was merged into Anna too, but the birth date differs: 25000 + 9000 = 34000. Unlike A3
  // above, A4 can therefore be registered again.
  daughter.PatientID = "A4";
  daughter.BirthDate = anna.BirthDate + 9000;
  ASSERT_EQ(desk_.AddPatientRegistration(daughter, "", "", registered).ErrorMessage, "");
  CoPatientStudySeriesRecordService(admin_).MergePatientRecords("", registered.InternalPatientID,
                                                                anna.InternalPatientID);
  EXPECT_EQ(desk_.AddPatientRegistration(daughter, "", "", registered).ErrorMessage, "");

  // The card has the ID that the station has made.
  Patient walk_in = daughter;
  walk_in.PatientID = walk_in.IssuerOfPatientID = "";
  walk_in.FirstName = "Nora";
  ASSERT_EQ(desk_.AddPatientRegistration(walk_in, "", "", registered).ErrorMessage, "");
  // The station made this ID along with an issuer. It comes back without the issuer and must still
  // be found.
  walk_in.PatientID = registered.PatientID;
  EXPECT_TRUE(desk_.AddPatientAndCheckConflict(walk_in, "", "", out, result));
  EXPECT_EQ(out.InternalPatientID, registered.InternalPatientID);

  // Images may have brought the patient without the issuer, out of sight of its users.
  Execute("UPDATE PATIENTMODULE SET ISSUEROFPATIENTID = 'UNKNOWN' WHERE PATIENTID = 'A1'");
  // An owner of A1 whose issuer is unknown must not block the registration under the practice's
  // issuer.
  arrived.PatientID = "A1";
  arrived.IssuerOfPatientID = "HOSPITAL";
  EXPECT_EQ(desk_.AddPatientRegistration(arrived, "", "", out).ErrorMessage, "");
}

TEST_F(RegistrationTest, BlanksAroundAnIDMeanNothing) {
  // Registers or finds somebody by ID and first name and returns the key, so equal keys mean the
  // same patient.
  const auto arrives = [&](const char* id, const char* first_name) {
    Patient arrived, found;
    arrived.PatientID = id;
    arrived.LastName = "Unknown";
    arrived.FirstName = first_name;
    int type = 0;
    desk_.AutoDetectPatientConflict(arrived, "", "", found, 0, type);
    return found.InternalPatientID;
  };
  EXPECT_NE(arrives("  ", "Male"), arrives("  ", "Male")) << "two people without an ID";
  const int jane = arrives("K1", "Jane");
  // Blanks and case don't count, so this is Jane's ID K1. Ruth still becomes a patient of her own,
  // and the next line but one checks that she is found by the same ID when she returns.
  const int ruth = arrives(" k1", "Ruth");
  EXPECT_NE(ruth, jane);
  EXPECT_EQ(arrives(" k1", "Ruth"), ruth) << "is known when she comes again";
  // A soft hyphen, and below a non-breaking one, count as a plain hyphen in an ID.
  EXPECT_EQ(arrives("12\u00AD34", "Eve"), arrives("12-34", "Eve")) << "copied from a letter";
  EXPECT_EQ(desk_.GetPatientRegistrationFromIDAndIssuer("12\u201134", "").FirstName, "Eve");
  // The o and its dots are two characters here. A search finds him with either spelling, composed
  // or not.
  arrives("K2", "Jo\u0308rg");
  for (const char* first_name : {"Jörg", "Jo\u0308rg"}) {
    EXPECT_THAT(desk_.GetPatientList("Unknown", first_name), SizeIs(1)) << "copied from a PDF";
  }
  arrives("K3", "Anna\u00ADLena");
  EXPECT_THAT(desk_.GetPatientList("Unknown", "Anna-Lena"), SizeIs(1));

  Patient typed, found;
  typed.LastName = "Unknown";
  typed.FirstName = "Ruth ";
  EXPECT_GT(desk_.FindPatientConflict(typed, found), 0);
  EXPECT_EQ(found.InternalPatientID, ruth);
}

TEST_F(RegistrationTest, AnIDThatSomebodyHasIsNotMadeForANewcomer) {
  Patient typed, newcomer;
  typed.InternalPatientID = -1;
  newcomer.InternalPatientID = -1;
  int key = -1;
  desk_.GeneratePatientIDAndIssuer(key, typed.PatientID, typed.IssuerOfPatientID);
  // If key is 10, this patient gets key 11 and the typed ID 12. The newcomer then gets key 12,
  // whose number is already somebody's ID, so the station has to make another one instead of
  // failing.
  typed.PatientID = std::to_string(key + 2);  // gets the key before it
  EXPECT_EQ(Save(admin_, typed).ErrorMessage, "");
  EXPECT_EQ(Save(admin_, newcomer).ErrorMessage, "");
}

TEST_F(RegistrationTest, ADeskOfOneIssuerFindsWhomItHasRegisteredByNumber) {
  // Limits the clerk's group to the issuer TOWN. What the clerk registers without an issuer must
  // be found again by the clerk's own searches, by name, by number and by the checks for
  // conflicts.
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4 WHERE GROUPNAME = 'CLERK'");
  Execute(
      "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
      " SELECT GROUPID, 'TOWN' FROM GROUPLIST WHERE GROUPNAME = 'CLERK'");
  const ServiceConnection clerk = LogIn("CLERK");
  CoPatientRegistrationInfoService desk(clerk);
  Patient typed;
  typed.PatientID = "7";
  typed.LastName = "Doe";
  Patient registered = typed, found;
  EXPECT_EQ(Save(clerk, registered).ErrorMessage, "");
  EXPECT_THAT(desk.GetPatientList("Doe", ""), SizeIs(1));
  EXPECT_EQ(desk.GetPatientRegistrationFromIDAndIssuer("7", "").LastName, "Doe");
  TDBPostResultInfo result;
  desk.AddPatientAndCheckConflict(typed, "", "", found, result);
  EXPECT_EQ(found.InternalPatientID, registered.InternalPatientID);
  int type = 0;
  desk.AutoDetectPatientConflict(typed, "", "", found, 0, type);
  EXPECT_EQ(found.InternalPatientID, registered.InternalPatientID);
  // The same number and name without an issuer now mean another issuer, so this is a second
  // patient with the ID 7 and no conflict.
  EXPECT_EQ(Save(admin_, typed).ErrorMessage, "") << "of the practice's usual issuer";
  desk.UpdateFinancialType("7", 1);
  // Two patients have the ID 7. The clerk's change of payer must reach just the clerk's own.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE WHERE FINANCIALTYPEID = 1"), 1);
}

TEST_F(RegistrationTest, UsersWithOnlyTheirOwnStudiesTouchNobodyElsesRecords) {
  AddUser("REFERRER");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'REFERRER'");
  // The role may delete patients and change studies, so the refusals below come from the group's
  // limit to its own studies, not from a missing right.
  Execute(
      "UPDATE ROLELIST SET CANDELETEPATIENTS = 'Y', CANUPDATESTUDYINFO = 'Y',"
      " CANUPDATEPATIENTINFO = 'N', CANCREATENEWPATIENT = 'N' WHERE ROLENAME = 'REFERRER'");
  AddPatient("P1", {{"INTERNALPATIENTID", 7}});
  AddPatient("P2", {{"INTERNALPATIENTID", 8}});
  AddStudy(1, "P1");
  Insert("DIAGCODES", {{"DIAGCODEID", 501}, {"DIAGCODENAME", "D"}});
  Insert(
      "STUDYTODIAGNOSISMAP",
      {{"INTERNALSTUDYID", 1}, {"INTERNALPATIENTID", 7}, {"DIAGCODEID", 501}, {"DIAGSTATUS", 1}});
  Insert("INSURANCECOMPANY", {{"COMPANYID", 9}, {"COMPANYNAME", "Rock"}});
  TInsuredCoverageInfo coverage;
  coverage.InsuranceCompanyID = 9;
  coverage.ActiveCoverage = "A";
  coverage.InsuredID = coverage.PolicyGroup = "1";
  CoInsuredCoverageInfoService coverages(admin_);
  ASSERT_EQ(coverages.AddInsuredCoverage(7, coverage, "", "", coverage).ErrorMessage, "");

  const ServiceConnection referrer = LogIn("REFERRER");
  CoPatientRegistrationInfoService patients(referrer);
  // Both patients get the same name, so a search would find two. The referrer gets none, since
  // neither has a study of theirs.
  Execute("UPDATE PATIENTMODULE SET FAMILYNAME = 'Doe', GIVENNAME = 'Jane'");
  EXPECT_THAT(patients.GetPatientList("Doe", "Jane"), IsEmpty());
  EXPECT_THAT(desk_.GetPatientList("Doe", "Jane"), SizeIs(2));
  EXPECT_ANY_THROW(patients.DeletePatientByInternalPID(8));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE"), 2);
  TStudyDiagCodeInfoList diagnoses;
  diagnoses.Add().InternalStudyID = 1;
  diagnoses[0].CodeID = 501;
  diagnoses[0].Status = 3;
  EXPECT_NE(patients.SaveStudyDiagCodeList(diagnoses).ErrorMessage, "");
  EXPECT_EQ(Number("SELECT DIAGSTATUS FROM STUDYTODIAGNOSISMAP"), 1);
  // An older list leaves alone what a colleague has changed.
  const ServiceConnection other_desk = LogIn(TestDatabase::kAdministrator);
  const TStudyDiagCodeInfoList older =
      CoPatientRegistrationInfoService(other_desk).GetStudyDiagCodeList(7);
  EXPECT_THAT(older, SizeIs(1));
  EXPECT_EQ(desk_.SaveStudyDiagCodeList(diagnoses).ErrorMessage, "");
  // The older list still has status 1, while the administrator has since stored 3. As its user
  // changed nothing, 3 stays, also when the list is sent again.
  for (int i = 0; i < 2; ++i) {
    CoPatientRegistrationInfoService(other_desk).SaveStudyDiagCodeList(older);
    EXPECT_EQ(Number("SELECT DIAGSTATUS FROM STUDYTODIAGNOSISMAP"), 3);
  }
  // Nor can the user take a series into a study that the user sees.
  AddStudy(2, "P2");
  // Makes the referrer a player in study 2. The target is then visible to them but the series'
  // present study isn't, and that has to be enough to refuse the move.
  Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", 2},
                             {"PLAYERTYPE", 1},
                             {"USERID", Number("SELECT USERID FROM USERLIST"
                                               " WHERE USERNAME = 'REFERRER'")}});
  Insert("GENERALSERIES", {{"SERIESINSTANCEUID", "1.2.1.1"},
                           {"STUDYINSTANCEUID", Uid(1)},
                           {"INTERNALSTUDYID", 1},
                           {"MODALITY", "CT"}});
  CoPatientStudySeriesRecordService records(admin_);
  TSeriesRecord series = *records.GetSeriesRecordWithSeriesUID("1.2.1.1");
  series.InternalStudyID = 2;
  EXPECT_ANY_THROW(
      CoPatientStudySeriesRecordService(referrer).SaveAndReturnUpdatedSeriesRecord(series, 0, ""));
  EXPECT_EQ(records.GetSeriesRecordWithSeriesUID("1.2.1.1")->InternalStudyID, 1);
  // Looks a policy up by company, group and insured ID. The referrer may not learn through these
  // numbers about a patient whom they don't see, and gets -1.
  const auto found = [](const ServiceConnection& user) {
    return CoInsuredCoverageInfoService(user)
        .GetActiveInsuredCoverageInfo("9", "1", "1")
        .InternalCoverageID;
  };
  EXPECT_EQ(found(referrer), -1);
  EXPECT_EQ(found(admin_), coverage.InternalCoverageID);
}

TEST_F(RegistrationTest, AMergeWithSomebodyWhoIsGoneKeepsPayerAndAllergiesOfTheOther) {
  Insert("FINANCIALTYPE", {{"FINANCIALTYPEID", 5}, {"FINANCIALTYPENAME", "PRIVATE"}});
  AddPatient("P1", {{"INTERNALPATIENTID", 7}, {"FINANCIALTYPEID", 5}});
  Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", 7}, {"ALLERGYNAME", "Latex"}});
  // The form is patient 7's, who is merged into the missing 999. The typed name is taken over, but
  // the payer and the allergy that the form lacks come back from the stored registration.
  Patient form = desk_.GetPatientRegistration(7), merged;
  form.PatientAllergyList.clear();
  form.LastName = "Smith";
  form.FinancialTypeID = -1;
  TInsuredCoverageSummaryList coverages;
  EXPECT_EQ(desk_.MergePatientRegistrations("", "", 7, 999, form, merged, coverages).ErrorMessage,
            "");
  EXPECT_EQ(merged.LastName, "Smith");
  EXPECT_EQ(merged.FinancialTypeID, 5);
  EXPECT_THAT(merged.PatientAllergyList, SizeIs(1));
}

TEST_F(RegistrationTest, AMergeKeepsAllergiesThatOnlyTheOtherRegistrationHad) {
  for (const int patient : {7, 8}) {
    AddPatient("P" + std::to_string(patient), {{"INTERNALPATIENTID", patient}});
  }
  const std::pair<int, std::string> told[] = {{7, "Latex"}, {7, "IODINE"}, {8, "Iodine"}};
  for (const auto& [patient, allergy] : told) {
    Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", patient}, {"ALLERGYNAME", allergy}});
  }
  // These have no name, so just the notes tell them apart, and both must survive the merge.
  Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", 7}, {"ALLERGYNOTES", "Hives"}});
  Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", 8}, {"ALLERGYNOTES", "Rash"}});
  Patient merged;
  TInsuredCoverageSummaryList coverages;
  EXPECT_EQ(desk_
                .MergePatientRegistrations("", "", 7, 8, desk_.GetPatientRegistration(8), merged,
                                           coverages)
                .ErrorMessage,
            "");
  // Patient 8's entries come first, Iodine and the rash. Latex and the hives follow from patient
  // 7. IODINE is the same allergy in other letters and is dropped, so five rows become four.
  EXPECT_THAT(Each(merged.PatientAllergyList, &TPatientAllergyInfo::AllergyName),
              ElementsAre("Iodine", "", "Latex", ""));
  EXPECT_EQ(desk_.GetPatientRegistration(7).InternalPatientID, 8) << "from a list before the merge";
}

TEST_F(RegistrationTest, AMergeTakesAlongAnExamThatArrivesMeanwhile) {
  AddPatient("P7", {{"INTERNALPATIENTID", 7}});
  AddPatient("P8", {{"INTERNALPATIENTID", 8}});
  // The study is written for patient 7 while the merge is under way. It must end with patient 8,
  // not stay with the registration that has been merged away.
  DuringChange(
      "INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, STUDYINSTANCEUID, INTERNALPATIENTID)"
      " VALUES (1, '1.1', 7)",
      [&] {
        Patient merged;
        TInsuredCoverageSummaryList coverages;
        EXPECT_EQ(desk_
                      .MergePatientRegistrations("", "", 7, 8, desk_.GetPatientRegistration(8),
                                                 merged, coverages)
                      .ErrorMessage,
                  "");
      });
  EXPECT_EQ(Number("SELECT INTERNALPATIENTID FROM PATIENTSTUDY"), 8);
}

// The form may be the other registration's, or older than what another desk has entered.
TEST_F(RegistrationTest, AMergeKeepsAllergiesThatItsFormDoesNotKnow) {
  for (const int patient : {7, 8, 9}) {
    AddPatient("P" + std::to_string(patient), {{"INTERNALPATIENTID", patient}});
  }
  // Read before the iodine is entered, so this form of patient 8 doesn't know of it.
  const Patient stale = desk_.GetPatientRegistration(8);
  Patient entered = stale, merged;
  entered.PatientAllergyList.Add().AllergyName = "Iodine";
  TInsuredCoverageSummaryList coverages;
  ASSERT_EQ(desk_.UpdatePatientRegistration(entered, "", "", merged, {}).ErrorMessage, "");
  Patient refused = merged;
  // An unknown payer makes the merge fail. The version that comes back must be the one that was
  // sent, or a further attempt couldn't be compared with what the form was based on.
  refused.FinancialTypeID = 999;
  EXPECT_NE(desk_.MergePatientRegistrations("", "", 7, 8, refused, merged, coverages).ErrorMessage,
            "");
  EXPECT_EQ(merged.PatientVersion, refused.PatientVersion) << "a form may go on with it";
  // The first form is that of patient 7, who has no allergies. The second is the outdated one of
  // patient 8. Neither may remove the iodine, nor may the second merge double it.
  const std::pair<int, Patient> forms[] = {{7, desk_.GetPatientRegistration(7)}, {9, stale}};
  for (const auto& [from, form] : forms) {
    EXPECT_EQ(
        desk_.MergePatientRegistrations("", "", from, 8, form, merged, coverages).ErrorMessage, "");
    EXPECT_THAT(Each(merged.PatientAllergyList, &TPatientAllergyInfo::AllergyName),
                ElementsAre("Iodine"));
  }
}

TEST_F(RegistrationTest, AMergeKeepsWhatAColleagueSavedWhileItsFormWasOpen) {
  for (const int patient : {6, 7, 8}) {
    AddPatient("P" + std::to_string(patient), {{"INTERNALPATIENTID", patient}});
  }
  // Opened before the colleague saves. Unlike an ordinary save, which another desk's change would
  // refuse, the merge goes ahead and combines the two: Berlin comes from the colleague, fax 2 from
  // the user, who changed it in this form.
  Patient form = desk_.GetPatientRegistration(8), merged;
  const ServiceConnection other_desk = LogIn("CLERK");
  Patient theirs = CoPatientRegistrationInfoService(other_desk).GetPatientRegistration(8);
  theirs.ContactCity = "Berlin";
  theirs.ContactFax = "1";
  theirs.Language = "German";
  ASSERT_EQ(Save(other_desk, theirs).ErrorMessage, "");
  form.ContactFax = "2";
  TInsuredCoverageSummaryList coverages;
  ASSERT_EQ(desk_.MergePatientRegistrations("", "", 7, 8, form, merged, coverages).ErrorMessage,
            "");
  EXPECT_EQ(merged.ContactCity, "Berlin");
  EXPECT_EQ(merged.ContactFax, "2");
  EXPECT_EQ(merged.Language, "German") << "as in other forms";

  // The user goes on with what the merge has returned.
  theirs = CoPatientRegistrationInfoService(other_desk).GetPatientRegistration(8);
  theirs.ContactCity = "Bonn";
  ASSERT_EQ(Save(other_desk, theirs).ErrorMessage, "");
  // The merge's answer now counts as what the user was shown. Its Berlin and its fax 2 are
  // therefore no changes, and the colleague's Bonn and the 3 written during the merge win.
  form = merged;
  DuringChange("UPDATE PATIENTMODULE SET FAXNUMBER = '3' WHERE INTERNALPATIENTID = 8", [&] {
    EXPECT_EQ(desk_.MergePatientRegistrations("", "", 6, 8, form, merged, coverages).ErrorMessage,
              "");
  });
  EXPECT_EQ(merged.ContactCity, "Bonn");
  EXPECT_EQ(merged.ContactFax, "3") << "saved while the merge began";
}

TEST_F(RegistrationTest, APatientIsSavedAlsoWhileAColleagueDeletesASeries) {
  AddPatient("P7", {{"INTERNALPATIENTID", 7}});
  // Gives the patient a stored image and a service that replicates. The new last name must be
  // saved even while the series is being deleted.
  Insert("PATIENTSTUDY",
         {{"INTERNALSTUDYID", 1}, {"STUDYINSTANCEUID", "1.2"}, {"INTERNALPATIENTID", 7}});
  Insert("GENERALSERIES",
         {{"SERIESINSTANCEUID", "1.2.1"}, {"STUDYINSTANCEUID", "1.2"}, {"INTERNALSTUDYID", 1}});
  Insert("SERIESOBJECTS",
         {{"SOPINSTANCEUID", "1.2.1.1"}, {"SERIESINSTANCEUID", "1.2.1"}, {"FILEEXISTS", "Y"}});
  Insert("SERVICELIST", {{"SERVICEID", 7}, {"SERVICENAME", "CLINIC"}, {"USEREPLICATION", "Y"}});
  Insert("SENDSERVICE", {{"SERVICEID", 7}});
  const ServiceConnection clerk = LogIn("CLERK");
  Patient form = CoPatientRegistrationInfoService(clerk).GetPatientRegistration(7);
  form.LastName = "Grey";
  DuringChange("DELETE FROM GENERALSERIES", [&] { EXPECT_EQ(Save(clerk, form).ErrorMessage, ""); });
}

TEST_F(RegistrationTest, AMergeKeepsWhatOnlyTheOtherRegistrationTold) {
  AddPatient(
      "P7",
      {{"INTERNALPATIENTID", 7}, {"CITY", "Ulm"}, {"HOMEPHONE", "0731 1"}, {"NOTES", "Asthma"}});
  AddPatient("P8", {{"INTERNALPATIENTID", 8}});
  const ServiceConnection other_desk = LogIn("CLERK");
  CoPatientRegistrationInfoService colleague(other_desk);
  const Patient theirs = colleague.GetPatientRegistration(7);
  Patient form = desk_.GetPatientRegistration(8), merged;
  form.ContactCity = "Bonn";
  form.Notes = "Deaf";
  TInsuredCoverageSummaryList coverages;
  ASSERT_EQ(desk_.MergePatientRegistrations("", "", 7, 8, form, merged, coverages).ErrorMessage,
            "");
  // Patient 8 had no phone number, so it comes from 7. Where both say something, the form's city
  // wins, but the notes are joined.
  EXPECT_EQ(merged.ContactHomePhone, "0731 1");
  EXPECT_EQ(merged.ContactCity, "Bonn");
  EXPECT_EQ(merged.Notes, "Deaf\r\nAsthma");
  // Lets the clerk merge, so that the refusal below comes from the outdated form of patient 7, who
  // has been merged already, and not from a missing right.
  Execute("UPDATE ROLELIST SET CANMERGEPATIENTS = 'Y'");
  EXPECT_THAT(
      colleague.MergePatientRegistrations("", "", 7, 8, theirs, merged, coverages).ErrorMessage,
      HasSubstr("updated"));

  Patient newcomer;  // whom the desk finds to be the same
  newcomer.ContactFax = "0731 2";
  // A state alone is no new address, so Bonn stays below.
  newcomer.ContactState = "BY";  // filled in by the front end
  newcomer.FirstName = "Mary Ann";
  Execute("UPDATE PATIENTMODULE SET GIVENNAME = 'Mary', MIDDLENAME = 'A' WHERE PATIENTID = 'P8'");
  ASSERT_EQ(
      desk_.MergePatientRegistrations("", "", -1, 8, newcomer, merged, coverages).ErrorMessage, "");
  // The typed first name holds both names. The stored initial A fits Ann and must not be left
  // behind as a middle name.
  EXPECT_EQ(merged.FirstName + "^" + merged.MiddleName, "Mary Ann^");
  EXPECT_EQ(merged.ContactFax, "0731 2");
  EXPECT_EQ(merged.ContactHomePhone, "0731 1");
  EXPECT_EQ(merged.ContactCity, "Bonn");

  Execute("UPDATE PATIENTMODULE SET FAMILYNAME = 'Jones', GIVENNAME = 'Mary', MIDDLENAME = 'Ann'");
  newcomer.LastName = "Smith";
  // The accent, the capitals and the blank don't make this another first name, so the stored
  // middle name Ann still belongs to it and is kept.
  newcomer.FirstName = "MÁRY ";
  ASSERT_EQ(
      desk_.MergePatientRegistrations("", "", -1, 8, newcomer, merged, coverages).ErrorMessage, "");
  EXPECT_EQ(merged.LastName + "^" + merged.MiddleName, "Smith^Ann") << "married since";

  Execute("UPDATE PATIENTMODULE SET GIVENNAME = 'John', MIDDLENAME = 'JR', NAMEPREFIX = 'Dr.'");
  newcomer.FirstName = "Dr John";
  newcomer.Suffix = "Jr.";
  ASSERT_EQ(
      desk_.MergePatientRegistrations("", "", -1, 8, newcomer, merged, coverages).ErrorMessage, "");
  // Title and suffix are already in what was typed. The stored Dr. and JR, in another field or
  // spelling, must not appear a second time.
  EXPECT_EQ(merged.Prefix + merged.FirstName + merged.MiddleName + merged.Suffix, "Dr JohnJr.");
}

TEST_F(RegistrationTest, AMergedFormHasAllThatEitherRegistrationTold) {
  // Goes through the form's members by their description, so a member added to the form is checked
  // without a change here. The four rounds merge the empty registration into the full one and the
  // reverse, each with the form of either.
  const auto& members = Patient::Type.members;
  for (const bool goes_empty : {true, false}) {
    for (const bool is_of_who_stays : {true, false}) {
      Patient empty, full;
      empty.BirthDate = kNoDate;
      // Values that mean unknown count as nothing told and must give way to the full
      // registration's.
      empty.Ethnicity = "UNK";
      empty.SmokingStatus = "UNKNOWN IF EVER SMOKED";
      for (const Member& member : members) {
        if (member.kind == ValueKind::Text) *static_cast<std::string*>(member.In(&full)) = "1";
        if (member.kind == ValueKind::DateTime) *static_cast<TDateTime*>(member.In(&full)) = 30000;
      }
      // Left blank so that the station makes one, since the loop would otherwise give the same ID
      // 1 in each round. Race and payer need valid values for the form to be accepted.
      full.PatientID.clear();
      full.Race = "2106-3";
      full.FinancialTypeID = desk_.GetFinancialTypesList()[0].ID;
      full.PatientAllergyList.Add().AllergyName = "Nuts";
      ASSERT_EQ(Save(admin_, empty).ErrorMessage + Save(admin_, full).ErrorMessage, "");
      const Patient &from = goes_empty ? empty : full, &to = goes_empty ? full : empty;
      Patient merged;
      TInsuredCoverageSummaryList coverages;
      ASSERT_EQ(desk_
                    .MergePatientRegistrations("", "", from.InternalPatientID, to.InternalPatientID,
                                               is_of_who_stays ? to : from, merged, coverages)
                    .ErrorMessage,
                "");
      for (const Member& member : members) {
        // IDs, keys, the issuer and the version belong to the registration that stays, so they may
        // differ. The rest must equal the full form as the station stored it.
        const bool is_key = member.name.ends_with("PatientID") || member.name == "PatientVersion";
        EXPECT_TRUE(is_key || IsSameMember(merged, full, member))
            << member.name << goes_empty << is_of_who_stays;
      }
    }
  }
}

// The form may be that of either patient, and some front ends send no version.
TEST_F(RegistrationTest, AMergedFormIsCompletedWithoutMixingAddresses) {
  int key = 20;
  for (const auto& [is_of_who_stays, has_version] :
       {std::pair(true, true), {true, false}, {false, true}, {false, false}}) {
    // Each round has patients of its own: 21 and 22, then 23 and 24, up to 28.
    const int shown = ++key, other = ++key;
    AddPatient("P" + std::to_string(shown),
               {{"INTERNALPATIENTID", shown}, {"FAXNUMBER", "1"}, {"NOTES", "Deaf"}});
    AddPatient("P" + std::to_string(other), {{"INTERNALPATIENTID", other},
                                             {"FAXNUMBER", "2"},
                                             {"HOMEPHONE", "3"},
                                             {"ZIPCODE", "89073"},
                                             {"CITY", "Ulm"},
                                             {"EMERGENCYLASTNAME", "Roe"},
                                             {"EMERGENCYPHONE", "4"},
                                             {"GUARFAMILYNAME", "Doe"},
                                             {"GUARCITY", "Ulm"},
                                             {"NOTES", "Asthma"}});
    Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", shown}, {"ALLERGYNAME", "Nuts"}});
    Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", other}, {"ALLERGYNAME", "Latex"}});
    Insert("PATIENTALLERGIES",
           {{"INTERNALPATIENTID", other}, {"ALLERGYNAME", "Nuts"}, {"ALLERGYNOTES", "Shock"}});
    Insert("PATIENTALLERGIES",
           {{"INTERNALPATIENTID", other}, {"ALLERGYNAME", "Nuts"}, {"SEVERITY", "SEVERE"}});
    Patient form = desk_.GetPatientRegistration(shown), merged;
    form.ContactCity = "Bonn";
    // Emptied by the user, which must hold against the other registration's number. A phone number
    // that was blank from the start is filled in.
    form.ContactFax.clear();
    form.GuarantorLastName = "Smith";
    // Without a version the station can't tell by it which state the form was based on. The
    // results must be the same.
    if (!has_version) form.PatientVersion = 0;
    TInsuredCoverageSummaryList coverages;
    const int from = is_of_who_stays ? other : shown, to = is_of_who_stays ? shown : other;
    ASSERT_EQ(
        desk_.MergePatientRegistrations("", "", from, to, form, merged, coverages).ErrorMessage,
        "");
    EXPECT_EQ(merged.InternalPatientID, to);
    EXPECT_EQ(merged.ContactHomePhone, "3");
    EXPECT_EQ(merged.ContactFax, "") << "emptied on purpose";
    // An address is taken as a whole. With Bonn typed in, the postal code of Ulm isn't added, and
    // likewise the guarantor Smith doesn't get Doe's city. The emergency contact was blank, so
    // name and number come over together.
    EXPECT_EQ(merged.ContactCity + merged.ContactZipPostalCode, "Bonn");
    EXPECT_EQ(merged.GuarantorLastName + merged.GuarantorCity, "Smith");
    EXPECT_EQ(merged.EmergencyLastName + merged.EmergencyContactPhone, "Roe4");
    EXPECT_THAT(merged.PatientAllergyList,
                Contains(Field(&TPatientAllergyInfo::AllergyNote, "Shock")));
    EXPECT_THAT(merged.PatientAllergyList,
                Contains(Field(&TPatientAllergyInfo::Severity, "SEVERE")));
    EXPECT_THAT(merged.PatientAllergyList,
                Contains(Field(&TPatientAllergyInfo::AllergyName, "Latex")));
    // The notes of the registration that stays come first, whichever form was sent.
    EXPECT_EQ(merged.Notes, is_of_who_stays ? "Deaf\nAsthma" : "Asthma\nDeaf");

    if (!has_version) continue;
    // The same merge is sent a second time with the same old form. It must succeed and change
    // nothing, so notes and allergies aren't added twice.
    const Patient once = merged;  // by the first click of two
    ASSERT_EQ(
        desk_.MergePatientRegistrations("", "", from, to, form, merged, coverages).ErrorMessage,
        "");
    EXPECT_TRUE(IsSameRecord(merged, once, Patient::Type));
  }
}

// Images say of every patient that nobody else pays.
TEST_F(RegistrationTest, AChildKeepsItsParentAsGuarantorWhicheverFormMergesIt) {
  int key = 20;
  for (const bool is_of_images : {true, false}) {
    const int scanned = ++key, registered = ++key;
    // SELF with HL7UPDATED at N is what images have brought and nobody at the desk has confirmed.
    // It must not replace the mother, whether the form is this patient's or the registered one's.
    AddPatient("P" + std::to_string(scanned), {{"INTERNALPATIENTID", scanned},
                                               {"HL7UPDATED", "N"},
                                               {"GUARANTORRELATION", "SELF"},
                                               {"FAMILYNAME", "Roe"}});
    AddPatient("P" + std::to_string(registered), {{"INTERNALPATIENTID", registered},
                                                  {"GUARANTORRELATION", "MOTHER"},
                                                  {"GUARFAMILYNAME", "Doe"}});
    Patient form = desk_.GetPatientRegistration(is_of_images ? scanned : registered), merged;
    form.ContactHomePhone = "1";
    TInsuredCoverageSummaryList coverages;
    ASSERT_EQ(desk_.MergePatientRegistrations("", "", registered, scanned, form, merged, coverages)
                  .ErrorMessage,
              "");
    EXPECT_EQ(merged.GuarantorPatientRelation + merged.GuarantorLastName, "MOTHERDoe");
  }
}

TEST_F(RegistrationTest, AllergiesGoBackWithWhomAMergeWasWrongFor) {
  for (const int patient : {7, 8}) {
    AddPatient("P" + std::to_string(patient), {{"INTERNALPATIENTID", patient}});
    // Both patients have nuts and only 7 has latex, so the wrong merge leaves 8 with nuts that
    // belong to both.
    Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", patient}, {"ALLERGYNAME", "Nuts"}});
  }
  Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", 7}, {"ALLERGYNAME", "Latex"}});
  AddStudy(1, "P7");
  Patient merged;
  TInsuredCoverageSummaryList coverages;
  ASSERT_EQ(desk_
                .MergePatientRegistrations("", "", 7, 8, desk_.GetPatientRegistration(8), merged,
                                           coverages)
                .ErrorMessage,
            "");
  AddPatient("P7", {{"INTERNALPATIENTID", 9}});
  // Moves the exam to the new registration by SQL, without a call to the service. The allergies
  // must follow it all the same: 9 gets both, while 8 loses latex and keeps its own nuts.
  Execute("UPDATE PATIENTSTUDY SET INTERNALPATIENTID = 9");
  const auto allergies = [&](int patient) {
    return Each(desk_.GetPatientRegistration(patient).PatientAllergyList,
                &TPatientAllergyInfo::AllergyName);
  };
  EXPECT_THAT(allergies(9), testing::UnorderedElementsAre("Nuts", "Latex"));
  EXPECT_THAT(allergies(8), ElementsAre("Nuts"));
}

TEST_F(RegistrationTest, TheStationsRuleMergesAndLinksWithoutAUser) {
  const auto arrive = [&](const char* id, const char* issuer, double birth_date = 25000,
                          const char* ssn = "") {
    Patient patient, found;
    patient.PatientID = id;
    patient.IssuerOfPatientID = issuer;
    patient.LastName = "Gruen";
    patient.FirstName = *ssn ? "Eva" : "Anna";
    patient.BirthDate = birth_date;
    patient.SSN = ssn;
    int type = 0;
    // The 1 is the rule that lets the station decide by itself, where other tests pass 0 or leave
    // it to the user with 2. Each arrival must end with a patient, type 6.
    desk_.AutoDetectPatientConflict(patient, "", "", found, 1, type);
    EXPECT_EQ(type, 6);
    return found.InternalPatientID;
  };
  const int anna = arrive("A1", "CITY");
  // The same issuer with another ID and the same person means a merge, so both IDs lead to one
  // patient. Another issuer, as below, means a separate patient who is linked.
  EXPECT_EQ(arrive("A2", "CITY"), anna) << "merged";
  EXPECT_EQ(arrive("A2", "CITY"), anna) << "known by now";
  const int elsewhere = arrive("W1", "WEST");
  EXPECT_NE(elsewhere, anna);
  EXPECT_TRUE(desk_.AreLinkedPatients("A1", "CITY", "W1", "WEST"));
  EXPECT_EQ(arrive("W1", "WEST"), elsewhere);
  arrive("7", "STATION-0A1B2C3D");  // which that station has made
  EXPECT_TRUE(desk_.AreLinkedPatients("A1", "CITY", "7", "STATION-0A1B2C3D"));
  // A new patient is linked to the whole group, not just to the first match.
  EXPECT_TRUE(desk_.AreLinkedPatients("W1", "WEST", "7", "STATION-0A1B2C3D"));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFLICTTABLE"), 0);
  EXPECT_THAT(desk_.GetIssuerOfPatientIDList(),
              ElementsAre("CITY", "STATION-0A1B2C3D", "UNKNOWN", "WEST"));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTACCESS WHERE ACCESSTYPE LIKE 'AUTO MERGED%'"), 1);
  // Without an ID, or with the birth date 0, the same name isn't enough to merge or link. These
  // arrivals become patients of their own and the doubtful matches go into the table of conflicts,
  // while the linked patients stay three.
  EXPECT_NE(arrive("", "NORTH"), anna) << "emergency rooms call many people the same";
  // So do those of other stations, which make IDs for them.
  const int unknown = arrive("U1", "CITY", 0), other = arrive("8", "STATION-0A1B2C3D", 0);
  EXPECT_NE(other, unknown);
  EXPECT_NE(arrive("9", "STATION-0A1B2C3D", 0), other);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFLICTTABLE"), 3);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM LINKEDPATIENT"), 3);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTACCESS WHERE ACCESSTYPE LIKE 'AUTO LINKED%'"), 4);

  ViewerConfiguration().System().UseSSNFieldForPatientConflict.SetValue(true);
  const int mother = arrive("S1", "CITY", 25001, "123-45-6789");
  // The number and the name are the same but the birth dates aren't, so even with numbers switched
  // on for matching this is another patient.
  EXPECT_NE(arrive("S2", "CITY", 35000, "123-45-6789"), mother) << "a child under her number";
}

TEST_F(RegistrationTest, NamesThatOthersHaveEnteredAreOffered) {
  for (const char* name : {"Nuts", "Nickel", "Nickel", "Iodine"}) {
    Patient patient;
    patient.LastName = "Smith";
    patient.PatientAllergyList.Add().AllergyName = name;
    ASSERT_EQ(Save(admin_, patient).ErrorMessage, "");
    Insert("PATIENTMEDICATIONS", {{"INTERNALPATIENTID", patient.InternalPatientID},
                                  {"DRUGNAME", std::string(name) + "ol"}});
  }
  // The first round runs before the database has added up how often a name was used, the second
  // after it. The offers must be the same.
  for (const bool added_up : {false, true}) {
    if (added_up) {
      Execute("EXECUTE PROCEDURE PROCESS_METASEARCHCOUNTALLERGY");
      Execute("EXECUTE PROCEDURE PROCESS_METASEARCHCOUNTMEDS");
    }
    // Matches the beginning of a name without regard to case and the blank, so Iodine isn't among
    // the two. Nickel, entered twice, is offered once and ahead of Nuts.
    const TPatientAllergyInfoList found = desk_.GetAllergiesByName("n ");
    ASSERT_THAT(found, SizeIs(2));
    EXPECT_EQ(found[0].AllergyName, "Nickel");
    EXPECT_EQ(desk_.GetMedicationsByName("nickelol ")[0].DrugName, "Nickelol");
  }
  // Names come from patients who exist. Once these are deleted, none may be offered, not even from
  // the counts added up before.
  Execute("DELETE FROM PATIENTMODULE");
  EXPECT_TRUE(desk_.GetAllergiesByName("N").empty());
}

}  // namespace
}  // namespace station
