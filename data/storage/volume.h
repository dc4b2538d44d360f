#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "data/storage/stored_file.h"
#include "foundation/dates.h"
#include "platform/rpc/exceptions.h"

namespace station {

// A volume's root folder does not exist.
class EVolumeNotFound : public std::runtime_error {
  using runtime_error::runtime_error;
};

// No volume has room for a file, or a volume's space can't be asked for.
class ENoFileSystemFreeSpace : public std::runtime_error {
  using runtime_error::runtime_error;
};

// A file could not be stored. Remote callers get the message.
class ESaveDicom : public EROException {
  using EROException::EROException;
};

// How a volume is set up.
struct TVolumeRecord {
  static constexpr std::int32_t kDisk = 0;
  static constexpr std::int32_t kAzure = 1;

  std::string ID;
  std::string BasePath;            // root folder, or the URL of an Azure container
  std::int64_t ReservedSpace = 0;  // percent of the volume that is never handed out
  std::string AccountName;
  std::string AccountKey;
  std::int32_t VolumeType = kDisk;
};

// Somebody waits for the transfer, or it can take its time.
enum class TransferPace { Background, Foreground };

// A folder that holds stored files, each under a relative name such as "\ABCD\EFGH\1.2.3.dcm". The
// local kind; a remote kind derives from it and replaces the operations. Any thread may call it.
class TZRVolume {
 public:
  explicit TZRVolume(TVolumeRecord record);
  virtual ~TZRVolume() = default;

  const std::string& ID() const { return record_.ID; }
  std::int32_t VolumeType() const { return record_.VolumeType; }
  std::int64_t VolumeReservedSpacePercentage() const { return record_.ReservedSpace; }

  // The root with one separator at its end.
  virtual std::string BasePath() const;

  struct Space {
    std::int64_t TotalBytes = 0;
    std::int64_t BytesFree = 0;  // what may still be used: the reserve and 50 MiB are taken off
    std::int64_t BytesUsed() const { return TotalBytes - BytesFree; }
  };
  // Asks the system each time. Throws EVolumeNotFound, ENoFileSystemFreeSpace.
  virtual Space RefreshInfo() const;
  // Whether a file of this size may go here. Throws as RefreshInfo does.
  bool HasRoom(std::int64_t size) const { return size < RefreshInfo().BytesFree; }

  // What the system says, reserve included. Throws ENoFileSystemFreeSpace.
  virtual std::int64_t GetFreeSpace() const;
  virtual std::int32_t GetFreeSpacePercentage() const;

  virtual bool FileExists(std::string_view file_name) const;
  // 0 for a file that does not exist.
  virtual std::int64_t GetFileSize(std::string_view file_name) const;

  // Appends `length` bytes from `offset` on to `output`; length 0 means up to the end. False when
  // there are none, or not as many.
  virtual bool GetFileBytes(std::string_view file_name, std::int64_t offset, std::int64_t length,
                            std::vector<std::byte>& output, TransferPace pace) const;

  // Nothing when the file is empty or does not exist.
  virtual std::optional<TZRFileStream> ReadFileAndReturnStream(std::string_view file_name,
                                                               TransferPace pace) const;

  // Stores the whole input under this name. An earlier file of the name stays whole until the new
  // one is complete on the disk, and readers that have it open keep it. With `verification` what
  // was written is read back and compared. False, with the reason in the log, when it failed.
  virtual bool Save(const StorageInput& input, std::string_view file_name, bool verification,
                    TransferPace pace);

  // An absent file is no error; folders that became empty go, too. Throws EZRDiskException.
  virtual void DeleteFileWithException(std::string_view file_name);

  // Addresses under which a front end reaches the file by itself; empty for the local kind.
  virtual std::string GetReadFileURL(std::string_view file_name, bool has_no_expiry) const;
  virtual std::string GetWriteFileURL(std::string_view file_name) const;

  // Every file, or those below a folder, with its relative name and the time it was written last.
  // Files that come or go meanwhile may be missed.
  using FoundFile = std::function<void(const std::string& local_file_id, TDateTime last_modified)>;
  virtual void RegenerateVolume(const FoundFile& found, std::string_view folder = {}) const;

  // The folders directly below the root, then the ones below those.
  using FoundFolder = std::function<void(const std::string& parent, const std::string& folder)>;
  virtual void RegenerateInit(const FoundFolder& depth1, const FoundFolder& depth2) const;

  // Ends the transfers that this thread has under way.
  virtual void TerminateInProgressOperation(std::uint64_t) {}

 protected:
  const TVolumeRecord& Record() const { return record_; }

 private:
  std::filesystem::path Root() const;
  std::filesystem::path FullName(std::string_view file_name) const;
  // The file as it lies on the disk: media written elsewhere spell names in another case.
  std::filesystem::path Find(std::string_view file_name) const;
  void SaveStreamToFile(const StorageInput& input, std::string_view file_name, bool verification);

  TVolumeRecord record_;
};

}  // namespace station
