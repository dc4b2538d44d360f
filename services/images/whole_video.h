#pragma once

#include <cstdint>
#include <filesystem>

#include "dicom/object.h"

namespace station {

// Players read a video from one place, but an object may have it in several fragments. Returns a
// temporary file with all of it, which is made once and stays for a day after its last use.
std::filesystem::path MakeWholeVideo(TZRDicomObject& object,
                                     const std::filesystem::path& object_file,
                                     std::uint64_t length);

}  // namespace station
