// Dictations and voice notes, to be played or as the objects that they are.

#include "contract/wadolibrary.h"
#include "dicom/documents/audio.h"
#include "foundation/log.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/return_error.h"
#include "services/records/record_access.h"
#include "services/reports/stored_report.h"

namespace station {
namespace {

constexpr int kWav = 1;

class TAudioService : public TZRSecureRemoteDataModule, public IAudioService {
 public:
  TReturnError GetAudio(const std::string&, const std::string&, const std::string& SOPInstanceUID,
                        int ExportType, std::string& MimeType, Binary& AudioData,
                        bool& CacheItem) override {
    CacheItem = true;
    AudioData.MakePresent();
    try {
      const auto object = Load(SOPInstanceUID);
      if (!object) return {};
      const auto sound = std::dynamic_pointer_cast<TZRDicomAU>(object);
      if (ExportType != kWav) {
        LogMsgFmt("TAudioService.GetAudio ExportType=%d is not supported.", ExportType);
        return {};
      }
      if (sound) AudioData = sound->WaveformAttribute.ToWaveFile();
      if (AudioData.empty()) {
        TReturnError error;
        SetReturnErrorFailure(error, "Object " + SOPInstanceUID + " has no sound");
        return error;
      }
      MimeType = "audio/wav";
      return {};
    } catch (const std::exception& e) {
      LogMsgFmt("TAudioService.GetAudio Exception %s", e.what());
      return NewExceptionReturnError(e.what());
    }
  }

  TReturnError GetDICOMObject(const std::string&, const std::string&,
                              const std::string& SOPInstanceUID, Binary& DicomObjectOut) override {
    try {
      if (const auto object = Load(SOPInstanceUID)) DicomObjectOut = object->ToBytes();
      return {};
    } catch (const std::exception& e) {
      LogMsgFmt("TAudioService.GetDICOMObject Exception %s", e.what());
      return NewExceptionReturnError(e.what());
    }
  }

 private:
  // Null for an object that isn't here. Voice notes and dictations have a right each.
  std::shared_ptr<TZRDicomObject> Load(const std::string& uid) {
    const auto found = FindStoredReport(*this, ObjectUIDIfVisible(*this, SessionUserID(), uid));
    if (!found || !found->has_file) return nullptr;
    auto object = LoadCorrected(*this, *found);
    if (const auto* sound = dynamic_cast<const TZRDicomAU*>(object.get())) {
      const std::string right = sound->IsVoiceNote() ? "CANPLAYVOICENOTE" : "CANPLAYAU";
      if (!HasRight(right)) throw EZRRemoteException("This sound needs the right " + right);
    }
    return object;
  }
};

const ServiceRegistration<TAudioService> registration{"AudioService"};

}  // namespace
}  // namespace station
