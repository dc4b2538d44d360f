/*
 * Prepares a statement, sends its values and reads its rows through one message buffer each way,
 * in which the slots tell where a column lies. Open and Execute both go through Bind, which ends
 * the last run, lays the input message out anew if a value doesn't fit, and writes the values.
 * Fetch or Execute then fills the row, which the DbField methods decode in place. A message holds
 * only the id of a blob: its content is written and read in the transaction of the last run, which
 * therefore has to be active still when such a field is read.
 */
#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>
#include <stdexcept>

#include "platform/firebird_blobs.h"
#include "platform/firebird_impl.h"

namespace station {

namespace {

constexpr int kBytesPerCharacter = 4;  // UTF-8, as the database reserves them
constexpr unsigned kCharSetBytes = 1;  // OCTETS: bytes, not characters
constexpr unsigned kSegmentSize = 65535;
constexpr std::size_t kLongestText = 32765;  // bytes outside of a blob
constexpr std::size_t kRowsBetweenChecks = 256;

// TDateTime counts from 1899-12-30, the database from 1858-11-17. Before the first, the time of
// day still counts upwards, so the fraction is added to the negative day's amount.
constexpr int kDayZero = 15018;
constexpr double kTicksPerDay = 24.0 * 3600 * ISC_TIME_SECONDS_PRECISION;

// Noon or any other time is taken from the fraction without its sign: -1.25 is day -1 at a quarter
// of the day, so 1899-12-29 06:00, which gives the date 15017 and 216000000 ticks.
ISC_TIMESTAMP ToTimestamp(double date_time) {
  double day = std::trunc(date_time);
  double ticks = std::round(std::abs(date_time - day) * kTicksPerDay);
  // A time just before midnight can round up to a whole day, which is no time of day. It becomes
  // midnight of the next day, and day -1 goes on to 0.
  if (ticks >= kTicksPerDay) {
    ticks = 0;
    day += 1;
  }
  return {static_cast<ISC_DATE>(day) + kDayZero, static_cast<ISC_TIME>(ticks)};
}

// The reverse of ToTimestamp: the date 15017 with 216000000 ticks is day -1, and the fraction is
// subtracted there, which gives -1.25.
double ToDateTime(ISC_DATE date, ISC_TIME time) {
  const double day = date - kDayZero;
  const double fraction = time / kTicksPerDay;
  return day < 0 ? day - fraction : day + fraction;
}

// How a column lies in a message between us and the database.
struct Slot {
  // Without the lowest bit, which only says that the column can be null.
  unsigned type;
  unsigned length;
  // A power of ten: with -2, a stored 1234 stands for 12.34.
  int scale;
  unsigned offset;
  // Leads to a short beside the value, which is not 0 for null.
  unsigned null_offset;
};

// Numbers with decimal places count as Integer too, so whoever reads one has to look at the scale
// of its slot.
DbType TypeOf(unsigned type, int sub_type) {
  switch (type) {
    case SQL_SHORT:
    case SQL_LONG:
    case SQL_INT64:
      return DbType::Integer;
    case SQL_FLOAT:
    case SQL_DOUBLE:
    case SQL_D_FLOAT:
      return DbType::Float;
    case SQL_BOOLEAN:
      return DbType::Boolean;
    case SQL_TYPE_DATE:
      return DbType::Date;
    case SQL_TYPE_TIME:
      return DbType::Time;
    case SQL_TIMESTAMP:
      return DbType::Timestamp;
    case SQL_BLOB:
      return sub_type == isc_blob_text ? DbType::TextBlob : DbType::BinaryBlob;
    default:
      return DbType::Text;
  }
}

template <class T>
T Read(const unsigned char* at) {
  // Copied because a place in a byte buffer can't simply be used as an object of another type.
  T value;
  std::memcpy(&value, at, sizeof value);
  return value;
}

template <class T>
void Write(unsigned char* at, const T& value) {
  std::memcpy(at, &value, sizeof value);
}

// The type that a value travels as. The database converts it to the parameter's own type.
unsigned TypeFor(const DbValue& value, DbType parameter) {
  switch (parameter) {
    case DbType::TextBlob:
    case DbType::BinaryBlob:
      return SQL_BLOB;
    case DbType::Date:
    case DbType::Time:
    case DbType::Timestamp:
      // A date given as text is left to the database to parse; a number is a day count, which
      // ToTimestamp converts.
      return std::holds_alternative<std::string>(value.Get()) ? SQL_VARYING : SQL_TIMESTAMP;
    default:
      break;
  }
  if (std::holds_alternative<double>(value.Get())) return SQL_DOUBLE;
  if (std::holds_alternative<std::int64_t>(value.Get())) return SQL_INT64;
  // A flag for a text parameter goes on to SQL_VARYING, for which TextOf makes it Y or N.
  if (std::holds_alternative<bool>(value.Get()) && parameter != DbType::Text) {
    return parameter == DbType::Boolean ? SQL_BOOLEAN : SQL_INT64;
  }
  return SQL_VARYING;
}

unsigned LengthOf(unsigned type, const DbValue& value, const DbColumn& parameter) {
  if (type != SQL_VARYING) return type == SQL_BOOLEAN ? 1 : 8;
  const auto* text = std::get_if<std::string>(&value.Get());
  if (text && text->size() > kLongestText) {
    throw FirebirdError("A text of " + std::to_string(text->size()) + " bytes is too long",
                        {firebird_status::kTextTooLong}, "22001");
  }
  // At least the parameter's full width, so that later texts seldom need a new layout. For 16
  // characters that is 64 bytes; a text of 70 bytes gets 70, and whether it is too long is then
  // for the database to say.
  return static_cast<unsigned>(
      std::max<std::size_t>(parameter.size * kBytesPerCharacter, text ? text->size() : 1));
}

// Must not be given a text or a null, for which std::get throws. Whole numbers beyond 2^53 can
// lose digits here, so Bind writes those without it.
double NumberOf(const DbValue& value) {
  if (const auto* number = std::get_if<double>(&value.Get())) return *number;
  if (const auto* flag = std::get_if<bool>(&value.Get())) return *flag ? 1 : 0;
  return static_cast<double>(std::get<std::int64_t>(value.Get()));
}

// The view points into the value, which has to outlive it.
std::string_view TextOf(const DbValue& value) {
  if (const auto* text = std::get_if<std::string>(&value.Get())) return *text;
  if (const auto* flag = std::get_if<bool>(&value.Get())) return *flag ? "Y" : "N";
  throw std::invalid_argument("A number was given for a text block of the database");
}

}  // namespace

struct FirebirdStatement::Impl {
  // The attachment's status serves its other statements as well, and has to outlive this one,
  // whose destructor still reports into it.
  FirebirdAttachment::Impl& attachment;
  FirebirdStatus& status = attachment.status;
  fb::IStatement* statement = nullptr;
  unsigned kind = 0;
  bool is_query = false;
  bool is_change = false;

  std::vector<DbColumn> parameters;
  FirebirdOwned<fb::IMessageMetadata> input;
  std::vector<Slot> input_slots;
  std::vector<unsigned char> input_message;

  std::vector<DbColumn> columns;
  FirebirdOwned<fb::IMessageMetadata> output;
  std::vector<Slot> output_slots;
  std::vector<unsigned char> row;
  // Whether `row` holds values that may be read; At refuses without it.
  bool has_row = false;
  std::size_t rows_read = 0;  // since the query was opened

  fb::IResultSet* cursor = nullptr;
  std::shared_ptr<FirebirdTransaction::Impl> transaction;  // of the last run; blobs are read in it

  ~Impl();
  void Describe(fb::IMessageMetadata& message, std::vector<DbColumn>& found,
                std::vector<Slot>& slots);
  void Fit(DbValues values);
  void Bind(const std::shared_ptr<FirebirdTransaction::Impl>& in, DbValues values);
  ISC_QUAD StoreBlob(std::string_view content);
  std::string LoadBlob(ISC_QUAD id) const;
  void CloseCursor();

  const Slot& At(std::size_t column) const;
  const unsigned char* Data(std::size_t column) const {
    return row.data() + output_slots[column].offset;
  }
  std::string_view Text(std::size_t column) const;
};

FirebirdStatement::FirebirdStatement(FirebirdTransaction& transaction, std::string_view sql)
    : impl_(std::make_unique<Impl>(transaction.impl()->attachment)) {
  Impl& self = *impl_;
  // Once this has succeeded, the destructor of Impl frees the statement even if a later call in
  // here throws. The metadata come along with it, to save further round trips.
  self.statement = self.attachment.attachment->prepare(
      &self.status, transaction.impl()->Active(), static_cast<unsigned>(sql.size()), sql.data(),
      SQL_DIALECT_V6, fb::IStatement::PREPARE_PREFETCH_METADATA);
  self.kind = self.statement->getType(&self.status);
  self.is_query = self.statement->getFlags(&self.status) & fb::IStatement::FLAG_HAS_CURSOR;
  const unsigned type = self.statement->getType(&self.status);
  // Found by elimination, so statements that alter the schema count as changes too.
  self.is_change = type != isc_info_sql_stmt_select && type != isc_info_sql_stmt_exec_procedure;
  self.input.reset(self.statement->getInputMetadata(&self.status));
  self.Describe(*self.input, self.parameters, self.input_slots);
  self.input_message.resize(self.input->getMessageLength(&self.status));
  self.output.reset(self.statement->getOutputMetadata(&self.status));
  self.Describe(*self.output, self.columns, self.output_slots);
  self.row.resize(self.output->getMessageLength(&self.status));
}

FirebirdStatement::~FirebirdStatement() = default;

FirebirdStatement::Impl::~Impl() {
  // The cursor belongs to the statement, so it goes first.
  CloseCursor();
  if (!statement) return;
  try {
    // When free succeeds, it also gives up the object; only after a failure does that remain to be
    // done.
    statement->free(&status);
  } catch (const FirebirdError&) {
    statement->release();  // the connection is gone, and the statement with it
  }
}

void FirebirdStatement::Impl::Describe(fb::IMessageMetadata& message, std::vector<DbColumn>& found,
                                       std::vector<Slot>& slots) {
  const unsigned count = message.getCount(&status);
  for (unsigned i = 0; i < count; ++i) {
    const unsigned type = message.getType(&status, i) & ~1u;
    const unsigned length = message.getLength(&status, i);
    const bool bytes = message.getCharSet(&status, i) == kCharSetBytes;
    // The database gives lengths in bytes: 64 for a text of 16 characters, which becomes 16 again,
    // while 16 bytes of OCTETS stay 16.
    found.push_back({message.getAlias(&status, i), message.getRelation(&status, i),
                     TypeOf(type, message.getSubType(&status, i)),
                     static_cast<int>(bytes ? length : length / kBytesPerCharacter),
                     message.getField(&status, i)});
    slots.push_back({type, length, message.getScale(&status, i), message.getOffset(&status, i),
                     message.getNullOffset(&status, i)});
  }
}

const std::vector<DbColumn>& FirebirdStatement::Parameters() const {
  return impl_->parameters;
}
const std::vector<DbColumn>& FirebirdStatement::Columns() const {
  return impl_->columns;
}
bool FirebirdStatement::IsQuery() const {
  return impl_->is_query;
}
bool FirebirdStatement::IsChange() const {
  return impl_->is_change;
}
bool FirebirdStatement::IsOpen() const {
  return impl_->cursor != nullptr;
}

// Lays the message out anew when a value doesn't fit the way the last one travelled. Callers bind
// the same kinds each time, so this happens once a statement.
void FirebirdStatement::Impl::Fit(DbValues values) {
  if (values.size() != parameters.size()) {
    throw std::invalid_argument(std::to_string(values.size()) + " values for " +
                                std::to_string(parameters.size()) + " parameters");
  }
  bool fits = true;
  std::vector<Slot> wanted = input_slots;
  for (std::size_t i = 0; i < values.size(); ++i) {
    // A null needs no room of its own, only its mark, so any layout will do for it.
    if (values[i]->IsNull()) continue;
    Slot& slot = wanted[i];
    const unsigned type = TypeFor(*values[i], parameters[i].type);
    const unsigned length = LengthOf(type, *values[i], parameters[i]);
    // A longer slot of the same type is kept. The scale has to be 0 because values are sent
    // unscaled: in a slot with scale -2, a whole number 5 would arrive as 0.05.
    if (slot.type == type && slot.length >= length && slot.scale == 0) continue;
    slot = {type, length, 0, 0, 0};
    fits = false;
  }
  if (fits) return;

  FirebirdOwned<fb::IMetadataBuilder> builder(input->getBuilder(&status));
  for (unsigned i = 0; i < wanted.size(); ++i) {
    // The lowest bit lets the parameter be null, in this run or a later one with the same layout.
    builder->setType(&status, i, wanted[i].type | 1);
    builder->setLength(&status, i, wanted[i].length);
    builder->setScale(&status, i, wanted[i].scale);
  }
  input.reset(builder->getMetadata(&status));
  // One changed length can move the parameters behind it, so all offsets are read again, and the
  // buffer, still filled by the old layout, starts from zeros.
  for (unsigned i = 0; i < wanted.size(); ++i) {
    wanted[i].offset = input->getOffset(&status, i);
    wanted[i].null_offset = input->getNullOffset(&status, i);
  }
  input_slots = std::move(wanted);
  input_message.assign(input->getMessageLength(&status), 0);
}

void FirebirdStatement::Impl::Bind(const std::shared_ptr<FirebirdTransaction::Impl>& in,
                                   DbValues values) {
  // The order matters: the old cursor is closed before its transaction is let go, StoreBlob needs
  // the new transaction, and Fit may replace the buffer into which the pointers below lead.
  CloseCursor();
  // CloseCursor does nothing without a cursor, so a row that Execute returned has to be dropped
  // here.
  has_row = false;
  transaction = in;
  Fit(values);
  for (std::size_t i = 0; i < values.size(); ++i) {
    const DbValue& value = *values[i];
    const Slot& slot = input_slots[i];
    unsigned char* at = input_message.data() + slot.offset;
    Write<short>(input_message.data() + slot.null_offset, value.IsNull() ? -1 : 0);
    if (value.IsNull()) continue;

    switch (slot.type) {
      case SQL_VARYING: {
        const std::string_view text = TextOf(value);
        // Programs hand over UIDs as files have them, with a filler behind those of odd length.
        const std::size_t length = text.find_last_not_of('\0') + 1;
        // For an empty text, or one of fillers alone, npos + 1 gives 0. Fit has counted the
        // fillers too, so the rest has room behind the two bytes of the length.
        Write(at, static_cast<unsigned short>(length));
        std::memcpy(at + sizeof(unsigned short), text.data(), length);
        break;
      }
      case SQL_BLOB:
        // The content goes to the database first, with any zero bytes at its end; the message gets
        // the id.
        Write(at, StoreBlob(TextOf(value)));
        break;
      case SQL_TIMESTAMP:
        Write(at, ToTimestamp(NumberOf(value)));
        break;
      case SQL_DOUBLE:
        Write(at, NumberOf(value));
        break;
      case SQL_BOOLEAN:
        Write(at, static_cast<FB_BOOLEAN>(NumberOf(value)));
        break;
      default: {
        const auto* integer = std::get_if<std::int64_t>(&value.Get());
        // Whole numbers go unchanged, and a flag goes as 1 or 0.
        Write(at, integer ? ISC_INT64{*integer} : static_cast<ISC_INT64>(NumberOf(value)));
      }
    }
  }
}

void FirebirdStatement::Open(FirebirdTransaction& transaction, DbValues values) {
  Impl& self = *impl_;
  self.Bind(transaction.impl(), values);
  self.rows_read = 0;
  // Marked only after Bind, so the storing of blobs isn't part of it. The reader is null if the
  // transaction can change something.
  FirebirdBusy busy(self.attachment, self.transaction->Reader());
  self.cursor =
      self.statement->openCursor(&self.status, transaction.impl()->Active(), self.input.get(),
                                 self.input_message.data(), self.output.get(), 0);
}

bool FirebirdStatement::Fetch() {
  Impl& self = *impl_;
  if (!self.cursor) throw std::logic_error("The query is not open");
  const WaitingCaller* reader = self.transaction->Reader();
  // Asked before the 256th fetch, the 512th and so on, for a long result whose single fetches are
  // too short to be cancelled.
  if (++self.rows_read % kRowsBetweenChecks == 0 && reader && reader->HasLeft()) {
    throw FirebirdError("Nobody waits for the rows any more", {firebird_status::kCancelled},
                        "HY008");
  }
  // The mark lasts for this one fetch, not for what the caller does with the row. At the end of
  // the rows the cursor stays open, but no field can be read.
  FirebirdBusy busy(self.attachment, reader);
  self.has_row = self.cursor->fetchNext(&self.status, self.row.data()) == fb::IStatus::RESULT_OK;
  return self.has_row;
}

void FirebirdStatement::Close() {
  impl_->CloseCursor();
}

void FirebirdStatement::Impl::CloseCursor() {
  if (!cursor) return;
  try {
    // As with the statement, a successful close gives up the object, and release does so after a
    // failure.
    cursor->close(&status);
  } catch (const FirebirdError&) {
    cursor->release();  // its transaction or connection took it along
  }
  cursor = nullptr;
  has_row = false;
}

std::int64_t FirebirdStatement::Execute(FirebirdTransaction& transaction, DbValues values) {
  Impl& self = *impl_;
  self.Bind(transaction.impl(), values);
  // A statement without a cursor can still return values, which are then read like a fetched row.
  // Without columns, it must get no buffer for them.
  const bool answers = !self.columns.empty();
  // No reader is named here, whatever the transaction allows.
  FirebirdBusy busy(self.attachment);
  self.statement->execute(&self.status, transaction.impl()->Active(), self.input.get(),
                          self.input_message.data(), answers ? self.output.get() : nullptr,
                          answers ? self.row.data() : nullptr);
  self.has_row = answers;
  return static_cast<std::int64_t>(self.statement->getAffectedRecords(&self.status));
}

ISC_QUAD FirebirdStatement::Impl::StoreBlob(std::string_view content) {
  ISC_QUAD id{};
  FirebirdOwned<fb::IBlob> blob(
      attachment.attachment->createBlob(&status, transaction->Active(), &id, 0, nullptr));
  // A segment's length has to fit into 16 bits: 150000 bytes go as 65535, 65535 and 18930. An
  // empty text runs no round, and makes an empty blob rather than a null.
  while (!content.empty()) {
    const auto size = static_cast<unsigned>(std::min<std::size_t>(content.size(), kSegmentSize));
    blob->putSegment(&status, size, content.data());
    content.remove_prefix(size);
  }
  blob->close(&status);
  // The successful close has released the object already, so the owner must let go of it. Had
  // close thrown, the owner would still release it.
  blob.release();
  return id;
}

std::string FirebirdStatement::Impl::LoadBlob(ISC_QUAD id) const {
  std::string content;
  // The id 0:0 stands for an empty blob, so there is nothing to open.
  if (id.gds_quad_high == 0 && id.gds_quad_low == 0) return content;
  FirebirdOwned<fb::IBlob> blob(
      attachment.attachment->openBlob(&status, transaction->Active(), &id, 0, nullptr));
  std::array<char, kSegmentSize> segment;
  for (;;) {
    unsigned size = 0;
    const int result = blob->getSegment(&status, segment.size(), segment.data(), &size);
    // Charged before the text grows, so a blob that is too long ends here, and its owner releases
    // it.
    BlobAllowance::Spend(size);
    content.append(segment.data(), size);
    // Any other result means that more may come, also the rest of a segment longer than the
    // buffer.
    if (result == fb::IStatus::RESULT_NO_DATA) break;
  }
  blob->close(&status);
  blob.release();
  return content;
}

// Every read of a field passes through here before Data or Text, which don't check the column
// themselves.
const Slot& FirebirdStatement::Impl::At(std::size_t column) const {
  if (!has_row) throw std::logic_error("The statement has no current row");
  return output_slots.at(column);
}

// The view points into the row, and holds until the next fetch or run. A CHAR column comes padded
// to its full width, so its trailing blanks are cut; a VARCHAR keeps its own.
std::string_view FirebirdStatement::Impl::Text(std::size_t column) const {
  const Slot& slot = output_slots[column];
  const auto* text = reinterpret_cast<const char*>(Data(column));
  if (slot.type == SQL_VARYING) {
    return {text + sizeof(unsigned short), Read<unsigned short>(Data(column))};
  }
  const std::string_view padded(text, slot.length);
  return padded.substr(0, padded.find_last_not_of(' ') + 1);
}

bool DbField::IsNull() const {
  const auto& self = statement_->impl();
  return Read<short>(self.row.data() + self.At(column_).null_offset) != 0;
}

std::int64_t DbField::AsInt64() const {
  const auto& self = statement_->impl();
  const Slot& slot = self.At(column_);
  if (IsNull()) return 0;
  // Read directly, because a double would lose digits beyond 2^53. Everything else is rounded,
  // halves away from zero: 1250 with scale -2 is 12.5 and gives 13. Null gives 0.
  if (slot.scale == 0) {
    switch (slot.type) {
      case SQL_SHORT:
        return Read<ISC_SHORT>(self.Data(column_));
      case SQL_LONG:
        return Read<ISC_LONG>(self.Data(column_));
      case SQL_INT64:
        return Read<ISC_INT64>(self.Data(column_));
    }
  }
  return std::llround(AsFloat());
}

double DbField::AsFloat() const {
  const auto& self = statement_->impl();
  const Slot& slot = self.At(column_);
  if (IsNull()) return 0;
  const unsigned char* at = self.Data(column_);
  const auto scaled = [&](double value) {
    // Divided by 100 rather than multiplied by 0.01, which a double can't hold exactly.
    return slot.scale == 0 ? value : value / std::pow(10, -slot.scale);
  };
  switch (slot.type) {
    case SQL_SHORT:
      return scaled(Read<ISC_SHORT>(at));
    case SQL_LONG:
      return scaled(Read<ISC_LONG>(at));
    case SQL_INT64:
      return scaled(static_cast<double>(Read<ISC_INT64>(at)));
    case SQL_FLOAT:
      return Read<float>(at);
    case SQL_DOUBLE:
      return Read<double>(at);
    case SQL_BOOLEAN:
      return Read<FB_BOOLEAN>(at) ? 1 : 0;
    case SQL_TYPE_DATE:
      return ToDateTime(Read<ISC_DATE>(at), 0);
    case SQL_TYPE_TIME:
      return Read<ISC_TIME>(at) / kTicksPerDay;
    case SQL_TIMESTAMP: {
      const auto value = Read<ISC_TIMESTAMP>(at);
      return ToDateTime(value.timestamp_date, value.timestamp_time);
    }
  }
  const std::string text = AsString();
  double value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // The whole text has to be a number, in any locale with a point: "12.5" gives 12.5, while "12
  // mm" and an empty text throw.
  if (error != std::errc() || end != text.data() + text.size()) {
    throw std::invalid_argument("Column " + Column().name + " holds a text, not a number");
  }
  return value;
}

bool DbField::AsBoolean() const {
  const DbType type = Column().type;
  // Only a capital Y is true; null is false, as it reads as an empty text or as 0.
  if (type == DbType::Text || type == DbType::TextBlob) return AsString() == "Y";
  return AsFloat() != 0;
}

std::string DbField::AsString() const {
  const auto& self = statement_->impl();
  const Slot& slot = self.At(column_);
  // Null and an empty text look the same here; IsNull tells them apart.
  if (IsNull()) return {};
  switch (Column().type) {
    case DbType::Text:
      return std::string(self.Text(column_));
    case DbType::TextBlob:
    case DbType::BinaryBlob:
      return self.LoadBlob(Read<ISC_QUAD>(self.Data(column_)));
    case DbType::Integer:
      if (slot.scale == 0) return std::to_string(AsInt64());
      break;
    case DbType::Boolean:
      return AsBoolean() ? "Y" : "N";
    default:
      break;
  }
  // The shortest digits that read back as the same number, for which 32 characters are enough.
  // 1250 with scale -2 gives "12.5", and a timestamp of 1899-12-31 06:00 gives its day count,
  // "1.25".
  std::array<char, 32> text;
  const auto end = std::to_chars(text.data(), text.data() + text.size(), AsFloat()).ptr;
  return std::string(text.data(), end);
}

DbValue DbField::AsValue() const {
  if (IsNull()) return {};
  switch (Column().type) {
    case DbType::Integer:
      if (statement_->impl().At(column_).scale == 0) return AsInt64();
      return AsFloat();
    case DbType::Boolean:
      return AsBoolean();
    case DbType::Text:
    case DbType::TextBlob:
    case DbType::BinaryBlob:
      return AsString();
    default:
      // Dates come as day counts, which Bind accepts for a date parameter, so what was read can be
      // bound again.
      return AsFloat();
  }
}

const DbColumn& DbField::Column() const {
  // Needs no current row, unlike the values, so it works before the first fetch.
  return statement_->impl().columns.at(column_);
}

}  // namespace station
