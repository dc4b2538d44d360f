#pragma once

#include "dicom/import/rows/import_module.h"

namespace station {

// An object's rows are written before its file. Those that were made for it are remembered here
// until the file is stored, because nothing may stay of an object that is refused: no patient, no
// study and no picture that never arrives. After a crash FinishObjects does the same. Any thread
// may call these.

// The rows are committed, and the file is yet to come.
void ExpectFile(const RecordedObject& object);

// The file is stored.
void EndExpectation(const RecordedObject& object);

// The file can't be stored. Ends the station's turn, and removes the object's rows, and those of
// its series, study and patient where imports made them and nothing else belongs to them. A failure
// is only logged.
void RemoveRefusedObject(const RecordedObject& object);

}  // namespace station
