#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "platform/rpc/record.h"

namespace station {

// The kinds of values that travel, with the field that holds them.
enum class ValueKind : std::uint8_t {
  Integer,      // std::int32_t
  Int64,        // std::int64_t
  Boolean,      // bool
  Enumeration,  // enum class over std::int32_t
  Double,       // double
  DateTime,     // TDateTime
  Currency,
  Text,      // std::string
  AnsiText,  // std::string
  Variant,
  Binary,
  Record,           // Ref<T>
  RecordList,       // List<T>
  IntegerList,      // Values<std::int32_t>
  EnumerationList,  // Values of an enum class over std::int32_t
  DoubleList,       // Values<double>
  DateTimeList,     // Values<TDateTime>
  TextList,         // Values<std::string>
  BinaryList,       // Values<Binary>
};

struct EnumerationType {
  std::string_view name;
  std::span<const std::string_view> values;  // in the order of their ordinals
  bool prefixed;                             // some write the type's name and "_" before a value
};

// A member of a record, or a parameter of an operation.
struct Member {
  std::string_view name;
  ValueKind kind;
  bool secret;           // must not reach a log
  std::uint32_t offset;  // from the start of its record
  const RecordType* record = nullptr;
  const EnumerationType* enumeration = nullptr;

  void* In(void* owner) const { return static_cast<std::byte*>(owner) + offset; }
  const void* In(const void* owner) const { return static_cast<const std::byte*>(owner) + offset; }
};

// Describes a record class; generated with it.
struct VEXDRA_EXPORTED RecordType {
  std::string_view name;
  const RecordType* base;  // null when there is none
  Record* (*make)();
  Record* (*clone)(const Record&);
  // All of them, inherited ones too, in the order in which they travel: by name, with small letters
  // taken for capitals.
  std::span<const Member> members;

  // Also true for the type itself.
  bool DescendsFrom(const RecordType& type) const;
  // Without regard to letter case; null when there is none.
  const Member* Find(std::string_view member) const;
};

template <class T>
Record* MakeRecord() {
  return new T;
}
template <class T>
Record* CloneRecord(const Record& record) {
  return new T(static_cast<const T&>(record));
}

// Messages name the class of a record. Each definition file makes its own known before main().
void RegisterRecordTypes(std::span<const RecordType* const> types);
// Without regard to letter case; null when there is none.
VEXDRA_EXPORTED const RecordType* FindRecordType(std::string_view name);
std::span<const RecordType* const> AllRecordTypes();

}  // namespace station
