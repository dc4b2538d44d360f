#include "dicom/image/mammography_view.h"

#include <algorithm>
#include <span>

#include <boost/algorithm/string/predicate.hpp>
#include <boost/algorithm/string/replace.hpp>

namespace station {
namespace {

// Devices write either code: the number is the one of today.
struct Row {
  std::string_view code;
  std::string_view number;
  std::string_view label;
  std::string_view view = {};  // the only one that a modifier counts for; empty: any
};

constexpr Row kViews[] = {
    {"R-10242", "399162004", "CC"},   {"R-10244", "399196006", "FB"},
    {"R-40AAA", "441555000", "ISO"},  {"R-10228", "399352003", "LM"},
    {"R-10230", "399099002", "LMO"},  {"R-10224", "399260004", "ML"},
    {"R-10226", "399368009", "MLO"},  {"R-102D0", "399188001", "SIO"},
    {"R-102CF", "399265009", "XCC"},  {"R-1024A", "399192008", "XCCL"},
    {"R-1024B", "399101009", "XCCM"}, {"R-10226A", "", "XMLO"},
    {"Y-X1770", "", "XCCL"},          {"Y-X1771", "", "XCCM"},
};

// % stands for the view.
constexpr Row kModifiers[] = {
    {"R-102D2", "399161006", "CV", "CC"}, {"R-102D1", "399011000", "AT", "MLO"},
    {"R-102C2", "399110001", "TAN"},      {"R-102D5", "399209000", "%ID"},
    {"R-102CA", "414493004", "%RI"},      {"R-102D3", "399197002", "%RL"},
    {"R-102D4", "399226006", "%RM"},      {"R-102C9", "415670009", "%RS"},
    {"R-102D6", "399163009", "M%"},       {"R-102D7", "399055006", "S%"},
    {"R-40AB3", "442581004", "%NP"},      {"P2-00161", "441752004", "%AC"},
    {"R-40ABE", "442593008", "%IMF"},     {"R-40AB2", "442580003", "%AX"},
};

template <std::size_t kSize>
std::string_view Find(const Row (&rows)[kSize], std::string_view code, std::string_view view = {}) {
  if (code.empty()) return {};
  for (const Row& row : rows) {
    const bool is_meant = boost::iequals(row.code, code) || row.number == code;
    if (is_meant && (row.view.empty() || row.view == view)) return row.label;
  }
  return {};
}

std::string Modify(const std::string& view, std::string_view modifier) {
  return modifier.empty() ? view : boost::replace_first_copy(std::string(modifier), "%", view);
}

}  // namespace

std::string MGViewCodeToLabel(std::string_view view_code) {
  return std::string(Find(kViews, view_code));
}

std::string ListedMGCode(std::string_view code) {
  for (const std::span<const Row> rows : {std::span<const Row>(kViews), {kModifiers}}) {
    const auto row = std::ranges::find(rows, code, &Row::number);
    if (!code.empty() && row != rows.end()) return std::string(row->code);
  }
  return std::string(code);
}

std::string FormatMGViewLabelWithModifier(std::string_view view_code,
                                          std::string_view modifier_code) {
  return Modify(MGViewCodeToLabel(view_code), Find(kModifiers, modifier_code));
}

std::string GetMGViewLabel(std::string_view view_code, std::string_view modifier_code) {
  const std::string view = MGViewCodeToLabel(view_code);
  return view.empty() ? view : Modify(view, Find(kModifiers, modifier_code, view));
}

}  // namespace station
