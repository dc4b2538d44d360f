#pragma once

#include <string>

#include "database/connection/db_statement.h"
#include "dicom/object.h"

namespace station {

// Images have one text for why an exam is made. Stations tell its symptom and the suspected
// diagnosis apart.

// Writes both into a TZRDicomParentInfo, unless the study of the series has none.
void WriteReasons(DbClient& db, const std::string& series, TZRDicomObject& info);

// Gives the study of the series those that another station tells, and takes them out of `info`.
void TakeReasons(DbClient& db, const std::string& series, TZRDicomObject& info);

// The same where this study was corrected later: what it has stays, and so does what users have
// emptied.
void CompleteReasons(DbClient& db, const std::string& series, TZRDicomObject& info);

}  // namespace station
