#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <vector>

#include <fmt/format.h>
#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/replace.hpp>
#include <boost/algorithm/string/split.hpp>

#include "foundation/format_settings.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "imaging/layers/annotation_text.h"

namespace station {
namespace {

// Nobody reads more, and a template must not ask for all memory.
constexpr int kWidest = 64, kMostDecimals = 15;

std::optional<double> ToNumber(const std::string& text) {
  try {
    const double number = ZRStrToFloat(text);
    return std::isfinite(number) ? std::optional(number) : std::nullopt;
  } catch (const EConvertError&) {
    return std::nullopt;
  }
}

int TakeNumber(std::string_view& text, int missing) {
  int number = missing;
  const auto end = std::from_chars(text.data(), text.data() + text.size(), number).ptr;
  text.remove_prefix(end - text.data());
  return number;
}

// Halves go away from 0, as readers round: a slice of 1.25 mm has "1.3 mm". Nothing reads "-0".
std::string FormatFixed(double number, int decimals) {
  constexpr double kMostDigits = 1e15;
  const double scale = std::pow(10, decimals);
  if (std::abs(number) * scale < kMostDigits) number = std::round(number * scale) / scale + 0.0;
  return fmt::format("{:.{}f}", number, decimals);
}

// "%.1f mm", with a width, a "-" before it for the left, and one of the kinds d, e, f, g, m and n.
// "%%" after it is a percent sign. Nothing for what is no format.
std::string FormatNumber(double number, std::string_view format) {
  const std::size_t start = format.find('%');
  if (start == std::string_view::npos) return {};
  std::string_view rest = format.substr(start + 1);
  const bool to_left = rest.starts_with('-');
  if (to_left) rest.remove_prefix(1);
  const int width = std::clamp(TakeNumber(rest, 0), 0, kWidest);
  int decimals = -1;
  if (rest.starts_with('.')) {
    rest.remove_prefix(1);
    decimals = std::clamp(TakeNumber(rest, 0), 0, kMostDecimals);
  }
  if (rest.empty()) return {};
  std::string text;
  switch (rest.front()) {
    case 'd':
      text = FormatFixed(std::rint(number), 0);
      break;
    case 'e':
      text = fmt::format("{:.{}E}", number, decimals < 0 ? kMostDecimals : decimals);
      break;
    case 'f':
    case 'm':
    case 'n':
      text = FormatFixed(number, decimals < 0 ? 2 : decimals);
      break;
    case 'g':
      text = FloatToStrFixedFormat(number, decimals < 1 ? kMostDecimals : decimals);
      break;
    default:
      return {};
  }
  boost::replace_first(text, ".", UserFormatSettings().DecimalSeparator);
  text = to_left ? fmt::format("{:<{}}", text, width) : fmt::format("{:>{}}", text, width);
  return std::string(format.substr(0, start)) + text +
         boost::replace_all_copy(std::string(rest.substr(1)), "%%", "%");
}

std::vector<std::string> SplitValues(const std::string& value) {
  std::vector<std::string> values;
  boost::split(values, value, boost::is_any_of("\\"));
  return values;
}

// Takes "%VM2" out of the format and returns its number; 1 without one.
std::size_t TakeValueNumber(std::string& format) {
  const std::size_t start = boost::to_upper_copy(format).find("%VM");
  if (start == std::string::npos) return 1;
  const std::size_t end = std::min(format.find('%', start + 1), format.size());
  std::string_view number = std::string_view(format).substr(start + 3, end - start - 3);
  const int index = TakeNumber(number, 1);
  format.erase(start, end - start);
  return std::max(index, 1);
}

// Whole numbers stay as they are written: one may be an identifier that begins with 0. A wide
// window may come as "2E5".
bool HasDecimals(const std::string& text) {
  return text.find_first_of(".,eE") != std::string::npos;
}

}  // namespace

std::string GetAnnotationStr(const std::string& value, std::string_view wanted) {
  std::string format(wanted);
  const std::size_t number = TakeValueNumber(format);
  if (format == "%s") return value;
  const std::vector<std::string> values = SplitValues(value);
  if (format.size() > 2 && format.starts_with('%') && format.ends_with('v')) {
    std::string_view digits = std::string_view(format).substr(1);
    const std::size_t index = std::max(TakeNumber(digits, 1), 1);
    return index <= values.size() ? Trim(values[index - 1]) : "";
  }
  const std::string& chosen = values[std::min(number, values.size()) - 1];
  const std::optional<double> parsed = ToNumber(chosen);
  if (!parsed) return value;
  if (!format.empty()) return FormatNumber(*parsed, format);
  return HasDecimals(chosen) ? FormatFixed(std::rint(*parsed), 0) : Trim(chosen);
}

}  // namespace station
