#pragma once

#include <string_view>

#include "data/access/sql.h"
#include "database/connection/db_statement.h"
#include "platform/firebird.h"

namespace station {

// What was to be written to a column.
struct WrittenValue {
  SqlName table;
  std::string_view column;
  const DbValue& value;
  std::string_view name;  // of the record's member, such as "ZipCode"
};

// The database says that a text is too long or that a value is missing, in words that nobody
// understands who fills in a form. Throws the refusal in better ones if this value is the reason.
void ExplainRefusal(DbClient& db, const FirebirdError& refusal, const WrittenValue& written);

}  // namespace station
