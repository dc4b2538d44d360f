#pragma once

#include <string>

#include "host/services/remote_data_module.h"
#include "services/storage/store_object.h"

namespace station {

// Throws EZRRemoteException for a user who may not delete objects of its kind, or not see its
// patient.
void CheckMayDelete(DbClient& db, const std::string& sop_uid, int user_id, const MayStore& may);

// Deletes an object from the database; its file follows. A signed report takes its copies along, as
// below. False when it isn't there, when something still refers to it, or when others have kept it
// busy.
//
// Throws what CheckMayDelete throws.
bool DeleteStoredObject(DbClient& db, const std::string& sop_uid, const std::string& user_name,
                        int user_id, const MayStore& may);

// Likewise a report, and its copies in other studies when it belongs to the patient or to a group
// of studies.
bool DeleteReport(DbClient& db, const std::string& sop_uid, const std::string& user_name,
                  int user_id, const MayStore& may);

}  // namespace station
