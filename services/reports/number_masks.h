#pragma once

#include <map>
#include <optional>
#include <string>

#include "database/connection/db_statement.h"

namespace station {

enum class NumberKind { HomePhone, BusinessPhone, CellPhone, Fax, SSN, ZipCode };

struct NumberMasks {
  std::string simple, extended;
};
using CountryMasks = std::map<NumberKind, NumberMasks>;

// The masks of a country; nothing for one that isn't in the station's list.
std::optional<CountryMasks> ReadCountryMasks(DbClient& db, const std::string& country_code);

// A number as people of its country write it: by that country's masks or, unless the station keeps
// such, by its own. One that fits no mask stays as it was entered, but for the blanks around it.
// Phones, fax and social security numbers never show the places of a mask that are left.
std::string FormatNumber(NumberKind kind, const std::optional<CountryMasks>& country,
                         const std::string& number);

std::string FormatCityStateZip(const std::string& city, const std::string& state,
                               const std::string& zip_code);

}  // namespace station
