// What a front end asks for when a patient or a study is opened.

#include "contract/patient_studies_and_linked_patient_studies_service.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/utc_offset.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"
#include "services/base/users.h"
#include "services/reading/patient_studies.h"
#include "services/reading/study_maps.h"
#include "services/reading/study_players.h"
#include "services/records/record_access.h"

namespace station {
namespace {

using enum PatientStudyDetails;

constexpr const char* kSummarySql = R"(
  SELECT STUDYINSTANCEUID, INTERNALSTUDYID, INTERNALPATIENTID,
         COALESCE(TOLD_UTC_OFFSET(INTERNALSTUDYID), :OWNOFFSET) AS UTCOFFSET
    FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = :UID)";

class TPatientStudiesAndLinkedPatientStudiesService
    : public TZRSecureRemoteDataModule,
      public IPatientStudiesAndLinkedPatientStudiesService {
 public:
  bool GetPatientStudiesAndLinkedStudies(const std::string& PatientID,
                                         const std::string& IssuerOfPatientID,
                                         bool NeedLinkedStudies, int UserID,
                                         const std::string& StudyID, int GroupID,
                                         const TVisibilitySpecifier& GroupVisibilitySpecifier,
                                         TZRPatientStudyInfoList& PatientStudies,
                                         TZRPatientStudyInfoList& LinkedPatientStudies) override {
    const Ref<TDetailedUser> viewer = Viewer(UserID, GroupID, GroupVisibilitySpecifier);
    const std::string study = PresentStudyUID(*this, StudyID).value_or(StudyID);
    const int patient = FindPatientOfViewer(*this, PatientID, IssuerOfPatientID, study);
    const TDateTime latest_prior = LatestPrior(*this, patient, study, *viewer);
    PatientStudies = ReadPatientStudies(*this, {&patient, 1}, *viewer, latest_prior, None);
    const IntArray linked = NeedLinkedStudies ? LinkedPatients(*this, patient) : IntArray();
    LinkedPatientStudies = ReadPatientStudies(*this, linked, *viewer, latest_prior, None);
    return !PatientStudies.empty();
  }

  bool GetPatientStudiesAndLinkedStudiesSimple(
      const std::string& PatientID, const std::string& IssuerOfPatientID,
      const std::string& StudyUID, bool NeedLinkedStudies, TZRPatientStudyInfoList& PatientStudies,
      TZRPatientStudyInfoList& LinkedPatientStudies) override {
    return GetPatientStudiesAndLinkedStudies(PatientID, IssuerOfPatientID, NeedLinkedStudies, -1,
                                             StudyUID, -1, {}, PatientStudies,
                                             LinkedPatientStudies);
  }

  bool GetPatientStudies(int InternalPatientID, const std::string& StudyInstanceUID, int UserID,
                         int GroupID, const TVisibilitySpecifier& GroupVisibilitySpecifier,
                         TZRPatientStudyInfoList& PatientStudies) override {
    const Ref<TDetailedUser> viewer = Viewer(UserID, GroupID, GroupVisibilitySpecifier);
    const int patient = PatientOf(InternalPatientID, StudyInstanceUID);
    PatientStudies = ReadPatientStudies(*this, {&patient, 1}, *viewer,
                                        LatestPrior(*this, patient, "", *viewer), All);
    return true;
  }

  bool GetLinkedPatientStudies(int InternalPatientID, const std::string& StudyInstanceUID,
                               int UserID, int GroupID,
                               const TVisibilitySpecifier& GroupVisibilitySpecifier,
                               TZRPatientStudyInfoList& LinkedPatientStudies) override {
    const Ref<TDetailedUser> viewer = Viewer(UserID, GroupID, GroupVisibilitySpecifier);
    const int patient = PatientOf(InternalPatientID, StudyInstanceUID);
    LinkedPatientStudies = ReadPatientStudies(*this, LinkedPatients(*this, patient), *viewer,
                                              LatestPrior(*this, patient, "", *viewer), All);
    return true;
  }

  bool GetPatientStudiesAndLinkedStudiesEx(int InternalPatientID,
                                           const std::string& StudyInstanceUID, int UserID,
                                           int GroupID,
                                           const TVisibilitySpecifier& GroupVisibilitySpecifier,
                                           TZRPatientStudyInfoList& PatientStudies,
                                           TZRPatientStudyInfoList& LinkedPatientStudies) override {
    return GetPatientStudies(InternalPatientID, StudyInstanceUID, UserID, GroupID,
                             GroupVisibilitySpecifier, PatientStudies) &&
           GetLinkedPatientStudies(InternalPatientID, StudyInstanceUID, UserID, GroupID,
                                   GroupVisibilitySpecifier, LinkedPatientStudies);
  }

  TPSMappingInfoArray GetStudyPSMap(const std::string& StudyInstanceUID) override {
    return ReadPresentationStates(*this, OpenStudy(StudyInstanceUID),
                                  Configuration().System().MaxPSPerSeries.GetValue());
  }

  bool GetStudyKOMap(const std::string& StudyInstanceUID,
                     TKeyObjectMutiFrameInfoList& KOMultiFrameInfoList,
                     TKeyObjectMappingInfoList& KOMappingInfoList) override {
    const std::string uid = OpenStudy(StudyInstanceUID);
    KOMappingInfoList = ReadKeyImages(*this, uid);
    KOMultiFrameInfoList = Rows<TKeyObjectMutiFrameInfoList>(
        *this, "SELECT * FROM FIND_ALL_KOMULTIFRAMEINFO(:UID)", {{"UID", uid}});
    return true;
  }

  bool GetStudySummary(const std::string& StudyInstanceUID,
                       TStudySummaryInfo& StudySummary) override {
    const Ref<TStudySummaryInfo> summary = Row<TStudySummaryInfo>(
        *this, kSummarySql,
        {{"UID", OpenStudy(StudyInstanceUID)}, {"OWNOFFSET", GetLocalUTCOffset()}});
    if (summary) StudySummary = *summary;
    return summary.IsPresent();
  }

 private:
  std::string OpenStudy(const std::string& study_uid) {
    return OpenStudyUIDIfVisible(*this, SessionUserID(), study_uid);
  }

  int PatientOf(int internal_patient_id, const std::string& study_uid) {
    return FindPatientOfViewer(*this, internal_patient_id,
                               PresentStudyUID(*this, study_uid).value_or(study_uid));
  }

  // The user who sees the lists. The caller's choice counts only for calls without a session.
  Ref<TDetailedUser> Viewer(int user_id, int group_id, const TVisibilitySpecifier& visible) {
    Ref<TDetailedUser> viewer = GetDetailedUserWithUserID(*this, CallerID(user_id));
    if (SessionUserID() < 1 && visible.AccessType != TGroupAccessType::gatHasPublicAccess) {
      viewer->UserID = user_id;
      viewer->Group->GroupID = group_id;
      viewer->Group->VisibilitySpecifier = visible;
    }
    if (!viewer) throw EPatientAndStudyQuery("Cannot find user. Cannot obtain studies.");
    return viewer;
  }
};

const ServiceRegistration<TPatientStudiesAndLinkedPatientStudiesService> registration{
    "PatientStudiesAndLinkedPatientStudiesService"};

}  // namespace
}  // namespace station
