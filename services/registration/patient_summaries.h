#pragma once

#include <string>

#include "contract/patient_registration_info_service.h"
#include "contract/tessarondel.h"
#include "data/access/sql.h"

namespace station {

// Patients as lists show them, without their allergies. `rest` follows the table, whose alias is P.
TPatientSummaryInfoList ReadPatientSummaries(DbClient& db, const Sql& rest);

// Whom somebody may mean who types a name, an ID, a birth date, a social security or a phone
// number, and by which of these each was found. The issuer narrows names only; a user may be
// limited to patients of some issuers. The number is a Windows locale, in which dates are written.
struct PatientSearch {
  std::string text;
  std::string issuer;
  Sql visible;
  int locale = 0;
};
TPatientSummaryInfoList SearchPatients(DbClient& db, const PatientSearch& wanted);

}  // namespace station
