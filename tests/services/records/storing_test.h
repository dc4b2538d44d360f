#pragma once

#include <gtest/gtest.h>

#include "contract/volume_provider_service.h"
#include "dicom/import/import_manager.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {

// A station with a volume, and an administrator at work.
class StoringTest : public WorklistTest {
 protected:
  StoringTest() {
    VolumeArray volumes;
    TVolumeInfo& volume = volumes.Add();
    volume.ID = "V1";
    volume.BasePath = folder_ / "volume";
    std::filesystem::create_directory(folder_ / "volume");
    CoVolumeProviderService(admin_).Update(volumes);
  }

  // As an object that arrives.
  static void Store(TZRDicomObject& object) {
    const ImportResult result = StoreObject(object);
    EXPECT_EQ(result.status, TStoreStatus::ssSuccess) << result.message;
  }

  const TempFolder folder_;
  const ServiceConnection admin_ = LogIn(TestDatabase::kAdministrator);
};

}  // namespace station
