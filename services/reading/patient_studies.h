#pragma once

#include <span>
#include <string>

#include "contract/patient_studies_and_linked_patient_studies_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"
#include "platform/vcl_types.h"

namespace station {

// The studies of patients, for somebody who has one of them open.

// Whose group may see all priors sees those that were made up to a day after the study at hand, or
// else after the patient's latest one. Returns that moment; 0 for others.
TDateTime LatestPrior(DbClient& db, int patient, const std::string& study_uid,
                      const TDetailedUser& viewer);

// Details are who the patient is, and the visit for which a study was made.
enum class PatientStudyDetails { None, All };

// What the viewer may see, and his priors, the latest first.
TZRPatientStudyInfoList ReadPatientStudies(DbClient& db, std::span<const int> patients,
                                           const TDetailedUser& viewer, TDateTime latest_prior,
                                           PatientStudyDetails details);

// All that are linked to the patient, without himself.
IntArray LinkedPatients(DbClient& db, int patient);

}  // namespace station
