#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <ranges>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>

namespace station {

// A value on its way into the database. The parameter it is bound to decides what it becomes
// there: a double is a TDateTime for a date, a bool is 'Y' or 'N' for a text, and a text is
// converted as the database converts a literal. Blobs take texts and bytes alike.
class DbValue {
 public:
  DbValue() = default;  // null
  DbValue(std::nullptr_t) {}
  DbValue(std::nullopt_t) {}
  DbValue(bool value) : value_(value) {}
  template <std::integral T>
  DbValue(T value) : value_(static_cast<std::int64_t>(value)) {}
  template <class T>
  requires std::is_enum_v<T> DbValue(T value) : value_(static_cast<std::int64_t>(value)) {}
  DbValue(double value) : value_(value) {}
  DbValue(const char* text) : value_(std::string(text)) {}
  DbValue(std::string_view text) : value_(std::string(text)) {}
  DbValue(std::string text) : value_(std::move(text)) {}
  template <class T>
  DbValue(const std::optional<T>& value) : DbValue(value ? DbValue(*value) : DbValue()) {}
  template <std::ranges::contiguous_range R>
  requires(sizeof(std::ranges::range_value_t<R>) == 1 &&
           !std::convertible_to<const R&, std::string_view>) DbValue(const R& bytes)
      : value_(std::string(reinterpret_cast<const char*>(std::ranges::data(bytes)),
                           std::ranges::size(bytes))) {}

  bool IsNull() const { return std::holds_alternative<std::monostate>(value_); }

  using Storage = std::variant<std::monostate, bool, std::int64_t, double, std::string>;
  const Storage& Get() const { return value_; }

 private:
  Storage value_;
};

}  // namespace station
