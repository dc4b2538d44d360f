/*
 * Encodes a frame as a lossless JPEG stream in two passes over the pixels. The first counts how
 * often each category of difference occurs and derives a Huffman code for each component; the
 * second writes the differences with these codes. Both passes go through visit_rows and
 * visit_differences, so they see the same differences and the second meets no category that was
 * not counted. The headers come between them, because they carry the codes and the scan is
 * appended behind them.
 */
#include <array>
#include <bit>
#include <cstring>

#include "dicomlib/codec/huffman.h"
#include "dicomlib/codec/jpeg_bits.h"
#include "dicomlib/codec/jpeg_lossless.h"

namespace quennic {
namespace {

constexpr int kCategories = 17;

// The number of bits of a difference's absolute value; 16 only for -32768.
int category(std::int16_t difference) {
  // The absolute value is taken as an int, so that of -32768 does not overflow: 32768 has 16 bits.
  // A difference of -5 gives 3, one of 0 gives 0.
  return std::bit_width(static_cast<std::uint32_t>(std::abs(difference)));
}

// Calls visit(component, difference) for every sample of a row in the order of the stream. Each
// sample is predicted by its left neighbour, the first of a row by the one above it.
template <class Sample, int Samples, class Visit>
void visit_differences(const std::uint8_t* row, std::array<std::uint16_t, Samples>& first,
                       std::size_t columns, Visit visit) {
  std::array<std::uint16_t, Samples> left = first;
  for (std::size_t x = 0; x < columns; ++x, row += Samples * sizeof(Sample)) {
    for (int s = 0; s < Samples; ++s) {
      Sample sample;
      std::memcpy(&sample, row + s * sizeof(Sample), sizeof sample);
      // Differences wrap modulo 65536, and the decoder's addition wraps back: 65535 after 0 is
      // stored as -1.
      visit(s, static_cast<std::int16_t>(sample - left[s]));
      left[s] = sample;
      // Kept for the row below, whose first pixel is predicted from it.
      if (x == 0) first[s] = sample;
    }
  }
}

template <class Sample, int Samples>
class Encoder {
 public:
  Encoder(const std::uint8_t* pixels, const FrameShape& shape) : pixels_(pixels), shape_(shape) {}

  // For one use only, since the finished stream is moved out. The end marker must wait until
  // write_scan has cut the stream to its length.
  std::vector<std::uint8_t> encode() {
    find_codes();
    write_headers();
    write_scan();
    stream_.insert(stream_.end(), {0xFF, 0xD9});
    return std::move(stream_);
  }

 private:
  template <class Visit>
  void visit_rows(Visit visit) const {
    std::array<std::uint16_t, Samples> first;
    // The first pixel of the frame is predicted as half the range, 128 or 32768, the value a
    // decoder starts from. Each pass sets this anew.
    first.fill(1 << (8 * sizeof(Sample) - 1));
    for (std::size_t y = 0; y < shape_.rows; ++y) visit(pixels_ + y * shape_.row_bytes(), first);
  }

  void find_codes() {
    std::array<std::array<std::uint64_t, kCategories>, Samples> frequencies{};
    visit_rows([&](const std::uint8_t* row, auto& first) {
      visit_differences<Sample, Samples>(
          row, first, shape_.columns,
          [&](int s, std::int16_t difference) { ++frequencies[s][category(difference)]; });
    });
    for (int s = 0; s < Samples; ++s) codes_[s] = optimal_huffman_code(frequencies[s]);
  }

  void put_word(std::size_t word) {
    stream_.push_back(static_cast<std::uint8_t>(word >> 8));
    stream_.push_back(static_cast<std::uint8_t>(word));
  }

  void write_headers() {
    put_word(0xFFD8);
    put_word(0xFFC3);
    // The length counts itself: 11 for one component, 17 for three.
    put_word(8 + 3 * Samples);
    // The precision is the full width of a sample in memory, 8 or 16, even if the values use fewer
    // bits.
    stream_.push_back(8 * sizeof(Sample));
    put_word(shape_.rows);
    put_word(shape_.columns);
    stream_.push_back(Samples);
    for (std::uint8_t s = 0; s < Samples; ++s) stream_.insert(stream_.end(), {s, 0x11, 0});

    for (std::uint8_t s = 0; s < Samples; ++s) {
      const HuffmanCode& code = codes_[s];
      put_word(0xFFC4);
      put_word(19 + code.symbols.size());
      stream_.push_back(s);
      // A table lists its counts for lengths 1 to 16, so entry 0 is left out.
      stream_.insert(stream_.end(), code.count.begin() + 1, code.count.end());
      stream_.insert(stream_.end(), code.symbols.begin(), code.symbols.end());
    }

    put_word(0xFFDA);
    put_word(6 + 2 * Samples);
    stream_.push_back(Samples);
    // Each component names its own table, whose number belongs in the high half of the byte.
    for (std::uint8_t s = 0; s < Samples; ++s)
      stream_.insert(stream_.end(), {s, static_cast<std::uint8_t>(s << 4)});
    stream_.insert(stream_.end(), {1, 0, 0});  // predictor 1, no point transform
  }

  void write_scan() {
    std::array<std::array<HuffmanCode::Word, 256>, Samples> words;
    for (int s = 0; s < Samples; ++s) words[s] = codes_[s].words();
    // The writer notes the present end of the stream and enlarges the vector ahead of its bits, so
    // the headers must be complete and nothing else may append before finish().
    JpegBitWriter bits(stream_);
    visit_rows([&](const std::uint8_t* row, auto& first) {
      // One put() for each sample of the row; the writer does not check for room itself.
      bits.reserve(std::size_t{shape_.columns} * Samples);
      visit_differences<Sample, Samples>(
          row, first, shape_.columns, [&](int s, std::int16_t difference) {
            const int size = category(difference);
            const auto [code, length] = words[s][size];
            // A category's bits tell a negative difference by being one less; 16 has none.
            const int more = size == 16 ? 0 : size;
            // For -5 the size is 3 and the low three bits of -6 are 010; the decoder sees the
            // leading 0 and computes 2 + 1 - 8 = -5. For 5 they are 101.
            const std::uint32_t value =
                static_cast<std::uint32_t>(difference - (difference < 0)) & ((1u << more) - 1);
            bits.put(code << more | value, length + more);
          });
    });
    bits.finish();
  }

  const std::uint8_t* pixels_;
  const FrameShape& shape_;
  std::array<HuffmanCode, Samples> codes_;
  std::vector<std::uint8_t> stream_;
};

template <class Sample>
std::vector<std::uint8_t> encode(const std::uint8_t* pixels, const FrameShape& shape) {
  switch (shape.samples) {
    case 1:
      return Encoder<Sample, 1>(pixels, shape).encode();
    case 3:
      return Encoder<Sample, 3>(pixels, shape).encode();
    default:
      throw CodecError("a lossless JPEG frame must have one or three components");
  }
}

}  // namespace

std::vector<std::uint8_t> EncodeLosslessJpegFrame(std::span<const std::uint8_t> pixels,
                                                  const FrameShape& shape) {
  // The encoder reads through a bare pointer, so the size has to match the geometry beforehand.
  if (pixels.size() != shape.bytes()) throw CodecError("a frame of another size than its geometry");
  // The frame header has 16 bits each for rows and columns.
  if (pixels.empty() || shape.columns > 65535 || shape.rows > 65535)
    throw CodecError("Maximum image dimension for JFIF is 65535 pixels");
  return shape.sample_bytes == 1 ? encode<std::uint8_t>(pixels.data(), shape)
                                 : encode<std::uint16_t>(pixels.data(), shape);
}

}  // namespace quennic
