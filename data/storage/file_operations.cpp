#include "data/storage/file_operations.h"

#include <filesystem>
#include <set>

#include "data/storage/atomic_file.h"
#include "data/storage/backup_volume.h"
#include "foundation/files.h"
#include "foundation/log.h"
#include "platform/parallel.h"

namespace station {
namespace {

constexpr int kAttempts = 3;

void Transfer(TZRVolume& source, TZRVolume& destination, TZRFileOperation operation,
              const TZRDICOMFileSystem::FileMove& file) {
  const auto fail = [&](const std::string& reason) {
    throw EZRFileOperation(
        std::string(operation == foMove ? "Could not move " : "Could not copy ") +
        source.BasePath() + file.SrcFileName + " to " + destination.BasePath() + file.DstFileName +
        ". " + reason);
  };
  const auto stream = source.ReadFileAndReturnStream(file.SrcFileName, TransferUrgency::Background);
  if (!stream) fail("There is no such file.");
  try {
    destination.Save(stream->Path(), file.DstFileName, /*verification=*/false,
                     TransferUrgency::Background);
  } catch (const ESaveDicom& e) {
    fail(e.what());
  }
  if (operation == foMove) source.DeleteFileWithException(file.SrcFileName);
}

// Stored files are replaced and never changed, so two of a volume may share their bytes. On another
// volume, even of the same disk, a copy is there to be one.
bool LinkWithin(const TZRVolume& volume, const TZRDICOMFileSystem::FileMove& file) {
  const std::filesystem::path path = volume.LocalPath(file.SrcFileName);
  return !path.empty() && LinkFile(path, FileBelow(volume.BasePath(), file.DstFileName));
}

// Where copies were linked. The links are on the disk only with their folders.
class LinkedFolders {
 public:
  void Add(const TZRFileSystem& volumes, const TZRDICOMFileSystem::FileMove& copy) {
    if (copy.DstVolumeID != copy.SrcVolumeID) return;
    const auto volume = volumes.FindVolumeByString(copy.DstVolumeID);
    folders_.insert(volume->LocalPath(copy.DstFileName).parent_path());
  }
  void Sync() const {
    for (const auto& folder : folders_) {
      if (!folder.empty()) SyncFolder(folder);
    }
  }

 private:
  std::set<std::filesystem::path> folders_;
};

}  // namespace

std::string PerformFileOperation(const TZRFileSystem& volumes, TZRFileOperation operation,
                                 const TZRDICOMFileSystem::FileMove& file) {
  const auto source = volumes.FindVolumeByString(file.SrcVolumeID);
  if (!source) throw EZRFileOperation("Could not locate volume with ID " + file.SrcVolumeID);

  if (operation == foCopy && file.DstVolumeID.empty() && LinkWithin(*source, file)) {
    return source->ID();
  }

  TZRFileSystem::VolumeList refused;
  const auto choose = [&] {
    const std::int64_t size = source->GetFileSize(file.SrcFileName);
    if (const auto volume = volumes.GetVolume(size, {}, refused)) return volume;
    return volumes.GetVolume(size);
  };
  for (int attempt = 1;; ++attempt) {
    const auto destination =
        file.DstVolumeID.empty() ? choose() : volumes.FindVolumeByString(file.DstVolumeID);
    if (!destination) throw EZRFileOperation("Could not locate volume with ID " + file.DstVolumeID);
    if (IsSameFile(*source, file.SrcFileName, *destination, file.DstFileName) &&
        source->FileExists(file.SrcFileName)) {
      return source->ID();
    }
    try {
      Transfer(*source, *destination, operation, file);
      LogMsgFmt("PerformFileOperation - %s of %s on %s to %s on %s",
                operation == foMove ? "Move" : "Copy", file.SrcFileName, source->ID(),
                file.DstFileName, destination->ID());
      return destination->ID();
    } catch (const std::exception& e) {
      LogMsgFmt("PerformFileOperation - Attempt %d: %s", attempt, e.what());
      if (attempt == kAttempts || !file.DstVolumeID.empty()) throw;
      refused.push_back(destination);
    }
  }
}

void ProcessDirectory(const TZRFileSystem& volumes, TZRFileOperation operation,
                      std::string_view source, std::string_view destination,
                      TZRDICOMFileSystem::FileMoves& done) {
  for (const auto& volume : volumes.Volumes()) {
    if (IsBackupVolume(volume->ID())) continue;  // its copies are made anew
    // Listed first: what is copied on the way must not be met again.
    std::vector<std::string> names;
    try {
      volume->RegenerateVolume([&](const std::string& name, TDateTime) { names.push_back(name); },
                               source);
    } catch (const EZRWinHttpException& e) {  // keeps its files, like a disk that isn't mounted
      LogMsgFmt("ProcessDirectory - Volume %s is left out: %s", volume->ID(), e.what());
      continue;
    }
    LinkedFolders linked;
    for (const std::string& name : names) {
      TZRDICOMFileSystem::FileMove file{
          name, volume->ID(), std::string(destination) + name.substr(source.size()), {}};
      // Two volumes may have a file of this name, and the first one's must not be replaced.
      if (const auto first = done.find(name); first != done.end()) {
        const bool is_here = first->second.DstVolumeID == volume->ID();
        file.DstVolumeID = is_here ? first->second.SrcVolumeID : volume->ID();
      }
      file.DstVolumeID = PerformFileOperation(volumes, operation, file);
      if (operation == foCopy) linked.Add(volumes, file);
      done[name] = std::move(file);
    }
    linked.Sync();
  }
}

void CopyFiles(const TZRFileSystem& volumes, std::vector<TZRDICOMFileSystem::FileMove>& copies) {
  ParallelFor(static_cast<int>(copies.size()), [&](int i) {
    copies[i].DstVolumeID = PerformFileOperation(volumes, foCopy, copies[i]);
  });
  LinkedFolders linked;
  for (const TZRDICOMFileSystem::FileMove& copy : copies) linked.Add(volumes, copy);
  linked.Sync();
}

}  // namespace station
