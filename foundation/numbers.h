#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "foundation/convert_error.h"

namespace station {

// For other programs: a point for the decimal point, whatever the locale, and no more digits than
// `precision`. Very large and small numbers read "1.5E20" and "1E-5".
std::string FloatToStrFixedFormat(double value, int precision = 15);
// The way back, which also takes a comma. Throws EConvertError.
double StrToFloatFixedFormat(std::string_view text);
// What a user has typed, with the locale's decimal separator, a point or a comma. Throws
// EConvertError.
double ZRStrToFloat(std::string_view text);

// |a - b| < epsilon
bool SameValueEps(double a, double b, double epsilon = 1e-10);
// 0 to 359 for a negative angle; others stay.
int NormalizeAngle(int degrees);
// From the lengths of the two half axes; 0 when one isn't positive.
double EllipsePerimeter(double a, double b);
std::uint32_t InvertColorIf(std::uint32_t color, bool flag);

struct Statistics {
  double Mean = 0;
  double StdDev = 0;  // of a sample; 0 for a single value
  double Max = 0;
};
Statistics MeanStdDevAndMax(std::span<const double> values);
// Throws std::domain_error without values.
double MeanOfIntegers(std::span<const int> values);

// Sorts both by the values; equal ones keep their order.
void MergeSortDoublesWithIndex(std::span<double> values, std::span<int> indexes);

}  // namespace station
