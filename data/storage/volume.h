#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data/storage/stored_file.h"
#include "foundation/dates.h"
#include "host/exceptions.h"
#include "platform/exceptions.h"

namespace station {

// A volume's root folder does not exist or lies on a disk that isn't mounted, or its storage
// account can't be reached.
class EVolumeNotFound : public EStationError {
  using EStationError::EStationError;
};

// No volume has room for a file, or a volume's space can't be asked for.
class ENoFileSystemFreeSpace : public EStationError {
  using EStationError::EStationError;
};

// Every volume has refused a file, whatever file that was.
class ENoWritableVolume : public ESaveDicom {
 public:
  using ESaveDicom::ESaveDicom;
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

  bool operator==(const TVolumeRecord&) const = default;
};

// Somebody waits for the transfer, or it can take its time.
enum class TransferUrgency { Background, Foreground };

// A place that holds stored files, each under a relative name such as "\ABCD\EFGH\1.2.3.dcm". Any
// thread may call it.
class TZRVolume {
 public:
  explicit TZRVolume(TVolumeRecord record) : record_(std::move(record)) {}
  virtual ~TZRVolume() = default;

  const std::string& ID() const { return record_.ID; }
  std::int32_t VolumeType() const { return record_.VolumeType; }
  std::int64_t VolumeReservedSpacePercentage() const { return record_.ReservedSpace; }

  // The root with one separator at its end.
  virtual std::string BasePath() const = 0;

  struct Space {
    std::int64_t TotalBytes = 0;
    std::int64_t BytesFree = 0;  // what may still be used: the reserve and 50 MiB are taken off
    std::int64_t BytesUsed() const { return TotalBytes - BytesFree; }
  };
  // Asks the system each time. Throws EVolumeNotFound, ENoFileSystemFreeSpace.
  virtual Space RefreshInfo() const = 0;
  // Whether a file of this size may go here. Throws as RefreshInfo does.
  bool HasRoom(std::int64_t size) const { return size < RefreshInfo().BytesFree; }

  // What the system says, reserve included. Throws ENoFileSystemFreeSpace.
  virtual std::int64_t GetFreeSpace() const = 0;
  virtual std::int32_t GetFreeSpacePercentage() const = 0;

  virtual bool FileExists(std::string_view file_name) const = 0;
  // Whether a file that is stored under exactly this name might take another one's place. Doesn't
  // wait for other computers.
  virtual bool IsNameTaken(std::string_view file_name) const = 0;
  // 0 for a file that does not exist.
  virtual std::int64_t GetFileSize(std::string_view file_name) const = 0;
  // Where this computer has the file, or the root for an empty name; empty for a remote one.
  virtual std::filesystem::path LocalPath(std::string_view file_name) const = 0;

  // Appends `length` bytes from `offset` on to `output`; length 0 means up to the end. False when
  // there are none, or not as many.
  virtual bool GetFileBytes(std::string_view file_name, std::int64_t offset, std::int64_t length,
                            std::vector<std::byte>& output, TransferUrgency urgency) const = 0;

  // Nothing when the file is empty or does not exist.
  virtual std::optional<TZRFileStream> ReadFileAndReturnStream(std::string_view file_name,
                                                               TransferUrgency urgency) const = 0;

  // Stores the whole input under this name. An earlier file of the name stays whole until the new
  // one is complete on the disk, and readers that have it open keep it. With `verification` what
  // was written is read back and compared. Throws ESaveDicom with the cause.
  virtual void Save(const StorageInput& input, std::string_view file_name, bool verification,
                    TransferUrgency urgency) = 0;

  // An absent file is no error; folders that became empty go, too. Throws EZRDiskException.
  virtual void DeleteFileWithException(std::string_view file_name) = 0;

  // Addresses under which a front end reaches the file by itself; empty where there are none.
  virtual std::string GetReadFileURL(std::string_view file_name, bool has_no_expiry) const = 0;
  virtual std::string GetWriteFileURL(std::string_view file_name) const = 0;

  // Every file, or those below a folder, with its relative name and the time it was written last.
  // Files that come or go meanwhile may be missed.
  using FoundFile = std::function<void(const std::string& local_file_id, TDateTime last_modified)>;
  virtual void RegenerateVolume(const FoundFile& found, std::string_view folder = {}) const = 0;

  // The folders directly below the root, then the ones below those.
  using FoundFolder = std::function<void(const std::string& parent, const std::string& folder)>;
  virtual void RegenerateInit(const FoundFolder& depth1, const FoundFolder& depth2) const = 0;

  // Ends the transfers that this thread has under way.
  virtual void TerminateInProgressOperation(std::uint64_t thread_id) = 0;

 protected:
  const TVolumeRecord& Record() const { return record_; }

 private:
  const TVolumeRecord record_;
};

// Whether both names mean one and the same file, whatever paths lead to it: then the one must not
// be deleted for the other's sake. Empty names stand for the roots.
bool IsSameFile(const TZRVolume& volume1, std::string_view file_name1, const TZRVolume& volume2,
                std::string_view file_name2);

// Whether both URLs lead to one container. Some are set up with a "/" at the end.
bool IsSameContainer(std::string_view url1, std::string_view url2);

}  // namespace station
