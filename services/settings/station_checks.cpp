#include "services/settings/station_checks.h"

#include <vector>

#include "dicom/dicom_tag.h"
#include "dicom/script/executor.h"
#include "foundation/convert_error.h"
#include "foundation/text.h"
#include "services/base/batch_save.h"

namespace station {

void CheckStationName(const std::string& name) {
  if (Trim(name).empty()) throw ERecordRefused("A station needs a name");
}

void CheckStationPort(int port) {
  constexpr int kLastPort = 65535;
  if (port < 0 || port > kLastPort) {
    throw ERecordRefused("There is no port " + std::to_string(port));
  }
}

void CheckMappedTag(const std::string& tag) {
  try {
    StrToTag(tag);
  } catch (const EConvertError&) {
    throw ERecordRefused("\"" + tag + "\" is no DICOM tag");
  }
}

void CheckStationScript(const std::string& script, bool is_for_receiving) {
  if (Trim(script).empty()) return;
  std::vector<std::string> objects = {"mydicomobject"};
  if (is_for_receiving) objects.emplace_back("sourcedicomobject");
  try {
    CheckDicomScript(script, objects);
  } catch (const EDicomScript& error) {
    throw ERecordRefused(std::string("The script can't be used: ") + error.what());
  }
}

}  // namespace station
