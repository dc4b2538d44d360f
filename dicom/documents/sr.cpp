#include "dicom/documents/sr.h"

#include <algorithm>
#include <set>

#include "dicom/factory.h"

namespace station {
namespace {

// Basic Text, Enhanced, Comprehensive, Comprehensive 3D and X-Ray Radiation Dose SR.
const DicomClass<TZRDicomSR> reports{
    "1.2.840.10008.5.1.4.1.1.88.11", "1.2.840.10008.5.1.4.1.1.88.22",
    "1.2.840.10008.5.1.4.1.1.88.33", "1.2.840.10008.5.1.4.1.1.88.34",
    "1.2.840.10008.5.1.4.1.1.88.67"};
const DicomClass<TZRDicomKO> key_objects{"1.2.840.10008.5.1.4.1.1.88.59"};

// The copies of a report in other studies that it remembers.
std::set<std::string> KnownCopies(const TZRDicomSR& report) {
  std::set<std::string> uids;
  for (const auto& document : report.SRAttribute.References(ReferenceList::IdenticalDocuments)) {
    uids.insert(document.SOPInstanceUID);
  }
  return uids;
}

}  // namespace

std::string TZRDicomSR::GetActualFileKind() const {
  const std::string kind = SRAttribute.FileKind();
  return kind.empty() ? GetTextKind(SRAttribute.Content()) : kind;
}

bool TZRDicomSR::IsDiagnosticReport() const {
  const std::string type = GetDocumentType();
  return type.empty() || type == "DIAGNOSTIC REPORT" || type == "DIAGNOSTIC PRELIMINARY";
}

void TZRDicomSR::CreateRevisedVersion(bool with_all_predecessors) {
  SRAttribute.CreateRevisedVersion(with_all_predecessors);
  GenerateNewSOPInstanceUID();
  SetNewCreationDateTime();
  // Lists tell the versions apart by it.
  SeriesObjectAttribute.ContentDate = SeriesObjectAttribute.InstanceCreationDate;
  SeriesObjectAttribute.ContentTime = SeriesObjectAttribute.InstanceCreationTime;
  SRAttribute.SyncFromDataset();
}

void TZRDicomSR::MakeNewIdenticalDocumentForStudy(const std::string& study_instance_uid) {
  SRAttribute.AddReference(ReferenceList::IdenticalDocuments,
                           {.StudyInstanceUID = StudyAttribute.StudyInstanceUID(),
                            .SeriesInstanceUID = SeriesAttribute.SeriesInstanceUID(),
                            .SOPClassUID = SeriesObjectAttribute.SOPClassUID(),
                            .SOPInstanceUID = SeriesObjectAttribute.SOPInstanceUID()});
  StudyAttribute.StudyInstanceUID = study_instance_uid;
  GenerateNewSeriesInstanceUID();
  GenerateNewSOPInstanceUID();
  SRAttribute.SyncFromDataset();
}

int TZRDicomSR::CheckIdenticalDocument(const TZRDicomSR& other) const {
  const std::string uid = SeriesObjectAttribute.SOPInstanceUID();
  const std::string other_uid = other.SeriesObjectAttribute.SOPInstanceUID();
  if (uid == other_uid) return 1;
  const std::set<std::string> known = KnownCopies(*this), known_by_other = KnownCopies(other);
  if (known.contains(other_uid)) return 2;
  if (known_by_other.contains(uid)) return 3;
  const bool share_one = std::ranges::any_of(
      known, [&](const std::string& each) { return known_by_other.contains(each); });
  return share_one ? 4 : -1;
}

std::shared_ptr<TZRDicomSR> CopyReport(const TZRDicomSR& report) {
  auto copy = std::dynamic_pointer_cast<TZRDicomSR>(report.Clone());
  copy->SRAttribute.ClearReferences(ReferenceList::IdenticalDocuments);
  return copy;
}

namespace {

template <class Report>
std::shared_ptr<Report> MakeNew(const NewDocument& document, int type) {
  auto file = std::make_shared<DicomFile>(DCMNewDDO());
  DCMSetDICOMXferEnum(file->Handle(), QUENNIC_SYNTAX_EXPLICIT);
  const std::string& series_uid = document.SeriesInstanceUID;
  if (!TSRDocument_makeNewSR(document.PatientID.c_str(), document.IssuerOfPatientID.c_str(),
                             document.StudyInstanceUID.c_str(),
                             series_uid.empty() ? nullptr : series_uid.c_str(), file->Handle(),
                             type)) {
    throw ESRException("Cannot make a new SR document");
  }
  auto report = std::make_shared<Report>(std::move(file));
  report->EquipmentAttribute.Manufacturer = document.Manufacturer;
  report->SeriesAttribute.SetSeriesNumber(-1);
  report->SeriesObjectAttribute.SpecificCharacterSet = "ISO_IR 192";
  return report;
}

}  // namespace

std::shared_ptr<TZRDicomSR> CreateNewSR(const NewDocument& document, int type) {
  return MakeNew<TZRDicomSR>(document, type);
}

std::shared_ptr<TZRDicomKO> CreateNewKO(const NewDocument& document) {
  return MakeNew<TZRDicomKO>(document, QUENNIC_REPORT_KEY_OBJECTS);
}

}  // namespace station
