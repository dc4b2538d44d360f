#include "services/orders/study_table.h"

namespace station {

const Table<TPatientStudyInfo> kStudies{
    {.name = "PATIENTSTUDY",
     .key = "InternalStudyID",
     .renamed = {{"RequiredProcedureID", "REQPROCEDUREID"},
                 {"PatientVisitInfo.InternalVisitID", "INTERNALVISITID"}},
     .not_saved = {"StudyTimeStamp",
                   "InternalResourceID",
                   "ResourceName",
                   "InternalFacilityID",
                   "PatientSex",
                   "StudyTypeCode",
                   "Status",
                   "ModalityID",
                   "BodyPartID",
                   "City",
                   "PatientFirstName",
                   "Country",
                   "Address",
                   "InternalRoomID",
                   "InternalLateralityID",
                   "AppointmentStartTime",
                   "AppointmentFinishTime",
                   "PrimaryInternalStudyID",
                   "PrimaryStudyInstanceUID",
                   "PatientBirthDate",
                   "PostedCharge",
                   "HL7Billed",
                   "PatientVersion",
                   "PatientLanguage"},
     .references = {"InternalDepartmentID", "InternalStudyTypeID",
                    "PatientVisitInfo.InternalVisitID"},
     .cut = {{"ScheduledModality", 16},
             {"ScheduledLaterality", 1},
             {"AuthorizationNumber", 64, TableDefinition::Keep::End}},
     .joined = {{"StudyVersion", "T.STUDYVERSION"},
                {"PatientID", "T.PATIENTID"},
                {"IssuerOfPatientID", "T.ISSUEROFPATIENTID"}}}};

}  // namespace station
