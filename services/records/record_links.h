#pragma once

#include "contract/patient_study_series_record_service.h"
#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"

namespace station {

// Link or merge several records of one person. Linked records stay separate. The checked functions
// fail if a patient was changed or deleted after the caller had read the record.

// Returns the patients that could not be linked.
TLinkFailedInfoList LinkPatients(DbClient& db, const IntArray& internal_patient_ids);
void UnlinkPatients(DbClient& db, const IntArray& internal_patient_ids);

TDBPostResultInfo CheckAndLinkPatients(DbClient& db, const TZRVersionInternalIDList& patients,
                                       TLinkFailedInfoList& not_linked);
TDBPostResultInfo CheckAndUnlinkPatients(DbClient& db, const TZRVersionInternalIDList& patients);

// `joined`: see MergePatient. Without it, the reports of these studies are shown at once, which a
// larger change has to leave until it is complete.
TDBPostResultInfo MergePatientRecords(DbClient& db, int from_patient, int to_patient,
                                      const std::string& user_name, IntArray* joined = nullptr);
TDBPostResultInfo CheckAndMergePatientRecords(DbClient& db,
                                              const TZRVersionInternalIDPair& from_patient,
                                              const TZRVersionInternalIDPair& to_patient,
                                              const std::string& user_name,
                                              IntArray* joined = nullptr);

}  // namespace station
