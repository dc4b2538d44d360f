#include "services/facilities/places.h"

#include "foundation/dates.h"
#include "services/base/batch_save.h"

namespace station {
namespace {

// The list of the last container, which is a new one for each other key.
template <class Container, class Key, class List>
List& ListOf(station::List<Container>& containers, Key Container::*key, int value,
             List Container::*list) {
  if (containers.empty() || containers[containers.size() - 1].*key != value)
    containers.Add().*key = value;
  List& records = containers[containers.size() - 1].*list;
  records.MakePresent();
  return records;
}

}  // namespace

const Table<TRISDepartmentInfo> kDepartments{
    {.name = "DEPARTMENTS",
     .key = "InternalDepartmentID",
     .exchangeable = "DepartmentName",
     .renamed = {{"InternalDepartmentID", "INTERNALDEPTID"}, {"DepartmentName", "DEPTNAME"}}}};

const Table<TRoomInfo> kRooms{{.name = "ROOMS", .key = "InternalRoomID", .exchangeable = "Room"}};

const Table<TRISResourceInfo> kResources{
    {.name = "RESOURCES",
     .key = "InternalResourceID",
     .exchangeable = "ResourceName",
     .renamed = {{"Department.DeptID", "INTERNALDEPTID"}, {"Room.RoomID", "INTERNALROOMID"}},
     .joined = {{"Department.DeptName", "D.DEPTNAME"},
                {"Room.RoomName", "R.ROOM"},
                {"ResourceType.InternalTypeID", "Y.INTERNALTYPEID"},
                {"ResourceType.TypeName", "Y.TYPENAME"},
                {"ResourceType.Description", "Y.DESCRIPTION"},
                {"ResourceClass.InternalClassID", "C.INTERNALCLASSID"},
                {"ResourceClass.ResourceClassName", "C.CLASSNAME"},
                {"ResourceClass.Description", "C.DESCRIPTION"}},
     .joins = "JOIN DEPARTMENTS D ON D.INTERNALDEPTID = T.INTERNALDEPTID"
              " JOIN ROOMS R ON R.INTERNALROOMID = T.INTERNALROOMID"
              " JOIN RESOURCETYPEMAP M ON M.INTERNALTYPEMAPID = T.INTERNALTYPEMAPID"
              " JOIN RESOURCETYPE Y ON Y.INTERNALTYPEID = M.INTERNALTYPEID"
              " JOIN RESOURCECLASS C ON C.INTERNALCLASSID = M.INTERNALCLASSID"}};

TRISResourceInfoList ReadResources(DbClient& db, int facility_id, bool reservable_only) {
  TRISResourceInfoList resources = ReadAll(
      db, kResources,
      {"WHERE T.INTERNALFACILITYID = ? AND %s ORDER BY T.RESOURCENAME COLLATE UNICODE_CI_AI",
       facility_id, reservable_only ? SqlName("T.RESERVE = 'Y'") : SqlName("1 = 1")});
  for (TRISResourceInfo& resource : resources) {
    resource.StartTime = GetTimeOfDay(resource.StartTime);
    resource.EndTime = GetTimeOfDay(resource.EndTime);
  }
  return resources;
}

void CheckIsListed(DbClient& db, const TRISResourceInfo& resource) {
  RequireName(&TRISResourceInfo::ResourceName, "A resource needs a name")(resource);
  if (!ReadOne(db, kResources, {"WHERE T.INTERNALRESOURCEID = ?", resource.InternalResourceID})) {
    throw ERecordRefused(
        "A resource needs a room and a type: one of them isn't chosen, or has been deleted.");
  }
}

void ReadResourceChoices(DbClient& db, int facility_id, const ResourceChoices& choices) {
  choices.types = Rows<TRISResourceTypeInfoList>(
      db,
      "SELECT INTERNALTYPEID, TYPENAME, DESCRIPTION FROM RESOURCETYPE"
      " ORDER BY TYPENAME COLLATE UNICODE_CI_AI");
  choices.departments = Rows<TRISDeptSummaryInfoList>(
      db, {"SELECT D.INTERNALDEPTID AS DEPTID, D.DEPTNAME FROM DEPARTMENTS D"
           " WHERE D.INTERNALFACILITYID = ? AND EXISTS"
           " (SELECT 1 FROM ROOMS R WHERE R.INTERNALDEPTID = D.INTERNALDEPTID)"
           " ORDER BY D.DEPTNAME COLLATE UNICODE_CI_AI",
           facility_id});

  choices.classes.MakePresent();
  for (OpenQuery row(db,
                     "SELECT Y.INTERNALTYPEID, C.INTERNALCLASSID, C.CLASSNAME, C.DESCRIPTION,"
                     " M.INTERNALTYPEMAPID FROM RESOURCETYPE Y"
                     " LEFT JOIN RESOURCETYPEMAP M ON M.INTERNALTYPEID = Y.INTERNALTYPEID"
                     " LEFT JOIN RESOURCECLASS C ON C.INTERNALCLASSID = M.INTERNALCLASSID"
                     " ORDER BY Y.TYPENAME COLLATE UNICODE_CI_AI, Y.INTERNALTYPEID, C.CLASSNAME");
       row.Fetch();) {
    auto& classes = ListOf(choices.classes, &TRISResourceClassInfoContainer::TypeID,
                           row[0].AsInteger(), &TRISResourceClassInfoContainer::ClassList);
    if (row[1].IsNull()) continue;
    TRISResourceClassInfo& one = classes.Add();
    one.InternalClassID = row[1].AsInteger();
    one.ResourceClassName = row[2].AsString();
    one.Description = row[3].AsString();
    one.InternalTypeMapID = row[4].AsInteger();
  }

  choices.rooms.MakePresent();
  for (OpenQuery row(db, {"SELECT D.INTERNALDEPTID, R.INTERNALROOMID, R.ROOM FROM DEPARTMENTS D"
                          " JOIN ROOMS R ON R.INTERNALDEPTID = D.INTERNALDEPTID"
                          " WHERE D.INTERNALFACILITYID = ?"
                          " ORDER BY D.DEPTNAME COLLATE UNICODE_CI_AI, D.INTERNALDEPTID,"
                          " R.ROOM COLLATE UNICODE_CI_AI",
                          facility_id});
       row.Fetch();) {
    TRISRoomSummaryInfo& room = ListOf(choices.rooms, &TRISRoomSummaryInfoContainer::DeptID,
                                       row[0].AsInteger(), &TRISRoomSummaryInfoContainer::RoomList)
                                    .Add();
    room.RoomID = row[1].AsInteger();
    room.RoomName = row[2].AsString();
  }
}

}  // namespace station
