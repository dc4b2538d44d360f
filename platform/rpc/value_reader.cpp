#include "platform/rpc/value_reader.h"

#include <fmt/format.h>

#include <bit>
#include <cstdlib>
#include <string_view>
#include <utility>

#include "platform/rpc/ascii.h"
#include "platform/rpc/exceptions.h"
#include "platform/rpc/variant_codes.h"
#include "platform/unicode.h"

namespace station {
namespace {

static_assert(std::endian::native == std::endian::little, "numbers travel as they lie in memory");

// Longest name of a record class.
constexpr std::size_t kLongestName = 256;
// Records lie in each other a few levels deep. A message could claim so many that reading it would
// exhaust the stack.
constexpr int kDeepest = 64;

template <class T>
T& As(void* value) {
  return *static_cast<T*>(value);
}

// Callers also send UIDs as files have them, with a filler behind those of odd length.
void Decode(std::span<const std::byte> units, std::string& text) {
  std::size_t length = units.size() / sizeof(char16_t);
  while (length > 0 && units[2 * length - 2] == std::byte() && units[2 * length - 1] == std::byte())
    --length;
  text.resize(length);
  if (NarrowAscii(units.data(), length, text.data())) return;
  std::u16string wide(length, u'\0');
  std::memcpy(wide.data(), units.data(), length * sizeof(char16_t));
  text = Utf16ToUtf8(wide);
}

}  // namespace

void UnreadBytes::ThrowTooShort() {
  throw EReadError("Stream read error");
}

void UnreadBytes::ThrowLength(std::int32_t length) {
  throw EROException(fmt::format("Stream read error: Invalid string length \"{}\"", length));
}

std::string ValueReader::ReadName() {
  const auto name = unread_.Text(1);
  return {reinterpret_cast<const char*>(name.data()), name.size()};
}

std::string ValueReader::ReadText() {
  std::string text;
  Decode(unread_.Text(sizeof(char16_t)), text);
  return text;
}

Variant ValueReader::ReadVariant() {
  switch (const auto code = unread_.Plain<VariantCode>()) {
    case VariantCode::Empty:
      return {};
    case VariantCode::Integer:
      return unread_.Plain<std::int32_t>();
    case VariantCode::Double:
      return unread_.Plain<double>();
    case VariantCode::Boolean:
      return unread_.Plain<std::int32_t>() != 0;
    case VariantCode::Text:
      return ReadText();
    default:
      throw EROException(
          fmt::format("Unknown kind of variant in stream: {}", static_cast<std::int32_t>(code)));
  }
}

Binary ValueReader::ReadBinary() {
  if (!Presence()) return {};
  const auto size = unread_.Plain<std::uint32_t>();
  if (size > unread_.Size()) UnreadBytes::ThrowLength(static_cast<std::int32_t>(size));
  const auto bytes = unread_.Take(size);
  return std::vector(bytes.begin(), bytes.end());
}

const RecordType& ValueReader::ReadClass(const RecordType& declared) {
  const auto bytes = unread_.Text(1);
  const std::string_view name(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  if (name == declared.name) return declared;
  if (name.size() > kLongestName) UnreadBytes::ThrowLength(static_cast<std::int32_t>(name.size()));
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
  const RecordType& type = ReadClass(declared);
  RecordPointer record(type.make());
  const Member* reading = nullptr;
  try {
    ReadMembers(type.members, record.Get(), reading);
  } catch (const std::exception& failure) {
    ThrowMemberFailure(reading->name, failure);
  }
  --depth_;
  return record;
}

template <class List, class F>
void ValueReader::ReadList(List& list, std::size_t smallest_element, F read) {
  List elements;
  if (Presence()) {
    // A count is trusted only as far as the message can hold so many.
    const auto count = unread_.Plain<std::uint32_t>();
    if (count > unread_.Count() / smallest_element) UnreadBytes::ThrowTooShort();
    elements.MakePresent();
    elements.reserve(count);
    for (std::uint32_t i = 0; i < count; ++i) elements.push_back(read());
  }
  list = std::move(elements);
}

void ValueReader::Read(const Member& member, void* value) {
  Member alone = member;
  alone.offset = 0;
  const Member* reading;
  ReadMembers({&alone, 1}, value, reading);
}

void ValueReader::ReadMembers(std::span<const Member> members, void* owner,
                              const Member*& reading) {
  // In registers, as long as plain values follow one another.
  UnreadBytes unread = unread_;
  for (const Member& member : members) {
    reading = &member;
    void* value = member.In(owner);
    switch (member.kind) {
      case ValueKind::Integer:
      case ValueKind::Enumeration:
        As<std::int32_t>(value) = unread.Plain<std::int32_t>();
        break;
      case ValueKind::Boolean:
        As<bool>(value) = unread.Plain<std::int32_t>() != 0;
        break;
      case ValueKind::Int64:
      case ValueKind::Currency:
        As<std::int64_t>(value) = unread.Plain<std::int64_t>();
        break;
      case ValueKind::Double:
      case ValueKind::DateTime:
        As<double>(value) = unread.Plain<double>();
        break;
      case ValueKind::Text: {
        const auto units = unread.Text(sizeof(char16_t));
        auto& text = As<std::string>(value);
        units.empty() ? text.clear() : Decode(units, text);
        break;
      }
      default:
        unread_ = unread;
        ReadOther(member, value);
        unread = unread_;
    }
  }
  unread_ = unread;
}

void ValueReader::ReadOther(const Member& member, void* value) {
  switch (member.kind) {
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
      return ReadList(As<Values<std::int32_t>>(value), 4,
                      [this] { return unread_.Plain<std::int32_t>(); });
    case ValueKind::DoubleList:
    case ValueKind::DateTimeList:
      return ReadList(As<Values<double>>(value), 8, [this] { return unread_.Plain<double>(); });
    case ValueKind::TextList:
      return ReadList(As<Values<std::string>>(value), 4, [this] { return ReadText(); });
    case ValueKind::BinaryList:
      return ReadList(As<Values<Binary>>(value), 1, [this] { return ReadBinary(); });
    default:
      std::abort();
  }
}

}  // namespace station
