#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>
#include <functional>
#include <map>
#include <span>
#include <string>

#include "platform/local_memory.h"
#include "platform/rpc/service.h"

namespace station {

enum class TProgressType { ptUnknown, ptStart, ptInProgress, ptDone };
enum class TProgressDirection { pdUnknown, pdSending, pdReceiving };

// Of the last exchange, in bytes and milliseconds.
struct TZRDispatchSpeedInfo {
  std::int32_t SendDataSize = 0;
  std::uint32_t SendTickSpan = 0;
  std::int32_t ReceiveDataSize = 0;
  std::uint32_t ReceiveTickSpan = 0;
};

using HeaderList = std::map<std::string, std::string>;

// The client's way to a server. One exchange at a time.
class VEXDRA_EXPORTED TransportChannel : public Transport {
 public:
  std::function<void(TProgressType, TProgressDirection, std::int64_t transferred,
                     std::int64_t total)>
      OnProgress;
  bool CalcDispatchSpeed = false;
  TZRDispatchSpeedInfo DispatchSpeedInfo;

  // Sent with each request where the way is HTTP.
  HeaderList RequestHeaders;

  // False when calls go to the services of this process directly, without a message.
  virtual bool DoMarshalling() const { return true; }

  // Sends the request and hands the answer to `read`, which throws when it holds a fault. Tries
  // again as long as Retry wants it.
  void Dispatch(std::span<const std::byte> request,
                const std::function<void(std::span<const std::byte> response)>& read);

 protected:
  // One exchange.
  virtual void IntDispatch(std::span<const std::byte> request, LocalBuffer& response) = 0;

  // Asked after each failure, except those that no repetition can mend.
  virtual bool Retry(const std::exception& failure, bool from_server);
  virtual void AfterDispatch() {}
};

}  // namespace station
