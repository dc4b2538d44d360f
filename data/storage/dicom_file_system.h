#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data/storage/volume_set.h"
#include "foundation/thread_timer.h"

namespace station {

// What users attach to messages lies on the volumes, too.
inline constexpr std::string_view kAttachmentFolder = "\\MessageAttachment\\";

// The way to the stored files of DICOM objects. A file is named by its volume's ID and its relative
// name on that volume. Any thread may call it, and no call waits for another: files that are being
// read survive their replacement, and an operation keeps the volumes it began with.
class TZRDICOMFileSystem {
 public:
  explicit TZRDICOMFileSystem(const std::vector<TVolumeRecord>& volumes = {});

  // Replaces the volumes; a faulty record throws std::invalid_argument and leaves the old ones.
  void Update(const std::vector<TVolumeRecord>& volumes);

  // Stores an object's file, on the volume where it lies now when that has room, and returns the ID
  // of the volume that holds it. A volume that refuses the file gives way to the next one. After a
  // move the old copy is still there, for the caller to delete once the new place is recorded.
  // Throws ENoWritableVolume with the cause, ENoFileSystemFreeSpace.
  std::string Save(const StorageInput& input, std::string_view volume_id,
                   std::string_view file_name,
                   TransferUrgency urgency = TransferUrgency::Background);

  // Stores a file on exactly this volume; tries four times, then throws what went wrong last.
  void SaveToVolume(const StorageInput& input, std::string_view volume_id,
                    std::string_view file_name, bool verification,
                    TransferUrgency urgency = TransferUrgency::Background);

  // A volume that doesn't exist holds nothing.
  bool FileExists(std::string_view volume_id, std::string_view file_name) const;
  // Whether a file that was stored there is lost. An account that can't be reached is believed to
  // have it.
  bool IsMissing(std::string_view volume_id, std::string_view file_name) const;
  // Whether a new file of exactly this name might take another one's place on some volume.
  bool IsNameTaken(std::string_view file_name) const;
  // Whether two names on two volumes mean one file, by whatever paths.
  bool IsSameFile(std::string_view volume_id1, std::string_view file_name1,
                  std::string_view volume_id2, std::string_view file_name2) const;
  std::int64_t GetFileSize(std::string_view volume_id, std::string_view file_name) const;
  bool GetFileBytes(std::string_view volume_id, std::string_view file_name, std::int64_t offset,
                    std::int64_t length, std::vector<std::byte>& output,
                    TransferUrgency urgency = TransferUrgency::Foreground) const;
  std::optional<TZRFileStream> ReadFileAndReturnStream(
      std::string_view volume_id, std::string_view file_name,
      TransferUrgency urgency = TransferUrgency::Foreground) const;
  std::string GetReadFileURL(std::string_view volume_id, std::string_view file_name,
                             bool has_no_expiry) const;
  std::string GetWriteFileURL(std::string_view file_name) const;
  std::string GetWriteFileURLByVolume(std::string_view volume_id, std::string_view file_name) const;

  // The second only logs what the first throws (EZRDiskException), and returns false.
  void DeleteFileWithException(std::string_view volume_id, std::string_view file_name);
  bool DeleteFile(std::string_view volume_id, std::string_view file_name);

  // Folder trees and files on their way to another name or volume. What was done is recorded under
  // the file's old relative name, also when a later file fails and throws EZRFileOperation.
  struct FileMove {
    std::string SrcFileName, SrcVolumeID, DstFileName, DstVolumeID;
  };
  using FileMoves = std::map<std::string, FileMove>;
  void MoveDirectory(std::string_view source, std::string_view destination, FileMoves& done);
  void CopyDirectory(std::string_view source, std::string_view destination, FileMoves& done);
  // Returns the ID of the volume that now holds the file.
  std::string MoveFile(std::string_view source, std::string_view source_volume_id,
                       std::string_view destination);
  void MoveFiles(const std::vector<FileMove>& moves);
  // Fills in where each copy lies. When one fails, it throws, and those behind have no volume.
  void CopyFiles(std::vector<FileMove>& copies);

  struct FileInfo {
    std::string FileName, VolumeID;
  };
  void DeleteFiles(const std::vector<FileInfo>& files);  // failures are only logged
  void CleanUpEmptyDirectories(const std::vector<FileInfo>& folders);

  // Volumes. Null and empty answers mean that none fits.
  std::shared_ptr<const TZRFileSystem> Volumes() const { return volumes_.load(); }
  std::shared_ptr<TZRVolume> GetVolumeByID(std::string_view volume_id) const;
  std::shared_ptr<TZRVolume> GetVolume(std::string_view full_path) const;  // that the path lies on
  std::shared_ptr<TZRVolume> GetVolumeFromBasePath(std::string_view base_path) const;
  std::shared_ptr<TZRVolume> GetVolumeFromFileURL(std::string_view url) const;  // of a remote file
  std::shared_ptr<TZRVolume> GetRemoteVolume(std::string_view preferred_id) const;
  std::string GetVolumeIDFromFileName(std::string_view file_name) const;  // that holds the file
  std::vector<std::string> GetVolumeIDList() const;
  std::vector<std::string> GetDiskVolumeIDList() const;
  bool HasSameBasePath(std::string_view volume_id1, std::string_view volume_id2) const;
  void TerminateInProgressOperation(std::uint64_t thread_id);

  // Deletes temporary DICOM files older than a day, once a day; StartCleanup begins at once.
  void EnableCleanup();
  void StartCleanup();
  void DisableCleanup();

 private:
  std::atomic<std::shared_ptr<const TZRFileSystem>> volumes_;
  TZRThreadTimer cleanup_;
};

// The process's own, without volumes until the start-up gives it some.
TZRDICOMFileSystem& GlobalDICOMFileSystem();

}  // namespace station
