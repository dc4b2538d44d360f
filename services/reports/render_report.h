#pragma once

#include <functional>
#include <string>

#include "database/connection/db_statement.h"
#include "dicom/documents/sr.h"
#include "services/documents/document_formats.h"
#include "services/documents/document_job.h"

namespace station {

struct RenderedReport {
  std::string mime_type;
  Binary data;
  bool may_be_kept = true;  // false for one that may look better next time
};

// How callers want a report, and what its letterhead is filled with: the study's data by bookmark,
// with this status.
struct ReportRendering {
  int user_id = 0;
  int document_export_type = kExportPdf;
  std::function<decltype(DocumentJob::texts)(const std::string& status)> bookmark_texts;
};

// A report as people read it. One that was written as a document goes out as that, or converted;
// texts and structured content go below the letterhead of the facility, with the signature. Throws
// EDocumentConversion or EXMLError for what can't be shown.
RenderedReport RenderReport(DbClient& db, const TZRDicomSR& report, const ReportRendering& wanted);

// The parts of a report's page that stand between the marks of an addendum, as plain text; they
// leave the page.
std::string TakeAddendum(std::string& page);

}  // namespace station
