#include "services/priors/local_priors.h"

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/log.h"
#include "services/base/rows.h"
#include "services/base/users.h"
#include "services/base/visibility.h"
#include "services/priors/prior_query.h"
#include "services/priors/relevant_studies.h"

namespace station {
namespace {

constexpr const char* kPatientSql =
    "SELECT INTERNALPATIENTID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = ?";

constexpr const char* kLinkedPatientsSql = R"(
  SELECT DISTINCT OTHER.INTERNALPATIENTID
    FROM PATIENTSTUDY S
    JOIN LINKEDPATIENT L ON L.INTERNALPATIENTID = S.INTERNALPATIENTID
    JOIN LINKEDPATIENT OTHER ON OTHER.LINKID = L.LINKID
     AND OTHER.INTERNALPATIENTID <> L.INTERNALPATIENTID
   WHERE S.STUDYINSTANCEUID = ?)";

// Without a viewer, all that there are.
TSQLSelect StudiesOf(const IntArray& patients, const TDicomQueryInfo& query,
                     const Ref<TDetailedUser>& viewer) {
  // The people of a study may bring it several times. One without images, which is listed on the
  // day of others, has no date of its own, and comes last: it shows nothing to compare. Neither
  // does one that was cancelled after the patient had come.
  TSQLSelect search(
      {"SELECT DISTINCT S.STUDYINSTANCEUID, (SELECT P.STUDYDATETIME FROM PATIENTSTUDY P"
       " WHERE P.INTERNALSTUDYID = S.INTERNALSTUDYID AND P.STATUSORDER <> ?) AS MADE,"
       " S.INTERNALSTUDYID FROM WORKLISTDISPLAY S",
       Configuration().System().CancelledStatusValue.GetValue()});
  search.AddCriteria({"S.INTERNALPATIENTID IN %s", InList(patients)});
  AddQueryCriteria(search, query);
  if (viewer) AddVisibleStudies(search, *viewer, "VISIBLE");
  search.AddOrder({"2 DESC, 3"});
  return search;
}

}  // namespace

StringArray GetLocalRelevantPriors(DbClient& db, const std::string& study_uid, int model_id,
                                   int user_id) {
  StringArray priors;
  priors.MakePresent();
  const Ref<TDicomQueryInfo> reference = GetDicomQueryInfo(db, study_uid);
  if (!reference) return priors;
  Ref<TDetailedUser> viewer;
  if (user_id > 0) {
    viewer = GetDetailedUserWithUserID(db, user_id);
    if (!viewer) return priors;
    const bool all_priors = viewer->Group->VisibilitySpecifier->AccessAllPriorStudies;
    if (all_priors && SeesStudy(db, user_id, study_uid, StudyScope::Open)) viewer = nullptr;
  }

  if (model_id < 1) {
    model_id =
        Value<int>(db, {"SELECT MODELID FROM GET_MATCHEDPRIORMODEL(?, ?)", study_uid, user_id})
            .value_or(0);
  }
  const RelevantStudies relevant(db, model_id, study_uid);
  if (!relevant.Model()) {
    LogMsgFmt(
        "TStudyMatchService.GetLocalRelevantPriors Warning: PriorQueryModelID %d Not Existing",
        model_id);
    return priors;
  }

  TDicomQueryInfo query = ComposeDicomQuery(relevant.Model()->QueryTags, *reference);
  // The patients are known.
  query.PatientName = query.PatientDOB = query.PatientID = query.PIDIssuer = {};
  const auto add_those_of = [&](const IntArray& patients) {
    if (patients.empty()) return;
    const StringArray found = FindFirst(
        db, StudiesOf(patients, query, viewer), Configuration().System().MaxQueryRecords.GetValue(),
        [&](const std::string& uid) {
          return uid != study_uid && (!relevant.HasGroup() || relevant.DoesStudyMatch(uid));
        });
    priors.insert(priors.end(), found.begin(), found.end());
  };
  add_those_of(Column<IntArray>(db, {kPatientSql, study_uid}));
  if (Configuration().System().EnablePatientLink.GetValue()) {
    // Other practices name body parts and studies in their own way.
    query.ScheduledBodyPart = query.StudyDescription = {};
    add_those_of(Column<IntArray>(db, {kLinkedPatientsSql, study_uid}));
  }
  return priors;
}

}  // namespace station
