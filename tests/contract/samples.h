#pragma once

#include <string>

#include "platform/rpc/record_type.h"
#include "platform/rpc/value_writer.h"

namespace station {

// Fills every member with a value of its own, down to `depth` records within each other.
inline void Fill(const Member& member, void* value, int& seed, int depth);

inline void Fill(Record& record, int& seed, int depth) {
  for (const Member& member : record.type().members) Fill(member, member.In(&record), seed, depth);
}

template <class T>
T& Field(void* value) {
  return *static_cast<T*>(value);
}

inline RecordPointer Filled(const RecordType& type, int& seed, int depth) {
  RecordPointer record(type.make());
  Fill(*record.Get(), seed, depth);
  return record;
}

inline void Fill(const Member& member, void* value, int& seed, int depth) {
  const int number = ++seed;
  const std::string text = "\u00e4\u20ac\U0001F600 " + std::to_string(number);
  switch (member.kind) {
    case ValueKind::Integer:
    case ValueKind::Enumeration:
      Field<std::int32_t>(value) =
          member.enumeration ? number % member.enumeration->values.size() : -number;
      return;
    case ValueKind::Int64:
    case ValueKind::Currency:
      Field<std::int64_t>(value) = number * 10'000'000'000;
      return;
    case ValueKind::Boolean:
      Field<bool>(value) = number % 2;
      return;
    case ValueKind::Double:
    case ValueKind::DateTime:
      Field<double>(value) = number + 0.25;
      return;
    case ValueKind::Text:
    case ValueKind::AnsiText:
      Field<std::string>(value) = text;
      return;
    case ValueKind::Variant:
      Field<Variant>(value) = text;
      return;
    case ValueKind::Binary:
      Field<Binary>(value) = Binary(3, std::byte(number));
      return;
    case ValueKind::Record:
      if (depth > 0) Field<RecordPointer>(value) = Filled(*member.record, seed, depth - 1);
      return;
    case ValueKind::RecordList:
      if (depth == 0) return;
      Field<RecordList>(value).Elements() = {Filled(*member.record, seed, depth - 1), {}};
      return;
    case ValueKind::IntegerList:
      Field<Values<std::int32_t>>(value) = {number, -number};
      return;
    case ValueKind::EnumerationList:
      Field<Values<std::int32_t>>(value) = {1, 0};
      return;
    case ValueKind::DoubleList:
    case ValueKind::DateTimeList:
      Field<Values<double>>(value) = {number + 0.5};
      return;
    case ValueKind::TextList:
      Field<Values<std::string>>(value) = {text, "", "plain"};
      return;
    case ValueKind::BinaryList:
      Field<Values<Binary>>(value) = {Binary(2, std::byte(number)), {}};
      return;
  }
}

// A record of any class, as a parameter.
inline Member Parameter(const RecordType& type) {
  return {"Parameter", ValueKind::Record, false, 0, &type};
}

// Its binary form.
inline std::string Written(const RecordPointer& record) {
  LocalBuffer message;
  ValueWriter(message).Write(Parameter(record.Get()->type()), &record);
  return {reinterpret_cast<const char*>(message.data()), message.size()};
}

}  // namespace station
