#include "services/clinical/patient_details.h"

namespace station {

void NotePatientChange(DbClient& db, int internal_patient_id, const std::string& user_name,
                       const std::string& session) {
  Execute(db, {"UPDATE PATIENTMODULE SET LASTUPDATEUSER = ?, CHANGEDBYSESSION = ?"
               " WHERE INTERNALPATIENTID = ?",
               user_name, session, internal_patient_id});
}

}  // namespace station
