#pragma once

#include <string>

#include "contract/imagesource.h"
#include "database/connection/db_statement.h"
#include "dicom/import/import_options.h"
#include "dicom/import/rows/import_module.h"
#include "services/storage/store_object.h"

namespace station {

// An object whose file the sender writes into the cloud. The sender first hands in the header, from
// which the rows are made, then writes the file to the address in the answer, and reports that.
struct StoredHeader {
  Binary Header;           // as the database corrected it
  std::string FileName;    // relative to the volume
  std::string FileURL;     // where the file is to be written; empty where that can't be done
  bool Exists = false;     // the object is here already
  bool IsChanged = false;  // the file has to come here, to be changed likewise
  std::string Message;     // why the object was not taken
};

// Throws EInvalidDICOM for a header without UIDs, and whatever else went wrong.
StoredHeader StoreHeader(DbClient& db, const Binary& header, ImportOptions options,
                         const CheckObject& check);

// The sender has written the file. False when it isn't there, or nobody knows the object.
bool RecordSavedObject(DbClient& db, const std::string& sop_uid, const std::string& url,
                       const std::string& user_name);

}  // namespace station
