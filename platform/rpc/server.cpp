#include "platform/rpc/server.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdint>
#include <optional>

#include "platform/rpc/bin_message.h"
#include "platform/rpc/exceptions.h"

namespace station {
namespace {

bool IsCallerKnown(const Service& service, const Transport& transport) {
  const auto* check = dynamic_cast<const CallerCheck*>(&service);
  return transport.TrustsCallers() || (check && check->IsCallerKnown());
}

const Operation& FindOperation(const BinRequest& request) {
  const ServiceType* service = FindServiceType(request.service);
  if (!service) ThrowUnknownService(request.service);
  const Operation* operation = service->Find(request.operation);
  if (operation) return *operation;
  if (!std::ranges::count(RegisteredServices(), request.service)) {
    ThrowUnknownService(request.service);
  }
  throw EROException(
      fmt::format("Service {} has no operation {}", request.service, request.operation));
}

// A request whose caller may ask for it.
struct AllowedCall {
  AllowedCall(const BinRequest& request, Transport& transport)
      : operation(FindOperation(request)),
        message(MessageOf(request)),
        call(request.service, message, transport),
        is_caller_known(IsCallerKnown(call.Instance(), transport)) {
    const bool needs_right = !operation.right.empty() && !operation.own;
    if (needs_right || operation.in_process) call.Authorize(operation);
  }

  static BinMessage MessageOf(const BinRequest& request) {
    BinMessage message;
    message.ClientID = request.client;
    message.InterfaceName = request.service;
    message.MessageName = request.operation;
    return message;
  }

  const Operation& operation;
  BinMessage message;
  ServiceCall call;
  const bool is_caller_known;
};

// Whatever `serve` throws becomes the answer.
template <class Serve>
bool AnswerFaults(std::span<const std::byte> message, LocalBuffer& response, Serve&& serve) {
  const std::size_t start = response.size();
  std::optional<BinRequest> request;
  std::string exception_class = "Exception";
  std::string text = "Unhandled exception";
  try {
    request.emplace(message);
    serve(*request);
    return true;
  } catch (const std::exception& failure) {
    exception_class = ClassName(failure);
    if (*failure.what()) text = failure.what();
  } catch (...) {
  }
  response.Truncate(start);
  WriteFault(request ? &*request : nullptr, exception_class, text, response);
  return false;
}

// `owner` of the message, where it is not needed once its parameters are read.
bool Dispatch(Transport& transport, std::span<const std::byte> message, LocalBuffer* owner,
              LocalBuffer& response) {
  return AnswerFaults(message, response, [&](BinRequest& request) {
    AllowedCall allowed(request, transport);
    const auto values = allowed.operation.make_values();
    request.ReadParameters(allowed.operation, *values,
                           allowed.is_caller_known ? SIZE_MAX : kMostFromStrangers);
    if (owner) *owner = LocalBuffer();
    allowed.operation.run(allowed.call.Instance(), *values);
    allowed.call.Finish();
    WriteResponse(request, allowed.operation, *values, response);
  });
}

}  // namespace

bool DispatchMessage(Transport& transport, std::span<const std::byte> request,
                     LocalBuffer& response) {
  return Dispatch(transport, request, nullptr, response);
}

bool DispatchMessage(Transport& transport, LocalBuffer request, LocalBuffer& response) {
  return Dispatch(transport, {request.data(), request.size()}, &request, response);
}

bool MayGoOn(Transport& transport, std::span<const std::byte> beginning, LocalBuffer& response) {
  return AnswerFaults(beginning, response, [&](const BinRequest& request) {
    AllowedCall allowed(request, transport);
    if (!allowed.is_caller_known) throw EROException("Long requests need a session");
    allowed.call.Finish();
  });
}

}  // namespace station
