#pragma once

#include "foundation/monitor_layout.h"

class QRect;

namespace station {

// The monitors that the program has right now.
MonitorLayout CurrentMonitors();
TZRFormLocationCalculator CurrentLocations();

TRect ToTRect(const QRect& rect);
QRect ToQRect(const TRect& rect);

}  // namespace station
