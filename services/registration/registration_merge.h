#pragma once

#include "contract/patient_registration_info_service.h"

namespace station {

// After a merge of two patients, gives the form that a user has sent with it what the form has
// never told: that comes from `merged`, the registration that has been made of both. `before` is
// what was stored of the form's patient, so that it tells which fields the user has emptied. A
// newcomer's is blank.
void CompleteMergedForm(TPatientRegistrationInfo before, TPatientRegistrationInfo merged,
                        TPatientRegistrationInfo& form);

// Adds what another registration says of allergies and the form doesn't.
void AddAllergies(const TPatientAllergyInfoList& others, TPatientAllergyInfoList& allergies);

}  // namespace station
