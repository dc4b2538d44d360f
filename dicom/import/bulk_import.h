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
// Imports that run side by side share the writer and the cores, while each has its own options,
// tells of its own files and ends by itself.
//
// A crash leaves at most rows without their file and unfinished files. Importing the same files
// again completes the first and takes up the second.
class BulkImport {
 public:
  // Hears of every file once, from one thread at a time.
  using Report = std::function<void(const std::filesystem::path&, const ImportResult&)>;

  BulkImport(const ImportOptions& options, Report report);
  ~BulkImport();  // Cancel and Finish

  // Waits while many files are under way. When the database or the volumes take nothing any more,
  // that ends the import: the next call throws the cause, and later ones EAbort.
  void Add(std::filesystem::path file);

  // Waits until all files are done. Throws what ended the import, unless Add has done so.
  void Finish();

  // Drops the files that nothing was written of yet, without a report.
  void Cancel();

 private:
  struct Order;
  class Pipeline;
  static std::shared_ptr<Pipeline> SharedPipeline();

  const std::shared_ptr<Pipeline> pipeline_;
  const std::shared_ptr<Order> order_;
};

}  // namespace station
