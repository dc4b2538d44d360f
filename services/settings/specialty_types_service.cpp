// The specialties of physicians.

#include "contract/specialty_types_service.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/batch_save.h"

namespace station {
namespace {

const Table<TRISPhysicianSpecialtyTypeInfo> kSpecialties{
    {.name = "PHYSICIANSPECIALTYTYPE",
     .key = "PhysicianSpecialtyTypeID",
     .exchangeable = "PhysicianSpecialtyTypeName",
     .also_exchangeable = "PhysicianSpecialtyTypeCode",
     .renamed = {{"PhysicianSpecialtyTypeActive", "INUSE"}},
     .refusals = {{"U_PHYSICIANSPECIALTYTYPE", 18}, {"U_PHYSICIANSPECIALTYTYPE_CODE", 19}},
     .uses = {{20, "USERLIST", "PHYSICIANSPECIALTYTYPEID"}}}};

class TRISPhysicianSpecialtyTypesService : public TZRSecureRemoteADODataModule,
                                           public IRISPhysicianSpecialtyTypesService {
 public:
  TRISPhysicianSpecialtyTypeInfoList GetPhysicianSpecialtyTypes() override {
    return ReadAll(*this, kSpecialties, {"ORDER BY PHYSICIANSPECIALTYTYPEORDER"});
  }
  TRISPhysicianSpecialtyTypeInfoList GetActivePhysicianSpecialtyTypes() override {
    return ReadAll(*this, kSpecialties, {"WHERE INUSE = 'Y' ORDER BY PHYSICIANSPECIALTYTYPEORDER"});
  }

  TDBPostResultInfo PostPhysicianSpecialtyTypes(
      const TRISPhysicianSpecialtyTypeInfoList& AUpdatesAndInserts, const IntArray& ADeletionIDs,
      TRISPhysicianSpecialtyTypeInfoList& SuccessModels,
      TRISPhysicianSpecialtyTypeInfoList& FailureModels, IntArray& OldSuccessIDs) override {
    return BatchSave(
        *this, kSpecialties, AUpdatesAndInserts, ADeletionIDs, SuccessModels, FailureModels,
        OldSuccessIDs,
        {.details = RequireName(&TRISPhysicianSpecialtyTypeInfo::PhysicianSpecialtyTypeName,
                                "A specialty needs a name")});
  }
};

const ServiceRegistration<TRISPhysicianSpecialtyTypesService> registration{
    "RISPhysicianSpecialtyTypesService"};

}  // namespace
}  // namespace station
