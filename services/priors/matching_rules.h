#pragma once

#include <string>
#include <vector>

#include "contract/tessarondelrodltypes.h"

namespace station {

// The rules by which a study counts as relevant to another one, the reference study. A model has
// groups, of which the first that fits the reference study decides. A group holds when one of its
// constraints does, and a constraint when all of its fields do.

// The attributes by which studies are compared.
struct TZRStudyCharacterization {
  std::string StudyUID;
  std::string Modality;
  std::string BodyPart;
  std::string StudyDescription;
  std::string ReasonForStudy;
  std::string ProcedureDescription;
  std::string ProcedureCode;
  std::string ReqProcedureID;
  int AliasBodyPartID = -1;  // the same for all names of a body part; below 1 without other names
};

// Compares one attribute of a study with a fixed text, or with what the reference study has there.
class TZRConstraintField {
 public:
  // Throws EExceptionMsg when the definition names an attribute, a comparison or a source that
  // there isn't.
  explicit TZRConstraintField(const TConstraintField& definition);

  // A text matches if the other one contains it, in any case. An empty one matches only an empty
  // one.
  bool DoesFieldMatch(const TZRStudyCharacterization& test_study,
                      const TZRStudyCharacterization& reference_study) const;
  bool IsLiteral() const { return is_literal_; }

 private:
  bool DoesBodyPartMatch(const TZRStudyCharacterization& test_study,
                         const TZRStudyCharacterization& reference_study) const;

  std::string TZRStudyCharacterization::*attribute_;
  bool is_literal_;
  std::string literal_value_;
};

struct TZRConstraint {
  std::vector<TZRConstraintField> Fields;

  bool DoStudiesMatch(const TZRStudyCharacterization& test_study,
                      const TZRStudyCharacterization& reference_study) const;
  // Compares with the fixed texts only.
  bool DoStudiesMatch(const TZRStudyCharacterization& study) const;
};

// A group without constraints matches every study.
struct TZRMatchingGroup {
  int GroupID = 0;
  std::vector<TZRConstraint> Constraints;

  bool DoStudiesMatch(const TZRStudyCharacterization& test_study,
                      const TZRStudyCharacterization& reference_study) const;
  bool DoStudiesMatch(const TZRStudyCharacterization& study) const;
};

struct TZRMatchingGroupMgr {
  std::string QueryTags;                 // how studies are searched that may be relevant
  std::vector<TZRMatchingGroup> Groups;  // in the order in which they are tried

  // Returns null if none matches.
  const TZRMatchingGroup* FindMatchingGroup(const TZRStudyCharacterization& reference_study) const;
};

}  // namespace station
