#pragma once

#include <functional>
#include <string>

struct AVFrame;

namespace ostravellin {

class VideoSource;

// A video as the station keeps it: H.264 in an MP4 file.
struct Movie {
  int columns = 0;
  int rows = 0;
  int frames = 0;
  double frame_time = 0;  // ms
};

// Makes one of a video file, upright and no larger than DICOM allows. H.264 is taken over as it is
// where that can be. Throws std::runtime_error for what is no video or ends too early; something
// may be written even then.
Movie ConvertMovie(const std::string& file, const std::string& movie_file);

// Makes one of pictures, which are asked for from 0 until there is none. All have the size of the
// first, with even sides. `sound`: a video whose sound goes with them; null for none. Throws
// std::runtime_error also when the movie doesn't look like them.
using FindPicture = std::function<const AVFrame*(int number)>;
Movie EncodeMovie(const FindPicture& find, double frame_time, VideoSource* sound,
                  const std::string& movie_file);

// Whether DICOM allows videos of that size.
bool FitsMovie(int columns, int rows);

}  // namespace ostravellin
