#pragma once

#include <span>
#include <vector>

#include "services/base/in_use.h"

namespace station {

// What forms ask before they have something deleted. Returns the index of the first key that is
// still in use, with the type of that use, or -1 with type 0.
int FirstDependant(DbClient& db, const Values<std::int32_t>& keys, std::span<const Use> uses,
                   UseOrder order, std::int32_t& type);

// The same uses for the `uses` of a Table, which refuses to delete such a row also where nobody has
// asked: callers know that by the code of any other reference.
std::vector<Use> AsReferences(std::span<const Use> uses);

}  // namespace station
