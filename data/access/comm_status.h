#pragma once

#include "data/access/client_dataset.h"
#include "platform/exported.h"

namespace station {

// What programs that speak for the station on the network note of the queue entry at which they are
// at work: the current row of "TransmitProvider", "RequestProvider" and the like.

inline constexpr int kCommFailed = -1, kCommWaits = 0, kCommInProgress = 1, kCommFinished = 2;

// Notes how the entry fares, and writes it. One that has failed waits longer than others from then
// on; after every tenth failure it waits until somebody sends it again, and one that has failed
// more often than it may is given up. With `is_warning` the failure isn't counted: the line was
// busy. `completed`: how many objects of a request have come. Throws EZRClientDSError.
VEXDRA_EXPORTED void SetCommStatus(TZRCDSModule& module, TZRClientDataSet& entries, int status,
                                   bool is_warning = false, int completed = 0);

// How urgent the entry is in a DICOM message.
enum class DicomPriority { Medium = 0, High = 1, Low = 2 };
VEXDRA_EXPORTED DicomPriority GetPriority(const TZRClientDataSet& entries);

}  // namespace station
