// What is on record of a patient's health stays as it was entered.

#include <gmock/gmock.h>

#include "contract/ris_patient_health_information_service.h"
#include "contract/ris_patient_lab_result_service.h"
#include "tests/services/worklist/worklist_test.h"
#include "tests/support/at_once.h"
#include "tests/support/each.h"

namespace station {
namespace {

using enum TDBResultStatus;

// Patient 7 is there for each test. Tests that need a second person at work log in once more, as
// the services tell apart what each user has been shown.
class HealthInformationTest : public WorklistTest {
 protected:
  HealthInformationTest() { AddPatient("P1", {{"INTERNALPATIENTID", 7}}); }

  // Has to stand before the two services, since members are set up in the order of their
  // declaration and both take this connection.
  const ServiceConnection admin_ = LogIn(TestDatabase::kAdministrator);
  CoRISPatientHealthInformationService health_{admin_};
  CoRISPatientLabResultService lab_{admin_};
};

TEST_F(HealthInformationTest, ListsAreReplacedAndKeepTheirKeys) {
  Insert("PROBCODES", {{"PROBCODEID", 50}, {"PROBCODENAME", "44054006"}, {"ISCRITICAL", "Y"}});
  TPatientProbInfoList problems;
  // The second entry has the code -1 and no date. It says that the patient is known to have no
  // problems, and comes back with a code name of its own.
  for (const auto& [code, date] : {std::pair{50, 46000.0}, {-1, 0.0}}) {
    TPatientProbInfo& problem = problems.Add();
    problem.PatientProbID = -1;
    problem.ProbCodeID = code;
    problem.ProbDate = date;
  }
  ASSERT_EQ(health_.PostPatientProblem(7, problems).ErrorMessage, "");
  problems = health_.GetPatientProblem(7);
  ASSERT_EQ(problems.size(), 2u);
  // The entry without a date comes first, although it was added last.
  EXPECT_EQ(problems[0].ProbCodeName, "160245001") << "known to have none, without a date";
  EXPECT_EQ(problems[0].ProbDate, 0);
  EXPECT_TRUE(problems[1].Critical);

  // The key is kept to show that the next post changes the stored row. Deleting and inserting it
  // again would give the problem another key.
  const int key = problems[1].PatientProbID;
  problems.Delete(0);
  problems[0].Status = 2;
  ASSERT_EQ(health_.PostPatientProblem(7, problems).ErrorMessage, "");
  EXPECT_EQ(health_.GetPatientProblem(7)[0].PatientProbID, key);
  // One row is left with the new status, and the problem that was missing from the list is gone.
  EXPECT_EQ(Number("SELECT SUM(PROBLEMSTATUS) FROM PATIENTPROBLEM"), 2);
  EXPECT_NE(health_.PostPatientProblem(999, problems).Status, dbrsSuccess);
  // The code isn't in PROBCODES. The refused post must leave the stored list as it was, hence the
  // count after it.
  problems[0].ProbCodeID = 999;  // would never be shown
  EXPECT_NE(health_.PostPatientProblem(7, problems).Status, dbrsSuccess);
  EXPECT_EQ(health_.GetPatientProblem(7).size(), 1u);

  TPatientFamilyHistoryInfoList family;
  TPatientFamilyHistoryInfo& mother = family.Add();
  mother.InternalFamilyHistoryID = -1;
  mother.RelationShipID = health_.GetRelationShip()[0].RelationShipID;
  mother.ProbCodeID = 50;
  ASSERT_EQ(health_.PostPatientFamilyHistory(7, family).ErrorMessage, "");
  family = health_.GetPatientFamilyHistory(7);
  ASSERT_EQ(family.size(), 1u);
  EXPECT_EQ(family[0].ProbCodeName, "44054006");
  // The form sends no time of change; the service sets it.
  EXPECT_GT(family[0].DateModified, 0);

  TPatientCarePlanInfoList plan;
  for (const char* const goal : {"Walk", "Eat"}) {
    TPatientCarePlanInfo& step = plan.Add();
    step.InternalCarePlanID = -1;
    step.Goal = goal;
  }
  ASSERT_EQ(health_.PostPatientCarePlan(7, plan).ErrorMessage, "");
  // The goal that was entered last is listed first.
  EXPECT_EQ(health_.GetPatientCarePlan(7)[0].Goal, "Eat");

  // Who doesn't see the patient learns nothing by counting keys.
  AddUser("visitor");
  // Takes away the access of the visitor's group, so that the patient can't be seen by this user.
  // The list is then empty, just as it would be for a patient without problems.
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 0 WHERE GROUPNAME = 'visitor'");
  CoRISPatientHealthInformationService visitor(LogIn("visitor"));
  EXPECT_TRUE(visitor.GetPatientProblem(7).empty());
}

TEST_F(HealthInformationTest, AnOlderListUndoesNothingThatAColleagueHasChanged) {
  AddUser("clerk");
  // Gives the right to every role, so it has to come after AddUser has made the clerk's.
  Execute("UPDATE ROLELIST SET CANUPDATEPATIENTINFO = 'Y'");
  CoRISPatientHealthInformationService colleague(LogIn("clerk"));
  TPatientProbInfoList problems;
  TPatientProbInfo& none = problems.Add();
  none.PatientProbID = -1;
  none.ProbCodeID = -1;
  ASSERT_EQ(health_.PostPatientProblem(7, problems).ErrorMessage, "");

  // Both users now hold the same state of the one problem. Then each changes a different field of
  // it: the colleague the status, the user the source.
  problems = health_.GetPatientProblem(7);
  TPatientProbInfoList changed = colleague.GetPatientProblem(7);
  changed[0].Status = 2;
  ASSERT_EQ(colleague.PostPatientProblem(7, changed).ErrorMessage, "");
  problems[0].ProbSource = "Mother";
  // The form still carries the old status. It is compared with what the user was shown, so only
  // the source counts as changed and the colleague's 2 stays. The second save sends the same old
  // status again and mustn't undo it either.
  for (int i = 0; i < 2; ++i) {  // the form stays open
    ASSERT_EQ(health_.PostPatientProblem(7, problems).ErrorMessage, "");
    EXPECT_EQ(Number("SELECT PROBLEMSTATUS FROM PATIENTPROBLEM WHERE PROBLEMSOURCE = 'Mother'"), 2);
  }
  // The open form is saved while the codes have other numbers. The problem, which nobody has
  // changed, must neither be refused nor get lost or stored twice.
  Execute("UPDATE PROBCODES SET PROBCODEID = -PROBCODEID");  // while a new release is read in
  ASSERT_EQ(health_.PostPatientProblem(7, problems).ErrorMessage, "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTPROBLEM"), 1);
}

TEST_F(HealthInformationTest, AResultIsChangedAsAWholeAndARemovedOneStaysAway) {
  AddUser("clerk");
  Execute("UPDATE ROLELIST SET CANUPDATEPATIENTINFO = 'Y'");
  CoRISPatientLabResultService colleague(LogIn("clerk"));
  const auto post = [](CoRISPatientLabResultService& desk, const TPatientLabResultInfoList& form) {
    EXPECT_EQ(desk.PostPatientLabResults(7, form, "", "").ErrorMessage, "");
  };
  // The user holds results 1, 2 and 3. Meanwhile the colleague removes 3 and gives the other two a
  // unit.
  TPatientLabResultInfoList form;
  for (const char* const code : {"1", "2", "3"}) form.Add().TestCode = code;
  post(lab_, form);
  form = lab_.GetPatientLabResults(7);
  TPatientLabResultInfoList theirs = colleague.GetPatientLabResults(7);
  theirs.Delete(2);
  theirs[0].ResultUnit = theirs[1].ResultUnit = "mg/l";
  post(colleague, theirs);
  // A value means nothing without its unit, so the user's result 1 is stored whole, with the empty
  // unit of the form. Merging field by field would make it 5 mg/l, which nobody has entered.
  // Result 2 is untouched in the form and keeps the colleague's unit, and 3 stays away although
  // the form still has it.
  form[0].ResultValue = 5;  // in the unit that the form shows
  form.Add().ResultUnit = "new";
  // The entry "new" has no key in the form, and yet the second save mustn't store it again.
  for (int i = 0; i < 2; ++i) {  // the form stays open
    post(lab_, form);
    EXPECT_THAT(Each(colleague.GetPatientLabResults(7), &TPatientLabResultInfo::ResultUnit),
                testing::ElementsAre("", "mg/l", "new"));
  }

  // The colleague removes the new one, too, and the user another one, which comes back.
  theirs = colleague.GetPatientLabResults(7);
  theirs.Delete(2);
  post(colleague, theirs);
  // This is result 2. Once it is deleted from the form, only result 1 is left: the form still
  // holds "new", but the colleague has removed that one.
  const TPatientLabResultInfo removed = form[1];
  form.Delete(1);
  post(lab_, form);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTLABRESULT"), 1);
  // Adding it again after a save without it counts as a new entry, so it is stored, unlike a
  // result that was in the form all the time.
  form.Add(removed);
  post(lab_, form);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTLABRESULT"), 2);

  // A new one that the colleague removes can be entered once more by whoever has seen that.
  TPatientLabResultInfoList again;
  again.Add().TestCode = "4";
  for (int i = 0; i < 2; ++i) {
    // Called for its effect: the service notes what the user has seen. In the second round the
    // user has thus seen that "4" is gone, and posting the same entry without a key stores it
    // anew. Without this call it would stay away, as "new" did above.
    lab_.GetPatientLabResults(7);
    post(lab_, again);
    EXPECT_EQ(colleague.GetPatientLabResults(7).size(), 1u);
    post(colleague, {});
  }
}

TEST_F(HealthInformationTest, AResultThatIsThereTwiceStaysWhenTheOtherOneIsChanged) {
  lab_.GetPatientLabResults(7);
  TPatientLabResultInfoList form;
  // Two equal results without keys are two results and mustn't be taken for one.
  for (int i = 0; i < 2; ++i) form.Add().TestCode = "1";
  // Each round changes the unit of the first one. The form has no key to find its row by, so the
  // service has to tell from the earlier save which row to change. Otherwise the old state would
  // stay as a third row, or the equal one would be lost.
  for (const char* const unit : {"", "mg/l", "g/l"}) {  // the form stays open
    form[0].ResultUnit = unit;
    ASSERT_EQ(lab_.PostPatientLabResults(7, form, "", "").ErrorMessage, "");
    EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTLABRESULT"), 2) << unit;
  }
}

TEST_F(HealthInformationTest, OfSeveralListsThatAreSavedAtOnceOneStays) {
  AddUser("clerk");
  Execute("UPDATE ROLELIST SET CANUPDATEPATIENTINFO = 'Y'");
  std::vector<ServiceConnection> desks;
  // Each call gets a connection of its own, though all belong to the same user.
  for (int i = 0; i < 8; ++i) desks.push_back(LogIn("clerk"));
  TPatientCarePlanInfoList plan;
  plan.Add().InternalCarePlanID = -1;
  TPatientLabResultInfoList results;
  results.Add().TestCode = "2345-7";
  for (int round = 0; round < 3; ++round) {
    // Odd numbers save the care plan and even ones the results, so four calls compete for each
    // list.
    const auto save = [&](int i) {
      const TDBPostResultInfo result =
          i % 2 ? CoRISPatientHealthInformationService(desks[i]).PostPatientCarePlan(7, plan)
                : CoRISPatientLabResultService(desks[i]).PostPatientLabResults(7, results, "", "");
      EXPECT_EQ(result.ErrorMessage, "");
    };
    EXPECT_THAT(AtOnce(8, save), testing::IsEmpty());
    // A list replaces the one before it, even if both were saved at the same moment. If each call
    // looked at the empty list first and then inserted, there would be up to four entries.
    EXPECT_EQ(health_.GetPatientCarePlan(7).size(), 1u);
    EXPECT_EQ(lab_.GetPatientLabResults(7).size(), 1u);
  }
}

TEST_F(HealthInformationTest, ResultsThatCameWhileAFormWasOpenStay) {
  const auto result = [](const char* code) {
    TPatientLabResultInfo info;
    info.TestCode = code;
    return info;
  };
  TPatientLabResultInfoList form;
  form.Add(result("1"));
  form.Add(result("2"));
  ASSERT_EQ(lab_.PostPatientLabResults(7, form, "", "").ErrorMessage, "");
  form = lab_.GetPatientLabResults(7);
  // Written past the service after the form was loaded, as a result that arrives from elsewhere.
  // The user hasn't seen it.
  Execute("INSERT INTO PATIENTLABRESULT (INTERNALPATIENTID, TESTNAME) VALUES (7, '3')");
  // The form now holds 2 and 4. Result 1 goes because the user saw and removed it; 3 is missing
  // from the form as well but stays, as it was never shown.
  form.Delete(0);
  form.Add(result("4"));
  for (int i = 0; i < 2; ++i) {  // a form that is saved again has no key for what was new
    ASSERT_EQ(lab_.PostPatientLabResults(7, form, "", "").ErrorMessage, "");
  }
  EXPECT_THAT(Each(lab_.GetPatientLabResults(7), &TPatientLabResultInfo::TestCode),
              testing::UnorderedElementsAre("2", "3", "4"));
  // The list that was read for the check above has shown the user result 3, too, so an empty form
  // now removes everything.
  ASSERT_EQ(lab_.PostPatientLabResults(7, {}, "", "").ErrorMessage, "");
  EXPECT_EQ(lab_.GetPatientLabResults(7).size(), 0u) << "the user has seen them all by now";
}

TEST_F(HealthInformationTest, ResultsKeepWhatTheirFormDoesntShow) {
  const int physician = AddUser("house");
  Insert("LOINC", {{"LOINC_NUM", "2345-7"}, {"LONGCOMMONNAME", "Glucose [Mass/volume] in Serum"}});
  Insert("LOINC", {{"LOINC_NUM", "718-7"}, {"LONGCOMMONNAME", "Hemoglobin [Mass/volume]"}});
  Insert("LOINC", {{"LOINC_NUM", "62290-2"}, {"LONGCOMMONNAME", "1,25-Dihydroxyvitamin D"}});
  TPatientLabResultInfoList results;
  // The first result has a valid value, which is 0, and a physician who is a user. The second has
  // no value and a physician known by a typed name only.
  for (const bool has_value : {true, false}) {
    TPatientLabResultInfo& result = results.Add();
    result.ObservationSubID = has_value ? "1" : "2";
    result.TestCode = "2345-7";
    result.ResultValueIsValid = has_value;
    result.OrderedPhysician->LastName = "Typed";
    result.OrderedPhysician->InternalUserID = has_value ? physician : 0;
    result.SpecimenRejectReason = "Hemolyzed";
  }
  ASSERT_EQ(lab_.PostPatientLabResults(7, results, "", "").ErrorMessage, "");
  // Sets a column that the form doesn't show. Saving the results again must leave it alone, so
  // rows have to be updated and not written anew.
  Execute("UPDATE PATIENTLABRESULT SET CPOE = 'Y'");

  results = lab_.GetPatientLabResults(7);
  ASSERT_EQ(results.size(), 2u);
  EXPECT_TRUE(results[0].ResultValueIsValid) << "0 is a value";
  EXPECT_FALSE(results[1].ResultValueIsValid);
  // Where the physician is a user, the name of the user replaces the typed one.
  EXPECT_EQ(results[0].OrderedPhysician->LastName, "house");
  EXPECT_EQ(results[1].OrderedPhysician->LastName, "Typed");
  EXPECT_EQ(results[1].TestName, "Glucose [Mass/volume] in Serum");
  EXPECT_EQ(results[1].OrderedDate, 0);
  ASSERT_EQ(lab_.PostPatientLabResults(7, results, "", "").ErrorMessage, "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTLABRESULT WHERE CPOE = 'Y'"), 2);
  // The missing value is still missing after the second save and hasn't become a 0.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTLABRESULT WHERE RESULTVALUE = 0"), 1);

  // One that can't be stored changes nothing.
  results.Delete(0);
  // Too long for its column. The post also leaves out the other result, and this removal has to be
  // taken back with the rest, so both are still there.
  results[0].ResultUnit = std::string(65, 'm');
  EXPECT_NE(lab_.PostPatientLabResults(7, results, "", "").Status, dbrsSuccess);
  EXPECT_EQ(lab_.GetPatientLabResults(7).size(), 2u);
  // An unknown patient is refused even if there is nothing to store.
  EXPECT_NE(lab_.PostPatientLabResults(999, {}, "", "").Status, dbrsSuccess);

  // A text is looked for in codes and names, and an empty one finds all three. Small letters will
  // do, and brackets stand for themselves. A comma parts alternatives, so "9999,Glucose" finds one
  // by its second half, but a name with a comma in it is found as well.
  const std::pair<const char*, int> searches[] = {{"", 3},
                                                  {"2345", 1},
                                                  {"Hemoglobin [Mass/volume]", 1},
                                                  {"9999,Glucose", 1},
                                                  {"glucose", 1},
                                                  {"9999", 0},
                                                  {"1,25-dihydroxy", 1}};
  for (const auto& [text, count] : searches) {
    EXPECT_EQ(lab_.GetLoincs(text).size(), count) << text;
  }
  Execute("UPDATE ROLELIST SET ISREADINGPHYSICIAN = 'Y' WHERE ROLENAME = 'house'");
  EXPECT_EQ(lab_.FindOrderedPhysicians("hou", {}).size(), 1u);
  // Somebody who no longer works here can still be chosen.
  Execute("UPDATE USERLIST SET STATUS = 'INACTIVE' WHERE USERNAME = 'house'");
  EXPECT_EQ(lab_.FindOrderedPhysicians("hou", {}).size(), 1u) << "the result may be an old one";
}

}  // namespace
}  // namespace station
