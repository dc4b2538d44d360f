#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <string>

#include "foundation/line_file.h"
#include "platform/lock.h"

namespace station {

// The journal of a folder import: one line for every folder whose files are all stored, those of
// the folders below it included. A later run can leave these out. The folder that the import began
// with is never named. Any thread may call it.
class FolderJournal {
 public:
  struct Rules {
    bool resume = false;             // goes on with the journal of an earlier run
    bool with_failed_files = false;  // also names folders that hold files which failed
  };
  // Throws std::system_error when the file can't be read or written.
  FolderJournal(const std::filesystem::path& file, std::filesystem::path base_folder,
                const Rules& rules);

  // Whether an earlier run is done with the folder.
  bool IsDone(const std::filesystem::path& folder) const;

  // The import takes up a file, and ends with it.
  void Begin(const std::filesystem::path& file) { Count(file, 1, 0); }
  void End(const std::filesystem::path& file, bool stored) { Count(file, -1, stored ? 0 : 1); }

  // What the folder holds is not known.
  void Fail(const std::filesystem::path& folder) { Count(folder / "?", 0, 1); }

  // All files in and below the folder have begun.
  void Leave(const std::filesystem::path& folder);

 private:
  struct Folder {
    int open = 0;
    int failed = 0;
    bool left = false;
  };

  void Count(const std::filesystem::path& file, int open, int failed);
  void WriteIfDone(const std::filesystem::path& path, const Folder& folder) REQUIRES(mutex_);

  const std::filesystem::path base_folder_;
  const bool with_failed_files_;
  std::set<std::string> done_before_;
  Mutex mutex_;
  std::map<std::filesystem::path, Folder> folders_ GUARDED_BY(mutex_);
  TZRFileAppender lines_;
};

}  // namespace station
