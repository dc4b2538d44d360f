#include "dicom/image/image.h"

#include <cmath>

#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/dicom_errors.h"
#include "dicom/factory.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/config/system_settings.h"
#include "foundation/numbers.h"
#include "platform/image_ops.h"
#include "platform/version.h"

namespace station {
namespace {

const DicomClass<TZRDicomImage> images{
    "1.2.840.10008.5.1.1.29",           "1.2.840.10008.5.1.1.30",
    "1.2.840.10008.5.1.4.1.1.1.3",      "1.2.840.10008.5.1.4.1.1.1.3.1",
    "1.2.840.10008.5.1.4.1.1.2",        "1.2.840.10008.5.1.4.1.1.4",
    "1.2.840.10008.5.1.4.1.1.4.2",      "1.2.840.10008.5.1.4.1.1.5",
    "1.2.840.10008.5.1.4.1.1.7",        "1.2.840.10008.5.1.4.1.1.7.1",
    "1.2.840.10008.5.1.4.1.1.7.2",      "1.2.840.10008.5.1.4.1.1.7.3",
    "1.2.840.10008.5.1.4.1.1.7.4",      "1.2.840.10008.5.1.4.1.1.12.1",
    "1.2.840.10008.5.1.4.1.1.12.3",     "1.2.840.10008.5.1.4.1.1.12.2",
    "1.2.840.10008.5.1.4.1.1.20",       "1.2.840.10008.5.1.4.1.1.481.1",
    "1.2.840.10008.5.1.4.1.1.77.1",     "1.2.840.10008.5.1.4.1.1.77.1.1",
    "1.2.840.10008.5.1.4.1.1.77.1.2",   "1.2.840.10008.5.1.4.1.1.77.1.4",
    "1.2.840.10008.5.1.4.1.1.77.1.6",   "1.2.840.10008.5.1.4.1.1.77.1.3",
    "1.2.840.10008.5.1.4.1.1.77.2",     "1.2.840.10008.5.1.4.1.1.128",
    "1.2.840.10008.5.1.4.1.1.129",      "1.2.840.10008.5.1.4.1.1.77.1.5.1",
    "1.2.840.10008.5.1.4.1.1.77.1.5.2", "1.2.840.10008.5.1.4.1.1.77.1.1.1",
    "1.2.840.10008.5.1.4.1.1.77.1.2.1", "1.2.840.10008.5.1.4.1.1.77.1.4.1",
};

const DicomClass<TZRDicomEnhancedImage> enhanced_images{
    "1.2.840.10008.5.1.4.1.1.4.1",    "1.2.840.10008.5.1.4.1.1.12.1.1",
    "1.2.840.10008.5.1.4.1.1.12.2.1", "1.2.840.10008.5.1.4.1.1.130",
    "1.2.840.10008.5.1.4.1.1.2.1",    "1.2.840.10008.5.1.4.1.1.77.1.5.4",
};

// The DICOM library hands out single bits from the lowest on, and takes them from the highest on.
void ReverseBits(PixelBuffer& pixels) {
  for (std::byte& byte : pixels) {
    auto b = std::to_integer<unsigned>(byte);
    b = (b & 0xF0) >> 4 | (b & 0x0F) << 4;
    b = (b & 0xCC) >> 2 | (b & 0x33) << 2;
    byte = std::byte((b & 0xAA) >> 1 | (b & 0x55) << 1);
  }
}

int StationTransferSyntax() {
  const int wanted = GetTransferSyntaxFromUID(
      Configuration().Dicom().DicomDefaultStoreTransferSyntaxUID.GetValue());
  return wanted == QUENNIC_SYNTAX_UNKNOWN ? QUENNIC_SYNTAX_JPEG_2000_LOSSLESS : wanted;
}

}  // namespace

TZRDicomImage::TZRDicomImage(std::shared_ptr<DicomFile> file, bool is_enhanced)
    : TZRDicomObject(file), ImageAttribute(file, is_enhanced), EquipmentAttribute(file) {}

const TZRImagePlane& TZRDicomImage::ImagePlane() const {
  if (!plane_ || plane_changes_ != File()->Changes) {
    plane_.emplace(ImageAttribute);
    plane_changes_ = File()->Changes;
  }
  return *plane_;
}

const TZRDicomImage::StoredRange& TZRDicomImage::RangeOfFilm(
    const std::function<StoredRange()>& find) const {
  if (!range_) range_ = find();
  return *range_;
}

void TZRDicomImage::WriteFrame(int frame, const NativePicture& picture,
                               const CompressionOptions& options) {
  const LinearRescale rescale = ImageAttribute.Rescale(frame);
  PixelBuffer pixels = picture.Pixels;
  if (picture.BitsAllocated == 1) ReverseBits(pixels);
  const auto store_as = [&](const std::string& syntax) {
    return DCMSetImagePixel(
        Handle(), frame + 1, picture.SamplesPerPixel, picture.PhotometricInterpretation.c_str(),
        picture.Rows, picture.Columns, picture.BitsAllocated, picture.BitsStored, picture.HighBit,
        picture.PixelRepresentation, rescale.Slope, rescale.Intercept, pixels.data(), pixels.size(),
        syntax.c_str(), options.JPEGQuality, options.JP2CompRatio, /*planar=*/false);
  };
  // Not every picture fits the syntax that the station is set to.
  const auto store_by_default = [&] {
    return store_as(GetTransferSyntaxUID(StationTransferSyntax())) ||
           store_as(GetTransferSyntaxUID(QUENNIC_SYNTAX_JPEG_2000_LOSSLESS));
  };
  if (pixels.size() < picture.RowBytes() * picture.Rows ||
      !(options.TransferSyntaxUID.empty() ? store_by_default()
                                          : store_as(options.TransferSyntaxUID))) {
    throw EInvalidDICOM("Image does not contain valid data");
  }
  File()->SetModified();
  DCMSetCompRatio(Handle(), /*new_identity=*/false);
  ImageAttribute.ForgetPixelRange();
  range_.reset();
  ImageAttribute.RemoveTag({0x0088, 0x0200});  // the icon shows what was there before

  const bool has_window = ImageAttribute.WindowWidth(frame).front() != 0 ||
                          ImageAttribute.WindowCenter(frame).front() != 0;
  if (picture.SamplesPerPixel > 1 || picture.BitsAllocated == 1 || has_window) return;
  const ConstImageView view{picture.Pixels.data(), picture.Columns,
                            picture.Rows,          1,
                            picture.BitsAllocated, std::ptrdiff_t(picture.RowBytes())};
  if (const auto range = MinMax(view, picture.PixelRepresentation == 1)) {
    const double a = range->min * rescale.Slope + rescale.Intercept;
    const double b = range->max * rescale.Slope + rescale.Intercept;
    ImageAttribute.SetWindow(frame, {(a + b) / 2}, {std::abs(b - a) + 1});
  }
}

NativePicture TZRDicomImage::ReadPicture(int frame) const {
  const TZRImageAttribute& a = ImageAttribute;
  return {a.PhotometricInterpretation(),
          a.Columns(),
          a.Rows(),
          a.SamplesPerPixel(),
          a.BitsAllocated(),
          a.BitsStored(),
          a.HighBit(),
          a.PixelRepresentation(),
          a.ReadFrame(frame)};
}

std::string TZRDicomImage::GetAnnotationString(DcmTagKey tag, int frame) const {
  constexpr DcmTagKey kProjectionDetails{0x0018, 0x9507}, kSliceLocation{0x0020, 0x1041};
  std::string text = DicomInfo().GetDICOMStr(tag);
  if (!text.empty() || !ImageAttribute.Groups().IsEnhanced()) return text;
  text = TDicomInfo(File(), DicomInfo().GetTagSQ(kProjectionDetails)).GetTagStr(tag);
  if (text.empty()) text = ImageAttribute.Groups().Shared().GetTagStrNested(tag);
  if (text.empty()) text = ImageAttribute.Groups().OfFrame(frame).GetTagStrNested(tag);
  if (text.empty() && tag == kSliceLocation && ImagePlane().GetValidImagePlane(frame)) {
    text = FloatToStrFixedFormat(ImagePlane().GetSliceNormalPosition(frame));
  }
  return text;
}

int TZRDicomImage::GetDefaultTransferSyntax() const {
  return ImageAttribute.BitsAllocated() == 1 ? QUENNIC_SYNTAX_DEFLATED : StationTransferSyntax();
}

int TZRDicomImage::AdjustTransferSyntax(int wanted) const {
  if (wanted == QUENNIC_SYNTAX_UNKNOWN) return GetDefaultTransferSyntax();
  const bool is_native = wanted >= QUENNIC_SYNTAX_IMPLICIT && wanted <= QUENNIC_SYNTAX_BIG_ENDIAN;
  // No codec takes single bits.
  return ImageAttribute.BitsAllocated() == 1 && !is_native ? QUENNIC_SYNTAX_DEFLATED : wanted;
}

std::shared_ptr<TZRDicomImage> CreateNewImage(const NewImage& values) {
  constexpr std::string_view kSecondaryCapture = "1.2.840.10008.5.1.4.1.1.7";
  auto image = std::static_pointer_cast<TZRDicomImage>(CreateEmptyDicomObject(kSecondaryCapture));
  image->PatientAttribute.PatientID = values.PatientID;
  image->PatientAttribute.IssuerOfPatientID = values.IssuerOfPatientID;
  image->StudyAttribute.StudyInstanceUID = values.StudyInstanceUID;
  if (!values.SeriesInstanceUID.empty()) {
    image->SeriesAttribute.SeriesInstanceUID = values.SeriesInstanceUID;
  }
  image->StudyAttribute.InstitutionName = values.InstitutionName.empty()
                                              ? Configuration().System().Institution.GetValue()
                                              : values.InstitutionName;
  image->SeriesObjectAttribute.SpecificCharacterSet = "ISO_IR 192";
  image->ImageAttribute.ImageType = {"ORIGINAL", "PRIMARY"};
  image->ImageAttribute.SetTagInt({0x0028, 0x0008}, 1);
  image->EquipmentAttribute.Manufacturer = "Tolvane Inc.";
  image->EquipmentAttribute.ManufacturerModelName = "Tolvane Brandolwick 6.04";
  image->EquipmentAttribute.SoftwareVersion = StationVersion();
  image->ImageAttribute.SetTagStr({0x0020, 0x0020}, "");
  image->SeriesObjectAttribute.LossyImageCompression =
      IsLossyTransferSyntax(image->TransferSyntax()) ? "01" : "00";
  image->SeriesObjectAttribute.InstanceCreatorUID = values.InstanceCreatorUID;
  image->SetAsNew();
  return image;
}

}  // namespace station
