/*
 * Turns pictures into an H.264 stream and hands its packets to a movie writer. Each picture is
 * first scaled to the size of the movie, with the sides exchanged if a quarter turn follows, then
 * turned plane by plane where needed, numbered and sent to the encoder. The encoder must be open
 * before the writer is made, because the writer needs its parameters. Finishing comes after the
 * last picture: it drains the encoder before it closes the movie.
 */
#include "ostravellin/encoder.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>

extern "C" {
#include <libavutil/opt.h>
}

namespace ostravellin {
namespace {

void TurnPlane(const AVFrame& from, AVFrame& to, int plane, const Turn& turn) {
  const int shift = plane == 0 ? 0 : 1;  // colors have half the size
  const int columns = to.width >> shift, rows = to.height >> shift;
  const std::ptrdiff_t width = from.width >> shift, height = from.height >> shift;
  const std::ptrdiff_t row_length = from.linesize[plane];
  // A step in the picture becomes a distance in bytes, so that one loop serves all turns and
  // mirrorings.
  const auto bytes = [&](const Turn::Step& step) { return step.right + step.down * row_length; };
  const std::ptrdiff_t right = bytes(turn.right), down = bytes(turn.down);
  // The walk begins at the corner from which both steps stay inside. With right = {0, -1} and down
  // = {1, 0}, that is the lower left one: each pixel to the right is read one row higher, and each
  // row below one column further right.
  const bool from_right = turn.right.right + turn.down.right < 0;
  const bool from_below = turn.right.down + turn.down.down < 0;
  const std::uint8_t* const first =
      from.data[plane] + (from_right ? width - 1 : 0) + (from_below ? height - 1 : 0) * row_length;
  for (int y = 0; y < rows; ++y) {
    std::uint8_t* row = to.data[plane] + std::ptrdiff_t(y) * to.linesize[plane];
    for (int x = 0; x < columns; ++x) row[x] = first[y * down + x * right];
  }
}

// Slower or faster films play at the nearest speed that the encoder knows. Each picture of a fast
// one may take as much room as if there were 60 a second.
struct Speed {
  AVRational frame_time;
  std::int64_t bits_per_second;

  explicit Speed(double milliseconds) {
    constexpr double kShortest = 0.25, kLongest = 10'000, kUsual = 1000 / 60.0;
    constexpr double kMostBits = 50'000'000;  // what level 4.1 allows
    const double time = std::clamp(milliseconds, kShortest, kLongest);
    // 40 ms become 1/25 s, the unit in which the pictures are numbered.
    frame_time = av_d2q(time / 1000, 1'000'000);
    // At 40 ms the limit stays at 50 million bits; at 10 ms it grows by 16.67 / 10 to about 83
    // million.
    bits_per_second = std::llround(kMostBits * std::max(kUsual / time, 1.0));
  }
};

CodecOwner OpenEncoder(const MovieForm& form, int colors) {
  const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_H264);
  if (!codec) throw std::runtime_error("This system's libavcodec doesn't encode H.264");
  CodecOwner encoder(avcodec_alloc_context3(codec));
  encoder->width = form.columns;
  encoder->height = form.rows;
  encoder->pix_fmt = AV_PIX_FMT_YUV420P;
  const Speed speed(form.frame_time);
  encoder->time_base = speed.frame_time;
  encoder->framerate = av_inv_q(encoder->time_base);
  encoder->colorspace = static_cast<AVColorSpace>(colors);
  encoder->color_range = AVCOL_RANGE_MPEG;
  encoder->rc_max_rate = speed.bits_per_second;
  // The field is an int. At 0.25 ms a frame the product is about 4.2 billion, which would overflow
  // it.
  encoder->rc_buffer_size = static_cast<int>(
      std::min<std::int64_t>(speed.bits_per_second * 5 / 4, std::numeric_limits<int>::max()));
  encoder->gop_size = 30;  // any picture is found quickly
  encoder->max_b_frames = 0;
  // Puts the parameter sets into the encoder's extradata instead of the stream, from where they go
  // to the writer with the codec parameters.
  encoder->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
  encoder->thread_count = 0;  // as many as there are cores
  AVDictionary* options = nullptr;
  av_dict_set(&options, "profile", "baseline", 0);
  av_dict_set(&options, "preset", "faster", 0);
  av_dict_set(&options, "crf", "17", 0);
  const int result = avcodec_open2(encoder.get(), codec, &options);
  // Freed before the check, which may throw. avcodec_open2 leaves in it the options that it didn't
  // know.
  av_dict_free(&options);
  Check(result, "No H.264 of that size");
  return encoder;
}

}  // namespace

Encoder::Encoder(const MovieForm& form, int colors, VideoSource* sound,
                 const std::string& movie_file)
    : turn_(form.turn), encoder_(OpenEncoder(form, colors)) {
  const std::unique_ptr<AVCodecParameters, FreeBy<avcodec_parameters_free>> parameters(
      avcodec_parameters_alloc());
  Check(avcodec_parameters_from_context(parameters.get(), encoder_.get()), "No H.264");
  writer_ = std::make_unique<MovieWriter>(movie_file, *parameters, encoder_->time_base, sound);
  // For a movie of 480 columns and 640 rows with a quarter turn, pictures are scaled to 640 by
  // 480.
  scaled_ = turn_.ExchangesSides() ? NewFrame(form.rows, form.columns)
                                   : NewFrame(form.columns, form.rows);
}

FrameOwner Encoder::NewFrame(int columns, int rows) const {
  FrameOwner frame(av_frame_alloc());
  frame->width = columns;
  frame->height = rows;
  frame->format = encoder_->pix_fmt;
  frame->colorspace = encoder_->colorspace;
  frame->color_range = encoder_->color_range;
  Check(av_frame_get_buffer(frame.get(), 0), "No memory for a picture");
  return frame;
}

void Encoder::Add(const AVFrame& picture) {
  // The encoder may still hold the previous picture's buffer; writing into it would change a
  // picture that is yet to be encoded.
  Check(av_frame_make_writable(scaled_.get()), "No memory for a picture");
  scaler_.Scale(picture, *scaled_);
  if (turn_ == Turn()) {
    scaled_->pts = count_++;
    return Encode(scaled_.get());
  }
  // A new frame each time, since the encoder may keep a reference to the last one.
  const FrameOwner turned = NewFrame(encoder_->width, encoder_->height);
  for (int plane = 0; plane < 3; ++plane) TurnPlane(*scaled_, *turned, plane, turn_);
  turned->pts = count_++;
  Encode(turned.get());
}

void Encoder::Finish() {
  Encode(nullptr);
  writer_->Finish();
}

// Null: no more will come.
void Encoder::Encode(const AVFrame* picture) {
  Check(avcodec_send_frame(encoder_.get(), picture), "A picture can't be encoded");
  for (;;) {
    // EAGAIN means that the encoder wants another picture, EOF that it is empty after the null.
    const int result = avcodec_receive_packet(encoder_.get(), packet_.get());
    if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return;
    Check(result, "A picture can't be encoded");
    // One unit of the time base, as the pictures are numbered 0, 1, 2 and so on.
    packet_->duration = 1;
    writer_->Write(*packet_, encoder_->time_base);
  }
}

}  // namespace ostravellin
