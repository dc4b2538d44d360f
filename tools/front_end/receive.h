#pragma once

#include <filesystem>

#include "client/station.h"

namespace station {

// Hands over what a DICOM receiver has written into a folder. Every file names the station that has
// sent it, by whose settings it is taken in. Throws when one was refused.
void ReceiveFolder(const Station& station, const Guid& session,
                   const std::filesystem::path& folder);

}  // namespace station
