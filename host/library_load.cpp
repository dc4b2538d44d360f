// What the station has as soon as its library is in a process, besides what registers itself.

#include "foundation/singleton_logger.h"
#include "foundation/thread.h"
#include "host/event_log.h"
#include "host/forked_process.h"

namespace station {
namespace {

struct Logs {
  Logs() {
    InitializeLogging();
    SetSystemLog(LogDBError);
  }
  ~Logs() {
    if (!IsForkedFromStation()) FinalizeLogging();
  }
} logs;

}  // namespace
}  // namespace station
