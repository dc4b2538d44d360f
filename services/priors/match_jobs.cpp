#include "services/priors/match_jobs.h"

#include <algorithm>
#include <exception>
#include <map>
#include <utility>

#include "contract/study_transmit_service.h"
#include "data/access/priority_model.h"
#include "foundation/log.h"
#include "platform/rpc/exceptions.h"
#include "services/base/table.h"
#include "services/priors/local_priors.h"
#include "services/priors/relevant_studies.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

const Table<TZRStudyMatchJobInfo> kJobs{
    {.name = "STUDYMATCHJOBS", .key = "JobID", .references = {"TrackerID"}}};

// The study that is to be read may have been corrected since: then the rule isn't for it any more.
// Priors may be as urgent as that, and then at least as the rule says.
constexpr const char* kDestinationsSql = R"(
  SELECT D.DESTINATIONTYPE, D.DESTINATIONNAME,
         IIF(D.SAMEASCURRENT = 'Y' AND S.PRIORITY IS NOT NULL,
             MINVALUE(S.PRIORITY + :USUAL, COALESCE(D.PRIORITY, S.PRIORITY + :USUAL)),
             D.PRIORPRIORITY) AS PRIORITY
    FROM PATIENTSTUDY S
    JOIN FIND_RULES(S.STUDYINSTANCEUID) F ON F.RULEID = :RULE
    JOIN ROUTINGDESTINATIONMAP D ON D.RULEID = F.RULEID AND D.ROUTEPRIOR = 'Y'
   WHERE S.STUDYINSTANCEUID = :STUDY
   ORDER BY D.ROUTINGDESTINATIONID)";

constexpr const char* kIsWithinCapSql = R"(
  SELECT FIRST 1 1 FROM ROUTINGSOURCESMAP
   WHERE RULEID = ? AND QUERYMODELID = ? AND SOURCENAME = 'Local'
     AND (COALESCE(PRIORSCAP, -1) < 0 OR PRIORSCAP > (
         SELECT COUNT(*)
           FROM PATIENTSTUDY S JOIN PATIENTSTUDY L ON L.STUDYDATETIME > S.STUDYDATETIME
          WHERE S.STUDYINSTANCEUID = ? AND L.STUDYINSTANCEUID IN %s)))";

// Decides for many jobs, most of which have the same model and reference study.
class Matches {
 public:
  explicit Matches(DbClient& db) : db_(db) {}

  bool DoesStudyMatch(const TZRStudyMatchJobInfo& job) {
    if (job.StudyUID == job.RefStudyUID) return false;  // it has joined that one
    if (IsSomebodyElses(db_, job.StudyUID, job.RefStudyUID)) return false;
    const auto [relevant, is_new] =
        relevant_.try_emplace({job.ModelID, job.RefStudyUID}, db_, job.ModelID, job.RefStudyUID);
    return relevant->second.DoesStudyMatch(job.StudyUID);
  }

 private:
  DbClient& db_;
  std::map<std::pair<int, std::string>, RelevantStudies> relevant_;
};

// Does the work for each job, all or nothing. Throws the first failure at the end.
template <class Work>
void ForEachJob(DbClient& db, const TZRStudyMatchJobInfoList& jobs, Work&& work) {
  std::exception_ptr first_failure;
  for (const TZRStudyMatchJobInfo& job : jobs) {
    try {
      DbTransaction changes(*db.Connection());
      work(job);
      changes.Commit();
    } catch (const std::exception& failure) {
      LogMsgFmt("TStudyMatchService - Job %d of study %s waits: %s", job.JobID, job.StudyUID,
                failure.what());
      if (!first_failure) first_failure = std::current_exception();
    }
  }
  if (first_failure) std::rethrow_exception(first_failure);
}

void Route(DbClient& db, const ServiceConnection& neighbours, const TZRStudyMatchJobInfo& job) {
  RouteToAllDestinations(db, neighbours, job.StudyUID, job.RuleID, job.RefStudyUID);
}

// Whether the rule would have sent the prior if it had been there in time.
bool IsFound(DbClient& db, const TZRStudyMatchJobInfo& job) {
  const StringArray priors = GetLocalRelevantPriors(db, job.RefStudyUID, job.ModelID, 0);
  return std::ranges::count(priors, job.StudyUID) > 0 &&
         Value<int>(db, {kIsWithinCapSql, job.RuleID, job.ModelID, job.StudyUID, InList(priors)});
}

void CompareRequested(DbClient& db, const ServiceConnection& neighbours) {
  Matches matches(db);
  const auto jobs =
      ReadAll(db, kJobs,
              {"WHERE T.STATUS IN (?, ?) AND NOT IS_ARRIVING(T.STUDYUID) ORDER BY T.JOBID",
               kRequested, kLate});
  ForEachJob(db, jobs, [&](const TZRStudyMatchJobInfo& job) {
    if (!matches.DoesStudyMatch(job) || (job.Status == kLate && !IsFound(db, job))) {
      kJobs.Delete(db, job.JobID);  // it may be relevant to other exams
    } else if (job.TrackerID != 0) {
      Execute(db, {"UPDATE STUDYMATCHJOBS SET STATUS = ? WHERE JOBID = ?", kMatched, job.JobID});
    } else {
      Route(db, neighbours, job);
      kJobs.Delete(db, job.JobID);
    }
  });
}

void RouteMatched(DbClient& db, const ServiceConnection& neighbours) {
  const auto jobs =
      Rows<TZRStudyMatchJobInfoList>(db, "SELECT * FROM GET_ROUTABLESTUDYMATCHJOBS ORDER BY JOBID");
  ForEachJob(db, jobs, [&](const TZRStudyMatchJobInfo& job) {
    Route(db, neighbours, job);
    Call(db, "TRACK_MATCHEDJOB", {{"JOBID", job.JobID}});
  });
}

// Has the jobs of a study whose images have joined another one go on with that. Returns its UID.
std::string FollowStudy(DbClient& db, const std::string& study_uid) {
  const std::string uid_here = PresentStudyUID(db, study_uid).value_or(study_uid);
  if (uid_here != study_uid) {
    Execute(db, {"UPDATE STUDYMATCHJOBS SET STUDYUID = ? WHERE STUDYUID = ?", uid_here, study_uid});
  }
  return uid_here;
}

bool HasAny(DbClient& db, const std::string& study_uid, SqlName counted) {
  return Value<int>(db, {"SELECT 1 FROM PATIENTSTUDY S"
                         " JOIN STUDYDETAILCOUNT C ON C.INTERNALSTUDYID = S.INTERNALSTUDYID"
                         " WHERE S.STUDYINSTANCEUID = ? AND (%s)",
                         study_uid, counted})
      .has_value();
}

}  // namespace

void ScheduleStudyMatchJob(DbClient& db, const TZRStudyMatchJobInfo& job) {
  kJobs.Insert(db, job);
}

void RouteToAllDestinations(DbClient& db, const ServiceConnection& neighbours,
                            const std::string& study_uid, const std::string& rule_id,
                            const std::string& reference_study_uid) {
  struct Destination {
    int kind;
    std::string name;
    int priority;
  };
  std::vector<Destination> destinations;
  const int to_usual_numbers = TZRPriorityListModel::Read(*db.Connection()).ToUsualNumbers();
  for (OpenQuery row(
           db, kDestinationsSql,
           {{"USUAL", to_usual_numbers}, {"RULE", rule_id}, {"STUDY", reference_study_uid}});
       row.Fetch();) {
    destinations.push_back({row[0].AsInteger(), row[1].AsString(), row[2].AsInteger()});
  }
  // One that a rule names wrongly, or that is gone, keeps the study from no other.
  for (const Destination& destination : destinations) {
    try {
      CoStudyTransmitService(neighbours)
          .SendStudy(destination.kind, destination.name, study_uid, "SYSTEM", destination.priority,
                     false, false, -1);
    } catch (const EROException& failure) {
      LogMsgFmt("TStudyMatchService.RouteToAllDestinations - Rule %s can't send study %s: %s",
                rule_id, study_uid, failure.what());
    }
  }
}

void PerformScheduledStudyMatchJobs(DbClient& db, const ServiceConnection& neighbours,
                                    const std::string& fetched_uid) {
  const std::string study_uid = FollowStudy(db, fetched_uid);
  Matches matches(db);
  const auto jobs = ReadAll(db, kJobs, {"WHERE T.STUDYUID = ? ORDER BY T.JOBID", study_uid});
  ForEachJob(db, jobs, [&](const TZRStudyMatchJobInfo& job) {
    if (!matches.DoesStudyMatch(job)) return;
    Route(db, neighbours, job);
    AddStudyMatchAssociation(db, job.RefStudyUID, job.StudyUID);
    kJobs.Delete(db, job.JobID);
  });
}

void UpdateStudyMatchJobStatus(DbClient& db, const std::string& fetched_uid, bool request_success) {
  const std::string study_uid = FollowStudy(db, fetched_uid);
  if (StudyHasObjects(db, study_uid) || (request_success && StudyContainsAnyImage(db, study_uid))) {
    Execute(db, {"UPDATE STUDYMATCHJOBS SET STATUS = ? WHERE STUDYUID = ? AND STATUS = ?",
                 kRequested, study_uid, kNeedRequest});
  } else if (request_success) {
    Execute(db, {"DELETE FROM STUDYMATCHJOBS WHERE STUDYUID = ? AND STATUS = ?", study_uid,
                 kNeedRequest});
  }
}

void ProcessStudyMatchJobs(DbClient& db, const ServiceConnection& neighbours) {
  std::exception_ptr failure;
  try {
    CompareRequested(db, neighbours);
  } catch (...) {
    failure = std::current_exception();
  }
  RouteMatched(db, neighbours);
  if (failure) std::rethrow_exception(failure);
}

void DeleteStudyMatchJobs(DbClient& db, const StringArray& studies) {
  DbTransaction changes(*db.Connection());
  for (const std::string& study : studies) {
    const std::size_t comma = study.find(',');
    if (comma == study.npos || study.find(',', comma + 1) != study.npos) continue;
    Call(db, "DELETE_STUDYMATCHJOB",
         {{"STUDYUID", study.substr(0, comma)}, {"TRACKERID", study.substr(comma + 1)}});
  }
  changes.Commit();
}

void AddStudyMatchAssociation(DbClient& db, const std::string& primary_study_uid,
                              const std::string& matched_study_uid) {
  Execute(db, {"UPDATE OR INSERT INTO STUDYMATCHESMAP (PRIMARYUID, MATCHEDUID) VALUES (?, ?)",
               primary_study_uid, matched_study_uid});
}

bool StudyHasObjects(DbClient& db, const std::string& study_uid) {
  return HasAny(db, study_uid, "C.NUMIMAGES > 0 OR C.NUMVIDEOS > 0");
}

bool StudyContainsAnyImage(DbClient& db, const std::string& study_uid) {
  return HasAny(db, study_uid, "C.NUMOBJECTS > 0");
}

}  // namespace station
