#include "data/storage/file_operations.h"

#include <boost/algorithm/string/predicate.hpp>

#include "foundation/log.h"

namespace station {
namespace {

constexpr int kAttempts = 3;

// Whether both names mean one and the same file, so that moving must not end in deleting it.
bool IsSameFile(const TZRVolume& source, std::string_view source_name, const TZRVolume& destination,
                std::string_view destination_name) {
  return boost::iequals(source.BasePath(), destination.BasePath()) &&
         boost::iequals(source_name, destination_name);
}

void Transfer(TZRVolume& source, TZRVolume& destination, TZRFileOperation operation,
              const TZRDICOMFileSystem::FileMove& file) {
  const auto stream = source.ReadFileAndReturnStream(file.SrcFileName, TransferPace::Background);
  const bool copied = stream && destination.Save(stream->Path(), file.DstFileName,
                                                 /*verification=*/false, TransferPace::Background);
  if (!copied) {
    throw EZRFileOperation(
        std::string(operation == foMove ? "Could not move " : "Could not copy ") +
        source.BasePath() + file.SrcFileName + " to " + destination.BasePath() + file.DstFileName +
        ".");
  }
  if (operation == foMove) source.DeleteFileWithException(file.SrcFileName);
}

}  // namespace

std::string PerformFileOperation(const TZRFileSystem& volumes, TZRFileOperation operation,
                                 const TZRDICOMFileSystem::FileMove& file) {
  const auto source = volumes.FindVolumeByString(file.SrcVolumeID);
  if (!source) throw EZRFileOperation("Could not locate volume with ID " + file.SrcVolumeID);

  for (int attempt = 1;; ++attempt) {
    const auto destination = file.DstVolumeID.empty()
                                 ? volumes.GetVolume(source->GetFileSize(file.SrcFileName))
                                 : volumes.FindVolumeByString(file.DstVolumeID);
    if (!destination) throw EZRFileOperation("Could not locate volume with ID " + file.DstVolumeID);
    if (IsSameFile(*source, file.SrcFileName, *destination, file.DstFileName)) return source->ID();
    try {
      Transfer(*source, *destination, operation, file);
      LogMsgFmt("PerformFileOperation - %s of %s on %s to %s on %s",
                operation == foMove ? "Move" : "Copy", file.SrcFileName, source->ID(),
                file.DstFileName, destination->ID());
      return destination->ID();
    } catch (const std::exception& e) {
      LogMsgFmt("PerformFileOperation - Attempt %d: %s", attempt, e.what());
      if (attempt == kAttempts || !file.DstVolumeID.empty()) throw;
    }
  }
}

void ProcessDirectory(const TZRFileSystem& volumes, TZRFileOperation operation,
                      std::string_view source, std::string_view destination,
                      TZRDICOMFileSystem::FileMoves& done) {
  for (const auto& volume : volumes.Volumes()) {
    // Listed first: what is copied on the way must not be met again.
    std::vector<std::string> names;
    volume->RegenerateVolume([&](const std::string& name, TDateTime) { names.push_back(name); },
                             source);
    for (const std::string& name : names) {
      TZRDICOMFileSystem::FileMove file{
          name, volume->ID(), std::string(destination) + name.substr(source.size()), {}};
      file.DstVolumeID = PerformFileOperation(volumes, operation, file);
      done[name] = std::move(file);
    }
  }
}

}  // namespace station
