// The classes of payers that insurance companies and patients belong to.

#include "contract/ris_financial_types_service.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/batch_save.h"

namespace station {
namespace {

const Table<TRISFinancialTypeInfo> kFinancialTypes{
    {.name = "FINANCIALTYPE",
     .key = "FinancialTypeID",
     .exchangeable = "FinancialTypeName",
     .also_exchangeable = "FinancialTypeCode",
     .renamed = {{"FinancialTypeActive", "INUSE"}},
     .refusals = {{"U_FINANCIALTYPE", 15}, {"U_FINANCIALTYPE_CODE", 16}},
     .uses = {{17, "INSURANCECOMPANY", "FINANCIALTYPEID"},
              {17, "PATIENTMODULE", "FINANCIALTYPEID"}}}};

class TRISFinancialTypesService : public TZRSecureRemoteADODataModule,
                                  public IRISFinancialTypesService {
 public:
  TRISFinancialTypeInfoList GetFinancialTypes() override {
    return ReadAll(*this, kFinancialTypes, {"ORDER BY FINANCIALTYPEORDER"});
  }

  TDBPostResultInfo PostFinancialTypes(const TRISFinancialTypeInfoList& AUpdatesAndInserts,
                                       const IntArray& ADeletionIDs,
                                       TRISFinancialTypeInfoList& SuccessModels,
                                       TRISFinancialTypeInfoList& FailureModels,
                                       IntArray& OldSuccessIDs) override {
    return BatchSave(*this, kFinancialTypes, AUpdatesAndInserts, ADeletionIDs, SuccessModels,
                     FailureModels, OldSuccessIDs,
                     {.details = RequireName(&TRISFinancialTypeInfo::FinancialTypeName,
                                             "A financial type needs a name")});
  }

  TRISFinancialTypeInfoList GetActiveFinancialTypes() override {
    return ReadAll(*this, kFinancialTypes, {"WHERE INUSE = 'Y' ORDER BY FINANCIALTYPEORDER"});
  }
};

const ServiceRegistration<TRISFinancialTypesService> registration{"RISFinancialTypesService"};

}  // namespace
}  // namespace station
