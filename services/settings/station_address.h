#pragma once

#include <string>

#include "foundation/text.h"
#include "services/base/batch_save.h"

namespace station {

// What another station has to have, whether a form or a list saves it. Both throw ERecordRefused.

// Routing rules know it by its name.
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
