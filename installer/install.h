#pragma once

#include <filesystem>
#include <functional>

namespace station {

// In the folder of the installed station: locked while a program changes or uses what is there.
inline constexpr const char* kViewerLock = "Viewer.lck";

// Unpacks the station's cabinets, which lie in the folder `disc`, into the folder `target`, several
// at the same time. What an earlier disc has left there goes away, since it may be another
// patient's. Where two cabinets hold a file of the same name, the later one's counts.
//
// Reports the share that is done, 0 to 1, on any thread but never on two at once. Throws
// std::runtime_error with a text for the patient; the next run completes what is there.
void InstallStation(const std::filesystem::path& disc, const std::filesystem::path& target,
                    const std::function<void(double)>& report_progress);

}  // namespace station
