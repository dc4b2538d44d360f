#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "data/dicomtypes/dicom_errors.h"
#include "dicom/attribute.h"
#include "dicom/documents/sr_content.h"
#include "platform/exported.h"

struct TSRDocument;
struct TSRSOPInstanceReferenceList;

namespace station {

// A report that can't be read, or doesn't take what is asked of it.
class ESRException : public EInvalidDICOM {
 public:
  using EInvalidDICOM::EInvalidDICOM;
};

// Another object that a report names.
struct SOPInstanceReference {
  std::string StudyInstanceUID;
  std::string SeriesInstanceUID;
  std::string SOPClassUID;
  std::string SOPInstanceUID;

  bool operator==(const SOPInstanceReference&) const = default;
};

// The lists in which it does.
enum class ReferenceList {
  CurrentRequestedProcedureEvidence,  // what the report rests on
  PertinentOtherEvidence,
  IdenticalDocuments,  // the same report in other studies
};

// Both are for TZRSRAttribute::Edit. References that the list has already stay;
// an object that it names in another study or series is named in the new one alone.
bool AddReferences(TSRDocument* report, ReferenceList list,
                   const std::vector<SOPInstanceReference>& references);
void RemoveReference(TSRDocument* report, ReferenceList list, const std::string& sop_instance_uid);

// A physician who has signed a report.
struct TVerifyingObserverInfo {
  std::string DateTime;  // DT; empty: now
  std::string ObserverName;
  CodedEntry ObserverIDCode;
  std::string Organization;
};

// How a report looks as an HTML page. Without a signature a signed report names its last observer.
struct ReportPage {
  std::string StyleSheet;  // a link
  double ZoomFactor = 1;
  std::string Header;              // HTML, above all else
  std::string SRTextReportHeader;  // HTML, above the text
  std::string Signature;
  bool RenderHeading = true;  // what each text is about
};

// The document in a structured report. It is read at the first question, so that a report that is
// only passed on stays as it came. Every change goes into the data set at once. What concerns
// its content throws ESRException for a report that can't be read.
class VEXDRA_EXPORTED TZRSRAttribute : public TDicomInfo {
 public:
  explicit TZRSRAttribute(std::shared_ptr<DicomFile> file) : TDicomInfo(std::move(file)) {}

  // The format of the file that the report was written in: "DOCX", "RTF", "HTML".
  Text FileKind{
      this, {0x3111, 0x1010}, {.read = DecodeFileKind, .creator = "Tolvane File Kind Identifier"}};
  // What the station files it under: "DIAGNOSTIC REPORT".
  Text SRDocumentType{this, {0x311B, 0x1010}, {.creator = "Tolvane Document Type Identifier"}};
  int RISPageNumber() const;  // 0 for none
  void SetRISPageNumber(int number);
  std::optional<std::uint32_t> DocumentProtectionType() const;
  void SetDocumentProtectionType(std::uint32_t type);

  // The file that the report was written in, where the station's own element has one.
  std::span<const std::byte> ReportData() const;
  void SetReportData(std::span<const std::byte> file);

  const std::vector<ContentItem>& Content() const;
  std::string GetTitle() const { return station::GetTitle(Content()); }
  bool IsPatientLevelDocument() const { return GetDocumentLevelType(Content()) == kPatientLevel; }
  std::vector<SOPInstanceReference> References(ReferenceList list) const;
  std::vector<SOPInstanceReference> PredecessorDocuments() const;

  std::string GetCompletionFlag() const;    // "PARTIAL" or "COMPLETE"
  std::string GetVerificationFlag() const;  // "UNVERIFIED" or "VERIFIED"
  std::vector<TVerifyingObserverInfo> VerifyingObservers() const;

  void RenderHTML(const std::string& path, const ReportPage& page) const;
  void RenderXML(const std::string& path) const;

  void SetTitle(const std::string& text);  // an empty one leaves the title that is there
  void SetPatientLevelDocument(bool is_patient_level);
  void AddReference(ReferenceList list, const SOPInstanceReference& reference) {
    AddReferences(list, {reference});
  }
  // Those that the report names already stay.
  void AddReferences(ReferenceList list, const std::vector<SOPInstanceReference>& references);
  void RemoveReference(ReferenceList list, const std::string& sop_instance_uid);
  void ClearReferences(ReferenceList list);

  void SetCompletion(const std::string& flag, const std::string& description);
  void CompleteDocument(const std::string& description = {});
  void VerifyDocument(const TVerifyingObserverInfo& observer);
  void RemoveVerification();
  // Marks a complete report as final until it is verified or revised; no file keeps that.
  void FinalizeDocument();
  bool IsFinalized() const;
  // Names the report as the one that is replaced, alone or behind those that it replaced itself,
  // and takes back that it is complete and signed. The object needs a new UID then.
  void CreateRevisedVersion(bool with_all_predecessors = false);
  // Names a report that one of the predecessors has replaced.
  void AddEarlierPredecessor(const SOPInstanceReference& document);

  // For documents with conventions of their own. Writes the report back after a change. `refusal`:
  // what is thrown when the change returns false.
  void Edit(const char* refusal, const std::function<bool(TSRDocument*)>& change);

  // Forgets what was read: the data set was changed by others.
  void SyncFromDataset();

 private:
  static std::string DecodeFileKind(std::string_view stored);

  struct Close {
    void operator()(TSRDocument* report) const;
  };

  TSRDocument* Report() const;
  mutable std::unique_ptr<TSRDocument, Close> report_;
  mutable std::optional<std::vector<ContentItem>> content_;
};

}  // namespace station
