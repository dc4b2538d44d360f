#include "ostravellin/film.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "ostravellin/packets.h"

namespace ostravellin {
namespace {

// So many pictures may be shown before one that was coded earlier.
constexpr int kMostReordered = 16;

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
    while (packet && (!(packet->flags & AV_PKT_FLAG_KEY) || IsBefore(*packet, key))) {
      packet = packets_.Next();
    }
    if (!packet || !IsSame(*packet, key)) return false;
    number_ = key.number;
    Send(packet);
    return true;
  }

 private:
  static bool IsBefore(const AVPacket& packet, const KeyPacket& key) {
    return packet.pos >= 0 && packet.pos < key.position;
  }

  // Some formats don't tell the place of the first packet, with which the end of the picture before
  // it may come along.
  static bool IsSame(const AVPacket& packet, const KeyPacket& key) {
    constexpr int kMostBefore = 4096;
    return packet.pos >= 0 ? packet.pos == key.position
                           : packet.size >= key.size && packet.size <= key.size + kMostBefore;
  }

  void Send(AVPacket* packet) {
    if (packet) packet->pts = number_++;
    // A damaged packet costs its own pictures only. None means the end.
    avcodec_send_packet(decoder_.get(), packet);
  }

  Packets packets_;
  CodecOwner decoder_;
  FrameOwner frame_{av_frame_alloc()};
  std::int64_t number_ = 0;  // of the next packet
};

Film::Film(VideoSource source) : source_(std::move(source)) {}

Film::~Film() = default;

const AVFrame& Film::Picture(int number) {
  const AVFrame* picture = Find(number);
  if (!picture) throw std::runtime_error("No frame " + std::to_string(number));
  return *picture;
}

const AVFrame* Film::Find(int number) {
  if (!decoder_) Restart();
  if (number == next_ - 1) return &decoder_->last();
  const bool is_near = number >= next_ && number < next_ + 2 * kMostReordered;
  if (!is_near && !JumpTowards(number) && number < next_) Restart();
  const AVFrame* picture = nullptr;
  for (; next_ <= number; ++next_) {
    picture = decoder_->Next();
    if (picture) continue;
    decoder_.reset();
    return nullptr;
  }
  return picture;
}

void Film::Restart() {
  decoder_ = std::make_unique<Decoder>(source_);
  next_ = 0;
}

// Where every packet holds one picture, pictures can be counted without being decoded.
void Film::FindKeyPackets() {
  is_searched_ = true;
  VideoSource source = source_;
  Packets packets(source);
  int number = 0;
  for (AVPacket* packet; (packet = packets.Next()); ++number) {
    // Reading may replace the parser.
    const AVCodecParserContext* parser = av_stream_get_parser(&packets.stream());
    const bool is_field =
        parser && (parser->picture_structure == AV_PICTURE_STRUCTURE_TOP_FIELD ||
                   parser->picture_structure == AV_PICTURE_STRUCTURE_BOTTOM_FIELD);
    const bool is_key = packet->flags & AV_PKT_FLAG_KEY;
    const bool is_cut = packet->flags & AV_PKT_FLAG_DISCARD;  // decoded, but not shown
    if (is_field || is_cut || (number == 0 && !is_key)) {
      keys_.clear();
      return;
    }
    if (is_key && packet->pos >= 0)
      keys_.push_back({number, packet->size, packet->pos, packet->pts});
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
