#include "foundation/numbers.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numbers>
#include <numeric>
#include <optional>
#include <stdexcept>
#include <utility>
#include <vector>

#include "foundation/format_settings.h"
#include "foundation/text.h"

namespace station {
namespace {

std::optional<double> ParseFloat(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  double value = 0;
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, value);
  if (error != std::errc() || stop != end || !std::isfinite(value)) return std::nullopt;
  return value;
}

// With a point or one of the separators for the decimal point.
std::optional<double> ParseFloat(std::string_view text, std::string_view separator) {
  const std::string plain = Trim(text);
  if (const auto value = ParseFloat(plain)) return value;
  return ParseFloat(FastStringReplace(plain, separator, "."));
}

}  // namespace

std::string FloatToStrFixedFormat(double value, int precision) {
  // "1.5e+20" and "1e-05" to "1.5E20" and "1E-5".
  std::string text = fmt::format("{:.{}g}", value, precision);
  const std::size_t exponent = text.find('e');
  if (exponent == std::string::npos || !std::isfinite(value)) return text;
  return text.substr(0, exponent) + "E" + std::to_string(std::stoi(text.substr(exponent + 1)));
}

double StrToFloatFixedFormat(std::string_view text) {
  if (const auto value = ParseFloat(text, ",")) return *value;
  throw EConvertError("'" + std::string(text) + "' is not a valid floating point value");
}

double ZRStrToFloat(std::string_view text) {
  if (const auto value = ParseFloat(text, UserFormatSettings().DecimalSeparator)) return *value;
  if (const auto value = ParseFloat(text, ",")) return *value;
  throw EConvertError("ZRStrToFloat Error: " + std::string(text) +
                      " is not a valid floating point value");
}

bool SameValueEps(double a, double b, double epsilon) {
  return std::abs(a - b) < epsilon;
}

int NormalizeAngle(int degrees) {
  return degrees < 0 ? (degrees % 360 + 360) % 360 : degrees;
}

double EllipsePerimeter(double a, double b) {
  if (!(a > 0 && b > 0)) return 0;
  const double h = 3 * (a - b) * (a - b) / ((a + b) * (a + b));
  return std::numbers::pi * (a + b) * (1 + h / (10 + std::sqrt(4 - h)));
}

std::uint32_t InvertColorIf(std::uint32_t color, bool flag) {
  return flag ? 0xFFFFFF - color : color;
}

Statistics MeanStdDevAndMax(std::span<const double> values) {
  if (values.empty()) return {};
  const double count = static_cast<double>(values.size());
  const double mean = std::accumulate(values.begin(), values.end(), 0.0) / count;
  const double squares =
      std::transform_reduce(values.begin(), values.end(), 0.0, std::plus<>(),
                            [mean](double value) { return (value - mean) * (value - mean); });
  return {.Mean = mean,
          .StdDev = values.size() == 1 ? 0 : std::sqrt(squares / (count - 1)),
          .Max = std::ranges::max(values)};
}

double MeanOfIntegers(std::span<const int> values) {
  if (values.empty()) throw std::domain_error("There is no mean of no values");
  return std::accumulate(values.begin(), values.end(), 0.0) / static_cast<double>(values.size());
}

void MergeSortDoublesWithIndex(std::span<double> values, std::span<int> indexes) {
  std::vector<std::pair<double, int>> pairs(values.size());
  for (std::size_t i = 0; i < pairs.size(); ++i) pairs[i] = {values[i], indexes[i]};
  std::ranges::stable_sort(pairs, {}, &std::pair<double, int>::first);
  for (std::size_t i = 0; i < pairs.size(); ++i) std::tie(values[i], indexes[i]) = pairs[i];
}

}  // namespace station
