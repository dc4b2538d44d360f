// Reading physicians grade what their colleagues have written.

#include "contract/clinicalrecords.h"
#include "data/access/or_null.h"
#include "database/connection/retry.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/report_conditions.h"
#include "services/base/rows.h"
#include "services/base/visibility.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

constexpr const char* kOpenSql = R"(
  SELECT 1
    FROM PATIENTSTUDY S
   WHERE S.INTERNALSTUDYID = ?
     AND EXISTS(SELECT 1 FROM STUDYPLAYERLIST P WHERE P.INTERNALSTUDYID = S.INTERNALSTUDYID
                   AND P.PLAYERTYPE = 0 AND P.USERID IS NOT NULL)
     AND NOT EXISTS(SELECT 1 FROM STUDYPLAYERLIST P WHERE P.INTERNALSTUDYID = S.INTERNALSTUDYID
                       AND P.USERID = ?)
     AND EXISTS(SELECT 1 FROM GENERALSERIES G
                  JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID
                  LEFT JOIN SROBJECTS R ON R.SOPINSTANCEUID = O.SOPINSTANCEUID
                  LEFT JOIN PDFOBJECTS P ON P.SOPINSTANCEUID = O.SOPINSTANCEUID
                 WHERE G.INTERNALSTUDYID = S.INTERNALSTUDYID
                   AND COALESCE(R.DOCTYPEID, P.DOCTYPEID) = 1 AND %s
                   AND (%s = 'Y' OR CAST(? AS CHAR(1)) = 'Y'))
     AND NOT EXISTS(SELECT 1 FROM GENERALSERIES G
                      JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID
                      JOIN SROBJECTS R ON R.SOPINSTANCEUID = O.SOPINSTANCEUID
                     WHERE G.INTERNALSTUDYID = S.INTERNALSTUDYID AND G.MODALITY = 'SR'
                       AND R.DOCTYPEID = 1 AND R.TITLE = 'ADDENDUM')
     AND NOT EXISTS(SELECT 1 FROM PEERREVIEWSTUDY X WHERE X.INTERNALSTUDYID = S.INTERNALSTUDYID))";

class TPeerReviewService : public TZRSecureRemoteADODataModule, public IPeerReviewService {
 public:
  TPeerReviewScoreList GetScoreList() override {
    return Rows<TPeerReviewScoreList>(*this,
                                      "SELECT * FROM PEERREVIEWSCORE ORDER BY INTERNALSCOREID");
  }

  bool AddStudyPeerReview(int InternalStudyID, std::int64_t InternalScoreID,
                          const std::string& Comments) override {
    // A grade stays, so one without a score would keep others from grading the study.
    if (!Value<int>(*this,
                    {"SELECT 1 FROM PEERREVIEWSCORE WHERE INTERNALSCOREID = ?", InternalScoreID}) ||
        !CanPeerReviewStudyWithProspective(InternalStudyID, true)) {
      return false;
    }
    const std::string comments = Trim(Comments);
    const int study = StudyWithReport(InternalStudyID);
    try {
      Execute(*this,
              {"INSERT INTO PEERREVIEWSTUDY (INTERNALSTUDYID, INTERNALSCOREID, INTERNALUSERID,"
               " COMMENTS) VALUES (?, ?, ?, ?)",
               study, InternalScoreID, SessionUserID(), OrNull(comments)});
      return true;
    } catch (const FirebirdError& e) {  // a colleague was faster
      LogMsgFmt("TPeerReviewService.AddStudyPeerReview - Exception %s", e.what());
      return false;
    }
  }

  bool CanPeerReview() override {
    return Value<int>(*this, {"SELECT 1 FROM USERLIST U JOIN ROLELIST R ON R.ROLEID = U.ROLEID"
                              " WHERE U.USERID = ? AND R.CANPEERREVIEW = 'Y'"
                              " AND R.ISREADINGPHYSICIAN = 'Y'",
                              SessionUserID()})
        .has_value();
  }

  bool CanPeerReviewStudyWithProspective(int InternalStudyID, bool Prospective) override {
    const int study = StudyWithReport(InternalStudyID);
    return CanPeerReview() && SeesPatientOfStudy(*this, SessionUserID(), study) &&
           Value<int>(*this, {kOpenSql, study, SessionUserID(), kIsWritten, kIsSigned,
                              Prospective ? "Y" : "N"})
               .has_value();
  }

  bool CanPeerReviewStudy(int InternalStudyID) override {
    return CanPeerReviewStudyWithProspective(InternalStudyID, false);
  }

  bool CanPeerReviewStudyFromStudyUIDWithProspective(const std::string& StudyUID,
                                                     bool Prospective) override {
    const std::string uid = PresentStudyUID(*this, StudyUID).value_or(StudyUID);
    return CanPeerReviewStudyWithProspective(GetInternalStudyIDForStudyUID(*this, uid),
                                             Prospective);
  }

  bool CanPeerReviewStudyFromStudyUID(const std::string& StudyUID) override {
    return CanPeerReviewStudyFromStudyUIDWithProspective(StudyUID, false);
  }

 private:
  // It may have joined another one while the caller had it open. Of studies that are read together,
  // the first one has the report.
  int StudyWithReport(int internal_study_id) {
    return FirstOfGroup(*this, PresentStudyKey(*this, internal_study_id));
  }
};

const ServiceRegistration<TPeerReviewService> registration{"PeerReviewService"};

}  // namespace
}  // namespace station
