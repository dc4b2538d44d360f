#include "services/orders/room_choice.h"

#include <fmt/format.h>

#include <algorithm>

#include "data/dicomtypes/person_name.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "services/base/rows.h"
#include "services/orders/appointments.h"

namespace station {
namespace {

using Room = TZRSchedulerResource;
using Rooms = TZRSchedulerResourceList;
using enum TConvertToAppointmentErrorEnum;

constexpr const char* kRoomsSql = R"(
    SELECT S.INTERNALRESOURCEID AS RESOURCEID, S.RESOURCENAME, S.STARTTIME, S.ENDTIME, S.BUFFERTIME,
           S.OVERBOOK AS OVERBOOKING, S.RESERVE, S.EXAMDURATION, S.DEFAULTSTUDYORDERDURATION,
           T.TYPENAME AS RESOURCETYPE, C.CLASSNAME AS RESOURCECLASS,
           D.INTERNALDEPTID AS INTERNALDEPARTMENTID, D.DEPTNAME AS DEPARTMENT, R.ROOM,
           F.INTERNALFACILITYID AS FACILITYID, F.FACILITYNAME
      FROM RESOURCES S
      JOIN FACILITIES F ON F.INTERNALFACILITYID = S.INTERNALFACILITYID
      JOIN RESOURCETYPEMAP M ON M.INTERNALTYPEMAPID = S.INTERNALTYPEMAPID
      JOIN RESOURCECLASS C ON C.INTERNALCLASSID = M.INTERNALCLASSID
      LEFT JOIN RESOURCETYPE T ON T.INTERNALTYPEID = M.INTERNALTYPEID
      LEFT JOIN DEPARTMENTS D ON D.INTERNALDEPTID = S.INTERNALDEPTID
      LEFT JOIN ROOMS R ON R.INTERNALROOMID = S.INTERNALROOMID
     WHERE S.RESERVE IS DISTINCT FROM 'N'
     ORDER BY S.RESOURCENAME COLLATE UNICODE_CI_AI, S.INTERNALRESOURCEID)";

constexpr const char* kAsOrder = " \r\nDo you wish to save this as an order?";

// Appointments that only touch don't overlap, however their times were rounded.
constexpr TDateTime kTolerance = 0.00001;

// A room is named after the modality that stands in it. Some do the exams of others, too.
bool CanMake(const Room& room, const std::string& modality) {
  const auto is_xray = [](const std::string& name) {
    static constexpr std::string_view kXRay[] = {"DX", "CR", "RF", "RG"};
    return std::ranges::count(kXRay, ZRUpperCase(name)) > 0;
  };
  return room.ResourceClass == modality || (is_xray(room.ResourceClass) && is_xray(modality)) ||
         (room.ResourceClass == "PT" && ZRUpperCase(modality) == "CT");
}

// Some rooms close at midnight, or never.
bool IsOpen(const Room& room, const OrderTime& time) {
  const TDateTime opens = GetTimeOfDay(room.StartTime), end = GetTimeOfDay(room.EndTime);
  const TDateTime closes = end > 0 ? end : 1;
  const auto within = [&](TDateTime of_day) {
    return opens <= of_day + kTolerance && closes >= of_day - kTolerance;
  };
  const TDateTime finish = GetTimeOfDay(time.end);
  return closes > opens && within(GetTimeOfDay(time.start)) &&
         (within(finish) || (closes == 1 && finish < kTolerance));
}

class Choice {
 public:
  Choice(DbClient& db, const OrderTime& time, std::string modality)
      : db_(db), time_(time), modality_(std::move(modality)) {}

  // Null when all are taken as the exam begins or ends. Only a room that is free all the time can
  // be booked, so it goes first. The user may want no warning of rooms that are closed at the time.
  const Room* First(const Rooms& rooms) {
    const bool warns =
        Configuration().System().ShowScheduleOutofResourceTimeRangeWarning.GetValue();
    for (const bool all_the_time : {true, false}) {
      const Room* found = First(rooms, true, all_the_time);
      if (!found && !warns) found = First(rooms, false, all_the_time);
      if (found) return found;
    }
    return nullptr;
  }

  // As long as no time is set, the last room that can make the exam stands for all.
  const Room* Last(const Rooms& rooms) {
    const Room* last = nullptr;
    for (const Room& room : rooms) {
      if (CanMake(room, modality_)) last = &room;
    }
    return last;
  }

 private:
  const Room* First(const Rooms& rooms, bool hours_count, bool all_the_time) {
    const auto fits = [&](const Room& room) {
      return CanMake(room, modality_) && (!time_.counts || ((!hours_count || IsOpen(room, time_)) &&
                                                            IsFree(room, all_the_time)));
    };
    const auto found = std::ranges::find_if(rooms, fits);
    return found == rooms.end() ? nullptr : &*found;
  }

  bool IsFree(const Room& room, bool all_the_time) {
    const TDateTime start = time_.start + kTolerance, end = time_.end - kTolerance;
    const int key = room.ResourceID;
    return all_the_time ? !IsOccupied(db_, key, start, end)
                        : !IsOccupied(db_, key, start, start) && !IsOccupied(db_, key, end, end);
  }

  DbClient& db_;
  const OrderTime& time_;
  const std::string modality_;
};

std::string NameOf(const TRISPhysicianSummaryInfo& person) {
  return TZRDicomName{person.LastName, person.FirstName, person.MiddleName,
                      person.Prefix,   person.Suffix,    {}}
      .DisplayName();
}

// Forms offer facilities by the same procedure.
bool WorksThere(DbClient& db, const TRISPhysicianSummaryInfo& person) {
  const int facility = person.FacilityInfo->InternalFacilityID;
  if (person.InternalUserID <= 0 || facility <= 0) return true;
  return Value<int>(db, {"SELECT 1 FROM GET_USERFACILITIES(?) WHERE INTERNALFACILITYID = ?",
                         person.InternalUserID, facility})
      .has_value();
}

// What makes the order impossible wherever it is carried out.
RoomChoice CheckOrder(DbClient& db, const TRISPatientOrderInfo& order, const OrderTime& time) {
  if (time.counts && time.end <= time.start) {
    return {aeRequestedDateTimeConflict,
            "Requested date/time is not set. Do you wish to save this as an order?",
            {}};
  }
  if (time.counts && time.start < Now()) {
    return {aeRequestedDateTimeConflict,
            "Requested date/time is not available. Do you wish to save this as an order?",
            {}};
  }
  if (order.FacilityID <= 0) return {aeImagingFacilityInvalid, "Please Select a Facility", {}};
  if (order.StudyTypeIDs.empty()) {
    return {aeRequestedProcedureInvalid,
            "No study type selected. Please select at least one study type.",
            {}};
  }
  const TRISPhysicianSummaryInfo& referring = *order.ReferringPhysicianInfo;
  if (!WorksThere(db, referring)) {
    return {aeReferringFacilityInvalid,
            fmt::format("The Referring Facility {} does not match the specific Referring Physican"
                        " {}.",
                        referring.FacilityInfo->FacilityName, NameOf(referring)),
            {}};
  }
  return {};
}

RoomChoice ChooseElsewhere(DbClient& db, const TRISPatientOrderInfo& order, const OrderTime& time,
                           Choice& choice, const Rooms& rooms, const Room* busy) {
  const Room* found = nullptr;
  if (time.elsewhere) found = time.counts ? choice.First(rooms) : choice.Last(rooms);
  if (!found && busy) {
    return {aeRequestedDateTimeConflict,
            fmt::format("The facility {} is unavailable at the requested date/time.{}",
                        busy->FacilityName, kAsOrder),
            *busy};
  }
  if (!found) {
    return {aeImagingFacilityInvalid,
            "There are no facilities available which have this requested procedure as an available"
            " option." +
                std::string(kAsOrder),
            {}};
  }
  const std::string wanted =
      Value<std::string>(db, {"SELECT FACILITYNAME FROM FACILITIES WHERE INTERNALFACILITYID = ?",
                              order.FacilityID})
          .value_or("");
  const std::string message =
      time.counts ? fmt::format(
                        "The facility {} is unavailable at the requested date/time. \r\nFacility {}"
                        " is available at the requested date/time. ",
                        wanted, found->FacilityName)
                  : fmt::format(
                        "The facility {} does not show this procedure as an available option."
                        " \r\nFacility {} has this resource available. ",
                        wanted, found->FacilityName);
  return {aeImagingFacilityInvalid, message, *found};
}

}  // namespace

RoomChoice ChooseRoom(DbClient& db, const TRISPatientOrderInfo& order, const OrderTime& time) {
  RoomChoice refusal = CheckOrder(db, order, time);
  if (refusal.error != aeValid) return refusal;
  const auto rooms = Rows<Rooms>(db, kRoomsSql);
  if (rooms.empty()) {
    return {aeResourceInvalid,
            "You have no Facility Resources registered. Please create a Reservable Resource first.",
            {}};
  }
  const int type = order.StudyTypeIDs[0];
  const auto modality = Value<std::string>(db, {"SELECT M.MODALITYNAME FROM STUDYTYPES S"
                                                " JOIN MODALITIES M ON M.MODALITYID = S.MODALITYID"
                                                " WHERE S.INTERNALSTUDYTYPEID = ?",
                                                type});
  if (!modality) {
    return {aeRequestedProcedureInvalid,
            "There are no facilities available which have this requested procedure as an available"
            " option." +
                std::string(kAsOrder),
            {}};
  }

  Rooms own;
  for (const Room& room : rooms) {
    if (room.FacilityID == order.FacilityID && CanMake(room, *modality)) own.Add(room);
  }
  Choice choice(db, time, *modality);
  const Room* const found = choice.First(own);
  if (!found) {
    return ChooseElsewhere(db, order, time, choice, rooms,
                           own.empty() ? nullptr : &own[own.size() - 1]);
  }
  const TDateTime end = time.counts ? time.end - kTolerance : 0;
  if (const auto taken = FindAppointment(db, order.InternalPatientID, time.start, type, end)) {
    return {aeRequestedDateTimeConflict, PatientIsElsewhere(*taken, time.start), *found};
  }
  return {aeValid, {}, *found};
}

}  // namespace station
