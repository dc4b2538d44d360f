#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <string>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace station {

struct VideoToEncode {
  const char* encoder = "mpeg2video";
  AVPixelFormat format = AV_PIX_FMT_YUV420P;
  int width = 320;
  int height = 240;
  int frames = 10;
  int pause = 0;                    // before the last picture, in pictures
  int most_between = 0;             // pictures that are coded after a later one
  const char* container = nullptr;  // such as "mp4"; null: the bare stream
};

// A file or stream; `paint` fills the three planes of each frame, of which the last two have half
// the width and height. Empty when libavcodec has no such encoder.
inline std::string EncodeVideo(const VideoToEncode& video,
                               const std::function<void(AVFrame& frame, int number)>& paint) {
  const AVCodec* codec = avcodec_find_encoder_by_name(video.encoder);
  if (!codec) return {};
  AVCodecContext* encoder = avcodec_alloc_context3(codec);
  encoder->width = video.width;
  encoder->height = video.height;
  encoder->pix_fmt = video.format;
  encoder->time_base = {1, 25};
  encoder->bit_rate = 4'000'000;
  encoder->gop_size = 12;
  encoder->max_b_frames = video.most_between;
  AVFormatContext* file = nullptr;
  avformat_alloc_output_context2(&file, nullptr, video.container ? video.container : "data", "");
  avio_open_dyn_buf(&file->pb);
  if (video.container) encoder->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
  if (avcodec_open2(encoder, codec, nullptr) == 0) {
    AVStream* stream = avformat_new_stream(file, nullptr);
    avcodec_parameters_from_context(stream->codecpar, encoder);
    stream->time_base = encoder->time_base;
    if (avformat_write_header(file, nullptr) < 0) return {};
    AVFrame* frame = av_frame_alloc();
    frame->width = video.width;
    frame->height = video.height;
    frame->format = encoder->pix_fmt;
    av_frame_get_buffer(frame, 0);
    AVPacket* packet = av_packet_alloc();
    for (int i = 0; i <= video.frames; ++i) {
      av_frame_make_writable(frame);
      if (i < video.frames) paint(*frame, i);
      frame->pts = i + (i == video.frames - 1 ? video.pause : 0);
      avcodec_send_frame(encoder, i < video.frames ? frame : nullptr);
      while (avcodec_receive_packet(encoder, packet) == 0) {
        packet->duration = 1;
        av_packet_rescale_ts(packet, encoder->time_base, stream->time_base);
        av_write_frame(file, packet);
        av_packet_unref(packet);
      }
    }
    av_write_trailer(file);
    av_packet_free(&packet);
    av_frame_free(&frame);
  }
  avcodec_free_context(&encoder);
  std::uint8_t* bytes = nullptr;
  const int size = avio_close_dyn_buf(file->pb, &bytes);
  const std::string written(reinterpret_cast<const char*>(bytes), size);
  av_free(bytes);
  avformat_free_context(file);
  return written;
}

// The left half of each frame is gray, lighter from one to the next; the right half is white.
inline int GrayOf(int frame) {
  return 30 + 20 * frame;
}
inline std::string EncodeBrighteningVideo(const VideoToEncode& video = {}) {
  return EncodeVideo(video, [](AVFrame& frame, int number) {
    constexpr int kWhite = 235;
    for (int y = 0; y < frame.height; ++y) {
      std::uint8_t* row = frame.data[0] + y * frame.linesize[0];
      std::fill_n(row, frame.width / 2, 16 + GrayOf(number) * 219 / 255);
      std::fill_n(row + frame.width / 2, frame.width / 2, kWhite);
    }
    for (const int plane : {1, 2}) {
      std::fill_n(frame.data[plane], frame.linesize[plane] * frame.height / 2, 128);
    }
  });
}

}  // namespace station
