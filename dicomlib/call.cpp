#include "dicomlib/call.h"

#include <exception>

#include "dcmtk/oflog/oflog.h"

namespace quennic {

void log_exception() noexcept {
  static OFLogger logger = OFLog::getLogger("quennic");
  try {
    throw;
  } catch (const std::exception& e) {
    OFLOG_ERROR(logger, "call failed: " << e.what());
  } catch (...) {
    OFLOG_ERROR(logger, "call failed: unknown exception");
  }
}

}  // namespace quennic
