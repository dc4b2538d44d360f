#pragma once

#include <memory>
#include <string>

#include "ostravellin/movie_writer.h"
#include "ostravellin/scaler.h"

namespace ostravellin {

// How a picture that was taken turned or mirrored is put upright: the steps in it, to the right and
// down, that lead to the next pixel on the right and below.
struct Turn {
  struct Step {
    int right = 0;
    int down = 0;
    bool operator==(const Step&) const = default;
  };
  Step right{1, 0};
  Step down{0, 1};

  bool ExchangesSides() const { return right.right == 0; }
  bool operator==(const Turn&) const = default;
};

// How pictures become a video.
struct MovieForm {
  int columns = 0;  // both even
  int rows = 0;
  Turn turn;
  double frame_time = 0;  // ms
};

// Encodes pictures of any size as H.264, as good as they are to the eye. Every player shows its
// baseline profile. Everything throws std::runtime_error.
class Encoder {
 public:
  // `sound`: as MovieWriter has it. `colors`: how the pictures' colors are coded.
  Encoder(const MovieForm& form, int colors, VideoSource* sound, const std::string& movie_file);

  void Add(const AVFrame& picture);
  void Finish();
  int Count() const { return count_; }

 private:
  FrameOwner NewFrame(int columns, int rows) const;
  void Encode(const AVFrame* picture);

  const Turn turn_;
  CodecOwner encoder_;
  std::unique_ptr<MovieWriter> writer_;
  Scaler scaler_;
  FrameOwner scaled_;
  PacketOwner packet_{av_packet_alloc()};
  int count_ = 0;
};

}  // namespace ostravellin
