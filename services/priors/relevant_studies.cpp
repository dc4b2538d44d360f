#include "services/priors/relevant_studies.h"

#include "services/priors/rule_tables.h"

namespace station {
namespace {

// The patient may have got another ID since.
constexpr const char* kSomebodyElsesSql = R"(
  SELECT 1
    FROM PATIENTSTUDY R
    JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = R.INTERNALPATIENTID
    JOIN PATIENTSTUDY S ON S.INTERNALPATIENTID <> R.INTERNALPATIENTID
    JOIN PATIENTMODULE Q ON Q.INTERNALPATIENTID = S.INTERNALPATIENTID
   WHERE R.STUDYINSTANCEUID = ? AND S.STUDYINSTANCEUID = ?
     AND ((P.FAMILYNAME COLLATE UNICODE_CI_AI <> Q.FAMILYNAME
           AND COALESCE(P.BIRTHDATE <> Q.BIRTHDATE, TRUE))
          OR EXISTS(SELECT 1 FROM STUDYPATIENTHISTORY H
                      JOIN PATIENTIDHISTORY I ON I.PATIENTID = H.PATIENTID
                       AND I.ISSUEROFPATIENTID = H.ISSUEROFPATIENTID
                     WHERE H.INTERNALSTUDYID = S.INTERNALSTUDYID
                       AND I.INTERNALPATIENTID = R.INTERNALPATIENTID
                       AND I.HASNEWOWNER IS NULL AND I.ISBORROWED IS NULL))
     AND NOT EXISTS(SELECT 1 FROM LINKEDPATIENT L JOIN LINKEDPATIENT O ON O.LINKID = L.LINKID
                     WHERE L.INTERNALPATIENTID = R.INTERNALPATIENTID
                       AND O.INTERNALPATIENTID = S.INTERNALPATIENTID))";

}  // namespace

std::optional<TZRStudyCharacterization> GetStudyCharacterization(DbClient& db,
                                                                 const std::string& study_uid) {
  OpenQuery study(db, {"SELECT * FROM CHARACTERIZE_STUDY(?)", study_uid});
  if (!study.Fetch()) return std::nullopt;
  return TZRStudyCharacterization{.StudyUID = study_uid,
                                  .Modality = study["MODALITY"].AsString(),
                                  .BodyPart = study["BODYPART"].AsString(),
                                  .StudyDescription = study["STUDYDESCRIPTION"].AsString(),
                                  .ReasonForStudy = study["REASON"].AsString(),
                                  .ProcedureDescription = study["PROCEDUREDESCRIPTION"].AsString(),
                                  .ProcedureCode = study["PROCEDURECODE"].AsString(),
                                  .ReqProcedureID = study["REQPROCEDUREID"].AsString(),
                                  .AliasBodyPartID = study["ALIASBODYPARTID"].AsInteger()};
}

StringArray FindFirst(DbClient& db, const TSQLSelect& search, int most,
                      const std::function<bool(const std::string& study_uid)>& is_wanted) {
  StringArray found;
  for (OpenQuery study(db, search); std::ssize(found) < most && study.Fetch();) {
    const std::string uid = study[0].AsString();
    if (is_wanted(uid)) found.push_back(uid);
  }
  return found;
}

bool IsSomebodyElses(DbClient& db, const std::string& study_uid,
                     const std::string& reference_study_uid) {
  return Value<int>(db, {kSomebodyElsesSql, reference_study_uid, study_uid}).has_value();
}

RelevantStudies::RelevantStudies(DbClient& db, int model_id, const std::string& reference_study_uid)
    : db_(db), model_(GetMatchingGroupMgr(db, model_id)) {
  if (!model_ || model_->Groups.empty()) return;
  reference_study_ = GetStudyCharacterization(db, reference_study_uid);
  if (reference_study_) group_ = model_->FindMatchingGroup(*reference_study_);
}

bool RelevantStudies::DoesStudyMatch(const std::string& study_uid) const {
  if (!model_ || model_->Groups.empty()) return true;
  if (!group_) return false;
  const std::optional<TZRStudyCharacterization> study = GetStudyCharacterization(db_, study_uid);
  return study && group_->DoStudiesMatch(*study, *reference_study_);
}

}  // namespace station
