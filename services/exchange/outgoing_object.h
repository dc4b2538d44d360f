#pragma once

#include <optional>
#include <string>

#include "database/connection/db_statement.h"
#include "dicom/dicom_info.h"
#include "dicom/import/parent_info.h"
#include "platform/rpc/record.h"

namespace station {

// Marks a header that only asks whether the other station has a copy of the object.
inline constexpr DcmTagKey kInstanceAvailability{0x0008, 0x0056};

// How another station is to get an object.
struct OutgoingOptions {
  bool merge_database = false;  // with what the database knows better by now than the file
  bool burn_states = false;     // with its presentation states and the labels of the spine in it
  std::string script = {};      // changed by the script of the station that gets it
  // The station gets what was drawn as objects, too, unless its script skips them. Then nothing is
  // burnt in: there it would be drawn twice, and a turned image would be turned once more.
  bool gets_states = false;
  // Dated as its file is, not by the last change in the database. The other station then keeps its
  // own values of the patient and the study if they are newer.
  bool is_old = false;
  // Of a series: which rows have been corrected, and when.
  ParentRows rows = {};
  TDateTime corrected = 0;
  // Without its pixels, to ask the station of this AE title whether it has the object.
  std::string asked = {};
};

// Returns the object as a DICOM file. For the UID of a series, returns a TZRDicomParentInfo with
// the values that the database has. Returns nothing if the object no longer exists or the script
// skips it. Throws if the object can't be read or prepared.
std::optional<Binary> MakeOutgoingObject(DbClient& db, const std::string& uid,
                                         const OutgoingOptions& options);

}  // namespace station
