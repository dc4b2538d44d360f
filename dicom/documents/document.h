#pragma once

#include <cstddef>
#include <span>
#include <string>

namespace station {

// A document that the station files with a study or a patient, whatever kind of object holds it.
class IZRDicomDocument {
 public:
  virtual ~IZRDicomDocument() = default;

  virtual std::string GetTitle() const = 0;
  virtual void SetTitle(const std::string& title) = 0;
  // What it is filed under: "DIAGNOSTIC REPORT", "PRIOR REPORT" or any other name; may be empty.
  virtual std::string GetDocumentType() const = 0;
  virtual void SetDocumentType(const std::string& type) = 0;
  // Whether it belongs to the patient, not only to its study.
  virtual bool GetIsPatientLevelDocument() const = 0;
  virtual void SetIsPatientLevelDocument(bool is_patient_level) = 0;

  // The format of the document itself: "PDF", "DOCX", "RTF" …; empty for plain text.
  virtual std::string GetActualFileKind() const = 0;
  virtual bool IsCompleted() const = 0;
  virtual bool IsSigned() const = 0;
  virtual bool IsDiagnosticReport() const = 0;

  // The file that the document was written in, in the format of GetActualFileKind; none for one
  // whose text is in the DICOM object itself. It belongs to the data set, until that changes.
  virtual std::span<const std::byte> GetReportData() const = 0;
  virtual void SetReportData(std::span<const std::byte> file) = 0;
};

// Where a new document belongs. Without a series it gets one of its own.
struct NewDocument {
  std::string PatientID;
  std::string IssuerOfPatientID;
  std::string StudyInstanceUID;
  std::string SeriesInstanceUID;
  std::string Manufacturer;
};

}  // namespace station
