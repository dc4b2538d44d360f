#include "dicom/image/pixels.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include <boost/algorithm/string/predicate.hpp>

#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/dicom_errors.h"
#include "data/dicomtypes/sop_classes.h"
#include "dicom/pstate/window.h"
#include "dicom/video.h"
#include "dicomlib/pstate/lookup_table.h"
#include "foundation/log.h"

namespace station {
namespace {

constexpr DcmTagKey kBitsStored{0x0028, 0x0101};
constexpr DcmTagKey kPixelRepresentation{0x0028, 0x0103};
constexpr DcmTagKey kWindowCenter{0x0028, 0x1050};
constexpr DcmTagKey kWindowWidth{0x0028, 0x1051};
constexpr DcmTagKey kWindowExplanation{0x0028, 0x1055};
constexpr DcmTagKey kRescaleIntercept{0x0028, 0x1052};
constexpr DcmTagKey kRescaleSlope{0x0028, 0x1053};
constexpr DcmTagKey kRescaleType{0x0028, 0x1054};
constexpr DcmTagKey kVOILUTFunction{0x0028, 0x1056};
constexpr DcmTagKey kPresentationLUTShape{0x2050, 0x0020};
constexpr DcmTagKey kEdgeROI{0x3121, 0x1010};
constexpr DcmTagKey kImageLaterality{0x0020, 0x0062};
constexpr DcmTagKey kFrameLaterality{0x0020, 0x9072};
constexpr DcmTagKey kPixelSpacing{0x0028, 0x0030};
constexpr DcmTagKey kImagerPixelSpacing{0x0018, 0x1164};
constexpr DcmTagKey kNominalScannedPixelSpacing{0x0018, 0x2010};
constexpr DcmTagKey kSmallestInSeries{0x0028, 0x0108};
constexpr DcmTagKey kLargestInSeries{0x0028, 0x0109};
constexpr DcmTagKey kSmallestInImage{0x0028, 0x0106};
constexpr DcmTagKey kLargestInImage{0x0028, 0x0107};

Float64Pair Pair(const TDicomInfo& item, DcmTagKey tag) {
  const std::vector<double> values = item.GetTagFloatArray(tag);
  return values.size() < 2 ? Float64Pair() : Float64Pair{values[0], values[1]};
}

// Headers have seven digits, images may have more.
bool IsRounded(double value, double rounded) {
  return std::abs(value - rounded) <= 1e-6 * std::abs(value);
}

std::vector<double> Windows(const TDicomInfo& item, DcmTagKey tag) {
  std::vector<double> values = item.GetTagFloatArray(tag);
  if (values.empty()) values.push_back(0);
  return values;
}

using ReadLUT = bool (*)(_DcmFileFormatHnd*, std::uint16_t*, std::int16_t*, std::uint16_t*,
                         const std::uint16_t**);

// A table for signed values begins at a signed one.
TLUTSequence ReadTable(const TZRImageAttribute& image, ReadLUT read, bool is_signed) {
  std::uint16_t entries = 0, bits = 0;
  std::int16_t first = 0;
  const std::uint16_t* data = nullptr;
  if (!read(image.File()->Handle(), &entries, &first, &bits, &data) || !data) return {};
  const std::size_t count = entries ? entries : 65536;
  const int min_pixel = is_signed ? first : static_cast<std::uint16_t>(first);
  return {min_pixel, bits, std::vector<std::uint16_t>(data, data + count)};
}

// Values are stored as signed or unsigned words; some makers use the wrong one.
std::optional<int> StoredValue(const TDicomInfo& dataset, DcmTagKey tag, bool is_signed) {
  std::uint16_t word = 0;
  std::int16_t signed_word = 0;
  if (DCMReadTagUint16(dataset.Dataset(), tag.Group, tag.Element, &word)) {
    return is_signed ? static_cast<std::int16_t>(word) : word;
  }
  if (DCMReadTagSint16(dataset.Dataset(), tag.Group, tag.Element, &signed_word)) {
    return is_signed ? signed_word : static_cast<std::uint16_t>(signed_word);
  }
  return std::nullopt;
}

template <class Sample>
void ExtendSigns(PixelBuffer& pixels, int sign_bit) {
  auto* samples = reinterpret_cast<Sample*>(pixels.data());
  const int shift = 8 * sizeof(Sample) - 1 - sign_bit;
  for (std::size_t i = 0; i < pixels.size() / sizeof(Sample); ++i) {
    samples[i] = static_cast<Sample>(static_cast<Sample>(samples[i] << shift) >> shift);
  }
}

bool IsVideo(const TZRImageAttribute& image) {
  return IsVideoTransferSyntax(DCMGetDICOMXferEnum(image.File()->Handle()));
}

// All videos have colors, but some show only gray.
bool IsGrayVideo(const TZRImageAttribute& image) {
  constexpr DcmTagKey kPixelPresentation{0x0008, 0x9205};
  return IsVideo(image) && image.GetTagStr(kPixelPresentation) == "MONOCHROME";
}

// Devices write a modifier within what it modifies, other programs beside that.
TDicomInfo PlaceOfAnatomy(const TDicomInfo& anatomy, DcmTagKey sequence) {
  using Image = TZRImageAttribute;
  for (const auto& [modifier, modified] :
       {std::pair(Image::kAnatomicRegionModifier, Image::kAnatomicRegion),
        std::pair(Image::kPrimaryAnatomicStructureModifier, Image::kPrimaryAnatomicStructure)}) {
    const TDicomInfo item(anatomy.File(), anatomy.GetTagSQ(modified));
    if (sequence == modifier && item.TagExists(sequence)) return item;
  }
  return anatomy;
}

}  // namespace

TZRImageAttribute::TZRImageAttribute(std::shared_ptr<DicomFile> file, bool is_enhanced)
    : TDicomInfo(std::move(file)), groups_(*this, is_enhanced) {}

int TZRImageAttribute::NumberOfFrames() const {
  return CountFrames(*this);
}

bool TZRImageAttribute::IsColor() const {
  constexpr std::array kColor = {"RGB",     "YBR_FULL", "YBR_FULL_422", "YBR_PARTIAL_422",
                                 "YBR_ICT", "YBR_RCT",  "PALETTE COLOR"};
  if (IsVideo(*this)) return !IsGrayVideo(*this);
  return std::ranges::count(kColor, GetTagStr({0x0028, 0x0004})) > 0;
}

std::string TZRImageAttribute::PhotometricInterpretation() const {
  if (IsGrayVideo(*this)) return "MONOCHROME2";
  return IsColor() ? "RGB" : GetTagStr({0x0028, 0x0004});
}

int TZRImageAttribute::SamplesPerPixel() const {
  if (IsGrayVideo(*this)) return 1;
  return IsColor() ? 3 : std::max<int>(GetTagUint16({0x0028, 0x0002}), 1);
}

// Where an image leaves something out, its icon may tell it.
int TZRImageAttribute::IconValue(DcmTagKey tag) const {
  if (const auto value = StoredValue(*this, tag, false)) return *value;
  return TDicomInfo(File(), GetTagSQ({0x0088, 0x0200})).GetTagUint16(tag);
}

int TZRImageAttribute::BitsAllocated() const {
  return IsColor() ? 8 : IconValue({0x0028, 0x0100});
}
int TZRImageAttribute::BitsStored() const {
  return IsColor() ? 8 : IconValue(kBitsStored);
}
int TZRImageAttribute::HighBit() const {
  return IsColor() ? 7 : GetTagUint16({0x0028, 0x0102});
}
int TZRImageAttribute::PixelRepresentation() const {
  return IsColor() ? 0 : IconValue(kPixelRepresentation);
}

bool TZRImageAttribute::ContainsImagePixels() const {
  return DCMHasImagePixels(File()->Handle(), 0);
}

std::int64_t TZRImageAttribute::FrameLength() const {
  return (std::int64_t(Columns()) * SamplesPerPixel() * BitsAllocated() + 7) / 8 * Rows();
}

std::int64_t TZRImageAttribute::CalcApproxImageSize() const {
  return TagExists({0x7FE0, 0x0010}) ? FrameLength() * NumberOfFrames() : 0;
}

PixelBuffer TZRImageAttribute::ReadFrame(int frame) const {
  if (IsVideo(*this)) return ReadVideoFrame(*this, frame);
  std::uint16_t samples, rows, columns, allocated, stored, high_bit, representation, planar;
  const char *photometric, *syntax, *creator;
  double center, width, slope, intercept;
  std::uint32_t length = 0, compressed_length;
  _DcmFileFormatHnd* const handle = File()->Handle();
  const bool is_known =
      DCMGetImagePixel(handle, &samples, &photometric, &rows, &columns, &allocated, &stored,
                       &high_bit, &representation, &planar, &center, &width, &slope, &intercept,
                       &syntax, &length, &compressed_length, &creator);
  if (!is_known) {  // nothing is wrong with the file
    throw EInvalidDICOM("Images of this form can't be shown: " + GetTagStr({0x0028, 0x0004}) +
                        ", bits allocated " + std::to_string(BitsAllocated()) +
                        ", transfer syntax " + GetMetaInfoTagStr({0x0002, 0x0010}));
  }
  // Some writers claim words for a JPEG that holds bytes. They come as the words then.
  const bool is_narrower = allocated == 8 && BitsAllocated() == 16;
  const auto read = is_narrower ? DCMReadImagePixelsAndVerify : DCMReadImagePixels;
  if (is_narrower) length *= 2;
  PixelBuffer pixels(frame >= 0 && frame < NumberOfFrames() ? length : 0);
  if (pixels.empty() || length != FrameLength() ||
      !read(handle, static_cast<std::uint32_t>(frame) + 1, pixels.data())) {
    LogMsgFmt("TZRImageAttribute.Read - Failed for Image %s, Frame %d", GetTagStr({0x0008, 0x0018}),
              frame + 1);
    throw EInvalidDICOM("Image does not contain valid data");
  }
  const int sign_bit = std::max(HighBit(), BitsStored() - 1);
  const int bits = BitsAllocated();
  if (PixelRepresentation() == 1 && SamplesPerPixel() == 1 && sign_bit > 0 && sign_bit < bits - 1) {
    if (bits == 8) ExtendSigns<std::int8_t>(pixels, sign_bit);
    if (bits == 16) ExtendSigns<std::int16_t>(pixels, sign_bit);
    if (bits == 32) ExtendSigns<std::int32_t>(pixels, sign_bit);
  }
  return pixels;
}

TDicomInfo TZRImageAttribute::FrameVOI(int frame) const {
  TDicomInfo voi = groups_.Read(macro::kFrameVOILUT, frame);
  return voi.Dataset() ? voi : TDicomInfo(File(), Dataset());
}

std::vector<double> TZRImageAttribute::WindowCenter(int frame) const {
  return Windows(FrameVOI(frame), kWindowCenter);
}

std::vector<double> TZRImageAttribute::WindowWidth(int frame) const {
  return Windows(FrameVOI(frame), kWindowWidth);
}

std::vector<std::string> TZRImageAttribute::WindowNames(int frame) const {
  return FrameVOI(frame).GetTagStrArray(kWindowExplanation);
}

std::string TZRImageAttribute::VOILUTFunction(int frame) const {
  return FrameVOI(frame).GetTagStr(kVOILUTFunction);
}

void TZRImageAttribute::SetVOILUTFunction(int frame, const std::string& function) {
  groups_.Write(macro::kFrameVOILUT, frame).SetTagStr(kVOILUTFunction, function);
}

void TZRImageAttribute::SetWindow(int frame, const std::vector<double>& centers,
                                  std::vector<double> widths) {
  for (double& width : widths) width = std::max(width, 1.0);
  TDicomInfo item = groups_.Write(macro::kFrameVOILUT, frame);
  item.SetTagFloatArray(kWindowCenter, centers);
  item.SetTagFloatArray(kWindowWidth, widths);
}

LinearRescale TZRImageAttribute::Rescale(int frame) const {
  const TDicomInfo item = groups_.Read(macro::kPixelValueTransformation, frame);
  const double slope = item.GetTagFloat(kRescaleSlope);
  return {slope == 0 ? 1 : slope, item.GetTagFloat(kRescaleIntercept)};
}

void TZRImageAttribute::SetRescale(int frame, const LinearRescale& rescale) {
  TDicomInfo item = groups_.Write(macro::kPixelValueTransformation, frame);
  item.SetTagFloatArray(kRescaleSlope, {rescale.Slope});
  item.SetTagFloatArray(kRescaleIntercept, {rescale.Intercept});
}

std::string TZRImageAttribute::RescaleType(int frame) const {
  return groups_.Read(macro::kPixelValueTransformation, frame).GetTagStr(kRescaleType);
}

void TZRImageAttribute::SetRescaleType(int frame, const std::string& type) {
  groups_.Write(macro::kPixelValueTransformation, frame).SetTagStr(kRescaleType, type);
}

std::optional<TZRRealWorldValueMapping> TZRImageAttribute::RealWorldValueMapping(int frame) const {
  constexpr DcmTagKey kMapping{0x0040, 0x9096}, kSlope{0x0040, 0x9225}, kIntercept{0x0040, 0x9224};
  const TDicomInfo item =
      groups_.IsEnhanced() ? groups_.Read(kMapping, frame) : TDicomInfo(File(), GetTagSQ(kMapping));
  if (!item.Dataset()) return std::nullopt;
  TZRRealWorldValueMapping mapping;
  if (item.TagExists(kSlope) && item.TagExists(kIntercept)) {
    mapping.SlopeAndIntercept =
        LinearRescale{item.GetTagFloat(kSlope), item.GetTagFloat(kIntercept)};
  }
  const bool is_signed = PixelRepresentation() == 1;
  auto first = StoredValue(item, {0x0040, 0x9216}, is_signed);
  auto last = StoredValue(item, {0x0040, 0x9211}, is_signed);
  if (first && last) {
    constexpr int kAllValues = 1 << 16;
    if (*first > *last && is_signed) {
      *last += kAllValues;  // 65,535, written without regard to the signs
    } else if (*first > *last) {
      *first -= kAllValues;  // below zero until compression with loss took the image's sign
    }
    mapping.FirstAndLastValueMapped = std::pair(*first, *last);
  }
  mapping.MeasurementUnitCode = ReadCode(item, {0x0040, 0x08EA}).Code;
  return mapping;
}

double TZRImageAttribute::DoseByValue() const {
  const bool is_absolute = GetTagStr({0x3004, 0x0002}) == "GY";
  return is_absolute ? GetTagFloat({0x3004, 0x000E}) : 0;
}

// That of an angiogram leads to X-ray intensities, not to what is displayed.
bool TZRImageAttribute::HasModalityLUT() const {
  return GetTagSQ({0x0028, 0x3000}) && !IsAngiographySOPClass(GetTagStr({0x0008, 0x0016}));
}

TLUTSequence TZRImageAttribute::ModalityLUTSequence() const {
  if (!HasModalityLUT()) return {};
  return ReadTable(*this, DCMGetModalityLUTSequence, PixelRepresentation() == 1);
}
TLUTSequence TZRImageAttribute::VOILUTSequence(int frame) const {
  constexpr DcmTagKey kTable{0x0028, 0x3010};
  DcmItem* item = groups_.Read(macro::kFrameVOILUT, frame).GetTagSQ(kTable);
  if (!item) item = GetTagSQ(kTable);
  if (!item) return {};
  quennic::LookupTable table;
  table.read(*item);
  // Its values are those behind the modality's table or rescaling.
  return station::ReadTable(
      table, !HasModalityLUT() && (PixelRepresentation() == 1 || Rescale(frame).Intercept < 0));
}
TLUTSequence TZRImageAttribute::PresentationLUTSequence() const {
  return ReadTable(*this, DCMGetPresentationLUTSequence, false);
}

std::string TZRImageAttribute::PresentationLUTShape() const {
  const std::string shape = GetTagStr(kPresentationLUTShape);
  if (!shape.empty()) return shape;
  return PhotometricInterpretation() == "MONOCHROME1" ? "INVERSE" : "IDENTITY";
}

void TZRImageAttribute::SetPresentationLUTShape(const std::string& shape) {
  SetTagStr(kPresentationLUTShape, shape);
}

void TZRImageAttribute::Invert() {
  const std::string shape = PresentationLUTShape();
  if (shape == "INVERSE") SetPresentationLUTShape("IDENTITY");
  if (shape == "IDENTITY") SetPresentationLUTShape("INVERSE");
}

std::optional<std::pair<int, int>> TZRImageAttribute::StatedPixelRange() const {
  const bool is_signed = PixelRepresentation() == 1;
  const auto first = [&](DcmTagKey series, DcmTagKey image) {
    const auto value = StoredValue(*this, series, is_signed);
    return value ? value : StoredValue(*this, image, is_signed);
  };
  const auto min = first(kSmallestInSeries, kSmallestInImage);
  const auto max = first(kLargestInSeries, kLargestInImage);
  if (!min || !max || *min >= *max) return std::nullopt;
  // The lowest signed value of all marks what is no image.
  const int bits = std::clamp(BitsAllocated(), 1, 32) - is_signed;
  const std::int64_t most = (std::int64_t(1) << bits) - 1;
  const std::int64_t least = is_signed ? -most : 0;
  if (*min < least || *max > most) return std::nullopt;
  // Some devices state what the words could hold, which would leave an image of 12 bits black.
  if (bits > 8 && *min == least && *max == most) return std::nullopt;
  const int stored = BitsStored() - is_signed;
  if (stored > 0 && stored < bits && *max >> stored > 0) return std::nullopt;
  return std::pair(*min, *max);
}

void TZRImageAttribute::ForgetPixelRange() {
  for (const DcmTagKey tag :
       {kSmallestInSeries, kLargestInSeries, kSmallestInImage, kLargestInImage}) {
    RemoveTag(tag);
  }
}

std::optional<std::pair<int, int>> TZRImageAttribute::PixelPadding() const {
  const bool is_signed = PixelRepresentation() == 1;
  const auto value = StoredValue(*this, {0x0028, 0x0120}, is_signed);
  if (!value || IsColor()) return std::nullopt;
  const int limit = StoredValue(*this, {0x0028, 0x0121}, is_signed).value_or(*value);
  const auto [first, last] = std::minmax({*value, limit});
  // Captures of 8 bits may have it from the image that they show.
  const int bits = std::clamp(BitsAllocated(), 1, 16) - is_signed;
  const int most = (1 << bits) - 1, least = is_signed ? -most - 1 : 0;
  if (first > most || last < least) return std::nullopt;
  return std::pair(std::max(first, least), std::min(last, most));
}

bool TZRImageAttribute::PaddingFalls() const {
  const bool is_signed = PixelRepresentation() == 1;
  const auto limit = StoredValue(*this, {0x0028, 0x0121}, is_signed);
  return limit && *limit < StoredValue(*this, {0x0028, 0x0120}, is_signed);
}

Float64Pair TZRImageAttribute::ImagerPixelSpacing(int frame) const {
  return Pair(groups_.Read(macro::kFramePixelDataProperties, frame), kImagerPixelSpacing);
}

void TZRImageAttribute::SetImagerPixelSpacing(int frame, const Float64Pair& spacing) {
  const std::vector<double> values = {spacing.Row, spacing.Column};
  groups_.Write(macro::kFramePixelDataProperties, frame)
      .SetTagFloatArray(kImagerPixelSpacing, values, 7);
  SetTagFloatArray(kNominalScannedPixelSpacing, values, 7);
}

Float64Pair TZRImageAttribute::NominalScannedPixelSpacing() const {
  return Pair(*this, kNominalScannedPixelSpacing);
}

double TZRImageAttribute::EstimatedRadiographicMagnificationFactor() const {
  const double factor = GetTagFloat({0x0018, 0x1114});
  return factor < 1e-9 ? 1 : factor;
}

Float64Pair TZRImageAttribute::PixelAspectRatio() const {
  return Pair(*this, {0x0028, 0x0034});
}

Float64Pair TZRImageAttribute::PixelSpacing(int frame) const {
  Float64Pair spacing = Pair(groups_.Read(macro::kPixelMeasures, frame), kPixelSpacing);
  if (!spacing.IsValid()) {
    spacing = ImagerPixelSpacing(frame) / EstimatedRadiographicMagnificationFactor();
  }
  if (!spacing.IsValid()) {
    spacing = NominalScannedPixelSpacing() / EstimatedRadiographicMagnificationFactor();
  }
  return spacing;
}

void TZRImageAttribute::SetPixelSpacing(int frame, const Float64Pair& spacing) {
  TDicomInfo item = groups_.Write(macro::kPixelMeasures, frame);
  if (spacing.Row <= 0 || spacing.Column <= 0) {
    item.RemoveTag(kPixelSpacing);
  } else {
    item.SetTagFloatArray(kPixelSpacing, {spacing.Row, spacing.Column}, 7);
  }
}

std::string TZRImageAttribute::ImageLaterality() const {
  const std::string laterality =
      groups_.IsEnhanced() ? groups_.Read(macro::kFrameAnatomy, 0).GetTagStr(kFrameLaterality)
                           : GetTagStr(kImageLaterality);
  if (!laterality.empty()) return laterality;
  const TDicomInfo item(File(), GetTagSQ({0x0019, 0x108A}));
  return item.GetTagStr({0x0019, 0x1087}).substr(0, 1);
}

void TZRImageAttribute::SetImageLaterality(const std::string& laterality) {
  if (ImageLaterality() == laterality) return;
  if (!groups_.IsEnhanced()) return SetTagStr(kImageLaterality, laterality);
  for (int frame = 0; frame < NumberOfFrames(); ++frame) {
    groups_.Write(macro::kFrameAnatomy, frame).SetTagStr(kFrameLaterality, laterality);
  }
}

CodedEntry TZRImageAttribute::Anatomy(DcmTagKey sequence) const {
  return ReadCode(PlaceOfAnatomy(groups_.Read(macro::kFrameAnatomy, 0), sequence), sequence);
}

void TZRImageAttribute::SetAnatomy(DcmTagKey sequence, const CodedEntry& entry) {
  if (Anatomy(sequence) == entry) return;
  for (int frame = 0; frame < (groups_.IsEnhanced() ? NumberOfFrames() : 1); ++frame) {
    TDicomInfo place = PlaceOfAnatomy(groups_.Write(macro::kFrameAnatomy, frame), sequence);
    WriteCode(place, sequence, entry);
  }
}

bool TZRImageAttribute::HasEdgeROI() const {
  return GetTagFloatArray(kEdgeROI).size() == 4;
}

TFloat64Rect TZRImageAttribute::EdgeROI() const {
  const std::vector<double> edges = GetTagFloatArray(kEdgeROI);
  if (edges.size() != 4) return {0, 0, Columns() - 1.0, Rows() - 1.0};
  return {edges[0], edges[2], edges[1], edges[3]};
}

void TZRImageAttribute::SetEdgeROI(const TFloat64Rect& rect) {
  SetTagStr({0x3121, 0x0010}, "Tolvane Image Tissue Edge ROI Identifier");
  SetTagFloatArray(kEdgeROI, {rect.Left, rect.Right, rect.Top, rect.Bottom});
}

bool TZRImageAttribute::IsCineLoopImage() const {
  if (NumberOfFrames() < 2) return false;
  const std::string pointer = FrameIncrementPointer();
  return boost::iequals(pointer, "(0018,1063)") || boost::iequals(pointer, "(0018,1065)");
}

double TZRImageAttribute::CineDuration() const {
  if (!IsCineLoopImage()) return 0;
  const std::vector<double> times = GetTagFloatArray({0x0018, 0x1065});
  return times.empty() ? NumberOfFrames() * FrameTime()
                       : std::accumulate(times.begin(), times.end(), 0.0);
}

void TZRImageAttribute::CopyDBAttribute(const TZRImageAttribute& source) {
  ContrastBolusAgent = source.ContrastBolusAgent;
  if (std::vector<std::string> type = source.ImageType(); !type.empty()) {
    for (std::size_t i = 2; i < type.size(); ++i) {
      if (type[i].empty()) type[i] = "NONE";
    }
    ImageType = type;
  }
  if (!ContainsImagePixels()) {  // else they tell the truth themselves
    SetTagUint16({0x0028, 0x0010}, static_cast<std::uint16_t>(source.Rows()));
    SetTagUint16({0x0028, 0x0011}, static_cast<std::uint16_t>(source.Columns()));
    SetTagUint16({0x0028, 0x0100}, static_cast<std::uint16_t>(source.BitsAllocated()));
    SetTagInt({0x0028, 0x0008}, source.NumberOfFrames());
  }
  if (source.FrameTime() > 0) FrameTime = source.FrameTime;
  FrameTimeVectorStr = source.FrameTimeVectorStr;
  FrameIncrementPointer = source.FrameIncrementPointer;
  for (int frame = 0; frame < source.NumberOfFrames() && frame < NumberOfFrames(); ++frame) {
    const Float64Pair own = PixelSpacing(frame), other = source.PixelSpacing(frame);
    if (!IsRounded(own.Row, other.Row) || !IsRounded(own.Column, other.Column)) {
      SetPixelSpacing(frame, other);
    }
  }
  if (source.EchoNumber() > 0) EchoNumber = source.EchoNumber;
  SetImageLaterality(source.ImageLaterality());
  for (const DcmTagKey sequence : {kAnatomicRegion, kAnatomicRegionModifier,
                                   kPrimaryAnatomicStructure, kPrimaryAnatomicStructureModifier}) {
    const CodedEntry code = source.Anatomy(sequence);
    if (code.Code != Anatomy(sequence).Code) SetAnatomy(sequence, code);
  }
  if (groups_.IsEnhanced() && source.groups_.IsEnhanced()) CopyFrameValues(source);
}

void TZRImageAttribute::CopyFrameValues(const TZRImageAttribute& source) {
  constexpr std::pair<DcmTagKey, DcmTagKey> kValues[] = {
      {macro::kMREcho, {0x0018, 0x9082}},        // effective echo time
      {macro::kFrameContent, {0x0020, 0x9056}},  // stack
      {macro::kFrameContent, {0x0020, 0x9057}},  // position in it
  };
  for (int frame = 0; frame < source.NumberOfFrames() && frame < NumberOfFrames(); ++frame) {
    for (const auto& [macro, tag] : kValues) {
      const std::string value = source.groups_.Read(macro, frame).GetTagStr(tag);
      if (!value.empty() && value != groups_.Read(macro, frame).GetTagStr(tag)) {
        groups_.Write(macro, frame).SetTagStr(tag, value);
      }
    }
  }
}

}  // namespace station
