#pragma once

#include <string>

#include "data/access/dicom_rows.h"
#include "dicom/documents/document.h"

namespace station {

// The object's row in the table of its kind, or a new one.
DbRow FindOrMakeRow(DbConnection& connection, const DbTable& table, const std::string& uid);

// An image, or frame of an image, that a document refers to.
DbRow ReferencedObjectRow(DbConnection& connection, const std::string& uid,
                          const std::string& referenced_class, const std::string& referenced_uid,
                          int frame);

// Writes what all reports have: title, document type, and whether they belong to the patient.
// `no_type`: what one without a document type is filed under.
void AssignDocument(DbConnection& connection, DbRow& row, const IZRDicomDocument& document,
                    int no_type);

}  // namespace station
