#include "foundation/file_walk.h"

#include <fnmatch.h>

#include <algorithm>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

#include "foundation/files.h"
#include "platform/fold_case.h"

namespace station {
namespace {

namespace fs = std::filesystem;

// Folders that the systems, and the servers of shared folders, keep for themselves at the top of a
// disc. Their bins and snapshots hold images that somebody has deleted.
constexpr std::string_view kSystemFolders[] = {
    "lost+found", "$RECYCLE.BIN", "RECYCLER", "System Volume Information",
    "#recycle",   "#snapshot",    "@Recycle", "@Recently-Snapshot"};

bool IsHidden(const fs::directory_entry& entry) {
  const std::string name = entry.path().filename();
  return name.front() == '.' || std::ranges::any_of(kSystemFolders, [&](std::string_view folder) {
           return SameText(name, folder);
         });
}

bool LiesIn(const fs::path& folder, const fs::path& path) {
  return std::ranges::mismatch(folder, path).in1 == folder.end();
}

// The folders that one walk goes into, by their real paths: the first one, and those elsewhere that
// links lead to. An archive may have outgrown its disk.
class Walk {
 public:
  explicit Walk(const fs::path& first) : roots_{RealPath(first)} {}

  // False for files, and for links to where the walk comes, or has come from, anyway.
  bool Enters(const fs::directory_entry& entry) {
    std::error_code unknown;
    if (!entry.is_directory(unknown)) return false;
    if (!entry.is_symlink(unknown)) return true;
    fs::path target = RealPath(entry);
    if (LiesIn(target, roots_.front()) ||
        std::ranges::any_of(roots_, [&](const auto& root) { return LiesIn(root, target); })) {
      return false;
    }
    roots_.push_back(std::move(target));
    return true;
  }

 private:
  static fs::path RealPath(const fs::path& folder) {
    std::error_code unreadable;
    return fs::canonical(folder, unreadable);
  }

  std::vector<fs::path> roots_;
};

bool IsFile(const fs::directory_entry& entry) {
  std::error_code error;
  if (entry.is_regular_file(error)) return true;
  // What only seems to be there fails when it is opened, and is named then. Passing it over here
  // would lose it without a word.
  return error && (error != std::errc::no_such_file_or_directory || entry.is_symlink(error));
}

// Returns what kept it from reading the folder to its end.
std::error_code ReadEntries(const fs::path& folder, const FoundEntry& on_entry) {
  if (folder.empty()) return {};
  std::error_code error;
  fs::directory_iterator entry(folder, error);
  for (; !error && entry != fs::directory_iterator(); entry.increment(error)) on_entry(*entry);
  return error;
}

void ForEachEntry(const fs::path& folder, const char* walk, const FoundEntry& on_entry) {
  if (const auto error = ReadEntries(folder, on_entry)) ThrowFolderError(walk, folder, error);
}

void FindFiles(Walk& walk, const fs::path& folder, const FoundEntry& on_found_file,
               bool search_sub_folders) {
  ForEachEntry(folder, "FindFiles", [&](const fs::directory_entry& entry) {
    if (IsHidden(entry)) return;
    if (walk.Enters(entry)) {
      if (search_sub_folders) FindFiles(walk, entry.path(), on_found_file, true);
    } else if (IsFile(entry)) {
      on_found_file(entry);
    }
  });
}

void FindFolders(Walk& walk, const fs::path& folder, int depth, const FoundEntry& on_found_folder) {
  ForEachEntry(folder, "FindSingleDepthFolders", [&](const fs::directory_entry& entry) {
    if (IsHidden(entry) || !walk.Enters(entry)) return;
    if (depth > 1)
      FindFolders(walk, entry.path(), depth - 1, on_found_folder);
    else
      on_found_folder(entry);
  });
}

int ProcessFolder(Walk& walk, const fs::path& folder, const FileProcessing& processing,
                  bool is_first) {
  int errors = 0;
  const std::error_code error = ReadEntries(folder, [&](const fs::directory_entry& entry) {
    if (IsHidden(entry)) return;
    if (walk.Enters(entry)) {
      if (processing.can_process_dir && !processing.can_process_dir(entry.path())) return;
      const int folder_errors = ProcessFolder(walk, entry.path(), processing, false);
      if (processing.on_process_dir_completed)
        processing.on_process_dir_completed(entry.path(), folder_errors);
      errors += folder_errors;
    } else if (IsFile(entry) && !processing.process_file(entry)) {
      ++errors;
    }
  });
  if (error) {
    if (is_first || !processing.on_unreadable_dir) ThrowFolderError("ProcessFiles", folder, error);
    processing.on_unreadable_dir(folder, error.message());
    ++errors;
  }
  return errors;
}

}  // namespace

void FindFiles(const fs::path& folder, const FoundEntry& on_found_file, bool search_sub_folders) {
  Walk walk(folder);
  FindFiles(walk, folder, on_found_file, search_sub_folders);
}

void FindSingleDepthFiles(const fs::path& folder, const FoundEntry& on_found_file,
                          const std::string& wildcard) {
  const char* const pattern = wildcard == "*.*" ? "*" : wildcard.c_str();
  ForEachEntry(folder, "FindSingleDepthFiles", [&](const fs::directory_entry& entry) {
    const fs::path name = entry.path().filename();
    if (IsFile(entry) && ::fnmatch(pattern, name.c_str(), FNM_CASEFOLD) == 0) on_found_file(entry);
  });
}

void FindSingleDepthFolders(const fs::path& folder, int depth, const FoundEntry& on_found_folder) {
  Walk walk(folder);
  FindFolders(walk, folder, depth, on_found_folder);
}

int ProcessFiles(const fs::path& folder, const FileProcessing& processing) {
  if (processing.can_process_dir && !processing.can_process_dir(folder)) return 0;
  Walk walk(folder);
  return ProcessFolder(walk, folder, processing, true);
}

}  // namespace station
