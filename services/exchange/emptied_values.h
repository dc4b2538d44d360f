#pragma once

#include <string>

#include "database/connection/db_statement.h"
#include "dicom/import/parent_info.h"
#include "dicom/object.h"
#include "services/exchange/correction_times.h"

namespace station {

// An object that lacks a value says nothing of it. What users have emptied is told by name.

// Names in a TZRDicomParentInfo what this station's users have emptied of the series, its study and
// its patient.
void WriteEmptiedValues(DbClient& db, const std::string& series, TZRDicomObject& info);

// Takes the same out of an object of the series, whose file still has it. To be called before the
// database's values go into the object.
void RemoveEmptiedValues(DbClient& db, const std::string& series, TZRDicomObject& object);

// Empties what another station's users have emptied there, in the rows whose values are taken from
// there, unless this one knows of a later correction than that and all others there.
void TakeEmptiedValues(DbClient& db, const std::string& series, const TZRDicomObject& info,
                       const CorrectionTimes& known, const ParentRows& taken);

}  // namespace station
