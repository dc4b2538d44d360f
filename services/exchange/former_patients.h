#pragma once

#include <functional>
#include <string>
#include <vector>

#include "contract/patient_registration_info_service.h"
#include "database/connection/db_statement.h"
#include "dicom/object.h"

namespace station {

// Devices go on to send what they were told before a correction, also to stations that first get a
// patient or a study after it.

// As whom a patient has come before, and to whom a study has belonged.
struct FormerPatients {
  bool are_told = false;  // earlier versions don't tell
  std::vector<TPatientRegistrationInfo> of_patient, of_study;
  // Of registrations that were merged into the patient's. Such an ID leads to the patient at the
  // station that knows of the merge.
  std::vector<TPatientRegistrationInfo> merged;
};
bool HasID(const std::vector<TPatientRegistrationInfo>& patients, const std::string& patient_id,
           const std::string& issuer);

// Names them in a TZRDicomParentInfo.
void WriteFormerPatients(DbClient& db, const std::string& series, TZRDicomObject& info);
// A script or settings, which may change an object, and return whether it may go on.
using PassObject = std::function<bool(TZRDicomObject& object)>;
// Has them change what tells whose images are, as they change the images, and what it tells of
// former patients with it: it must not tell whom a script hides.
bool PassWithFormerPatients(TZRDicomObject& info, const PassObject& pass);
FormerPatients ToldFormerPatients(const TZRDicomObject& info);

// Remembers them with the patient and the study that the series has here.
void RememberFormerPatient(DbClient& db, const std::string& series, const FormerPatients& former);
void RememberFormerOwners(DbClient& db, const std::string& series,
                          const std::vector<TPatientRegistrationInfo>& owners);
// Whether the study has belonged to one of the patients here.
bool WasStudyOf(DbClient& db, const std::string& series,
                const std::vector<TPatientRegistrationInfo>& patients);

}  // namespace station
