#include "dicomlib/inflate.h"

#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <span>
#include <stdexcept>
#include <system_error>
#include <vector>

#include "dicomlib/byte_source.h"

namespace quennic {
namespace {

constexpr std::size_t kWindow = 16 * 1024;
constexpr std::size_t kMostInMemory = 64 << 20;

// Pixel Data of 32 bits, and as much for the rest as anybody needs.
constexpr std::uint64_t kMostInflated = (std::uint64_t{1} << 32) + kMostInMemory;

// Bytes that move from memory into a file when they become too many.
class Inflated {
 public:
  // Room for the next bytes.
  std::span<std::uint8_t> room() {
    if (bytes_.size() - size_ < kWindow) {
      if (bytes_.size() >= kMostInMemory) move_to_file();
      bytes_.resize(std::clamp(2 * bytes_.size(), 4 * kWindow, kMostInMemory));
    }
    return std::span(bytes_).subspan(size_);
  }

  void add(std::size_t count) {
    size_ += count;
    if (in_file_ + size_ > kMostInflated)
      throw std::runtime_error("a deflated dataset longer than any can be");
  }

  std::shared_ptr<const ByteSource> source() && {
    if (!file_) {
      bytes_.resize(size_);
      return ByteSource::of(std::move(bytes_));
    }
    move_to_file();
    if (std::fflush(file_.get()) != 0) fail();
    const int descriptor = ::dup(::fileno(file_.get()));
    if (descriptor < 0) fail();
    return ByteSource::of_file(descriptor);
  }

 private:
  void move_to_file() {
    if (!file_) file_.reset(std::tmpfile());
    if (!file_ || std::fwrite(bytes_.data(), 1, size_, file_.get()) != size_) fail();
    in_file_ += size_;
    size_ = 0;
  }

  [[noreturn]] static void fail() {
    throw std::system_error(errno, std::generic_category(), "a long deflated dataset");
  }

  std::vector<std::uint8_t> bytes_;
  std::size_t size_ = 0;  // of those in memory that count
  std::uint64_t in_file_ = 0;
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> file_{nullptr, std::fclose};
};

}  // namespace

std::shared_ptr<const ByteSource> InflateRest(const ByteSource& source, std::uint64_t position) {
  std::uint8_t first[2] = {};
  source.read(position, first, 2);
  const bool has_header = (first[0] & 0x0f) == Z_DEFLATED && (first[0] * 256 + first[1]) % 31 == 0;

  z_stream stream{};
  if (inflateInit2(&stream, has_header ? MAX_WBITS : -MAX_WBITS) != Z_OK) throw std::bad_alloc();
  const std::unique_ptr<z_stream, int (*)(z_stream*)> end(&stream, inflateEnd);
  std::vector<std::uint8_t> input(kWindow);
  Inflated output;
  for (int result = Z_OK; result == Z_OK;) {
    if (stream.avail_in == 0) {
      const std::size_t count = source.read(position, input.data(), input.size());
      if (count == 0) break;
      position += count;
      stream.next_in = input.data();
      stream.avail_in = static_cast<uInt>(count);
    }
    const std::span room = output.room();
    stream.next_out = room.data();
    stream.avail_out = static_cast<uInt>(room.size());
    result = inflate(&stream, Z_NO_FLUSH);
    output.add(room.size() - stream.avail_out);
  }
  return std::move(output).source();
}

}  // namespace quennic
