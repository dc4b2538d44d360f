// Structured reports and key object selections: what they say, and which objects they rest on.

#include <algorithm>

#include "data/dicomtypes/dicom_dates.h"
#include "dicom/documents/sr.h"
#include "dicom/import/document_rows.h"
#include "dicom/import/import_manager.h"

namespace station {
namespace {

constexpr const char* kDoseReport = "1.2.840.10008.5.1.4.1.1.88.67";

class TSRDicomImportModule : public TAbstractDicomImportModule {
 public:
  void UpdateKindInfo(DbConnection& connection, TZRDicomObject& object,
                      int utc_offset) const override;

 protected:
  bool IsImmutable() const override { return true; }
  void ProcessKindInfo(DbConnection& connection, TZRDicomObject& object,
                       int utc_offset) const override;
};

// The classes of TZRDicomSR.
const ImportModule<TSRDicomImportModule> reports{"1.2.840.10008.5.1.4.1.1.88.11",
                                                 "1.2.840.10008.5.1.4.1.1.88.22",
                                                 "1.2.840.10008.5.1.4.1.1.88.33",
                                                 "1.2.840.10008.5.1.4.1.1.88.34",
                                                 "1.2.840.10008.5.1.4.1.1.88.50",
                                                 "1.2.840.10008.5.1.4.1.1.88.59",
                                                 kDoseReport};

// What a report without a document type is filed under.
int TypeOfUntyped(const TZRDicomSR& sr) {
  return sr.SeriesObjectAttribute.SOPClassUID() == kDoseReport ? kRadiationDoseReport
                                                               : kDiagnosticReport;
}

void AssignReport(DbRow& row, const TZRDicomSR& sr, int utc_offset) {
  const TZRSRAttribute& report = sr.SRAttribute;
  row.AssignFieldValue("FILEKIND", report.FileKind());
  row.AssignFieldValue("COMPLETED", sr.IsCompleted() ? "Y" : "N");
  row.AssignFieldValue("VERIFIED", sr.IsSigned() ? "Y" : "N");
  if (report.RISPageNumber() > 0) row.AssignFieldValue("RISPAGENUMBER", report.RISPageNumber());
  if (const auto observers = report.VerifyingObservers(); !observers.empty()) {
    const TVerifyingObserverInfo& first = observers.front();
    if (const auto time = ConvertDicomDTToDateTime(first.DateTime, utc_offset)) {
      row.AssignFieldDateTime("OBSERVATIONDATETIME", *time);
    }
    row.AssignFieldValue("OBSERVERNAME", first.ObserverName);
    row.AssignFieldValue("OBSERVERORGANIZATION", first.Organization);
    row.AssignFieldValue("OBSERVERID", first.ObserverIDCode.Code);
  }
  const std::vector<ContentItem>& content = report.Content();
  if (content.empty()) return;
  const CodedEntry& subject = content.front().ConceptName;
  row.AssignFieldValue("CODEVALUE", subject.Code);
  row.AssignFieldValue("CODESCHEMEDESIG", subject.CodingSchemeDesignator);
  row.AssignFieldValue("CODEMEANING", subject.Description);
  row.AssignFieldValue("REPORTCONTENT", GetSRReportText(content));
}

std::vector<DbRow> EvidenceRows(DbConnection& connection, const std::string& uid,
                                const TZRSRAttribute& report) {
  std::vector<DbRow> rows;
  for (const SOPInstanceReference& object :
       report.References(ReferenceList::CurrentRequestedProcedureEvidence)) {
    if (!CanBeFound(object.SOPInstanceUID)) continue;
    rows.push_back(
        ReferencedObjectRow(connection, uid, object.SOPClassUID, object.SOPInstanceUID, 0));
  }
  return rows;
}

// One row for each frame that an item of the content shows.
std::vector<DbRow> KeyObjectRows(DbConnection& connection, const std::string& uid,
                                 const std::vector<ContentItem>& content) {
  std::vector<DbRow> rows;
  for (const ContentItem& item : content) {
    if (!CanBeFound(item.RefSOPInstanceUID)) continue;
    std::vector<int> frames = item.Frames;
    if (frames.empty()) frames = {1};
    for (const int frame : frames) {
      DbRow& row = rows.emplace_back(connection, tables::kKeyObject);
      row.Set("SOPINSTANCEUID", uid);
      row.Set("NODEID", item.Number);
      row.Set("REFFRAMENUMBER", std::max(frame - 1, 0));
      row.AssignFieldValue("REFSOPCLASSUID", item.RefSOPClassUID);
      row.Set("REFSOPINSTANCEUID", item.RefSOPInstanceUID);
      if (CanBeFound(item.RefPSSOPInstanceUID)) {
        row.Set("REFPSSOPINSTANCEUID", item.RefPSSOPInstanceUID);
      }
    }
  }
  return rows;
}

// A report that is stored in several studies names the others; one that names none is at least
// identical with itself.
void AddRelatedDocuments(DbConnection& connection, const std::string& uid,
                         const TZRSRAttribute& report) {
  const auto identical = report.References(ReferenceList::IdenticalDocuments);
  if (identical.empty()) AddIdenticalDocument(connection, uid, uid);
  for (const SOPInstanceReference& document : identical) {
    if (CanBeFound(document.SOPInstanceUID)) {
      AddIdenticalDocument(connection, uid, document.SOPInstanceUID);
    }
  }
  for (const SOPInstanceReference& document : report.PredecessorDocuments()) {
    if (CanBeFound(document.SOPInstanceUID)) {
      AddPredecessorDocument(connection, uid, document.SOPInstanceUID);
    }
  }
}

void TSRDicomImportModule::ProcessKindInfo(DbConnection& connection, TZRDicomObject& object,
                                           int utc_offset) const {
  auto& sr = dynamic_cast<TZRDicomSR&>(object);
  constexpr DcmTagKey kTypeOfRootItem{0x0040, 0xA040};
  if (!sr.SRAttribute.TagExists(kTypeOfRootItem)) {
    throw ESRException("The structured report has no content");
  }
  const std::string uid = object.SeriesObjectAttribute.SOPInstanceUID();
  if (sr.GetDocumentType() == "FORM") sr.SetDocumentType("STUDY FORM");

  DbRow row = FindOrMakeRow(connection, tables::kReport, uid);
  AssignDocument(connection, row, sr, TypeOfUntyped(sr));
  AssignReport(row, sr, utc_offset);
  row.Post();
  ReplaceObjectRows(connection, tables::kReferencedObject, uid,
                    EvidenceRows(connection, uid, sr.SRAttribute));
  ReplaceObjectRows(connection, tables::kKeyObject, uid,
                    KeyObjectRows(connection, uid, sr.SRAttribute.Content()));
  AddRelatedDocuments(connection, uid, sr.SRAttribute);
}

void TSRDicomImportModule::UpdateKindInfo(DbConnection& connection, TZRDicomObject& object,
                                          int /*utc_offset*/) const {
  auto& sr = dynamic_cast<TZRDicomSR&>(object);
  const DbRow row =
      FindDocumentRow(connection, tables::kReport, object.SeriesObjectAttribute.SOPInstanceUID());
  UpdateDocument(connection, row, sr, TypeOfUntyped(sr));
  TakeText(row, "FILEKIND", sr.SRAttribute.FileKind);
  if (!row.IsNull("RISPAGENUMBER")) sr.SRAttribute.SetRISPageNumber(row.AsInteger("RISPAGENUMBER"));
}

}  // namespace
}  // namespace station
