#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "contract/update_info_service.h"

namespace station {

// Copying the files of objects to other volumes while the station is at work. However that is
// broken off, each object keeps a whole file, and copies that nobody has recorded are deleted
// later.

// Throws what keeps all files from going to a volume: ENoFileSystemFreeSpace where there is no
// room, EVolumeNotFound where there is no volume now.
void CheckRoom(const std::string& volume_id, std::int64_t size);

// Copies an object's file and reads back what was written. Returns false when there is nothing to
// be copied any more. Throws as CheckRoom does, and what else keeps the file from being copied.
// Have the object's ObjectFileTurn from before until the copy is recorded.
bool CopyObjectFile(const std::string& sop_uid, const std::string& volume_id,
                    const std::string& file_name, const std::string& new_volume_id);

// A list of objects, and what is done with them.
struct ObjectPage {
  std::string_view task;  // for the log
  std::string last_uid;   // of the page before; empty for the first one
  std::size_t worker_count;
  // With the object at this place of the list. Returns whether it is done; one that fails is noted.
  std::function<bool(CoUpdateInfoService&, std::size_t)> work;
  // Notes where the next page begins.
  std::function<void(const std::string& last_uid)> keep_place;
};

// Works on several objects at once, and ends early when the station stops or no more can be copied.
// Behind the last page it begins anew: others may have arrived before it, or failed. Returns
// whether nothing more can be done now.
bool WorkOnObjects(const ObjectPage& page, std::size_t count,
                   const std::function<std::string(std::size_t)>& uid_at);

template <class Objects>
bool WorkOnObjects(const ObjectPage& page, const Objects& objects) {
  return WorkOnObjects(page, objects.size(),
                       [&](std::size_t i) { return objects[i].SOPInstanceUID; });
}

}  // namespace station
