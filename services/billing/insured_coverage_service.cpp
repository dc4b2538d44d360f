// By what insurances patients are covered.

#include "contract/insured_coverage_info_service.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/table.h"

namespace station {
namespace {

const Table<TInsuredCoverageInfo> kCoverages{
    {.name = "INSURANCECOVERAGE",
     .key = "InternalCoverageID",
     .renamed = {{"InsuredRelationship", "PATIENTRELATION"},
                 {"EffectiveTo", "EFFECTIVEENDDATE"},
                 {"EffectiveFrom", "EFFECTIVESTARTDATE"},
                 {"FirstName", "GIVENNAME"},
                 {"LastName", "FAMILYNAME"},
                 {"CellPhoneNumber", "CELLPHONE"},
                 {"BusinessPhoneNumber", "BUSINESSPHONE"},
                 {"HomePhoneNumber", "CONTACTPHONE"},
                 {"ActiveCoverage", "STATUS"},
                 {"EmployerID", "INTERNALEMPLOYERID"},
                 {"InsuranceCompanyID", "INTERNALPAYERID"},
                 {"AccidentType.Code", "ACCIDENTTYPECODE"}},
     .not_saved = {"InsurancePlanID", "InsurancePlanName"},
     .references = {"EmployerID"},
     .joined = {{"EmployerName", "E.EMPLOYERNAME"},
                {"InsuranceCompanyName", "C.COMPANYNAME"},
                {"InsuranceCompanyWebSite", "C.WEBSITE"},
                {"AuthorizationPhone", "C.AUTHORIZATIONPHONE"},
                {"CarrierID", "C.CARRIERID"},
                {"FinancialTypeID", "C.FINANCIALTYPEID"},
                {"FinancialTypeName", "F.FINANCIALTYPENAME"},
                {"AccidentType.ID", "A.ID"},
                {"AccidentType.Name", "A.NAME"}},
     .joins = "LEFT JOIN INSURANCECOMPANY C ON C.COMPANYID = T.INTERNALPAYERID"
              " LEFT JOIN FINANCIALTYPE F ON F.FINANCIALTYPEID = C.FINANCIALTYPEID"
              " LEFT JOIN EMPLOYER E ON E.EMPLOYERID = T.INTERNALEMPLOYERID"
              " LEFT JOIN ACCIDENTTYPE A ON A.CODE = T.ACCIDENTTYPECODE"}};

class TInsuredCoverageInfoService : public TZRSecureRemoteADODataModule,
                                    public IInsuredCoverageInfoService {
 public:
  TInsuredCoverageInfo GetActiveInsuredCoverageInfo(const std::string& ACompanyID,
                                                    const std::string& AInsuredID,
                                                    const std::string& AGroupNumber) override {
    return Find(
        {"WHERE C.COMPANYIDSTR = ? AND T.INSUREDID = ? AND T.POLICYGROUP = ?"
         " AND T.STATUS = 'A'",
         ACompanyID, AInsuredID, AGroupNumber});
  }

  TInsuredCoverageInfo GetInsuredCoverageInfoByID(int AInternalCoverageID) override {
    return Find({"WHERE T.INTERNALCOVERAGEID = ?", AInternalCoverageID});
  }

  TDBPostResultInfo AddInsuredCoverage(int InternalPatientID,
                                       const TInsuredCoverageInfo& InsuredCoverageInfoIn,
                                       const std::string&, const std::string&,
                                       TInsuredCoverageInfo& InsuredCoverageInfoOut) override {
    return WriteScope([&](TDBPostResultInfo&) {
      const int key = kCoverages.Insert(*this, InsuredCoverageInfoIn);
      Execute(*this, {"INSERT INTO PATIENTCOVERAGEMAP (INTERNALPATIENTID, INTERNALCOVERAGEID)"
                      " VALUES (?, ?)",
                      InternalPatientID, key});
      InsuredCoverageInfoOut = GetInsuredCoverageInfoByID(key);
    });
  }

  TDBPostResultInfo UpdateInsuredCoverage(int, const TInsuredCoverageInfo& InsuredCoverageInfoIn,
                                          int, const std::string&, const std::string&,
                                          TInsuredCoverageInfo& InsuredCoverageInfoOut) override {
    return WriteScope([&](TDBPostResultInfo&) {
      kCoverages.Update(*this, InsuredCoverageInfoIn);
      InsuredCoverageInfoOut = GetInsuredCoverageInfoByID(InsuredCoverageInfoIn.InternalCoverageID);
    });
  }

  TDBPostResultInfo RemoveInsuredCoverage(int InternalPatientID, int InternalCoverageID) override {
    return WriteScope([&](TDBPostResultInfo&) {
      Execute(*this, {"DELETE FROM PATIENTCOVERAGEMAP"
                      " WHERE INTERNALCOVERAGEID = ? AND INTERNALPATIENTID = ?",
                      InternalCoverageID, InternalPatientID});
    });
  }

  TZRInsuranceCoverageLevelListInfo GetInsuranceCoverageLevelListInfo() override {
    return Rows<TZRInsuranceCoverageLevelListInfo>(
        *this,
        "SELECT ID AS COVERAGEID, COVERAGELEVEL AS COVERAGENAME FROM INSURANCECOVERAGELEVEL"
        " ORDER BY ID");
  }
  TAccidentTypeInfoList GetAccidentTypeList() override {
    return Rows<TAccidentTypeInfoList>(*this, "SELECT * FROM ACCIDENTTYPE ORDER BY ID");
  }

 private:
  TInsuredCoverageInfo Find(const Sql& condition) {
    Ref<TInsuredCoverageInfo> coverage = ReadOne(*this, kCoverages, condition);
    if (!coverage) coverage->InternalCoverageID = -1;
    return *coverage;
  }
};

const ServiceRegistration<TInsuredCoverageInfoService> registration{"InsuredCoverageInfoService"};

}  // namespace
}  // namespace station
