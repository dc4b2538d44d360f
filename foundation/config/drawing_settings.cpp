#include "foundation/config/drawing_settings.h"

#include <cmath>
#include <stdexcept>

#include "foundation/log.h"

namespace station {

void TConfigDrawing::SetupMonitors(Desktop& desktop) {
  const std::vector<TMonitor> monitors = desktop.Monitors();
  LogMsgFmt("TConfigDrawing.SetupMonitors - MonitorCount %d", monitors.size());
  {
    std::lock_guard lock(mutex_);
    monitors_ = monitors;
    while (setup_.size() < monitors.size()) {
      setup_.emplace_back(seeded_key, setup_.empty() ? "" : std::to_string(setup_.size()));
    }
  }
  desktop.SetMonitorSplits(std::vector<int>(monitors.size(), 0));

  std::vector<TMonitorPhysicalSize> sizes;
  for (std::size_t i = 0; i < monitors.size(); ++i) {
    constexpr double kMillimetresPerInch = 25.4;
    const TMonitorSetupRecord& setup = GetMonitorSetup(i);
    const TRect bounds = setup.Bounds.GetValue();
    LogMsgFmt(
        "TConfigDrawing.SetupMonitors: Monitor Bounds %d=Left=%d, Top=%d, Width=%d, Height=%d", i,
        bounds.Left, bounds.Top, bounds.Width(), bounds.Height());
    TMonitorPhysicalSize size{.Handle = monitors[i].Handle,
                              .WidthInches = setup.Width.GetValue() / kMillimetresPerInch,
                              .HeightInches = setup.Height.GetValue() / kMillimetresPerInch};
    if (size.WidthInches > 0 && size.HeightInches > 0) {
      size.DPI = std::lrint(monitors[i].Bounds.Width() / size.WidthInches);
    }
    sizes.push_back(size);
  }
  // The pixels of a remote session are not those of the monitors here.
  if (desktop.IsRemoteSession()) sizes.clear();
  desktop.SetPhysicalSizes(std::move(sizes));
}

int TConfigDrawing::MonitorCount() const {
  std::lock_guard lock(mutex_);
  return monitors_.size();
}

TMonitorSetupRecord& TConfigDrawing::GetMonitorSetup(int index) {
  std::lock_guard lock(mutex_);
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

double TConfigDrawing::GetPixelSpacing(int monitor, const char* operation,
                                       std::int32_t (TRect::*pixels)() const,
                                       IZRDouble TMonitorSetupRecord::*millimetres) const {
  constexpr double kLeastSpacing = 0.002351851851851852;  // Anything below is no real monitor.
  std::lock_guard lock(mutex_);
  if (monitor < 0 || monitor >= std::ssize(monitors_)) {
    LogMsgFmt("TConfigDrawing.%s - Invalid MIndex %d, Length %d", operation, monitor,
              monitors_.size());
    return 0;
  }
  const std::int32_t count = (monitors_[monitor].Bounds.*pixels)();
  if (count == 0) return 0;
  const double spacing = (setup_[monitor].*millimetres).GetValue() / count;
  return spacing < kLeastSpacing ? 0 : spacing;
}

}  // namespace station
