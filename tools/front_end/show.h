#pragma once

#include <filesystem>

#include "client/station.h"

namespace station {

// Waits until the station has taken in the folder, and tells what it passed over and why.
void ImportFolder(const ServiceConnection& connection, const std::filesystem::path& folder);

// Has the station look for its images in this folder. At each start, because a copied station would
// go on with the folder of its original.
void KeepImagesIn(const ServiceConnection& connection, const std::filesystem::path& folder);

// Has the station record all objects whose files lie on its volumes, and waits for that.
void Regenerate(const ServiceConnection& connection);

// The main road from a folder of DICOM files to pictures.
void Show(const StartOptions& options, const std::filesystem::path& folder,
          const std::filesystem::path& pictures);

}  // namespace station
