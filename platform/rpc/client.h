#pragma once

#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "platform/rpc/exceptions.h"
#include "platform/rpc/message.h"
#include "platform/rpc/operation.h"
#include "platform/rpc/transport_channel.h"

namespace station {

// What the clients of one connection share. They are called one at a time.
struct ServiceConnection {
  std::shared_ptr<Message> message;
  std::shared_ptr<TransportChannel> channel;
};

// Throws EROException when the service does not implement the interface.
template <class Interface>
Interface& InterfaceOf(Service& service) {
  if (auto* found = dynamic_cast<Interface*>(&service)) return *found;
  throw EROException("Interface not supported");
}

// The common part of the generated clients. Within the process a call goes to an instance of the
// service with the caller's own arguments; otherwise it travels in a message.
class VEXDRA_EXPORTED ServiceClient {
 public:
  ServiceClient(const ServiceConnection& connection, std::string_view service)
      : connection_(connection), service_(service) {}

  // Any operation, for callers that know it only by name.
  void Call(const Operation& operation, CallValues& values);

 protected:
  bool InProcess() const { return !connection_.channel->DoMarshalling(); }

  template <class Interface, class F>
  auto Call(std::string_view operation, F&& run) {
    ServiceCall call = Begin(operation);
    if constexpr (std::is_void_v<std::invoke_result_t<F, Interface&>>) {
      run(InterfaceOf<Interface>(call.Instance()));
      call.Finish();
    } else {
      auto result = run(InterfaceOf<Interface>(call.Instance()));
      call.Finish();
      return result;
    }
  }

  void Send(const Operation& operation, std::initializer_list<const void*> in,
            std::initializer_list<void*> out) {
    Send(operation, std::span(in.begin(), in.size()), std::span(out.begin(), out.size()));
  }

 private:
  ServiceCall Begin(std::string_view operation);
  void Send(const Operation& operation, std::span<const void* const> in,
            std::span<void* const> out);

  ServiceConnection connection_;
  std::string service_;
};

}  // namespace station
