// What somebody dictated is played as it was recorded.

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>

#include "dicom/documents/audio.h"
#include "dicom/factory.h"
#include "foundation/wave_file.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

// The values wrap at 256, so they run 0, 7, 14 up to 252 and go on with 3. As 7 is odd, the
// pattern repeats only after 256 bytes, and a lost, swapped or shifted byte shows in a comparison.
std::vector<std::byte> Tone(std::size_t size) {
  std::vector<std::byte> samples(size);
  for (std::size_t i = 0; i < size; ++i) samples[i] = std::byte(i * 7);
  return samples;
}

// The stream is a temporary that closes at the end of its statement, so the bytes are on disk
// before the path is returned. A file of the same name is replaced, which lets the loops below
// reuse one name.
std::filesystem::path Write(const std::filesystem::path& path, std::span<const std::byte> bytes) {
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
  return path;
}

TEST(Audio, PlaysAsItWasRecorded) {
  const TempFolder folder;
  for (const WaveFormat& format : {WaveFormat{1, 8000, 8}, WaveFormat{1, 11025, 16},
                                   WaveFormat{2, 22050, 16}, WaveFormat{4, 16000, 16}}) {
    SCOPED_TRACE(format.BytesPerSample());
    // Two seconds and one sample more, where a sample spans all channels. At 8000 Hz, 8 bits and
    // one channel that makes 16001 bytes, an odd number, while DICOM values have even lengths, so
    // padding must not come back as sound. The extra sample also shows that the elapsed time is
    // cut to whole seconds.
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
    ASSERT_EQ(stored->WaveformAttribute.NumOfChannelDefinition(), format.Channels);
    const auto channel = stored->WaveformAttribute.GetChannelDefinition(format.Channels - 1);
    EXPECT_EQ(channel->BitsStored(), format.BitsPerSample);
    EXPECT_EQ(channel->ChannelSource(), "Dictation Audio");
    // Channels count from zero, so this index is one past the last and has to give nothing instead
    // of throwing.
    EXPECT_FALSE(stored->WaveformAttribute.GetChannelDefinition(format.Channels));

    auto broken_off = file;  // before its recorder wrote the sizes
    // In a header of 44 bytes, offset 4 holds the size of the RIFF chunk and offset 40 that of the
    // samples. With both zero the length has to come from the file itself, and the result must
    // carry the right sizes again.
    for (const int place : {4, 40}) std::fill_n(broken_off.begin() + place, 4, std::byte{});
    EXPECT_EQ(DicomAUFromWAVFile(Write(folder / "note.wav", broken_off), "", {}, false)
                  ->WaveformAttribute.ToWaveFile(),
              file);
  }
}

TEST(Audio, OfOlderObjectsIsAWholeFileInPlaceOfItsSamples) {
  const TempFolder folder;
  const auto file = MakeWaveFile({{1, 8000, 8}, Tone(100)});
  const auto sound = DicomAUFromWAVFile(Write(folder / "note.wav", file), "Note", {}, false);
  // Puts the complete file, header included, where the bare samples were. ToWaveFile has to notice
  // this and hand it out as it is, since a second header around it would make the first one
  // audible.
  DCMAddUint8Pixel(reinterpret_cast<const std::uint8_t*>(file.data()),
                   static_cast<std::uint32_t>(file.size()), 0x5400, 0x1010,
                   sound->DicomInfo().GetTagSQ({0x5400, 0x0100}));
  EXPECT_EQ(sound->WaveformAttribute.ToWaveFile(), file);
}

TEST(Audio, OfOtherMakersIsPlayedWhateverItsSamplesAre) {
  const TempFolder folder;
  const auto file = MakeWaveFile({{1, 8000, 8}, Tone(2)});
  const auto sound = DicomAUFromWAVFile(Write(folder / "note.wav", file), "Note", {}, false);
  DcmItem* const waveform = sound->DicomInfo().GetTagSQ({0x5400, 0x0100});
  // Stores one 16-bit word as the whole waveform and returns what is played as 16-bit values. A
  // result that can't be read gives an empty list, so the comparison fails without touching a
  // missing value.
  const auto play = [&](const char* interpretation, std::uint16_t bits, std::uint16_t samples) {
    DCMSetDICOMTagStr(waveform, 0x5400, 0x1006, interpretation);
    DCMSetDICOMTagUint16(waveform, 0x5400, 0x1004, bits);
    DCMSetDICOMTagUint16Array(waveform, 0x5400, 0x1010, &samples, 1);
    const auto played = sound->WaveformAttribute.ToWaveFile();
    const auto read = ReadWaveFile(played);
    std::vector<std::int16_t> values(read ? read->Samples.size() / 2 : 0);
    if (read) std::memcpy(values.data(), read->Samples.data(), read->Samples.size());
    return values;
  };
  DCMSetDICOMTagUint32(waveform, 0x003A, 0x0010, 1);
  EXPECT_EQ(play("SS", 16, 0x1234), std::vector<std::int16_t>{0x1234}) << "words";
  // Unsigned samples have their zero at 0x8000, so 0x8001 becomes 1.
  EXPECT_EQ(play("US", 16, 0x8001), std::vector<std::int16_t>{1}) << "unsigned ones";
  // Now the word holds two samples of 8 bits, the low byte first: 0xFF00 is played as 0x00 and
  // then 0xFF.
  DCMSetDICOMTagUint32(waveform, 0x003A, 0x0010, 2);
  EXPECT_EQ(play("MB", 8, 0xFF00), (std::vector<std::int16_t>{-32124, 0})) << "mu-law";
  EXPECT_EQ(play("AB", 8, 0x55AA), (std::vector<std::int16_t>{32256, -8})) << "A-law";
  // Wave files keep 8-bit samples unsigned, so 0x02 and 0x01 become 0x82 and 0x81. Read together
  // as one word they are 0x8182, which is -0x7E7E.
  EXPECT_EQ(play("SB", 8, 0x0102), std::vector<std::int16_t>{-0x7E7E}) << "signed bytes";
}

TEST(Audio, RefusesWhatNobodyCouldPlay) {
  const TempFolder folder;
  const auto with = [](WaveFormat format) { return MakeWaveFile({format, Tone(12)}); };
  // The copy is taken before either is shortened. One then ends within its header, the other right
  // after it, with no samples although the header still announces twelve bytes.
  auto cut = with({1, 8000, 8}), silent = cut;
  cut.resize(30);
  silent.resize(44);
  for (const auto& bytes : {std::vector<std::byte>(), Tone(100), cut, silent, with({13, 8000, 8}),
                            with({1, 8000, 4}), with({0, 8000, 16})}) {
    EXPECT_THROW(DicomAUFromWAVFile(Write(folder / "bad.wav", bytes), "", {}, false),
                 EZRWaveFormReadException);
  }
  EXPECT_THROW(DicomAUFromWAVFile(folder / "missing.wav", "", {}, false), EZRWaveFormReadException);
}

}  // namespace
}  // namespace station
