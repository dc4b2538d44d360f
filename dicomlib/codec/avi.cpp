#include "dicomlib/codec/avi.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <filesystem>
#include <limits>
#include <string_view>
#include <system_error>
#include <utility>

namespace quennic {
namespace {

constexpr std::size_t kChunkHeader = 8;
constexpr std::size_t kIndexEntry = 16;

// Builds RIFF: chunks of a four-letter name, a length and a body, which may hold other chunks.
class RiffBuilder {
 public:
  void text(std::string_view letters) {
    bytes_.insert(bytes_.end(), letters.begin(), letters.end());
  }
  void word(std::uint32_t value) { number(value, 2); }
  void dword(std::uint64_t value) { number(value, 4); }
  void dwords(std::initializer_list<std::uint64_t> values) {
    for (std::uint64_t value : values) dword(value);
  }

  // `tail`: bytes of the chunk's body that follow what `body` builds.
  template <class Body>
  void chunk(std::string_view name, Body body, std::uint64_t tail = 0) {
    text(name);
    const std::size_t length_at = bytes_.size();
    dword(0);
    body();
    const std::uint64_t length = bytes_.size() - length_at - 4 + tail;
    for (int i = 0; i < 4; ++i)
      bytes_[length_at + i] = static_cast<std::uint8_t>(length >> (8 * i));
  }

  std::vector<std::uint8_t> take() { return std::move(bytes_); }

 private:
  void number(std::uint64_t value, int count) {
    for (int i = 0; i < count; ++i) bytes_.push_back(static_cast<std::uint8_t>(value >> (8 * i)));
  }

  std::vector<std::uint8_t> bytes_;
};

[[noreturn]] void fail(const std::string& path) {
  throw std::system_error(errno ? errno : EIO, std::generic_category(), path);
}

}  // namespace

AviWriter::AviWriter(std::string path, std::uint32_t columns, std::uint32_t rows,
                     double frame_time_ms)
    : path_(std::move(path)),
      columns_(columns),
      rows_(rows),
      row_bytes_((std::size_t{columns} * 3 + 3) / 4 * 4),
      frame_time_ms_(static_cast<std::uint32_t>(  // also of what is no number
          std::fmin(std::fmax(std::floor(frame_time_ms + 0.5), 1.0), 1000.0 * 3600))),
      file_(path_, std::ios::binary | std::ios::trunc) {
  if (!file_) fail(path_);
  write_bytes(headers());
}

AviWriter::~AviWriter() {
  if (finished_) return;
  file_.close();
  std::error_code ignored;
  std::filesystem::remove(path_, ignored);
}

// The lengths in it follow from the number of frames, so it is written first to take its place and
// again when all frames are there.
std::vector<std::uint8_t> AviWriter::headers() const {
  const std::uint64_t image = frame_bytes();
  const std::uint64_t movie = frames_ * (kChunkHeader + image);
  const std::uint64_t index = kChunkHeader + frames_ * kIndexEntry;
  RiffBuilder riff;
  const auto main_header = [&] {
    constexpr std::uint32_t kHasIndex = 0x10;
    riff.dwords({frame_time_ms_ * 1000ull, image * 1000 / frame_time_ms_, 0, kHasIndex, frames_, 0,
                 1, image, columns_, rows_, 0, 0, 0, 0});
  };
  const auto stream_header = [&] {
    constexpr std::uint32_t kQuality = 5000;
    riff.text("vids");
    riff.dwords({0, 0, 0, 0, frame_time_ms_, 1000, 0, frames_, image, kQuality, image});
    riff.word(0);
    riff.word(0);
    riff.word(columns_);
    riff.word(rows_);
  };
  const auto bitmap_header = [&] {
    riff.dwords({40, columns_, rows_});
    riff.word(1);
    riff.word(24);
    riff.dwords({0, image, 0, 0, 0, 0});
    riff.dword(0);  // an unused palette entry, which some players expect
  };
  riff.chunk(
      "RIFF",
      [&] {
        riff.text("AVI ");
        riff.chunk("LIST", [&] {
          riff.text("hdrl");
          riff.chunk("avih", main_header);
          riff.chunk("LIST", [&] {
            riff.text("strl");
            riff.chunk("strh", stream_header);
            riff.chunk("strf", bitmap_header);
          });
        });
        riff.chunk(
            "LIST", [&] { riff.text("movi"); }, movie);
      },
      movie + index);
  return riff.take();
}

void AviWriter::write(std::span<const std::uint8_t> frame) {
  const std::uint64_t length =
      (frames_ + 1ull) * (kChunkHeader + frame_bytes() + kIndexEntry) + 1024;
  if (length > std::numeric_limits<std::uint32_t>::max())
    throw std::system_error(EFBIG, std::generic_category(), path_);
  RiffBuilder chunk;
  chunk.text("00db");
  chunk.dword(frame.size());
  write_bytes(chunk.take());
  write_bytes(frame);
  ++frames_;
}

void AviWriter::finish() {
  RiffBuilder index;
  index.chunk("idx1", [&] {
    constexpr std::uint32_t kKeyFrame = 0x10;
    for (std::uint64_t i = 0; i < frames_; ++i) {
      index.text("00db");
      // Positions count from the letters "movi".
      index.dwords({kKeyFrame, 4 + i * (kChunkHeader + frame_bytes()), frame_bytes()});
    }
  });
  write_bytes(index.take());
  file_.seekp(0);
  write_bytes(headers());
  file_.close();
  if (!file_) fail(path_);
  finished_ = true;
}

void AviWriter::write_bytes(std::span<const std::uint8_t> bytes) {
  errno = 0;
  if (!file_.write(reinterpret_cast<const char*>(bytes.data()), bytes.size())) fail(path_);
}

}  // namespace quennic
