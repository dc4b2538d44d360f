#include <algorithm>
#include <cstring>

#include "dicomlib/call.h"
#include "dicomlib/codec/avi_export.h"
#include "dicomlib/codec/frame_codec.h"
#include "dicomlib/codec/jpeg2000.h"
#include "dicomlib/logging.h"
#include "quennic/codecs.h"

using namespace quennic;

namespace {

ColorOrder order_of(bool rgb_order) {
  return rgb_order ? ColorOrder::kRedFirst : ColorOrder::kBlueFirst;
}

FrameShape shape_of(std::uint32_t columns, std::uint32_t rows, std::uint16_t samples,
                    std::uint16_t bits_allocated) {
  return {columns, rows, samples, (bits_allocated + 7u) / 8u};
}

}  // namespace

void DCMSetNumberJP2ThreadsPerJob(int32_t count) {
  SetJpeg2000Threads(count);
  OFLOG_DEBUG(log::jpeg2000,
              "DCMSetNumberJP2ThreadsPerJob - Number of Working Threads is: " << Jpeg2000Threads());
}

bool DCMCompressJP2(const void* pixels, uint32_t length, uint16_t samples,
                    uint16_t pixel_representation, uint16_t bits_allocated, uint16_t bits_stored,
                    uint16_t columns, uint16_t rows, int32_t ratio, bool rgb_order, void* output,
                    uint32_t* output_length) {
  if (!pixels || !output || !output_length) return false;
  return call(false, [&] {
    const FrameShape shape = shape_of(columns, rows, samples, bits_allocated);
    if (length < shape.bytes()) throw CodecError("a frame without all of its pixels");
    const auto stream =
        EncodeJpeg2000Frame({static_cast<const std::uint8_t*>(pixels), shape.bytes()}, shape,
                            {ratio, bits_stored, pixel_representation == 1, order_of(rgb_order)});
    if (stream.size() > *output_length) throw CodecError("a codestream longer than the output");
    std::memcpy(output, stream.data(), stream.size());
    *output_length = static_cast<uint32_t>(stream.size());
    return true;
  });
}

bool DCMUncompressJP2(const void* stream, uint32_t length, uint32_t output_length, uint16_t samples,
                      uint16_t bits_allocated, bool rgb_order, void* output,
                      bool* color_transformed, QuennicMessageCallback on_failure) {
  if (!stream || !output || !color_transformed) return false;
  *color_transformed = false;
  return call(false, [&] {
    try {
      const Jpeg2000Header header({static_cast<const std::uint8_t*>(stream), length});
      const FrameShape shape = shape_of(header.columns, header.rows, samples, bits_allocated);
      const std::span target(static_cast<std::uint8_t*>(output), output_length);
      if (shape.bytes() <= target.size()) {
        *color_transformed =
            DecodeJpeg2000Frame(header, shape, order_of(rgb_order), target.first(shape.bytes()));
      } else {
        std::vector<std::uint8_t> frame(shape.bytes());
        *color_transformed = DecodeJpeg2000Frame(header, shape, order_of(rgb_order), frame);
        std::copy_n(frame.begin(), target.size(), target.begin());
      }
      return true;
    } catch (const std::exception& e) {
      if (on_failure) on_failure(e.what());
      throw;
    }
  });
}

bool DCMExportAVI(const char* path, _DcmFileFormatHnd* object, const char*, uint32_t, uint16_t,
                  uint16_t, uint16_t, uint16_t bits_allocated, uint16_t,
                  const uint16_t* lookup_table, int32_t last_frame, double frame_time,
                  double pixel_aspect_ratio) {
  if (!path) return false;
  return call(
      false,
      [&](DataObject& image) {
        AviOptions options;
        if (lookup_table && bits_allocated <= 16)
          options.lookup_table = {lookup_table, std::size_t{1} << bits_allocated};
        options.last_frame = static_cast<std::uint32_t>(std::max(last_frame, 0));
        options.frame_time_ms = frame_time;
        options.pixel_aspect_ratio = pixel_aspect_ratio;
        export_avi(image, path, options);
        return true;
      },
      object);
}
