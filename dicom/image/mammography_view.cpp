#include "dicom/image/mammography_view.h"

#include <boost/algorithm/string/predicate.hpp>
#include <boost/algorithm/string/replace.hpp>

namespace station {
namespace {

struct Row {
  std::string_view code;
  std::string_view label;
  std::string_view view = {};  // the only one that a modifier counts for; empty: any
};

constexpr Row kViews[] = {
    {"R-10242", "CC"},   {"R-10244", "FB"},   {"R-40AAA", "ISO"},  {"R-10228", "LM"},
    {"R-10230", "LMO"},  {"R-10224", "ML"},   {"R-10226", "MLO"},  {"R-102D0", "SIO"},
    {"R-102CF", "XCC"},  {"R-1024A", "XCCL"}, {"R-1024B", "XCCM"}, {"R-10226A", "XMLO"},
    {"Y-X1770", "XCCL"}, {"Y-X1771", "XCCM"},
};

// % stands for the view.
constexpr Row kModifiers[] = {
    {"R-102D2", "CV", "CC"}, {"R-102D1", "AT", "MLO"}, {"R-102C2", "TAN"}, {"R-102D5", "%ID"},
    {"R-102CA", "%RI"},      {"R-102D3", "%RL"},       {"R-102D4", "%RM"}, {"R-102C9", "%RS"},
    {"R-102D6", "M%"},       {"R-102D7", "S%"},        {"R-40AB3", "%NP"}, {"P2-00161", "%AC"},
    {"R-40ABE", "%IMF"},     {"R-40AB2", "%AX"},
};

template <std::size_t kSize>
std::string_view Find(const Row (&rows)[kSize], std::string_view code, std::string_view view = {}) {
  for (const Row& row : rows) {
    if (boost::iequals(row.code, code) && (row.view.empty() || row.view == view)) return row.label;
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

std::string FormatMGViewLabelWithModifier(std::string_view view_code,
                                          std::string_view modifier_code) {
  return Modify(MGViewCodeToLabel(view_code), Find(kModifiers, modifier_code));
}

std::string GetMGViewLabel(std::string_view view_code, std::string_view modifier_code) {
  const std::string view = MGViewCodeToLabel(view_code);
  return view.empty() ? view : Modify(view, Find(kModifiers, modifier_code, view));
}

}  // namespace station
