#include "platform/rpc/service.h"

#include <fmt/format.h>

#include <algorithm>
#include <cassert>
#include <condition_variable>
#include <map>
#include <stdexcept>

#include "platform/lock.h"
#include "platform/rpc/exceptions.h"
#include "platform/rpc/message.h"
#include "platform/rpc/operation.h"

namespace station {

struct ServiceInstance {
  explicit ServiceInstance(std::unique_ptr<Service> made)
      : service(std::move(made)), activation(dynamic_cast<ObjectActivation*>(service.get())) {}

  std::unique_ptr<Service> service;
  ObjectActivation* activation;  // null when the service does not want to know
};

// The instances of one service. The last one given back is lent first: its data is still warm, and
// the others can stay asleep.
class ServicePool {
 public:
  ServicePool(ServiceCreator create, int size) : create_(create), size_(std::max(size, 1)) {}

  // Calls from outside wait for each other. One within the station doesn't: it may be part of those
  // that it would wait for.
  ServiceInstance* Lend(bool within_station) {
    MutexLock lock(mutex_);
    given_back_.wait(lock, [&]() REQUIRES(mutex_) {
      return within_station || made_ - std::ssize(idle_) < size_;
    });
    if (idle_.empty()) {
      idle_.reserve(++made_);  // so that GiveBack cannot fail
      lock.unlock();
      return Make();
    }
    ServiceInstance* instance = idle_.back().release();
    idle_.pop_back();
    return instance;
  }

  void GiveBack(ServiceInstance* instance) {
    {
      const MutexLock lock(mutex_);
      idle_.emplace_back(instance);
    }
    given_back_.notify_one();
  }

 private:
  ServiceInstance* Make() {
    try {
      return new ServiceInstance(create_());
    } catch (...) {
      {
        const MutexLock lock(mutex_);
        --made_;
      }
      given_back_.notify_one();
      throw;
    }
  }

  const ServiceCreator create_;
  const int size_;
  Mutex mutex_;
  std::condition_variable_any given_back_;
  std::vector<std::unique_ptr<ServiceInstance>> idle_ GUARDED_BY(mutex_);
  int made_ GUARDED_BY(mutex_) = 0;
};

namespace {

struct Registry {
  Mutex mutex;
  std::map<std::string, std::shared_ptr<ServicePool>, std::less<>> pools GUARDED_BY(mutex);
};

Registry& Services() {
  static Registry registry;
  return registry;
}

std::shared_ptr<ServicePool> FindPool(std::string_view service) {
  Registry& registry = Services();
  const MutexLock lock(registry.mutex);
  const auto found = registry.pools.find(service);
  if (found == registry.pools.end()) ThrowUnknownService(service);
  return found->second;
}

}  // namespace

void ThrowUnknownService(std::string_view name) {
  throw EROException(fmt::format("Class factory for interface {} not found", name));
}

void RegisterService(std::string_view name, ServiceCreator create, int pool_size) {
  if (!FindServiceType(name)) {
    throw std::logic_error(fmt::format("Service {} is not defined", name));
  }
  auto pool = std::make_shared<ServicePool>(create, pool_size);
  Registry& registry = Services();
  const MutexLock lock(registry.mutex);
  registry.pools.insert_or_assign(std::string(name), std::move(pool));
}

std::vector<std::string> RegisteredServices() {
  Registry& registry = Services();
  const MutexLock lock(registry.mutex);
  std::vector<std::string> names;
  for (const auto& [name, pool] : registry.pools) names.push_back(name);
  return names;
}

void ReleaseServices() {
  // Instances may call other services while they go, so not under the lock.
  decltype(Registry::pools) released;
  Registry& registry = Services();
  const MutexLock lock(registry.mutex);
  released.swap(registry.pools);
}

ServiceCall::ServiceCall(std::string_view service, Message& message, Transport& transport)
    : transport_(transport),
      pool_(FindPool(service)),
      instance_(pool_->Lend(message.DirectChannel)),
      client_(message.ClientID) {
  if (!instance_->activation) return;
  try {
    instance_->activation->Activate(client_, message, transport);
  } catch (...) {
    End(true);
    throw;
  }
}

ServiceCall::~ServiceCall() {
  if (instance_) End(true);
}

Service& ServiceCall::Instance() const {
  assert(instance_);
  return *instance_->service;
}

void ServiceCall::Authorize(const Operation& operation) {
  if (instance_->activation) {
    instance_->activation->Authorize(operation);
  } else if (!transport_.TrustsCallers()) {
    throw EROException(fmt::format("{} is for the station itself only", operation.name));
  }
}

void ServiceCall::Finish() {
  End(false);
}

void ServiceCall::End(bool failed) {
  assert(instance_);
  ServiceInstance* instance = std::exchange(instance_, nullptr);
  try {
    if (instance->activation) instance->activation->Deactivate(client_, failed);
  } catch (...) {
    pool_->GiveBack(instance);
    if (!failed) throw;
    return;
  }
  pool_->GiveBack(instance);
}

}  // namespace station
