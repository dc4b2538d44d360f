#include "platform/rpc/client.h"

namespace station {

ServiceCall ServiceClient::Begin(std::string_view operation) {
  connection_.message->InterfaceName = service_;
  connection_.message->MessageName = operation;
  return ServiceCall(service_, *connection_.message, *connection_.channel);
}

void ServiceClient::Send(const Operation& operation, std::initializer_list<const void*> in,
                         std::initializer_list<void*> out) {
  Message& message = *connection_.message;
  message.InterfaceName = service_;
  message.MessageName = operation.name;
  LocalBuffer request;
  message.WriteRequest(operation, {in.begin(), in.size()}, request);
  connection_.channel->Dispatch(
      {request.data(), request.size()}, [&](std::span<const std::byte> response) {
        message.ReadResponse(operation, {out.begin(), out.size()}, response);
      });
}

}  // namespace station
