#pragma once

#include "foundation/monitor_layout.h"

class QRect;
class QWidget;

namespace station {

// Return the monitors that the program has right now. Ask again when they change.
MonitorLayout CurrentMonitors();
TZRFormLocationCalculator CurrentLocations();

// Returns the bounds to which an enlarged window goes back, on the monitor where it is now. It may
// have been moved there from the one on which they are.
QRect MovedToMonitorOf(const QWidget& window, const QRect& normal);

TRect ToTRect(const QRect& rect);
QRect ToQRect(const TRect& rect);

}  // namespace station
