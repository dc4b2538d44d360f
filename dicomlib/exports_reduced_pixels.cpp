#include <algorithm>
#include <vector>

#include "dicomlib/codec/jpeg2000.h"
#include "dicomlib/data_object.h"
#include "dicomlib/frames.h"
#include "quennic/pixels.h"

using namespace quennic;

bool DCMReadReducedImagePixels(_DcmFileFormatHnd* object, uint32_t frame, int32_t halvings,
                               void* buffer, uint16_t* columns, uint16_t* rows) {
  if (!buffer || !columns || !rows) return false;
  return call(
      false,
      [&](DataObject& read) {
        const StoredFrames frames(read);
        const FrameFormat& format = frames.format();
        const bool is_jpeg2000 = RowOf(format.syntax).codec == FrameCodec::kJpeg2000;
        // Signed values are often stored as if they were unsigned; halved, they would mix.
        if (!is_jpeg2000 || !format.is_monochrome() || format.is_signed ||
            format.bits_allocated % 8 != 0)
          return false;
        const std::vector<std::uint8_t> stream = frames.read(std::max(frame, 1u) - 1);
        const FrameShape shape{format.columns, format.rows, 1, format.bits_allocated / 8u};
        const FrameShape reduced =
            DecodeReducedJpeg2000Frame(Jpeg2000Header(stream), shape, halvings,
                                       {static_cast<std::uint8_t*>(buffer), shape.bytes()});
        *columns = static_cast<std::uint16_t>(reduced.columns);
        *rows = static_cast<std::uint16_t>(reduced.rows);
        return true;
      },
      object);
}
