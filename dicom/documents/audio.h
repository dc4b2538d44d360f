#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "dicom/attribute.h"
#include "dicom/documents/document.h"
#include "dicom/modules/equipment.h"
#include "dicom/object.h"
#include "platform/exceptions.h"
#include "platform/exported.h"

namespace station {

class EZRWaveFormReadException : public EStationError {
 public:
  using EStationError::EStationError;
};

// What one channel of a sound is.
class VEXDRA_EXPORTED TZRChannelDefinitionAttribute : public TDicomInfo {
 public:
  using TDicomInfo::TDicomInfo;

  Text ChannelBaseline{this, {0x003A, 0x0213}};
  Text ChannelSampleSkew{this, {0x003A, 0x0215}};
  Text ChannelSensitivity{this, {0x003A, 0x0210}};
  Text ChannelSensitivityCorFactor{this, {0x003A, 0x0212}};
  Text ChannelTimeSkew{this, {0x003A, 0x0214}};

  int BitsStored() const;
  void SetBitsStored(int bits);
  std::string ChannelSource() const;
  void SetChannelSource(const std::string& meaning);
  std::string ChannelSensitivityUnit() const;
  void SetChannelSensitivityUnit(const std::string& meaning);
};

// The sound in an object: the first of its waveforms.
class VEXDRA_EXPORTED TZRWaveformAttribute : public TDicomInfo {
 public:
  explicit TZRWaveformAttribute(std::shared_ptr<DicomFile> file) : TDicomInfo(std::move(file)) {}

  int NumberOfChannels() const;
  int NumberOfSamples() const;  // of each channel
  double SamplingFrequency() const;
  int BitsAlloc() const;
  std::string Title() const;
  void SetTitle(const std::string& title);  // 16 characters at most
  int ElapseTime() const;                   // in seconds
  int NumOfChannelDefinition() const;
  // Null when there are not so many.
  std::unique_ptr<TZRChannelDefinitionAttribute> GetChannelDefinition(int index) const;

  // Takes the sound of a WAV file with 8 or 16 bits a sample. Throws EZRWaveFormReadException,
  // which names the file, and leaves the object as it was. The station keeps the sound that it has
  // of an object unless the new one was created later: call SetNewCreationDateTime, too.
  void SetAudioFile(const std::filesystem::path& file);
  // As a WAV file; empty without sound.
  std::vector<std::byte> ToWaveFile() const;

 private:
  TDicomInfo Waveform() const;  // without an item the whole data set, which has none of this
  void AddChannel(TDicomInfo& waveform, int bits);
};

// A dictation or a voice note.
class VEXDRA_EXPORTED TZRDicomAU : public TZRDicomObject {
 public:
  explicit TZRDicomAU(std::shared_ptr<DicomFile> file)
      : TZRDicomObject(std::move(file)), EquipmentAttribute(File()), WaveformAttribute(File()) {}

  TZREquipmentAttribute EquipmentAttribute;
  TZRWaveformAttribute WaveformAttribute;

  bool IsVoiceNote() const;
};

// A new object without a sound yet.
VEXDRA_EXPORTED std::shared_ptr<TZRDicomAU> CreateNewAU(const NewDocument& document);

// A new object with the sound of a WAV file. Throws EZRWaveFormReadException. Whoever goes on with
// a dictation best makes another one: if two readers go on with the same object, the sound that is
// saved last replaces the other's.
VEXDRA_EXPORTED std::shared_ptr<TZRDicomAU> DicomAUFromWAVFile(const std::filesystem::path& file,
                                                               const std::string& title,
                                                               const NewDocument& document,
                                                               bool is_voice_note);

}  // namespace station
