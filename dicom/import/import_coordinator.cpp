#include "dicom/import/import_coordinator.h"

#include <algorithm>
#include <array>

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"

namespace station {
namespace {

// Basic Text, Enhanced, Comprehensive, Comprehensive 3D and Mammography CAD SR.
constexpr std::array<std::string_view, 5> kReports = {
    "1.2.840.10008.5.1.4.1.1.88.11", "1.2.840.10008.5.1.4.1.1.88.22",
    "1.2.840.10008.5.1.4.1.1.88.33", "1.2.840.10008.5.1.4.1.1.88.34",
    "1.2.840.10008.5.1.4.1.1.88.50"};

}  // namespace

void TImportCoordinatorModule::ProcessStatusAttribute(int study_status, int object_status,
                                                      const TZRDicomObject& object) {
  const TConfigSystem& settings = Configuration().System();
  if (!settings.DisableImportLockModificationStatus.GetValue()) return;
  const int lock = settings.LockModificationStatus.GetValue();
  if (study_status < lock || object_status <= 0 || object_status >= lock) return;
  if (std::ranges::count(kReports, object.SeriesObjectAttribute.SOPClassUID())) return;
  throw EProcessAttributeException(
      "Study status is equal to or exceeds the Prevent Modification Status");
}

TImportCoordinatorModule& Coordinator(const ImportOptions& options) {
  static TImportCoordinatorModule own;
  return options.coordinator ? *options.coordinator : own;
}

}  // namespace station
