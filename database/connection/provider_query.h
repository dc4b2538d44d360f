#pragma once

#include <functional>
#include <string>

#include "database/connection/db_statement.h"

namespace station {

// A query that a data provider reads row by row.
class ProviderQuery : public DbStatement {
 public:
  using DbStatement::DbStatement;

  // Takes over the provider's step to the next row, for example to pass all further rows of the
  // same key.
  std::function<void(ProviderQuery&)> OnProviderRecordIncrement;

  // The provider's step. False when no row is left.
  bool BlockReadNext();

  // The table that the provider writes changes back to: that of the first column.
  const std::string& PSGetTableName() const { return Columns().at(0).table; }
};

}  // namespace station
