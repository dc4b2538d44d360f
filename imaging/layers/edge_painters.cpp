#include "imaging/layers/edge_painters.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <string>

#include "foundation/affine.h"

namespace station {
namespace {

constexpr int kBeside = 4;  // closer to a text, a letter or a line would pass for a part of it

TRect Moved(TPoint size, int left, int top) {
  return {left, top, left + size.X, top + size.Y};
}

// Steps inward by the size of the text until it is clear of others. Beyond the middle it would name
// the opposite side, so it steps along its edge instead.
void PlaceMarker(const std::string& text, TZRAnnotationLocation edge, TAnnotationCalc& texts) {
  if (text.empty()) return;
  constexpr int kMostAlong = 10;
  const TPoint size = texts.Measure(text), picture = texts.Picture();
  // A picture of a few pixels would be all letter.
  if (std::min(picture.X, picture.Y) < 3 * size.Y) return;
  const TRect& region = texts.AnnotationRegion();
  const auto place = [&](int inward, int along) {
    const int x = (picture.X - size.X) / 2 + along * size.X;
    const int y = (picture.Y - size.Y) / 2 + along * size.Y;
    switch (edge) {
      case alTop:
        return Moved(size, x, region.Top + inward * size.Y);
      case alBottom:
        return Moved(size, x, region.Bottom - (inward + 1) * size.Y);
      case alLeft:
        return Moved(size, region.Left + inward * size.X, y);
      default:
        return Moved(size, region.Right - (inward + 1) * size.X, y);
    }
  };
  const bool is_centered = edge == alTop || edge == alBottom;
  const int to_middle = (is_centered ? picture.Y / size.Y : picture.X / size.X) / 2;
  TDispSize marker{
      .Rect = place(0, 0), .Text = text, .AnnotType = atDirection, .AnnotLocation = edge};
  for (int step = 0; step < to_middle + kMostAlong; ++step) {
    const TRect free = step < to_middle ? place(step, 0) : place(0, step - to_middle + 1);
    if (!texts.DoesTextCollide(
            {free.Left - kBeside, free.Top, free.Right + kBeside, free.Bottom})) {
      marker.Rect = free;
      break;
    }
  }
  if (is_centered) marker.Just = TextAlignment::Center;
  if (edge == alRight) marker.Just = TextAlignment::Right;
  texts.Add(std::move(marker));
}

}  // namespace

void PlaceDirections(const PatientDirections& directions, TZRPresentationAlignment image_alignment,
                     TAnnotationCalc& texts) {
  PlaceMarker(directions.Top, alTop, texts);
  if (image_alignment != plLeftJustify) PlaceMarker(directions.Left, alLeft, texts);
  if (image_alignment != plRightJustify) PlaceMarker(directions.Right, alRight, texts);
  PlaceMarker(directions.Bottom, alBottom, texts);
}

PatientDirections ShownDirections(const TZRImagePlane& plane, int frame,
                                  const Presentation& presentation) {
  const double angle = presentation.RotationAngle * std::numbers::pi / 180;
  const float cosine = std::cos(angle), sine = std::sin(angle);
  TAffineMatrix matrix{cosine, -sine, sine, cosine, 0, 0};
  if (presentation.HFlip) matrix = MultiplyMatrix(matrix, {-1, 0, 0, 1, 0, 0});
  return plane.GetPatientOrientationAnnotation(matrix, frame);
}

std::optional<TRulerInfo> PlaceRuler(double pixels_by_centimeter, bool is_left,
                                     TAnnotationCalc& texts) {
  constexpr int kThickness = 10, kFromEdge = 20, kGap = 5;
  const TPoint picture = texts.Picture();
  const TRect& region = texts.AnnotationRegion();
  if (!(pixels_by_centimeter >= 1 && pixels_by_centimeter < picture.Y)) return {};

  const int inset = static_cast<int>(0.92 * picture.X);
  int x = is_left ? picture.X - inset : inset;
  if (is_left && x - kBeside < region.Left) x = region.Left + kFromEdge;
  if (!is_left && x + kBeside > region.Right) x = region.Right - kFromEdge;

  const auto round_up = [](double number) {
    constexpr double kError = 1e-6;  // of the scale: 9.0000000001 is 9
    return static_cast<int>(std::ceil(number - kError));
  };

  for (const double share : {0.3, 0.2, 0.1}) {
    const int count = round_up(std::trunc(picture.Y * share) / pixels_by_centimeter);
    if (count == 0) break;
    const int length = round_up(count * pixels_by_centimeter);
    const std::string label = std::to_string(count) + " cm";
    const TPoint size = texts.Measure(label);
    for (const int lower : {0, 2 * size.Y}) {
      const int top = (picture.Y - length) / 2 + lower;
      const TRect band = Moved({kThickness, length}, is_left ? x : x - kThickness, top);
      const TRect around{band.Left - kBeside, band.Top - kBeside, band.Right + kBeside,
                         band.Bottom + kBeside};
      const TRect below = Moved(size, x - size.X / 2, band.Bottom + kGap);
      if (below.Left < 0 || below.Right + kGap >= picture.X || below.Bottom + kGap >= picture.Y ||
          texts.DoesTextCollide(around) || texts.DoesTextCollide(below)) {
        continue;
      }
      texts.Reserve(band);
      texts.Reserve(below);
      return TRulerInfo{
          band, share, {below, label, TextAlignment::Left, atOther, alBottomRight}, is_left, count};
    }
  }
  return {};
}

void DrawRuler(Canvas& canvas, const TRulerInfo& ruler, const TextFont& font, std::uint32_t color) {
  DrawTexts(canvas, {&ruler.TextAnnotation, 1}, font, color);
  constexpr int kTick = 5, kLongTick = 10;
  const Stroke stroke{.Color = color, .Width = 1};
  const TFloat64Rect band = ruler.Rect;
  const double x = ruler.IsLeft ? band.Left + 0.5 : band.Right - 0.5;
  canvas.Polyline(std::array<TFloat64Point, 2>{{{x, band.Top}, {x, band.Bottom}}}, stroke);
  for (int i = 0; i <= ruler.Centimeters; ++i) {
    const bool is_long = ruler.Centimeters > 5 && i % 5 == 0;
    const int tick = is_long ? kLongTick : kTick;
    const double y =
        std::rint(band.Top + (band.Bottom - 1 - band.Top) * i / ruler.Centimeters) + 0.5;
    canvas.Polyline(std::array<TFloat64Point, 2>{{{x, y}, {ruler.IsLeft ? x + tick : x - tick, y}}},
                    stroke);
  }
}

double PixelsByCentimeter(const TZRSpatialCoordinator& coordinator, const Float64Pair& spacing) {
  const TFloat64Point down =
      coordinator.ControlToImage({0, 1}) - coordinator.ControlToImage({0, 0});
  const double mm = std::hypot(down.X * spacing.Column, down.Y * spacing.Row);
  return spacing.Column > 0 && spacing.Row > 0 && mm > 0 ? 10 / mm : 0;
}

}  // namespace station
