#include "services/priors/matching_rules.h"

#include <gmock/gmock.h>

#include "foundation/convert_error.h"
#include "host/exceptions.h"
#include "services/priors/prior_query.h"

namespace station {
namespace {

using ::testing::HasSubstr;
using ::testing::ThrowsMessage;

TConstraintField Field(const std::string& name, const std::string& source,
                       const std::string& literal = {}) {
  TConstraintField field;
  field.FieldName = name;
  field.CompareType = "Substring";
  field.SourceLocation = source;
  field.LiteralValue = literal;
  return field;
}

TZRConstraintField Same(const std::string& name) {
  return TZRConstraintField(Field(name, "Match Study"));
}
TZRConstraintField Is(const std::string& name, const std::string& literal) {
  return TZRConstraintField(Field(name, "Match Literal", literal));
}

TEST(MatchingRulesTest, FieldsCompareWithTheReferenceStudyOrAText) {
  using Study = TZRStudyCharacterization;
  const Study chest{.Modality = "CT", .BodyPart = "CHEST", .AliasBodyPartID = 1};
  const struct {
    TZRConstraintField field;
    Study test;
    Study reference;
    bool matches;
  } cases[] = {
      {Is("Modality", "CT"), {.Modality = "CT"}, {}, true},
      {Is("Modality", "CT"), {.Modality = "ct"}, {}, true},
      {Is("Modality", "CT"), {.Modality = "PET/CT"}, {}, true},
      {Is("Modality", "CT"), {.Modality = "MR"}, {}, false},
      {Is("Modality", "PET/CT"), {.Modality = "CT"}, {}, false},
      {Is("Modality", ""), {.Modality = "CT"}, {}, false},
      {Same("Modality"), {.Modality = "CT"}, {}, false},
      {Same("Modality"), {}, {}, true},
      {Same("Study Description"),
       {.StudyDescription = "Schädel nativ"},
       {.StudyDescription = "SCHÄDEL"},
       true},
      {Same("Procedure Code"), {.ProcedureCode = "71250\\71260"}, {.ProcedureCode = "71260"}, true},
      {Same("Procedure Description"), {.ProcedureCode = "A"}, {.ProcedureDescription = "A"}, false},
      {Same("Reason for Study"), {.ReasonForStudy = "Pain"}, {.ReasonForStudy = "pain"}, true},
      // Names of one body part, and numbers that only contain each other.
      {Same("Scheduled Body Part"), {.BodyPart = "THORAX", .AliasBodyPartID = 1}, chest, true},
      {Same("Scheduled Body Part"), {.BodyPart = "KNEE", .AliasBodyPartID = 12}, chest, false},
      {Same("Scheduled Body Part"), {.BodyPart = "CHEST"}, chest, true},
      {Same("Scheduled Body Part"), chest, {.BodyPart = "CHEST"}, true},
      {Is("Scheduled Body Part", "chest"), chest, {}, true},
      {Is("Scheduled Body Part", "1"), chest, {}, true},
      {Is("Scheduled Body Part", "KNEE"), chest, {}, false},
  };
  for (const auto& [field, test, reference, matches] : cases) {
    EXPECT_EQ(field.DoesFieldMatch(test, reference), matches) << &test - &cases[0].test;
  }
}

TEST(MatchingRulesTest, TheReferenceStudyChoosesTheGroupAndTheGroupItsPriors) {
  const TZRMatchingGroupMgr model{
      .QueryTags = {},
      .Groups = {{.GroupID = 7,
                  .Constraints = {{{Is("Modality", "MG")}},
                                  {{Is("Modality", "CT"), Same("Scheduled Body Part")}}}},
                 {.GroupID = 8, .Constraints = {{{Is("Modality", "CR")}}}}}};
  const TZRStudyCharacterization ct_chest{.Modality = "CT", .BodyPart = "CHEST"};
  const TZRMatchingGroup* group = model.FindMatchingGroup(ct_chest);
  ASSERT_TRUE(group);
  EXPECT_EQ(group->GroupID, 7);
  EXPECT_TRUE(group->DoStudiesMatch(ct_chest, ct_chest));
  EXPECT_TRUE(group->DoStudiesMatch({.Modality = "MG"}, ct_chest));
  EXPECT_FALSE(group->DoStudiesMatch({.Modality = "CT", .BodyPart = "KNEE"}, ct_chest));
  EXPECT_EQ(model.FindMatchingGroup({.Modality = "CR"})->GroupID, 8);
  EXPECT_FALSE(model.FindMatchingGroup({.Modality = "US"}));
  EXPECT_TRUE(TZRMatchingGroup{}.DoStudiesMatch({}, ct_chest));
}

TEST(MatchingRulesTest, ARuleThatMakesNoSenseIsRefused) {
  TConstraintField lower_case = Field("Modality", "Match Study");
  lower_case.CompareType = "substring";
  const std::pair<TConstraintField, std::string> cases[] = {
      {Field("Room", "Match Study"), "No Constraint Field registered for ID 'Room'"},
      {Field("Modality", "Study"), "Invalid SourceLocation 'Study'"},
      {lower_case, "Invalid Comparison Type 'substring'"},
  };
  for (const auto& [field, message] : cases) {
    EXPECT_THAT([&] { TZRConstraintField{field}; }, ThrowsMessage<EExceptionMsg>(message));
  }
}

TEST(PriorQueryTest, IsComposedFromTagsAndTheReferenceStudy) {
  TDicomQueryInfo ct;
  ct.PatientID = "P1";
  ct.PIDIssuer = "CITY";
  ct.Modality = "CT";
  ct.StudyDate = "20150312";
  ct.StudyDescription = "CHEST  PA LAT";
  ct.ScheduledBodyPart = "THORAX";
  const struct {
    std::string tags;
    std::string TDicomQueryInfo::*member;
    std::string value;
  } cases[] = {
      {"PatientID,IssuerOfPatientID,Modality", &TDicomQueryInfo::PIDIssuer, "CITY"},
      {"PatientID,Modality", &TDicomQueryInfo::PIDIssuer, ""},
      {"PatientID, Modality", &TDicomQueryInfo::Modality, ""},
      {"Status:SIGNED\\READ", &TDicomQueryInfo::Status, "SIGNED\\READ"},
      {"StudyDate:52", &TDicomQueryInfo::StudyDate, "20140313-20160310"},
      {"StudyDate:0", &TDicomQueryInfo::StudyDate, "20150312-20150312"},
      {"StudyDescription", &TDicomQueryInfo::StudyDescription, "*CHEST  PA LAT*"},
      {"StudyDescription:%REFSTUDYDESC2%", &TDicomQueryInfo::StudyDescription, "*PA*"},
      {"StudyDescription:%MODALITY% %X% %BODYPART%", &TDicomQueryInfo::StudyDescription,
       "*CT %X% THORAX*"},
      {"StudyDescription:%REFSTUDYDESC9%", &TDicomQueryInfo::StudyDescription, ""},
  };
  for (const auto& [tags, member, value] : cases) {
    EXPECT_EQ(ComposeDicomQuery(tags, ct).*member, value) << tags;
  }
  EXPECT_THROW(ComposeDicomQuery("StudyDate:year", ct), EConvertError);
  EXPECT_TRUE(IsEmpty(ComposeDicomQuery("Whatever", ct)));
}

}  // namespace
}  // namespace station
