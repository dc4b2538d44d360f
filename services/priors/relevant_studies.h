#pragma once

#include <optional>
#include <string>

#include "services/base/rows.h"
#include "services/priors/matching_rules.h"

namespace station {

// Nothing when there is no such study.
std::optional<TZRStudyCharacterization> GetStudyCharacterization(DbClient& db,
                                                                 const std::string& study_uid);

// Tells which studies are relevant to one that is to be read. Reads the rules and that study once.
class RelevantStudies {
 public:
  RelevantStudies(DbClient& db, int model_id, const std::string& reference_study_uid);
  RelevantStudies(const RelevantStudies&) = delete;

  // Nothing when there is no such model.
  const std::optional<TZRMatchingGroupMgr>& Model() const { return model_; }
  // Whether one of the model's groups is for studies like the reference study.
  bool HasGroup() const { return group_ != nullptr; }

  // A model without groups, or none at all, takes every study; one of whose groups none fits the
  // reference study takes none.
  bool DoesStudyMatch(const std::string& study_uid) const;

 private:
  DbClient& db_;
  const std::optional<TZRMatchingGroupMgr> model_;
  std::optional<TZRStudyCharacterization> reference_study_;
  const TZRMatchingGroup* group_ = nullptr;
};

}  // namespace station
