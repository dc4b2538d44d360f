#pragma once

#include <string>

#include "database/connection/db_statement.h"
#include "dicom/object.h"
#include "platform/rpc/client.h"

namespace station {

// Copies follow what is corrected at the station where they come from.

// Takes over what the other station has corrected, given as a TZRDicomParentInfo: values of a
// series, its study or its patient, another study that the series belongs to now, another patient.
// What was corrected here later stands. Does nothing for a series that isn't here.
void TakeCorrection(DbClient& db, const ServiceConnection& station, TZRDicomObject& info,
                    const std::string& source_title);

// An object may come before the correction that gave its study to another patient. Does nothing for
// objects that are older than the last change of the study here, and for patients who only have a
// new ID.
void FollowToPatient(DbClient& db, const ServiceConnection& station, const TZRDicomObject& object,
                     const std::string& source_title);

// For an object that has arrived under an ID that its patient had before he was merged: the station
// that still uses it hears whose the study is.
void TellOfMerge(DbClient& db, const TZRDicomObject& object);

}  // namespace station
