#include "platform/rpc/transport_channel.h"

#include <algorithm>
#include <string>

#include "platform/exceptions.h"

namespace station {
namespace {

// Whether no repetition can mend it.
bool IsFinal(const std::exception& failure) {
  return dynamic_cast<const EAbort*>(&failure) || ClassName(failure) == "EZRSessionNotFound";
}

}  // namespace

void TransportChannel::Dispatch(std::span<const std::byte> request,
                                const std::function<void(std::span<const std::byte>)>& read) {
  for (;;) {
    bool answered = false;
    try {
      LocalBuffer response;
      IntDispatch(request, response);
      answered = true;
      read({response.data(), response.size()});
      AfterDispatch();
      return;
    } catch (const std::exception& failure) {
      if (IsFinal(failure) || !Retry(failure, answered)) throw;
    }
  }
}

bool TransportChannel::Retry(const std::exception&, bool) {
  return false;
}

}  // namespace station
