#pragma once

#include "data/storage/volume.h"

namespace station {

// A folder on a disk of this computer or its network.
class LocalVolume : public TZRVolume {
 public:
  using TZRVolume::TZRVolume;

  std::string BasePath() const override;
  Space RefreshInfo() const override;
  std::int64_t GetFreeSpace() const override;
  std::int32_t GetFreeSpacePercentage() const override;
  bool FileExists(std::string_view file_name) const override;
  bool IsNameTaken(std::string_view file_name) const override;
  std::int64_t GetFileSize(std::string_view file_name) const override;
  std::filesystem::path LocalPath(std::string_view file_name) const override;
  bool GetFileBytes(std::string_view file_name, std::int64_t offset, std::int64_t length,
                    std::vector<std::byte>& output, TransferUrgency urgency) const override;
  std::optional<TZRFileStream> ReadFileAndReturnStream(std::string_view file_name,
                                                       TransferUrgency urgency) const override;
  void Save(const StorageInput& input, std::string_view file_name, bool verification,
            TransferUrgency urgency) override;
  void DeleteFileWithException(std::string_view file_name) override;
  std::string GetReadFileURL(std::string_view, bool) const override { return {}; }
  std::string GetWriteFileURL(std::string_view) const override { return {}; }
  void RegenerateVolume(const FoundFile& found, std::string_view folder = {}) const override;
  void RegenerateInit(const FoundFolder& depth1, const FoundFolder& depth2) const override;
  void TerminateInProgressOperation(std::uint64_t) override {}

 private:
  std::filesystem::path Root() const;
  std::filesystem::path FullName(std::string_view file_name) const;
  void CheckRoot() const;
  void SaveStreamToFile(const StorageInput& input, std::string_view file_name, bool verification);
};

}  // namespace station
