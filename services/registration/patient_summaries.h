#pragma once

#include <string>

#include "contract/patient_registration_info_service.h"
#include "contract/tessarondel.h"
#include "data/access/sql.h"

namespace station {

// Reads patients for lists, without allergies. `rest` follows the table, whose alias is P.
TPatientSummaryInfoList ReadPatientSummaries(DbClient& db, const Sql& rest);

// Finds patients by the beginning of a name, ID, birth date, social security or phone number, and
// tells by which of these. The issuer limits only the search by name; `visible` leaves out patients
// that the user may not see. Dates are written as in the given Windows locale.
struct PatientSearch {
  std::string text;
  std::string issuer;
  Sql visible;
  int locale = 0;
};
TPatientSummaryInfoList SearchPatients(DbClient& db, const PatientSearch& wanted);

}  // namespace station
