#pragma once

#include "foundation/monitor_layout.h"

class QRect;

namespace station {

// Return the monitors that the program has right now. Ask again when they change.
MonitorLayout CurrentMonitors();
TZRFormLocationCalculator CurrentLocations();

TRect ToTRect(const QRect& rect);
QRect ToQRect(const TRect& rect);

}  // namespace station
