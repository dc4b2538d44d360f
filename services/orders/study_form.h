#pragma once

#include <string>

#include "contract/ris_study_info_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "services/reading/study_players.h"

namespace station {

inline constexpr const char* kClassOfNewVisits = "O";  // until somebody says otherwise

// Returns a study as its form shows it, with codes, people and visit. If there is no such study,
// the record is empty and its nested keys are -1.
TPatientStudyInfo ReadStudyForm(DbClient& db, const std::string& study_uid);

// Remembers that the session's user sees the form like this. Only what the user then changes in it
// is saved: the study may have been signed or assigned beside the open form.
void NoteStudyForm(const std::string& session_guid, TPatientStudyInfo study);

// The parts of the form that the user has filled in. The others stay as they are stored.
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
  // Images of a new study may have arrived meanwhile. The study then keeps its notes, codes and
  // people, and gets those of the form in addition.
  bool may_have_arrived = false;
};

// Some front ends go on with what they have sent. Parts that weren't saved may still be.
void NoteSentStudyForm(const std::string& session_guid, TPatientStudyInfo study,
                       const StudyFormParts& saved);

// Saves the form, unless it comes back as it was read, and updates it to what is stored now.
// Status, priority and reader change in all studies of the group. Refuses, in `result`, if another
// session has changed or deleted the study since the form was read. What only images have changed
// the form takes over. Call it in a ChangeScope.
void SaveStudyForm(DbClient& db, TPatientStudyInfo& study, const StudyFormParts& parts,
                   const StudyEditor& editor, TDBPostResultInfo& result);

}  // namespace station
