#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace station {

// How the samples of plain (PCM) sound are to be played.
struct WaveFormat {
  int Channels = 1;
  int SamplesPerSecond = 8000;
  int BitsPerSample = 8;

  int BytesPerSample() const { return Channels * (BitsPerSample / 8); }  // of all channels
  bool operator==(const WaveFormat&) const = default;
};

struct WaveSound {
  WaveFormat Format;
  std::span<const std::byte> Samples;  // those of the channels by turns
};

bool IsWaveFile(std::span<const std::byte> file);

// The sound in a WAV file; nothing for one that is no such file, or isn't plain sound. A file that
// was cut off has the samples that are left.
std::optional<WaveSound> ReadWaveFile(std::span<const std::byte> file);

std::vector<std::byte> MakeWaveFile(const WaveSound& sound);

}  // namespace station
