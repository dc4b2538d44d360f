#include "ostravellin/scaler.h"

#include <stdexcept>

#include "ostravellin/packets.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/imgutils.h>
#include <libswscale/swscale.h>
}

namespace ostravellin {
namespace {

bool IsFullRange(const AVFrame& picture, bool otherwise) {
  if (picture.color_range == AVCOL_RANGE_UNSPECIFIED) return otherwise;
  return picture.color_range == AVCOL_RANGE_JPEG;
}

// From usual videos to the screen there is a way that keeps grays in a fraction of the time, unless
// it is asked to be exact.
bool HasFastWay(const AVFrame& from, const AVFrame& to) {
  const bool is_usual = from.format == AV_PIX_FMT_YUV420P || from.format == AV_PIX_FMT_YUVJ420P;
  return is_usual && to.format == AV_PIX_FMT_BGR24 && from.width == to.width &&
         from.height == to.height && from.height % 2 == 0;
}

}  // namespace

int ColorSpaceOf(const AVFrame& picture) {
  if (picture.colorspace != AVCOL_SPC_UNSPECIFIED && picture.colorspace != AVCOL_SPC_RGB)
    return picture.colorspace;
  constexpr int kHighestStandard = 576;
  return picture.height > kHighestStandard ? SWS_CS_ITU709 : SWS_CS_ITU601;
}

Scaler::~Scaler() {
  sws_freeContext(context_);
}

void Scaler::Scale(const AVFrame& from, AVFrame& to) {
  // Other ways round grays to a darker green unless they are asked to be exact.
  constexpr int kExact = SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP;
  const int exactness = HasFastWay(from, to) ? 0 : kExact;
  context_ = sws_getCachedContext(context_, from.width, from.height,
                                  static_cast<AVPixelFormat>(from.format), to.width, to.height,
                                  static_cast<AVPixelFormat>(to.format), SWS_BICUBIC | exactness,
                                  nullptr, nullptr, nullptr);
  if (!context_) throw std::runtime_error("Unknown kind of picture");
  int *from_colors = nullptr, *to_colors = nullptr;
  int from_full = 0, to_full = 0, brightness = 0, contrast = 0, saturation = 0;
  if (sws_getColorspaceDetails(context_, &from_colors, &from_full, &to_colors, &to_full,
                               &brightness, &contrast, &saturation) >= 0) {
    sws_setColorspaceDetails(context_, sws_getCoefficients(ColorSpaceOf(from)),
                             IsFullRange(from, from_full), sws_getCoefficients(ColorSpaceOf(to)),
                             IsFullRange(to, to_full), brightness, contrast, saturation);
  }
  sws_scale(context_, from.data, from.linesize, 0, from.height, to.data, to.linesize);
}

// The scaler leaves out the last pixels of rows that follow each other without a gap.
void CopyColors(const AVFrame& picture, int width, int height, std::uint8_t* pixels) {
  const FrameOwner scaled(av_frame_alloc());
  scaled->format = AV_PIX_FMT_BGR24;
  scaled->width = width;
  scaled->height = height;
  Check(av_frame_get_buffer(scaled.get(), 0), "No memory for a picture");
  Scaler().Scale(picture, *scaled);
  const int row_length = width * 3;
  av_image_copy_plane(pixels, row_length, scaled->data[0], scaled->linesize[0], row_length, height);
}

}  // namespace ostravellin
