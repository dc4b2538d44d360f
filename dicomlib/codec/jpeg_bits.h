#pragma once

#include <bit>
#include <cassert>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace quennic {

// Eight bytes, the first in the highest bits.
inline std::uint64_t load_big_endian(const std::uint8_t* bytes) {
  std::uint64_t word;
  std::memcpy(&word, bytes, sizeof word);
  return __builtin_bswap64(word);
}

// Whether one of the eight bytes is 0xFF, which JPEG data treat specially.
inline bool holds_ff(std::uint64_t word) {
  return (~word - 0x0101010101010101) & word & 0x8080808080808080;
}

// The entropy-coded bits of a JPEG scan, highest first. It never goes past a marker or the end of
// the data; from there on it supplies zero bits.
class JpegBitReader {
 public:
  explicit JpegBitReader(std::span<const std::uint8_t> data)
      : next_(data.data()), end_(data.data() + data.size()) {}

  static constexpr int kBitsPerRefill = 56;

  // Afterwards so many bits at least can be looked at and skipped.
  void refill() {
    if (end_ - next_ >= 8) {
      const std::uint64_t word = load_big_endian(next_);
      if (!holds_ff(word)) {
        // Bits beyond the whole bytes that are counted come again with the next refill, unchanged.
        bits_ |= word >> available_;
        next_ += (63 - available_) >> 3;
        available_ |= kBitsPerRefill;
        return;
      }
    }
    // Through a copy, because only an object whose address nobody takes can stay in registers.
    JpegBitReader copy = *this;
    copy.refill_bytewise();
    *this = copy;
  }

  std::uint64_t window() const { return bits_; }  // the next bits, the first one highest
  void skip(int count) {
    assert(count >= 0 && count <= available_);
    bits_ <<= count;
    available_ -= count;
  }

  // Drops what is left of the current interval and steps over the next marker; its code, or 0 at
  // the end of the data.
  std::uint8_t next_marker() {
    bits_ = 0;
    available_ = 0;
    for (; end_ - next_ >= 2; ++next_) {
      if (next_[0] != 0xFF || next_[1] == 0 || next_[1] == 0xFF) continue;
      next_ += 2;
      return next_[-1];
    }
    return 0;
  }

 private:
  [[gnu::noinline]] void refill_bytewise() {
    while (available_ < kBitsPerRefill) {
      std::uint64_t byte = 0;
      if (next_ != end_ && *next_ != 0xFF) {
        byte = *next_++;
      } else if (end_ - next_ >= 2 && next_[1] == 0) {
        byte = 0xFF;
        next_ += 2;
      }
      bits_ |= byte << (56 - available_);
      available_ += 8;
    }
  }

  const std::uint8_t* next_;
  const std::uint8_t* end_;
  std::uint64_t bits_ = 0;
  int available_ = 0;
};

// Appends bits, highest first, to a JPEG stream and stuffs a zero after each byte 0xFF.
class JpegBitWriter {
 public:
  explicit JpegBitWriter(std::vector<std::uint8_t>& stream)
      : stream_(stream), size_(stream.size()) {}

  // Must come before `count` calls of put(): they write without looking at the room left.
  void reserve(std::size_t count) {
    const std::size_t most = count * 8 + 16;  // 32 bits a call, every byte stuffed
    if (stream_.size() - size_ < most) stream_.resize(size_ + most + stream_.size() / 2);
  }

  // The lowest `length` bits (at most 32) of `bits`, whose other bits are zero.
  void put(std::uint64_t bits, int length) {
    assert(length >= 0 && length <= 32 && bits >> length == 0);
    used_ += length;
    bits_ |= bits << (64 - used_);
    if (used_ > 32) write_half();
  }

  // Fills the last byte with ones, as the standard asks, and cuts the stream to its length.
  void finish() {
    reserve(2);
    if (const int padding = -used_ & 7) put((1u << padding) - 1, padding);
    while (used_ > 0) write_byte();
    stream_.resize(size_);
  }

 private:
  void write_half() {
    assert(stream_.size() - size_ >= 8);  // reserve() came before
    const std::uint32_t half = bits_ >> 32;
    if (!holds_ff(half)) {
      const std::uint32_t bytes = __builtin_bswap32(half);
      std::memcpy(&stream_[size_], &bytes, sizeof bytes);
      size_ += 4;
      bits_ <<= 32;
      used_ -= 32;
    } else {
      for (int i = 0; i < 4; ++i) write_byte();
    }
  }
  void write_byte() {
    const std::uint8_t byte = bits_ >> 56;
    stream_[size_++] = byte;
    if (byte == 0xFF) stream_[size_++] = 0;
    bits_ <<= 8;
    used_ -= 8;
  }

  std::vector<std::uint8_t>& stream_;
  std::size_t size_;  // bytes written; the vector is larger while bits are added
  std::uint64_t bits_ = 0;
  int used_ = 0;
};

}  // namespace quennic
