#pragma once

#include <functional>
#include <optional>
#include <string>

#include "services/base/rows.h"
#include "services/priors/matching_rules.h"

namespace station {

// Returns nothing if there is no such study.
std::optional<TZRStudyCharacterization> GetStudyCharacterization(DbClient& db,
                                                                 const std::string& study_uid);

// The first studies of a search that are wanted, up to `most`. Others don't count: somebody whose
// chest is examined every day may have one earlier study of the head.
StringArray FindFirst(DbClient& db, const TSQLSelect& search, int most,
                      const std::function<bool(const std::string& study_uid)>& is_wanted);

// Whether a study that was found by the ID of the reference study's patient is another person's. An
// archive may still take it for the patient's though users have given it away, or another practice
// may use the same number. Linked patients are one person.
bool IsSomebodyElses(DbClient& db, const std::string& study_uid,
                     const std::string& reference_study_uid);

// Decides which studies are relevant to the one to be read. Reads the rules and that study once.
class RelevantStudies {
 public:
  RelevantStudies(DbClient& db, int model_id, const std::string& reference_study_uid);
  RelevantStudies(const RelevantStudies&) = delete;

  // Null if there is no such model.
  const std::optional<TZRMatchingGroupMgr>& Model() const { return model_; }
  // Whether one of the model's groups is for studies like the reference study.
  bool HasGroup() const { return group_ != nullptr; }

  // Every study matches without a model, and if the model has no groups. If none of its groups is
  // for studies like the reference study, no study does.
  bool DoesStudyMatch(const std::string& study_uid) const;

 private:
  DbClient& db_;
  const std::optional<TZRMatchingGroupMgr> model_;
  std::optional<TZRStudyCharacterization> reference_study_;
  const TZRMatchingGroup* group_ = nullptr;
};

}  // namespace station
