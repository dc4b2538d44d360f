#include "data/storage/volume_set.h"

#include <algorithm>
#include <ranges>
#include <stdexcept>

#include "data/storage/azure_volume.h"
#include "data/storage/backup_volume.h"
#include "data/storage/local_volume.h"
#include "foundation/log.h"

namespace station {
namespace {

std::shared_ptr<TZRVolume> MakeVolume(const TVolumeRecord& record) {
  if (record.ID.empty()) throw std::invalid_argument("A storage volume has no ID");
  if (record.VolumeType == TVolumeRecord::kAzure) return std::make_shared<TZRAzureVolume>(record);
  return std::make_shared<LocalVolume>(record);
}

}  // namespace

TZRFileSystem::TZRFileSystem(const std::vector<TVolumeRecord>& records) {
  for (const TVolumeRecord& record : records) {
    volumes_.push_back(MakeVolume(record));
    LogMsgFmt("TZRFileSystem.Update - AddVolume ID %s, BasePath %s", record.ID, record.BasePath);
  }
}

std::shared_ptr<TZRVolume> TZRFileSystem::FindVolumeByString(std::string_view id) const {
  const auto found = std::ranges::find(volumes_ | std::views::reverse, id, &TZRVolume::ID);
  return found == volumes_.rend() ? nullptr : *found;
}

std::shared_ptr<TZRVolume> TZRFileSystem::GetVolume(std::int64_t size,
                                                    std::string_view preferred_id,
                                                    const VolumeList& refused) const {
  std::string errors;
  const auto may_take = [&](const std::shared_ptr<TZRVolume>& volume) {
    return std::ranges::count(refused, volume) == 0 && !IsBackupVolume(volume->ID());
  };
  const auto has_room = [&](const std::shared_ptr<TZRVolume>& volume) {
    if (!may_take(volume)) return false;
    try {
      return volume->HasRoom(size);
    } catch (const std::exception& e) {
      errors.append(" - ").append(e.what());
      LogMsgFmt("TZRFileSystem.GetWriteableObject - Exception %s", e.what());
      return false;
    }
  };

  if (preferred_id != kUnassignedVolume) {
    const auto preferred = FindVolumeByString(preferred_id);
    if (preferred && has_room(preferred)) return preferred;
  }
  const auto is_blob = [&](const auto& volume) {
    return volume->VolumeType() == TVolumeRecord::kAzure &&
           volume->VolumeReservedSpacePercentage() == 0 && may_take(volume);
  };
  const auto blob = std::ranges::find_if(
      volumes_, [&](const auto& volume) { return is_blob(volume) && has_room(volume); });
  if (blob != volumes_.end()) return *blob;
  const auto roomy = std::ranges::find_if(volumes_, has_room);
  if (roomy != volumes_.end()) return *roomy;
  const auto unreachable = std::ranges::find_if(volumes_, is_blob);  // until now
  if (unreachable != volumes_.end()) return *unreachable;
  if (!refused.empty()) return nullptr;
  throw ENoFileSystemFreeSpace(errors.empty() ? "No free space." : errors);
}

}  // namespace station
