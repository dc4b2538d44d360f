#pragma once

#include <string>

#include "database/connection/db_statement.h"
#include "dicom/object.h"
#include "platform/rpc/client.h"

namespace station {

// Copies receive the corrections that users make at other stations.

// Applies a correction from another station, given as a TZRDicomParentInfo: new values of a series,
// its study or its patient, or that the series now belongs to another study or patient. Later
// corrections made here are kept. Does nothing if this station doesn't have the series.
void TakeCorrection(DbClient& db, const ServiceConnection& station, TZRDicomObject& info,
                    const std::string& source_title);

// An object may arrive before the correction that gave its study to another patient. This gives the
// study to the patient whom the object names. Does nothing if the study has changed here since the
// object was made, or if the same patient merely has a new ID.
void FollowToPatient(DbClient& db, const ServiceConnection& station, const TZRDicomObject& object,
                     const std::string& source_title);
// Whether it would do so.
bool NamesAnotherPatient(DbClient& db, const TZRDicomObject& object);

// If an object has arrived under an ID that its patient had before a merge, or in a study that was
// merged into another one, tells the station that still uses these where the series belongs.
void TellOfMerge(DbClient& db, const TZRDicomObject& object);

// If an object has arrived for a patient who was registered here, or an exam that was ordered here,
// tells its station what was entered then. A station that has made up a number for the exam has no
// order.
void TellOfEntries(DbClient& db, const TZRDicomObject& object);

}  // namespace station
