#include "data/access/country_model.h"

#include <gmock/gmock.h>

namespace station {
namespace {

using ::testing::ElementsAre;

TZRCountryInfo Country(const char* code, const char* name,
                       std::initializer_list<std::pair<const char*, const char*>> states) {
  TZRCountryInfo country;
  country.CountryCode = code;
  country.CountryName = name;
  for (const auto& [state_code, state_name] : states) {
    TZRStateProvinceInfo& state = country.StateProvinceInfoList.Add();
    state.Code = state_code;
    state.Name = state_name;
  }
  return country;
}

TEST(CountryListModel, FindsCountriesAndStatesInAnyCase) {
  TZRCountryListModel model;
  model.countries.Add(Country("US", "United States", {{"CA", "California"}, {"OH", "Ohio"}}));
  model.countries.Add(Country("CA", "Canada", {{"ON", "Ontario"}}));
  model.countries.Add(Country("US", "A second one", {}));

  EXPECT_EQ(model.GetCountryModelByCode(" us ")->CountryName, "United States");
  EXPECT_EQ(model.GetCountryModelByDisplayName("CANADA")->CountryCode, "CA");
  EXPECT_EQ(model.GetCountryModelByCode("DE"), nullptr);
  EXPECT_EQ(model.GetStateCodeByDisplayName("united states", "ohio"), "OH");
  EXPECT_EQ(model.GetStateCodeByDisplayName("Canada", "Ohio"), "");
  EXPECT_EQ(model.GetStateDisplayNameByCountryStateCode("ca", "on"), "Ontario");
  EXPECT_EQ(model.GetStateDisplayNameByCountryStateCode("DE", "ON"), "");
  EXPECT_THAT(model.GetAllStates(), ElementsAre("CA", "OH", "ON"));
}

TEST(CountryListModel, AMaskOfBlanksIsNone) {
  TZRCountryInfo country;
  country.SimpleFaxMask = "  ";
  EXPECT_TRUE(IsFaxMaskEmpty(country));
  EXPECT_TRUE(AreMasksEmpty(country));
  country.ExtendedSSNMask = "000;0;_";
  EXPECT_TRUE(IsFaxMaskEmpty(country));
  EXPECT_FALSE(AreMasksEmpty(country));
}

}  // namespace
}  // namespace station
