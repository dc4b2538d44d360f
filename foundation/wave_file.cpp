/*
 * Reads and writes WAV files in memory. The reader walks the chunks behind the 12-byte head,
 * remembers the format and returns at the first "data" chunk that follows it; its samples are a
 * view into the given bytes, which must outlive the result. The writer puts a fixed head before a
 * copy of the samples. Numbers are copied as the machine holds them, which fits the format on
 * little-endian machines.
 */
#include "foundation/wave_file.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace station {
namespace {

// 12 bytes of RIFF head, 24 of "fmt " chunk and 8 before the samples.
constexpr std::size_t kHeader = 44;
constexpr std::uint16_t kPlain = 1, kExtensible = 0xFFFE;

// Copies because a number may lie at an unaligned place. The caller has to make sure that enough
// bytes are there.
template <class T>
T Read(std::span<const std::byte> bytes, std::size_t place) {
  T value;
  std::memcpy(&value, bytes.data() + place, sizeof value);
  return value;
}

bool StartsWith(std::span<const std::byte> bytes, std::string_view text) {
  return bytes.size() >= text.size() && std::memcmp(bytes.data(), text.data(), text.size()) == 0;
}

}  // namespace

bool IsWaveFile(std::span<const std::byte> file) {
  return file.size() >= 12 && StartsWith(file, "RIFF") && StartsWith(file.subspan(8), "WAVE");
}

std::optional<WaveSound> ReadWaveFile(std::span<const std::byte> file) {
  if (!IsWaveFile(file)) return std::nullopt;
  std::optional<WaveFormat> format;
  // Each round passes 8 bytes of chunk head, the body and a filler byte after an odd size: a size
  // of 5 moves on by 14.
  for (auto rest = file.subspan(12); rest.size() >= 8;) {
    const auto size = Read<std::uint32_t>(rest, 4);
    // A size that reaches beyond the file is cut to what is left.
    const auto body = rest.subspan(8, std::min<std::size_t>(size, rest.size() - 8));
    if (StartsWith(rest, "fmt ") && body.size() >= 16) {
      const auto kind = Read<std::uint16_t>(body, 0);
      if (kind != kPlain && kind != kExtensible) return std::nullopt;
      format = {Read<std::uint16_t>(body, 2), Read<std::int32_t>(body, 4),
                Read<std::uint16_t>(body, 14)};
    } else if (StartsWith(rest, "data") && format) {
      // Recorders write the sizes last. One that was broken off has left a file that ends here.
      const std::size_t end = std::size_t{8} + Read<std::uint32_t>(file, 4);
      // `end` is where the file's head says it ends. If that isn't beyond the start of the samples
      // and their size is 0, the sizes were never filled in, and the rest is sound. An empty
      // "data" chunk with others behind it has a later `end` and stays empty.
      const bool is_unfinished = size == 0 && end <= file.size() - rest.size() + 8;
      return WaveSound{*format, is_unfinished ? rest.subspan(8) : body};
    }
    // Chunks begin at even places.
    rest = rest.subspan(std::min<std::size_t>(rest.size(), 8 + body.size() + size % 2));
  }
  return std::nullopt;
}

std::vector<std::byte> MakeWaveFile(const WaveSound& sound) {
  std::vector<std::byte> file(kHeader + sound.Samples.size());
  std::size_t place = 0;
  const auto text = [&](std::string_view value) {
    std::memcpy(file.data() + place, value.data(), value.size());
    place += value.size();
  };
  // Writes as many bytes as the type has, so the casts below set the widths of the fields.
  const auto number = [&](auto value) {
    std::memcpy(file.data() + place, &value, sizeof value);
    place += sizeof value;
  };
  const WaveFormat& format = sound.Format;
  const auto size = static_cast<std::uint32_t>(sound.Samples.size());
  text("RIFF");
  // Counts all that follows this field: 136 for 100 bytes of samples.
  number(static_cast<std::uint32_t>(size + kHeader - 8));
  text("WAVEfmt ");
  number(std::uint32_t{16});
  number(kPlain);
  number(static_cast<std::uint16_t>(format.Channels));
  number(static_cast<std::uint32_t>(format.SamplesPerSecond));
  number(static_cast<std::uint32_t>(format.SamplesPerSecond * format.BytesPerSample()));
  number(static_cast<std::uint16_t>(format.BytesPerSample()));
  number(static_cast<std::uint16_t>(format.BitsPerSample));
  text("data");
  number(size);
  std::ranges::copy(sound.Samples, file.begin() + kHeader);
  return file;
}

}  // namespace station
