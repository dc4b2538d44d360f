/*
 * Walks the marker segments of a JPEG stream from its start marker to its first scan header and
 * keeps what they say about picture, tables and scan. The take helpers shorten the span they are
 * given, so the span itself is the reading position, and running out of bytes throws CodecError.
 * The constructor cuts out each segment by its length and passes it to read_segment, which picks
 * the reader. What follows the scan header becomes scan_data, a view into the caller's bytes.
 */
#include "dicomlib/codec/jpeg_headers.h"

#include <string>

#include "dicomlib/codec/frame_shape.h"

namespace quennic {
namespace {

enum Marker : std::uint8_t {
  kTem = 0x01,
  kSof0 = 0xC0,
  kSof3 = 0xC3,
  kDht = 0xC4,
  kSof15 = 0xCF,
  kRst0 = 0xD0,
  kRst7 = 0xD7,
  kSoi = 0xD8,
  kEoi = 0xD9,
  kSos = 0xDA,
  kDri = 0xDD,
  kSof55 = 0xF7,  // JPEG-LS
};

std::span<const std::uint8_t> take(std::span<const std::uint8_t>& from, std::size_t count) {
  if (count > from.size()) throw CodecError("the JPEG headers end early");
  const auto taken = from.first(count);
  from = from.subspan(count);
  return taken;
}
std::uint8_t take_byte(std::span<const std::uint8_t>& from) {
  return take(from, 1)[0];
}
std::uint16_t take_word(std::span<const std::uint8_t>& from) {
  const auto bytes = take(from, 2);
  return static_cast<std::uint16_t>(bytes[0] << 8 | bytes[1]);
}

// The start may follow up to a hundred pairs of other bytes.
void skip_to_start(std::span<const std::uint8_t>& stream) {
  // Steps by whole pairs, so a start marker at an odd offset is not found.
  for (int pair = 0; pair < 100 && stream.size() >= 2; ++pair)
    if (take_word(stream) == (0xFF00 | kSoi)) return;
  throw CodecError("Not a JPEG file");
}

// Skips stray bytes, stuffed zeros and repeated 0xFF: from 12 FF 00 FF FF C4 it returns C4. Only a
// marker or the end of the data, which throws, ends the search.
std::uint8_t take_marker(std::span<const std::uint8_t>& stream) {
  for (;;) {
    while (take_byte(stream) != 0xFF) {
    }
    std::uint8_t marker = take_byte(stream);
    while (marker == 0xFF) marker = take_byte(stream);
    if (marker != 0) return marker;
  }
}

}  // namespace

JpegHeaders::JpegHeaders(std::span<const std::uint8_t> stream) {
  skip_to_start(stream);
  std::uint8_t marker;
  do {
    marker = take_marker(stream);
    // These markers have no length field; reading one would swallow the bytes of the next marker.
    if (marker == kTem || (marker >= kRst0 && marker <= kRst7)) continue;
    if (marker == kSoi || marker == kEoi) throw CodecError("a JPEG stream without a picture");
    const std::size_t length = take_word(stream);
    // The length counts its own two bytes, so a smaller one would make the subtraction below wrap
    // around.
    if (length < 2) throw CodecError("a JPEG segment without its length");
    read_segment(marker, take(stream, length - 2));
  } while (marker != kSos);
  if (components.empty()) throw CodecError("a JPEG scan without a frame header");
  scan_data = stream;
}

void JpegHeaders::read_segment(std::uint8_t marker, std::span<const std::uint8_t> segment) {
  if (marker == kDht) {
    read_tables(segment);
  } else if (marker == kDri) {
    if (segment.size() != 2) throw CodecError("Bogus length in DRI");
    restart_interval = take_word(segment);
  } else if (marker == kSos) {
    read_scan(segment);
  } else if ((marker >= kSof0 && marker <= kSof3) || marker == kSof55) {
    lossless = marker == kSof3;
    read_frame(segment);
  } else if (marker > kSof3 && marker <= kSof15) {
    // The range includes 0xC4, but the first branch has already taken that. Segments of markers
    // that match no branch are skipped.
    throw CodecError("Unsupported SOF marker type " + std::to_string(marker));
  }
}

void JpegHeaders::read_tables(std::span<const std::uint8_t> segment) {
  // One segment may hold several tables; a later one replaces an earlier one of the same number.
  while (!segment.empty()) {
    const std::uint8_t number = take_byte(segment);
    HuffmanCode code;
    std::size_t symbols = 0;
    for (int length = 1; length <= 16; ++length) symbols += code.count[length] = take_byte(segment);
    if (symbols > 256) throw CodecError("Bogus DHT counts");
    const auto values = take(segment, symbols);
    code.symbols.assign(values.begin(), values.end());
    // Tables for the coefficients of lossy JPEG have higher numbers.
    if (number < codes.size()) codes[number] = std::move(code);
  }
}

void JpegHeaders::read_frame(std::span<const std::uint8_t> segment) {
  precision = take_byte(segment);
  rows = take_word(segment);
  columns = take_word(segment);
  const std::size_t count = take_byte(segment);
  if (!rows || !columns || !count) throw CodecError("Empty JPEG image (DNL not supported)");
  if (precision < 2 || precision > 16) throw CodecError("Unsupported JPEG data precision");
  // Three bytes for each component: identifier, sampling and a third that is not kept.
  if (segment.size() != 3 * count) throw CodecError("Bogus SOF length");
  components.clear();
  for (; !segment.empty(); segment = segment.subspan(3))
    components.push_back({segment[0], segment[1]});
}

void JpegHeaders::read_scan(std::span<const std::uint8_t> segment) {
  const std::size_t count = take_byte(segment);
  if (count < 1 || count > 4 || segment.size() != 2 * count + 3)
    throw CodecError("Bogus SOS length");
  for (std::size_t i = 0; i < count; ++i, segment = segment.subspan(2))
    scan.push_back({segment[0], static_cast<std::uint8_t>(segment[1] >> 4)});
  // The loop has left three bytes: the predictor, one that is ignored, and one whose low half is
  // the point transform.
  predictor = segment[0];
  point_transform = segment[2] & 15;
}

}  // namespace quennic
