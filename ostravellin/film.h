#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "ostravellin/video_source.h"

struct AVFrame;

namespace ostravellin {

// A video that is being decoded. Pictures count from 0 in the order of showing. The one that
// follows the last costs only itself; for one far away decoding begins at a key picture before it.
class Film {
 public:
  explicit Film(VideoSource source);
  ~Film();

  // See VideoSource.
  void ReadFrom(_DcmFileFormatHnd* object) { source_.ReadFrom(object); }

  // Owned by the film; it stays until the next call. Throws std::runtime_error when there is none,
  // or no video that can be decoded.
  const AVFrame& Picture(int number);
  // The same, or null behind the last picture.
  const AVFrame* Find(int number);

 private:
  class Decoder;

  // A packet from which on pictures can be decoded, and its number in the order of coding.
  struct KeyPacket {
    int number;
    int size;
    std::int64_t position;
    std::int64_t time;
  };

  void Restart();
  void FindKeyPackets();
  bool JumpTowards(int number);

  VideoSource source_;
  std::unique_ptr<Decoder> decoder_;
  int next_ = 0;  // number of the picture that the decoder gives next
  bool is_searched_ = false;
  std::vector<KeyPacket> keys_;
};

}  // namespace ostravellin
