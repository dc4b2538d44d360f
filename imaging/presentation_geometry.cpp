#include "imaging/presentation_geometry.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace station {
namespace {

int Round(double value) {
  return static_cast<int>(std::lrint(value));
}

double Extent(double first, double last) {
  return last - first + 1;
}

// Of an area that lies askew, from the middle of the first pixel to that of the last one.
double ExtentAskew(double first, double last) {
  return std::max(last - first, 1.0);
}

int NormalizedAngle(int angle) {
  return ((angle % 360) + 360) % 360;
}

// Room that the area leaves before the picture, of `slack` pixels in all.
double Justified(double slack, TZRPresentationAlignment alignment, TZRPresentationAlignment begin,
                 TZRPresentationAlignment end) {
  if (alignment == begin) return 0;
  return alignment == end ? slack : slack / 2;
}

// How far that moves the picture out of the middle.
TFloat64Point WayFromMiddle(double slack_across, double slack_down,
                            TZRPresentationAlignment alignment) {
  return {Justified(slack_across, alignment, plLeftJustify, plRightJustify) - slack_across / 2,
          Justified(slack_down, alignment, plTopJustify, plBottomJustify) - slack_down / 2};
}

// The largest scale at which `width` by `height` image pixels fit into the output.
void FitScale(PresentationGeometry& geometry, double width, double height, double aspect,
              const OutputArea& output) {
  geometry.ScaleX = output.Width / width;
  geometry.ScaleY = output.Height / height;
  if (output.ScaleToDestArea) return;
  if (geometry.ScaleY > geometry.ScaleX * aspect) {
    geometry.ScaleY = geometry.ScaleX * aspect;
  } else {
    geometry.ScaleX = geometry.ScaleY / aspect;
  }
}

// One axis: the visible part of [first, last] in an image of `size` pixels, and its place in an
// output of `room` pixels where the area begins at `offset`.
struct Span {
  int source_begin, source_end, target_begin, target_end;
};

// The outermost pixels may be seen in part, and then reach beyond the output.
Span Place(double first, double last, int size, double scale, double offset, int room) {
  constexpr double kRounding = 1e-6;
  const double slack = room - Extent(first, last) * scale;
  if (slack < scale) {  // no black line stands where a part of the next pixel finds room
    first -= offset / scale;
    last += (slack - offset) / scale;
    offset = 0;
  }
  const auto clamp = [size](double edge) { return std::clamp(edge, 0.0, double(size)); };
  Span span;
  span.source_begin = static_cast<int>(std::floor(clamp(first + kRounding)));
  span.source_end = static_cast<int>(std::ceil(clamp(last + 1 - kRounding)));
  const auto place = [&](int edge) {
    constexpr double kFarAway = 1 << 30;
    return Round(std::clamp(offset + (edge - first) * scale, -kFarAway, kFarAway));
  };
  span.target_begin = place(span.source_begin);
  // Even a strip of a few rows leaves a line.
  span.target_end = std::max(place(span.source_end),
                             span.target_begin + (span.source_end > span.source_begin ? 1 : 0));
  return span;
}

// What can go at the ends of an area's side while the image stays where it is.
TFloat64Point SpareRoom(double first, double last, int size, TZRPresentationAlignment alignment,
                        TZRPresentationAlignment begin, TZRPresentationAlignment end) {
  constexpr double kFewest = 8;  // pixels that an area must have
  const double most = std::max(last - first - kFewest, 0.0);
  const double before = std::clamp(-first, 0.0, most);
  const double after = std::clamp(last - (size - 1), 0.0, most);
  if (alignment == begin) return {0, after};
  if (alignment == end) return {before, 0};
  return {std::min(before, after), std::min(before, after)};
}

// An area that is shown as large as the rectangle of a warped output would fill all of it. Its
// shape doesn't matter, since a warped picture also shows what lies around.
TFloat64Rect UnwarpArea(const PresentationGeometry& geometry, const TFloat64Rect& output) {
  const auto& [x, y] = geometry.Warp;
  const double width = geometry.Destination.Width(), height = geometry.Destination.Height();
  const double zoom =
      std::min(width / (output.Right - output.Left), height / (output.Bottom - output.Top));
  const double shown = std::min(width, height);
  const TFloat64Point way = WayFromMiddle(width - shown, height - shown, geometry.Alignment);
  const double across = (output.Left + output.Right) / 2 + way.X / zoom - x[2];
  const double down = (output.Top + output.Bottom) / 2 + way.Y / zoom - y[2];
  const double determinant = x[0] * y[1] - x[1] * y[0];
  const double center_x = (across * y[1] - down * x[1]) / determinant;
  const double center_y = (down * x[0] - across * y[0]) / determinant;

  const double side = shown / zoom / 2;  // half of it, in pixels of the output
  const double half_width = side / (std::abs(x[0]) + std::abs(y[0]));
  const double half_height = side / (std::abs(x[1]) + std::abs(y[1]));
  return {center_x - half_width, center_y - half_height, center_x + half_width,
          center_y + half_height};
}

}  // namespace

TFloat64Point ImageScale(const PresentationGeometry& geometry) {
  const auto& [x, y] = geometry.Warp;
  if (geometry.IsWarped) return {std::hypot(x[0], y[0]), std::hypot(x[1], y[1])};
  const bool lies = geometry.QuarterTurns % 2 == 1;
  return lies ? TFloat64Point(geometry.ScaleY, geometry.ScaleX)
              : TFloat64Point(geometry.ScaleX, geometry.ScaleY);
}

TFloat64Rect OutputToImage(const PresentationGeometry& geometry, int columns, int rows,
                           const TFloat64Rect& output) {
  if (geometry.IsWarped) return UnwarpArea(geometry, output);
  const TRect& source = geometry.Source;
  const TRect& target = geometry.Destination;
  const TFloat64Rect turned(source.Left + (output.Left - target.Left) / geometry.ScaleX,
                            source.Top + (output.Top - target.Top) / geometry.ScaleY,
                            source.Left + (output.Right - target.Left) / geometry.ScaleX - 1,
                            source.Top + (output.Bottom - target.Top) / geometry.ScaleY - 1);
  return UnturnArea(turned, columns, rows, geometry.QuarterTurns, geometry.HFlip);
}

TFloat64Rect TrimToImage(const TFloat64Rect& area, int columns, int rows,
                         const PresentationGeometry& geometry, TZRPresentationAlignment alignment) {
  TFloat64Rect seen = TurnArea(area, columns, rows, geometry.QuarterTurns, geometry.HFlip);
  const bool lies = geometry.QuarterTurns % 2 == 1;
  const TFloat64Point across = SpareRoom(seen.Left, seen.Right, lies ? rows : columns, alignment,
                                         plLeftJustify, plRightJustify);
  const TFloat64Point down = SpareRoom(seen.Top, seen.Bottom, lies ? columns : rows, alignment,
                                       plTopJustify, plBottomJustify);
  const double width = Extent(seen.Left, seen.Right), height = Extent(seen.Top, seen.Bottom);
  const double spare_width = (across.X + across.Y) / width;
  const double spare_height = (down.X + down.Y) / height;
  if (spare_width == 0 && spare_height == 0) {
    // The shorter side keeps the scale, in whole pixels. The longer one may end within a pixel.
    constexpr double kRounding = 1e-6;
    const double shorter = std::min(width, height), more = std::rint(shorter) / shorter;
    const double across_more = (std::floor(width * more + kRounding) - width) / 2;
    const double down_more = (std::floor(height * more + kRounding) - height) / 2;
    seen = {seen.Left - across_more, seen.Top - down_more, seen.Right + across_more,
            seen.Bottom + down_more};
  } else if (spare_width > spare_height) {
    seen.Left += across.X;
    seen.Right -= across.Y;
  } else {
    seen.Top += down.X;
    seen.Bottom -= down.Y;
  }
  return UnturnArea(seen, columns, rows, geometry.QuarterTurns, geometry.HFlip);
}

TPoint NativeSize(int columns, int rows, const Presentation& presentation) {
  if (NormalizedAngle(presentation.RotationAngle) % 180 == 90) std::swap(columns, rows);
  return {columns, rows};
}

PresentationGeometry ComputeGeometry(int columns, int rows, const Presentation& presentation,
                                     const OutputArea& output) {
  if (columns < 1 || rows < 1 || output.Width < 1 || output.Height < 1) {
    throw std::invalid_argument("Nothing to show, or no room for it");
  }
  const int angle = NormalizedAngle(presentation.RotationAngle);
  PresentationGeometry geometry;
  geometry.QuarterTurns = angle % 90 == 0 ? angle / 90 : 0;
  geometry.HFlip = presentation.HFlip;
  geometry.IsWarped = angle % 90 != 0;

  TFloat64Rect area =
      presentation.DisplayedArea.value_or(TFloat64Rect(0, 0, columns - 1.0, rows - 1.0));
  if (!(area.Right >= area.Left && area.Bottom >= area.Top)) {
    throw std::invalid_argument("The displayed area is empty");
  }

  if (geometry.IsWarped) {
    // The turned area's bounding box has to fit.
    const double turn = angle * std::acos(-1.0) / 180;
    const double mirror = presentation.HFlip ? -1 : 1;
    const double width = ExtentAskew(area.Left, area.Right);
    const double height = ExtentAskew(area.Top, area.Bottom) * presentation.AspectRatio;
    const double cosine = std::cos(turn), sine = std::sin(turn);
    const double across = std::abs(width * cosine) + std::abs(height * sine);
    const double down = std::abs(width * sine) + std::abs(height * cosine);
    FitScale(geometry, across, down, 1, output);
    const double center_x = (area.Left + area.Right) / 2, center_y = (area.Top + area.Bottom) / 2;
    geometry.Warp[0] = {mirror * cosine * geometry.ScaleX,
                        -mirror * sine * presentation.AspectRatio * geometry.ScaleX, 0};
    geometry.Warp[1] = {sine * geometry.ScaleY, cosine * presentation.AspectRatio * geometry.ScaleY,
                        0};
    geometry.Alignment = output.Alignment;
    const TFloat64Point way =
        WayFromMiddle(output.Width - across * geometry.ScaleX,
                      output.Height - down * geometry.ScaleY, output.Alignment);
    const double middle[] = {(output.Width - 1) / 2.0 + way.X, (output.Height - 1) / 2.0 + way.Y};
    for (int i = 0; i < 2; ++i) {
      auto& row = geometry.Warp[i];
      row[2] = middle[i] - row[0] * center_x - row[1] * center_y;
    }
    geometry.Source = {0, 0, columns, rows};
    geometry.Destination = {0, 0, output.Width, output.Height};
    return geometry;
  }

  area = TurnArea(area, columns, rows, geometry.QuarterTurns, geometry.HFlip);
  double aspect = presentation.AspectRatio > 0 ? presentation.AspectRatio : 1;
  if (geometry.QuarterTurns % 2 == 1) {
    std::swap(columns, rows);
    aspect = 1 / aspect;
  }
  const double width = Extent(area.Left, area.Right), height = Extent(area.Top, area.Bottom);
  FitScale(geometry, width, height, aspect, output);

  const double left = Justified(output.Width - width * geometry.ScaleX, output.Alignment,
                                plLeftJustify, plRightJustify);
  const double top = Justified(output.Height - height * geometry.ScaleY, output.Alignment,
                               plTopJustify, plBottomJustify);
  const Span x = Place(area.Left, area.Right, columns, geometry.ScaleX, left, output.Width);
  const Span y = Place(area.Top, area.Bottom, rows, geometry.ScaleY, top, output.Height);
  geometry.Source = {x.source_begin, y.source_begin, x.source_end, y.source_end};
  geometry.Destination = {x.target_begin, y.target_begin, x.target_end, y.target_end};
  return geometry;
}

}  // namespace station
