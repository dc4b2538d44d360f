// Documents that came as PDF files.

#include "data/dicomtypes/dicom_errors.h"
#include "dicom/documents/pdf.h"
#include "dicom/import/document_rows.h"
#include "dicom/import/import_manager.h"

namespace station {
namespace {

class TPDFDicomImportModule : public TAbstractDicomImportModule {
 public:
  void UpdateKindInfo(DbConnection& connection, TZRDicomObject& object,
                      int utc_offset) const override;

 protected:
  bool IsImmutable() const override { return true; }
  // A letter about one exam must not mark another one as read.
  bool SpeaksForGroup() const override { return false; }
  void ProcessKindInfo(DbConnection& connection, TZRDicomObject& object,
                       int utc_offset) const override;
};

const ImportModule<TPDFDicomImportModule> documents{"1.2.840.10008.5.1.4.1.1.104.1"};

void TPDFDicomImportModule::ProcessKindInfo(DbConnection& connection, TZRDicomObject& object,
                                            int /*utc_offset*/) const {
  const auto& pdf = dynamic_cast<TZRDicomPDF&>(object);
  if (pdf.PDFAttribute.ReportData().empty())
    throw EInvalidDICOM("The object has no PDF file in it");
  // A disc that was made here comes back. Nobody would amend the copy with the report.
  const std::string report = pdf.SourceDocument().SOPInstanceUID();
  if (CanBeFound(report) && FindObjectRow(connection, tables::kReport, report))
    throw EDiscardObject("Report " + report + " already exists.");
  const std::string uid = object.SeriesObjectAttribute.SOPInstanceUID();
  DbRow row = FindOrMakeRow(connection, tables::kPDFDocument, uid);
  AssignDocument(connection, row, pdf, kDiagnosticReport);
  row.AssignFieldValue("CREATORSNAME", pdf.PDFAttribute.ContentCreatorName());
  row.Post();
  for (const std::string& replaced : pdf.PDFAttribute.PredecessorDocuments()) {
    if (CanBeFound(replaced)) AddPredecessorDocument(connection, uid, replaced);
  }
}

void TPDFDicomImportModule::UpdateKindInfo(DbConnection& connection, TZRDicomObject& object,
                                           int /*utc_offset*/) const {
  auto& pdf = dynamic_cast<TZRDicomPDF&>(object);
  const DbRow row = FindDocumentRow(connection, tables::kPDFDocument,
                                    object.SeriesObjectAttribute.SOPInstanceUID());
  UpdateDocument(connection, row, pdf, kDiagnosticReport);
  TakeText(row, "CREATORSNAME", pdf.PDFAttribute.ContentCreatorName);
}

}  // namespace
}  // namespace station
