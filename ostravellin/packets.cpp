/*
 * Opens a video through a VideoSource instead of a path and hands out the packets of one stream,
 * picture or sound. The constructor finds the format and the stream; after that Next reads on from
 * wherever the last read or Seek has left off. Check turns libav's negative results into
 * exceptions.
 */
#include "ostravellin/packets.h"

#include <stdexcept>

namespace ostravellin {
namespace {

// Else libav writes about every damaged packet on the host program's terminal.
const bool is_silent = [] {
  // Only the default level is changed, so one that the host program has chosen stays.
  if (av_log_get_level() == AV_LOG_INFO) av_log_set_level(AV_LOG_QUIET);
  return true;
}();

}  // namespace

void Check(int result, const std::string& step) {
  if (result >= 0) return;
  char reason[AV_ERROR_MAX_STRING_SIZE] = {};
  av_strerror(result, reason, sizeof reason);
  throw std::runtime_error(step + ": " + reason);
}

void Packets::CloseIO::operator()(AVIOContext* io) const {
  // Libav may have replaced the buffer since it was passed in, so the one the context has now is
  // freed. Freeing the context doesn't do that.
  av_freep(&io->buffer);
  avio_context_free(&io);
}

Packets::Packets(VideoSource& source, AVMediaType kind) {
  // Others, such as playlists, would have us open files and addresses that they name.
  constexpr const char* kFormats =
      "mov,mpegts,mpeg,mpegvideo,m4v,h264,hevc,avi,matroska,webm,asf,flv,ogg,gif";
  constexpr int kBuffer = 64 * 1024;
  VideoSource::Seek(&source, 0, SEEK_SET);
  io_.reset(avio_alloc_context(static_cast<unsigned char*>(av_malloc(kBuffer)), kBuffer, 0, &source,
                               VideoSource::Read, nullptr, VideoSource::Seek));
  AVFormatContext* format = avformat_alloc_context();
  format->pb = io_.get();
  // A copy, because the context frees its list itself.
  format->format_whitelist = av_strdup(kFormats);
  // Frees the context when it fails.
  Check(avformat_open_input(&format, nullptr, nullptr, nullptr), "No video");
  format_.reset(format);
  Check(avformat_find_stream_info(format, nullptr), "No video stream");
  stream_ = av_find_best_stream(format, kind, -1, -1, &codec_, 0);
  // A negative index is an error code.
  Check(stream_, "No such stream");
  if (stream().disposition & AV_DISPOSITION_ATTACHED_PIC) {
    throw std::runtime_error("Only the cover of a sound recording");
  }
}

double Packets::FrameTime() const {
  const AVRational rate = av_guess_frame_rate(format_.get(), &stream(), nullptr);
  constexpr double kFastest = 1000, kUsual = 25;
  const double frames = rate.den > 0 ? av_q2d(rate) : 0;
  // 30000/1001 pictures a second give 33.37 ms; a rate that is missing or above 1000 gives 40 ms.
  return 1000 / (frames > 0 && frames <= kFastest ? frames : kUsual);
}

// The packet is valid until the next call, which reuses it. Null means the end or a read error.
AVPacket* Packets::Next() {
  do {
    av_packet_unref(packet_.get());
    if (av_read_frame(format_.get(), packet_.get()) < 0) return nullptr;
  } while (packet_->stream_index != stream_);
  return packet_.get();
}

void Packets::CountFromStart(AVPacket& packet) const {
  if (format_->start_time == AV_NOPTS_VALUE) return;
  // The start is that of the whole file in microseconds, so picture and sound keep their distance.
  // 1.4 s in a base of 1/90000 s takes 126000 off.
  const std::int64_t start =
      av_rescale_q(format_->start_time, AVRational{1, AV_TIME_BASE}, stream().time_base);
  for (std::int64_t* time : {&packet.dts, &packet.pts}) {
    if (*time != AV_NOPTS_VALUE) *time -= start;
  }
}

bool Packets::Seek(std::int64_t position, std::int64_t time) {
  // Formats that can't seek by bytes use the time. Either way reading may go on before the wanted
  // packet, so the caller has to look for it.
  return (format_->iformat->flags & AVFMT_NO_BYTE_SEEK
              ? av_seek_frame(format_.get(), stream_, time, AVSEEK_FLAG_BACKWARD)
              : av_seek_frame(format_.get(), -1, position, AVSEEK_FLAG_BYTE)) >= 0;
}

}  // namespace ostravellin
