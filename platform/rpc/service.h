#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/guid.h"

namespace station {

class Message;
class ServicePool;
struct Operation;
struct ServiceInstance;

// Root of the service interfaces, which are generated from the definitions in contract/idl. A
// service is a class that implements one of them. All inherit virtually, so that a base can
// implement the operations that several services share.
struct Service {
  virtual ~Service() = default;
};

// What carried a call: a channel of this process or a server. Services ask it by dynamic_cast for
// what else it knows.
struct Transport {
  virtual ~Transport() = default;
  // Whether callers may do what the station itself may, without a session.
  virtual bool TrustsCallers() const { return false; }
};

// Implemented by services that need to know their caller, or that hold something for the length of
// one call only.
struct ObjectActivation {
  virtual ~ObjectActivation() = default;

  // Before each operation. The message names the operation, and within the process it is the
  // caller's own. An exception refuses the call; Deactivate follows all the same.
  virtual void Activate(const Guid& client, Message& message, Transport& transport) = 0;

  // After Activate, for calls that came in a message and whose operation is defined with "requires"
  // or "inprocess". An exception refuses the call.
  virtual void Authorize(const Operation& operation) = 0;

  // After each operation. What it throws fails the call; when the call has `failed` already, that
  // failure is what the caller gets.
  virtual void Deactivate(const Guid& client, bool failed) = 0;
};

// Makes a service known under its name in the definitions; throws std::logic_error when it is not
// defined. Instances are made when they are needed; calls from outside wait while `pool_size` are
// busy. A second registration replaces the first.
using ServiceCreator = std::unique_ptr<Service> (*)();
void RegisterService(std::string_view name, ServiceCreator create, int pool_size);

template <class T>
void RegisterService(std::string_view name, int pool_size) {
  RegisterService(
      name, []() -> std::unique_ptr<Service> { return std::make_unique<T>(); }, pool_size);
}

std::vector<std::string> RegisteredServices();
[[noreturn]] void ThrowUnknownService(std::string_view name);

// Forgets all services. Instances that serve a call end with it.
void ReleaseServices();

// An instance, lent and activated for one call.
class ServiceCall {
 public:
  // Throws EROException when no such service is registered, and what Activate throws.
  ServiceCall(std::string_view service, Message& message, Transport& transport);
  ServiceCall(const ServiceCall&) = delete;
  ServiceCall& operator=(const ServiceCall&) = delete;
  // Gives the instance back. Without Finish the call has failed.
  ~ServiceCall();

  Service& Instance() const;
  // Services that don't know their callers leave such operations to trusted ones.
  void Authorize(const Operation& operation);
  void Finish();

 private:
  void End(bool failed);

  const Transport& transport_;
  std::shared_ptr<ServicePool> pool_;
  ServiceInstance* instance_;  // null once it is given back
  Guid client_;
};

}  // namespace station
