#include "services/base/updated_message.h"

#include <fmt/format.h>

#include "foundation/dates.h"
#include "services/base/person.h"
#include "services/base/rows.h"

namespace station {
namespace {

// " by … on …", or nothing.
std::string ByWhom(DbClient& db, const Statement& last_change) {
  OpenQuery row(db, last_change);
  if (!row.Fetch()) return {};
  const std::string who = NameIn(row, kUserName).DisplayName();
  if (who.empty()) return {};  // the station itself, such as by images that have come
  return fmt::format(" by {} on {}", who, ZRDateTimeToStr(row["NOTIFICATIONTIME"].AsDateTime()));
}

}  // namespace

std::string StudyUpdatedMessage(DbClient& db, int internal_study_id,
                                const std::string& accession_number, int known_version) {
  return fmt::format("Study with Accession Number {} has been updated{}.", accession_number,
                     ByWhom(db, {"SELECT U.*, N.NOTIFICATIONTIME FROM STUDYTRACKERNOTIFICATION N"
                                 " JOIN USERLIST U ON U.USERID = N.USERID"
                                 " WHERE N.INTERNALSTUDYID = ? AND N.STUDYVERSION > ?",
                                 internal_study_id, known_version}));
}

std::string PatientUpdatedMessage(DbClient& db, int internal_patient_id,
                                  const std::string& patient_id, int known_version) {
  return fmt::format("Patient with Patient ID {} has been updated{}.", patient_id,
                     ByWhom(db, {"SELECT U.*, N.NOTIFICATIONTIME FROM PATIENTTRACKERNOTIFICATION N"
                                 " JOIN USERLIST U ON U.USERID = N.USERID"
                                 " WHERE N.INTERNALPATIENTID = ? AND N.PATIENTVERSION > ?",
                                 internal_patient_id, known_version}));
}

}  // namespace station
