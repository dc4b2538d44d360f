#pragma once

#include "contract/patient_study_series_record_service.h"
#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"

namespace station {

// Records of one person that are linked, and stay apart, or are merged. The checked forms refuse
// when a patient was changed after the caller had read him, or is gone.

// Returns the patients who could not be linked; the others are.
TLinkFailedInfoList LinkPatients(DbClient& db, const IntArray& internal_patient_ids);
void UnlinkPatients(DbClient& db, const IntArray& internal_patient_ids);

TDBPostResultInfo CheckAndLinkPatients(DbClient& db, const TZRVersionInternalIDList& patients,
                                       TLinkFailedInfoList& not_linked);
TDBPostResultInfo CheckAndUnlinkPatients(DbClient& db, const TZRVersionInternalIDList& patients);

TDBPostResultInfo MergePatientRecords(DbClient& db, int from_patient, int to_patient,
                                      const std::string& user_name);
TDBPostResultInfo CheckAndMergePatientRecords(DbClient& db,
                                              const TZRVersionInternalIDPair& from_patient,
                                              const TZRVersionInternalIDPair& to_patient,
                                              const std::string& user_name);

}  // namespace station
