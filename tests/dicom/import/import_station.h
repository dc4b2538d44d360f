#pragma once

#include <filesystem>
#include <string>

#include "data/storage/dicom_file_system.h"
#include "database/connection/pools.h"
#include "tests/host/station_test.h"
#include "tests/support/ct_image.h"
#include "tests/support/rows.h"

namespace station {

// A station with one volume, and a folder to import from.
class ImportStation : public StationTest {
 protected:
  ImportStation() { GlobalDICOMFileSystem().Update({{.ID = "V1", .BasePath = volume_.Path()}}); }

  static std::string Rows(const std::string& sql) {
    return ReadRows(*BorrowConnection(*GetADODBPool()), sql);
  }
  static void Execute(const std::string& sql) {
    DbStatement(*BorrowConnection(*GetADODBPool()), sql).Execute();
  }

  const TempFolder volume_;
  const TempFolder disc_;
};

}  // namespace station
