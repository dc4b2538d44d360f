#include "platform/rpc/server.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdint>
#include <optional>

#include "platform/rpc/bin_message.h"
#include "platform/rpc/exceptions.h"

namespace station {
namespace {

// A login, or a line for a log, takes less.
constexpr std::size_t kMostFromStrangers = 1 << 20;

std::size_t MostToUnpack(const Service& service, const Transport& transport) {
  const auto* check = dynamic_cast<const CallerCheck*>(&service);
  const bool is_known = transport.TrustsCallers() || (check && check->IsCallerKnown());
  return is_known ? SIZE_MAX : kMostFromStrangers;
}

void Serve(BinRequest& request, Transport& transport, LocalBuffer& response) {
  const ServiceType* service = FindServiceType(request.service);
  if (!service) ThrowUnknownService(request.service);
  const Operation* operation = service->Find(request.operation);
  if (!operation) {
    if (!std::ranges::count(RegisteredServices(), request.service)) {
      ThrowUnknownService(request.service);
    }
    throw EROException(
        fmt::format("Service {} has no operation {}", request.service, request.operation));
  }
  BinMessage message;
  message.ClientID = request.client;
  message.InterfaceName = request.service;
  message.MessageName = request.operation;
  ServiceCall call(request.service, message, transport);
  const bool needs_right = !operation->right.empty() && !operation->own;
  if (needs_right || operation->in_process) call.Authorize(*operation);
  const auto values = operation->make_values();
  request.ReadParameters(*operation, *values, MostToUnpack(call.Instance(), transport));
  operation->run(call.Instance(), *values);
  call.Finish();
  WriteResponse(request, *operation, *values, response);
}

}  // namespace

bool DispatchMessage(Transport& transport, std::span<const std::byte> message,
                     LocalBuffer& response) {
  const std::size_t start = response.size();
  std::optional<BinRequest> request;
  std::string exception_class = "Exception";
  std::string text = "Unhandled exception";
  try {
    request.emplace(message);
    Serve(*request, transport, response);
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

}  // namespace station
