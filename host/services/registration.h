#pragma once

#include <memory>
#include <string_view>

#include "platform/rpc/service.h"

namespace station {

// Registers a service with the station. Declare it in the service's own file:
//
//   const ServiceRegistration<TPriorityService> registration{"PriorityService"};
class AnyServiceRegistration {
 protected:
  AnyServiceRegistration(std::string_view name, ServiceCreator create, bool in_disc_writing);
};

template <class T>
class ServiceRegistration : AnyServiceRegistration {
 public:
  // Services marked `in_disc_writing` are also available when the station only writes discs.
  explicit ServiceRegistration(std::string_view name, bool in_disc_writing = false)
      : AnyServiceRegistration(
            name, []() -> std::unique_ptr<Service> { return std::make_unique<T>(); },
            in_disc_writing) {}
};

}  // namespace station
