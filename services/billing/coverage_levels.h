#pragma once

#include <string>

#include "contract/patient_registration_info_service.h"
#include "services/base/shown_forms.h"

namespace station {

// Which of a patient's insurances comes first is saved by two forms: the patient's, and that of the
// insurance. The one that the session has read or saved last tells what its user has changed.
extern ShownForms coverage_levels;

// Of the record of either form.
template <class Coverage>
TInsuredCoverageSummaryInfo LevelOf(const Coverage& coverage) {
  TInsuredCoverageSummaryInfo level;
  level.InternalCoverageID = coverage.InternalCoverageID;
  level.CoverageLevelID = coverage.CoverageLevelID;
  level.CoverageLevel = coverage.CoverageLevel;
  return level;
}

// Gives the form the level that is stored by now, unless its user has changed it.
template <class Coverage>
void UpdateLevel(const std::string& session, Coverage& form, const Coverage& stored,
                 ShownForms& shown = coverage_levels) {
  TInsuredCoverageSummaryInfo level = LevelOf(form);
  shown.Update(session, level, LevelOf(stored));
  form.CoverageLevelID = level.CoverageLevelID;
  form.CoverageLevel = level.CoverageLevel;
}

}  // namespace station
