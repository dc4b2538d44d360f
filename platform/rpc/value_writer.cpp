#include "platform/rpc/value_writer.h"

#include <fmt/format.h>

#include <cstdlib>
#include <cstring>
#include <limits>

#include "platform/rpc/ascii.h"
#include "platform/rpc/exceptions.h"
#include "platform/rpc/variant_codes.h"
#include "platform/unicode.h"

namespace station {
namespace {

constexpr std::size_t kMostElements = std::numeric_limits<std::int32_t>::max();

template <class T>
const T& As(const void* value) {
  return *static_cast<const T*>(value);
}

}  // namespace

// The end of a message while plain values are added to it. It must be closed before a value is
// written in another way. Inlined, it stays in registers: three times faster than in memory.
class ValueWriter::Cursor {
 public:
  explicit Cursor(LocalBuffer& message) : message_(message) { Reserve(kStep); }

  template <class T>
  void Plain(T value) {
    std::memcpy(Room(sizeof value), &value, sizeof value);
    next_ += sizeof value;
  }
  // False when the text is not plain ASCII, or too long.
  [[gnu::always_inline]] bool Text(std::string_view text) {
    if (text.size() > kMostElements) return false;
    std::byte* room = Room(sizeof(std::int32_t) + 2 * text.size());
    if (!WidenAscii(text, room + sizeof(std::int32_t))) return false;
    Plain(static_cast<std::int32_t>(text.size()));
    next_ += 2 * text.size();
    return true;
  }

  void Close() { message_.Truncate(next_ - message_.data()); }
  void Reopen() { Reserve(kStep); }

 private:
  static constexpr std::size_t kStep = 1024;

  std::byte* Room(std::size_t size) {
    if (size > static_cast<std::size_t>(end_ - next_)) {
      Close();
      Reserve(size + kStep);
    }
    return next_;
  }
  void Reserve(std::size_t size) {
    next_ = message_.Extend(size);
    end_ = next_ + size;
  }

  LocalBuffer& message_;
  std::byte* next_;
  std::byte* end_;
};

template <class T>
void ValueWriter::Plain(T value) {
  std::memcpy(message_.Extend(sizeof value), &value, sizeof value);
}

void ValueWriter::Count(std::size_t count) {
  if (count > kMostElements) {
    throw EROException(fmt::format("A value of {} elements is too long for a message", count));
  }
  Plain(static_cast<std::int32_t>(count));
}

bool ValueWriter::Presence(bool present) {
  Plain(std::uint8_t{present});
  return present;
}

void ValueWriter::Bytes(std::span<const std::byte> bytes) {
  Count(bytes.size());
  message_.Append(bytes);
}

void ValueWriter::WriteName(std::string_view name) {
  Bytes(std::as_bytes(std::span(name)));
}

void ValueWriter::WriteText(std::string_view text) {
  Cursor out(message_);
  const bool written = out.Text(text);
  out.Close();
  if (written) return;
  const std::u16string units = Utf8ToUtf16(text);
  Count(units.size());
  message_.Append(std::as_bytes(std::span(units)));
}

void ValueWriter::WriteVariant(const Variant& variant) {
  if (const auto* boolean = std::get_if<bool>(&variant)) {
    Plain(VariantCode::Boolean);
    Plain(std::int32_t{*boolean});
  } else if (const auto* integer = std::get_if<std::int32_t>(&variant)) {
    Plain(VariantCode::Integer);
    Plain(*integer);
  } else if (const auto* number = std::get_if<double>(&variant)) {
    Plain(VariantCode::Double);
    Plain(*number);
  } else if (const auto* text = std::get_if<std::string>(&variant)) {
    Plain(VariantCode::Text);
    WriteText(*text);
  } else {
    Plain(VariantCode::Empty);
  }
}

void ValueWriter::WriteBinary(const Binary& binary) {
  if (Presence(binary.IsPresent())) Bytes(binary);
}

void ValueWriter::WriteRecord(const Record* record) {
  if (!Presence(record)) return;
  const RecordType& type = record->type();
  WriteName(type.name);
  WriteMembers(type.members, record);
}

template <class List, class F>
void ValueWriter::WriteList(const List& list, F write) {
  if (!Presence(list.IsPresent())) return;
  Count(list.size());
  for (const auto& element : list) write(element);
}

void ValueWriter::Write(const Member& member, const void* value) {
  Member alone = member;
  alone.offset = 0;
  WriteMembers({&alone, 1}, value);
}

void ValueWriter::WriteMembers(std::span<const Member> members, const void* owner) {
  Cursor out(message_);
  for (const Member& member : members) {
    const void* value = member.In(owner);
    switch (member.kind) {
      case ValueKind::Integer:
      case ValueKind::Enumeration:
        out.Plain(As<std::int32_t>(value));
        break;
      case ValueKind::Boolean:
        out.Plain(std::int32_t{As<bool>(value)});
        break;
      case ValueKind::Int64:
      case ValueKind::Currency:
        out.Plain(As<std::int64_t>(value));
        break;
      case ValueKind::Double:
      case ValueKind::DateTime:
        out.Plain(As<double>(value));
        break;
      case ValueKind::Text:
        if (out.Text(As<std::string>(value))) break;
        [[fallthrough]];
      default:
        out.Close();
        WriteOther(member, value);
        out.Reopen();
    }
  }
  out.Close();
}

void ValueWriter::WriteOther(const Member& member, const void* value) {
  const auto plain = [this](auto element) { Plain(element); };
  switch (member.kind) {
    case ValueKind::Text:
      return WriteText(As<std::string>(value));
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
                       [this](const std::string& element) { WriteText(element); });
    case ValueKind::BinaryList:
      return WriteList(As<Values<Binary>>(value),
                       [this](const Binary& element) { WriteBinary(element); });
    default:
      std::abort();
  }
}

}  // namespace station
