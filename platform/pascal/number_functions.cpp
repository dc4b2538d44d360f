#include <fmt/format.h>

#include <charconv>
#include <cmath>

#include "platform/pascal/library.h"

namespace station::pascal {
namespace {

using Integer = std::int64_t;

// The whole text, but for blanks around it, as a number of that type; "$1F" is one, too, and may
// set all bits.
template <class T>
std::optional<T> TryRead(const Text& text) {
  std::string digits = ToUtf8(text);
  digits.erase(0, digits.find_first_not_of(' '));
  digits.erase(digits.find_last_not_of(' ') + 1);
  if (digits.starts_with('+') && !digits.starts_with("+-")) digits.erase(0, 1);
  const char* const last = digits.data() + digits.size();
  T number{};
  std::from_chars_result read;
  if constexpr (std::is_integral_v<T>) {
    if (digits.starts_with('$')) {
      std::make_unsigned_t<T> bits = 0;
      read = std::from_chars(digits.data() + 1, last, bits, 16);
      number = static_cast<T>(bits);
    } else {
      read = std::from_chars(digits.data(), last, number);
    }
  } else {
    read = std::from_chars(digits.data(), last, number);
    if (!std::isfinite(number)) return std::nullopt;  // "nan"
  }
  if (read.ec != std::errc() || read.ptr != last) return std::nullopt;
  return number;
}

template <class T>
Function Reader(const char* kind) {
  return Native([kind](const Text& text) -> std::conditional_t<std::is_integral_v<T>, Integer, T> {
    if (const std::optional<T> number = TryRead<T>(text)) return *number;
    throw ScriptError("'" + ToUtf8(text) + "' is not a valid " + kind + " value");
  });
}
template <class T>
Function ReaderWithDefault() {
  using Shown = std::conditional_t<std::is_integral_v<T>, Integer, T>;
  return Native([](const Text& text, Shown otherwise) -> Shown {
    const std::optional<T> number = TryRead<T>(text);
    return number ? *number : otherwise;
  });
}

// "1.5E20" and "1E-5" for very large and small ones.
std::string NumberText(double value) {
  const std::string text = fmt::format("{:.15G}", value + 0.0);  // which has no "-0"
  const std::size_t exponent = text.find('E');
  if (exponent == std::string::npos) return text;
  return text.substr(0, exponent + 1) + std::to_string(std::stoi(text.substr(exponent + 1)));
}

// Of 32 bits, where that is enough.
std::string HexText(Integer value, Integer digits) {
  const auto bits = value < 0 && value >= INT32_MIN ? static_cast<std::uint32_t>(value)
                                                    : static_cast<std::uint64_t>(value);
  return fmt::format("{:0{}X}", bits, std::clamp<Integer>(digits, 1, 16));
}

// Numbers run over as a processor's do.
void Add(Integer& value, std::uint64_t by) {
  value = static_cast<Integer>(static_cast<std::uint64_t>(value) + by);
}

Integer ToInteger(double number) {
  if (!(std::abs(number) < 9e18)) throw ScriptError("Out of range");
  return static_cast<Integer>(number);
}

}  // namespace

std::span<const Library::Line> NumberFunctions() {
  static const Library::Line lines[] = {
      {"function IntToStr(Value: Int64): string",
       Native([](Integer value) { return FromUtf8(std::to_string(value)); })},
      {"function IntToHex(Value: Int64; Digits: Integer): string",
       Native([](Integer value, Integer digits) { return FromUtf8(HexText(value, digits)); })},
      {"function StrToInt(S: string): Integer", Reader<std::int32_t>("integer")},
      {"function StrToIntDef(S: string; Default: Integer): Integer",
       ReaderWithDefault<std::int32_t>()},
      {"function Int64ToStr(Value: Int64): string",
       Native([](Integer value) { return FromUtf8(std::to_string(value)); })},
      {"function StrToInt64(S: string): Int64", Reader<Integer>("integer")},
      {"function StrToInt64Def(S: string; Default: Int64): Int64", ReaderWithDefault<Integer>()},
      {"function FloatToStr(Value: Double): string",
       Native([](double value) { return FromUtf8(NumberText(value)); })},
      {"function StrToFloat(S: string): Double", Reader<double>("floating point")},
      {"function StrToFloatDef(S: string; Default: Double): Double", ReaderWithDefault<double>()},
      {"procedure Inc(var X: Int64; By: ?Int64)",
       Native([](Integer& value, std::optional<Integer> by) { Add(value, by.value_or(1)); })},
      {"procedure Dec(var X: Int64; By: ?Int64)",
       Native([](Integer& value, std::optional<Integer> by) {
         Add(value, -static_cast<std::uint64_t>(by.value_or(1)));
       })},
      {"function Round(X: Double): Int64",  // halves to the even neighbor
       Native([](double value) { return ToInteger(std::nearbyint(value)); })},
      {"function Trunc(X: Double): Int64", Native(ToInteger)},
      {"function Int(X: Double): Double", Native([](double value) { return std::trunc(value); })},
      {"function Frac(X: Double): Double",
       Native([](double value) { return value - std::trunc(value); })},
      {"function Abs(X: Double): Double", Native([](double value) { return std::abs(value); })},
      {"function Sqrt(X: Double): Double", Native([](double value) {
         if (value < 0) throw ScriptError("Invalid floating point operation");
         return std::sqrt(value);
       })},
      {"function Sin(X: Double): Double", Native([](double value) { return std::sin(value); })},
      {"function Cos(X: Double): Double", Native([](double value) { return std::cos(value); })},
      {"function Odd(X: Int64): Boolean", Native([](Integer value) { return value % 2 != 0; })},
      {"function Assigned(Value: anything): Boolean", Native([](const Value& value) {
         const auto* object = std::get_if<ObjectRef>(&value);
         return object && *object;
       })},
  };
  return lines;
}

}  // namespace station::pascal
