#include "platform/rpc/server.h"

#include <fmt/format.h>

#include <algorithm>
#include <condition_variable>
#include <cstdint>
#include <optional>

#include "platform/full_message.h"
#include "platform/lock.h"
#include "platform/rpc/bin_message.h"
#include "platform/rpc/exceptions.h"

namespace station {
namespace {

struct Door {
  Mutex mutex;
  std::condition_variable_any one_left;
  int inside GUARDED_BY(mutex) = 0;
  bool is_open GUARDED_BY(mutex) = true;
};
Door& door = *new Door;  // requests may be under way when the process ends

// A request that is being answered.
class Admission {
 public:
  explicit Admission(std::string_view service) {
    const MutexLock lock(door.mutex);
    if (!door.is_open) ThrowUnknownService(service);
    ++door.inside;
  }
  ~Admission() {
    const MutexLock lock(door.mutex);
    --door.inside;
    if (!door.is_open) door.one_left.notify_all();
  }
  Admission(const Admission&) = delete;
  Admission& operator=(const Admission&) = delete;
};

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
      : admission(request.service),
        operation(FindOperation(request)),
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

  const Admission admission;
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
    if (*failure.what()) text = FullMessage(failure);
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

void AdmitRequests() {
  const MutexLock lock(door.mutex);
  door.is_open = true;
}

bool EndRequests(std::chrono::seconds limit) {
  MutexLock lock(door.mutex);
  door.is_open = false;
  return door.one_left.wait_for(lock, limit, []() REQUIRES(door.mutex) { return !door.inside; });
}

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
