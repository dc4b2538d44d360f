#pragma once

#include <filesystem>

#include "client/station.h"

namespace station {

// Shows patients what is on their disc: a page with the studies, their images and their reports, as
// index.html in `folder`. `images` is where the disc has the images of its database.
//
// The page is there before the first picture is drawn, and fills while it is open. What an earlier
// disc left in the folder goes first; files of others stay.
void ShowDisc(const StartOptions& options, const std::filesystem::path& images,
              const std::filesystem::path& folder);

}  // namespace station
