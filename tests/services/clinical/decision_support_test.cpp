// Rules tell physicians what to consider with a patient, and can do nothing else.

#include <gmock/gmock.h>

#include "contract/clinical_decision_support_service.h"
#include "tests/services/records/storing_test.h"
#include "tests/support/ct_image.h"

namespace station {
namespace {

// Each test posts rules through the service and then asks which of them a patient meets, so saving
// and looking up are checked together.
class DecisionSupportTest : public StoringTest {
 protected:
  // Gives a rule that a lookup for role 1 can find: it is active and names that role. The key -1
  // stands for a rule that isn't stored yet; the service hands out the real one in its list of
  // saved rules.
  TClinicalDecisionSupportInfo Rule(const std::string& name, const std::string& criteria) {
    TClinicalDecisionSupportInfo rule;
    rule.InternalClinSuppID = -1;
    rule.ClinSuppName = name;
    rule.Criteria = criteria;
    rule.IsActive = true;
    rule.RoleList.Add().InternalCodeID = 1;
    return rule;
  }
};

TEST_F(DecisionSupportTest, FindsTheRulesThatAPatientMeets) {
  // The birth date is a day number, early enough for the patient to meet PM.AGE > 65.
  Insert("PATIENTMODULE",
         {{"PATIENTID", "P1"}, {"ISSUEROFPATIENTID", "H"}, {"SEX", "F"}, {"BIRTHDATE", 7306}});
  const int patient = Number("SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P1'");
  // The status is what keeps "No longer allergic" from being met below, although the name of the
  // allergy fits.
  Insert("PATIENTALLERGIES",
         {{"INTERNALPATIENTID", patient}, {"ALLERGYNAME", "Latex"}, {"STATUS", "I"}});
  // As forms save a visit whose patient nobody has weighed.
  Insert("PATIENTVISIT", {{"INTERNALPATIENTID", patient}, {"WEIGHT", 0}});
  CoClinicalDecisionSupportService service(admin_);
  TClinicalDecisionSupportInfoList rules, saved, refused;
  // Four of the seven are met. Small letters make no difference, and an empty condition holds for
  // the patient. The SQL comment ends in an odd apostrophe, so text that is put behind the
  // condition on the same line would be lost, and counting quotes would go wrong. "Light" isn't
  // met, because a weight of 0 means an unknown one and not one below 50.
  for (const auto& [name, criteria] : {std::pair{"Old", "PM.AGE > 65"},
                                       {"Typed in small letters", "pm.age > 65"},
                                       {"With a comment", "PM.SEX = 'F' -- the patient's: F"},
                                       {"Man", "PM.SEX = 'M'"},
                                       {"No longer allergic", "PA.ALLERGYNAME = 'Latex'"},
                                       {"Light", "PV.WEIGHT < 50"},
                                       {"All", ""}}) {
    rules.Add(Rule(name, criteria));
  }
  // Role 1 is now in the first rule twice. It has to be stored once, which the rule that is read
  // back by its key shows.
  rules[0].RoleList.Add().InternalCodeID = 1;  // once more
  IntArray keys;
  const auto posted = service.PostClinicalDecisionSupport(rules, {}, saved, refused, keys);
  ASSERT_EQ(saved.size(), 7u) << posted.ErrorMessage;
  TClinicalDecisionSupportInfo shown;
  service.GetClinicalDecisionSupportInfoByID(saved[0].InternalClinSuppID, shown);
  EXPECT_EQ(shown.RoleList.size(), 1u);
  std::vector<std::string> names;
  for (const auto& rule : service.GetClinicalDecisionSupportByPatientIDAndRoleID(patient, 1)) {
    names.push_back(rule.ClinSuppName);
  }
  // The order counts here, too: rules come back as they were posted.
  EXPECT_THAT(names,
              ::testing::ElementsAre("Old", "Typed in small letters", "With a comment", "All"));

  // A condition that writes through a procedure.
  TClinicalDecisionSupportInfoList bad;
  const CTImage image;
  Store(*image.Make());
  // Selecting from a procedure runs it, so this condition would delete the stored object as soon
  // as it was tried out. The count at the end shows that the rule was refused without being run.
  bad.Add(Rule("Bad",
               "EXISTS(SELECT 1 FROM DELETESERIESOBJECT('" + image.SOPInstanceUID() + "', 'x'))"));
  EXPECT_NE(service.PostClinicalDecisionSupport(bad, {}, saved, refused, keys).ErrorMessage, "");
  EXPECT_EQ(refused.size(), 1u);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTS"), 1);
}

TEST_F(DecisionSupportTest, RefusesAMistypedConditionAndGoesOnWithoutAStoredOne) {
  Insert("PATIENTMODULE", {{"PATIENTID", "P1"}, {"ISSUEROFPATIENTID", "H"}, {"BIRTHDATE", 7306}});
  const int patient = Number("SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P1'");
  CoClinicalDecisionSupportService service(admin_);
  TClinicalDecisionSupportInfoList saved, refused;
  IntArray keys;
  // Posts a single rule and returns the error text, which is empty when the rule was saved. The
  // output lists are shared by the calls.
  const auto post = [&](const TClinicalDecisionSupportInfo& rule) {
    TClinicalDecisionSupportInfoList rules;
    rules.Add(rule);
    return service.PostClinicalDecisionSupport(rules, {}, saved, refused, keys).ErrorMessage;
  };
  // The message names the rule and the unknown column, so that whoever typed the condition can
  // find the mistake.
  EXPECT_EQ(post(Rule("Mistyped", "PM.SEKS = 'F'")),
            "The condition of Mistyped can't be used: Column unknown PM.SEKS");
  // April has 30 days, so this text can't be turned into a date. That has to be noticed when the
  // rule is saved, not when a patient is opened.
  EXPECT_EQ(
      post(Rule("No day", "PM.BIRTHDATE > '31.04.1960'")),
      "The condition of No day can't be used: A text stands where a number or a date has to be.");
  // Nobody has results yet.
  EXPECT_EQ(
      post(Rule("Comma", "PLAB.TESTNAME = 'Creatinine' AND PLAB.RESULTVALUE > '1,5'")),
      "The condition of Comma can't be used: A text stands where a number or a date has to be.");
  // LIKE compares as text, so a text beside a numeric column is fine here. The same goes for
  // COALESCE with an empty text in the next rule, and for quotes that stand within a comment.
  EXPECT_EQ(post(Rule("Digits", "PLAB.RESULTVALUE LIKE '1%'")), "");
  EXPECT_EQ(post(Rule("Any", "COALESCE(PLAB.RESULTVALUE, '') <> ''")), "");
  EXPECT_EQ(post(Rule("Noted", "PM.SEX = 'F' -- not 'O'")), "");
  // A name of nothing but blanks counts as none.
  EXPECT_EQ(post(Rule(" ", "")), "A rule needs a name");
  // A rule that isn't active may be saved with an unfinished condition.
  TClinicalDecisionSupportInfo draft = Rule("Draft", "PM.SEX =");
  draft.IsActive = false;
  EXPECT_EQ(post(draft), "");
  EXPECT_EQ(post(Rule("Old", "PM.AGE > 65")), "");
  // Makes the draft active behind the service's back, so that a condition which can't be run is
  // now among the active ones.
  Execute("UPDATE CLINICALDECISIONSUPPORT SET ISACTIVE = 'Y'");
  // The broken condition is passed over and doesn't spoil the lookup. Only "Old" is left, as the
  // patient has neither a sex nor any results on record for the other rules to meet.
  const auto met = service.GetClinicalDecisionSupportByPatientIDAndRoleID(patient, 1);
  ASSERT_EQ(met.size(), 1u);
  EXPECT_EQ(met[0].ClinSuppName, "Old");
}

// 200 rows in each of four tables are 1,600 million together.
TEST_F(DecisionSupportTest, LooksForEachPartByItselfForAPatientWithALongHistory) {
  Insert("PATIENTMODULE", {{"PATIENTID", "P1"}, {"ISSUEROFPATIENTID", "H"}, {"SEX", "F"}});
  const int patient = Number("SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P1'");
  // Medications, allergies and results share the names N1 to N200, so that a condition can ask for
  // the same name in two tables. The visits are numbered 1 to 200.
  for (int i = 1; i <= 200; ++i) {
    const std::string name = "N" + std::to_string(i);
    Insert("PATIENTMEDICATIONS", {{"INTERNALPATIENTID", patient}, {"DRUGNAME", name}});
    Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", patient}, {"ALLERGYNAME", name}});
    Insert("PATIENTLABRESULT", {{"INTERNALPATIENTID", patient}, {"TESTNAME", name}});
    Insert("PATIENTVISIT", {{"INTERNALPATIENTID", patient}, {"INTERNALVISITID", i}});
  }
  // Each condition stands with whether the patient meets it. An OR within quotes, brackets or CASE
  // doesn't part the whole condition, and AND binds more closely than OR. Parts that concern one
  // table have to hold for the same row: no single result is named both N1 and N2, even if the
  // second column comes without its prefix. Parts on different tables may be met by different
  // rows, unless a comparison ties them: medication N2 and allergy N2 fit together, whatever
  // result N1 is.
  const std::pair<const char*, bool> cases[] = {
      {"PMED.DRUGNAME = 'X' or PA.ALLERGYNAME = 'X' OR PLAB.TESTNAME = 'X' OR PV.HEIGHT = 3",
       false},
      {"PMED.DRUGNAME = 'X' OR PA.ALLERGYNAME = 'X' OR PLAB.TESTNAME = 'N200' OR PV.HEIGHT = 3",
       true},
      {"PM.SEX = 'F' AND PMED.DRUGNAME = 'N1 OR N2' OR PM.SEX = 'M'", false},
      {"CASE WHEN PM.SEX = 'M' OR PM.SEX = 'F' THEN 1 ELSE 0 END = 1", true},
      {"(PM.SEX = 'M' OR PM.SEX = 'F') AND PMED.DRUGNAME = 'N7'", true},
      {"PM.SEX = 'F' AND (PMED.DRUGNAME = 'X' OR (PA.ALLERGYNAME = 'X' OR PLAB.TESTNAME = 'X'))"
       " AND PV.INTERNALVISITID BETWEEN 1 AND 200",
       false},
      {"NOT (PM.SEX = 'F' OR PMED.DRUGNAME = 'X') AND PM.PATIENTID IN ('P1')", false},
      {"PMED.DRUGNAME > '' AND (PA.ALLERGYNAME > '' AND PLAB.TESTNAME = 'X')"
       " AND PV.INTERNALVISITID BETWEEN 1 AND 200",
       false},
      {"PLAB.TESTNAME = 'N1' AND PMED.DRUGNAME = 'N2' AND PA.ALLERGYNAME = PMED.DRUGNAME", true},
      {"PLAB.TESTNAME = 'N1' AND PMED.DRUGNAME = 'N2' AND PLAB.TESTNAME = 'N2'", false},
      {"PLAB.TESTNAME = 'N1' AND TESTNAME = 'N2'", false},
      {"PM.SEX = 'F' AND HEIGHT = 3", false},
      {"DRUGNAME = 'N1' AND TESTNAME = 'N2' AND ALLERGYNAME = 'X'", false}};
  CoClinicalDecisionSupportService service(admin_);
  TClinicalDecisionSupportInfoList rules, saved, refused;
  IntArray keys;
  std::vector<std::string> expected, met;
  for (const auto& [criteria, is_met] : cases) {
    // The number of rules so far makes the names differ, from "Rule 0" on, since a name can't be
    // used twice.
    rules.Add(Rule("Rule " + std::to_string(rules.size()), criteria));
    if (is_met) expected.push_back(criteria);
  }
  service.PostClinicalDecisionSupport(rules, {}, saved, refused, keys);
  for (const auto& rule : service.GetClinicalDecisionSupportByPatientIDAndRoleID(patient, 1)) {
    met.push_back(rule.Criteria);
  }
  // Both lists are in the order of the cases, so the comparison names the condition that went
  // wrong. Four of them are expected.
  EXPECT_EQ(met, expected);
}

TEST_F(DecisionSupportTest, SavesNoneOfTheRulesWhenANameIsTaken) {
  CoClinicalDecisionSupportService service(admin_);
  TClinicalDecisionSupportInfoList rules, saved, refused;
  IntArray keys;
  for (const char* name : {"A", "B", "C"}) rules.Add(Rule(name, ""));
  service.PostClinicalDecisionSupport(rules, {}, saved, refused, keys);
  ASSERT_EQ(saved.size(), 3u);

  // Takes over the saved rules with their keys, so the next post changes these rules and adds
  // none.
  rules = std::exchange(saved, {});
  // The first rule is now B and the second A. Saved one after the other, the first would clash
  // with the stored B, so names have to be compared as they will be after the whole post.
  std::swap(rules[0].ClinSuppName, rules[1].ClinSuppName);
  EXPECT_EQ(service.PostClinicalDecisionSupport(rules, {}, saved, refused, keys).Status,
            TDBResultStatus::dbrsSuccess);
  EXPECT_EQ(saved.size(), 3u) << "two may exchange their names";

  // C is left out of the post but stays stored. The second rule therefore asks for a name that is
  // taken, while D, the new name of the first, is free.
  rules.Elements().pop_back();
  rules[0].ClinSuppName = "D";
  rules[1].ClinSuppName = "C";
  // The post is saved as a whole or not at all: D is possible by itself, but the clash over C
  // holds it back as well. Only the rule that clashes is listed as refused.
  const auto posted = service.PostClinicalDecisionSupport(rules, {}, saved, refused, keys);
  EXPECT_EQ(posted.Status, TDBResultStatus::dbrsKeyViolation);
  ASSERT_EQ(refused.size(), 1u);
  EXPECT_EQ(refused[0].ClinSuppName, "C");
  EXPECT_THAT(keys, ::testing::IsEmpty());
  TRoleSummaryInfoList roles;
  TClinicalDecisionSupportSummaryInfoList summary;
  TClinicalDecisionSupportInfo first;
  service.GetAllRolesAndClinicalDecisionSupportSummary(roles, summary, first);
  std::vector<std::string> names;
  for (const auto& rule : summary) names.push_back(rule.ClinSuppName);
  // These are the names from after the exchange, in the order in which the rules were first saved.
  EXPECT_THAT(names, ::testing::ElementsAre("B", "A", "C"));
  EXPECT_EQ(first.RoleList.size(), 1u);

  rules = {};
  // The same with new rules. The taken name stands in the middle, so neither the rule before it
  // nor the one after it may be saved.
  for (const char* name : {"D", "C", "E"}) rules.Add(Rule(name, ""));
  service.PostClinicalDecisionSupport(rules, {}, saved, refused, keys);
  EXPECT_TRUE(saved.empty());
  EXPECT_EQ(refused.size(), 1u);
}

}  // namespace
}  // namespace station
