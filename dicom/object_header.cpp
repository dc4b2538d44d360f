#include "dicom/object_header.h"

#include <exception>

#include "dicom/documents/document.h"
#include "dicom/factory.h"
#include "dicom/identity.h"
#include "dicom/image/mammography.h"
#include "foundation/log.h"

namespace station {
namespace {

void CopyView(const TZRDicomMGImage& source, TZRDicomMGImage& destination) {
  const CodedEntry view = source.ViewCode(), modifier = source.ViewModifierCode();
  if (view.Code.empty()) return;
  destination.SetViewCode(view, modifier.Code.empty() ? destination.ViewModifierCode() : modifier);
}

}  // namespace

void CopyDBFields(const TZRDicomObject& source, TZRDicomObject& destination) {
  destination.PatientAttribute.CopyDBAttribute(source.PatientAttribute);
  destination.StudyAttribute.CopyDBAttribute(source.StudyAttribute);
  destination.SeriesAttribute.CopyDBAttribute(source.SeriesAttribute);
  destination.SeriesObjectAttribute.CopyDBAttribute(source.SeriesObjectAttribute);
  destination.VisitAttribute.CopyDBAttribute(source.VisitAttribute);

  const auto* image = dynamic_cast<const TZRDicomImage*>(&source);
  auto* other_image = dynamic_cast<TZRDicomImage*>(&destination);
  if (image && other_image) {
    other_image->ImageAttribute.CopyDBAttribute(image->ImageAttribute);
    CopyImagePlane(image->ImagePlane(), other_image->ImageAttribute);
  }
  const auto* projection = dynamic_cast<const TZRDicomMGImage*>(&source);
  auto* other_projection = dynamic_cast<TZRDicomMGImage*>(&destination);
  if (projection && other_projection) CopyView(*projection, *other_projection);
  const auto* document = dynamic_cast<const IZRDicomDocument*>(&source);
  auto* other_document = dynamic_cast<IZRDicomDocument*>(&destination);
  if (document && other_document) {
    // Reports of others name these by codes of their own, which only a change replaces.
    if (document->GetTitle() != other_document->GetTitle()) {
      other_document->SetTitle(document->GetTitle());
    }
    other_document->SetDocumentType(document->GetDocumentType());
    const bool is_of_patient = document->GetIsPatientLevelDocument();
    if (is_of_patient != other_document->GetIsPatientLevelDocument()) {
      other_document->SetIsPatientLevelDocument(is_of_patient);
    }
  }
}

std::vector<std::byte> StripDicomObjectHeader(const TZRDicomObject& object) {
  try {
    const auto header = CreateEmptyDicomObject(object.SeriesObjectAttribute.SOPClassUID());
    // Of other objects the database keeps nearly everything, and some classes are known as images
    // by their pixels alone.
    auto* const image = dynamic_cast<TZRDicomImage*>(header.get());
    if (!image) return object.HeaderToBytes();
    // Of a lossy image that doesn't tell how small it was made, only the pixels do.
    TZRSeriesObjectAttribute(object.File()).LossyImageCompressionRatio();
    CopyDBFields(object, *header);
    // The database keeps the spacing on the detector where there is one.
    const TZRImageAttribute& pixels = dynamic_cast<const TZRDicomImage&>(object).ImageAttribute;
    if (const Float64Pair spacing = pixels.ImagerPixelSpacing(0); spacing.IsValid()) {
      image->ImageAttribute.SetImagerPixelSpacing(0, spacing);
    }
    header->SetTransferSyntax(object.TransferSyntax());  // that the file will have
    return header->ToBytes();
  } catch (const std::exception& failure) {
    LogMsgFmt("TZRDicomImportModuleMgr.StripDicomObjectHeader - Exception %s", failure.what());
    return {};
  }
}

void MergeDicomObjectHeader(TZRDicomObject& object, std::span<const std::byte> header,
                            const std::string& file_name) {
  if (!header.empty()) {
    const std::string uid = object.SeriesObjectAttribute.SOPInstanceUID();
    CopyDBFields(*Identified(ReadDicomObject(header), uid), object);
    object.SetAsOld();
  }
  object.SeriesObjectAttribute.SetFileName(file_name);
}

}  // namespace station
