#pragma once

#include <filesystem>

#include "data/storage/stored_file.h"

namespace station {

// Writes the whole input to the disk beside `target` and gives it that name only then, so that
// nobody ever finds half a file there, even after a power cut. What a crash leaves behind ends in
// kUnfinishedSuffix and is taken up by the next attempt. Throws std::system_error with the name.
void ReplaceFile(const StorageInput& input, const std::filesystem::path& target);

inline constexpr const char* kUnfinishedSuffix = ".tmp";

}  // namespace station
