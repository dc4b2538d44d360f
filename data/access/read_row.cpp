// Apart from row_set.cpp, which front ends have without the database.

#include "data/access/row_set.h"

namespace station {

DataRow::DataRow(std::shared_ptr<const RowColumns> columns, const DbStatement& row)
    : columns_(std::move(columns)), is_stored_(true) {
  values_.reserve(columns_->size());
  for (std::size_t i = 0; i < columns_->size(); ++i) values_.push_back(row[i].AsValue());
}

}  // namespace station
