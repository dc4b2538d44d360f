#pragma once

#include <string>

#include "foundation/text.h"
#include "services/base/batch_save.h"

namespace station {

// Routing rules know a station by its name.
inline void CheckStationName(const std::string& name) {
  if (Trim(name).empty()) throw ERecordRefused("A station needs a name");
}
inline void CheckStationPort(int port) {
  constexpr int kLastPort = 65535;
  if (port < 0 || port > kLastPort) {
    throw ERecordRefused("There is no port " + std::to_string(port));
  }
}

}  // namespace station
