#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "ostravellin/video_source.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace ostravellin {

// Throws std::runtime_error when a function of libav has failed.
void Check(int result, const std::string& step);

// Frees with a function of libav that clears the pointer.
template <auto Free>
struct FreeBy {
  template <class T>
  void operator()(T* object) const {
    Free(&object);
  }
};
using PacketOwner = std::unique_ptr<AVPacket, FreeBy<av_packet_free>>;
using FrameOwner = std::unique_ptr<AVFrame, FreeBy<av_frame_free>>;
using CodecOwner = std::unique_ptr<AVCodecContext, FreeBy<avcodec_free_context>>;

// The packets of a video, or of its sound.
class Packets {
 public:
  // Throws std::runtime_error when there are none of the kind. The source has to stay.
  explicit Packets(VideoSource& source, AVMediaType kind = AVMEDIA_TYPE_VIDEO);

  const AVCodec* codec() const { return codec_; }
  AVFormatContext& format() const { return *format_; }
  AVStream& stream() const { return *format_->streams[stream_]; }
  double FrameTime() const;  // ms, as the file states it

  // The next one; null behind the last.
  AVPacket* Next();
  // Some files begin at another time than 0.
  void CountFromStart(AVPacket& packet) const;
  bool Seek(std::int64_t position, std::int64_t time);

 private:
  struct CloseIO {
    void operator()(AVIOContext* io) const;
  };

  std::unique_ptr<AVIOContext, CloseIO> io_;
  std::unique_ptr<AVFormatContext, FreeBy<avformat_close_input>> format_;
  PacketOwner packet_{av_packet_alloc()};
  const AVCodec* codec_ = nullptr;
  int stream_ = -1;
};

}  // namespace ostravellin
