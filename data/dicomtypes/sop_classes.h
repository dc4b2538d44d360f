#pragma once

#include <string_view>

namespace station {

// Kinds of images by their SOP class UID.
bool IsProjectionRadiographySOPClass(std::string_view uid);
bool IsMammographySOPClass(std::string_view uid);  // tomosynthesis, too
bool IsUltrasoundSOPClass(std::string_view uid);
bool IsAngiographySOPClass(std::string_view uid);  // fluoroscopy, too

}  // namespace station
