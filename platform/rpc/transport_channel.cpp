#include "platform/rpc/transport_channel.h"

#include <algorithm>
#include <string>

#include "platform/rpc/exceptions.h"

namespace station {
namespace {

bool IsFinal(const std::exception& failure) {
  const std::string name = ExceptionClassName(failure);
  return name == "EROChannelBusy" || name == "EZRSessionNotFound" || name == "EAbort";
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
