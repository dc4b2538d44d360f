// What a patient has been vaccinated with, as registries of immunizations want to know it.

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <vector>

#include "contract/ris_immunization_service.h"
#include "foundation/dates.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/same_record.h"
#include "services/clinical/patient_details.h"

namespace station {
namespace {

const Table<TImmunizationInfo> kImmunizations{
    {.name = "IMMUNIZATION",
     .key = "InternalImmunizationID",
     .renamed = {{"AdminAmount", "ADMINISTEREDAMOUNT"},
                 {"AdminUnit", "ADMINISTEREDUNIT"},
                 {"OrderedByID", "ORDERBYID"},
                 {"ActionCodeCode", "ACTIONCODE"},
                 {"VaccineInfo.InternalVaccineID", "INTERNALVACCINEID"},
                 {"VaccineManufacturerInfo.ManufacturerID", "MANUFACTURERID"},
                 {"PublicityInfo.Code", "PUBLICITYCODE"},
                 {"RegistryStatusInfo.Code", "REGISTRYSTATUSCODE"},
                 {"ImmunizationCompletionStatusInfo.Code", "COMPLETIONSTATUSCODE"},
                 {"PharmacyRouteInfo.HL7Code", "PHARMACYROUTECODE"},
                 {"AdministrativeSiteInfo.HL7Code", "ADMINISTRATIVESITECODE"},
                 {"VaccineFundingInfoInfo.Code", "VACCINEFUNDINGCODE"},
                 {"RefusalReasonInfo.Code", "REFUSALREASONCODE"},
                 {"RefusalReasonInfo.Description", "REFUSALREASON"},
                 {"AdministrationNoteInfo.Code", "ADMINISTRATIONNOTECODE"},
                 {"AdministrationNoteInfo.Description", "ADMINISTRATIONNOTE"},
                 {"ValueType.Code", "VALUETYPECODE"},
                 {"ObservationCodingSystemInfo.LoincNum", "OBSERVATIONCODINGSYSTEMCODE"},
                 {"ObservationCodingSystemInfo.LongCommonName", "OBSERVATIONCODINGSYSTEM"},
                 {"ObservationResultStatusInfo.Code", "OBSERVATIONRESULTSTATUSCODE"},
                 {"ObservationResultStatusInfo.Description", "OBSERVATIONRESULTSTATUS"},
                 {"ObservationMethodInfo.Code", "OBSERVATIONMETHODCODE"},
                 {"ObservationMethodInfo.Description", "OBSERVATIONMETHOD"},
                 {"ObservationVaccineInfo.InternalVaccineID", "OBSERVATIONCVXINTERNALVACCINEID"},
                 {"DiseasePresumedImmunityInfo.ProbCodeName", "DISEASEPRESUMEDIMMUNITYCODE"},
                 {"DiseasePresumedImmunityInfo.Description", "DISEASEPRESUMEDIMMUNITY"}},
     .not_saved = {"EducationDate"},
     .references = {"VaccineManufacturerInfo.ManufacturerID", "OrderedByID", "OrderEnteredByID",
                    "FacilityID", "OrderProviderID", "SetID", "ObservationSubID",
                    "ObservationVaccineInfo.InternalVaccineID"},
     .joined = {{"SubmitTimeStamp", "T.SUBMITTIMESTAMP"},
                {"VaccineInfo.ShortDesc", "V.SHORTDESC"},
                {"VaccineInfo.FullName", "V.FULLNAME"},
                {"VaccineInfo.CVXCode", "V.CVXCODE"},
                {"VaccineInfo.Status", "V.STATUS"},
                {"VaccineInfo.LastUpdate", "V.LASTUPDATE"},
                {"VaccineInfo.Note", "V.NOTE"},
                {"VaccineManufacturerInfo.ManufacturerName", "M.MANUFACTURERNAME"},
                {"VaccineManufacturerInfo.MVXCode", "M.MVX_CODE"},
                {"VaccineManufacturerInfo.Active", "IIF(M.STATUS = 'A', 'Y', 'N')"},
                {"VaccineManufacturerInfo.Note", "M.NOTE"},
                {"VaccineManufacturerInfo.LastUpdate", "M.LASTUPDATETIMESTAMP"},
                {"PublicityInfo.Name", "P.NAME"},
                {"RegistryStatusInfo.Description", "R.DESCRIPTION"},
                {"ImmunizationCompletionStatusInfo.Description", "C.DESCRIPTION"},
                {"PharmacyRouteInfo.NCITCode", "W.NCITCODE"},
                {"PharmacyRouteInfo.Description", "W.DESCRIPTION"},
                {"PharmacyRouteInfo.Definition", "W.DEFINITION"},
                {"AdministrativeSiteInfo.Description", "S.DESCRIPTION"},
                {"VaccineFundingInfoInfo.Description", "F.DESCRIPTION"},
                {"ActionCode", "A.DESCRIPTION"},
                {"ValueType.Description", "K.DESCRIPTION"},
                {"ObservationVaccineInfo.ShortDesc", "O.SHORTDESC"},
                {"ObservationVaccineInfo.FullName", "O.FULLNAME"},
                {"ObservationVaccineInfo.CVXCode", "O.CVXCODE"},
                {"ObservationVaccineInfo.Status", "O.STATUS"},
                {"ObservationVaccineInfo.LastUpdate", "O.LASTUPDATE"},
                {"ObservationVaccineInfo.Note", "O.NOTE"}},
     .joins = "LEFT JOIN VACCINES V ON V.INTERNALVACCINEID = T.INTERNALVACCINEID"
              " LEFT JOIN VACCINEMANUFACTURER M ON M.MANUFACTURERID = T.MANUFACTURERID"
              " LEFT JOIN PATIENTPUBLICITY P ON P.CODE = T.PUBLICITYCODE"
              " LEFT JOIN IMMZREGISTRYSTATUS R ON R.CODE = T.REGISTRYSTATUSCODE"
              " LEFT JOIN IMMZCOMPLETIONSTATUS C ON C.CODE = T.COMPLETIONSTATUSCODE"
              " LEFT JOIN IMMZPHARMACYROUTE W ON W.HL7CODE = T.PHARMACYROUTECODE"
              " LEFT JOIN IMMZADMINSITE S ON S.HL7CODE = T.ADMINISTRATIVESITECODE"
              " LEFT JOIN VACCINEFUNDING F ON F.CODE = T.VACCINEFUNDINGCODE"
              " LEFT JOIN IMMZACTIONCODE A ON A.CODE = T.ACTIONCODE"
              " LEFT JOIN IMMZVALUETYPE K ON K.CODE = T.VALUETYPECODE"
              " LEFT JOIN VACCINES O"
              " ON O.INTERNALVACCINEID = T.OBSERVATIONCVXINTERNALVACCINEID"}};

class TRISImmunizationService : public TZRSecureRemoteADODataModule,
                                public IRISImmunizationService {
 public:
  TImmunizationInfoList GetPatientImmunizationList(int InternalPatientID) override {
    const TImmunizationInfoList list = WithProtection(
        ReadOfPatient(*this, kImmunizations, SessionUserID(), InternalPatientID,
                      {"ORDER BY V.SHORTDESC COLLATE UNICODE_CI_AI, T.IMMUNIZATIONDATE"}));
    NoteList(SessionGUID(), kImmunizations, InternalPatientID, list);
    return list;
  }

  TDBPostResultInfo PostPatientImmunizations(int InternalPatientID,
                                             const TImmunizationInfoList& ImmunizationList,
                                             const std::string& AUserName,
                                             const std::string& /*ASessionGUID*/) override {
    const TDBPostResultInfo result = WriteScope([&](TDBPostResultInfo&) {
      KeepPatient(*this, InternalPatientID);
      const TImmunizationInfoList stored = WithProtection(
          ReadAll(*this, kImmunizations, {"WHERE T.INTERNALPATIENTID = ?", InternalPatientID}));
      TImmunizationInfoList list = ImmunizationList;
      TakeOthersChanges(SessionGUID(), kImmunizations, InternalPatientID, stored, Newer::Record,
                        list);
      std::vector<TImmunizationInfo*> changed;
      std::set<int> unchanged;
      for (TImmunizationInfo& immunization : list) {
        if (IsAmong(stored, immunization))
          unchanged.insert(immunization.InternalImmunizationID);
        else
          changed.push_back(&immunization);
        FindVaccine(*immunization.VaccineInfo);
        std::string& is_protected = immunization.Protection;
        is_protected = is_protected == "YES" ? "Y" : is_protected == "NO" ? "N" : "";
        immunization.AdminAmount = std::max(immunization.AdminAmount, 0.0);
      }
      for (TImmunizationInfo* immunization : changed) {
        // A copy of another one, which may stand before that.
        if (unchanged.contains(immunization->InternalImmunizationID))
          immunization->InternalImmunizationID = 0;
      }
      ReplaceOfPatient(*this, SessionGUID(), kImmunizations, InternalPatientID, list);
      // What has changed is yet to be submitted. The form can't tell: it may have taken the same
      // codes from its lists again, with more about them than an immunization has.
      for (const TImmunizationInfo& immunization : WithProtection(ReadAll(
               *this, kImmunizations, {"WHERE T.INTERNALPATIENTID = ?", InternalPatientID}))) {
        if (IsAmong(stored, immunization)) continue;
        Execute(*this, {"UPDATE IMMUNIZATION SET SUBMITTIMESTAMP = NULL"
                        " WHERE INTERNALIMMUNIZATIONID = ?",
                        immunization.InternalImmunizationID});
      }
      NotePatientChange(*this, InternalPatientID, CallerName(AUserName), SessionGUID());
    });
    if (result.Status == TDBResultStatus::dbrsSuccess) {
      NoteSentList(SessionGUID(), kImmunizations, InternalPatientID);
    }
    return result;
  }

  TDBPostResultInfo SubmitPatientImmunizations(int InternalPatientID,
                                               const std::string& /*UserName*/,
                                               TDateTime& SubmitDateTime) override {
    SubmitDateTime = Now();
    return WriteScope([&](TDBPostResultInfo&) {
      KeepPatient(*this, InternalPatientID);
      Execute(*this, {"UPDATE IMMUNIZATION SET SUBMITTIMESTAMP = ? WHERE INTERNALPATIENTID = ?",
                      SubmitDateTime, InternalPatientID});
    });
  }

  TVaccineInfoList GetVaccineList() override {
    return Rows<TVaccineInfoList>(
        *this, "SELECT * FROM VACCINES ORDER BY SHORTDESC COLLATE UNICODE_CI_AI");
  }
  TVaccineManufacturerInfoList GetVaccineManufacturerList() override {
    return Rows<TVaccineManufacturerInfoList>(
        *this,
        "SELECT MANUFACTURERID, MANUFACTURERNAME, MVX_CODE AS MVXCODE, NOTE,"
        " IIF(STATUS = 'A', 'Y', 'N') AS ACTIVE, LASTUPDATETIMESTAMP AS LASTUPDATE"
        " FROM VACCINEMANUFACTURER ORDER BY MANUFACTURERNAME COLLATE UNICODE_CI_AI");
  }

 private:
  static TImmunizationInfoList WithProtection(TImmunizationInfoList list) {
    for (TImmunizationInfo& immunization : list) {
      immunization.Protection = immunization.Protection == "Y" ? "YES" : "NO";
    }
    return list;
  }

  static bool IsAmong(const TImmunizationInfoList& stored, const TImmunizationInfo& immunization) {
    return std::ranges::any_of(stored, [&](const TImmunizationInfo& known) {
      TImmunizationInfo form = immunization;
      // The lists of vaccines and their makers may have been corrected since the form was read.
      const auto take_present = [&](auto info, auto key) {
        if ((*(form.*info)).*key == (*(known.*info)).*key) form.*info = known.*info;
      };
      take_present(&TImmunizationInfo::VaccineInfo, &TVaccineInfo::InternalVaccineID);
      take_present(&TImmunizationInfo::ObservationVaccineInfo, &TVaccineInfo::InternalVaccineID);
      take_present(&TImmunizationInfo::VaccineManufacturerInfo,
                   &TVaccineManufacturerInfo::ManufacturerID);
      return IsSameRecord(form, known, TImmunizationInfo::Type, "SubmitTimeStamp");
    });
  }

  // Records from elsewhere know a vaccine by its name alone.
  void FindVaccine(TVaccineInfo& vaccine) {
    if (vaccine.InternalVaccineID >= 0) return;
    const auto id = Value<int>(
        *this,
        {"SELECT FIRST 1 INTERNALVACCINEID FROM VACCINES WHERE SHORTDESC = ?", vaccine.ShortDesc});
    if (!id) {
      throw EZRParamInvalidException(
          fmt::format("Cannot find {} vaccince on database", vaccine.ShortDesc));
    }
    vaccine.InternalVaccineID = *id;
  }
};

const ServiceRegistration<TRISImmunizationService> registration{"RISImmunizationService"};

}  // namespace
}  // namespace station
