/*
 * Keeps a local copy of a provider's rows, with a current row that walking, searching and editing
 * share, and sends the changes back. Opening and refreshing end in CompleteAfterOpen, which
 * replaces the rows and looks for the old place again. Walking goes through GoOn, which fetches
 * further packets when no row that is here passes. Edits stay in data_ until Delta collects them,
 * and Reconcile takes in the provider's result without losing the current row. Calls that the
 * dataset makes itself go through Ask, which turns failures into the dataset's own exceptions.
 */
#include "data/access/client_dataset.h"

#include <algorithm>
#include <cmath>
#include <compare>
#include <string_view>

#include "foundation/dates.h"
#include "foundation/format_settings.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "host/exceptions.h"

namespace station {
namespace {

[[noreturn]] void ThrowFailure(const std::string& message) {
  constexpr std::string_view kSilent[] = {"Record not found or changed by another user",
                                          "Record not found", "Operation aborted"};
  if (std::ranges::find(kSilent, message) != std::end(kSilent)) throw EZRClientDSAbort(message);
  throw EZRClientDSError(message);
}

std::vector<DbValue> ValuesOf(const DataRow& row, const std::vector<std::string>& fields) {
  std::vector<DbValue> values;
  for (const std::string& field : fields) values.push_back(row[field]);
  return values;
}

// Reads what a user has typed into a field. What is no number or date there stays a text, which the
// database refuses.
DbValue Typed(const std::string& text, DbType type) {
  // Comes before the test for an empty text, so that an empty blob stays an empty text and does
  // not become null.
  if (type == DbType::TextBlob || type == DbType::BinaryBlob) return text;
  if (text.empty()) return {};
  if (type == DbType::Date || type == DbType::Timestamp) {
    const TDateTime date = ZRStrToDateTimeWithLocale(text);
    return date == kNoDate ? DbValue(text) : date;
  }
  if (type != DbType::Integer && type != DbType::Float) return text;
  // "1,200" is 1.2 only for users who write decimals so.
  if (UserFormatSettings().DecimalSeparator != "," && text.find(',') != text.npos) return text;
  try {
    const double number = ZRStrToFloat(text);
    if (type == DbType::Float) return number;
    // A fraction does not fit an integer field: 2.5 rounds to 2, which differs from it, so the
    // text is kept, while 3.0 becomes 3.
    const auto whole = std::llrint(number);
    return static_cast<double>(whole) == number ? DbValue(whole) : text;
  } catch (const EConvertError&) {
    return text;
  }
}

// Numbers and dates may also be given as texts, as the row shows them, and numbers for texts.
bool IsEqual(const DataRow& row, std::size_t column, const DbValue& wanted, LocateOptions options) {
  const DbValue& value = row[column];
  const auto* number = std::get_if<double>(&value.Get());
  const auto* whole = std::get_if<std::int64_t>(&wanted.Get());
  if (number && whole) return *number == static_cast<double>(*whole);
  const auto* text = std::get_if<std::string>(&value.Get());
  const auto* wanted_text = std::get_if<std::string>(&wanted.Get());
  if (text && whole) return *text == std::to_string(*whole);
  if (value.IsNull() || !wanted_text) return value.Get() == wanted.Get();
  const std::string shown = text ? *text : row.AsString(row.Columns()[column].name);
  const std::string a = options.case_insensitive ? ZRUpperCase(shown) : shown;
  const std::string b = options.case_insensitive ? ZRUpperCase(*wanted_text) : *wanted_text;
  // Only a text field is searched by its beginning: a wanted "12" finds the text "123", but not
  // the number 123.
  return options.partial_key && text ? a.starts_with(b) : a == b;
}

bool IsThere(const DataRow& row) {
  return row.State() != RowState::Deleted;
}

// What the fields of a stored row hold in the database.
class StoredKey {
 public:
  StoredKey(const RowColumns& columns, const std::vector<std::string>& fields) {
    for (const std::string& field : fields) columns_.push_back(ColumnIndex(columns, field));
  }

  // Works on the old values, so that a key field edited here but not yet written still matches the
  // provider's row.
  std::strong_ordering Compare(const DataRow& a, const DataRow& b) const {
    for (const std::size_t column : columns_) {
      const auto &left = a.OldValue(column).Get(), &right = b.OldValue(column).Get();
      if (left != right)
        return left < right ? std::strong_ordering::less : std::strong_ordering::greater;
    }
    return std::strong_ordering::equal;
  }
  std::vector<DbValue> Of(const DataRow& row) const {
    std::vector<DbValue> values;
    for (const std::size_t column : columns_) values.push_back(row.OldValue(column));
    return values;
  }
  bool Has(const DataRow& row, const std::vector<DbValue>& values) const {
    return row.IsStored() &&
           std::ranges::equal(columns_, values, [&](std::size_t column, const DbValue& value) {
             return row.OldValue(column).Get() == value.Get();
           });
  }

 private:
  std::vector<std::size_t> columns_;
};

}  // namespace

TZRClientDataSet::TZRClientDataSet(TZRCDSModule* module, std::string provider_name)
    : ProviderName(std::move(provider_name)), module_(*module) {
  module_.datasets_.push_back(this);
}

TZRClientDataSet::~TZRClientDataSet() {
  std::erase(module_.datasets_, this);
}

// The end of a session passes through unchanged, so that callers can tell it from a failed
// operation. Its handler must stay in front of the general one.
template <class F>
auto TZRClientDataSet::Ask(std::string_view operation, F&& run) const {
  try {
    return module_.connection_.Call(operation, run);
  } catch (const EZRSessionNotFound&) {
    throw;
  } catch (const std::exception& failure) {
    ThrowFailure(failure.what());
  }
}

RecordsRequest TZRClientDataSet::Request(int count) const {
  RecordsRequest request{.ProviderName = ProviderName,
                         .Count = count,
                         .CommandText = CommandText,
                         .Params = Params,
                         .OwnerData = {.Values = OwnerData}};
  if (PacketRecords > 0) {
    request.OwnerData.Position = PacketPosition{PacketFields, {}};
  }
  return request;
}

RecordsAnswer TZRClientDataSet::GetRecords(const RecordsRequest& request) {
  return Ask("GetDataSetsRecords", [&](IZRInternalDataSnapModule& providers) {
    return std::move(providers.DirectGetDataSetsRecords({request}).at(0));
  });
}

RecordsRequest TZRClientDataSet::PrepareForOpen() {
  Close();
  return Request(PacketRecords);
}

void TZRClientDataSet::CompleteAfterOpen(RecordsAnswer answer) {
  data_ = std::move(answer.Records);
  next_packet_ = std::move(answer.Position);
  active_ = true;
  // GoOn leaves current_ alone when fetching fails, so it must fit the new rows before FindPlace,
  // which may fetch.
  current_ = Find(0);
  FindPlace();
}

bool TZRClientDataSet::Open() {
  CompleteAfterOpen(GetRecords(PrepareForOpen()));
  return !Eof();
}

bool TZRClientDataSet::Open(std::vector<DbParam> params) {
  Params = std::move(params);
  return Open();
}

void TZRClientDataSet::Close() {
  SavePlace();
  data_ = {};
  current_ = 0;
  active_ = false;
  next_packet_.reset();
}

// Reaching the end is checked by reading again from the last stored row that was here before. Say
// packets hold two rows, A and B are here and C is next, but C has been moved behind D and E. The
// packet then brings C alone. Asking again from B brings B and D, of which only D is new, and E
// becomes the next position. The result is 1 + 1 = 2.
int TZRClientDataSet::GetNextPacket() {
  if (!next_packet_) return 0;
  // Searched from the back, past new rows that Append has put behind the fetched ones.
  const auto last = std::find_if(data_.rows.rbegin(), data_.rows.rend(),
                                 [](const DataRow& row) { return row.IsStored(); });
  PacketPosition before{next_packet_->Fields, {}};
  if (last != data_.rows.rend()) before.Values = StoredKey(*data_.columns, before.Fields).Of(*last);
  int count = FetchPackets();
  if (next_packet_ || before.Values.empty()) return count;

  // The packet may have begun with a row that somebody has moved to the end, past others.
  const std::size_t known = data_.rows.size();
  next_packet_ = std::move(before);
  try {
    FetchPackets();
  } catch (const EZRClientDSError&) {
    next_packet_.reset();  // the row is gone
  }
  return count + static_cast<int>(data_.rows.size() - known);
}

// The count includes rows that LeaveOutKnown drops, so that a packet of known rows alone does not
// look like the end to GoOn.
int TZRClientDataSet::FetchPackets() {
  int count = 0;
  // A row that is here may be deleted, and then no packet could begin with it.
  const auto begins_here = [&] {
    const StoredKey key(*data_.columns, next_packet_->Fields);
    return std::ranges::any_of(
        data_.rows, [&](const DataRow& row) { return key.Has(row, next_packet_->Values); });
  };
  do {
    RecordsRequest request = Request(PacketRecords);
    request.OwnerData.Position = next_packet_;
    RecordsAnswer answer = GetRecords(request);
    if (answer.Records.rows.empty()) break;
    // A next position equal to the one just asked for would bring the same packet again without
    // end.
    if (answer.Position && std::ranges::equal(answer.Position->Values, next_packet_->Values, {},
                                              &DbValue::Get, &DbValue::Get)) {
      throw EZRClientDSError("Several rows of " + ProviderName + " have the same PacketFields");
    }
    count += static_cast<int>(answer.Records.rows.size());
    // Reads the fields of next_packet_, so it must run before that is replaced, and before the
    // rows are appended, or they would be matched against themselves.
    LeaveOutKnown(answer.Records);
    AppendData(answer.Records);
    next_packet_ = std::move(answer.Position);
  } while (next_packet_ && begins_here());
  return count;
}

void TZRClientDataSet::LeaveOutKnown(RowSet& packet) {
  const StoredKey key(*packet.columns, next_packet_->Fields);
  const auto is_less = [&](const DataRow* a, const DataRow* b) { return key.Compare(*a, *b) < 0; };
  std::vector<DataRow*> arrived;
  for (DataRow& row : packet.rows) arrived.push_back(&row);
  std::ranges::sort(arrived, is_less);
  for (DataRow& row : data_.rows) {
    const auto again = std::ranges::lower_bound(arrived, &row, is_less);
    if (!row.IsStored() || again == arrived.end() || is_less(&row, *again)) continue;
    // A row with changes keeps them and its old values; only an unchanged one takes the values
    // that arrived.
    if (row.State() == RowState::Unchanged) row = **again;
    (*again)->Delete();
    arrived.erase(again);
  }
  // The loop only marks the rows, because erasing them there would shift the others under the
  // pointers in arrived.
  std::erase_if(packet.rows, [](const DataRow& row) { return !IsThere(row); });
}

void TZRClientDataSet::AppendData(const RowSet& records) {
  if (!active_) data_.columns = records.columns;
  active_ = true;
  // Values are found by column index, so the columns must come in the dataset's order; only their
  // number is checked.
  if (records.columns->size() != data_.columns->size()) {
    throw EZRClientDSError("Rows of other columns for " + ProviderName);
  }
  data_.rows.insert(data_.rows.end(), records.rows.begin(), records.rows.end());
}

void TZRClientDataSet::Refresh() {
  if (ChangeCount() > 0) throw EZRClientDSError("Must apply updates before refreshing data");
  SavePlace();
  // With packets still to come, as many rows are asked for as are here, such as 200 after two
  // packets of 100. Otherwise all are, so that rows added by others arrive too. When the request
  // fails, the old rows are still in place.
  CompleteAfterOpen(GetRecords(Request(next_packet_ ? static_cast<int>(data_.rows.size()) : -1)));
}

void TZRClientDataSet::RefreshCDS() {
  if (!active_) {
    Open();
    return;
  }
  if (ApplyUpdates() > 0) CancelUpdates();
  Refresh();
}

void TZRClientDataSet::RefreshRecord() {
  const RowSet row{.columns = data_.columns, .rows = {Current()}};
  Current() = Ask("AS_RowRequest", [&](IZRInternalDataSnapModule& providers) {
    return std::move(providers.DirectAS_RowRequest(ProviderName, row).rows.at(0));
  });
}

void TZRClientDataSet::SavePlace() {
  // At the end there is no row to remember, so the earlier place is kept.
  if (!Eof()) place_ = ValuesOf(Current(), PacketFields);
}

void TZRClientDataSet::FindPlace() {
  // Without PacketFields both lists are empty, and Locate matches the first row that passes.
  // Locate looks only at rows that are here, while First also fetches packets until a row passes.
  if (place_.size() != PacketFields.size() || !Locate(PacketFields, place_)) First();
}

bool TZRClientDataSet::First() {
  return GoOn(0);
}

bool TZRClientDataSet::Next() {
  return !Eof() && GoOn(current_ + 1);
}

bool TZRClientDataSet::GoOn(std::size_t from) {
  // After a packet the search goes on at the old end, so only added rows are tested. current_ is
  // set last, after everything that may throw.
  std::size_t row = Find(from);
  while (row == data_.rows.size() && !IgnoreIncFetching && GetNextPacket() > 0) row = Find(row);
  current_ = row;
  return !Eof();
}

std::size_t TZRClientDataSet::Find(std::size_t from) const {
  const auto passes = [&](const DataRow& row) {
    return IsThere(row) && (!filter_ || filter_(row));
  };
  return std::find_if(data_.rows.begin() + std::min(from, data_.rows.size()), data_.rows.end(),
                      passes) -
         data_.rows.begin();
}

std::size_t TZRClientDataSet::Find(const std::vector<std::string>& fields,
                                   const std::vector<DbValue>& values,
                                   LocateOptions options) const {
  std::vector<std::size_t> columns;
  for (const std::string& field : fields) {
    columns.push_back(ColumnIndex(*data_.columns, field));
    const DbType type = (*data_.columns)[columns.back()].type;
    if (type == DbType::TextBlob || type == DbType::BinaryBlob) {
      throw EZRClientDSError("Field '" + field + "' is of an unsupported type");
    }
  }
  std::size_t row = Find(0);
  for (; row < data_.rows.size(); row = Find(row + 1)) {
    bool is_equal = true;
    for (std::size_t i = 0; i < columns.size() && is_equal; ++i) {
      const bool partial = options.partial_key && i + 1 == columns.size();
      is_equal =
          IsEqual(data_.rows[row], columns[i], values.at(i), {options.case_insensitive, partial});
    }
    if (is_equal) break;
  }
  return row;
}

bool TZRClientDataSet::ApplyFilter(std::function<bool(const DataRow&)> filter) {
  filter_ = std::move(filter);
  // Set before First, whose fetching may throw, so that the current row never is one that the new
  // filter rejects.
  current_ = Find(0);
  return First();
}

bool TZRClientDataSet::Locate(const std::vector<std::string>& fields,
                              const std::vector<DbValue>& values, LocateOptions options) {
  const std::size_t row = Find(fields, values, options);
  if (row == data_.rows.size()) return false;
  current_ = row;
  return true;
}

std::vector<DbValue> TZRClientDataSet::Lookup(const std::vector<std::string>& fields,
                                              const std::vector<DbValue>& values,
                                              const std::vector<std::string>& result_fields) const {
  const std::size_t row = Find(fields, values, {});
  if (row == data_.rows.size()) return {};
  return ValuesOf(data_.rows[row], result_fields);
}

const DataRow& TZRClientDataSet::operator*() const {
  if (Eof()) throw EZRClientDSError("No current row in " + ProviderName);
  return data_.rows[current_];
}

DataRow& TZRClientDataSet::Current() {
  return const_cast<DataRow&>(**this);
}

// The new row becomes current even if the filter would reject it. Growing the vector may move the
// rows, so references to them must not be kept across this call.
void TZRClientDataSet::Append() {
  data_.rows.emplace_back(data_.columns);
  current_ = data_.rows.size() - 1;
}

void TZRClientDataSet::Duplicate() {
  if (Eof()) return;
  const DataRow original = **this;
  Append();
  for (std::size_t i = 0; i < data_.columns->size(); ++i) Current().Set(i, original[i]);
}

void TZRClientDataSet::Set(std::string_view field, DbValue value) {
  const std::size_t column = ColumnIndex(*data_.columns, field);
  const auto* text = std::get_if<std::string>(&value.Get());
  Current().Set(column, text ? Typed(*text, (*data_.columns)[column].type) : std::move(value));
}

void TZRClientDataSet::Delete() {
  const std::size_t deleted = current_;
  if (Current().State() == RowState::Inserted) {
    // A row that was never stored leaves no deletion to send, so it is taken out at once and the
    // next one moves to its index. current_ is set before GoOn, which may throw while fetching.
    data_.rows.erase(data_.rows.begin() + deleted);
    current_ = Find(deleted);
    GoOn(current_);
  } else {
    GoOn(deleted + 1);  // first, since the row stays where this fails
    // The row stays in data_, marked, so that Delta can send its deletion. The index still fits,
    // as fetched rows are added at the end.
    data_.rows[deleted].Delete();
  }
}

void TZRClientDataSet::Cancel() {
  if (Current().State() == RowState::Inserted) {
    Delete();
  } else {
    Current().Revert();
  }
}

std::optional<RowSet> TZRClientDataSet::Delta() const {
  RowSet changes = data_.Changes();
  if (changes.rows.empty()) return std::nullopt;
  return changes;
}

int TZRClientDataSet::ApplyUpdates(int max_errors) {
  const std::optional<RowSet> delta = Delta();
  if (!delta) return 0;
  Reconcile(Ask("AS_ApplyUpdates", [&](IZRInternalDataSnapModule& providers) {
    return providers.DirectAS_ApplyUpdates(ProviderName, *delta, max_errors);
  }));
  return static_cast<int>(data_.refusals.size());
}

void TZRClientDataSet::Reconcile(const std::optional<RowSet>& result) {
  if (!result) return;
  // Deleted rows may go, the others stay in their order.
  auto before = std::count_if(data_.rows.begin(), data_.rows.begin() + current_, IsThere);
  data_.Reconcile(*result);
  // Counts off the rows that stood before the current one and passes over deleted ones that
  // remain. With A, a deleted B and C as the current row, before is 1: A uses it up, B is passed
  // over if it is still here, and the loop stops at C.
  current_ = 0;
  while (!Eof() && (!IsThere(data_.rows[current_]) || before-- > 0)) ++current_;
}

void TZRClientDataSet::CancelUpdates() {
  SavePlace();
  const auto is_new = [](const DataRow& row) { return row.State() == RowState::Inserted; };
  const bool stays = !Eof() && !is_new(Current());
  // New rows in front of the current one are about to go: with A, a new row and C at index 2, C
  // ends up at 1.
  current_ -= std::count_if(data_.rows.begin(), data_.rows.begin() + current_, is_new);
  std::erase_if(data_.rows, is_new);
  for (DataRow& row : data_.rows) row.Revert();
  data_.refusals.clear();
  // Reverting may bring back values that the filter rejects, so the search goes on to a row that
  // passes.
  if (stays) current_ = Find(current_);
  if (!stays || Eof()) FindPlace();
}

void TZRClientDataSet::Execute() {
  Params = Ask("AS_Execute", [&](IZRInternalDataSnapModule& providers) {
    return providers.DirectAS_Execute(ProviderName, CommandText, Params);
  });
}

void TZRClientDataSet::FetchParams() {
  // The whole list is replaced, so values for the parameters must be set after this call, not
  // before.
  Params = Ask("AS_GetParams", [&](IZRInternalDataSnapModule& providers) {
    return providers.DirectAS_GetParams(ProviderName);
  });
}

}  // namespace station
