#pragma once

#include "contract/report_info_service.h"
#include "services/documents/document_job.h"

namespace station {

// What templates are filled with: every bookmark that they may have, with the study's data.
decltype(DocumentJob::texts) BookmarkTexts(const TReportBookmarkInfo& info);

}  // namespace station
