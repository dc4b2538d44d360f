#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"
#include "platform/rpc/client.h"

namespace station {

// Studies that go to the destinations of a routing rule once they are here, if they are relevant to
// the study that is to be read there. Each job changes in a transaction of its own, together with
// what it puts into other queues; one that fails waits for the next time.

// The states of a job.
inline constexpr int kNeedRequest = 0;  // its study is still to come
inline constexpr int kRequested = 1;    // its study is here and still to be compared
inline constexpr int kMatched = 2;  // its study is relevant and goes out when its tracker allows

void ScheduleStudyMatchJob(DbClient& db, const TZRStudyMatchJobInfo& job);

// Sends the study to all destinations that the rule routes priors to. How urgent that is may follow
// from the reference study.
void RouteToAllDestinations(DbClient& db, const ServiceConnection& neighbours,
                            const std::string& study_uid, const std::string& rule_id,
                            const std::string& reference_study_uid);

// Compares and routes the jobs of one study at once, whatever state they are in.
void PerformScheduledStudyMatchJobs(DbClient& db, const ServiceConnection& neighbours,
                                    const std::string& study_uid);

// The study has been requested from elsewhere, which succeeded or not.
void UpdateStudyMatchJobStatus(DbClient& db, const std::string& study_uid, bool request_success);

// Compares the studies that have come, and routes those that may go out. Throws the first failure
// once all jobs have been tried.
void ProcessStudyMatchJobs(DbClient& db, const ServiceConnection& neighbours);

// Each study is "STUDYUID,TRACKERID"; other texts are skipped.
void DeleteStudyMatchJobs(DbClient& db, const StringArray& studies);

void AddStudyMatchAssociation(DbClient& db, const std::string& primary_study_uid,
                              const std::string& matched_study_uid);

bool StudyExistsLocally(DbClient& db, const std::string& study_uid);
// Whether images of the study are here, and whether anything at all is.
bool StudyHasObjects(DbClient& db, const std::string& study_uid);
bool StudyContainsAnyImage(DbClient& db, const std::string& study_uid);

}  // namespace station
