#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "services/base/table.h"
#include "services/reading/study_players.h"

namespace station {

// Studies that are read together are changed together. These functions are part of a larger change,
// after LockStudies with WithGroupedStudies.

// Returns whether only the caller's session has changed the study since the caller read it. If
// another session has, or if the study no longer exists, `result` contains the reason.
bool IsStudyUnchanged(DbClient& db, int study, int known_version, const std::string& session_guid,
                      TDBPostResultInfo& result);

// Studies that are cancelled or discontinued leave their groups if others there were made: they
// would count as read with these. Other changes do nothing here.
void LeaveGroupIfGivenUp(DbClient& db, const IntArray& studies, const ColumnValue& change);

// Sets a column, such as {"STATUSORDER", 80}, in these studies and the others of their groups.
// Those that have images count as made, whatever happens to the others. Skips studies that already
// have the value and, on request, those that have a higher one. Returns those that it has changed.
enum class ChangeTo { Value, AtLeastValue };
IntArray ChangeStudies(DbClient& db, const IntArray& studies, const ColumnValue& change,
                       const StudyEditor& editor, ChangeTo to = ChangeTo::Value);

// Gives a group that another study has joined one status, one priority and one reader: the
// furthest, the most urgent and that of the group's first study, or else of this one. The same goes
// for the transcriptionist. Marks all its studies as changed; if none has joined, those that are.
void ShareWithGroup(DbClient& db, int study, const StudyEditor& editor, bool has_joined = true);

// Lists show the reports of a group's primary study only. This copies those of the given studies
// there, once their change is complete. Final ones are copied into all studies of the group. Copies
// belong to the writers of the reports. Preliminary ones count as drafts, also if they are signed.
// `new_report`: one that is copied with the drafts, also if it is final.
enum class CopiedReports { Drafts, All };
void CopyReportsToGroup(DbClient& db, const IntArray& studies, CopiedReports which,
                        const std::string& new_report = "");

}  // namespace station
