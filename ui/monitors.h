#pragma once

#include "foundation/monitor_layout.h"

class QRect;
class QWidget;

namespace station {

// Return the monitors that the program has right now. Ask again when they change.
MonitorLayout CurrentMonitors();
TZRFormLocationCalculator CurrentLocations();

// Returns the place to which an enlarged window goes back, on the monitor where it is now. Qt has
// it on the one from which the window was moved.
QRect NormalGeometryOnMonitor(const QWidget& window);

TRect ToTRect(const QRect& rect);
QRect ToQRect(const TRect& rect);

}  // namespace station
