#pragma once

#include <string>

#include "contract/ris_study_info_service.h"
#include "database/connection/db_statement.h"

namespace station {

// Returns the study types that match what the user has typed: first by the beginning of their code,
// then by all words in their description. Types without a modality or laterality match any.
TStudyTypeInfoList FindStudyTypes(DbClient& db, const std::string& text,
                                  const StringArray& modalities, const std::string& laterality);

// The same for orders: only types that have a modality, with their durations.
TRISStudyTypeSummaryInfoList FindOrderedTypes(DbClient& db, const std::string& text,
                                              const StringArray& modalities);

}  // namespace station
