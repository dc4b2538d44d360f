#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "services/base/table.h"
#include "services/reading/study_players.h"

namespace station {

// Studies that are read together are changed together. These functions are part of a larger change,
// after LockStudies with WithGroupedStudies.

// Whether the caller knows the study as it is, or has changed it himself since he read it. Refuses,
// in the result, when another session has, or when the study is gone.
bool IsStudyUnchanged(DbClient& db, int study, int known_version, const std::string& session_guid,
                      TDBPostResultInfo& result);

// Gives a column, such as {"STATUSORDER", 80}, one value in these studies and the others of their
// groups. Those that have it already stay as they are, and on request those that have a higher one.
enum class ChangeTo { Value, AtLeastValue };
void ChangeStudies(DbClient& db, const IntArray& studies, const ColumnValue& change,
                   const StudyEditor& editor, ChangeTo to = ChangeTo::Value);

}  // namespace station
