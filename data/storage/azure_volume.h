#pragma once

#include <map>
#include <stop_token>

#include "data/storage/azure_client.h"
#include "data/storage/fetched_files.h"
#include "data/storage/volume.h"

namespace station {

// A container of an Azure storage account. Its files are the blobs below "60dicomstore/".
class TZRAzureVolume : public TZRVolume {
 public:
  // Throws std::invalid_argument when the account's key is none.
  explicit TZRAzureVolume(TVolumeRecord record);

  std::string BasePath() const override { return Record().BasePath; }  // as it was set up
  // There is always room, but with a reserve the volume takes no new files, and none go to an
  // account that can't be reached.
  Space RefreshInfo() const override;
  std::int64_t GetFreeSpace() const override;
  std::int32_t GetFreeSpacePercentage() const override { return 100; }
  bool FileExists(std::string_view file_name) const override { return GetFileSize(file_name) > 0; }
  bool IsNameTaken(std::string_view) const override { return true; }  // as far as can be told here
  std::int64_t GetFileSize(std::string_view file_name) const override;
  std::filesystem::path LocalPath(std::string_view) const override { return {}; }
  bool GetFileBytes(std::string_view file_name, std::int64_t offset, std::int64_t length,
                    std::vector<std::byte>& output, TransferUrgency urgency) const override;
  std::optional<TZRFileStream> ReadFileAndReturnStream(std::string_view file_name,
                                                       TransferUrgency urgency) const override;
  void Save(const StorageInput& input, std::string_view file_name, bool verification,
            TransferUrgency urgency) override;
  void DeleteFileWithException(std::string_view file_name) override;
  std::string GetReadFileURL(std::string_view file_name, bool has_no_expiry) const override;
  std::string GetWriteFileURL(std::string_view file_name) const override;
  void RegenerateVolume(const FoundFile& found, std::string_view folder = {}) const override;
  void RegenerateInit(const FoundFolder& depth1, const FoundFolder& depth2) const override;
  void TerminateInProgressOperation(std::uint64_t thread_id) override;

 private:
  class Operation;

  const TZRAzureBlobStorage storage_;
  mutable FetchedFiles fetched_;
  mutable Mutex mutex_;
  // By the thread that each one runs on.
  mutable std::multimap<std::uint64_t, std::stop_source> operations_ GUARDED_BY(mutex_);
};

}  // namespace station
