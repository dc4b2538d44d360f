#include "dicomlib/codec/avi_export.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <vector>

#include "dicomlib/codec/avi.h"
#include "dicomlib/codec/worker_pool.h"
#include "dicomlib/frames.h"

namespace quennic {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Turns decoded frames into the bitmaps of a movie.
class BitmapMaker {
 public:
  BitmapMaker(const FrameFormat& format, std::span<const std::uint16_t> lookup_table,
              double pixel_aspect_ratio)
      : format_(format), lookup_table_(lookup_table) {
    if (!(pixel_aspect_ratio > 0)) throw CodecError("a pixel aspect ratio of 0 or less");
    const bool wide = pixel_aspect_ratio > 1;
    const double columns = wide ? format.columns / pixel_aspect_ratio : format.columns;
    const double rows = wide ? format.rows : format.rows * pixel_aspect_ratio;
    columns_ = kept_positions(format.columns, static_cast<std::size_t>(columns));
    rows_ = kept_positions(format.rows, static_cast<std::size_t>(rows));
    if (columns_.empty() || rows_.empty()) throw CodecError("a movie without pixels");
    if (format.is_monochrome() &&
        (format.bits_allocated > 16 || lookup_table.size() < (1u << format.bits_allocated)))
      throw CodecError("a look-up table without an entry for every value");
  }

  std::uint32_t columns() const { return static_cast<std::uint32_t>(columns_.size()); }
  std::uint32_t rows() const { return static_cast<std::uint32_t>(rows_.size()); }

  // Of a decoded frame; the samples of a color are one byte each.
  Bytes make(std::span<const std::uint8_t> pixels, std::size_t row_bytes) const {
    Bytes bitmap(row_bytes * rows_.size());
    const std::size_t pixel_bytes = format_.is_monochrome() ? format_.bits_allocated / 8 : 3;
    std::uint8_t* row = bitmap.data() + bitmap.size();
    for (std::size_t y : rows_) {
      row -= row_bytes;
      const std::uint8_t* from = &pixels[y * format_.columns * pixel_bytes];
      std::uint8_t* to = row;
      for (std::size_t x : columns_) {
        const std::uint8_t* pixel = from + x * pixel_bytes;
        if (format_.is_monochrome()) {
          const std::size_t value = pixel_bytes == 1 ? pixel[0] : pixel[0] | pixel[1] << 8;
          std::memset(to, static_cast<std::uint8_t>(lookup_table_[value]), 3);
        } else {
          std::memcpy(to, pixel, 3);
        }
        to += 3;
      }
    }
    return bitmap;
  }

 private:
  const FrameFormat format_;  // as decoded
  std::span<const std::uint16_t> lookup_table_;
  std::vector<std::size_t> columns_, rows_;  // of the image, that the movie shows
};

}  // namespace

void export_avi(DataObject& object, const std::string& path, const AviOptions& options) {
  const StoredFrames frames(object);
  const FrameFormat decoded = decoded_format(frames.format());
  if (!frames.holds(0)) throw CodecError("an image without its first frame");
  if (decoded.bits_allocated != 8 && decoded.bits_allocated != 16)
    throw CodecError("only samples of one or two bytes can be shown");
  const BitmapMaker maker(decoded, options.lookup_table, options.pixel_aspect_ratio);
  AviWriter movie(path, maker.columns(), maker.rows(), options.frame_time_ms);

  std::vector<std::uint32_t> present;
  for (std::uint32_t i = 0; i < std::min(options.last_frame, frames.count()); ++i)
    if (frames.holds(i)) present.push_back(i);
  WorkerPool::shared().run_in_order(
      present.size(), [&](std::size_t i, Bytes& frame) { frames.read(present[i], frame); },
      [&](std::size_t, const Bytes& frame) {
        Bytes pixels(decoded.native_bytes());
        decode_frame(frame, frames.format(), ColorOrder::kBlueFirst, pixels);
        if (!decoded.is_monochrome()) narrow_samples(pixels, decoded, pixels.data());
        return maker.make(pixels, movie.row_bytes());
      },
      [&](std::size_t, const Bytes& bitmap) { movie.write(bitmap); });
  movie.finish();
}

std::vector<std::size_t> kept_positions(std::size_t source, std::size_t target) {
  assert(target <= source);
  constexpr std::size_t kMostMargin = 15;
  const std::size_t margin = std::min((source - target) / 2, kMostMargin);
  const std::size_t rest = source - 2 * margin;
  std::vector<std::size_t> kept(target);
  for (std::size_t i = 0; i < target; ++i) kept[i] = margin + i * rest / target;
  return kept;
}

}  // namespace quennic
