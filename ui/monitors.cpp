#include "ui/monitors.h"

#include <QGuiApplication>
#include <QScreen>

namespace station {

MonitorLayout CurrentMonitors() {
  std::vector<TMonitor> monitors;
  for (const QScreen* screen : QGuiApplication::screens())
    monitors.push_back({ToTRect(screen->geometry()), ToTRect(screen->availableGeometry())});
  return MonitorLayout(std::move(monitors));
}

TZRFormLocationCalculator CurrentLocations() {
  std::vector<TRect> bounds;
  for (const QScreen* screen : QGuiApplication::screens())
    bounds.push_back(ToTRect(screen->geometry()));
  return TZRFormLocationCalculator(std::move(bounds));
}

TRect ToTRect(const QRect& rect) {
  return {rect.x(), rect.y(), rect.x() + rect.width(), rect.y() + rect.height()};
}

QRect ToQRect(const TRect& rect) {
  return {rect.Left, rect.Top, rect.Width(), rect.Height()};
}

}  // namespace station
