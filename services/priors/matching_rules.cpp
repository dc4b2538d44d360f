#include "services/priors/matching_rules.h"

#include <algorithm>
#include <string_view>

#include "foundation/text.h"
#include "host/exceptions.h"

namespace station {
namespace {

using Study = TZRStudyCharacterization;

const struct {
  std::string_view name;
  std::string Study::*attribute;
} kAttributes[] = {
    {"Modality", &Study::Modality},
    {"Scheduled Body Part", &Study::BodyPart},
    {"Study Description", &Study::StudyDescription},
    {"Reason for Study", &Study::ReasonForStudy},
    {"Procedure Description", &Study::ProcedureDescription},
    {"Procedure Code", &Study::ProcedureCode},
};

std::string Study::*AttributeOf(const std::string& name) {
  for (const auto& known : kAttributes) {
    if (known.name == name) return known.attribute;
  }
  throw EExceptionMsg("No Constraint Field registered for ID '" + name + "'");
}

bool IsLiteralSource(const std::string& source) {
  if (source == "Match Literal") return true;
  if (source == "Match Study") return false;
  throw EExceptionMsg("Invalid SourceLocation '" + source + "'");
}

bool Contains(const std::string& text, const std::string& part) {
  if (text == part) return true;
  return !part.empty() && ZRUpperCase(text).find(ZRUpperCase(part)) != std::string::npos;
}

}  // namespace

TZRConstraintField::TZRConstraintField(const TConstraintField& definition)
    : attribute_(AttributeOf(definition.FieldName)),
      is_literal_(IsLiteralSource(definition.SourceLocation)),
      literal_value_(definition.LiteralValue) {
  if (definition.CompareType != "Substring") {
    throw EExceptionMsg("Invalid Comparison Type '" + definition.CompareType + "'");
  }
}

bool TZRConstraintField::DoesFieldMatch(const Study& test_study,
                                        const Study& reference_study) const {
  if (attribute_ == &Study::BodyPart && test_study.AliasBodyPartID > 0) {
    return DoesBodyPartMatch(test_study, reference_study);
  }
  return Contains(test_study.*attribute_,
                  is_literal_ ? literal_value_ : reference_study.*attribute_);
}

// Rules name a body part that has several names by its alias or by one of them.
bool TZRConstraintField::DoesBodyPartMatch(const Study& test_study,
                                           const Study& reference_study) const {
  if (is_literal_) {
    return literal_value_ == std::to_string(test_study.AliasBodyPartID) ||
           Contains(test_study.BodyPart, literal_value_);
  }
  if (reference_study.AliasBodyPartID > 0) {
    return test_study.AliasBodyPartID == reference_study.AliasBodyPartID;
  }
  return Contains(test_study.BodyPart, reference_study.BodyPart);
}

bool TZRConstraint::DoStudiesMatch(const Study& test_study, const Study& reference_study) const {
  return std::ranges::all_of(Fields, [&](const TZRConstraintField& field) {
    return field.DoesFieldMatch(test_study, reference_study);
  });
}

bool TZRConstraint::DoStudiesMatch(const Study& study) const {
  return std::ranges::all_of(Fields, [&](const TZRConstraintField& field) {
    return !field.IsLiteral() || field.DoesFieldMatch(study, study);
  });
}

bool TZRMatchingGroup::DoStudiesMatch(const Study& test_study, const Study& reference_study) const {
  return Constraints.empty() ||
         std::ranges::any_of(Constraints, [&](const TZRConstraint& constraint) {
           return constraint.DoStudiesMatch(test_study, reference_study);
         });
}

bool TZRMatchingGroup::DoStudiesMatch(const Study& study) const {
  return Constraints.empty() ||
         std::ranges::any_of(Constraints, [&](const TZRConstraint& constraint) {
           return constraint.DoStudiesMatch(study);
         });
}

const TZRMatchingGroup* TZRMatchingGroupMgr::FindMatchingGroup(const Study& reference_study) const {
  const auto found = std::ranges::find_if(
      Groups, [&](const TZRMatchingGroup& group) { return group.DoStudiesMatch(reference_study); });
  return found == Groups.end() ? nullptr : &*found;
}

}  // namespace station
