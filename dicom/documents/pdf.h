#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "dicom/documents/document.h"
#include "dicom/modules/equipment.h"
#include "dicom/modules/references.h"
#include "dicom/object.h"
#include "platform/exported.h"

namespace station {

// What an encapsulated document says of itself, and the PDF file in it.
class VEXDRA_EXPORTED TZRPDFAttribute : public TDicomInfo {
 public:
  explicit TZRPDFAttribute(std::shared_ptr<DicomFile> file) : TDicomInfo(std::move(file)) {}

  Text Title{this, {0x0042, 0x0010}, {.read = Shorten, .write = Shorten}};
  Text DocumentType{this, {0x311B, 0x1010}, {.creator = "Tolvane Document Type Identifier"}};
  Text ContentCreatorName{this, {0x0070, 0x0084}};
  // The document that this one replaces.
  Text PredecessorSOPInstanceUID{this, {0x0008, 0x1155}, {.item = reference::kSourceImage}};
  // That one first, then those that it has replaced itself.
  std::vector<std::string> PredecessorDocuments() const;
  void AddPredecessor(const std::string& sop_instance_uid);
  void AddEarlierPredecessor(const std::string& sop_instance_uid);

  bool IsPatientLevelDocument() const;
  void SetPatientLevelDocument(bool is_patient_level);

  // The file, perhaps with a zero byte behind its end; it belongs to the data set. Empty without
  // one.
  std::span<const std::byte> ReportData() const;
  void SetReportData(std::span<const std::byte> file);

 private:
  static std::string Shorten(std::string_view title);
};

// A PDF file as a DICOM object.
class VEXDRA_EXPORTED TZRDicomPDF : public TZRDicomObject, public IZRDicomDocument {
 public:
  explicit TZRDicomPDF(std::shared_ptr<DicomFile> file)
      : TZRDicomObject(std::move(file)), PDFAttribute(File()), EquipmentAttribute(File()) {}

  TZRPDFAttribute PDFAttribute;
  TZREquipmentAttribute EquipmentAttribute;

  std::string GetTitle() const override { return PDFAttribute.Title(); }
  void SetTitle(const std::string& title) override { PDFAttribute.Title = title; }
  std::string GetDocumentType() const override { return PDFAttribute.DocumentType(); }
  void SetDocumentType(const std::string& type) override { PDFAttribute.DocumentType = type; }
  bool GetIsPatientLevelDocument() const override { return PDFAttribute.IsPatientLevelDocument(); }
  void SetIsPatientLevelDocument(bool is_patient_level) override {
    PDFAttribute.SetPatientLevelDocument(is_patient_level);
  }
  std::string GetActualFileKind() const override { return "PDF"; }
  bool IsCompleted() const override { return true; }
  bool IsSigned() const override { return IsDiagnosticReport() && GetTitle() == "FINAL"; }
  bool IsDiagnosticReport() const override;
  std::span<const std::byte> GetReportData() const override { return PDFAttribute.ReportData(); }
  void SetReportData(std::span<const std::byte> file) override { PDFAttribute.SetReportData(file); }

  // Moves the document into another study as an instance of its own.
  void MakeNewDocumentForStudy(const std::string& study_instance_uid);
  void GenerateNewSeries();  // of today
  // The image that it was made from.
  TZRReferencedSeq SourceImage() const { return {DicomInfo(), reference::kSourceImage}; }
  // The report whose pages it has, as on the disc of a patient.
  TZRReferencedSeq SourceDocument() const { return {DicomInfo(), reference::kSourceDocument}; }
};

// A document without a file yet.
VEXDRA_EXPORTED std::shared_ptr<TZRDicomPDF> CreateNewPDF(const NewDocument& document);

}  // namespace station
