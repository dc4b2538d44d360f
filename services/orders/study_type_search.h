#pragma once

#include <string>

#include "contract/ris_study_info_service.h"
#include "database/connection/db_statement.h"

namespace station {

// Kinds of exams in use, as forms offer them while somebody types: those whose code begins so come
// first, then those whose description has all the words. Kinds without a modality or a laterality
// suit any.
TStudyTypeInfoList FindStudyTypes(DbClient& db, const std::string& text,
                                  const StringArray& modalities, const std::string& laterality);

// The same for orders, which name whole kinds only, with what their exams take.
TRISStudyTypeSummaryInfoList FindOrderedTypes(DbClient& db, const std::string& text,
                                              const StringArray& modalities);

}  // namespace station
