#pragma once

#include <string>

#include "data/access/dicom_rows.h"
#include "dicom/attribute.h"
#include "dicom/documents/document.h"
#include "dicom/documents/pdf.h"

namespace station {

// Document types that the station knows by their keys.
inline constexpr int kDiagnosticReport = 1;
inline constexpr int kRadiationDoseReport = 90002;

// What documents say of their type. The station knows its own reports by these names, here and
// elsewhere, whatever users call them in their list.
std::string NameInDocuments(int type, const std::string& listed_name);

// The type that documents get when users choose this one: a list may have two of one name.
int FiledAs(DbConnection& connection, int type);

// Whether the file will be filed under a type of the station's own reports.
bool BecomesReport(DbConnection& connection, const TZRDicomPDF& pdf);

// The object's row in the table of its kind. Where there is none, the first makes a new one and the
// second throws EDicomDB.
DbRow FindOrMakeRow(DbConnection& connection, const DbTable& table, const std::string& uid);
DbRow FindDocumentRow(DbConnection& connection, const DbTable& table, const std::string& uid);

// Documents of other makers may name objects by what is no UID. Nobody could find those.
inline bool CanBeFound(const std::string& uid) {
  return !uid.empty() && uid.size() <= 64;
}

// An image, or frame of an image, that a document refers to.
DbRow ReferencedObjectRow(DbConnection& connection, const std::string& uid,
                          const std::string& referenced_class, const std::string& referenced_uid,
                          int frame);

// Writes what all reports have: title, document type, and whether they belong to the patient.
// `no_type`: what one without a document type is filed under.
void AssignDocument(DbConnection& connection, DbRow& row, const IZRDicomDocument& document,
                    int no_type);
// Gives the document the title and the type that the row says by now.
void UpdateDocument(DbConnection& connection, const DbRow& row, IZRDicomDocument& document,
                    int no_type);

// Gives the attribute the text of the row, unless that is what its own text became there: the row
// may hold less of it.
void TakeText(const DbRow& row, std::string_view column, Text& attribute);

}  // namespace station
