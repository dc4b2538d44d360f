#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "platform/local_memory.h"
#include "platform/rpc/record_type.h"

namespace station {

// Appends values in the form in which they travel in binary messages: without names, numbers
// little-endian. A `value` is a field as the member describes it, wherever it lies.
class ValueWriter {
 public:
  explicit ValueWriter(LocalBuffer& message) : message_(message) {}

  void Write(const Member& member, const void* value);

  // A text in UTF-8, as names travel.
  void WriteName(std::string_view name);

 private:
  class Cursor;

  template <class T>
  void Plain(T value);
  void Count(std::size_t count);
  bool Presence(bool present);
  void Bytes(std::span<const std::byte> bytes);
  void WriteText(std::string_view text);
  void WriteVariant(const Variant& variant);
  void WriteBinary(const Binary& binary);
  void WriteRecord(const Record* record);
  template <class List, class F>
  void WriteList(const List& list, F write);
  void WriteMembers(std::span<const Member> members, const void* owner);
  void WriteOther(const Member& member, const void* value);

  LocalBuffer& message_;
};

}  // namespace station
