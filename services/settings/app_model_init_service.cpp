// Lists of codes that forms offer: countries, races, units and the like.

#include "contract/app_model_init_service.h"

#include "data/access/long_list.h"
#include "foundation/text.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/details.h"
#include "services/base/table.h"

namespace station {
namespace {

using Codes = TRISCodeBasedPersistentInfoList;

const Table<TZRCountryInfo> kCountries{{.name = "COUNTRYLIST",
                                        .key = "CountryID",
                                        .renamed = {{"CountryID", "ID"},
                                                    {"CountryCode", "CODE"},
                                                    {"InternationalCountryCode", "COUNTRYCODE"}}}};
const Table<TZRStateProvinceInfo> kStates{{.name = "STATEPROVINCE", .key = "ID"}};

class TAppModelInitService : public TZRSecureRemoteADODataModule, public IAppModelInitService {
 public:
  TZRCountryInfoList GetCountryListInfo() override { return Countries({"1 = 1"}); }
  // Devices and other systems write the countries of patients as they like.
  TZRCountryInfoList GetCountryListInfoByCodes(const StringArray& CountryCodeArray) override {
    StringArray codes;
    for (const std::string& code : CountryCodeArray) codes.push_back(ZRUpperCase(Trim(code)));
    return Countries(IsIn("CODE", codes));
  }

  Codes GetRaceListInfo() override { return Read("RACE", "ID"); }
  Codes GetEthnicityListInfo() override { return Read("ETHNICITY", "NAME"); }
  Codes GetSmokingStatusListInfo() override { return Read("SMOKINGSTATUS", "NAME"); }
  Codes GetAmbulatoryStatusListInfo() override { return Read("AMBULATORYSTATUS", "NAME"); }
  Codes GetPreferredContactListInfo() override { return Read("PREFERREDCONTACT", "NAME"); }
  Codes GetSpecimenActionCodeListInfo() override { return Read("SPECIMENACTIONCODE", "ID"); }
  Codes GetResultStatusListInfo() override { return Read("RESULTSTATUS", "ID"); }
  Codes GetResultHandlingListInfo() override { return Read("RESULTHANDLING", "ID"); }
  Codes GetAbnormalFlagListInfo() override { return Read("ABNORMALFLAG", "ID"); }
  Codes GetSpecimenConditionCodeListInfo() override { return Read("SPECIMENCONDITIONCODE", "ID"); }
  Codes GetSpecimenRejectReasonListInfo() override { return Read("SPECIMENREJECTREASON", "ID"); }
  Codes GetLabResultUnitListInfo() override { return Read("LABRESULTUNITS", "CODE"); }
  Codes GetImmunizationUnitListInfo() override { return Read("IMMUNIZATIONUNITS", "CODE"); }
  Codes GetInsuranceStatusListInfo() override { return Read("INSURANCESTATUS", "NAME"); }

  // Numbered as they come.
  Codes GetPatientClassListInfo() override {
    auto classes = Rows<Codes>(*this,
                               "SELECT UPPER(CODE) AS CODE, UPPER(DESCRIPTION) AS NAME"
                               " FROM PATIENTCLASSCODES ORDER BY DESCRIPTION");
    for (std::size_t i = 0; i < classes.size(); ++i) classes[i].ID = static_cast<int>(i);
    return classes;
  }

  // The number is that of the frames from which on an image is drawn here.
  Codes GetRemoteRenderingSOPClassUIDList() override {
    return Rows<Codes>(*this,
                       "SELECT NUMFRAMES AS ID, UPPER(SOPCLASSUID) AS CODE"
                       " FROM REMOTERENDERINGSOPCLASS");
  }

 private:
  Codes Read(SqlName table, SqlName order) {
    return Rows<Codes>(*this, {"SELECT ID, CODE, NAME FROM %s ORDER BY %s", table, order});
  }

  TZRCountryInfoList Countries(const Sql& condition) {
    auto countries = ReadAll(*this, kCountries,
                             {"WHERE %s ORDER BY COUNTRYNAME COLLATE UNICODE_CI_AI", condition});
    HandOut(ReadAll(*this, kStates, {"ORDER BY NAME COLLATE UNICODE_CI_AI"}),
            &TZRStateProvinceInfo::CountryID, countries, &TZRCountryInfo::CountryID,
            &TZRCountryInfo::StateProvinceInfoList);
    return countries;
  }
};

const ServiceRegistration<TAppModelInitService> registration{"AppModelInitService"};

}  // namespace
}  // namespace station
