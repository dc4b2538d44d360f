#pragma once

#include <memory>
#include <string>

#include "contract/imagesource.h"
#include "database/connection/db_statement.h"
#include "dicom/object.h"

namespace station {

// The data set of a stored object as the caller asks for it: with what the database knows better by
// now of its patient, study and series, and in the transfer syntax that he wants, unless that would
// lose something or take too long. Absent when the object can't be read; where it was to be, and
// whether it is there, `object` tells then. An archive is asked for an object that is missing.
Binary FetchObject(DbClient& db, TEnhancedSeriesObjectDescriptor& object);

// Gives an object that was read from its file what the database says now of its series and all
// above.
void UpdateFromDatabase(DbClient& db, TZRDicomObject& object);

// Whether the object has its file, and that is whole. One in the cloud is believed to have.
bool HasFile(DbClient& db, const std::string& sop_uid);
bool IsOnRemoteVolume(DbClient& db, const std::string& sop_uid);

// Writes objects into a folder, as plain DICOM files, for a medium; uncompressed, or lossless
// JPEG-LS as it is.
TStoreResult CopyToFolder(DbClient& db, const TSOPInstanceUIDArray& objects,
                          const std::string& folder, bool uncompressed,
                          TSOPInstanceUIDArray& succeeded, TSOPInstanceUIDArray& failed);

}  // namespace station
