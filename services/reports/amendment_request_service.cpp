// Requests to amend a report that is signed already. While one is open, its study waits for that.

#include "contract/amendment_request_service.h"

#include <algorithm>
#include <array>

#include "contract/study_group_service.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/shown_forms.h"
#include "services/base/table.h"
#include "services/base/visibility.h"
#include "services/reading/study_players.h"
#include "services/records/record_access.h"
#include "services/reports/signing.h"

namespace station {
namespace {

const Table<TAmendmentRequestInfo> kRequests{{.name = "AMENDMENTREQUEST",
                                              .key = "RequestId",
                                              .renamed = {{"RequestId", "AMENDREQUESTID"},
                                                          {"RequestDate", "REQUEST_DATE"},
                                                          {"RequestedByUser", "REQUESTED_BY_USER"},
                                                          {"ReviewDate", "REVIEW_DATE"},
                                                          {"ReviewedByUser", "REVIEWED_BY_USER"},
                                                          {"RequestData", "REQUEST"},
                                                          {"Comment", "COMMENTTEXT"}}}};

ShownForms request_forms{TAmendmentRequestInfo::Type, "RequestId"};

// What the status of a request says. Others are the front end's.
constexpr int kNew = 10;
constexpr int kAmended = 30;

// The last one before the study had to be amended. One that has joined its group since may not have
// been read before, and a signed one may have been dictated on meanwhile.
constexpr const char* kEarlierStatusSql = R"(
  SELECT MAX(MAXVALUE((SELECT FIRST 1 T.STATUSORDER FROM STUDYSTATUSTRANSITIONS T
                        WHERE T.INTERNALSTUDYID = M.MEMBER AND T.STATUSORDER <> ?
                        ORDER BY T.GMTTIMESTAMP DESC, T.STATUSORDER DESC),
                      IIF(HAS_READING(M.MEMBER, TRUE), SYSTEM_SETTING('SIGNED status value', 200), 0)))
    FROM PATIENTSTUDY S JOIN READ_TOGETHER(S.INTERNALSTUDYID) M ON 1 = 1
   WHERE S.STUDYINSTANCEUID = ?)";

constexpr const char* kSignedAmendmentSql = R"(
  SELECT 1 FROM RDB$DATABASE
   WHERE HAS_SIGNED_VERSION(CAST(:UID AS VARCHAR(64)))
      OR EXISTS(SELECT 1 FROM SROBJECTS WHERE SOPINSTANCEUID = :UID AND VERIFIED = 'Y')
      OR EXISTS(SELECT 1 FROM PDFOBJECTS WHERE SOPINSTANCEUID = :UID AND TITLE = 'FINAL'))";

class TAmendmentRequestService : public TZRSecureRemoteADODataModule,
                                 public IAmendmentRequestService {
 public:
  TAmendmentRequestInfoList GetPatientAmendmentRequestList(int InternalPatientID) override {
    const TAmendmentRequestInfoList requests =
        Read({"JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = T.INTERNALSTUDYID"
              " WHERE S.INTERNALPATIENTID = ?",
              KeyIfVisible(*this, SessionUserID(), InternalPatientID)});
    request_forms.Note(SessionGUID(), requests);
    return requests;
  }

  // Without an open request for the studies that have the report, users who may amend it do so at
  // once.
  TAmendmentRequestInfoList GetReportAmendmentRequestList(
      const std::string& AStudyInstanceUID, const std::string& ASOPInstanceUID,
      TZRAmendmentRequestStudyInfo& AmendmentRequestStudyInfo) override {
    TZRAmendmentRequestStudyInfo& study = AmendmentRequestStudyInfo;
    study.StudyInstanceUID = AStudyInstanceUID;
    const std::string uid = OpenStudyUIDIfVisible(*this, SessionUserID(), AStudyInstanceUID);
    study.InternalSTudyID = std::max(GetInternalStudyIDForStudyUID(*this, uid), 0);
    const Sql group = InList(WithGroupedStudies(*this, {study.InternalSTudyID}));
    const auto of_report = Read({"WHERE T.INTERNALSTUDYID IN %s", group});
    study.AmendmentWithoutRequestEnabled =
        std::ranges::all_of(of_report, &TAmendmentRequestInfo::StudyAmendmentCompleted);

    const std::array people{&study.ReadingPhysicianUserName, &study.ReferringPhysicianUserName,
                            &study.PerformingPhysicianUserName,
                            &study.PerformingTechnologistUserName,
                            &study.TranscriptionistUserName};  // in the order of their types
    for (OpenQuery player(*this, {"SELECT P.PLAYERTYPE, U.USERNAME FROM STUDYPLAYERLIST P"
                                  " JOIN USERLIST U ON U.USERID = P.USERID"
                                  " WHERE P.INTERNALSTUDYID = ?",
                                  study.InternalSTudyID});
         player.Fetch();) {
      const auto type = static_cast<std::size_t>(player[0].AsInteger());
      if (type < people.size()) *people[type] = player[1].AsString();
    }
    // Each study of a group may have a copy of the report, of which lists show one.
    TAmendmentRequestInfoList requests = Read(
        {"WHERE T.SOURCESOPINSTANCEUID = ? OR (T.INTERNALSTUDYID IN %s"
         " AND T.SOURCESOPINSTANCEUID IN (SELECT SOPINSTANCEUID FROM GETSRSOPINSTANCEUIDS(?)))",
         ASOPInstanceUID, group, ASOPInstanceUID});
    if (!requests.empty() &&
        !SeesPatientOfStudy(*this, SessionUserID(), requests[0].InternalStudyID)) {
      requests.clear();
    }
    request_forms.Note(SessionGUID(), requests);
    return requests;
  }

  // A new request sends the study back to be amended. Once all are reviewed they are closed, and
  // the study returns to the status that it had, unless its report has been amended.
  TDBPostResultInfo PostAmendmentRequestList(
      const std::string& AStudyInstanceUID, const std::string& AUserName,
      const std::string& ASessionGUID, const TAmendmentRequestInfoList& AUpdatesAndInserts,
      bool UpdateStudyStatus, TAmendmentRequestInfoList& AAmendmentPostResultList) override {
    TAmendmentRequestInfoList requests = AUpdatesAndInserts;
    TAmendmentRequestInfoList shown = requests;  // by forms that stay open
    const std::string study_uid =
        PresentStudyUID(*this, AStudyInstanceUID).value_or(AStudyInstanceUID);
    const auto has_open = [&](auto... status) {
      return std::ranges::any_of(requests, [&](const TAmendmentRequestInfo& request) {
        return !request.StudyAmendmentCompleted && ((request.Status == status) && ...);
      });
    };
    int new_status = -1;
    TDBPostResultInfo result = WriteScope([&](TDBPostResultInfo&) {
      const int study = GetInternalStudyIDForStudyUID(*this, study_uid);
      if (study == -1 || !SeesPatientOfStudy(*this, SessionUserID(), study)) {
        throw EExceptionMsg("The study has been deleted or merged.");
      }
      const IntArray group = WithGroupedStudies(*this, {study});
      LockStudies(*this, group);  // a colleague may be making or reviewing another request
      for (TAmendmentRequestInfo& request : requests) Update(request, group);
      const int to_be_amended = Configuration().System().ToBeAmendedStatusValue.GetValue();
      if (has_open(kNew)) {
        new_status = UpdateStudyStatus ? to_be_amended : 0;
      } else if (has_open()) {
        // Those that were reviewed while a new one was saved have stayed open.
        const Sql reviewed{
            "INTERNALSTUDYID IN %s AND STATUS <> ? AND STUDYAMENDMENTCOMPLETED = 'N'",
            InList(group), kNew};
        TAmendmentRequestInfoList open = requests;
        for (const TAmendmentRequestInfo& other : Read({"WHERE %s", reviewed})) {
          if (std::ranges::count(requests, other.RequestId, &TAmendmentRequestInfo::RequestId) == 0)
            open.Add(other);
        }
        if (IsSigned(open)) {
          new_status = Value<int>(*this, {kEarlierStatusSql, to_be_amended, study_uid})
                           .value_or(Configuration().System().SignedStatusValue.GetValue());
        }
        for (TAmendmentRequestInfoList* const list : {&requests, &shown}) {
          for (TAmendmentRequestInfo& request : *list) request.StudyAmendmentCompleted = true;
        }
        Execute(*this,
                {"UPDATE AMENDMENTREQUEST SET STUDYAMENDMENTCOMPLETED = 'Y' WHERE %s", reviewed});
      }
      for (std::size_t i = 0; i < requests.size(); ++i) {
        Save(requests[i], study, group);
        shown[i].RequestId = requests[i].RequestId;
      }
      // Another report of the study may still be to be amended.
      if (new_status > 0 && new_status != to_be_amended && IsAmendmentAwaited(*this, study)) {
        new_status = 0;
      }
      if (new_status > 0) {
        CoStudyGroupService(Neighbours())
            .SetStudyListStatusOrder({study_uid}, new_status, AUserName, ASessionGUID, false);
      }
    });
    const bool is_saved = result.Status == TDBResultStatus::dbrsSuccess;
    result.IntegerReturnCode = is_saved ? new_status : -1;
    if (is_saved) request_forms.Note(SessionGUID(), shown);
    AAmendmentPostResultList = is_saved ? std::move(requests) : AUpdatesAndInserts;
    return result;
  }

  bool UpdateAmendmentTarget(const std::string& OldTargetSOPInstanceUID,
                             const std::string& NewTargetSOPInstanceUID) override {
    CheckSeesPatientsOf(*this, SessionUserID(),
                        Column<IntArray>(*this, {"SELECT DISTINCT INTERNALSTUDYID FROM"
                                                 " AMENDMENTREQUEST WHERE TARGETSOPINSTANCEUID = ?",
                                                 OldTargetSOPInstanceUID}));
    Execute(*this, {"UPDATE AMENDMENTREQUEST SET TARGETSOPINSTANCEUID = ?"
                    " WHERE TARGETSOPINSTANCEUID = ?",
                    NewTargetSOPInstanceUID, OldTargetSOPInstanceUID});
    return true;
  }

 private:
  // While it waited for this, signing its amendment has left the study to be amended.
  bool IsSigned(const TAmendmentRequestInfoList& requests) {
    return std::ranges::all_of(requests, [&](const TAmendmentRequestInfo& request) {
      return request.StudyAmendmentCompleted || request.Status != kAmended ||
             Value<int>(*this, kSignedAmendmentSql, {{"UID", request.TargetSOPInstanceUID}});
    });
  }

  TAmendmentRequestInfoList Read(const Sql& rest) {
    return Sorted(ReadAll(*this, kRequests, rest), &TAmendmentRequestInfo::RequestId);
  }

  // What colleagues have changed since the caller has read the request stays, such as a review, and
  // so do dates that the caller leaves out.
  void Update(TAmendmentRequestInfo& request, const IntArray& group) {
    if (request.RequestId <= 0) return;
    const auto stored =
        ReadOne(*this, kRequests, {"WHERE T.AMENDREQUESTID = ? WITH LOCK", request.RequestId});
    if (!stored) throw EZRParamInvalidException("The amendment request has been deleted.");
    CheckIsAbout(group, stored->InternalStudyID);
    request_forms.Update(SessionGUID(), request, *stored);
    if (request.RequestDate <= 0) request.RequestDate = stored->RequestDate;
    if (request.ReviewDate <= 0) request.ReviewDate = stored->ReviewDate;
    if (stored->Status != kNew || request.Status == kNew) return;
    if (request.ReviewedByUser.empty()) request.ReviewedByUser = SessionUserName();
    if (request.ReviewDate <= 0) request.ReviewDate = Now();
  }

  // A request stays with the studies that are read together.
  void Save(TAmendmentRequestInfo& request, int study, const IntArray& group) {
    // Its study may have been merged since the caller has read it.
    if (!Value<int>(*this, {"SELECT 1 FROM PATIENTSTUDY WHERE INTERNALSTUDYID = ?",
                            request.InternalStudyID})) {
      request.InternalStudyID = study;
    }
    CheckIsAbout(group, request.InternalStudyID);
    // With the report, from whichever study it was opened: they may be read apart again.
    request.InternalStudyID =
        Value<int>(*this, {"SELECT S.INTERNALSTUDYID FROM SERIESOBJECTS O"
                           " JOIN GENERALSERIES S ON S.SERIESINSTANCEUID = O.SERIESINSTANCEUID"
                           " WHERE O.SOPINSTANCEUID = ? AND S.INTERNALSTUDYID IN %s",
                           request.SourceSOPInstanceUID, InList(group)})
            .value_or(request.InternalStudyID);
    if (request.RequestId <= 0) {
      // Lists tell whose request it is, and since when it waits.
      if (request.RequestedByUser.empty()) request.RequestedByUser = SessionUserName();
      if (request.RequestDate <= 0) request.RequestDate = Now();
      request.RequestId = kRequests.Insert(*this, request);
    } else {
      kRequests.Update(*this, request);
    }
  }

  static void CheckIsAbout(const IntArray& group, int study) {
    if (std::ranges::count(group, study) == 0) {
      throw EZRParamInvalidException("The amendment request is about another study.");
    }
  }
};

const ServiceRegistration<TAmendmentRequestService> registration{"AmendmentRequestService"};

}  // namespace
}  // namespace station
