#include "foundation/text.h"

#include <benchmark/benchmark.h>

#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/replace.hpp>
#include <cstring>
#include <ctime>

#include "foundation/dates.h"
#include "platform/unicode.h"

namespace station {
namespace {

// A report of 64 KB with a placeholder every 64 characters.
const std::string& Report() {
  static const std::string report = [] {
    std::string text;
    while (text.size() < 65536)
      text += "No focal lesion. Normal size and shape of the %ORGAN%, as before ";
    return text;
  }();
  return report;
}

template <typename Function>
void OverReport(benchmark::State& state, Function function) {
  for (auto _ : state) benchmark::DoNotOptimize(function(Report()));
  state.SetBytesProcessed(state.iterations() * Report().size());
}

void ReplaceAll(benchmark::State& state) {
  OverReport(state, [](const std::string& text) {
    return FastStringReplace(text, "%ORGAN%", "liver", {.replace_all = true});
  });
}
BENCHMARK(ReplaceAll);

void ReplaceAllIgnoringCase(benchmark::State& state) {
  OverReport(state, [](const std::string& text) {
    return FastStringReplace(text, "%organ%", "liver", {.replace_all = true, .ignore_case = true});
  });
}
BENCHMARK(ReplaceAllIgnoringCase);

void ReplaceAllBoost(benchmark::State& state) {
  OverReport(state, [](const std::string& text) {
    return boost::replace_all_copy(text, "%ORGAN%", "liver");
  });
}
BENCHMARK(ReplaceAllBoost);

void UpperCase(benchmark::State& state) {
  OverReport(state, ZRUpperCase);
}
BENCHMARK(UpperCase);

void UpperCaseAsciiBoost(benchmark::State& state) {
  OverReport(state, [](const std::string& text) { return boost::to_upper_copy(text); });
}
BENCHMARK(UpperCaseAsciiBoost);

void ToUtf16(benchmark::State& state) {
  OverReport(state, Utf8ToUtf16);
}
BENCHMARK(ToUtf16);

// What any conversion has to write at least.
void ToUtf16Limit(benchmark::State& state) {
  OverReport(state, [](const std::string& text) { return std::u16string(text.size(), u'x'); });
}
BENCHMARK(ToUtf16Limit);

void FormatDate(benchmark::State& state) {
  const TDateTime now = Now();
  for (auto _ : state) benchmark::DoNotOptimize(FormatDateTime("yyyy-mm-dd hh:nn:ss", now));
}
BENCHMARK(FormatDate);

void FormatDateStrftime(benchmark::State& state) {
  const std::time_t now = std::time(nullptr);
  for (auto _ : state) {
    std::tm parts{};
    gmtime_r(&now, &parts);
    char text[32];
    benchmark::DoNotOptimize(std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &parts));
  }
}
BENCHMARK(FormatDateStrftime);

}  // namespace
}  // namespace station
