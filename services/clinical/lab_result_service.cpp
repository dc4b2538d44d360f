// Results of a patient's laboratory tests, and the codes that name them.

#include <map>

#include "contract/ris_patient_lab_result_service.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/text.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "platform/unicode.h"
#include "services/clinical/patient_details.h"
#include "services/users/physician_search.h"

namespace station {
namespace {

const Table<TPatientLabResultInfo> kResults{
    {.name = "PATIENTLABRESULT",
     .key = "InternalLabResultID",
     .renamed = {{"TestCode", "TESTNAME"},
                 {"AbnomalFlag", "ABNORMALFLAG"},
                 {"ParentTestCode", "PARENTTEST"},
                 {"SpecimenTypeInfo.ProbCodeID", "SPECIMENTYPE"},
                 {"OrderedPhysician.InternalUserID", "INTERNALPHYSICIANID"},
                 {"OrderedPhysician.LastName", "PHYSICIANLASTNAME"},
                 {"OrderedPhysician.FirstName", "PHYSICIANFIRSTNAME"},
                 {"OrderedPhysician.MiddleName", "PHYSICIANMIDDLENAME"},
                 {"OrderedPhysician.Prefix", "PHYSICIANPREFIX"},
                 {"OrderedPhysician.Suffix", "PHYSICIANSUFFIX"}},
     .not_saved = {"TestType", "Level"},
     .references = {"SpecimenTypeInfo.ProbCodeID", "OrderedPhysician.InternalUserID"},
     .joined = {{"TestName", "TEST.LONGCOMMONNAME"},
                {"LoincName", "CODE.LONGCOMMONNAME"},
                {"ParentTestName", "PARENT.LONGCOMMONNAME"},
                {"ResultValueIsValid", "T.RESULTVALUE IS NOT NULL"},
                {"SpecimenTypeInfo.ProbCodeName", "S.PROBCODENAME"},
                {"SpecimenTypeInfo.Description", "S.DESCRIPTION"},
                {"SpecimenTypeInfo.Active", "S.ISACTIVE"}},
     .joins = "LEFT JOIN LOINC TEST ON TEST.LOINC_NUM = T.TESTNAME"
              " LEFT JOIN LOINC CODE ON CODE.LOINC_NUM = T.LOINCCODE"
              " LEFT JOIN LOINC PARENT ON PARENT.LOINC_NUM = T.PARENTTEST"
              " LEFT JOIN PROBCODES S ON S.PROBCODEID = T.SPECIMENTYPE"}};

constexpr std::size_t kLoincNumberLength = 16;
constexpr SqlName kNameInIndex = "CAST(LEFT(LONGCOMMONNAME, 64) AS VARCHAR(64)) COLLATE UNICODE_CI";

class TRISPatientLabResultService : public TZRSecureRemoteADODataModule,
                                    public IRISPatientLabResultService {
 public:
  TPatientLabResultInfoList GetPatientLabResults(int InternalPatientID) override {
    TPatientLabResultInfoList results =
        Sorted(ReadOfPatient(*this, kResults, SessionUserID(), InternalPatientID),
               &TPatientLabResultInfo::ObservationSubID);
    NamePhysicians(results);
    NoteList(SessionGUID(), kResults, InternalPatientID, results);
    return results;
  }

  TDBPostResultInfo PostPatientLabResults(int InternalPatientID,
                                          const TPatientLabResultInfoList& PatientLabResultInfoList,
                                          const std::string& UserName,
                                          const std::string& /*SessionGUID*/) override {
    const TDBPostResultInfo result = WriteScope([&](TDBPostResultInfo&) {
      TPatientLabResultInfoList results = PatientLabResultInfoList;
      KeepPatient(*this, InternalPatientID);
      TakeOthersChanges(
          SessionGUID(), kResults, InternalPatientID,
          ReadAll(*this, kResults, {"WHERE T.INTERNALPATIENTID = ?", InternalPatientID}),
          Newer::Record, results);
      ReplaceOfPatient(*this, SessionGUID(), kResults, InternalPatientID, results);
      for (const TPatientLabResultInfo& result : results) {
        if (result.ResultValueIsValid) continue;
        Execute(*this,
                {"UPDATE PATIENTLABRESULT SET RESULTVALUE = NULL WHERE INTERNALLABRESULTID = ?",
                 result.InternalLabResultID});
      }
      NotePatientChange(*this, InternalPatientID, CallerName(UserName), SessionGUID());
    });
    if (result.Status == TDBResultStatus::dbrsSuccess) {
      NoteSentList(SessionGUID(), kResults, InternalPatientID);
    }
    return result;
  }

  // "2345-7", "Glucose", or "2345-7,Glucose" for a name that is looked for where the number isn't
  // found.
  TLoincInfoList GetLoincs(const std::string& SearchCriteria) override {
    const std::string whole = Trim(SearchCriteria);
    std::string number = whole;
    std::string name = whole;
    if (const auto parts = SplitDelimitedText(SearchCriteria, ','); parts.size() > 1) {
      number = TrimAndTruncate(parts[0], kLoincNumberLength);
      name = Trim(parts[1]);
    }
    // The name may have a comma itself: "1,25-Dihydroxyvitamin D".
    TLoincInfoList found;
    if (name != whole) found = LoincsCalled(whole);
    if (found.empty() && CharacterCount(number) <= kLoincNumberLength) {
      found = Loincs({"LOINC_NUM STARTING WITH ?", number}, "LOINC_NUM");
    }
    if (found.empty()) found = LoincsCalled(name);
    return found;
  }

  TRISPhysicianSummaryInfoList FindOrderedPhysicians(
      const std::string& SearchCriteria,
      const Ref<TVisibilitySpecifier>& /*AVisibilitySpecifier*/) override {
    return FindOrderingPhysicians(*this, SearchCriteria);
  }

 private:
  // Read in the order of the index: to sort the thousands of names that begin with a letter would
  // take seconds.
  TLoincInfoList LoincsCalled(const std::string& name) {
    return Sorted(
        Loincs({"%s STARTING WITH ? AND LONGCOMMONNAME COLLATE UNICODE_CI STARTING WITH ?",
                kNameInIndex, TrimAndTruncate(name, 64), name},
               kNameInIndex),
        &TLoincInfo::LongCommonName);
  }
  TLoincInfoList Loincs(const Sql& condition, SqlName order) {
    return Rows<TLoincInfoList>(
        *this, {"SELECT INTERNALLOINCID, LOINC_NUM AS LOINCNUM, SHORTNAME, LONGCOMMONNAME"
                " FROM LOINC WHERE %s ORDER BY %s ROWS ?",
                condition, order, Configuration().System().MetaSearchMaxRecordNumber.GetValue()});
  }

  // Physicians who are users have the names that they have today.
  void NamePhysicians(TPatientLabResultInfoList& results) {
    std::map<int, Ref<TRISPhysicianSummaryInfo>> users;
    for (TPatientLabResultInfo& result : results) {
      const int id = result.OrderedPhysician->InternalUserID;
      if (id < 1) continue;
      const auto [user, is_new] = users.try_emplace(id);
      if (is_new) {
        user->second = Row<TRISPhysicianSummaryInfo>(
            *this, {"SELECT USERID AS INTERNALUSERID, FIRSTNAME, LASTNAME, MIDDLENAME,"
                    " NAMEPREFIX AS PREFIX, NAMESUFFIX AS SUFFIX FROM USERLIST WHERE USERID = ?",
                    id});
      }
      if (user->second) result.OrderedPhysician = user->second;
    }
  }
};

const ServiceRegistration<TRISPatientLabResultService> registration{"RISPatientLabResultService"};

}  // namespace
}  // namespace station
