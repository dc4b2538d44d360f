#pragma once

#include <filesystem>
#include <functional>
#include <memory>

#include "dicom/import/import_options.h"

namespace station {

// Imports many files at once. Reading, encoding and writing them takes all cores; their rows go
// through one database writer, which puts many objects into a commit and so never waits for itself.
// What fails there is imported once more alone, as StoreObject does it.
//
// A crash leaves at most rows without their file and unfinished files. Importing the same files
// again completes the first and takes up the second.
class BulkImport {
 public:
  // Hears of every file once, from one thread at a time.
  using Report = std::function<void(const std::filesystem::path&, const ImportResult&)>;

  BulkImport(const ImportOptions& options, Report report);
  ~BulkImport();  // Cancel and Finish

  // Waits while many files are under way.
  void Add(std::filesystem::path file);

  // Waits until all files are done.
  void Finish();

  // Drops the files that nothing was written of yet, without a report.
  void Cancel();

 private:
  class Pipeline;
  std::unique_ptr<Pipeline> pipeline_;
};

}  // namespace station
