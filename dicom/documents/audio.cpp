#include "dicom/documents/audio.h"

#include <cmath>
#include <cstring>
#include <fstream>
#include <iterator>

#include "data/dicomtypes/dicom_dates.h"
#include "dicom/factory.h"
#include "dicom/modules/codes.h"
#include "foundation/text.h"
#include "foundation/utc_offset.h"
#include "foundation/wave_file.h"

namespace station {
namespace {

constexpr const char* kBasicVoiceAudio = "1.2.840.10008.5.1.4.1.1.9.4.1";
const DicomClass<TZRDicomAU> sounds{kBasicVoiceAudio};

constexpr DcmTagKey kWaveforms{0x5400, 0x0100};
constexpr DcmTagKey kData{0x5400, 0x1010};
constexpr DcmTagKey kBits{0x5400, 0x1004};
constexpr DcmTagKey kInterpretation{0x5400, 0x1006};
constexpr DcmTagKey kOriginality{0x003A, 0x0004};
constexpr DcmTagKey kChannels{0x003A, 0x0005};
constexpr DcmTagKey kSamples{0x003A, 0x0010};
constexpr DcmTagKey kFrequency{0x003A, 0x001A};
constexpr DcmTagKey kTitle{0x003A, 0x0020};
constexpr DcmTagKey kChannelDefinitions{0x003A, 0x0200};
constexpr DcmTagKey kBitsStored{0x003A, 0x021A};
constexpr DcmTagKey kSource{0x003A, 0x0208};
constexpr DcmTagKey kSensitivityUnit{0x003A, 0x0211};
constexpr const char* kVoiceNote = "VOICE NOTE";

// The sample that a telephone's eight bits stand for (ITU-T G.711).
std::int16_t ExpandMuLaw(std::uint8_t code) {
  code = ~code;
  const int size = ((((code & 0x0F) << 3) + 0x84) << (code >> 4 & 7)) - 0x84;
  return static_cast<std::int16_t>(code & 0x80 ? -size : size);
}
std::int16_t ExpandALaw(std::uint8_t code) {
  code ^= 0x55;
  const int segment = code >> 4 & 7, step = (code & 0x0F) << 4;
  const int size = segment == 0 ? step + 8 : (step + 0x108) << (segment - 1);
  return static_cast<std::int16_t>(code & 0x80 ? size : -size);
}

std::vector<std::byte> Expand(std::span<const std::byte> codes,
                              std::int16_t (*expand)(std::uint8_t)) {
  std::vector<std::byte> samples(codes.size() * 2);
  for (std::size_t i = 0; i < codes.size(); ++i) {
    const std::int16_t sample = expand(std::to_integer<std::uint8_t>(codes[i]));
    std::memcpy(&samples[2 * i], &sample, sizeof sample);
  }
  return samples;
}

// Wave files hold signed words and unsigned bytes. This makes them of the other kind.
std::vector<std::byte> MoveZero(std::span<const std::byte> samples, int sample_bytes) {
  std::vector<std::byte> moved(samples.begin(), samples.end());
  for (std::size_t i = sample_bytes - 1; i < moved.size(); i += sample_bytes) {
    moved[i] ^= std::byte(0x80);
  }
  return moved;
}

void SetUint32(TDicomInfo& item, DcmTagKey tag, std::size_t value) {
  DCMSetDICOMTagUint32(item.Dataset(), tag.Group, tag.Element, static_cast<std::uint32_t>(value));
}

void WriteMeaning(TDicomInfo& channel, DcmTagKey sequence, const std::string& meaning) {
  WriteCode(channel, sequence,
            {.Code = "DICTATION", .Description = meaning, .CodingSchemeDesignator = kCodingScheme});
}

}  // namespace

int TZRChannelDefinitionAttribute::BitsStored() const {
  return GetTagUint16(kBitsStored);
}
void TZRChannelDefinitionAttribute::SetBitsStored(int bits) {
  SetTagUint16(kBitsStored, static_cast<std::uint16_t>(bits));
}
std::string TZRChannelDefinitionAttribute::ChannelSource() const {
  return ReadCode(*this, kSource).Description;
}
void TZRChannelDefinitionAttribute::SetChannelSource(const std::string& meaning) {
  WriteMeaning(*this, kSource, meaning);
}
std::string TZRChannelDefinitionAttribute::ChannelSensitivityUnit() const {
  return ReadCode(*this, kSensitivityUnit).Description;
}
void TZRChannelDefinitionAttribute::SetChannelSensitivityUnit(const std::string& meaning) {
  WriteMeaning(*this, kSensitivityUnit, meaning);
}

TDicomInfo TZRWaveformAttribute::Waveform() const {
  DcmItem* const item = GetTagSQ(kWaveforms);
  return item ? TDicomInfo(File(), item) : TDicomInfo(*this);
}

int TZRWaveformAttribute::NumberOfChannels() const {
  return Waveform().GetTagUint16(kChannels);
}
int TZRWaveformAttribute::NumberOfSamples() const {
  return static_cast<int>(Waveform().GetTagUint32(kSamples));
}
double TZRWaveformAttribute::SamplingFrequency() const {
  return Waveform().GetTagFloat(kFrequency);
}
int TZRWaveformAttribute::BitsAlloc() const {
  return Waveform().GetTagUint16(kBits);
}
std::string TZRWaveformAttribute::Title() const {
  return Waveform().GetTagStr(kTitle);
}

void TZRWaveformAttribute::SetTitle(const std::string& title) {
  TDicomInfo(File(), FirstItem(kWaveforms)).SetTagStr(kTitle, TrimAndTruncate(title, 16));
}

int TZRWaveformAttribute::ElapseTime() const {
  const double frequency = SamplingFrequency();
  return frequency > 0 ? static_cast<int>(std::nearbyint(NumberOfSamples() / frequency)) : 0;
}

int TZRWaveformAttribute::NumOfChannelDefinition() const {
  return static_cast<int>(Waveform().ListTagSQ(kChannelDefinitions).size());
}

std::unique_ptr<TZRChannelDefinitionAttribute> TZRWaveformAttribute::GetChannelDefinition(
    int index) const {
  const std::vector<DcmItem*> channels = Waveform().ListTagSQ(kChannelDefinitions);
  if (index < 0 || index >= std::ssize(channels)) return nullptr;
  return std::make_unique<TZRChannelDefinitionAttribute>(File(), channels[index]);
}

void TZRWaveformAttribute::SetAudioFile(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) {
    throw EZRWaveFormReadException("Wave file " + path.string() + " does not exist");
  }
  const std::string bytes(std::istreambuf_iterator<char>(file), {});
  const auto sound = ReadWaveFile(std::as_bytes(std::span(bytes)));
  if (!sound) {
    throw EZRWaveFormReadException("Could not read wave file " + path.string() + ", file size " +
                                   std::to_string(bytes.size()) +
                                   " bytes. It must be a WAV file with PCM sound.");
  }
  const WaveFormat& format = sound->Format;
  if (format.BitsPerSample != 8 && format.BitsPerSample != 16) {
    throw EZRWaveFormReadException("Invalid Audio Waveform Bits Allocated " +
                                   std::to_string(format.BitsPerSample) + ". It must be 8 or 16.");
  }
  if (format.Channels < 1 || std::ssize(sound->Samples) < format.BytesPerSample()) {
    throw EZRWaveFormReadException("Wave file " + path.string() + " has no sound");
  }

  TDicomInfo waveform(File(), FirstItem(kWaveforms));
  waveform.SetTagStr(kOriginality, "ORIGINAL");
  waveform.SetTagUint16(kChannels, static_cast<std::uint16_t>(format.Channels));
  SetUint32(waveform, kSamples, sound->Samples.size() / format.BytesPerSample());
  waveform.SetTagInt(kFrequency, format.SamplesPerSecond);
  waveform.SetTagUint16(kBits, static_cast<std::uint16_t>(format.BitsPerSample));
  waveform.SetTagStr(kInterpretation, format.BitsPerSample == 16 ? "SS" : "UB");
  waveform.ClearTagSQ(kChannelDefinitions);
  for (int i = 0; i < format.Channels; ++i) AddChannel(waveform, format.BitsPerSample);
  const std::byte* const samples = sound->Samples.data();
  const auto size = static_cast<std::uint32_t>(sound->Samples.size());
  if (format.BitsPerSample == 16) {
    DCMSetDICOMTagUint16Array(waveform.Dataset(), kData.Group, kData.Element,
                              reinterpret_cast<const std::uint16_t*>(samples), size / 2);
  } else {
    DCMAddUint8Pixel(reinterpret_cast<const std::uint8_t*>(samples), size, kData.Group,
                     kData.Element, waveform.Dataset());
  }
  File()->SetModified(kData);
}

void TZRWaveformAttribute::AddChannel(TDicomInfo& waveform, int bits) {
  TZRChannelDefinitionAttribute channel(File(), waveform.AppendItem(kChannelDefinitions));
  channel.SetChannelSource("Dictation Audio");
  channel.SetBitsStored(bits);
  channel.ChannelTimeSkew = "0";
}

std::vector<std::byte> TZRWaveformAttribute::ToWaveFile() const {
  const TDicomInfo waveform = Waveform();
  std::uint32_t length = 0;
  const std::uint8_t* const data =
      DCMGetUint8Pixel(kData.Group, kData.Element, &length, waveform.Dataset());
  if (!data) return {};
  auto samples = std::as_bytes(std::span(data, length));
  // Some objects hold a whole file in place of its samples.
  if (IsWaveFile(samples)) return {samples.begin(), samples.end()};
  WaveFormat format{NumberOfChannels(), static_cast<int>(std::nearbyint(SamplingFrequency())),
                    BitsAlloc()};
  // An odd number of bytes has got one more.
  const std::size_t used = std::size_t(NumberOfSamples()) * format.BytesPerSample();
  if (used > 0 && used < samples.size()) samples = samples.first(used);

  const std::string interpretation = waveform.GetTagStr(kInterpretation);
  if (interpretation == (format.BitsPerSample == 16 ? "US" : "SB")) {
    return MakeWaveFile({format, MoveZero(samples, format.BitsPerSample / 8)});
  }
  if (interpretation != "MB" && interpretation != "AB") return MakeWaveFile({format, samples});
  format.BitsPerSample = 16;
  return MakeWaveFile({format, Expand(samples, interpretation == "MB" ? ExpandMuLaw : ExpandALaw)});
}

bool TZRDicomAU::IsVoiceNote() const {
  return SeriesAttribute.SeriesDescription().find(kVoiceNote) != std::string::npos;
}

std::shared_ptr<TZRDicomAU> CreateNewAU(const NewDocument& document) {
  auto sound = std::dynamic_pointer_cast<TZRDicomAU>(CreateEmptyDicomObject(kBasicVoiceAudio));
  sound->SeriesObjectAttribute.SpecificCharacterSet = "ISO_IR 192";
  sound->PatientAttribute.PatientID = document.PatientID;
  sound->PatientAttribute.IssuerOfPatientID = document.IssuerOfPatientID;
  sound->StudyAttribute.StudyInstanceUID = document.StudyInstanceUID;
  sound->SeriesAttribute.SeriesInstanceUID = document.SeriesInstanceUID;
  sound->SeriesAttribute.Modality = "AU";
  sound->EquipmentAttribute.Manufacturer = document.Manufacturer;
  sound->SetAsNew(GetTimeBiasStr(GetLocalUTCOffset()));
  TDicomInfo waveform(sound->File(), sound->DicomInfo().FirstItem(kWaveforms));
  waveform.SetTagInt(kFrequency, 8000);
  waveform.SetTagUint16(kBits, 8);
  waveform.SetTagStr(kInterpretation, "UB");
  waveform.SetTagStr(kOriginality, "ORIGINAL");
  return sound;
}

std::shared_ptr<TZRDicomAU> DicomAUFromWAVFile(const std::filesystem::path& file,
                                               const std::string& title,
                                               const NewDocument& document, bool is_voice_note) {
  auto sound = CreateNewAU(document);
  sound->WaveformAttribute.SetAudioFile(file);
  sound->WaveformAttribute.SetTitle(title);
  const std::string label = sound->WaveformAttribute.Title();
  sound->SeriesAttribute.SeriesDescription =
      is_voice_note ? std::string(kVoiceNote) + " " + label : label;

  TDicomInfo& dataset = sound->DicomInfo();
  dataset.SetTagStr({0x0040, 0x0556}, "Dictation Recording by " + title);
  TDicomInfo context(sound->File(), dataset.FirstItem({0x0040, 0x0555}));
  context.SetTagStr({0x0040, 0xA040}, "TEXT");
  context.SetTagStr({0x0040, 0xA160}, title);
  WriteCode(context, {0x0040, 0xA043},
            {.Code = "DICTATION", .Description = title, .CodingSchemeDesignator = kCodingScheme});
  return sound;
}

}  // namespace station
