#include "services/records/record_rules.h"

#include <algorithm>

#include "foundation/dates.h"
#include "foundation/text.h"

namespace station {
namespace {

bool IsImage(std::string_view modality) {
  static constexpr std::string_view kOthers[] = {"SR", "CADSR", "PR", "AU", "KO", "SPL"};
  return std::ranges::count(kOthers, modality) == 0;
}

}  // namespace

bool IsValidPatientUpdate(const TPatientRecord& patient, bool may_update_patients,
                          std::string& error) {
  error.clear();
  if (!may_update_patients) {
    error = "You require the 'Update Patient Info' privilege in order to update patient record.";
  } else if (patient.InternalPatientID != 0 &&
             (Trim(patient.PatientID).empty() || Trim(patient.IssuerOfPatientID).empty())) {
    error = "Cannot update patient record. Missing patient ID or issuer of patient ID.";
  } else if (patient.DateOfBirth >= Now()) {
    error = "Patient's date of birth cannot be a future date.";
  }
  return error.empty();
}

bool IsValidSeriesUpdate(std::string_view old_modality, const TSeriesRecord& series,
                         std::string& error) {
  const std::string modality = Trim(series.Modality);
  error.clear();
  if (series.InternalStudyID <= 0) {
    error = "Cannot update series record missing internal study ID foreign key reference.";
  } else if (modality.empty()) {
    error = "Modality value is required.";
  } else if (!IsValidModalityChange(old_modality, modality)) {
    error = "Invalid modality update.";
  }
  return error.empty();
}

bool IsValidModalityChange(std::string_view old_modality, std::string_view new_modality) {
  if (old_modality == new_modality || old_modality.empty()) return true;
  return IsImage(old_modality) && IsImage(new_modality);
}

}  // namespace station
