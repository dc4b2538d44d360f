#pragma once

#include <span>
#include <string_view>

#include "data/access/client_dataset.h"

namespace station {

// What users are told of rows that they have edited and that can't be written. Both functions throw
// EExceptionMsg, whose message a front end shows.

struct MandatoryField {
  std::string_view Name;
  std::string_view DisplayName;
};

// To be called before the row is written: throws for the first of the fields that is empty.
VEXDRA_EXPORTED void CheckMandatoryFields(const DataRow& row,
                                          std::span<const MandatoryField> fields);

// To be called when ApplyUpdates has refused the current row: throws the reason. A row that is in
// the list already goes back to what is stored; others stay as the user has left them.
[[noreturn]] VEXDRA_EXPORTED void HandleDataSetPostError(TZRClientDataSet& rows);

}  // namespace station
