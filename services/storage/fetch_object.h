#pragma once

#include <memory>
#include <string>

#include "contract/imagesource.h"
#include "database/connection/db_statement.h"
#include "dicom/object.h"

namespace station {

// Returns the data set of a stored object with the corrections that the database has of its
// patient, study and series. It comes in the transfer syntax that the caller wants, unless that
// would lose something or take too long. Returns nothing when the object can't be read; `object`
// then tells where the file should be and whether it exists. An archive is asked for a missing one.
Binary FetchObject(DbClient& db, TEnhancedSeriesObjectDescriptor& object);

// Brings an object that was read from its file up to date with the rows of its series, study and
// patient.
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
