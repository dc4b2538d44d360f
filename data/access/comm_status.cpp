/*
 * Records how the handling of a queue entry went in the current row of a dataset and applies the
 * change at once. A failure first raises the PRIORITY number, which makes the entry less urgent by
 * the scale in GetPriority. It then counts as a warning, as one failure too many for a request, or
 * as an ordinary failure.
 */
#include "data/access/comm_status.h"

#include <algorithm>
#include <cstdint>
#include <limits>

#include "foundation/dates.h"

namespace station {
namespace {

constexpr int kGivenUp = -100;
constexpr int kFailuresInARow = 10;

bool HasField(const TZRClientDataSet& entries, std::string_view field) {
  const auto& columns = entries->Columns();
  return std::ranges::find(columns, field, &DbColumn::name) != columns.end();
}

void CountFailure(TZRClientDataSet& entries, int failures) {
  entries.Set("NUMFAILURES", failures);
  entries.Set("TIMEFAILED", Now());
  // Every tenth failure gives up: the ninth sets kCommFailed, the tenth kGivenUp, and the eleventh
  // kCommFailed again.
  entries.Set("STATUS", failures % kFailuresInARow == 0 ? kGivenUp : kCommFailed);
}

}  // namespace

void SetCommStatus(TZRCDSModule& module, TZRClientDataSet& entries, int status, bool is_warning,
                   int completed) {
  if (!entries.Active()) return;
  const bool is_request = HasField(entries, "MAXFAILURES");
  if (status != kCommFailed) {
    entries.Set("STATUS", status);
  } else {
    const int priority = entries->AsInteger("PRIORITY");
    // Stops at 32767, the largest value of a 16-bit integer.
    if (priority < std::numeric_limits<std::int16_t>::max()) entries.Set("PRIORITY", priority + 1);
    const int failures = entries->AsInteger("NUMFAILURES") + 1;
    if (is_warning) {
      entries.Set("STATUS", kCommWaits);
      entries.Set("NUMWARNINGS", entries->AsInteger("NUMWARNINGS") + 1);
    } else if (is_request && !entries->IsNull("MAXFAILURES") &&
               failures > entries->AsInteger("MAXFAILURES")) {
      // With MAXFAILURES at 3, the fourth failure comes here; a null there means no limit.
      TZRClientDataSet give_up(&module, "RequestRetryFailProvider");
      give_up.Params = {
          {"SERVICEID", entries->AsInteger("SERVICEID")},
          {"STUDYINSTANCEUID", entries->AsString("STUDYINSTANCEUID")},
          {"DESCRIPTION", "Total number of failures exceeds maximum failures (" +
                              std::to_string(entries->AsInteger("MAXFAILURES")) + ")"}};
      give_up.Execute();
    } else {
      CountFailure(entries, failures);
    }
  }
  if (is_request) entries.Set("NUMCOMPLETED", completed);
  if (entries.ApplyUpdates() > 0) {
    throw EZRClientDSError("The status of a queue entry could not be written: " +
                           entries.Data().refusals.front().message);
  }
}

DicomPriority GetPriority(const TZRClientDataSet& entries) {
  const auto priority = entries->AsInteger("PRIORITY");
  // A single failure can change the class: an entry at 9 is High, and at 10 it is Medium.
  return priority < 10   ? DicomPriority::High
         : priority < 20 ? DicomPriority::Medium
                         : DicomPriority::Low;
}

}  // namespace station
