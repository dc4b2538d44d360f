#pragma once

#include <string>

#include "contract/ris_study_info_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "services/reading/study_players.h"

namespace station {

// A study as its form shows it: with its codes, people and visit. Without such a study the record
// of none, whose nested keys are -1.
TPatientStudyInfo ReadStudyForm(DbClient& db, const std::string& study_uid);

// What the user has filled in. The rest of the study stays as it is.
struct StudyFormParts {
  bool new_visit = false;
  bool custom_fields = false;
  bool procedures = false;
  bool diagnoses = false;
  bool reader = false;
  bool referring = false;
  bool performing = false;
  bool technologist = false;
  bool transcriptionist = false;
  bool consultants = false;
  // A new study may have arrived meanwhile: then it gets the form's notes, codes and people beside
  // its own.
  bool may_have_arrived = false;
};

// Saves the form, and returns in it what is stored then. What studies of a group have in common is
// changed in all of them. Refuses, in the result, when another session has changed the study since
// the form was read, or when it is gone. Part of a larger change.
void SaveStudyForm(DbClient& db, TPatientStudyInfo& study, const StudyFormParts& parts,
                   const StudyEditor& editor, TDBPostResultInfo& result);

}  // namespace station
