#pragma once

#include <string>

#include "database/connection/db_statement.h"
#include "dicom/object.h"
#include "foundation/dates.h"

namespace station {

// When the values that stations tell each other of a series were last corrected, at whichever
// station; 0 if never. The later of two corrections holds at all stations, in whatever order and
// however often they receive them.
struct CorrectionTimes {
  TDateTime patient = 0, study = 0, series = 0;         // what is known of them
  TDateTime study_of_series = 0, patient_of_study = 0;  // what belongs to whom
  // Whether users have registered them, or corrected the visit or the series, so that devices don't
  // change them.
  bool is_patient_registered = false, is_study_registered = false, is_visit_corrected = false;
  bool is_series_corrected = false;
  bool is_registration_told = false;  // earlier versions don't tell
};

inline constexpr double kMillisecond = 1.0 / 86'400'000;

// Two times that went through texts may differ by less than the millisecond that they tell.
bool IsLater(TDateTime time, TDateTime other);

// As this station knows them.
CorrectionTimes ReadCorrectionTimes(DbClient& db, const std::string& series);
void NoteCorrectionTimes(DbClient& db, const std::string& series, const CorrectionTimes& times);

// As they go to other stations, in a TZRDicomParentInfo.
void WriteCorrectionTimes(const CorrectionTimes& times, TZRDicomObject& info);
CorrectionTimes ToldCorrectionTimes(const TZRDicomObject& info);

}  // namespace station
