#pragma once

#include <string>

#include "database/connection/db_statement.h"
#include "foundation/dates.h"

namespace station {

// What a query finds, its columns between blanks.
inline std::string ReadRows(DbConnection& connection, const std::string& sql) {
  DbStatement query(connection);
  query.Open(BoundSql{sql, {}});
  std::string rows;
  while (query.Fetch()) {
    if (!rows.empty()) rows += "; ";
    for (std::size_t i = 0; i < query.Columns().size(); ++i) {
      const bool is_time = query.Columns()[i].type == DbType::Timestamp;
      rows += i > 0 ? " " : "";
      rows += query[i].IsNull() ? "-"
              : is_time         ? FormatDateTime("yyyy-mm-dd hh:nn", query[i].AsDateTime())
                                : query[i].AsString();
    }
  }
  return rows;
}

}  // namespace station
