#include "ostravellin/video_decoder.h"

#include <algorithm>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <string>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswscale/swscale.h>
}

namespace ostravellin {
namespace {

// The parts of the file as one stream.
class VideoSource {
 public:
  VideoSource(const std::string& file, const std::vector<FileRange>& parts)
      : file_(file, std::ios::binary), parts_(parts) {
    for (const FileRange& part : parts_) size_ += part.length;
  }

  static int Read(void* source, std::uint8_t* buffer, int size) {
    return static_cast<VideoSource*>(source)->Read(buffer, size);
  }

  static std::int64_t Seek(void* source, std::int64_t offset, int whence) {
    auto& self = *static_cast<VideoSource*>(source);
    const auto size = static_cast<std::int64_t>(self.size_);
    switch (whence & ~AVSEEK_FORCE) {
      case AVSEEK_SIZE:
        return size;
      case SEEK_CUR:
        offset += static_cast<std::int64_t>(self.place_);
        break;
      case SEEK_END:
        offset += size;
    }
    if (offset < 0 || offset > size) return AVERROR(EINVAL);
    self.place_ = static_cast<std::uint64_t>(offset);
    return offset;
  }

 private:
  int Read(std::uint8_t* buffer, int size) {
    std::uint64_t begin = 0;
    for (const FileRange& part : parts_) {
      if (place_ < begin + part.length) {
        const std::uint64_t skipped = place_ - begin;
        const auto count = std::min<std::uint64_t>(size, part.length - skipped);
        file_.clear();
        file_.seekg(static_cast<std::streamoff>(part.position + skipped));
        file_.read(reinterpret_cast<char*>(buffer), static_cast<std::streamsize>(count));
        place_ += file_.gcount();
        return file_.gcount() ? static_cast<int>(file_.gcount()) : AVERROR_EOF;
      }
      begin += part.length;
    }
    return AVERROR_EOF;
  }

  std::ifstream file_;
  std::vector<FileRange> parts_;
  std::uint64_t size_ = 0;
  std::uint64_t place_ = 0;
};

void Check(int result, const char* step) {
  if (result >= 0) return;
  char reason[AV_ERROR_MAX_STRING_SIZE] = {};
  av_strerror(result, reason, sizeof reason);
  throw std::runtime_error(std::string(step) + ": " + reason);
}

template <auto Free>
struct FreeBy {
  template <class T>
  void operator()(T* object) const {
    Free(&object);
  }
};

class VideoDecoder {
 public:
  explicit VideoDecoder(VideoSource& source) {
    constexpr int kBuffer = 64 * 1024;
    io_.reset(avio_alloc_context(static_cast<unsigned char*>(av_malloc(kBuffer)), kBuffer, 0,
                                 &source, VideoSource::Read, nullptr, VideoSource::Seek));
    AVFormatContext* format = avformat_alloc_context();
    format->pb = io_.get();
    // Frees the context when it fails.
    Check(avformat_open_input(&format, nullptr, nullptr, nullptr), "No video");
    format_.reset(format);
    Check(avformat_find_stream_info(format, nullptr), "No video stream");
    const AVCodec* codec = nullptr;
    stream_ = av_find_best_stream(format, AVMEDIA_TYPE_VIDEO, -1, -1, &codec, 0);
    Check(stream_, "No video stream");
    decoder_.reset(avcodec_alloc_context3(codec));
    Check(avcodec_parameters_to_context(decoder_.get(), format->streams[stream_]->codecpar),
          "Unknown video");
    decoder_->thread_count = 0;  // as many as there are cores
    Check(avcodec_open2(decoder_.get(), codec, nullptr), "Unknown video");
  }

  // The next picture; null behind the last one.
  const AVFrame* Next() {
    for (;;) {
      const int result = avcodec_receive_frame(decoder_.get(), frame_.get());
      if (result == 0) return frame_.get();
      if (result == AVERROR_EOF) return nullptr;
      if (result != AVERROR(EAGAIN)) Check(result, "Damaged video");
      Feed();
    }
  }

 private:
  struct CloseIO {
    void operator()(AVIOContext* io) const {
      av_freep(&io->buffer);
      avio_context_free(&io);
    }
  };

  void Feed() {
    int result = av_read_frame(format_.get(), packet_.get());
    if (result < 0) {
      avcodec_send_packet(decoder_.get(), nullptr);  // the end
    } else {
      // A damaged packet costs its own pictures only.
      if (packet_->stream_index == stream_) avcodec_send_packet(decoder_.get(), packet_.get());
      av_packet_unref(packet_.get());
    }
  }

  std::unique_ptr<AVIOContext, CloseIO> io_;
  std::unique_ptr<AVFormatContext, FreeBy<avformat_close_input>> format_;
  std::unique_ptr<AVCodecContext, FreeBy<avcodec_free_context>> decoder_;
  std::unique_ptr<AVPacket, FreeBy<av_packet_free>> packet_{av_packet_alloc()};
  std::unique_ptr<AVFrame, FreeBy<av_frame_free>> frame_{av_frame_alloc()};
  int stream_ = -1;
};

std::vector<std::uint8_t> Scale(const AVFrame& picture, int width, int height) {
  const std::unique_ptr<SwsContext, void (*)(SwsContext*)> scaler(
      sws_getContext(picture.width, picture.height, static_cast<AVPixelFormat>(picture.format),
                     width, height, AV_PIX_FMT_RGB24, SWS_BICUBIC, nullptr, nullptr, nullptr),
      sws_freeContext);
  if (!scaler) throw std::runtime_error("Unknown kind of picture");
  // The scaler may write some bytes behind a row.
  std::vector<std::uint8_t> pixels(std::size_t(width) * height * 3 + 64);
  std::uint8_t* const rows[] = {pixels.data()};
  const int steps[] = {width * 3};
  sws_scale(scaler.get(), picture.data, picture.linesize, 0, picture.height, rows, steps);
  return pixels;
}

}  // namespace

std::vector<std::uint8_t> DecodeVideoFrame(const std::string& file,
                                           const std::vector<FileRange>& video, int number,
                                           int width, int height) {
  VideoSource source(file, video);
  VideoDecoder decoder(source);
  const AVFrame* picture = decoder.Next();
  for (int i = 0; picture && i < number; ++i) picture = decoder.Next();
  if (!picture) throw std::runtime_error("No frame " + std::to_string(number));
  return Scale(*picture, width, height);
}

}  // namespace ostravellin
