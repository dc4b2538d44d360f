#pragma once

#include "platform/rpc/record_type.h"
#include "platform/vcl_types.h"

namespace station {

// What callers know as no date in this member of a record: kNoDate in births, in lists of studies,
// on discs and in a few others, where 0 could be a day; 0 in all the rest.
TDateTime MissingDate(const RecordType& record, const Member& member);

}  // namespace station
