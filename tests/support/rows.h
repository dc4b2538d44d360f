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

// Returns how many rows of a table the connection has read so far.
inline int CountReads(DbConnection& connection, const std::string& table) {
  return std::stoi(
      ReadRows(connection,
               "SELECT COALESCE(SUM(R.MON$RECORD_IDX_READS + R.MON$RECORD_SEQ_READS), 0)"
               " FROM MON$TABLE_STATS T"
               " JOIN MON$RECORD_STATS R ON R.MON$STAT_ID = T.MON$RECORD_STAT_ID"
               " JOIN MON$ATTACHMENTS A ON A.MON$STAT_ID = T.MON$STAT_ID"
               " WHERE A.MON$ATTACHMENT_ID = CURRENT_CONNECTION AND T.MON$TABLE_NAME = '" +
                   table + "'"));
}

}  // namespace station
