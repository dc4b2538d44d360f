#pragma once

#include "dicom/object.h"

namespace station {

class DbConnection;

// The way back of an import: gives a stored object what the database says by now of its patient,
// study and series, of the object itself, and of the document that it holds. Its file stays as it
// is until the object is saved. Throws EDicomDB for an object that the database doesn't know.
void UpdateObject(DbConnection& connection, TZRDicomObject& object);

// A report names the study and series of each image that it rests on, and a presentation state the
// series. Other stations look for the image there. They get those where the image lies by now.
// Labels of a spine name the study of their images.
void UpdateReferences(DbConnection& connection, TZRDicomObject& object);

}  // namespace station
