#include "imaging/picture/picture_icons.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "foundation/config/config_main.h"
#include "foundation/config/drawing_settings.h"
#include "foundation/geometry.h"

namespace station {
namespace {

// Lines on a square of 16 by 16.
constexpr double kGrid = 16;
using Lines = std::vector<TFloat64PointArray>;

const TFloat64PointArray kBox{{2, 2}, {14, 2}, {14, 14}, {2, 14}, {2, 2}};
const Lines kUnselected{kBox};
const Lines kSelected{kBox, {{4, 8}, {7, 11}, {12, 5}}};
const Lines kSelectedAll{kBox, {{4, 6}, {7, 9}, {12, 3}}, {{4, 10}, {7, 13}, {12, 7}}};
const Lines kLock{{{3, 7}, {13, 7}, {13, 14}, {3, 14}, {3, 7}}, {{5, 7}, {5, 3}, {11, 3}, {11, 7}}};
const Lines kKey{
    {{2, 5}, {7, 5}, {7, 11}, {2, 11}, {2, 5}}, {{7, 8}, {14, 8}, {14, 12}}, {{11, 8}, {11, 11}}};

struct Icon {
  const Lines* Drawing;
  TRect Rect;
};

const Lines& SelectionDrawing(const PictureIcons& icons) {
  if (icons.SelectAll) return kSelectedAll;
  return icons.Selected ? kSelected : kUnselected;
}

// Side by side from the edge.
std::vector<Icon> PlaceIcons(const PictureIcons& icons, double zoom, bool is_right,
                             TPoint picture) {
  std::vector<Icon> placed;
  int used = 0;
  const auto add = [&](bool is_wanted, const Lines& drawing, double natural) {
    const int size = static_cast<int>(std::lrint(natural * zoom));
    if (!is_wanted || size < 1) return;
    const int left = is_right ? picture.X - used - size : used;
    placed.push_back({&drawing, {left, 0, left + size, size}});
    used += size;
  };
  add(icons.Locked, kLock, kGrid);
  const double percent = Configuration().Drawing().SelectionBoxSizePercentageOnToolIcon.GetValue();
  add(true, SelectionDrawing(icons), icons.ToolIconWidth * percent / 100);
  add(icons.KeyImage, kKey, kGrid);
  return placed;
}

}  // namespace

TRect SelectionIcon(const PictureIcons& icons, double zoom, bool is_right, TPoint picture) {
  for (const Icon& icon : PlaceIcons(icons, zoom, is_right, picture)) {
    if (icon.Drawing == &SelectionDrawing(icons)) return icon.Rect;
  }
  return {};
}

void DrawIcons(Canvas& canvas, const PictureIcons& icons, double zoom, bool is_right,
               TAnnotationCalc& texts) {
  const std::vector<Icon> placed = PlaceIcons(icons, zoom, is_right, texts.Picture());
  if (placed.empty()) return;
  for (const auto& [drawing, rect] : placed) {
    for (TFloat64PointArray line : *drawing) {
      for (TFloat64Point& point : line) {
        point = TFloat64Rect(rect).TopLeft() + point * (rect.Width() / kGrid);
      }
      canvas.Polyline(line, {.Width = std::max(1.0, rect.Width() / kGrid)});
    }
  }
  TRect room = texts.Room();
  const TRect& last = placed.back().Rect;
  if (room.Width() < room.Height()) {
    room.Top += placed.front().Rect.Height();
  } else if (is_right) {
    room.Right = last.Left;
  } else {
    room.Left = last.Right;
  }
  texts.SetRoom(room);
}

}  // namespace station
