#pragma once

#include <string>

#include "ostravellin/movie.h"
#include "quennic.h"

namespace ostravellin {

// What an object says of the number of its frames.
int StatedFrames(_DcmFileFormatHnd* object);

// Color in a quarter of the resolution, as all H.264 in DICOM has it.
inline constexpr char kMovieColors[] = "YBR_PARTIAL_420";

// Says in an object how its pixels of 8 bits are to be read.
struct PixelForm {
  const char* photometric = "";
  int samples = 3;
  int columns = 0;
  int rows = 0;
  int frames = 1;
};
void DescribePixels(_DcmFileFormatHnd* object, const PixelForm& form);

// Gives an object a movie as its pixels, and describes them in it. Returns their length. Throws
// std::runtime_error.
std::size_t StoreMovie(_DcmFileFormatHnd* object, const Movie& movie,
                       const std::string& movie_file);

}  // namespace ostravellin
