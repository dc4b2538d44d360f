#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// Return patients, studies and series as they are stored, or nothing if there are none.

enum class PatientContent { Alone, WithStudies };

Ref<TDetailedPatientRecord> ReadPatient(DbClient& db, int internal_patient_id,
                                        PatientContent content);
Ref<TDetailedPatientRecord> ReadPatient(DbClient& db, const std::string& patient_id,
                                        const std::string& issuer, PatientContent content);
Ref<TDetailedPatientRecord> ReadPatientOfStudy(DbClient& db, int internal_study_id);

// A patient of this name who has the same ID from another issuer, or another ID from the same one,
// and so may be the same person. Without the studies.
Ref<TDetailedPatientRecord> FindMergeCandidate(DbClient& db, const std::string& patient_id,
                                               const std::string& issuer,
                                               const std::string& last_name,
                                               const std::string& first_name);

// With their series and people.
Ref<TDetailedStudyRecord> ReadStudy(DbClient& db, int internal_study_id);
Ref<TDetailedStudyRecord> ReadStudy(DbClient& db, const std::string& study_uid);

Ref<TSeriesRecord> ReadSeries(DbClient& db, const std::string& series_uid);

}  // namespace station
