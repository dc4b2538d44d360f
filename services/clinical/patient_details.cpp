#include "services/clinical/patient_details.h"

#include <fmt/format.h>

#include "host/exceptions.h"

namespace station {

void NotePatientChange(DbClient& db, int internal_patient_id, const std::string& user_name,
                       const std::string& session) {
  if (Execute(db, {"UPDATE PATIENTMODULE SET LASTUPDATEUSER = ?, LASTUPDATEUSERSESSIONGUID = ?"
                   " WHERE INTERNALPATIENTID = ?",
                   user_name, session, internal_patient_id}) == 0) {
    throw EZRParamInvalidException(
        fmt::format("There is no patient with the key {}.", internal_patient_id));
  }
}

}  // namespace station
