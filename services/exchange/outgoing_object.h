#pragma once

#include <optional>
#include <string>

#include "database/connection/db_statement.h"
#include "dicom/dicom_info.h"
#include "dicom/import/parent_info.h"
#include "platform/rpc/record.h"

namespace station {

// Is in what only asks for a copy: whoever asks has the object himself.
inline constexpr DcmTagKey kInstanceAvailability{0x0008, 0x0056};

// How another station is to get an object.
struct OutgoingOptions {
  bool merge_database = false;  // with what the database knows better by now than the file
  bool burn_states = false;     // with its presentation states and the labels of the spine in it
  std::string script = {};      // changed by the script of the station that gets it
  // As old as its file, whatever the database has been told since: a station that knows the patient
  // or the study better keeps what it knows.
  bool is_old = false;
  // Of a series: which rows have been corrected, and when.
  ParentRows rows = {};
  TDateTime corrected = 0;
  // Without its pixels, to ask the station of this AE title whether it has the object.
  std::string asked = {};
};

// The object as a DICOM file in memory; for the UID of a series a TZRDicomParentInfo, which tells
// what the database knows of it. Absent when there is nothing to be sent: it is no longer here, or
// the script leaves it out. Throws when it can't be read, or not be made what it is to be.
std::optional<Binary> MakeOutgoingObject(DbClient& db, const std::string& uid,
                                         const OutgoingOptions& options);

}  // namespace station
