#pragma once

#include <string>

#include "contract/report_info_service.h"
#include "database/connection/db_statement.h"

namespace station {

// All that the head of a report may say of a study: whose it is, who pays, who has to do with it.
// Lists are about all studies of its group, everything else about the study itself. False when
// there is no such study.
bool ReadReportHeader(DbClient& db, const std::string& study_uid, TReportInfo& info);

// The same as finished texts, by the names of a template's bookmarks.
TReportBookmarkInfo MakeBookmarkInfo(DbClient& db, const std::string& study_uid,
                                     const TReportInfo& header, const TBookmarkRetrieveInfo& ask);

}  // namespace station
