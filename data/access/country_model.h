#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "contract/app_model_init_service.h"
#include "platform/exported.h"

namespace station {

// The countries that the station knows, with their states and the masks in which their numbers are
// written (FormatMaskedValue), as AppModelInitService.GetCountryListInfo returns them. Nobody's
// case counts, nor do blanks around the names and codes that are looked for.
struct VEXDRA_EXPORTED TZRCountryListModel {
  TZRCountryInfoList countries;

  // Null where there is none, and so on: an empty text, no states.
  const TZRCountryInfo* GetCountryModelByCode(std::string_view code) const;
  const TZRCountryInfo* GetCountryModelByDisplayName(std::string_view name) const;
  std::string GetStateCodeByDisplayName(std::string_view country_name,
                                        std::string_view state_name) const;
  std::string GetStateDisplayNameByCountryStateCode(std::string_view country_code,
                                                    std::string_view state_code) const;
  std::vector<std::string> GetAllStates() const;  // the codes
};

// Whether a country has no masks at all, or none for faxes.
VEXDRA_EXPORTED bool AreMasksEmpty(const TZRCountryInfo& country);
VEXDRA_EXPORTED bool IsFaxMaskEmpty(const TZRCountryInfo& country);

}  // namespace station
