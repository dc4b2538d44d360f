#pragma once

#include <string>

#include "contract/patient_study_series_record_service.h"
#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"

namespace station {

// What waits to be sent, or for another machine to confirm that it keeps it, must not be deleted.
// These say whether something does, in words for the user.
TValidationResult CanDeleteStudy(DbClient& db, const TStudyOperationValidationRequestInfo& study);
TValidationResult CanDeleteObjects(DbClient& db, const StringArray& sop_instance_uids);
TValidationResult CanDeletePatient(DbClient& db, int internal_patient_id);

// Delete a record with all below it, and leave the files to the service that deletes files.
// Documents of the patient go on in his latest other study. Each throws
// EPatStudySeriesRecordService with the reason when the record must not be deleted, and then
// changes nothing. One that isn't there is gone.
void DeletePatient(DbClient& db, int internal_patient_id, const std::string& user_name);
void DeleteStudy(DbClient& db, const std::string& study_uid, const std::string& user_name);
void DeleteSeries(DbClient& db, const std::string& series_uid, const std::string& user_name);

// Each of the studies, as far as it may be. The result tells of the last one that could not.
TDBPostResultInfo DeleteStudies(DbClient& db, const StringArray& study_uids,
                                const std::string& user_name);

}  // namespace station
