#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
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
  template <class T>
  void Plain(T value);
  void Count(std::size_t count);
  void Text(std::string_view text);
  void Bytes(std::span<const std::byte> bytes);
  bool Presence(bool present);
  void WriteVariant(const Variant& variant);
  void WriteBinary(const Binary& binary);
  void WriteRecord(const Record* record);
  template <class List, class F>
  void WriteList(const List& list, F write);

  LocalBuffer& message_;
};

// Reads values back from a message that may hold anything. Throws EReadError where it ends too
// early and EROException where it cannot be right.
class ValueReader {
 public:
  explicit ValueReader(std::span<const std::byte> message)
      : next_(message.data()), end_(next_ + message.size()), size_(message.size()) {}

  // When it throws, the value is what it was.
  void Read(const Member& member, void* value);

  std::string ReadName();

 private:
  template <class T>
  T Plain();
  bool Presence();
  const std::byte* Take(std::size_t count);
  std::size_t TextLength(std::size_t unit_size);
  void ReadText(std::string& text);
  Variant ReadVariant();
  Binary ReadBinary();
  RecordPointer ReadRecord(const RecordType& declared);
  const RecordType& ReadClass(const RecordType& declared);
  void ReadMembers(Record& record);
  template <class List, class F>
  void ReadList(List& list, std::size_t smallest_element, F read);

  const std::byte* next_;
  const std::byte* end_;
  std::size_t size_;
  int depth_ = 0;
};

}  // namespace station
