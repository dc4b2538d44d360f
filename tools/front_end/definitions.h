#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace station {

// What the contract says about a service, a record or another type, or about "Service.Operation",
// with the comments above. Nothing when there is none of that name.
std::optional<std::string> FindDefinition(std::string_view name);

}  // namespace station
