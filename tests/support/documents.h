#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "dicom/documents/pdf.h"
#include "dicom/documents/sr.h"
#include "dicom/factory.h"
#include "dicom/pstate/presentation_state.h"
#include "quennic.hpp"

namespace station {

inline constexpr const char* kCT = "1.2.840.10008.5.1.4.1.1.2";
inline constexpr const char* kPresentationState = "1.2.840.10008.5.1.4.1.1.11.1";

// Belongs to the patient of CTImage.
template <class Document>
std::shared_ptr<Document> Identify(std::shared_ptr<Document> document, const std::string& uid) {
  document->PatientAttribute.PatientID = "P1";
  document->PatientAttribute.IssuerOfPatientID = "HOSPITAL";
  document->PatientAttribute.PatientsName = "Doe^Jane";
  document->StudyAttribute.StudyInstanceUID = "1.2.3.1";
  document->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.9";
  auto& instance = document->SeriesObjectAttribute;
  instance.SetSOPInstanceUID(uid);
  instance.InstanceCreationDate = "20240201";
  instance.InstanceCreationTime = "120000";
  instance.UTCOffset = "+0000";
  return document;
}

// An image, and which of its frames are meant: "3\\5"; none: all of it.
struct ReferencedImage {
  std::string uid;
  std::string frames;
};
inline std::shared_ptr<TZRDicomPS> MakePresentationState(
    const std::string& uid, const std::vector<ReferencedImage>& images) {
  auto state = Identify(
      std::dynamic_pointer_cast<TZRDicomPS>(CreateEmptyDicomObject(kPresentationState)), uid);
  state->SeriesAttribute.Modality = "PR";
  TZRPSAttribute& attribute = state->PSAttribute;
  attribute.PresentationLabel = "BONES";
  attribute.PresentationDescription = "Window for bones";
  attribute.PresentationCreatorsName = "House^Gregory";
  attribute.PSCreationDate = "20240201";
  attribute.PSCreationTime = "121500";
  TDicomInfo series(state->File(), attribute.FirstItem({0x0008, 0x1115}));
  series.SetTagStr({0x0020, 0x000E}, "1.2.3.1.1");
  for (const auto& [image_uid, frames] : images) {
    TDicomInfo image(state->File(), series.AppendItem({0x0008, 0x1140}));
    image.SetTagStr({0x0008, 0x1150}, kCT);
    image.SetTagStr({0x0008, 0x1155}, image_uid);
    if (!frames.empty()) image.SetTagStr({0x0008, 0x1160}, frames);
  }
  return state;
}

inline std::shared_ptr<TZRDicomSR> MakeReport(const std::string& uid, int type) {
  return Identify(CreateNewSR({.StudyInstanceUID = "1.2.3.1"}, type), uid);
}

// Changes the content with the functions of the DICOM library.
template <class Change>
void EditReport(TZRDicomSR& report, const Change& change) {
  const quennic::ReportOwner document(TSRDocument_open(report.Handle(), true));
  TSRDocumentTree* const tree = TSRDocument_getDocumentTree(document.get());
  TSRDocumentTree_goToRoot(tree);
  change(tree);
  ASSERT_TRUE(TSRDocument_write(document.get(), report.Handle()));
  report.SRAttribute.SyncFromDataset();
}

inline TZRContentItem* AddItem(TSRDocumentTree* tree, int type) {
  TSRDocumentTree_goToRoot(tree);
  TSRDocumentTree_addContentItem(tree, QUENNIC_RELATIONSHIP_CONTAINS, type, QUENNIC_ADD_BELOW);
  return TSRDocumentTree_getCurrentContentItem(tree);
}

inline void AddText(TSRDocumentTree* tree, const char* name, const char* text) {
  TZRContentItem* const item = AddItem(tree, QUENNIC_CONTENT_TEXT);
  TZRContentItem_setConceptName(item, "121071", "DCM", name);
  TZRContentItem_setStringValue(item, text);
}

inline std::shared_ptr<TZRDicomPDF> MakePDF(const std::string& uid) {
  auto pdf = Identify(CreateNewPDF({}), uid);
  pdf->PDFAttribute.SetReportData(std::as_bytes(std::span("%PDF-1.4")));
  return pdf;
}

}  // namespace station
