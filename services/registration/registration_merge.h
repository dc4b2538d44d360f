#pragma once

#include "contract/patient_registration_info_service.h"

namespace station {

// For a merge of two patients with the form of either, which mustn't lose what only the other one's
// registration told. Before the merge, adds what that says of allergies and the form doesn't.
void AddAllergies(const TPatientAllergyInfoList& others, TPatientAllergyInfoList& allergies);

// After the merge, gives the form what it has never told. That comes from `merged`, the
// registration that has been made of both. `before` is what was stored of the form's patient, so
// that it tells which fields the user has emptied. A newcomer's is blank.
void CompleteMergedForm(TPatientRegistrationInfo before, TPatientRegistrationInfo merged,
                        TPatientRegistrationInfo& form);

}  // namespace station
