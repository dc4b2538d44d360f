// What the DICOM library has to say goes into the station's log.

#include <cstdint>

#include "foundation/log.h"
#include "host/startup.h"
#include "quennic.h"

namespace station {
namespace {

void Log(const char* text, std::uint32_t length) {
  LogMsg({text, length});
}

// Texts that are too long for their attribute stay whole: a UID that is cut may be another
// object's.
const StartupStep dicom_library{
    {.phase = StartupPhase::kLibraries,
     .name = "Quennic",
     .initialize = [](const StationOptions&) { DCMInitialize(Log, "error", false, false); },
     .in_disc_writing = true}};

}  // namespace
}  // namespace station
