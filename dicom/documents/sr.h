#pragma once

#include <memory>
#include <string>

#include "dicom/documents/document.h"
#include "dicom/documents/sr_module.h"
#include "dicom/modules/equipment.h"
#include "dicom/object.h"
#include "platform/exported.h"

namespace station {

// A structured report: findings, measurements, a written report, or a selection of key objects.
class VEXDRA_EXPORTED TZRDicomSR : public TZRDicomObject, public IZRDicomDocument {
 public:
  explicit TZRDicomSR(std::shared_ptr<DicomFile> file)
      : TZRDicomObject(std::move(file)), SRAttribute(File()), EquipmentAttribute(File()) {}

  TZRSRAttribute SRAttribute;
  TZREquipmentAttribute EquipmentAttribute;

  std::string GetTitle() const override { return SRAttribute.GetTitle(); }
  void SetTitle(const std::string& title) override { SRAttribute.SetTitle(title); }
  std::string GetDocumentType() const override { return SRAttribute.SRDocumentType(); }
  void SetDocumentType(const std::string& type) override { SRAttribute.SRDocumentType = type; }
  bool GetIsPatientLevelDocument() const override { return SRAttribute.IsPatientLevelDocument(); }
  void SetIsPatientLevelDocument(bool is_patient_level) override {
    SRAttribute.SetPatientLevelDocument(is_patient_level);
  }
  std::string GetActualFileKind() const override;
  bool IsCompleted() const override { return SRAttribute.GetCompletionFlag() == "COMPLETE"; }
  bool IsSigned() const override { return SRAttribute.GetVerificationFlag() == "VERIFIED"; }
  bool IsDiagnosticReport() const override;
  std::span<const std::byte> GetReportData() const override { return SRAttribute.ReportData(); }
  void SetReportData(std::span<const std::byte> file) override { SRAttribute.SetReportData(file); }

  bool IsPriorReport() const { return GetDocumentType() == "PRIOR REPORT"; }
  bool IsAmendmentReport() const { return IsDiagnosticReport() && GetTitle() == "ADDENDUM"; }
  bool IsSignedPreliminaryAddendumReport() const {
    return IsDiagnosticReport() && GetTitle() == "SIGNED PRELIMINARY ADDENDUM";
  }

  bool IsMammoTrackingDocument = false;  // set by the caller; it isn't stored

  // Makes it a new report, neither complete nor signed, that replaces the one it was, and maybe all
  // that this one has replaced.
  void CreateRevisedVersion(bool with_all_predecessors = false);

  // Moves the report into another study as an instance of its own, which remembers the one it was.
  void MakeNewIdenticalDocumentForStudy(const std::string& study_instance_uid);
  // How another report is the same one, by what they remember: 1 for the same instance, 2 if this
  // one knows the other, 3 if the other knows this one, 4 if both know a third; -1 if it is none.
  int CheckIdenticalDocument(const TZRDicomSR& other) const;
  bool IsSameIdenticalDocument(const TZRDicomSR& other) const {
    return CheckIdenticalDocument(other) != -1;
  }
};

// A selection of images, with what they were selected for.
class VEXDRA_EXPORTED TZRDicomKO : public TZRDicomSR {
 public:
  using TZRDicomSR::TZRDicomSR;
};

// A copy that doesn't know of the report's copies in other studies.
VEXDRA_EXPORTED std::shared_ptr<TZRDicomSR> CopyReport(const TZRDicomSR& report);

// An empty report of a kind (QuennicReportType), with the title "New". Throws ESRException.
VEXDRA_EXPORTED std::shared_ptr<TZRDicomSR> CreateNewSR(const NewDocument& document, int type);
VEXDRA_EXPORTED std::shared_ptr<TZRDicomKO> CreateNewKO(const NewDocument& document);

}  // namespace station
