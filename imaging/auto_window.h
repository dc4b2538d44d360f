#pragma once

#include <optional>
#include <string_view>

#include "imaging/image_frame.h"

namespace station {

struct WindowLevel {
  double Width = 0;
  double Center = 0;
};

// A window in modality values that suits what the frame shows, found without the user: by the range
// of values for nuclear medicine and PET, by the shape of the histogram for all others. Nothing for
// a frame of one single value; its window may stay as it is.
//   inverse              the presentation shows high values dark
//   process_mg_specific  how mammograms are searched
std::optional<WindowLevel> FindAutoWindow(const ImageFrame& frame, std::string_view modality,
                                          bool inverse, bool process_mg_specific);

}  // namespace station
