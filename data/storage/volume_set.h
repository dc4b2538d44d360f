#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "data/storage/volume.h"

namespace station {

// No volume at all, as a volume ID: where a new object lies until it is stored.
inline constexpr std::string_view kUnassignedVolume = "UNASSIGNED";

// The volumes that the station may read from and write to, in the order of their records, which
// decides every tie. A set never changes; a new one takes its place.
class TZRFileSystem {
 public:
  TZRFileSystem() = default;
  // Throws std::invalid_argument for a record without ID, and for an account key that is none.
  explicit TZRFileSystem(const std::vector<TVolumeRecord>& records);

  const std::vector<std::shared_ptr<TZRVolume>>& Volumes() const { return volumes_; }

  // Null when no volume has this ID; of several the last one.
  std::shared_ptr<TZRVolume> FindVolumeByString(std::string_view id) const;

  // The volume for a new file of this size: the preferred one when it has room, else the first
  // Azure volume without reserve, else the first one with room. An Azure volume that couldn't be
  // reached lately comes last. Throws ENoFileSystemFreeSpace.
  // Volumes that have `refused` the file don't count; null when no other one is left.
  using VolumeList = std::vector<std::shared_ptr<TZRVolume>>;
  std::shared_ptr<TZRVolume> GetVolume(std::int64_t size, std::string_view preferred_id = {},
                                       const VolumeList& refused = {}) const;

 private:
  std::vector<std::shared_ptr<TZRVolume>> volumes_;
};

}  // namespace station
