#include "data/access/post_checks.h"

#include <fmt/format.h>

#include "host/exceptions.h"

namespace station {

namespace {

bool IsEmpty(const DataRow& row) {
  for (const DbColumn& column : row.Columns()) {
    if (!row.IsNull(column.name)) return false;
  }
  return true;
}

}  // namespace

void CheckMandatoryFields(const DataRow& row, std::span<const MandatoryField> fields) {
  for (const auto& [name, display_name] : fields) {
    if (row.IsNull(name)) {
      throw EExceptionMsg(fmt::format("{0} is mandatory\r\nPlease type in a {0}", display_name));
    }
  }
}

void HandleDataSetPostError(TZRClientDataSet& rows) {
  if (rows.Data().refusals.empty()) {
    throw std::logic_error("No row of " + rows.ProviderName + " was refused");
  }
  const RowRefusal refusal = rows.Data().refusals.front();
  if (refusal.key_taken) {
    rows.Cancel();
    throw EExceptionMsg("This item is already in the list.");
  }
  if (IsEmpty(*rows)) throw EExceptionMsg("Empty record is not allowed.");
  throw EExceptionMsg(refusal.message);
}

}  // namespace station
