#pragma once

#include <string>

#include "contract/ccdinterfacelibrary.h"
#include "contract/message_service.h"
#include "database/connection/db_statement.h"

namespace station {

// What a practice asks for when it refers a patient.
struct Referral {
  int from_user_id = 0;
  std::string from_user_name;
  TDateTime requested = 0;  // local
  bool is_time_requested = false;
  std::string patient_last_name, patient_first_name;
  TDateTime patient_birth_date = 0;
  std::string patient_phone;
  std::string reason;
  int imaging_facility_id = 0;
  int physician_id = 0;
  int referring_facility_id = 0;
  const TRISStudyTypeSummaryInfoList& examinations;
};

// Texts by which the station knows its own referrals again.
inline constexpr const char* kReferralSubject = "Requested Appointment";
inline constexpr const char* kReferralFileName = "Referral C-CDA.XML";

// Turns `message` into the request to the in-box of referrals, with the clinical document that a
// service outside makes of it. Returns that one's reason when it refuses.
TDBPostResultInfo WriteReferral(DbClient& db, int session_user_id, const Referral& referral,
                                TMessageInfo& message);

}  // namespace station
