#pragma once

#include <string>

#include "contract/ris_patient_order_info_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// When an order is to be carried out, and which rooms may be offered for it.
struct OrderTime {
  TDateTime start = 0;
  TDateTime end = 0;
  bool counts = true;      // false: rooms may be closed or taken at that time
  bool elsewhere = false;  // rooms of other facilities, too
};

struct RoomChoice {
  TConvertToAppointmentErrorEnum error = TConvertToAppointmentErrorEnum::aeValid;
  std::string message;  // why the room can't be booked; empty when it can
  TZRSchedulerResource room;
};

// Finds a room for the order, in its own facility if possible. Books nothing.
RoomChoice ChooseRoom(DbClient& db, const TRISPatientOrderInfo& order, const OrderTime& time);

}  // namespace station
