#include "dicomlib/sop_classes.h"

#include <algorithm>
#include <span>

namespace quennic {
namespace {

constexpr std::string_view kStorage = "1.2.840.10008.5.1.4.1.1.";

// The rest of each UID after kStorage.
constexpr std::string_view kImages[] = {
    "1",      "1.1",      "1.1.1",    "1.2",      "1.2.1",    "1.3",    "1.3.1",    "2",
    "2.1",    "3",        "3.1",      "4",        "4.1",      "4.3",    "5",        "6",
    "6.1",    "6.2",      "7",        "7.1",      "7.2",      "7.3",    "7.4",      "12.1",
    "12.1.1", "12.2",     "12.2.1",   "12.3",     "13.1.1",   "13.1.2", "13.1.3",   "13.1.4",
    "13.1.5", "20",       "77.1",     "77.1.1",   "77.1.1.1", "77.1.2", "77.1.2.1", "77.1.3",
    "77.1.4", "77.1.4.1", "77.1.5.1", "77.1.5.2", "77.1.5.4", "77.1.6", "77.2",     "128",
    "130",    "481.1"};
constexpr std::string_view kPrintedImages[] = {"1.2.840.10008.5.1.1.29", "1.2.840.10008.5.1.1.30"};

constexpr std::string_view kReports[] = {"88.11", "88.22", "88.33", "88.50"};

constexpr std::string_view kManagement[] = {"1.2.840.10008.3.1.2.1.1", "1.2.840.10008.3.1.2.1.4",
                                            "1.2.840.10008.3.1.2.3.1", "1.2.840.10008.3.1.2.5.5"};

bool holds(std::span<const std::string_view> table, std::string_view text) {
  return std::find(table.begin(), table.end(), text) != table.end();
}

bool is_stored(std::span<const std::string_view> table, std::string_view uid) {
  return uid.starts_with(kStorage) && holds(table, uid.substr(kStorage.size()));
}

}  // namespace

bool is_image_class(std::string_view uid) {
  return is_stored(kImages, uid) || holds(kPrintedImages, uid);
}
bool is_report_class(std::string_view uid) {
  return is_stored(kReports, uid);
}
bool is_management_class(std::string_view uid) {
  return holds(kManagement, uid);
}

}  // namespace quennic
