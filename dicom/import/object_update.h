#pragma once

#include "dicom/object.h"

namespace station {

class DbConnection;

// The way back of an import: gives a stored object what the database says by now of its patient,
// study and series, of the object itself, and of the document that it holds. Its file stays as it
// is until the object is saved. Throws EDicomDB for an object that the database doesn't know.
void UpdateObject(DbConnection& connection, TZRDicomObject& object);

}  // namespace station
