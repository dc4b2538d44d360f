#include "services/storage/report_for_disc.h"

#include <algorithm>
#include <memory>
#include <span>

#include "contract/wadolibrary.h"
#include "dicom/derived_uid.h"
#include "dicom/documents/pdf.h"
#include "dicom/documents/sr.h"
#include "dicom/factory.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "services/base/rows.h"
#include "services/documents/document_pages.h"
#include "services/storage/fetch_object.h"

namespace station {
namespace {

// Of a scanned picture, say, which front ends show themselves. Empty where there are none.
Binary PagesOf(const TZRDicomSR& report, const Binary& file, int user_id) {
  const std::string kind = ZRUpperCase(report.GetActualFileKind());
  try {
    if (HasPages(kind)) return MakePages(kind, file, user_id);
  } catch (const std::exception& e) {
    LogMsgFmt("ReportForDisc - No pages of a file of the kind %s: %s", kind, e.what());
  }
  return {};
}

// The same on every disc: whoever reads several has each report once.
std::string UIDOfPages(const std::string& report_uid) {
  return DerivedUID({report_uid, "PDF"});
}

// All of them, since an earlier disc may have any.
StringArray FormerVersions(DbClient& db, const std::string& uid) {
  StringArray versions{uid};
  for (std::size_t i = 0; i < versions.size(); ++i) {
    for (const std::string& former : Column<StringArray>(
             db,
             {"SELECT PREDSOPINSTANCEUID FROM SRPREDECESSORDOCUMENTS WHERE REFSOPINSTANCEUID = ?",
              versions[i]})) {
      if (!std::ranges::count(versions, former)) versions.push_back(former);
    }
  }
  versions.erase(versions.begin());
  return versions;
}

}  // namespace

Binary ReportForDisc(DbClient& db, const ServiceConnection& services, int user_id,
                     TEnhancedSeriesObjectDescriptor& report) {
  const Binary bytes = FetchObject(db, report);
  if (bytes.empty()) return {};
  const auto source = std::dynamic_pointer_cast<TZRDicomSR>(ReadDicomObject(std::span(bytes)));
  if (!source) {
    LogMsgFmt("ReportForDisc - %s is no report", report.SOPInstanceUID);
    return {};
  }
  const std::string study_uid = source->StudyAttribute.StudyInstanceUID();
  std::string mime_type;
  Binary document;
  bool may_keep = false;
  const TReturnError error = CoReportRenderService(services).GetReportData(
      study_uid, source->SeriesAttribute.SeriesInstanceUID(), report.SOPInstanceUID, mime_type,
      document, may_keep);
  if (!document.empty() && mime_type != "application/pdf") {
    document = PagesOf(*source, document, user_id);
  }
  if (error.ErrorCode != 0 || document.empty()) {
    LogMsgFmt("ReportForDisc - %s can't be rendered - ErrorCode=%d %s", report.SOPInstanceUID,
              error.ErrorCode, error.ErrorString);
    return {};
  }

  const auto pdf = CreateNewPDF({.PatientID = source->PatientAttribute.PatientID(),
                                 .IssuerOfPatientID = source->PatientAttribute.IssuerOfPatientID(),
                                 .StudyInstanceUID = study_uid,
                                 .Manufacturer = "Tolvane Inc."});
  pdf->SeriesObjectAttribute.InstanceNumber = source->SeriesObjectAttribute.InstanceNumber();
  // Lists date the report by when it was written, not by when the disc was.
  for (const DcmTagKey time :
       {DcmTagKey{0x0008, 0x0022}, DcmTagKey{0x0008, 0x0023}, DcmTagKey{0x0008, 0x002A},
        DcmTagKey{0x0008, 0x0032}, DcmTagKey{0x0008, 0x0033}, DcmTagKey{0x0008, 0x0201}}) {
    pdf->DicomInfo().SetTagStr(time, source->DicomInfo().GetTagStr(time));
  }
  pdf->SetNewCreationDateTime();
  pdf->SetTitle(source->GetTitle());
  pdf->SetDocumentType(source->GetDocumentType());
  pdf->SetReportData(document);
  // The patient and the study as they are now come with the series of the report.
  pdf->SeriesAttribute.SeriesInstanceUID = source->SeriesAttribute.SeriesInstanceUID();
  UpdateFromDatabase(db, *pdf);
  pdf->SeriesAttribute.Modality = "DOC";
  pdf->SeriesAttribute.SeriesInstanceUID = UIDOfPages(source->SeriesAttribute.SeriesInstanceUID());
  pdf->SeriesObjectAttribute.SetSOPInstanceUID(UIDOfPages(report.SOPInstanceUID));
  pdf->SourceDocument().SOPClassUID = source->SeriesObjectAttribute.SOPClassUID();
  pdf->SourceDocument().SOPInstanceUID = report.SOPInstanceUID;
  for (const std::string& former : FormerVersions(db, report.SOPInstanceUID)) {
    pdf->PDFAttribute.AddEarlierPredecessor(UIDOfPages(former));
  }
  return pdf->ToBytes();
}

}  // namespace station
