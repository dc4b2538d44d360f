#include "data/access/row_set.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <stdexcept>

#include "foundation/dates.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

namespace station {
namespace {

double Number(const DbValue& value) {
  if (const auto* whole = std::get_if<std::int64_t>(&value.Get())) {
    return static_cast<double>(*whole);
  }
  const auto* number = std::get_if<double>(&value.Get());
  return number ? *number : 0;
}

const DbValue kNull;

}  // namespace

std::size_t ColumnIndex(const RowColumns& columns, std::string_view name) {
  const auto found = std::ranges::find(columns, name, &DbColumn::name);
  if (found == columns.end()) {
    throw std::logic_error("No column " + std::string(name) + " in these rows");
  }
  return static_cast<std::size_t>(found - columns.begin());
}

bool HasColumn(const RowColumns& columns, std::string_view name) {
  return std::ranges::find(columns, name, &DbColumn::name) != columns.end();
}

std::string FitText(std::string_view text, int length) {
  const std::string whole = Trim(text), fitting = TrimAndTruncate(whole, length);
  return length <= 3 && fitting != whole ? std::string() : fitting;
}

DataRow::DataRow(std::shared_ptr<const RowColumns> columns)
    : columns_(std::move(columns)), values_(columns_->size()) {}

DataRow::DataRow(std::shared_ptr<const RowColumns> columns, std::vector<DbValue> stored)
    : columns_(std::move(columns)), values_(std::move(stored)), is_stored_(true) {}

RowState DataRow::State() const {
  if (is_deleted_) return RowState::Deleted;
  if (!is_stored_) return RowState::Inserted;
  return IsModified() ? RowState::Modified : RowState::Unchanged;
}

bool DataRow::IsModified() const {
  for (std::size_t i = 0; i < old_values_.size(); ++i) {
    if (IsModified(i)) return true;
  }
  return false;
}

bool DataRow::IsModified(std::size_t column) const {
  return !old_values_.empty() && values_[column].Get() != old_values_[column].Get();
}

bool DataRow::IsNull(std::string_view column) const {
  const DbValue& value = (*this)[column];
  const auto* text = std::get_if<std::string>(&value.Get());
  return text ? text->empty() : value.IsNull();
}

std::string DataRow::AsString(std::string_view column) const {
  const std::size_t index = Index(column);
  const DbValue::Storage& value = values_[index].Get();
  if (const auto* text = std::get_if<std::string>(&value)) return *text;
  if (const auto* flag = std::get_if<bool>(&value)) return *flag ? "Y" : "N";
  if (const auto* whole = std::get_if<std::int64_t>(&value)) return std::to_string(*whole);
  const auto* number = std::get_if<double>(&value);
  if (!number) return {};
  const DbType type = (*columns_)[index].type;
  const bool is_date = type == DbType::Date || type == DbType::Timestamp;
  return is_date ? ZRDateTimeToStr(*number) : FloatToStrFixedFormat(*number);
}

int DataRow::AsInteger(std::string_view column) const {
  using Limits = std::numeric_limits<int>;
  return static_cast<int>(std::clamp<double>(AsFloat(column), Limits::min(), Limits::max()));
}

double DataRow::AsFloat(std::string_view column) const {
  return Number((*this)[column]);
}

const DbValue& DataRow::OldValue(std::size_t column) const {
  if (!is_stored_) return kNull;
  return old_values_.empty() ? values_[column] : old_values_[column];
}

void DataRow::Set(std::size_t column, DbValue value) {
  if (values_[column].Get() == value.Get()) return;
  if (old_values_.empty()) old_values_ = values_;
  values_[column] = std::move(value);
}

void DataRow::Delete() {
  Revert();
  is_deleted_ = true;
}

void DataRow::Accept() {
  old_values_.clear();
  is_stored_ = true;
  is_deleted_ = false;
}

void DataRow::Revert() {
  if (!old_values_.empty()) values_ = std::move(old_values_);
  old_values_.clear();
  is_deleted_ = false;
}

RowSet RowSet::Changes() const {
  RowSet changes{.columns = columns};
  std::ranges::copy_if(rows, std::back_inserter(changes.rows),
                       [](const DataRow& row) { return row.State() != RowState::Unchanged; });
  return changes;
}

void RowSet::Reconcile(const RowSet& changes) {
  const auto is_changed = [](const DataRow& row) { return row.State() != RowState::Unchanged; };
  if (changes.columns->size() != columns->size() ||
      static_cast<std::size_t>(std::ranges::count_if(rows, is_changed)) != changes.rows.size()) {
    throw std::invalid_argument("The answer belongs to other changes");
  }
  std::vector<DataRow> kept;
  kept.reserve(rows.size());
  std::vector<std::size_t> places;  // of the changes among them
  auto answer = changes.rows.begin();
  for (DataRow& row : rows) {
    const DataRow* const written = is_changed(row) ? &*answer++ : nullptr;
    if (written) places.push_back(kept.size());
    if (!written || is_changed(*written)) {
      kept.push_back(std::move(row));
    } else if (row.State() != RowState::Deleted) {
      kept.push_back(*written);
    }
  }
  rows = std::move(kept);
  refusals = changes.refusals;
  for (RowRefusal& refusal : refusals) refusal.row = places.at(refusal.row);
}

}  // namespace station
