#pragma once

#include <filesystem>

#include "client/station.h"

namespace station {

// Waits until the station has taken in the folder, and tells what it passed over and why.
void ImportFolder(const ServiceConnection& connection, const std::filesystem::path& folder);

// The main road from a folder of DICOM files to pictures.
void Show(const StartOptions& options, const std::filesystem::path& folder,
          const std::filesystem::path& pictures);

// The same for a database that came with its images, as on a disc.
void ShowDisc(const StartOptions& options, const std::filesystem::path& images,
              const std::filesystem::path& pictures);

}  // namespace station
