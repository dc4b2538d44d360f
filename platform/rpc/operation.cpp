#include "platform/rpc/operation.h"

#include <algorithm>
#include <map>

namespace station {
namespace {

std::map<std::string_view, const ServiceType*>& Registry() {
  static std::map<std::string_view, const ServiceType*> types;
  return types;
}

}  // namespace

const Operation* ServiceType::Find(std::string_view operation) const {
  for (const ServiceType* type = this; type; type = type->base) {
    const auto found = std::ranges::find(type->operations, operation, &Operation::name);
    if (found != type->operations.end()) return &*found;
  }
  return nullptr;
}

void RegisterServiceType(const ServiceType& type) {
  Registry()[type.name] = &type;
}

const ServiceType* FindServiceType(std::string_view name) {
  const auto found = Registry().find(name);
  return found == Registry().end() ? nullptr : found->second;
}

std::vector<const ServiceType*> AllServiceTypes() {
  std::vector<const ServiceType*> types;
  for (const auto& [name, type] : Registry()) types.push_back(type);
  return types;
}

}  // namespace station
