#pragma once

#include <span>
#include <string>

#include "contract/patient_studies_and_linked_patient_studies_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"
#include "platform/vcl_types.h"

namespace station {

// The lists of studies beside an open patient.

// Returns the patient whom a viewer names by ID, or 0, which no patient has. Since the viewer was
// told of the study that it has open, the patient may have got another ID, and somebody else this
// one.
int FindPatientOfViewer(DbClient& db, const std::string& id, const std::string& issuer,
                        const std::string& study_uid);
// The same for a viewer that names the patient by key, who may have been merged with another one.
int FindPatientOfViewer(DbClient& db, int internal_patient_id, const std::string& study_uid);

// Members of some groups may see all priors: the patient's studies up to a day after the study at
// hand or, without one, after the latest study. Returns that time, or 0 for other viewers.
TDateTime LatestPrior(DbClient& db, int patient, const std::string& study_uid,
                      const TDetailedUser& viewer);

// Details are the patient's identity and the visit that a study belongs to.
enum class PatientStudyDetails { None, All };

// Returns the studies that the viewer may see, including priors, the latest first.
TZRPatientStudyInfoList ReadPatientStudies(DbClient& db, std::span<const int> patients,
                                           const TDetailedUser& viewer, TDateTime latest_prior,
                                           PatientStudyDetails details);

// Returns the patients that are linked to this one.
IntArray LinkedPatients(DbClient& db, int patient);

}  // namespace station
