#pragma once

#include <string_view>
#include <type_traits>

namespace station {

// The conversion that a log format has for a value: 's' for texts, 'f' for real and 'd' for whole
// numbers.
template <typename Value>
constexpr char kLogConversion = std::is_convertible_v<const Value&, std::string_view> ? 's'
                                : std::is_floating_point_v<Value>                     ? 'f'
                                                                                      : 'd';

// Whether a format as of printf has just these conversions, "sdf" for a text and two numbers.
constexpr bool FitsLogFormat(std::string_view format, std::string_view conversions) {
  for (auto at = format.find('%'); at != format.npos; at = format.find('%', at + 1)) {
    at = format.find_first_not_of("0123456789.-+ #", at + 1);
    if (at == format.npos) return false;
    if (format[at] == '%') continue;
    const char wanted = std::string_view("diuxX").find(format[at]) != format.npos ? 'd'
                        : std::string_view("feg").find(format[at]) != format.npos ? 'f'
                                                                                  : format[at];
    if (conversions.empty() || conversions.front() != wanted) return false;
    conversions.remove_prefix(1);
  }
  return conversions.empty();
}

// A format with these conversions; another text doesn't compile.
template <char... Conversions>
class LogFormat {
 public:
  template <typename Text>
  consteval LogFormat(const Text& text) : text_(text) {
    constexpr char conversions[] = {Conversions..., '\0'};
    if (!FitsLogFormat(text_, conversions)) throw "The log format doesn't fit its values";
  }
  operator std::string_view() const { return text_; }

 private:
  std::string_view text_;
};

}  // namespace station
