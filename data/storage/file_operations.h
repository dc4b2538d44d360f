#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "data/storage/dicom_file_system.h"
#include "platform/exceptions.h"

namespace station {

// A stored file could not be copied or moved.
class EZRFileOperation : public EStationError {
  using EStationError::EStationError;
};

enum TZRFileOperation { foCopy, foMove };

// Copies or moves one stored file through its volumes, so that local and remote ones work alike;
// the source of a move goes only when the copy is complete. Without a destination volume the set
// chooses one. Returns the ID of the volume that holds the result. Throws EZRFileOperation and
// ENoFileSystemFreeSpace.
std::string PerformFileOperation(const TZRFileSystem& volumes, TZRFileOperation operation,
                                 const TZRDICOMFileSystem::FileMove& file);

// The same for every file below a folder, on every volume.
void ProcessDirectory(const TZRFileSystem& volumes, TZRFileOperation operation,
                      std::string_view source, std::string_view destination,
                      TZRDICOMFileSystem::FileMoves& done);

// Copies several files side by side, as somebody waits, and an account takes its time for each.
void CopyFiles(const TZRFileSystem& volumes, std::vector<TZRDICOMFileSystem::FileMove>& copies);

}  // namespace station
