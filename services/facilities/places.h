#pragma once

#include "contract/facility_info_service.h"
#include "contract/ris_facility_services.h"
#include "database/connection/db_statement.h"
#include "services/base/table.h"

namespace station {

// Where a practice works: departments with rooms, and the resources in them on which appointments
// are booked.

extern const Table<TRISDepartmentInfo> kDepartments;
extern const Table<TRoomInfo> kRooms;
extern const Table<TRISResourceInfo> kResources;

// Returns a facility's resources, sorted by name, without those that have no room or no type.
TRISResourceInfoList ReadResources(DbClient& db, int facility_id, bool reservable_only = false);

// Refuses a resource, just saved, that nobody would see while its name is taken.
void CheckIsListed(DbClient& db, const TRISResourceInfo& resource);

// The choices in the form of a resource.
struct ResourceChoices {
  TRISResourceTypeInfoList& types;
  TRISResourceClassInfoContainerList& classes;  // of each type
  TRISDeptSummaryInfoList& departments;         // that have rooms
  TRISRoomSummaryInfoContainerList& rooms;      // of each department
};
void ReadResourceChoices(DbClient& db, int facility_id, const ResourceChoices& choices);

}  // namespace station
