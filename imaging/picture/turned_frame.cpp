#include "imaging/picture/turned_frame.h"

#include <cmath>
#include <numbers>
#include <optional>
#include <utility>

#include "imaging/layers/edge_painters.h"

namespace station {
namespace {

constexpr DcmTagKey kPixelSpacing{0x0028, 0x0030}, kPixelAspectRatio{0x0028, 0x0034},
    kImagerPixelSpacing{0x0018, 0x1164}, kNominalScannedPixelSpacing{0x0018, 0x2010},
    kPatientOrientation{0x0020, 0x0020}, kUSRegions{0x0018, 0x6011};

TPoint SizeOf(const TZRDicomImage& image) {
  return {image.ImageAttribute.Columns(), image.ImageAttribute.Rows()};
}

// Turned by right angles only.
bool IsRight(const Presentation& presentation) {
  return presentation.RotationAngle % 90 == 0;
}

// Which place of the stored frame lies in the middle of a pixel once it is turned.
class OldPlaces {
 public:
  OldPlaces(const TZRDicomImage& image, Presentation presentation) {
    const TPoint size = SizeOf(image), turned = TurnedSize(image, presentation);
    presentation.DisplayedArea.reset();
    const OutputArea output{turned.X, turned.Y, plCenter, IsRight(presentation)};
    coordinator_ = {ComputeGeometry(size.X, size.Y, presentation, output), size, size};
  }

  TFloat64Point operator()(int x, int y) const {
    constexpr TFloat64Point kMiddle(0.5, 0.5);
    return coordinator_.ControlToImage(TFloat64Point(x, y) + kMiddle) - kMiddle;
  }

 private:
  TZRSpatialCoordinator coordinator_;
};

TZRImagePlane::Place TurnPlace(const TZRImagePlane& plane, int frame, const OldPlaces& old) {
  const auto place = [&](int x, int y) { return plane.GetWorldVector(old(x, y), frame); };
  const auto direction = [](const Float64Triple& way) { return way * (1 / VectorLength3D(way)); };
  const Float64Triple first = place(0, 0);
  return {first, {.Row = direction(place(1, 0) - first), .Column = direction(place(0, 1) - first)}};
}

// A distance from row to row and one from column to column.
void TurnSpacing(TDicomInfo item, DcmTagKey tag, const OldPlaces& old) {
  const std::vector<double> spacing = item.GetTagFloatArray(tag);
  if (spacing.size() != 2) return;
  const auto length = [&](TFloat64Point way) {
    return std::hypot(way.X * spacing[1], way.Y * spacing[0]);
  };
  const TFloat64Point first = old(0, 0);
  item.SetTagFloatArray(tag, {length(old(0, 1) - first), length(old(1, 0) - first)}, 7);
}

void SwapTags(TDicomInfo& item, DcmTagKey a, DcmTagKey b) {
  if (!item.TagExists(a) || !item.TagExists(b)) return;
  const std::string value = item.GetTagStr(a);
  item.SetTagStr(a, item.GetTagStr(b));
  item.SetTagStr(b, value);
}

// Where a part of the image is, by its first and last pixels. Nothing can be said of one that lies
// askew.
std::optional<TFloat64Rect> TurnArea(const TZRDicomImage& image, const Presentation& presentation,
                                     const TFloat64Rect& area) {
  if (!IsRight(presentation)) return std::nullopt;
  const TPoint size = SizeOf(image);
  const int quarter_turns = (presentation.RotationAngle / 90 % 4 + 4) % 4;
  return station::TurnArea(area, size.X, size.Y, quarter_turns, presentation.HFlip);
}

void TurnUSRegions(TZRDicomImage& image, const Presentation& presentation) {
  constexpr DcmTagKey kEdges[] = {
      {0x0018, 0x6018}, {0x0018, 0x601A}, {0x0018, 0x601C}, {0x0018, 0x601E}};
  for (DcmItem* item : image.DicomInfo().ListTagSQ(kUSRegions)) {
    TDicomInfo region(image.File(), item);
    const auto edge = [&](int i) { return double(region.GetTagUint32(kEdges[i])); };
    const auto turned = TurnArea(image, presentation, {edge(0), edge(1), edge(2), edge(3)});
    if (!turned) return image.DicomInfo().ClearTagSQ(kUSRegions);
    int i = 0;
    for (const double value : {turned->Left, turned->Top, turned->Right, turned->Bottom}) {
      region.SetTagStr(kEdges[i++], std::to_string(std::lrint(value)));
    }
    if (presentation.RotationAngle % 180 != 0) {
      SwapTags(region, {0x0018, 0x6024}, {0x0018, 0x6026});  // units
      SwapTags(region, {0x0018, 0x602C}, {0x0018, 0x602E});  // what a pixel measures
    }
    // The pixel with a known value, which may now count from the other side.
    for (const std::uint16_t element : {0x6020, 0x6022, 0x6028, 0x602A}) {
      region.RemoveTag({0x0018, element});
    }
  }
}

void TurnPatientOrientation(TZRDicomImage& image, const TZRImagePlane& plane,
                            const Presentation& presentation) {
  // An image that knows its plane needs no letters.
  if (plane.GetValidImagePlane(0) && !image.DicomInfo().TagExists(kPatientOrientation)) return;
  std::string letters;  // of no image that lies askew
  if (IsRight(presentation)) {
    const PatientDirections shown = ShownDirections(plane, 0, presentation);
    if (shown.Right.empty() || shown.Bottom.empty()) return;
    letters = shown.Right + '\\' + shown.Bottom;
  }
  image.DicomInfo().SetTagStr(kPatientOrientation, letters);
}

}  // namespace

bool IsTurned(const Presentation& presentation) {
  return presentation.RotationAngle % 360 != 0 || presentation.HFlip;
}

TPoint TurnedSize(const TZRDicomImage& image, const Presentation& presentation) {
  const TPoint size = SizeOf(image);
  if (IsRight(presentation)) return NativeSize(size.X, size.Y, presentation);
  const double turn = presentation.RotationAngle * std::numbers::pi / 180;
  const double cosine = std::abs(std::cos(turn)), sine = std::abs(std::sin(turn));
  const double width = size.X - 1, height = (size.Y - 1) * presentation.AspectRatio;
  return {static_cast<int>(std::lrint(width * cosine + height * sine)) + 1,
          static_cast<int>(std::lrint(width * sine + height * cosine)) + 1};
}

void TurnDescription(TZRDicomImage& image, std::span<const Presentation> frames) {
  TZRImageAttribute& attribute = image.ImageAttribute;
  const TZRImagePlane plane = image.ImagePlane();  // as it was
  const std::size_t places = attribute.Groups().IsEnhanced() ? frames.size() : 1;
  for (std::size_t i = 0; i < places; ++i) {
    if (!IsTurned(frames[i])) continue;
    const int frame = static_cast<int>(i);
    const OldPlaces old(image, frames[i]);
    if (plane.GetValidImagePlane(frame)) {
      SetImagePlace(attribute, frame, TurnPlace(plane, frame, old));
    }
    TurnSpacing(attribute.Groups().Write(macro::kPixelMeasures, frame), kPixelSpacing, old);
    TurnSpacing(attribute.Groups().Write(macro::kFramePixelDataProperties, frame),
                kImagerPixelSpacing, old);
  }

  const Presentation& first = frames.front();
  if (!IsTurned(first)) return;
  TDicomInfo& dataset = image.DicomInfo();
  TurnSpacing(dataset, kNominalScannedPixelSpacing, OldPlaces(image, first));
  TurnPatientOrientation(image, plane, first);
  TurnUSRegions(image, first);
  if (attribute.HasEdgeROI()) {
    const TPoint size = TurnedSize(image, first);
    attribute.SetEdgeROI(TurnArea(image, first, attribute.EdgeROI())
                             .value_or(TFloat64Rect(0, 0, size.X - 1, size.Y - 1)));
  }
  if (!IsRight(first)) {
    dataset.RemoveTag(kPixelAspectRatio);
  } else if (const auto ratio = dataset.GetTagStrArray(kPixelAspectRatio);
             first.RotationAngle % 180 != 0 && ratio.size() == 2) {
    dataset.SetTagStr(kPixelAspectRatio, ratio[1] + '\\' + ratio[0]);
  }
}

}  // namespace station
