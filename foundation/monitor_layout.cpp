#include "foundation/monitor_layout.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "foundation/geometry.h"
#include "foundation/log.h"

namespace station {

namespace {

void AppendParts(const TRect& whole, int count, std::vector<TRect>& parts) {
  const double width = static_cast<double>(whole.Width()) / count;
  const auto edge = [&](int part) {
    return static_cast<std::int32_t>(std::lrint(whole.Left + part * width));
  };
  for (int part = 0; part < count; ++part) {
    parts.push_back({edge(part), whole.Top, edge(part + 1), whole.Bottom});
  }
}

bool Contains(const TRect& outer, const TRect& inner) {
  return outer.Left <= inner.Left && inner.Right <= outer.Right && outer.Top <= inner.Top &&
         inner.Bottom <= outer.Bottom;
}

std::int32_t Largest(const std::vector<TRect>& rects, std::int32_t (TRect::*length)() const) {
  std::int32_t largest = 0;
  for (const TRect& rect : rects) largest = std::max(largest, (rect.*length)());
  return largest;
}

// From a corner to the nearest vertical and horizontal edge lines of the monitor.
int Distance(const TRect& rect, const TRect& monitor, TZRCornerType corner) {
  const auto nearest = [](std::int64_t place, std::int64_t first, std::int64_t last) {
    return static_cast<double>(std::min(std::abs(place - first), std::abs(place - last)));
  };
  const bool is_right = corner == ctTopRight || corner == ctBottomRight;
  const bool is_bottom = corner == ctBottomLeft || corner == ctBottomRight;
  const double x = nearest(is_right ? rect.Right : rect.Left, monitor.Left, monitor.Right);
  const double y = nearest(is_bottom ? rect.Bottom : rect.Top, monitor.Top, monitor.Bottom);
  return static_cast<int>(std::lrint(std::hypot(x, y)));
}

// Nothing when they don't even touch.
std::optional<std::int64_t> CommonArea(const TRect& a, const TRect& b) {
  const std::int64_t width = std::int64_t{std::min(a.Right, b.Right)} - std::max(a.Left, b.Left);
  const std::int64_t height = std::int64_t{std::min(a.Bottom, b.Bottom)} - std::max(a.Top, b.Top);
  if (width < 0 || height < 0) return std::nullopt;
  return width * height;
}

// How far the span from `first` to `last` has to move into that from `least` to `most`; one that is
// too long keeps its beginning inside.
std::int32_t Displacement(std::int32_t first, std::int32_t last, std::int32_t least,
                          std::int32_t most) {
  if (first < least) return least - first;
  if (last > most) return std::max(most - last, least - first);
  return 0;
}

}  // namespace

MonitorLayout::MonitorLayout(std::vector<TMonitor> monitors) : monitors_(std::move(monitors)) {
  SetMonitorSplits({});
}

void MonitorLayout::SetMonitorSplits(std::span<const int> splits) {
  x_edges_.clear();
  part_bounds_.clear();
  part_work_areas_.clear();
  for (std::size_t i = 0; i < monitors_.size(); ++i) {
    const int count = i < splits.size() ? std::max(splits[i], 0) + 1 : 1;
    const TRect& whole = monitors_[i].Bounds;
    for (std::int64_t part = 0; part <= count; ++part) {
      x_edges_.insert(
          static_cast<std::int32_t>((whole.Left * (count - part) + whole.Right * part) / count));
    }
    AppendParts(whole, count, part_bounds_);
    AppendParts(monitors_[i].WorkArea, count, part_work_areas_);
  }
}

std::optional<TRect> MonitorLayout::GetMonitorSplitRectAtCursor(TPoint cursor) const {
  std::optional<TRect> found;
  for (const TRect& part : part_bounds_) {
    if (PtInRectTolerance(cursor, part, 0)) found = part;
  }
  return found;
}

std::optional<TRect> MonitorLayout::FindMonitorSplitWorkArea(const TRect& rect) const {
  for (const TRect& part : part_work_areas_) {
    if (Contains(part, rect)) return part;
  }
  for (const TRect& part : part_work_areas_) {
    if (Contains(rect, part)) return part;
  }
  return std::nullopt;
}

std::int32_t MonitorLayout::GetLargestMonitorWidth() const {
  return Largest(part_work_areas_, &TRect::Width);
}

std::int32_t MonitorLayout::GetLargestMonitorHeight() const {
  return Largest(part_work_areas_, &TRect::Height);
}

std::vector<std::int32_t> MonitorLayout::XEdges() const {
  return {x_edges_.begin(), x_edges_.end()};
}

std::vector<std::int32_t> MonitorLayout::YEdges() const {
  std::set<std::int32_t> edges;
  for (const TMonitor& monitor : monitors_)
    edges.insert({monitor.Bounds.Top, monitor.Bounds.Bottom});
  return {edges.begin(), edges.end()};
}

TZRFormLocationCalculator::TZRFormLocationCalculator(std::vector<TRect> monitors)
    : monitors_(std::move(monitors)) {}

std::optional<std::int64_t> TZRFormLocationCalculator::IsRectPartlyOnMonitor(const TRect& rect,
                                                                             int monitor) const {
  return CommonArea(rect, monitors_.at(monitor));
}

int TZRFormLocationCalculator::GetDistanceBetweenRectAndMonitor(const TRect& rect, int monitor,
                                                                TZRCornerType corner) const {
  return Distance(rect, monitors_.at(monitor), corner);
}

bool TZRFormLocationCalculator::IsRectOnDesktop(const TRect& rect, int threshold) const {
  return std::ranges::any_of(monitors_, [&](const TRect& monitor) {
    return rect.Left <= monitor.Right - threshold && rect.Top <= monitor.Bottom - threshold &&
           rect.Right >= monitor.Left + threshold && rect.Bottom >= monitor.Top + threshold;
  });
}

TPoint TZRFormLocationCalculator::GetDisplacementToBringRectOnDesktop(const TRect& rect,
                                                                      int threshold) const {
  if (monitors_.empty()) return {};
  // Small windows can't show as much as the threshold.
  const bool is_whole =
      std::ranges::any_of(monitors_, [&](const TRect& monitor) { return Contains(monitor, rect); });
  if (is_whole || IsRectOnDesktop(rect, threshold)) {
    LogMsg(
        "TZRFormLocationCalculator.GetDisplacementToBringRectOnDesktop - Form is on valid "
        "location");
    return {};
  }
  const TRect& monitor = NearestMonitor(rect);
  return {Displacement(rect.Left, rect.Right, monitor.Left, monitor.Right),
          Displacement(rect.Top, rect.Bottom, monitor.Top, monitor.Bottom)};
}

TRect TZRFormLocationCalculator::GetRelocatedRectToFullyDisplayOnScreen(const TRect& rect) const {
  constexpr int kEnoughToReach = 200;
  const auto log = [](std::string_view step, std::string_view name, const TRect& r) {
    LogMsg(fmt::format(
        "TZRFormLocationCalculator.GetRelocatedRectToFullyDisplayOnScreen - {0} {1}.Left={2}, "
        "{1}.Top={3}, {1}.Right={4}, {1}.Bottom={5}",
        step, name, r.Left, r.Top, r.Right, r.Bottom));
  };
  log("Start", "ARect", rect);
  TRect relocated = rect;
  OffsetRectByPoint(relocated, GetDisplacementToBringRectOnDesktop(rect, kEnoughToReach));
  log("End", "Result", relocated);
  return relocated;
}

const TRect& TZRFormLocationCalculator::NearestMonitor(const TRect& rect) const {
  return *std::ranges::min_element(monitors_, {}, [&](const TRect& monitor) {
    return std::pair(Distance(rect, monitor, ctTopLeft), -CommonArea(rect, monitor).value_or(-1));
  });
}

std::string RectToStr(const TRect& rect) {
  return fmt::format("Left={}, Top={}, Width={}, Height={}", rect.Left, rect.Top, rect.Width(),
                     rect.Height());
}

}  // namespace station
