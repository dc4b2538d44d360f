#include <fmt/format.h>

#include <charconv>
#include <cmath>

#include "platform/pascal/library.h"

namespace station::pascal {
namespace {

using Integer = std::int64_t;

// The whole text, but for blanks around it, as a number; "$1F" is one, too.
template <class T>
std::optional<T> TryRead(const Text& text) {
  std::string digits = ToUtf8(text);
  digits.erase(0, digits.find_first_not_of(' '));
  digits.erase(digits.find_last_not_of(' ') + 1);
  const char* first = digits.data();
  const char* const last = first + digits.size();
  T number{};
  std::from_chars_result read;
  if constexpr (std::is_integral_v<T>) {
    const bool is_hex = digits.starts_with('$');
    if (is_hex || digits.starts_with('+')) ++first;
    read = std::from_chars(first, last, number, is_hex ? 16 : 10);
  } else {
    if (digits.starts_with('+')) ++first;
    read = std::from_chars(first, last, number);
  }
  if (read.ec != std::errc() || read.ptr != last) return std::nullopt;
  return number;
}

template <class T>
T Read(const Text& text, const char* kind) {
  if (const std::optional<T> number = TryRead<T>(text)) return *number;
  throw ScriptError("'" + ToUtf8(text) + "' is not a valid " + kind + " value");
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
       Native([](Integer value, Integer digits) {
         return FromUtf8(fmt::format("{:0{}X}", static_cast<std::uint64_t>(value),
                                     std::clamp<Integer>(digits, 1, 16)));
       })},
      {"function StrToInt(S: string): Int64",
       Native([](const Text& text) { return Read<Integer>(text, "integer"); })},
      {"function StrToIntDef(S: string; Default: Int64): Int64",
       Native([](const Text& text, Integer otherwise) {
         return TryRead<Integer>(text).value_or(otherwise);
       })},
      {"function FloatToStr(Value: Double): string",
       Native([](double value) { return FromUtf8(fmt::format("{:.15g}", value)); })},
      {"function StrToFloat(S: string): Double",
       Native([](const Text& text) { return Read<double>(text, "floating point"); })},
      {"function StrToFloatDef(S: string; Default: Double): Double",
       Native([](const Text& text, double otherwise) {
         return TryRead<double>(text).value_or(otherwise);
       })},
      {"procedure Inc(var X: Integer; By: ?Integer)",
       Native([](Integer& value, std::optional<Integer> by) { value += by.value_or(1); })},
      {"procedure Dec(var X: Integer; By: ?Integer)",
       Native([](Integer& value, std::optional<Integer> by) { value -= by.value_or(1); })},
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
