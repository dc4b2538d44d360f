#pragma once

#include <nlohmann/json_fwd.hpp>
#include <string_view>

#include "platform/rpc/client.h"
#include "platform/rpc/record.h"

namespace station {

// Records and calls by name, for tools and tests.
//
// A record is an object with a field a member. Absent members are left out; a record of a
// descendant class carries its name in "@class". Enumerations are the names of their values, dates
// ISO 8601, binaries Base64.

enum class Secrets { Hide, Show };

nlohmann::json ToJson(const Record& record, Secrets secrets = Secrets::Hide);

// Sets the members that the object names. Throws EROException for what the record has not, or
// cannot hold.
void FromJson(const nlohmann::json& object, Record& record);

// Calls an operation with the arguments by name and gives the result ("Result") and the parameters
// that come back. Throws EROException when there is no such operation, and what the call throws.
nlohmann::json CallByName(const ServiceConnection& connection, std::string_view service,
                          std::string_view operation, const nlohmann::json& arguments,
                          Secrets secrets = Secrets::Hide);

}  // namespace station
