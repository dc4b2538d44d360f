#include "platform/rpc/client.h"

#include <vector>

namespace station {

ServiceCall ServiceClient::Begin(std::string_view operation) {
  connection_.message->InterfaceName = service_;
  connection_.message->MessageName = operation;
  return ServiceCall(service_, *connection_.message, *connection_.channel);
}

void ServiceClient::Call(const Operation& operation, CallValues& values) {
  if (InProcess()) {
    ServiceCall call = Begin(operation.name);
    operation.run(call.Instance(), values);
    call.Finish();
    return;
  }
  std::vector<const void*> in;
  for (const Member& parameter : operation.in) in.push_back(parameter.In(&values));
  std::vector<void*> out;
  for (const Member& parameter : operation.out) out.push_back(parameter.In(&values));
  Send(operation, in, out);
}

void ServiceClient::Send(const Operation& operation, std::span<const void* const> in,
                         std::span<void* const> out) {
  Message& message = *connection_.message;
  message.InterfaceName = service_;
  message.MessageName = operation.name;
  LocalBuffer request;
  message.WriteRequest(operation, in, request);
  connection_.channel->RequestHeaders = message.Headers(operation);
  connection_.channel->Dispatch(
      {request.data(), request.size()},
      [&](std::span<const std::byte> response) { message.ReadResponse(operation, out, response); });
}

}  // namespace station
