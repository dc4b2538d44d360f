#pragma once

#include <filesystem>

#include "data/storage/stored_file.h"

namespace station {

// Writes the whole input to the disk beside `target` and gives it that name only then, so that
// nobody ever finds half a file there, even after a power cut. What a crash leaves behind ends in
// kUnfinishedSuffix and is taken up by the next attempt. Throws std::system_error with the name.
void ReplaceFile(const StorageInput& input, const std::filesystem::path& target);

// Gives a file a second name on the same disk, which takes no time and no room. Returns false where
// that can't be done, and the file has to be copied. The name is safe once its folder is synced.
bool LinkFile(const std::filesystem::path& file, const std::filesystem::path& name);

// A new name is lost in a power cut until its folder is on the disk.
void SyncFolder(const std::filesystem::path& folder);

inline constexpr const char* kUnfinishedSuffix = ".tmp";

}  // namespace station
