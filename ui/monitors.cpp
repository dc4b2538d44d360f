#include "ui/monitors.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWidget>
#include <utility>

#include "ui/form_globals.h"

namespace station {

namespace {

std::vector<int> monitor_splits;

}  // namespace

void SetMonitorSplits(std::vector<int> Splits) {
  monitor_splits = std::move(Splits);
}

MonitorLayout CurrentMonitors() {
  std::vector<TMonitor> monitors;
  for (const QScreen* screen : QGuiApplication::screens())
    monitors.push_back({ToTRect(screen->geometry()), ToTRect(screen->availableGeometry())});
  MonitorLayout layout(std::move(monitors));
  layout.SetMonitorSplits(monitor_splits);
  return layout;
}

TZRFormLocationCalculator CurrentLocations() {
  std::vector<TRect> bounds;
  for (const QScreen* screen : QGuiApplication::screens())
    bounds.push_back(ToTRect(screen->geometry()));
  return TZRFormLocationCalculator(std::move(bounds));
}

QRect MovedToMonitorOf(const QWidget& window, const QRect& normal) {
  const QScreen* former = QGuiApplication::screenAt(normal.center());
  if (!former) return normal;
  return normal.translated(window.screen()->geometry().topLeft() - former->geometry().topLeft());
}

TRect ToTRect(const QRect& rect) {
  return {rect.x(), rect.y(), rect.x() + rect.width(), rect.y() + rect.height()};
}

QRect ToQRect(const TRect& rect) {
  return {rect.Left, rect.Top, rect.Width(), rect.Height()};
}

}  // namespace station
