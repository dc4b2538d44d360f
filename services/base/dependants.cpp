#include "services/base/dependants.h"

namespace station {

int FirstDependant(DbClient& db, const Values<std::int32_t>& keys, std::span<const Use> uses,
                   UseOrder order, std::int32_t& type) {
  const auto used = FirstInUse(db, keys, uses, order);
  type = used ? used->type : 0;
  return used ? used->index : -1;
}

std::vector<Use> AsReferences(std::span<const Use> uses) {
  constexpr int kReference = 4;
  std::vector<Use> references(uses.begin(), uses.end());
  for (Use& use : references) use.type = kReference;
  return references;
}

}  // namespace station
