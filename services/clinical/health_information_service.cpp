// What is known of a patient's health: problems, family history, care plan, functional status. Also
// the codes with which this and immunizations are recorded.

#include "contract/ris_patient_health_information_service.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/clinical/patient_details.h"

namespace station {
namespace {

constexpr const char* kProblemCode = "JOIN PROBCODES C ON C.PROBCODEID = T.PROBCODEID";

const Table<TPatientProbInfo> kProblems{{.name = "PATIENTPROBLEM",
                                         .key = "PatientProbID",
                                         .renamed = {{"PatientProbID", "INTERNALPATIENTPROBID"},
                                                     {"PatientID", "INTERNALPATIENTID"},
                                                     {"ProbDate", "PROBLEMDATE"},
                                                     {"ModifiedDate", "PROBLEMMODIFIEDDATE"},
                                                     {"Status", "PROBLEMSTATUS"},
                                                     {"ProbSource", "PROBLEMSOURCE"}},
                                         .joined = {{"ProbCodeName", "C.PROBCODENAME"},
                                                    {"Description", "C.DESCRIPTION"},
                                                    {"Critical", "C.ISCRITICAL"}},
                                         .joins = kProblemCode}};

const Table<TPatientFamilyHistoryInfo> kFamilyHistory{
    {.name = "PATIENTFAMILYHISTORY",
     .key = "InternalFamilyHistoryID",
     .joined = {{"RelationShipCode", "R.RELATIONSHIPCODE"},
                {"RelationShipDescription", "R.DESCRIPTION"},
                {"ProbCodeName", "C.PROBCODENAME"},
                {"ProbCodeDescription", "C.DESCRIPTION"},
                {"DateModified", "T.DATEMODIFIED"}},
     .joins = "JOIN PROBCODES C ON C.PROBCODEID = T.PROBCODEID"
              " JOIN RELATIONSHIP R ON R.RELATIONSHIPID = T.RELATIONSHIPID"}};

const Table<TPatientCarePlanInfo> kCarePlan{
    {.name = "PATIENTCAREPLAN", .key = "InternalCarePlanID"}};

const Table<TPatientFuncStatusInfo> kFunctionalStatus{
    {.name = "PATIENTFUNCTIONALSTATUS",
     .key = "FuncStatusID",
     .renamed = {{"FuncStatusID", "INTERNALFUNCTIONALSTATUSID"},
                 {"PatientID", "INTERNALPATIENTID"}},
     .joined = {{"ProbCodeName", "C.PROBCODENAME"}, {"Description", "C.DESCRIPTION"}},
     .joins = kProblemCode}};

class TRISPatientHealthInformationService : public TZRSecureRemoteADODataModule,
                                            public IRISPatientHealthInformationService {
 public:
  TPatientProbInfoList GetPatientProblem(int AInternalPatientID) override {
    return Sorted(Read(kProblems, AInternalPatientID), &TPatientProbInfo::ProbDate,
                  &TPatientProbInfo::ProbCodeName);
  }
  TDBPostResultInfo PostPatientProblem(int AInternalPatientID,
                                       const TPatientProbInfoList& APatientProbInfoList) override {
    return Post(kProblems, AInternalPatientID, WithNoProblemCoded(APatientProbInfoList));
  }

  TPatientFamilyHistoryInfoList GetPatientFamilyHistory(int AInternalPatientID) override {
    return Sorted(Read(kFamilyHistory, AInternalPatientID),
                  &TPatientFamilyHistoryInfo::RelationShipID,
                  &TPatientFamilyHistoryInfo::ProbCodeName);
  }
  TDBPostResultInfo PostPatientFamilyHistory(
      int AInternalPatientID,
      const TPatientFamilyHistoryInfoList& APatientFamilyHistoryInfoList) override {
    return Post(kFamilyHistory, AInternalPatientID, APatientFamilyHistoryInfoList);
  }

  TPatientCarePlanInfoList GetPatientCarePlan(int AInternalPatientID) override {
    return Sorted(Read(kCarePlan, AInternalPatientID), &TPatientCarePlanInfo::CarePlanDate,
                  &TPatientCarePlanInfo::Goal, &TPatientCarePlanInfo::Instruction);
  }
  TDBPostResultInfo PostPatientCarePlan(
      int AInternalPatientID, const TPatientCarePlanInfoList& APatientCarePlanInfoList) override {
    return Post(kCarePlan, AInternalPatientID, APatientCarePlanInfoList);
  }

  TRelationShipInfoList GetRelationShip() override { return Codes("RELATIONSHIP"); }

  TPatientFuncStatusInfoList GetPatientFunctionalStatus(int AInternalPatientID) override {
    return Sorted(Read(kFunctionalStatus, AInternalPatientID),
                  &TPatientFuncStatusInfo::EffectiveDate, &TPatientFuncStatusInfo::ProbCodeName);
  }
  TDBPostResultInfo PostPatientFunctionalStatus(
      int AInternalPatientID,
      const TPatientFuncStatusInfoList& APatientFuncStatusInfoList) override {
    return Post(kFunctionalStatus, AInternalPatientID, APatientFuncStatusInfoList);
  }

  TPublicityInfoList GetPublicity() override { return Codes("PATIENTPUBLICITY", "NAME"); }
  TRegistryStatusInfoList GetRegistryStatus() override { return Codes("IMMZREGISTRYSTATUS"); }
  TPharmacyRouteInfoList GetPharmacyRoute() override { return Codes("IMMZPHARMACYROUTE"); }
  TAdministrativeSiteInfoList GetAdministrativeSite() override { return Codes("IMMZADMINSITE"); }
  TVaccineFundingInfoList GetVaccineFunding() override { return Codes("VACCINEFUNDING"); }
  TImmunizationCompletionStatusInfoList GetImmunizationCompletionStatus() override {
    return Codes("IMMZCOMPLETIONSTATUS");
  }
  TFacilitySummaryInfoList GetFacilities() override {
    return Rows<TFacilitySummaryInfoList>(
        *this,
        "SELECT INTERNALFACILITYID, FACILITYNAME, IMAGING AS ISIMAGING, REFERRING AS ISREFERRING,"
        " ISSUEROFPATIENTID FROM FACILITIES ORDER BY FACILITYNAME COLLATE UNICODE_CI_AI");
  }
  TImmunizationValueTypeInfoList GetImmunizationValueType() override {
    return Codes("IMMZVALUETYPE");
  }
  TImmunizationActionCodeInfoList GetImmunizationActionCode() override {
    return Codes("IMMZACTIONCODE");
  }
  TImmunizationAdministrationNoteInfoList GetImmunizationAdministrationNote() override {
    return Codes("IMMZADMINISTRATIONNOTE");
  }
  TImmunizationObservationResultStatusInfoList GetImmunizationObservationResultStatus() override {
    return Codes("IMMZOBSERVRESULTSTATUS");
  }
  TImmunizationObservationMethodInfoList GetImmunizationObservationMethod() override {
    return Codes("IMMZOBSERVMETHOD");
  }
  TImmunizationRefusalReasonInfoList GetImmunizationRefusalReason() override {
    return Codes("IMMZREFUSALREASON");
  }

 private:
  // All rows of a table, as whatever list is returned.
  struct CodeTable {
    DbClient& db;
    SqlName name, order;

    template <class List>
    operator List() const {
      return Rows<List>(db, {"SELECT * FROM %s ORDER BY %s", name, order});
    }
  };
  CodeTable Codes(SqlName table, SqlName order = "DESCRIPTION") { return {*this, table, order}; }

  template <class R>
  List<R> Read(const Table<R>& table, int patient) {
    const List<R> records = ReadOfPatient(*this, table, SessionUserID(), patient);
    NoteList(SessionGUID(), table, patient, records);
    return records;
  }

  // A record is shown with the names of its codes, so one whose code the station doesn't have would
  // be lost.
  template <class R>
  TDBPostResultInfo Post(const Table<R>& table, int patient, const List<R>& sent) {
    const TDBPostResultInfo result = WriteScope([&](TDBPostResultInfo&) {
      List<R> records = sent;
      KeepPatient(*this, patient);
      TakeOthersChanges(SessionGUID(), table, patient,
                        ReadAll(*this, table, {"WHERE T.INTERNALPATIENTID = ?", patient}),
                        Newer::Members, records);
      ReplaceOfPatient(*this, SessionGUID(), table, patient, records);
      const List<R> shown = ReadAll(*this, table, {"WHERE T.INTERNALPATIENTID = ?", patient});
      const auto is_shown = [&](const R& record) {
        return std::ranges::any_of(
            shown, [&](const R& other) { return table.Key(other) == table.Key(record); });
      };
      if (!std::ranges::all_of(records, is_shown)) {
        throw EZRParamInvalidException("The station has no such problem or relationship.");
      }
    });
    if (result.Status == TDBResultStatus::dbrsSuccess) {
      NoteSentList(SessionGUID(), table, patient);
    }
    return result;
  }

  // That a patient is known to have no problems is recorded by a code of its own.
  TPatientProbInfoList WithNoProblemCoded(TPatientProbInfoList problems) {
    const auto code =
        Value<int>(*this, "SELECT PROBCODEID FROM PROBCODES WHERE PROBCODENAME = '160245001'");
    TPatientProbInfoList coded;
    for (TPatientProbInfo& problem : problems) {
      if (problem.ProbCodeID != -1) {
        coded.Add(std::move(problem));
      } else if (code) {
        TPatientProbInfo& none = coded.Add();
        none.PatientProbID = -1;
        none.ProbCodeID = *code;
      }
    }
    return coded;
  }
};

const ServiceRegistration<TRISPatientHealthInformationService> registration{
    "RISPatientHealthInformationService"};

}  // namespace
}  // namespace station
