// The volumes of a station that runs from a disc, which has no list of them in its database.

#include "contract/volumeconfig.h"
#include "data/storage/dicom_file_system.h"
#include "foundation/log.h"
#include "host/services/registration.h"

namespace station {
namespace {

class TVolumeConfigService : public IVolumeConfigService {
 public:
  void SetupVolume(const std::string& VolumeID, const std::string& BasePath) override {
    VolumeRecArray volumes;
    VolumeRec& volume = volumes.Add();
    volume.ID = VolumeID;
    volume.BasePath = BasePath;
    SetupVolumeArray(volumes);
  }

  void SetupVolumeArray(const VolumeRecArray& AVolumeRecArray) override {
    std::vector<TVolumeRecord> records;
    for (const VolumeRec& volume : AVolumeRecArray) {
      LogMsgFmt("TVolumeConfigService.SetupVolumeArray - ID %s, BasePath %s", volume.ID,
                volume.BasePath);
      records.push_back({.ID = volume.ID, .BasePath = volume.BasePath});
    }
    GlobalDICOMFileSystem().Update(records);
  }
};

const ServiceRegistration<TVolumeConfigService> registration{"VolumeConfigService"};

}  // namespace
}  // namespace station
