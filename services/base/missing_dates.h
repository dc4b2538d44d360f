#pragma once

#include "platform/rpc/record.h"

namespace station {

// Some callers know a date that is missing as 0. Sets that where a record, or one that it holds,
// has kNoDate.
void ZeroMissingDates(Record& record);

//   return ZeroMissingDates(ReadAll(*this, kImmunizations, …));
template <class R>
List<R> ZeroMissingDates(List<R> records) {
  for (R& record : records) ZeroMissingDates(static_cast<Record&>(record));
  return records;
}

}  // namespace station
