#pragma once

#include <string>

#include "database/connection/db_statement.h"
#include "dicom/object.h"

namespace station {

// A series may leave its study alone, or with the whole study, which was merged into another one or
// got another UID. A study that has joined another one is known there by its UID.

// Names in a TZRDicomParentInfo all UIDs that the study of the series has had, and which of them
// are another one's by now.
void WriteStudyUIDs(DbClient& db, const std::string& series, TZRDicomObject& info);

// Whether the study that the series has here has joined the one that the other station tells of.
bool HasStudyJoined(DbClient& db, const std::string& series, const TZRDicomObject& info);

// A user may have merged the study with its order there, which still waits for images here.
void JoinOrders(DbClient& db, const std::string& series, const TZRDicomObject& info);

// That was a mistake, and the order has come again there. What is made for it is none of the study.
void LeaveOrders(DbClient& db, const std::string& series, const TZRDicomObject& info);

}  // namespace station
