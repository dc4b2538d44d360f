#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"
#include "platform/rpc/client.h"

namespace station {

// A job sends a prior to the destinations of a routing rule once it has arrived, if it is relevant
// to the study that is to be read there. Each job has a transaction of its own, which includes what
// it puts into other queues. A job that fails is tried again the next time.

// The states of a job.
inline constexpr int kNeedRequest = 0;  // the prior hasn't arrived yet
inline constexpr int kRequested = 1;    // the prior has arrived and has to be compared
inline constexpr int kMatched = 2;  // the prior is relevant; its tracker decides when it is sent
inline constexpr int kLate = 3;     // it has arrived after the priors were looked for

void ScheduleStudyMatchJob(DbClient& db, const TZRStudyMatchJobInfo& job);

// Sends the study to all destinations that the rule names for priors. The priority may depend on
// the reference study.
void RouteToAllDestinations(DbClient& db, const ServiceConnection& neighbours,
                            const std::string& study_uid, const std::string& rule_id,
                            const std::string& reference_study_uid);

// Compares and sends one study immediately, whatever the states of its jobs.
void PerformScheduledStudyMatchJobs(DbClient& db, const ServiceConnection& neighbours,
                                    const std::string& study_uid);

// Notes whether the study could be fetched from the archive.
void UpdateStudyMatchJobStatus(DbClient& db, const std::string& study_uid, bool request_success);

// Compares the priors that have arrived, and sends those that may go out. Tries all jobs, and then
// throws the first failure.
void ProcessStudyMatchJobs(DbClient& db, const ServiceConnection& neighbours);

// Each text names a study and a tracker: "STUDYUID,TRACKERID". Others are skipped.
void DeleteStudyMatchJobs(DbClient& db, const StringArray& studies);

void AddStudyMatchAssociation(DbClient& db, const std::string& primary_study_uid,
                              const std::string& matched_study_uid);

// Whether the station has images or videos of the study, and whether it has any object.
bool StudyHasObjects(DbClient& db, const std::string& study_uid);
bool StudyContainsAnyImage(DbClient& db, const std::string& study_uid);

}  // namespace station
