#pragma once

#include <cstdint>
#include <vector>

#include "ostravellin/packets.h"
#include "quennic.h"

namespace ostravellin {

// The frames of a DICOM image as pictures with even sides: where one is odd, the last pixels come
// twice.
class DicomFilm {
 public:
  // Throws std::runtime_error for an image of which a video would lose more than sharpness.
  explicit DicomFilm(_DcmFileFormatHnd* object);

  bool IsGray() const { return samples_ == 1; }
  // ms from one frame to the next, on average.
  double FrameTime() const;
  // From 0; null behind the last. It stays until the next call. Throws std::runtime_error for a
  // frame that can't be read.
  const AVFrame* Find(int number);

 private:
  _DcmFileFormatHnd* const object_;
  const int frames_;
  int rows_ = 0;
  int columns_ = 0;
  int samples_ = 0;
  std::vector<std::uint8_t> pixels_;
  FrameOwner picture_{av_frame_alloc()};
};

}  // namespace ostravellin
