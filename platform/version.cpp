#include "platform/version.h"

namespace station {

const char* StationVersion() {
  return STATION_VERSION;
}

const char* StationRevision() {
  return STATION_REVISION;
}

}  // namespace station
