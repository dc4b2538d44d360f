#pragma once

#include <functional>
#include <string>

#include "database/connection/db_statement.h"
#include "dicom/object.h"

namespace station {

// Copies a report or document that has arrived for one study of a group into the others: into all
// of them if it is final, otherwise into the primary study only. Each copy is a new object, which
// is passed to `store`. Documents that belong to the patient are not copied.
void CopyToStudyGroup(DbClient& db, TZRDicomObject& document,
                      const std::function<void(TZRDicomObject& copy)>& store);

// Copies a report that was made of a draft into the primary study, if that has a copy of the draft
// and none of the report; and if it amends a signed one, into all that have that. Others would go
// on taking it for the one that holds, wherever these studies are sent.
void CopyWithDraft(DbClient& db, TZRDicomObject& report, const std::string& draft_uid,
                   const std::function<void(TZRDicomObject& copy)>& store);

}  // namespace station
