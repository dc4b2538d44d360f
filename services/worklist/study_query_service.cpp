#include "contract/worklist.h"
#include "foundation/dates.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"
#include "services/records/record_access.h"

namespace station {
namespace {

// Links in reports and other systems name the study as it was then. The patient may have got
// another ID since, and may be named by that of a linked one.
constexpr const char* kStudySql = R"(
  SELECT S.INTERNALSTUDYID, S.STUDYINSTANCEUID, S.PATIENTID, S.INTERNALPATIENTID,
         S.ISSUEROFPATIENTID, S.ACCESSIONNUMBER, S.PRIORITY, PS.STUDYDESCRIPTION, S.STUDYDATETIME,
         S.SCHEDULEDMODALITY, S.STATUSORDER, V.STATUS, S.SEX, P.HOMEPHONE, S.BIRTHDATE,
         (SELECT DICOMNAME FROM GET_DICOMNAME_FOR_STUDYPLAYER(S.INTERNALSTUDYID, 0)) AS READPHYNAME,
         (SELECT DICOMNAME FROM GET_DICOMNAME_FOR_STUDYPLAYER(S.INTERNALSTUDYID, 1)) AS REFPHYNAME,
         (SELECT DICOMNAME FROM GET_DICOMNAME_FOR_STUDYPLAYER(S.INTERNALSTUDYID, 2)) AS PERPHYNAME,
         (SELECT DICOMNAME FROM GET_DICOMNAME_FOR_STUDYPLAYER(S.INTERNALSTUDYID, 3)) AS PERTECHNAME,
         (SELECT DICOMNAME FROM GET_DICOMNAME_FOR_STUDYPLAYER(S.INTERNALSTUDYID, 4)) AS TRANSNAME,
         (SELECT FULLNAME FROM GET_DICOMNAME(S.FAMILYNAME, S.GIVENNAME, S.MIDDLENAME, S.NAMEPREFIX,
                                             S.NAMESUFFIX)) AS PATIENTNAME,
         IIF(C.NUMDICTATIONS > 0, COUNT_DICTATIONS(S.INTERNALSTUDYID), 0) AS NUMDICTATIONS
    FROM WORKLISTDISPLAY S
    LEFT JOIN PATIENTSTUDY PS ON PS.INTERNALSTUDYID = S.INTERNALSTUDYID
    LEFT JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID
    LEFT JOIN STUDYSTATUSVALUES V ON V.STATUSORDER = S.STATUSORDER
    LEFT JOIN STUDYDETAILCOUNT C ON C.INTERNALSTUDYID = S.INTERNALSTUDYID
   WHERE S.STUDYINSTANCEUID = :STUDYINSTANCEUID
     AND (S.PATIENTID = STORED_PATIENTID(:PATIENTID)
          OR EXISTS(SELECT 1 FROM PATIENTIDHISTORY H
                     WHERE H.INTERNALPATIENTID = S.INTERNALPATIENTID
                       AND H.PATIENTID = STORED_PATIENTID(:PATIENTID) AND H.ISBORROWED IS NULL)
          OR EXISTS(SELECT 1 FROM LINKEDPATIENT L2
                      JOIN LINKEDPATIENT L1 ON L1.LINKID = L2.LINKID
                      JOIN PATIENTMODULE P1 ON P1.INTERNALPATIENTID = L1.INTERNALPATIENTID
                     WHERE L2.INTERNALPATIENTID = S.INTERNALPATIENTID
                       AND P1.PATIENTID = STORED_PATIENTID(:PATIENTID))))";

class TStudyQueryService : public TZRSecureRemoteADODataModule, public IStudyQueryService {
 public:
  // Without such a study the record has the keys -1.
  TStudySourceInfo GetStudy(const std::string& PatientID,
                            const std::string& StudyInstanceUID) override {
    Ref<TStudySourceInfo> study = Row<TStudySourceInfo>(
        *this, kStudySql,
        {{"PATIENTID", PatientID},
         {"STUDYINSTANCEUID", OpenStudyUIDIfVisible(*this, SessionUserID(), StudyInstanceUID)}});
    if (study) {
      if (study->StudyDateTime == kNoDate) study->StudyDateTime = 0;
      return *study;
    }
    TStudySourceInfo none;
    none.InternalPatientID = -1;
    none.InternalStudyID = -1;
    return none;
  }
};

const ServiceRegistration<TStudyQueryService> registration{"StudyQueryService"};

}  // namespace
}  // namespace station
