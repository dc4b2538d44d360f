#pragma once

#include <string>

#include "contract/ris_patient_order_info_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// When the exams of an order are to begin and end, and what counts beside the kind of exam.
struct OrderTime {
  TDateTime start = 0;
  TDateTime end = 0;
  bool counts = true;      // otherwise any room will do that is made for the exam
  bool elsewhere = false;  // rooms of other facilities, too
};

struct RoomChoice {
  TConvertToAppointmentErrorEnum error = TConvertToAppointmentErrorEnum::aeValid;
  std::string message;  // tells the user why it can't be booked
  TZRSchedulerResource room;
};

// Where the order can be carried out: in its own facility if possible. Reserves nothing.
RoomChoice ChooseRoom(DbClient& db, const TRISPatientOrderInfo& order, const OrderTime& time);

}  // namespace station
