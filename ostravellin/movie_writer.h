#pragma once

#include <memory>
#include <string>

#include "ostravellin/packets.h"

namespace ostravellin {

// Writes a video as an MP4 file that begins with its index, so that it can be played from within a
// DICOM file. Everything throws std::runtime_error.
class MovieWriter {
 public:
  // `sound`: what may have some to go with the video; null for none.
  MovieWriter(const std::string& path, const AVCodecParameters& video, AVRational time_base,
              VideoSource* sound);

  // Takes a packet of the video, in the order of coding, whose times begin with 0.
  void Write(AVPacket& packet, AVRational time_base);
  void Finish();

 private:
  struct Close {
    void operator()(AVFormatContext* format) const;
  };

  AVStream& AddStream(const AVCodecParameters& parameters, AVRational time_base);
  void AddSound(VideoSource& source);
  void ReadSound();
  void WriteSoundUntil(std::int64_t time, AVRational time_base);
  void Put(AVPacket& packet, AVRational time_base, const AVStream& stream);

  std::unique_ptr<AVFormatContext, Close> format_;
  AVStream* video_ = nullptr;
  AVStream* sound_ = nullptr;
  std::unique_ptr<Packets> sound_packets_;
  AVPacket* next_sound_ = nullptr;
  std::int64_t last_sound_ = AV_NOPTS_VALUE;  // its time
};

}  // namespace ostravellin
