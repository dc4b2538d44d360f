#pragma once

#include <memory>
#include <optional>
#include <string>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"
#include "dicom/object.h"

namespace station {

// A report, document or sound where it is stored.
struct StoredReport {
  std::string volume_id, file, study_uid;
  bool has_file;
  std::string state;  // of its series, study and patient
  std::string sop_uid, series_uid;
  std::string writer;  // name of the user who stored it
};

std::optional<StoredReport> FindStoredReport(DbClient& db, const std::string& sop_uid);

// The object with what was corrected since it was stored. Throws EDicomDataset.
std::shared_ptr<TZRDicomObject> LoadCorrected(DbClient& db, const StoredReport& stored);

// The same as a file, as operations return it; nothing for an object that isn't here.
TReturnError GetCorrectedObject(DbClient& db, const std::string& sop_uid, Binary& file);

}  // namespace station
