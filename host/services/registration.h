#pragma once

#include <memory>
#include <string_view>

#include "platform/rpc/service.h"

namespace station {

// Puts a service among those that the station answers for. It stands in the service's own file:
//
//   const ServiceRegistration<TPriorityService> registration{"PriorityService"};
class AnyServiceRegistration {
 protected:
  AnyServiceRegistration(std::string_view name, ServiceCreator create, bool in_disc_writing);
};

template <class T>
class ServiceRegistration : AnyServiceRegistration {
 public:
  // Services needed `in_disc_writing` are there in both ways to start the station.
  explicit ServiceRegistration(std::string_view name, bool in_disc_writing = false)
      : AnyServiceRegistration(
            name, []() -> std::unique_ptr<Service> { return std::make_unique<T>(); },
            in_disc_writing) {}
};

}  // namespace station
