#include "ostravellin/film.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace ostravellin {
namespace {

// So many pictures may be shown before one that was coded earlier.
constexpr int kMostReordered = 16;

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

struct CloseIO {
  void operator()(AVIOContext* io) const {
    av_freep(&io->buffer);
    avio_context_free(&io);
  }
};

// The packets of a video.
class Packets {
 public:
  explicit Packets(VideoSource& source) {
    constexpr int kBuffer = 64 * 1024;
    VideoSource::Seek(&source, 0, SEEK_SET);
    io_.reset(avio_alloc_context(static_cast<unsigned char*>(av_malloc(kBuffer)), kBuffer, 0,
                                 &source, VideoSource::Read, nullptr, VideoSource::Seek));
    AVFormatContext* format = avformat_alloc_context();
    format->pb = io_.get();
    // Frees the context when it fails.
    Check(avformat_open_input(&format, nullptr, nullptr, nullptr), "No video");
    format_.reset(format);
    Check(avformat_find_stream_info(format, nullptr), "No video stream");
    stream_ = av_find_best_stream(format, AVMEDIA_TYPE_VIDEO, -1, -1, &codec_, 0);
    Check(stream_, "No video stream");
  }

  const AVCodec* codec() const { return codec_; }
  AVStream& stream() const { return *format_->streams[stream_]; }

  // The next one of the video; null behind the last.
  AVPacket* Next() {
    do {
      av_packet_unref(packet_.get());
      if (av_read_frame(format_.get(), packet_.get()) < 0) return nullptr;
    } while (packet_->stream_index != stream_);
    return packet_.get();
  }

  bool Seek(std::int64_t position, std::int64_t time) {
    return (format_->iformat->flags & AVFMT_NO_BYTE_SEEK
                ? av_seek_frame(format_.get(), stream_, time, AVSEEK_FLAG_BACKWARD)
                : av_seek_frame(format_.get(), -1, position, AVSEEK_FLAG_BYTE)) >= 0;
  }

 private:
  std::unique_ptr<AVIOContext, CloseIO> io_;
  std::unique_ptr<AVFormatContext, FreeBy<avformat_close_input>> format_;
  std::unique_ptr<AVPacket, FreeBy<av_packet_free>> packet_{av_packet_alloc()};
  const AVCodec* codec_ = nullptr;
  int stream_ = -1;
};

}  // namespace

class Film::Decoder {
 public:
  explicit Decoder(VideoSource& source)
      : packets_(source), decoder_(avcodec_alloc_context3(packets_.codec())) {
    Check(avcodec_parameters_to_context(decoder_.get(), packets_.stream().codecpar),
          "Unknown video");
    decoder_->thread_count = 0;  // as many as there are cores
    Check(avcodec_open2(decoder_.get(), packets_.codec(), nullptr), "Unknown video");
  }

  // The next picture, whose `pts` is the number of its packet; null behind the last one.
  const AVFrame* Next() {
    for (;;) {
      const int result = avcodec_receive_frame(decoder_.get(), frame_.get());
      if (result == 0) return frame_.get();
      if (result == AVERROR_EOF) return nullptr;
      if (result != AVERROR(EAGAIN)) Check(result, "Damaged video");
      Send(packets_.Next());
    }
  }

  const AVFrame& last() const { return *frame_; }

  // Goes on with this packet; false when it isn't found.
  bool GoTo(const KeyPacket& key) {
    if (!packets_.Seek(key.position, key.time)) return false;
    avcodec_flush_buffers(decoder_.get());
    AVPacket* packet = packets_.Next();
    while (packet && !(packet->flags & AV_PKT_FLAG_KEY)) packet = packets_.Next();
    // The end of the picture before it may come along.
    constexpr int kMostBefore = 4096;
    if (!packet || packet->size < key.size || packet->size > key.size + kMostBefore) return false;
    number_ = key.number;
    Send(packet);
    return true;
  }

 private:
  void Send(AVPacket* packet) {
    if (packet) packet->pts = number_++;
    // A damaged packet costs its own pictures only. None means the end.
    avcodec_send_packet(decoder_.get(), packet);
  }

  Packets packets_;
  std::unique_ptr<AVCodecContext, FreeBy<avcodec_free_context>> decoder_;
  std::unique_ptr<AVFrame, FreeBy<av_frame_free>> frame_{av_frame_alloc()};
  std::int64_t number_ = 0;  // of the next packet
};

Film::Film(std::string file, std::vector<FileRange> parts)
    : source_(std::move(file), std::move(parts)) {}

Film::~Film() = default;

const AVFrame& Film::Picture(int number) {
  source_.Open();
  const std::unique_ptr<VideoSource, void (*)(VideoSource*)> close(
      &source_, [](VideoSource* source) { source->Close(); });
  if (!decoder_) Restart();
  if (number == next_ - 1) return decoder_->last();
  const bool is_near = number >= next_ && number < next_ + 2 * kMostReordered;
  if (!is_near && !JumpTowards(number) && number < next_) Restart();
  const AVFrame* picture = nullptr;
  for (; next_ <= number; ++next_) {
    picture = decoder_->Next();
    if (picture) continue;
    decoder_.reset();
    throw std::runtime_error("No frame " + std::to_string(number));
  }
  return *picture;
}

void Film::Restart() {
  decoder_ = std::make_unique<Decoder>(source_);
  next_ = 0;
}

// Where every packet holds one picture, pictures can be counted without being decoded.
void Film::FindKeyPackets() {
  is_searched_ = true;
  VideoSource source = source_.Another();
  source.Open();
  Packets packets(source);
  int number = 0;
  for (AVPacket* packet; (packet = packets.Next()); ++number) {
    // Reading may replace the parser.
    const AVCodecParserContext* parser = av_stream_get_parser(&packets.stream());
    const bool is_field =
        parser && (parser->picture_structure == AV_PICTURE_STRUCTURE_TOP_FIELD ||
                   parser->picture_structure == AV_PICTURE_STRUCTURE_BOTTOM_FIELD);
    const bool is_key = packet->flags & AV_PKT_FLAG_KEY;
    if (is_field || (number == 0 && !is_key)) {
      keys_.clear();
      return;
    }
    if (is_key) keys_.push_back({number, packet->size, packet->pos, packet->dts});
  }
}

// Begins one key picture earlier than it would have to: only then all pictures around the next key
// picture come out, and tell how many of them are shown before it though they were coded later.
bool Film::JumpTowards(int number) {
  if (!is_searched_) FindKeyPackets();
  const auto behind =
      std::ranges::upper_bound(keys_, number - kMostReordered, {}, &KeyPacket::number);
  if (behind - keys_.begin() < 2) return false;
  const KeyPacket& counted = behind[-1];
  const KeyPacket& start = behind[-2];
  if (next_ <= number && next_ >= start.number) return true;  // already nearer

  if (decoder_->GoTo(start)) {
    int shown_before = 0;
    while (const AVFrame* picture = decoder_->Next()) {
      if (picture->pts == counted.number) {
        next_ = counted.number + shown_before + 1;
        return true;
      }
      shown_before += picture->pts > counted.number;
    }
  }
  keys_.clear();
  Restart();
  return false;
}

}  // namespace ostravellin
