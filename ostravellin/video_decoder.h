#pragma once

#include <cstdint>

#include "quennic.h"

namespace ostravellin {

// Decodes one picture, from 0 in the order of showing, of the video that an object holds: blue,
// green and red bytes in the object's own size. The decoders of the last videos wait for the next
// call, with whichever object of the same video, so that the following pictures come at once.
// Throws std::runtime_error.
void DecodeVideoFrame(_DcmFileFormatHnd* object, int number, std::uint8_t* pixels);

}  // namespace ostravellin
