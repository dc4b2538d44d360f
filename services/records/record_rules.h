#pragma once

#include <string>
#include <string_view>

#include "contract/tessarondelrodltypes.h"

namespace station {

// Check a record that a user has filled in. If it isn't valid, `error` contains the reason for the
// user; otherwise it is empty.

bool IsValidPatientUpdate(const TPatientRecord& patient, bool may_update_patients,
                          std::string& error);

// `old_modality` is empty for a new series.
bool IsValidSeriesUpdate(std::string_view old_modality, const TSeriesRecord& series,
                         std::string& error);

// Images can't become reports or sounds, nor these anything else.
bool IsValidModalityChange(std::string_view old_modality, std::string_view new_modality);

}  // namespace station
