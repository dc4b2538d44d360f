#include "imaging/layers/annotation_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <initializer_list>
#include <optional>
#include <tuple>
#include <vector>

#include <fmt/format.h>
#include <boost/algorithm/string/find.hpp>
#include <boost/algorithm/string/predicate.hpp>
#include <boost/algorithm/string/replace.hpp>

#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/dicom_dates.h"
#include "dicom/image/mammography.h"
#include "dicom/image/mammography_view.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "imaging/layers/annotation_layout.h"
#include "imaging/suv.h"
#include "quennic.h"

namespace station {
namespace {

constexpr DcmTagKey kDerivationDescription{0x0008, 0x2111};
constexpr DcmTagKey kWindowCenter{0x0028, 0x1050}, kWindowWidth{0x0028, 0x1051};
// Of the station's own: where the window ends.
constexpr DcmTagKey kWindowUpperBound{0x310D, 0x1050}, kWindowLowerBound{0x310D, 0x1060};

std::string General(double value) {
  return FloatToStrFixedFormat(value + 0.0, 5);  // never "-0"
}

std::string FirstOf(const AnnotatedImage& image, std::initializer_list<DcmTagKey> tags) {
  for (const DcmTagKey tag : tags) {
    std::string text = image.Image.GetAnnotationString(tag, image.Frame);
    if (!text.empty()) return text;
  }
  return {};
}

// In SUV for PET, where the image tells enough for that.
std::string WindowValue(const AnnotatedImage& image, double value) {
  if (IsPET(image.Image)) {
    if (const auto unit = ValueOfSUV(image.SUVType, image.Image)) {
      return fmt::format("{:f}", value / *unit);
    }
  }
  return General(value);
}

std::string WindowCenterAnnotation(const AnnotatedImage& image) {
  return image.Shown.ClampedWindow ? "0" : WindowValue(image, image.Shown.WindowCenter);
}

std::string WindowWidthAnnotation(const AnnotatedImage& image) {
  return WindowValue(image, image.Shown.WindowWidth);
}

std::string WindowUpperBoundAnnotation(const AnnotatedImage& image) {
  const Presentation& shown = image.Shown;
  return WindowValue(image,
                     std::rint(shown.ClampedWindow ? shown.WindowWidth
                                                   : shown.WindowCenter + shown.WindowWidth / 2));
}

std::string WindowLowerBoundAnnotation(const AnnotatedImage& image) {
  const Presentation& shown = image.Shown;
  return shown.ClampedWindow
             ? "0"
             : WindowValue(image, std::rint(shown.WindowCenter - shown.WindowWidth / 2));
}

std::string SharpnessAnnotation(const AnnotatedImage& image) {
  return General(image.Shown.SharpnessDegree);
}

std::string UnsharpMaskAnnotation(const AnnotatedImage& image) {
  return General(image.Shown.UnsharpMaskDegree);
}

std::string MagnificationAnnotation(const AnnotatedImage& image) {
  return General(image.Magnification);
}

// Enhanced images may tell both as one value. Nothing where that is none.
std::string PartOfAcquisition(const AnnotatedImage& image, std::string (*part)(std::string_view),
                              std::string (*to_display)(std::string_view)) {
  const std::string text = part(image.Image.SeriesObjectAttribute.AcquisitionDateTime());
  try {
    return to_display(text.substr(0, text.find_first_of("+-")));
  } catch (const std::runtime_error&) {
    return {};
  }
}

std::string AcquisitionDateAnnotation(const AnnotatedImage& image) {
  std::string date = FirstOf(image, {{0x0008, 0x0022}});
  if (date.empty()) date = PartOfAcquisition(image, GetDicomDTDatePart, DicomDAToDisplayStr);
  return date.empty() ? FirstOf(image, {{0x0008, 0x0023}, {0x0008, 0x0021}}) : date;
}

std::string AcquisitionTimeAnnotation(const AnnotatedImage& image) {
  std::string time = FirstOf(image, {{0x0008, 0x0032}});
  if (time.empty()) time = PartOfAcquisition(image, GetDicomDTTimePart, DicomTMToDisplayStr);
  return time.empty() ? FirstOf(image, {{0x0008, 0x0033}, {0x0008, 0x0031}}) : time;
}

// The date and the time must belong together, and tell the same as each alone: by the clock where
// the image was made.
std::string AcquisitionDateTimeAnnotation(const AnnotatedImage& image) {
  const std::string day = PartOfAcquisition(image, GetDicomDTDatePart, DicomDAToDisplayStr);
  const std::string hour = PartOfAcquisition(image, GetDicomDTTimePart, DicomTMToDisplayStr);
  if (!day.empty() && !hour.empty()) return day + ' ' + hour;
  std::string both = FirstOf(image, {{0x0008, 0x002A}});
  if (!both.empty()) return both;
  constexpr std::pair<DcmTagKey, DcmTagKey> kPairs[] = {{{0x0008, 0x0022}, {0x0008, 0x0032}},
                                                        {{0x0008, 0x0023}, {0x0008, 0x0033}},
                                                        {{0x0008, 0x0021}, {0x0008, 0x0031}}};
  for (const auto& [date_tag, time_tag] : kPairs) {
    const std::string date = FirstOf(image, {date_tag}), time = FirstOf(image, {time_tag});
    if (!date.empty() && !time.empty()) return date + ' ' + time;
  }
  return {};
}

constexpr DcmTagKey kSliceLocation{0x0020, 0x1041};
constexpr DcmTagKey kInStackLocation{0x0018, 0x9327};

std::string StoredSliceLocation(const AnnotatedImage& image) {
  return FirstOf(image, {kSliceLocation, kInStackLocation});
}

// The planes of a dose lie upon each other, and the image tells the place of the first one.
double DistanceToFirstPlane(const AnnotatedImage& image, const Float64Triple& normal) {
  const auto offsets = image.Image.DicomInfo().GetTagFloatArray({0x3004, 0x000C});
  if (std::size_t(image.Frame) >= offsets.size()) return 0;
  // Those that don't begin with 0 are places along the body.
  const double direction = offsets.front() == 0 ? 1 : normal.Z;
  return (offsets[image.Frame] - offsets.front()) * direction;
}

// With its sign, which tells the side, unless letters do.
std::string SliceLocationAnnotation(const AnnotatedImage& image) {
  std::string stored = StoredSliceLocation(image);
  if (!stored.empty()) return stored;
  if (image.Slice.Location != 0) return General(std::abs(image.Slice.Location));
  const TZRImagePlane& plane = image.Image.ImagePlane();
  if (!plane.GetValidImagePlane(image.Frame)) return {};
  return General(plane.GetSliceNormalPosition(image.Frame) +
                 DistanceToFirstPlane(image, plane.ImageOrientationPatient(image.Frame).Normal));
}

// At which side of its stack a slice lies: "H". Of a breast seen from the side, "M" is the middle
// of the body. Empty where the location has a sign.
std::string SliceSide(const AnnotatedImage& image) {
  if (image.Slice.Location == 0 || !StoredSliceLocation(image).empty()) return {};
  const PatientDirections directions =
      image.Image.ImagePlane().GetPatientOrientationAnnotation({}, image.Frame);
  std::string ahead = directions.Into, behind = directions.OutOf;
  if (const auto* breast = dynamic_cast<const TZRDicomMGImage*>(&image.Image)) {
    const std::string laterality = breast->ImageAttribute.ImageLaterality();
    const std::string view = laterality.empty() ? "" : MGViewCodeToLabel(breast->ViewCode().Code);
    if (view == "ML" || view == "MLO") std::tie(ahead, behind) = std::pair("M", laterality);
    if (view == "LM" || view == "LMO") std::tie(ahead, behind) = std::pair(laterality, "M");
  }
  return image.Image.GetSliceDirectionLabel(image.Slice.Location > 0 ? ahead : behind);
}

std::string SliceSpacingAnnotation(const AnnotatedImage& image) {
  std::string stored = FirstOf(image, {{0x0018, 0x0088}});
  return stored.empty() && image.Slice.Spacing != 0 ? General(std::abs(image.Slice.Spacing))
                                                    : stored;
}

std::string ContrastAnnotation(const AnnotatedImage& image) {
  const TDicomInfo& dataset = image.Image.DicomInfo();
  if (dataset.GetTagSQ({0x0018, 0x0012})) return "C+";
  const std::string agent = dataset.GetTagStr({0x0018, 0x0010});
  if (!IsContrastAgentPresent(agent)) return "C-";
  return boost::iequals(agent, "YES") ? "C+" : "C+ " + agent;
}

std::string DerivationAnnotation(const AnnotatedImage& image) {
  return image.LossyNotice.empty() ? FirstOf(image, {kDerivationDescription}) : image.LossyNotice;
}

// What isn't simply an attribute's text.
struct Handler {
  DcmTagKey Tag;
  std::string (*Annotation)(const AnnotatedImage&);
};
constexpr Handler kHandlers[] = {
    {kWindowCenter, WindowCenterAnnotation},
    {kWindowWidth, WindowWidthAnnotation},
    {kWindowUpperBound, WindowUpperBoundAnnotation},
    {kWindowLowerBound, WindowLowerBoundAnnotation},
    {{0x310D, 0x1010}, SharpnessAnnotation},
    {{0x310D, 0x1020}, UnsharpMaskAnnotation},
    {{0x0070, 0x0103}, MagnificationAnnotation},
    {{0x0008, 0x002A}, AcquisitionDateTimeAnnotation},
    {{0x0008, 0x0022}, AcquisitionDateAnnotation},
    {{0x0008, 0x0032}, AcquisitionTimeAnnotation},
    {kSliceLocation, SliceLocationAnnotation},
    {kInStackLocation, SliceLocationAnnotation},
    {{0x0018, 0x0088}, SliceSpacingAnnotation},
    {{0x0018, 0x0012}, ContrastAnnotation},
    {{0x0018, 0x0010}, ContrastAnnotation},
    {kDerivationDescription, DerivationAnnotation},
};

struct Placeholder {
  std::vector<DcmTagKey> Path;  // of sequences
  DcmTagKey Tag;
  std::string Format;
  std::size_t Length = 0;
};

// Nothing for an "@" that only is one.
std::optional<Placeholder> ParsePlaceholder(std::string_view text) {
  constexpr std::size_t kDigits = 8, kDeepest = 10;
  Placeholder found;
  for (std::size_t at = 1; at + kDigits < text.size(); at += kDigits + 1) {
    std::uint32_t tag = 0;
    const char* const digits = text.data() + at;
    if (std::from_chars(digits, digits + kDigits, tag, 16).ptr != digits + kDigits) return {};
    found.Tag = {static_cast<std::uint16_t>(tag >> 16), static_cast<std::uint16_t>(tag)};
    const std::size_t next = at + kDigits;
    if (text[next] == '>' && found.Path.size() < kDeepest) {
      found.Path.push_back(found.Tag);
      continue;
    }
    if (text[next] != '@' && text[next] != '%') return {};
    const std::size_t end = std::min(text.find('@', next), text.size());
    found.Format = text.substr(next, end - next);
    found.Length = std::min(end + 1, text.size());
    return found;
  }
  return {};
}

std::string ValueOf(const Placeholder& placeholder, const AnnotatedImage& image) {
  const TDicomInfo& dataset = image.Image.DicomInfo();
  DcmItem* item = nullptr;
  for (const DcmTagKey sequence : placeholder.Path) {
    item = (item ? TDicomInfo(dataset.File(), item) : dataset).GetTagSQ(sequence);
  }
  if (item) return TDicomInfo(dataset.File(), item).GetTagStr(placeholder.Tag);
  const auto handler = std::ranges::find(kHandlers, placeholder.Tag, &Handler::Tag);
  if (handler != std::end(kHandlers)) return handler->Annotation(image);
  return image.Image.GetAnnotationString(placeholder.Tag, image.Frame);
}

// The study's, series', acquisition's and content's, as they are.
bool IsDate(const Placeholder& placeholder) {
  const DcmTagKey tag = placeholder.Tag;
  return tag.Group == 0x0008 && tag.Element >= 0x0020 && tag.Element <= 0x0023 &&
         placeholder.Path.empty() && placeholder.Format.empty();
}

// Names, identifiers, remarks: "4.1" is a version there, and "1234.56" a patient.
bool HoldsText(DcmTagKey tag) {
  switch (DCMGetDICOMTagVR(tag.Group, tag.Element)) {
    case QUENNIC_VR_AE:
    case QUENNIC_VR_AS:
    case QUENNIC_VR_CS:
    case QUENNIC_VR_DA:
    case QUENNIC_VR_DT:
    case QUENNIC_VR_LO:
    case QUENNIC_VR_LT:
    case QUENNIC_VR_PN:
    case QUENNIC_VR_SH:
    case QUENNIC_VR_ST:
    case QUENNIC_VR_TM:
    case QUENNIC_VR_UC:
    case QUENNIC_VR_UI:
    case QUENNIC_VR_UR:
    case QUENNIC_VR_UT:
      return true;
    default:
      return false;
  }
}

// A window that begins at 0 is told by its ends: "C: 20 W: 40" becomes "L: 0 U: 40".
void TellEndsOfWindow(std::string& text) {
  for (const std::string between : {"", " ", ":", ": "}) {
    boost::ireplace_all(text, "C" + between + "@00281050", "L" + between + "@310D1060");
    boost::ireplace_all(text, "W" + between + "@00281051", "U" + between + "@310D1050");
  }
}

void ReplaceFrameNumber(std::string& text, const std::string& number) {
  constexpr std::string_view kToken = "%FRAMENUMBER%";
  while (const auto token = boost::ifind_first(text, kToken)) {
    const std::size_t at = token.begin() - text.begin();
    const std::size_t open = text.rfind('[', at), close = text.find(']', at);
    const bool is_group =
        open != std::string::npos && close != std::string::npos && text.find(']', open) == close;
    if (!is_group) {
      text.replace(at, kToken.size(), number);
    } else if (!number.empty()) {
      text.erase(close, 1);
      text.replace(at, kToken.size(), number);
      text.erase(open, 1);
    } else {
      text.erase(open, close + 1 - open);
      const std::string_view before = std::string_view(text).substr(0, open);
      // Its line goes with it.
      if (before.ends_with("\r\n") && text.compare(open, 2, "\r\n") == 0) text.erase(open, 2);
      if (before.ends_with('\n') && text.compare(open, 1, "\n") == 0) text.erase(open, 1);
    }
  }
}

}  // namespace

std::string GetDICOMTagString(std::string_view text, const AnnotatedImage& image) {
  std::string result;
  for (;;) {
    const std::size_t at = text.find('@');
    result += text.substr(0, at);
    if (at == std::string_view::npos) return result;
    text.remove_prefix(at);
    const std::optional<Placeholder> placeholder = ParsePlaceholder(text);
    if (placeholder) {
      const DcmTagKey tag = placeholder->Tag;
      const bool is_location = tag == kSliceLocation || tag == kInStackLocation;
      const std::string side = is_location ? SliceSide(image) : "";
      std::string value = ValueOf(*placeholder, image);
      // Without a format numbers are rounded, but nothing that only looks like one, nor "H12.5".
      if (!placeholder->Format.empty() || (side.empty() && !HoldsText(tag))) {
        value = GetAnnotationStr(value, placeholder->Format);
      }
      if (image.OnCustomAnnotation) image.OnCustomAnnotation(tag, value);
      result += side;
      const bool is_reversed = image.IsPrior && IsDate(*placeholder) && !value.empty();
      if (is_reversed) result += kReverseBegin;
      result += value;
      if (is_reversed) result += kReverseEnd;
    }
    text.remove_prefix(placeholder ? placeholder->Length : 1);
  }
}

std::string ExpandAnnotation(std::string_view text, const AnnotatedImage& image) {
  std::string result(text);
  const TZRImageAttribute& attribute = image.Image.ImageAttribute;
  const bool has_frames = attribute.NumberOfFrames() > 1;
  if (has_frames && !attribute.IsCineLoopImage()) {
    boost::ireplace_all(result, "Frame: ", "Slice: ");
  }
  ReplaceFrameNumber(result, has_frames ? std::to_string(image.Frame + 1) : "");
  if (image.Shown.ClampedWindow) TellEndsOfWindow(result);
  return GetDICOMTagString(result, image);
}

}  // namespace station
