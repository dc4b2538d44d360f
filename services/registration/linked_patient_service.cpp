// Patients who are thought to be the same person, or belong together, see each other's studies.

#include "contract/linked_patient_service.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"
#include "services/base/visibility.h"
#include "services/records/record_access.h"

namespace station {
namespace {

// A patient with two links to the other one comes twice.
constexpr const char* kLinkedPatientsSql = R"(
  SELECT O.INTERNALPATIENTID, P.PATIENTID, P.ISSUEROFPATIENTID, P.BIRTHDATE, P.SEX,
         P.FAMILYNAME AS LASTNAME, P.GIVENNAME AS FIRSTNAME, P.MIDDLENAME, P.NAMEPREFIX, P.NAMESUFFIX
    FROM LINKEDPATIENT L
    JOIN LINKEDPATIENT O ON O.LINKID = L.LINKID AND O.INTERNALPATIENTID <> L.INTERNALPATIENTID
    LEFT JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = O.INTERNALPATIENTID
   WHERE L.INTERNALPATIENTID = :PATIENT)";

class TLinkedPatientService : public TZRSecureRemoteADODataModule, public ILinkedPatientService {
 public:
  TDBPostResultInfo DeleteLinks(const IntArray& APatientIDs) override {
    return WriteScope([&](TDBPostResultInfo&) {
      for (const int patient : APatientIDs) {
        Execute(*this, {"DELETE FROM LINKEDPATIENT WHERE INTERNALPATIENTID = ?",
                        PresentPatientKey(*this, patient)});
      }
    });
  }

  // A user who sees the patient only for a linked one's sake may not see the patient's other links.
  TZRLinkedPatientInfoList GetLinkedPatientsByInternalPatientID(int AInternalPatientID) override {
    TZRLinkedPatientInfoList linked;
    linked.MakePresent();
    const int shown = KeyIfVisible(*this, SessionUserID(), AInternalPatientID);
    if (shown < 0) return linked;
    linked = Rows<TZRLinkedPatientInfoList>(*this, kLinkedPatientsSql, {{"PATIENT", shown}});
    std::erase_if(linked.Elements(), [&](const RecordPointer& element) {
      const auto& patient = static_cast<const TZRLinkedPatientInfo&>(*element.Get());
      return !SeesPatient(*this, SessionUserID(), patient.InternalPatientID);
    });
    return linked;
  }
};

const ServiceRegistration<TLinkedPatientService> registration{"LinkedPatientService"};

}  // namespace
}  // namespace station
