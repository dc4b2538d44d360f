#pragma once

#include <string>
#include <vector>

#include "database/connection/db_connection.h"

namespace station {

enum class StudyCodes { Procedures, Diagnoses };

struct StoredCode {
  std::string Code;
  std::string Description;
  std::string CodingSystem;
};

// The codes that a study is recorded with, in the order in which they came.
std::vector<StoredCode> ListStudyCodes(DbConnection& connection, StudyCodes kind,
                                       int internal_study_id);

// Gives a study these codes in place of those that it has. A code that the station doesn't know
// joins its list.
void ReplaceStudyCodes(DbConnection& connection, StudyCodes kind, int internal_study_id,
                       int internal_patient_id, const std::vector<StoredCode>& codes);

// Whether the station counts one of these codes as critical.
bool HasCriticalCode(DbConnection& connection, StudyCodes kind,
                     const std::vector<StoredCode>& codes);

}  // namespace station
