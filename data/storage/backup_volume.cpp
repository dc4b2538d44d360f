#include "data/storage/backup_volume.h"

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"

namespace station {

bool IsBackupVolume(std::string_view volume_id) {
  return Configuration().System().ObjectBackupVolumeID.GetValue() == volume_id;
}

}  // namespace station
