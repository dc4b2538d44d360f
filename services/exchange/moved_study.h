#pragma once

#include <string>

#include "database/connection/db_statement.h"
#include "dicom/object.h"
#include "platform/rpc/client.h"

namespace station {

// A copied study follows when it is given to another patient at the station where it comes from:
// `object`, which is stored here already, tells whose it is by now. Does nothing for objects that
// are older than the last change of the study here, and for patients who only have a new ID.
void FollowToPatient(DbClient& db, const ServiceConnection& station, const TZRDicomObject& object,
                     const std::string& source_title);

}  // namespace station
