/*
 * Writes video packets into an MP4 file and weaves the sound of a second source between them. The
 * constructor sets up the streams and the header; then each Write first puts the sound that is due
 * by the time of its packet, and Finish puts the rest and closes the file. One sound packet is
 * read ahead at any time, because its time decides whether it has its turn.
 */
#include "ostravellin/movie_writer.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

namespace ostravellin {
namespace {

// What both MP4 and DICOM know.
constexpr AVCodecID kSounds[] = {AV_CODEC_ID_AAC, AV_CODEC_ID_AC3, AV_CODEC_ID_MP2,
                                 AV_CODEC_ID_MP3};

}  // namespace

// After Finish `pb` is null already, and closing it again does nothing. After an error this closes
// the file, which freeing the context alone wouldn't.
void MovieWriter::Close::operator()(AVFormatContext* format) const {
  avio_closep(&format->pb);
  avformat_free_context(format);
}

MovieWriter::MovieWriter(const std::string& path, const AVCodecParameters& video,
                         AVRational time_base, VideoSource* sound) {
  AVFormatContext* format = nullptr;
  Check(avformat_alloc_output_context2(&format, nullptr, "mp4", path.c_str()), "No MP4");
  format_.reset(format);
  video_ = &AddStream(video, time_base);
  // Streams can't be added once the header is written, so the sound has to be found before.
  if (sound) AddSound(*sound);
  Check(avio_open(&format->pb, path.c_str(), AVIO_FLAG_WRITE), path);
  AVDictionary* options = nullptr;
  av_dict_set(&options, "movflags", "+faststart", 0);
  // The result is checked only after the options are freed, since Check may throw.
  const int result = avformat_write_header(format, &options);
  av_dict_free(&options);
  Check(result, path);
}

AVStream& MovieWriter::AddStream(const AVCodecParameters& parameters, AVRational time_base) {
  AVStream* stream = avformat_new_stream(format_.get(), nullptr);
  if (!stream) throw std::runtime_error("No memory for a stream");
  Check(avcodec_parameters_copy(stream->codecpar, &parameters), "A stream's parameters");
  stream->codecpar->codec_tag = 0;  // that of the file it comes from
  stream->time_base = time_base;
  return *stream;
}

void MovieWriter::AddSound(VideoSource& source) {
  try {
    sound_packets_ = std::make_unique<Packets>(source, AVMEDIA_TYPE_AUDIO);
  } catch (const std::runtime_error&) {
    return;  // a silent film
  }
  const AVStream& stream = sound_packets_->stream();
  // For other codecs `sound_` stays null, which WriteSoundUntil takes as silence.
  if (!std::ranges::count(kSounds, stream.codecpar->codec_id)) return;
  sound_ = &AddStream(*stream.codecpar, stream.time_base);
  ReadSound();
}

void MovieWriter::Write(AVPacket& packet, AVRational time_base) {
  WriteSoundUntil(packet.dts, time_base);
  Put(packet, time_base, *video_);
}

void MovieWriter::Finish() {
  // No time is later than this one, so all remaining sound is written.
  WriteSoundUntil(std::numeric_limits<std::int64_t>::max(), {1, 1});
  Check(av_write_trailer(format_.get()), format_->url);
  Check(avio_closep(&format_->pb), "The end of a video");
}

// Damaged sound has packets whose times go back; they are left out.
void MovieWriter::ReadSound() {
  do {
    next_sound_ = sound_packets_->Next();
    if (!next_sound_) return;
    // Of the times 0, 1024, 512 and 2048 the third is dropped. AV_NOPTS_VALUE is the smallest
    // number there is, so any known time passes as the first.
    sound_packets_->CountFromStart(*next_sound_);
  } while (next_sound_->dts == AV_NOPTS_VALUE || next_sound_->dts <= last_sound_);
  // Kept apart from the packet, which is rescaled and handed over before the next one is compared.
  last_sound_ = next_sound_->dts;
}

void MovieWriter::WriteSoundUntil(std::int64_t time, AVRational time_base) {
  if (!sound_) return;
  const AVRational sound_base = sound_packets_->stream().time_base;
  while (next_sound_ && av_compare_ts(next_sound_->dts, sound_base, time, time_base) <= 0) {
    Put(*next_sound_, sound_base, *sound_);
    ReadSound();
  }
}

void MovieWriter::Put(AVPacket& packet, AVRational time_base, const AVStream& stream) {
  // The muxer may have changed the stream's time base when it wrote the header, so the caller's
  // isn't simply kept.
  av_packet_rescale_ts(&packet, time_base, stream.time_base);
  packet.stream_index = stream.index;
  packet.pos = -1;
  // Takes over the packet's data and leaves the packet blank; the caller can't use its contents
  // afterwards.
  Check(av_interleaved_write_frame(format_.get(), &packet), format_->url);
}

}  // namespace ostravellin
