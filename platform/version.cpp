#include "platform/version.h"

namespace station {

const char* StationVersion() {
  return STATION_VERSION;
}

}  // namespace station
