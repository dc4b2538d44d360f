#include <algorithm>
#include <array>
#include <optional>
#include <string>

#include "dicomlib/codec/jpeg_bits.h"
#include "dicomlib/codec/jpeg_headers.h"
#include "dicomlib/codec/jpeg_lossless.h"

namespace quennic {
namespace {

// Reads the differences of one component: a Huffman code gives the category of a difference, which
// is the number of bits after the code that tell its value. Most differences take so few bits that
// one look-up yields them whole.
class DifferenceTable {
 public:
  DifferenceTable(const HuffmanCode& code, LosslessJpegDialect dialect)
      : bits_of_16_(dialect == LosslessJpegDialect::kLegacy ? 16 : 0) {
    const auto words = code.words();
    for (std::uint8_t category : code.symbols) {
      if (category > 16) throw CodecError("a difference of more than 16 bits");
      const auto [word, length] = words[category];
      codes_.push_back({word, length, category});
      if (length + category > kIndexBits) continue;
      const int spare = kIndexBits - length;
      for (std::uint64_t tail = 0; tail < (1u << spare); ++tail) {
        const std::uint64_t window = tail << (63 - spare) << 1;
        whole_[(word << spare) | tail] =
            static_cast<std::uint32_t>(difference(window, category)) << 16 | (length + category);
      }
    }
  }

  // One refill of the reader lasts for so many calls of read().
  static constexpr int kReadsPerRefill = 4;

  std::int16_t read(JpegBitReader& bits) const {
    const std::uint32_t entry = whole_[bits.window() >> (64 - kIndexBits)];
    if (entry == 0) [[unlikely]] {
      JpegBitReader copy = bits;
      const std::int16_t value = read_long(copy);
      bits = copy;
      return value;
    }
    bits.skip(entry & 0xFF);
    return static_cast<std::int16_t>(entry >> 16);
  }

 private:
  static constexpr int kIndexBits = 11;
  static_assert(kReadsPerRefill * kIndexBits <= JpegBitReader::kBitsPerRefill);

  struct Code {
    std::uint32_t word;
    std::uint8_t length;
    std::uint8_t category;
  };

  // The difference that the highest `category` bits of `window` stand for: a first bit of 0 marks a
  // negative one (ISO/IEC 10918-1, EXTEND).
  static std::int16_t difference(std::uint64_t window, int category) {
    if (category == 0) return 0;
    const auto value = static_cast<std::uint32_t>(window >> (64 - category));
    return static_cast<std::int16_t>(window >> 63 ? value : value + 1 - (1u << category));
  }

  // Bits that are no code count as a difference of 0, as in other decoders: one damaged spot should
  // not take the rest of the picture.
  [[gnu::noinline]] std::int16_t read_long(JpegBitReader& bits) const {
    bits.refill();
    const std::uint64_t window = bits.window();
    int length = 17;
    std::int16_t value = 0;
    for (const Code& code : codes_) {
      if (window >> (64 - code.length) != code.word) continue;
      const int more = code.category == 16 ? bits_of_16_ : code.category;
      length = code.length + more;
      value = code.category == 16 && more == 0 ? -32768 : difference(window << code.length, more);
      break;
    }
    bits.skip(length);
    bits.refill();
    return value;
  }

  // By the next bits: the difference in the high half, the bits that it takes in the low one; 0
  // where it takes more.
  std::array<std::uint32_t, 1 << kIndexBits> whole_{};
  std::vector<Code> codes_;
  int bits_of_16_;
};

// The prediction from the neighbours left, above and above left. Neighbour is the type as which
// they enter the arithmetic.
template <int Predictor, class Neighbour>
int predict(std::uint16_t left, std::uint16_t above, std::uint16_t corner) {
  const int a = static_cast<Neighbour>(left);
  const int b = static_cast<Neighbour>(above);
  const int c = static_cast<Neighbour>(corner);
  switch (Predictor) {
    case 1:
      return a;
    case 2:
      return b;
    case 3:
      return c;
    case 4:
      return a + b - c;
    case 5:
      return a + ((b - c) >> 1);
    case 6:
      return b + ((a - c) >> 1);
    case 7:
      return (a + b) >> 1;
    default:
      return 0;
  }
}

using Tables = std::array<const DifferenceTable*, 3>;

// Decodes one row after `above`, of which at least the first pixel is used.
template <int Samples, int Predictor, class Neighbour>
void decode_row(JpegBitReader& reader, const Tables& tables, const std::uint16_t* above,
                std::uint16_t* row, std::size_t columns) {
  constexpr std::size_t kStep = DifferenceTable::kReadsPerRefill / Samples * Samples;
  JpegBitReader bits = reader;  // a copy of its own stays in registers
  std::array<std::uint16_t, Samples> left, corner;
  bits.refill();
#pragma GCC unroll 3
  for (int s = 0; s < Samples; ++s) {
    corner[s] = above[s];
    left[s] = row[s] = above[s] + tables[s]->read(bits);
  }
  const std::size_t end = columns * Samples;
  for (std::size_t i = Samples; i < end;) {
    bits.refill();
    for (const std::size_t stop = std::min(i + kStep, end); i < stop; i += Samples) {
#pragma GCC unroll 3
      for (int s = 0; s < Samples; ++s) {
        const std::uint16_t up = above[i + s];
        const int prediction = predict<Predictor, Neighbour>(left[s], up, corner[s]);
        corner[s] = up;
        left[s] = row[i + s] = prediction + tables[s]->read(bits);
      }
    }
  }
  reader = bits;
}

using RowDecoder = decltype(&decode_row<1, 1, std::uint16_t>);

template <int Samples, class Neighbour>
constexpr std::array<RowDecoder, 8> kRowDecoders = {
    decode_row<Samples, 0, Neighbour>, decode_row<Samples, 1, Neighbour>,
    decode_row<Samples, 2, Neighbour>, decode_row<Samples, 3, Neighbour>,
    decode_row<Samples, 4, Neighbour>, decode_row<Samples, 5, Neighbour>,
    decode_row<Samples, 6, Neighbour>, decode_row<Samples, 7, Neighbour>};

RowDecoder row_decoder(std::size_t samples, int predictor, LosslessJpegDialect dialect) {
  if (dialect == LosslessJpegDialect::kLegacy)
    return samples == 1 ? kRowDecoders<1, std::int16_t>[predictor]
                        : kRowDecoders<3, std::int16_t>[predictor];
  return samples == 1 ? kRowDecoders<1, std::uint16_t>[predictor]
                      : kRowDecoders<3, std::uint16_t>[predictor];
}

// Writes decoded samples with the width that the frame has in memory. Blocks of a fixed length
// become vector instructions.
template <class Sample>
void write_row(const std::uint16_t* __restrict row, std::size_t count, int shift,
               std::uint8_t* __restrict to) {
  constexpr std::size_t kBlock = 16;
  const auto write = [&](std::size_t i) {
    const auto sample = static_cast<Sample>(row[i] << shift);
    std::memcpy(to + i * sizeof sample, &sample, sizeof sample);
  };
  std::size_t i = 0;
  for (; i + kBlock <= count; i += kBlock)
    for (std::size_t k = 0; k < kBlock; ++k) write(i + k);
  for (; i < count; ++i) write(i);
}

}  // namespace

void DecodeLosslessJpegFrame(const JpegHeaders& headers, LosslessJpegDialect dialect,
                             const FrameShape& shape, std::span<std::uint8_t> output) {
  if (shape.samples != 1 && shape.samples != 3)
    throw CodecError("a lossless JPEG frame must have one or three components");
  if (headers.scan.size() != shape.samples)
    throw CodecError("a lossless JPEG scan must hold all components");
  if (headers.predictor > 7) throw CodecError("Undefined PSV");
  if (headers.point_transform >= headers.precision) throw CodecError("Undefined point transform");
  if (headers.restart_interval % shape.columns)
    throw CodecError("a restart interval that does not end with a row");

  std::array<std::optional<DifferenceTable>, 4> decoding_tables;
  Tables tables{};
  for (std::size_t s = 0; s < shape.samples; ++s) {
    const auto [identifier, number] = headers.scan[s];
    if (identifier != headers.components[s].identifier)
      throw CodecError("Invalid component number in SOS");
    if (number >= headers.codes.size() || !headers.codes[number])
      throw CodecError("Use of undefined Huffman table");
    if (!decoding_tables[number]) decoding_tables[number].emplace(*headers.codes[number], dialect);
    tables[s] = &*decoding_tables[number];
  }

  const RowDecoder first_row = row_decoder(shape.samples, 1, dialect);
  const RowDecoder next_row = row_decoder(shape.samples, headers.predictor, dialect);
  const std::vector<std::uint16_t> start(shape.samples,
                                         1 << (headers.precision - headers.point_transform - 1));
  std::vector<std::uint16_t> above(shape.columns * shape.samples), row(above.size());
  JpegBitReader bits(headers.scan_data);

  const auto write = shape.sample_bytes == 1 ? write_row<std::uint8_t> : write_row<std::uint16_t>;
  const std::size_t rows_per_restart = headers.restart_interval / shape.columns;
  int restart_number = 0;
  for (std::size_t y = 0; y < shape.rows; ++y) {
    const bool restart = y > 0 && rows_per_restart && y % rows_per_restart == 0;
    if (restart) {
      if (bits.next_marker() != 0xD0 + restart_number) throw CodecError("Corrupt JPEG data");
      restart_number = (restart_number + 1) % 8;
    }
    if (y == 0 || restart) {
      std::copy(start.begin(), start.end(), above.begin());
      first_row(bits, tables, above.data(), row.data(), shape.columns);
    } else {
      next_row(bits, tables, above.data(), row.data(), shape.columns);
    }
    write(row.data(), row.size(), headers.point_transform, &output[y * shape.row_bytes()]);
    above.swap(row);
  }
}

}  // namespace quennic
