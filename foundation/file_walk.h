#pragma once

#include <filesystem>
#include <functional>
#include <string>

namespace station {

// Walks through folders, in the order in which the file system lists them. An empty folder name
// means no folder; one that can't be read throws EZRDiskException. A callback ends the walk by
// throwing. Links are followed, but not back to folders that the walk comes to anyway, so that it
// doesn't run in circles; devices and pipes are no files. A broken link and what can't be examined
// is taken for a file. Names that begin with a dot are hidden, and so are the folders that systems
// keep for themselves on a disc.

using FoundEntry = std::function<void(const std::filesystem::directory_entry&)>;

// Files of the folder and of the folders below it, without the hidden ones.
void FindFiles(const std::filesystem::path& folder, const FoundEntry& on_found_file,
               bool search_sub_folders = true);

// Files directly in the folder, hidden ones too. "ZR*.tmp" also matches "zr1.TMP"; "*.*" stands for
// every name.
void FindSingleDepthFiles(const std::filesystem::path& folder, const FoundEntry& on_found_file,
                          const std::string& wildcard = "*.*");

// Folders exactly `depth` levels below the folder, without the hidden ones; 1 means its own.
void FindSingleDepthFolders(const std::filesystem::path& folder, int depth,
                            const FoundEntry& on_found_folder);

struct FileProcessing {
  // False means that the file failed.
  std::function<bool(const std::filesystem::directory_entry&)> process_file;

  // Whether to enter the folder; all are entered where this is missing.
  std::function<bool(const std::filesystem::path&)> can_process_dir;

  // A folder below the first one that can't be read, or not to its end, and why. It counts as a
  // failed file, and the walk goes on; it ends there where this is missing.
  std::function<void(const std::filesystem::path&, const std::string& reason)> on_unreadable_dir;

  // After every folder below the first, with the number of files that failed in it and below it.
  std::function<void(const std::filesystem::path&, int errors)> on_process_dir_completed;
};

// Processes the files that FindFiles finds. Returns how many failed.
int ProcessFiles(const std::filesystem::path& folder, const FileProcessing& processing);

}  // namespace station
