#include "services/base/missing_dates.h"

#include "foundation/dates.h"
#include "platform/rpc/record_type.h"

namespace station {

void ZeroMissingDates(Record& record) {
  for (const Member& member : record.type().members) {
    if (member.kind == ValueKind::DateTime) {
      auto& date = *static_cast<TDateTime*>(member.In(&record));
      if (date == kNoDate) date = 0;
    } else if (member.kind == ValueKind::Record) {
      Record* const nested = static_cast<RecordPointer*>(member.In(&record))->Get();
      if (nested) ZeroMissingDates(*nested);
    }
  }
}

}  // namespace station
