#include "dicomlib/codec/rle.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cstring>
#include <memory>

namespace quennic {
namespace {

constexpr std::size_t kHeaderWords = 16;
constexpr std::size_t kHeaderBytes = 4 * kHeaderWords;
constexpr std::size_t kMostSegments = 15;
constexpr std::size_t kMostRun = 128;

// The byte of a pixel that a segment holds.
std::size_t byte_of_segment(std::size_t segment, const FrameShape& shape) {
  const std::size_t sample = segment / shape.sample_bytes;
  return (sample + 1) * shape.sample_bytes - 1 - segment % shape.sample_bytes;
}

// Decodes PackBits into `plane`, behind whose end kMostRun bytes may be written: most runs are
// copied with a length that the compiler knows.
void decode_segment(std::span<const std::uint8_t> segment, std::uint8_t* plane, std::size_t size) {
  const std::uint8_t* next = segment.data();
  const std::uint8_t* const end = next + segment.size();
  std::uint8_t* to = plane;
  std::uint8_t* const plane_end = plane + size;
  while (end - next >= 2 && to < plane_end) {
    const int control = static_cast<std::int8_t>(*next++);
    if (control >= 0) {
      const std::ptrdiff_t count = std::min<std::ptrdiff_t>(control + 1, end - next);
      if (count <= 16 && end - next >= 16)
        std::memcpy(to, next, 16);
      else
        std::memcpy(to, next, count);
      to += count;
      next += count;
    } else if (control != -128) {
      const std::ptrdiff_t count = 1 - control;
      if (count <= 16)
        std::memset(to, *next, 16);
      else
        std::memset(to, *next, count);
      to += count;
      ++next;
    }
  }
  if (to < plane_end) std::memset(to, 0, plane_end - to);
}

// Puts the planes, one for each segment, together to pixels. The usual numbers of segments are
// known to the compiler.
template <std::size_t Segments>
void interleave(const std::uint8_t* planes, std::size_t plane_step, const FrameShape& shape,
                std::uint8_t* output) {
  const std::size_t segments = Segments ? Segments : shape.samples * shape.sample_bytes;
  std::array<const std::uint8_t*, kMostSegments> from;  // by byte of the pixel
  for (std::size_t s = 0; s < segments; ++s)
    from[byte_of_segment(s, shape)] = planes + s * plane_step;
  for (std::size_t i = 0; i < shape.pixels(); ++i, output += segments) {
#pragma GCC unroll 3
    for (std::size_t byte = 0; byte < segments; ++byte) output[byte] = from[byte][i];
  }
}

// Appends a row as PackBits. A pair of equal bytes between different ones joins the literal around
// it, which is as short and decodes faster.
void encode_row(std::span<const std::uint8_t> row, std::vector<std::uint8_t>& stream) {
  const std::size_t start = stream.size();
  stream.resize(start + 2 * row.size());
  std::uint8_t* to = stream.data() + start;
  std::uint8_t* literal =
      nullptr;        // control byte of the literal before `to`, when it can still grow
  bool pair = false;  // a run of two lies between that literal and `to`
  for (std::size_t x = 0; x < row.size();) {
    const std::uint8_t byte = row[x];
    const std::size_t limit = std::min(x + kMostRun, row.size());
    std::size_t end = x + 1;
    while (end < limit && row[end] == byte) ++end;
    const std::size_t run = end - x;
    x = end;

    if (run > 1) {
      pair = literal && !pair && run == 2;
      if (!pair) literal = nullptr;
      *to++ = static_cast<std::uint8_t>(1 - run);
      *to++ = byte;
      continue;
    }
    if (pair) {
      if (*literal < 126) {
        *literal += 2;
        to[-2] = to[-1];
      } else {
        literal = nullptr;
      }
      pair = false;
    }
    if (literal && *literal < 127) {
      ++*literal;
    } else {
      literal = to++;
      *literal = 0;
    }
    *to++ = byte;
  }
  stream.resize(to - stream.data());
}

void put_little_endian(std::uint8_t* to, std::size_t value) {
  for (int i = 0; i < 4; ++i) to[i] = static_cast<std::uint8_t>(value >> (8 * i));
}

std::size_t little_endian(const std::uint8_t* from) {
  return from[0] | from[1] << 8 | from[2] << 16 | std::size_t{from[3]} << 24;
}

}  // namespace

void DecodeRLEFrame(std::span<const std::uint8_t> fragment, const FrameShape& shape,
                    std::span<std::uint8_t> output) {
  assert(output.size() == shape.bytes());
  const std::size_t segments = shape.samples * shape.sample_bytes;
  if (fragment.size() <= kHeaderBytes) throw CodecError("an RLE fragment without data");
  if (segments > kMostSegments || little_endian(fragment.data()) != segments)
    throw CodecError("an RLE fragment with another number of segments than the image needs");
  std::array<std::size_t, kMostSegments + 1> offsets;
  for (std::size_t s = 0; s < segments; ++s) offsets[s] = little_endian(&fragment[4 * (s + 1)]);
  offsets[segments] = fragment.size();
  if (offsets[0] < kHeaderBytes || !std::is_sorted(offsets.begin(), offsets.begin() + segments + 1))
    throw CodecError("an RLE segment lies outside its fragment");

  const std::size_t plane_step = shape.pixels() + kMostRun;
  const auto planes = std::make_unique_for_overwrite<std::uint8_t[]>(segments * plane_step);
  for (std::size_t s = 0; s < segments; ++s)
    decode_segment(fragment.subspan(offsets[s], offsets[s + 1] - offsets[s]),
                   &planes[s * plane_step], shape.pixels());
  switch (segments) {
    case 1:
      return interleave<1>(planes.get(), plane_step, shape, output.data());
    case 2:
      return interleave<2>(planes.get(), plane_step, shape, output.data());
    case 3:
      return interleave<3>(planes.get(), plane_step, shape, output.data());
    default:
      return interleave<0>(planes.get(), plane_step, shape, output.data());
  }
}

std::vector<std::uint8_t> EncodeRLEFrame(std::span<const std::uint8_t> pixels,
                                         const FrameShape& shape) {
  const std::size_t segments = shape.samples * shape.sample_bytes;
  if (pixels.size() != shape.bytes()) throw CodecError("a frame of another size than its geometry");
  if (segments > kMostSegments) throw CodecError("RLE holds at most 15 bytes a pixel");

  std::vector<std::uint8_t> stream(kHeaderBytes);
  stream.reserve(kHeaderBytes + pixels.size());
  put_little_endian(&stream[0], segments);
  std::vector<std::uint8_t> row(shape.columns);
  for (std::size_t s = 0; s < segments; ++s) {
    put_little_endian(&stream[4 * (s + 1)], stream.size());
    const std::uint8_t* from = &pixels[byte_of_segment(s, shape)];
    for (std::size_t y = 0; y < shape.rows; ++y) {
      for (std::uint8_t& byte : row) {
        byte = *from;
        from += segments;
      }
      encode_row(row, stream);
    }
    if (stream.size() % 2) stream.push_back(0);
  }
  return stream;
}

}  // namespace quennic
