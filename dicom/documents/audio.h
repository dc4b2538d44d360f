#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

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

  // Takes the sound of a WAV file with 8 or 16 bits a sample and one or two channels. Throws
  // EZRWaveFormReadException, which names the file, and leaves the object as it was.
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

// A new object with the sound of a WAV file. Throws EZRWaveFormReadException.
VEXDRA_EXPORTED std::shared_ptr<TZRDicomAU> DicomAUFromWAVFile(const std::filesystem::path& file,
                                                               const std::string& title,
                                                               const NewDocument& document,
                                                               bool is_voice_note);

}  // namespace station
