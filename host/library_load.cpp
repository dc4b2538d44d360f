// What the station has as soon as its library is in a process, besides what registers itself.

#include "foundation/singleton_logger.h"

namespace station {
namespace {

struct Log {
  Log() { InitializeLogging(); }
  ~Log() { FinalizeLogging(); }
} log;

}  // namespace
}  // namespace station
