#include "foundation/config/drawing_settings.h"

#include <cmath>
#include <stdexcept>
#include <utility>

#include "foundation/log.h"
#include "foundation/monitor_layout.h"

namespace station {

void TConfigDrawing::SetupMonitors(std::vector<TRect> monitors, bool is_remote_session) {
  LogMsgFmt("TConfigDrawing.SetupMonitors - MonitorCount %d", monitors.size());
  const MutexLock lock(mutex_);
  monitors_ = std::move(monitors);
  is_remote_session_ = is_remote_session;
  while (setup_.size() < monitors_.size()) {
    setup_.emplace_back(seeded_key, setup_.empty() ? "" : std::to_string(setup_.size()));
  }
  for (std::size_t i = 0; i < monitors_.size(); ++i) {
    LogMsgFmt("TConfigDrawing.SetupMonitors: Monitor Bounds %d=%s", i,
              RectToStr(setup_[i].Bounds.GetValue()));
  }
}

int TConfigDrawing::MonitorCount() const {
  const MutexLock lock(mutex_);
  return monitors_.size();
}

TMonitorSetupRecord& TConfigDrawing::GetMonitorSetup(int index) {
  const MutexLock lock(mutex_);
  if (index < 0 || index >= std::ssize(monitors_)) {
    throw std::out_of_range("MonitorSetup[" + std::to_string(index) + "] out of range");
  }
  return setup_[index];
}

double TConfigDrawing::GetPixelSpacingX(int monitor) const {
  return GetPixelSpacing(monitor, "GetPixelSpacingX", &TRect::Width, &TMonitorSetupRecord::Width);
}

double TConfigDrawing::GetPixelSpacingY(int monitor) const {
  return GetPixelSpacing(monitor, "GetPixelSpacingY", &TRect::Height, &TMonitorSetupRecord::Height);
}

std::vector<TMonitorPhysicalSize> TConfigDrawing::PhysicalSizes() const {
  constexpr double kMillimetersPerInch = 25.4;
  const MutexLock lock(mutex_);
  std::vector<TMonitorPhysicalSize> sizes(is_remote_session_ ? 0 : monitors_.size());
  for (std::size_t i = 0; i < sizes.size(); ++i) {
    TMonitorPhysicalSize& size = sizes[i];
    size.WidthInches = setup_[i].Width.GetValue() / kMillimetersPerInch;
    size.HeightInches = setup_[i].Height.GetValue() / kMillimetersPerInch;
    if (size.WidthInches > 0 && size.HeightInches > 0) {
      size.DPI = std::lrint(monitors_[i].Width() / size.WidthInches);
    }
  }
  return sizes;
}

double TConfigDrawing::GetPixelSpacing(int monitor, const char* operation,
                                       std::int32_t (TRect::*pixels)() const,
                                       IZRDouble TMonitorSetupRecord::*millimetres) const {
  constexpr double kLeastSpacing = 0.002351851851851852;  // Anything below is no real monitor.
  const MutexLock lock(mutex_);
  if (monitor < 0 || monitor >= std::ssize(monitors_)) {
    LogMsgFmt("TConfigDrawing.%s - Invalid MIndex %d, Length %d", operation, monitor,
              monitors_.size());
    return 0;
  }
  const std::int32_t count = (monitors_[monitor].*pixels)();
  if (count == 0) return 0;
  const double spacing = (setup_[monitor].*millimetres).GetValue() / count;
  return spacing < kLeastSpacing ? 0 : spacing;
}

}  // namespace station
