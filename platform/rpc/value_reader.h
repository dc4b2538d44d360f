#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>

#include "platform/rpc/record_type.h"

namespace station {

// What of a message is still to be read. Inlined, so that a local copy stays in registers.
class UnreadBytes {
 public:
  explicit UnreadBytes(std::span<const std::byte> message)
      : next_(message.data()), end_(next_ + message.size()), size_(message.size()) {}

  template <class T>
  T Plain() {
    T value;
    std::memcpy(&value, Take(sizeof value).data(), sizeof value);
    return value;
  }
  std::span<const std::byte> Take(std::size_t count) {
    if (count > Count()) ThrowTooShort();
    next_ += count;
    return {next_ - count, count};
  }
  // The units of a text behind their number, of which a negative one stands for no text.
  [[gnu::always_inline]] std::span<const std::byte> Text(std::size_t unit_size) {
    const auto length = Plain<std::int32_t>();
    if (length <= 0) return {};
    if (length * unit_size > size_) ThrowLength(length);
    return Take(length * unit_size);
  }

  std::size_t Count() const { return end_ - next_; }
  std::size_t Size() const { return size_; }  // of the whole message

  [[noreturn]] static void ThrowTooShort();
  [[noreturn]] static void ThrowLength(std::int32_t length);

 private:
  const std::byte* next_;
  const std::byte* end_;
  std::size_t size_;
};

// Reads values from a message that may hold anything. Throws EReadError where it ends too early and
// EROException where it cannot be right.
class ValueReader {
 public:
  explicit ValueReader(std::span<const std::byte> message) : unread_(message) {}

  // When it throws, the value is what it was.
  void Read(const Member& member, void* value);

  std::string ReadName();

 private:
  bool Presence() { return unread_.Plain<std::uint8_t>() != 0; }
  std::string ReadText();
  Variant ReadVariant();
  Binary ReadBinary();
  RecordPointer ReadRecord(const RecordType& declared);
  const RecordType& ReadClass(const RecordType& declared);
  template <class List, class F>
  void ReadList(List& list, std::size_t smallest_element, F read);
  // When it throws, `reading` is the member that could not be read.
  void ReadMembers(std::span<const Member> members, void* owner, const Member*& reading);
  void ReadOther(const Member& member, void* value);

  UnreadBytes unread_;
  int depth_ = 0;
};

}  // namespace station
