#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/exceptions.h"

namespace station::pascal {

// What a script may use up. Host functions that keep something for it outside its own memory tell
// by Charge.
struct Limits {
  std::chrono::milliseconds time{300'000};
  std::size_t memory = 64 << 20;
};

// A limit was reached. No script catches it.
class Stopped : public EStationError {
 public:
  using EStationError::EStationError;
};

// A mistake in the script, or in what it does with its values. `try` in a script catches the
// latter.
class ScriptError : public EStationError {
 public:
  explicit ScriptError(const std::string& message, int at_row = 0, int at_column = 0)
      : EStationError(message), row(at_row), column(at_column) {}
  int row, column;  // 0: not known yet
};

// Holds the limits for what the calling thread runs, as long as it lives.
class Budget {
 public:
  explicit Budget(const Limits& limits);
  Budget(const Budget&) = delete;
  Budget& operator=(const Budget&) = delete;
  ~Budget();

  static void Charge(std::size_t bytes);  // throws Stopped
  static void GiveBack(std::size_t bytes) noexcept;

  // Before each statement, and before each call of a routine.
  static void CheckTime();
  static void CheckStack();

 private:
  const std::chrono::steady_clock::time_point end_;
  const char* const stack_;
  std::size_t memory_;
  std::size_t work_ = 0;  // since the last look at the clock
  Budget* const outer_;
};

template <class T>
struct Counted {
  using value_type = T;
  Counted() = default;
  template <class U>
  Counted(const Counted<U>&) {}
  T* allocate(std::size_t count) {
    if (count > SIZE_MAX / 2 / sizeof(T)) throw Stopped("Script execution terminated: no memory.");
    Budget::Charge(count * sizeof(T));
    return static_cast<T*>(::operator new(count * sizeof(T)));
  }
  void deallocate(T* memory, std::size_t count) noexcept {
    Budget::GiveBack(count * sizeof(T));
    ::operator delete(memory);
  }
  template <class U>
  bool operator==(const Counted<U>&) const {
    return true;
  }
};

// UTF-16, since scripts count and cut texts by its units. A type of its own, because std::variant
// takes it that a plain string never throws when it is copied.
struct Text : std::basic_string<char16_t, std::char_traits<char16_t>, Counted<char16_t>> {
  using Base = basic_string;
  using Base::Base;
  Text() = default;
  Text(Base text) : Base(std::move(text)) {}
};
Text FromUtf8(std::string_view text);
std::string ToUtf8(const Text& text);

struct Value;
using Items = std::vector<Value, Counted<Value>>;  // of an array or a record
using ItemsRef = std::shared_ptr<Items>;

// Something of the host's that scripts call methods of.
struct Object {
  virtual ~Object() = default;
};
using ObjectRef = std::shared_ptr<Object>;

struct Value : std::variant<std::monostate, std::int64_t, double, bool, Text, ItemsRef, ObjectRef> {
  using variant::variant;
};

// The value as that type; throws ScriptError for another.
std::int64_t AsInteger(const Value& value);
double AsReal(const Value& value);  // of an integer, too
bool AsBoolean(const Value& value);
const Text& AsText(const Value& value);

// Below, at or above 0, as the first value is to the second.
int Compare(const Value& a, const Value& b);

ItemsRef MakeItems();

}  // namespace station::pascal
