#pragma once

#include "contract/ris_study_info_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "services/reading/study_players.h"

namespace station {

// Saves the study row of the form, and returns in `study` what is stored then. Refuses, in the
// result, when another session has changed the study since the form was read, or when it is gone.
// Part of a larger change.
void SaveStudyForm(DbClient& db, TPatientStudyInfo& study, bool has_custom_fields,
                   const StudyEditor& editor, TDBPostResultInfo& result);

}  // namespace station
