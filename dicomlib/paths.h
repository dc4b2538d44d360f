#pragma once

#include <algorithm>
#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>

namespace quennic {

// A path as callers and file-sets give it: folders are separated by "/" or by "\". Some archives
// unpack into files whose own names have a "\".
inline std::filesystem::path file_path(std::string_view text) {
  std::string path(text);
  std::error_code ignored;
  if (path.find('\\') != path.npos && std::filesystem::exists(path, ignored)) return path;
  std::replace(path.begin(), path.end(), '\\', '/');
  return path;
}

// Creates the missing folders above a file. Failing to is no error: it shows when the file is
// written.
inline void make_folders_of(const std::filesystem::path& file) {
  std::error_code ignored;
  if (file.has_parent_path()) std::filesystem::create_directories(file.parent_path(), ignored);
}

}  // namespace quennic
