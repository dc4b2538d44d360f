#include "services/messages/document_filing.h"

#include <filesystem>
#include <optional>

#include "data/dicomtypes/dicom_dates.h"
#include "dicom/documents/pdf.h"
#include "dicom/documents/sr.h"
#include "dicom/documents/sr_files.h"
#include "dicom/import/document_rows.h"
#include "dicom/import/import_manager.h"
#include "dicom/import/parent_info.h"
#include "foundation/dates.h"
#include "foundation/encoding.h"
#include "foundation/files.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "host/exceptions.h"
#include "platform/exceptions.h"
#include "platform/rpc/exceptions.h"
#include "services/base/rows.h"
#include "services/base/visibility.h"
#include "services/documents/document_pages.h"
#include "services/messages/attachment_files.h"

namespace station {
namespace {

// What the documents are filed under.
constexpr int kClinicalDocument = 91002, kMessageDocument = 90003;

std::string WithoutExtension(const std::string& name) {
  return std::filesystem::path(name).stem().string();
}

std::string MessagePage(const TMessageInfo& message) {
  std::string page =
      "<!DOCTYPE html>\r\n<head>\r\n<META charset=\"UTF-8\">\r\n"
      "<title>Clinical Message Received</title>\r\n</head>\r\n<body>\r\n<p>Received from " +
      EncodeHtml(ZRUpperCase(message.FromUserAddress)) + " at " +
      ZRDateTimeToStr(message.SendTime) + "</p>\r\n<h3>Subject: " + EncodeHtml(message.Subject) +
      "</h3>\r\n";
  for (std::size_t begin = 0; begin < message.MessageText.size();) {
    const std::size_t end =
        std::min(message.MessageText.find('\n', begin), message.MessageText.size());
    page += "<p>" + EncodeHtml(message.MessageText.substr(begin, end - begin)) + "</p>\r\n";
    begin = end + 1;
  }
  return page + "</body>\r\n</html>\r\n";
}

// Nothing of a file that can't be read as what it is called, or not now.
std::optional<Binary> FindPages(const std::string& kind, const Binary& content, int user_id) {
  try {
    return MakePages(kind, content, user_id);
  } catch (const EStationError& failure) {
    LogMsgFmt("A document is filed as it came: %s", failure.what());
    return std::nullopt;
  }
}

// What has no pages is kept as it came.
std::shared_ptr<TZRDicomObject> MakeDocument(const Filing& where, const std::string& kind,
                                             const Binary& content) {
  if (const auto pages = FindPages(kind, content, where.user_id)) {
    const auto pdf = CreateNewPDF({.StudyInstanceUID = where.study_uid});
    pdf->SetReportData(*pages);
    return pdf;
  }
  TZRTempFileStream file("FILED", kind);
  file.write(reinterpret_cast<const char*>(content.data()), std::ssize(content));
  if (!file.flush()) throw EROException("Can't write " + file.FileName().string());
  const auto report =
      CreateNewSR({.StudyInstanceUID = where.study_uid}, QUENNIC_REPORT_COMPREHENSIVE);
  SetReportFile(report->SRAttribute, file.FileName());
  return report;
}

void FileDocument(DbClient& db, const Filing& where, const std::string& title,
                  const std::string& kind, const Binary& content, int type) {
  const auto object = MakeDocument(where, kind, content);
  if (!DescribePatient(*db.Connection(), where.patient_id, *object)) {
    throw EROException("Can not find patient.");
  }
  const TDateTime now = Now();  // for a new study
  object->StudyAttribute.StudyDate = ConvertDateTimeToDicomDA(now);
  object->StudyAttribute.StudyTime = ConvertDateTimeToDicomTM(now);
  DescribeStudy(*db.Connection(), where.study_uid, *object);

  OpenQuery filed_as(
      db, {"SELECT DOCTYPENAME, PATIENTLEVEL FROM DOCUMENTTYPE WHERE DOCTYPEID = ?", type});
  if (!filed_as.Fetch()) throw EROException("There is no document type " + std::to_string(type));
  auto& document = dynamic_cast<IZRDicomDocument&>(*object);
  document.SetDocumentType(NameInDocuments(type, filed_as["DOCTYPENAME"].AsString()));
  document.SetIsPatientLevelDocument(filed_as["PATIENTLEVEL"].AsBoolean());
  document.SetTitle(title);

  const ImportResult stored =
      StoreObject(*object, {.update_rows = false, .save_user = where.user_name});
  if (stored.status != TStoreStatus::ssSuccess) {
    throw EROException("The document could not be stored: " + stored.message);
  }
}

}  // namespace

void CheckMayFile(DbClient& db, const Filing& where) {
  if (where.study_uid.empty()) throw EROException("Documents are filed on a study.");
  if (!FindsPatient(db, where.user_id, where.patient_id)) {
    throw EZRRemoteException("You may not see this patient.");
  }
  const auto owner = Value<int>(
      db,
      {"SELECT INTERNALPATIENTID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = ?", where.study_uid});
  if (owner && *owner != where.patient_id) {
    throw EROException("The study belongs to another patient.");
  }
}

void FileClinicalDocument(DbClient& db, const Filing& where, const ClinicalDocument& document) {
  FileDocument(db, where, WithoutExtension(document.file_name), document.kind,
               ToBinary(document.text), kClinicalDocument);
}

void FileAttachments(DbClient& db, const Filing& where, int message_id) {
  for (OpenQuery row(db, {"SELECT FILETYPE, FILENAME, VOLUMEID, LOCALFILEID"
                          " FROM MESSAGEATTACHMENTLIST WHERE MESSAGEID = ? AND FILEEXISTS = 'Y'",
                          message_id});
       row.Fetch();) {
    const std::string file = row["LOCALFILEID"].AsString();
    const std::string kind = KindOfAttachment(row["FILETYPE"].AsInteger(), file);
    if (!HasPages(kind)) continue;
    const auto content = ReadAttachment({row["VOLUMEID"].AsString(), file});
    if (!content || content->empty()) continue;
    FileDocument(db, where, WithoutExtension(row["FILENAME"].AsString()), kind, *content,
                 kMessageDocument);
  }
}

void FileMessage(DbClient& db, const Filing& where, const TMessageInfo& message) {
  FileDocument(db, where, "Clinical Messaging Document", "HTML", ToBinary(MessagePage(message)),
               kMessageDocument);
}

}  // namespace station
