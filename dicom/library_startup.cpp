// What the DICOM library has to say goes into the station's log.

#include <algorithm>
#include <cstdint>

#include "foundation/log.h"
#include "host/startup.h"
#include "platform/parallel.h"
#include "quennic.h"

namespace station {
namespace {

void Log(const char* text, std::uint32_t length) {
  LogMsg({text, length});
}

// A JPEG 2000 frame takes long enough to be worth several threads; more than four hardly help.
int ThreadsPerFrame() {
  const int threads = ParallelThreads();
  return threads > 2 ? std::min(threads - 1, 4) : threads;
}

// Texts that are too long for their attribute stay whole: a UID that is cut may be another
// object's.
const StartupStep dicom_library{{.phase = StartupPhase::kLibraries,
                                 .name = "Quennic",
                                 .initialize =
                                     [](const StationOptions&) {
                                       DCMInitialize(Log, "error", false, false);
                                       DCMSetNumberJP2ThreadsPerJob(ThreadsPerFrame());
                                     },
                                 .in_disc_writing = true}};

}  // namespace
}  // namespace station
