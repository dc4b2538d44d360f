#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <type_traits>

#include "data/access/sql.h"
#include "database/connection/db_statement.h"
#include "services/base/rows.h"

namespace station {

// Longer texts lie in a column of their own, which readers look at first.
inline constexpr std::size_t kLongestShortText = 256;  // in characters

// A setting as the CONFIG table has it at this moment: for settings of other users, those that no
// section of Configuration() names, and those that another station may just have changed. All
// others are read there, which takes no query. Nothing if it isn't stored.
//
//   StoredSetting<std::string>(*this, "User Compression Preset", user_name).value_or("High")
template <class T>
std::optional<T> StoredSetting(DbConnection& connection, const std::string& item,
                               const std::string& user_name = "SYSTEM") {
  static_assert(std::is_same_v<T, std::string> || std::is_same_v<T, int> ||
                std::is_same_v<T, bool>);
  // Short and long texts have a column each. The program that stored the setting has chosen one.
  constexpr SqlName kColumn = std::is_same_v<T, bool>  ? "BOOLVALUE"
                              : std::is_same_v<T, int> ? "INTVALUE"
                                                       : "COALESCE(BLOBSTRING, STRVALUE)";
  DbStatement row(connection);
  row.Open(Sql("SELECT %s FROM CONFIG WHERE USERNAME = ? AND ITEM = ?", kColumn, user_name, item));
  if (!row.Fetch() || row[0].IsNull()) return std::nullopt;
  return FieldValue<T>(row[0]);
}

template <class T>
std::optional<T> StoredSetting(DbClient& db, const std::string& item,
                               const std::string& user_name = "SYSTEM") {
  return StoredSetting<T>(*db.Connection(), item, user_name);
}

// Takes over what a row of the table has. A missing value leaves the member as it is.
template <class T>
void Take(const DbField& field, T& member) {
  if (!field.IsNull()) member = FieldValue<T>(field);
}

}  // namespace station
