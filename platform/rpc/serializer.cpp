#include "platform/rpc/serializer.h"

#include <fmt/format.h>

#include <bit>
#include <cstring>
#include <limits>
#include <utility>

#include "platform/rpc/exceptions.h"
#include "platform/unicode.h"

namespace station {
namespace {

static_assert(std::endian::native == std::endian::little, "numbers travel as they lie in memory");

// Longest name of a record class.
constexpr std::size_t kLongestName = 256;
// Records lie in each other a few levels deep. A message could claim so many that reading it would
// exhaust the stack.
constexpr int kDeepest = 64;

enum VariantCode : std::int32_t {
  kEmpty = 0,
  kInteger = 3,
  kDouble = 5,
  kBoolean = 11,
  kText = 258
};

// Writes UTF-16 units; false when the text is not plain ASCII.
bool WidenAscii(std::string_view text, std::byte* units) {
  std::uint16_t all = 0;
  for (const char c : text) {
    const std::uint16_t unit = static_cast<unsigned char>(c);
    all |= unit;
    std::memcpy(units, &unit, sizeof unit);
    units += sizeof unit;
  }
  return all < 0x80;
}

// Fills the text from as many units; false when one of them is not plain ASCII.
bool NarrowAscii(const std::byte* units, std::string& text) {
  std::uint16_t all = 0;
  for (char& c : text) {
    std::uint16_t unit;
    std::memcpy(&unit, units, sizeof unit);
    units += sizeof unit;
    all |= unit;
    c = static_cast<char>(unit);
  }
  return all < 0x80;
}

[[noreturn]] void ThrowLengthError(std::int32_t length) {
  throw EROException(fmt::format("Stream read error: Invalid string length \"{}\"", length));
}

template <class T>
const T& As(const void* value) {
  return *static_cast<const T*>(value);
}
template <class T>
T& As(void* value) {
  return *static_cast<T*>(value);
}

}  // namespace

template <class T>
void ValueWriter::Plain(T value) {
  std::memcpy(message_.Extend(sizeof value), &value, sizeof value);
}

void ValueWriter::Count(std::size_t count) {
  if (count > std::numeric_limits<std::int32_t>::max()) {
    throw EROException(fmt::format("A value of {} elements is too long for a message", count));
  }
  Plain(static_cast<std::int32_t>(count));
}

void ValueWriter::Text(std::string_view text) {
  Count(text.size());
  const std::size_t start = message_.size();
  if (WidenAscii(text, message_.Extend(2 * text.size()))) return;
  message_.Truncate(start - sizeof(std::int32_t));
  const std::u16string units = Utf8ToUtf16(text);
  Count(units.size());
  message_.Append(std::as_bytes(std::span(units)));
}

void ValueWriter::Bytes(std::span<const std::byte> bytes) {
  Count(bytes.size());
  message_.Append(bytes);
}

void ValueWriter::WriteName(std::string_view name) {
  Bytes(std::as_bytes(std::span(name)));
}

void ValueWriter::WriteVariant(const Variant& variant) {
  if (const auto* boolean = std::get_if<bool>(&variant)) {
    Plain(kBoolean);
    Plain(std::int32_t{*boolean});
  } else if (const auto* integer = std::get_if<std::int32_t>(&variant)) {
    Plain(kInteger);
    Plain(*integer);
  } else if (const auto* number = std::get_if<double>(&variant)) {
    Plain(kDouble);
    Plain(*number);
  } else if (const auto* text = std::get_if<std::string>(&variant)) {
    Plain(kText);
    Text(*text);
  } else {
    Plain(kEmpty);
  }
}

bool ValueWriter::Presence(bool present) {
  Plain(std::uint8_t{present});
  return present;
}

void ValueWriter::WriteRecord(const Record* record) {
  if (!Presence(record)) return;
  const RecordType& type = record->type();
  WriteName(type.name);
  for (const Member& member : type.members) Write(member, member.In(record));
}

void ValueWriter::WriteBinary(const Binary& binary) {
  if (Presence(binary.IsPresent())) Bytes(binary);
}

template <class List, class F>
void ValueWriter::WriteList(const List& list, F write) {
  if (!Presence(list.IsPresent())) return;
  Count(list.size());
  for (const auto& element : list) write(element);
}

void ValueWriter::Write(const Member& member, const void* value) {
  const auto plain = [this](auto element) { Plain(element); };
  switch (member.kind) {
    case ValueKind::Integer:
    case ValueKind::Enumeration:
      return Plain(As<std::int32_t>(value));
    case ValueKind::Boolean:
      return Plain(std::int32_t{As<bool>(value)});
    case ValueKind::Int64:
    case ValueKind::Currency:
      return Plain(As<std::int64_t>(value));
    case ValueKind::Double:
    case ValueKind::DateTime:
      return Plain(As<double>(value));
    case ValueKind::Text:
      return Text(As<std::string>(value));
    case ValueKind::AnsiText:
      return WriteName(As<std::string>(value));
    case ValueKind::Variant:
      return WriteVariant(As<Variant>(value));
    case ValueKind::Binary:
      return WriteBinary(As<Binary>(value));
    case ValueKind::Record:
      return WriteRecord(As<RecordPointer>(value).Get());
    case ValueKind::RecordList:
      return WriteList(As<RecordList>(value).Elements(),
                       [this](const RecordPointer& element) { WriteRecord(element.Get()); });
    case ValueKind::IntegerList:
    case ValueKind::EnumerationList:
      return WriteList(As<Values<std::int32_t>>(value), plain);
    case ValueKind::DoubleList:
    case ValueKind::DateTimeList:
      return WriteList(As<Values<double>>(value), plain);
    case ValueKind::TextList:
      return WriteList(As<Values<std::string>>(value),
                       [this](const std::string& element) { Text(element); });
    case ValueKind::BinaryList:
      return WriteList(As<Values<Binary>>(value),
                       [this](const Binary& element) { WriteBinary(element); });
  }
}

const std::byte* ValueReader::Take(std::size_t count) {
  if (count > static_cast<std::size_t>(end_ - next_)) throw EReadError("Stream read error");
  return std::exchange(next_, next_ + count);
}

template <class T>
T ValueReader::Plain() {
  T value;
  std::memcpy(&value, Take(sizeof value), sizeof value);
  return value;
}

bool ValueReader::Presence() {
  return Plain<std::uint8_t>() != 0;
}

// Number of units behind a count; a negative count stands for an empty text.
std::size_t ValueReader::TextLength(std::size_t unit_size) {
  const auto count = Plain<std::int32_t>();
  if (count <= 0) return 0;
  const std::size_t length = count;
  if (length * unit_size > size_) ThrowLengthError(count);
  return length;
}

void ValueReader::ReadText(std::string& text) {
  const std::size_t length = TextLength(sizeof(char16_t));
  const std::byte* units = Take(length * sizeof(char16_t));
  text.resize(length);
  if (NarrowAscii(units, text)) return;
  std::u16string wide(length, u'\0');
  std::memcpy(wide.data(), units, length * sizeof(char16_t));
  text = Utf16ToUtf8(wide);
}

std::string ValueReader::ReadName() {
  const std::size_t length = TextLength(1);
  return {reinterpret_cast<const char*>(Take(length)), length};
}

Variant ValueReader::ReadVariant() {
  switch (const auto code = Plain<std::int32_t>()) {
    case kEmpty:
      return {};
    case kInteger:
      return Plain<std::int32_t>();
    case kDouble:
      return Plain<double>();
    case kBoolean:
      return Plain<std::int32_t>() != 0;
    case kText: {
      std::string text;
      ReadText(text);
      return text;
    }
    default:
      throw EROException(fmt::format("Unknown kind of variant in stream: {}", code));
  }
}

Binary ValueReader::ReadBinary() {
  if (!Presence()) return {};
  const auto size = Plain<std::uint32_t>();
  if (size > size_) ThrowLengthError(static_cast<std::int32_t>(size));
  const std::byte* bytes = Take(size);
  Binary binary(bytes, bytes + size);
  binary.MakePresent();
  return binary;
}

const RecordType& ValueReader::ReadClass(const RecordType& declared) {
  const std::size_t length = TextLength(1);
  if (length > kLongestName) ThrowLengthError(static_cast<std::int32_t>(length));
  const std::string_view name(reinterpret_cast<const char*>(Take(length)), length);
  if (name == declared.name) return declared;
  const RecordType* type = FindRecordType(name);
  if (!type) throw EROException(fmt::format("Unknown class \"{}\" found in stream.", name));
  if (!type->DescendsFrom(declared)) {
    throw EROException(
        fmt::format("Unexpected class found in stream; class \"{}\" does not descend from \"{}\".",
                    name, declared.name));
  }
  return *type;
}

RecordPointer ValueReader::ReadRecord(const RecordType& declared) {
  if (!Presence()) return {};
  if (++depth_ > kDeepest) throw EROException("Too many records within each other in stream");
  RecordPointer record(ReadClass(declared).make());
  ReadMembers(*record.Get());
  --depth_;
  return record;
}

void ValueReader::ReadMembers(Record& record) {
  std::string_view reading;
  try {
    for (const Member& member : record.type().members) {
      reading = member.name;
      Read(member, member.In(&record));
    }
  } catch (const std::exception& failure) {
    throw EROException(
        fmt::format("Exception \"{}\" with message \"{}\" happens during reading field \"{}\".",
                    ClassName(failure), failure.what(), reading));
  }
}

template <class List, class F>
void ValueReader::ReadList(List& list, std::size_t smallest_element, F read) {
  List elements;
  if (Presence()) {
    // A count is trusted only as far as the message can hold so many.
    const auto count = Plain<std::uint32_t>();
    if (count > (end_ - next_) / smallest_element) throw EReadError("Stream read error");
    elements.MakePresent();
    elements.reserve(count);
    for (std::uint32_t i = 0; i < count; ++i) elements.push_back(read());
  }
  list = std::move(elements);
}

void ValueReader::Read(const Member& member, void* value) {
  switch (member.kind) {
    case ValueKind::Integer:
    case ValueKind::Enumeration:
      As<std::int32_t>(value) = Plain<std::int32_t>();
      return;
    case ValueKind::Boolean:
      As<bool>(value) = Plain<std::int32_t>() != 0;
      return;
    case ValueKind::Int64:
    case ValueKind::Currency:
      As<std::int64_t>(value) = Plain<std::int64_t>();
      return;
    case ValueKind::Double:
    case ValueKind::DateTime:
      As<double>(value) = Plain<double>();
      return;
    case ValueKind::Text:
      return ReadText(As<std::string>(value));
    case ValueKind::AnsiText:
      As<std::string>(value) = ReadName();
      return;
    case ValueKind::Variant:
      As<Variant>(value) = ReadVariant();
      return;
    case ValueKind::Binary:
      As<Binary>(value) = ReadBinary();
      return;
    case ValueKind::Record:
      As<RecordPointer>(value) = ReadRecord(*member.record);
      return;
    case ValueKind::RecordList:
      return ReadList(As<RecordList>(value).Elements(), 1,
                      [&] { return ReadRecord(*member.record); });
    case ValueKind::IntegerList:
    case ValueKind::EnumerationList:
      return ReadList(As<Values<std::int32_t>>(value), 4, [this] { return Plain<std::int32_t>(); });
    case ValueKind::DoubleList:
    case ValueKind::DateTimeList:
      return ReadList(As<Values<double>>(value), 8, [this] { return Plain<double>(); });
    case ValueKind::TextList:
      return ReadList(As<Values<std::string>>(value), 4, [this] {
        std::string text;
        ReadText(text);
        return text;
      });
    case ValueKind::BinaryList:
      return ReadList(As<Values<Binary>>(value), 1, [this] { return ReadBinary(); });
  }
}

}  // namespace station
