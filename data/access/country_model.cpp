#include "data/access/country_model.h"

#include <algorithm>

#include "foundation/text.h"

namespace station {
namespace {

template <class T>
const T* Find(const List<T>& list, std::string T::*member, std::string_view wanted) {
  const std::string trimmed = Trim(wanted);
  const auto found = std::ranges::find_if(
      list, [&](const T& each) { return ZRCompareText(each.*member, trimmed) == 0; });
  return found == list.end() ? nullptr : &*found;
}

bool AreEmpty(const TZRCountryInfo& country,
              std::initializer_list<std::string TZRCountryInfo::*> masks) {
  return std::ranges::all_of(masks, [&](auto mask) { return Trim(country.*mask).empty(); });
}

}  // namespace

const TZRCountryInfo* TZRCountryListModel::GetCountryModelByCode(std::string_view code) const {
  return Find(countries, &TZRCountryInfo::CountryCode, code);
}

const TZRCountryInfo* TZRCountryListModel::GetCountryModelByDisplayName(
    std::string_view name) const {
  return Find(countries, &TZRCountryInfo::CountryName, name);
}

std::string TZRCountryListModel::GetStateCodeByDisplayName(std::string_view country_name,
                                                           std::string_view state_name) const {
  const TZRCountryInfo* const country = GetCountryModelByDisplayName(country_name);
  const TZRStateProvinceInfo* const state =
      country ? Find(country->StateProvinceInfoList, &TZRStateProvinceInfo::Name, state_name)
              : nullptr;
  return state ? state->Code : std::string();
}

std::string TZRCountryListModel::GetStateDisplayNameByCountryStateCode(
    std::string_view country_code, std::string_view state_code) const {
  const TZRCountryInfo* const country = GetCountryModelByCode(country_code);
  const TZRStateProvinceInfo* const state =
      country ? Find(country->StateProvinceInfoList, &TZRStateProvinceInfo::Code, state_code)
              : nullptr;
  return state ? state->Name : std::string();
}

std::vector<std::string> TZRCountryListModel::GetAllStates() const {
  std::vector<std::string> codes;
  for (const TZRCountryInfo& country : countries) {
    for (const TZRStateProvinceInfo& state : country.StateProvinceInfoList) {
      codes.push_back(state.Code);
    }
  }
  return codes;
}

bool AreMasksEmpty(const TZRCountryInfo& country) {
  using Info = TZRCountryInfo;
  return IsFaxMaskEmpty(country) &&
         AreEmpty(country,
                  {&Info::SimpleZipCodeMask, &Info::ExtendedZipCodeMask, &Info::SimpleHomePhoneMask,
                   &Info::ExtendedHomePhoneMask, &Info::SimpleBusinessPhoneMask,
                   &Info::ExtendedBusinessPhoneMask, &Info::SimpleCellPhoneMask,
                   &Info::ExtendedCellPhoneMask, &Info::SimpleSSNMask, &Info::ExtendedSSNMask});
}

bool IsFaxMaskEmpty(const TZRCountryInfo& country) {
  return AreEmpty(country, {&TZRCountryInfo::SimpleFaxMask, &TZRCountryInfo::ExtendedFaxMask});
}

}  // namespace station
