#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "platform/lock.h"

namespace station {

// Imports folders with all they hold, in the background, and says how far it is. Imports that are
// started one after the other run side by side. Any thread may call it.
class TZRFolderImportMgr {
 public:
  // `journals`: the folder for the journals of the imports.
  explicit TZRFolderImportMgr(std::filesystem::path journals);
  ~TZRFolderImportMgr();

  void Start(const std::string& base_folder);

  // Ends all imports. Files that were begun are completed.
  void Stop();

  // True when no import runs.
  bool IsStopped() const;

  // Of the import that was started first since none ran.
  struct Progress {
    std::int64_t ProcessedCount = 0;  // files that are in the station now
    std::int64_t SkippedCount = 0;    // files that were refused
    std::string ProcessingFileName;
  };
  Progress GetStatus() const;

  // What was refused and why, since the last call.
  std::vector<std::string> GetErrorLog();

 private:
  class Import;

  void IncError(const std::string& file_name, const std::string& message);

  const std::filesystem::path journals_;
  mutable Mutex mutex_;
  std::vector<std::string> errors_ GUARDED_BY(mutex_);
  std::vector<std::unique_ptr<Import>> imports_ GUARDED_BY(mutex_);
};

// The station's own. Throws std::logic_error while the station is down.
TZRFolderImportMgr& FolderImports();

}  // namespace station
