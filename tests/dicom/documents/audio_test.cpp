// What somebody dictated is played as it was recorded.

#include <gtest/gtest.h>

#include <fstream>

#include "dicom/documents/audio.h"
#include "dicom/factory.h"
#include "foundation/wave_file.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

std::vector<std::byte> Tone(std::size_t size) {
  std::vector<std::byte> samples(size);
  for (std::size_t i = 0; i < size; ++i) samples[i] = std::byte(i * 7);
  return samples;
}

std::filesystem::path Write(const std::filesystem::path& path, std::span<const std::byte> bytes) {
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
  return path;
}

TEST(Audio, PlaysAsItWasRecorded) {
  const TempFolder folder;
  for (const WaveFormat& format :
       {WaveFormat{1, 8000, 8}, WaveFormat{1, 11025, 16}, WaveFormat{2, 22050, 16}}) {
    SCOPED_TRACE(format.BytesPerSample());
    const auto samples = Tone(format.BytesPerSample() * (format.SamplesPerSecond * 2 + 1));
    const auto file = MakeWaveFile({format, samples});
    const auto sound = DicomAUFromWAVFile(Write(folder / "note.wav", file), "Müller's dictation",
                                          {.StudyInstanceUID = "1.2.3"}, true);
    // As it comes back from a volume.
    const auto stored = std::dynamic_pointer_cast<TZRDicomAU>(ReadDicomObject(sound->ToBytes()));
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->WaveformAttribute.ToWaveFile(), file);
    EXPECT_EQ(stored->WaveformAttribute.NumberOfSamples(), format.SamplesPerSecond * 2 + 1);
    EXPECT_EQ(stored->WaveformAttribute.ElapseTime(), 2);
    EXPECT_TRUE(stored->IsVoiceNote());
    EXPECT_EQ(stored->SeriesAttribute.Modality(), "AU");
  }
}

TEST(Audio, OfOlderObjectsIsAWholeFileInPlaceOfItsSamples) {
  const TempFolder folder;
  const auto file = MakeWaveFile({{1, 8000, 8}, Tone(100)});
  const auto sound = DicomAUFromWAVFile(Write(folder / "note.wav", file), "Note", {}, false);
  DCMAddUint8Pixel(reinterpret_cast<const std::uint8_t*>(file.data()),
                   static_cast<std::uint32_t>(file.size()), 0x5400, 0x1010,
                   sound->DicomInfo().GetTagSQ({0x5400, 0x0100}));
  EXPECT_EQ(sound->WaveformAttribute.ToWaveFile(), file);
}

TEST(Audio, RefusesWhatNobodyCouldPlay) {
  const TempFolder folder;
  const auto with = [](WaveFormat format) { return MakeWaveFile({format, Tone(12)}); };
  auto cut = with({1, 8000, 8});
  cut.resize(30);
  for (const auto& bytes : {std::vector<std::byte>(), Tone(100), cut, with({3, 8000, 8}),
                            with({1, 8000, 4}), with({0, 8000, 16})}) {
    EXPECT_THROW(DicomAUFromWAVFile(Write(folder / "bad.wav", bytes), "", {}, false),
                 EZRWaveFormReadException);
  }
  EXPECT_THROW(DicomAUFromWAVFile(folder / "missing.wav", "", {}, false), EZRWaveFormReadException);
}

}  // namespace
}  // namespace station
