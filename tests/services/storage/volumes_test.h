#pragma once

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "contract/object_storage_service.h"
#include "contract/update_info_service.h"
#include "contract/volume_provider_service.h"
#include "data/storage/volume.h"
#include "host/config_viewer.h"
#include "host/server_connection.h"
#include "services/storage/file_deletion.h"
#include "tests/services/service_test.h"
#include "tests/support/blob_account.h"
#include "tests/support/ct_image.h"

namespace station {

// A station that has images on the volume OLD. One that is called CLOUD is an account, all others
// are folders.
class VolumesTest : public ServiceTest {
 protected:
  VolumesTest() : admin_(LogIn(TestDatabase::kAdministrator)) {
    std::filesystem::create_directory(folder_ / "OLD");
    std::filesystem::create_directory(folder_ / "NEW");
    SetVolumes({{"OLD", 0}});
  }

  void SetVolumes(const std::vector<std::pair<std::string, int>>& reserved) {
    VolumeArray volumes;
    for (const auto& [id, percent] : reserved) {
      TVolumeInfo& volume = volumes.Add();
      volume.ID = id;
      volume.BasePath = folder_ / id;
      volume.ReservedSpace = percent;
      if (id == "CLOUD") {
        volume.VolumeType = TVolumeRecord::kAzure;
        volume.BasePath = account_.URL();
        volume.AccountName = "account";
        volume.AccountKey = "a2V5";
      }
    }
    CoVolumeProviderService(admin_).Update(volumes);
  }

  void Store(int first, int last) {
    CoObjectStorageService storage(admin_);
    for (int number = first; number <= last; ++number) {
      const TStoreResult result =
          storage.StoreObject(CTImage{.InstanceNumber = number}.Make()->ToBytes(), "");
      EXPECT_EQ(result.StoreStatus, TStoreStatus::ssSuccess) << result.Message;
    }
  }

  static void SetText(const std::string& item, const std::string& text) {
    Execute(
        "UPDATE OR INSERT INTO CONFIG (USERNAME, ITEM, STRVALUE, FIRSTCAT, SECONDCAT, THIRDCAT,"
        " VALUETYPE) VALUES ('SYSTEM', :ITEM, :TEXT, 'System', 'Database', '*', 1)"
        " MATCHING (USERNAME, ITEM)",
        {{"ITEM", item}, {"TEXT", text}});
    ViewerConfiguration().Refresh();
  }

  static void StartMove(const std::string& target) {
    SetText("Object Migration Volume ID", target);
    CoUpdateInfoService(ServerConnection()).UpdateMigrationProgress("", false);
  }

  static void DeleteOldFiles() {
    Execute("UPDATE FILEDELETEQUEUE SET NEXTATTEMPT = NULL");
    while (!DeleteQueuedFiles(ServerConnection())) continue;
  }

  int CountFiles(const std::string& volume) const {
    int count = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_ / volume)) {
      count += entry.is_regular_file();
    }
    return count;
  }

  // How many of the images can still be read.
  int CountReadable(int last) {
    CoObjectStorageService storage(admin_);
    int count = 0;
    for (int number = 1; number <= last; ++number) {
      TEnhancedSeriesObjectDescriptor object;
      object.SOPInstanceUID = CTImage{.InstanceNumber = number}.SOPInstanceUID();
      count += !storage.GetObjectByEnhancedDescriptor(object).empty();
    }
    return count;
  }

  const TempFolder folder_;
  BlobAccount account_;
  const ServiceConnection admin_;
};

}  // namespace station
