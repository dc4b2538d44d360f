#pragma once

#include <string_view>

namespace station {

// Whether a volume is there for second copies alone: the one that "Object Backup Volume ID" names.
// No object has its first file there, or one broken disk would cost both.
bool IsBackupVolume(std::string_view volume_id);

}  // namespace station
