#include "host/channels/retry_budget.h"

#include <chrono>
#include <string>
#include <thread>

#include "foundation/log.h"
#include "platform/exceptions.h"

namespace station {

bool RetryBudget::Take(const std::exception& failure, bool from_server) {
  constexpr int kRetries = 6;
  const std::string name = ClassName(failure);
  LogMsgFmt("%s.ExceptionHandler - Exception Class %s, message %s", channel_, name, failure.what());
  if (from_server && name != "EZRRemoteDBConnectionException") return false;
  if (used_ == kRetries) {
    used_ = 0;
    LogMsgFmt("%s.ExceptionHandler - retries exhausted", channel_);
    return false;
  }
  LogMsgFmt("%s.ExceptionHandler - retry attempt %d", channel_, used_++);
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  return true;
}

}  // namespace station
