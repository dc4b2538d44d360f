#include "services/records/record_tables.h"

namespace station {

const Table<TDetailedPatientRecord> kPatientRecords{
    {.name = "PATIENTMODULE",
     .key = "InternalPatientID",
     .renamed = {{"Name.LastName", "FAMILYNAME"},
                 {"Name.FirstName", "GIVENNAME"},
                 {"Name.MiddleName", "MIDDLENAME"},
                 {"Name.NamePrefix", "NAMEPREFIX"},
                 {"Name.NameSuffix", "NAMESUFFIX"},
                 {"DateOfBirth", "BIRTHDATE"}},
     .cut = {{"City", 24, TableDefinition::Keep::End}},
     .joined = {{"PatientTimeStamp", "T.PATIENTTIMESTAMP"}}}};

// Forms offer the names of lateralities, which are stored by their first letter.
const Table<TDetailedStudyRecord> kStudyRecords{
    {.name = "PATIENTSTUDY",
     .key = "InternalStudyID",
     .renamed = {{"RequestedProcedureID", "REQPROCEDUREID"},
                 {"RoomCode", "PATLOCROOMCODE"},
                 {"RoomDescription", "PATLOCROOMDESC"},
                 {"FacilityCode", "PATLOCFACILITYCODE"},
                 {"LocationCode", "PATLOCCODE"},
                 {"LocationDescription", "PATLOCDESC"},
                 {"ScheduledBodyPart", "SCHEDULEDBODYPARTEXAMINED"}},
     .cut = {{"ScheduledLaterality", 1}},
     .joined = {{"StudyInstanceUID", "T.STUDYINSTANCEUID"},
                {"PatientID", "T.PATIENTID"},
                {"IssuerOfPatientID", "T.ISSUEROFPATIENTID"},
                {"StudyTimeStamp", "T.STUDYTIMESTAMP"},
                {"Priority", "T.PRIORITY"},
                {"Status", "V.STATUS"}},
     .joins = "LEFT JOIN STUDYSTATUSVALUES V ON V.STATUSORDER = T.STATUSORDER"}};

const Table<TSeriesRecord> kSeriesRecords{
    {.name = "GENERALSERIES",
     .not_saved = {"ScheduledProcedureStepID", "ScheduledProcedureStepDescription",
                   "ScheduledProcedureStepCodeSchemeDesignator", "ScheduledProcedureStepCodeValue",
                   "PerformedProcedureStepID", "PerformedProcedureStepStartDateTime",
                   "PerformedProcedureStepDescription", "PerformedProcedureStepAETitle",
                   "PerformedProcedureStepStation"},
     .cut = {{"Laterality", 1}},
     .joined = {{"SeriesTimeStamp", "T.SERIESTIMESTAMP"}}}};

}  // namespace station
