#pragma once

#include <string>

#include "contract/patient_study_series_record_service.h"
#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"

namespace station {

// Objects that wait to be sent, or for another machine to confirm their storage, must not be
// deleted. These functions return whether there are any, with a message for the user.
TValidationResult CanDeleteStudy(DbClient& db, const TStudyOperationValidationRequestInfo& study);
TValidationResult CanDeleteObjects(DbClient& db, const StringArray& sop_instance_uids);
TValidationResult CanDeletePatient(DbClient& db, int internal_patient_id);

// Delete a record and everything below it. The file deletion service deletes the files later.
// Documents that belong to the patient are copied into the patient's latest other study. Each
// function throws EPatStudySeriesRecordService with the reason if the record must not be deleted,
// and then changes nothing. Does nothing for a record that doesn't exist.
void DeletePatient(DbClient& db, int internal_patient_id, const std::string& user_name);
void DeleteStudy(DbClient& db, const std::string& study_uid, const std::string& user_name);
void DeleteSeries(DbClient& db, const std::string& series_uid, const std::string& user_name);

// Deletes each study that may be deleted. The result describes the last failure.
TDBPostResultInfo DeleteStudies(DbClient& db, const StringArray& study_uids,
                                const std::string& user_name);

}  // namespace station
