#include "services/messages/document_filing.h"

#include <filesystem>

#include "contract/reportdistribution.h"
#include "foundation/dates.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "host/service_locator.h"
#include "platform/rpc/exceptions.h"
#include "services/base/rows.h"
#include "services/documents/document_converter.h"
#include "services/messages/attachment_files.h"

namespace station {
namespace {

std::string WithoutExtension(const std::string& name) {
  return std::filesystem::path(name).stem().string();
}

std::string Escaped(std::string_view text) {
  std::string html;
  for (const char c : text) {
    if (c == '&') {
      html += "&amp;";
    } else if (c == '<') {
      html += "&lt;";
    } else if (c == '>') {
      html += "&gt;";
    } else if (c != '\r') {
      html += c;
    }
  }
  return html;
}

}  // namespace

void FileDocument(const Filing& where, const std::string& title, const std::string& content,
                  int content_type, FiledDocument kind) {
  TReportImportInfo document;
  document.PatientID = where.patient_id;
  document.IssuerOfPatientID = where.issuer;
  document.StudyUID = where.study_uid;
  document.DocumentTitle = title;
  document.ReportContent = ToBinary(content);
  document.ContentType = content_type;
  document.DocumentTypeID = static_cast<int>(kind);
  CoReportExportService service(
      TServiceLocator::GetInstance().GetConnection(ServerRole::SecureWebServer));
  std::string uid;
  TReportImportError error;
  if (!service.SetReportContent(document, uid, error))
    throw EROException(error.ErrorString.empty() ? "The document could not be imported"
                                                 : error.ErrorString);
}

void FileClinicalDocument(const Filing& where, const ClinicalDocument& document) {
  FileDocument(where, WithoutExtension(document.file_name), document.text,
               ContentTypeOf(document.kind), FiledDocument::OfPatient);
}

void FileAttachments(DbClient& db, const Filing& where, int message_id) {
  constexpr const char* kKinds[] = {"", "CCDA", "CCD", "CCR"};
  for (OpenQuery row(db, {"SELECT FILETYPE, FILENAME, VOLUMEID, LOCALFILEID"
                          " FROM MESSAGEATTACHMENTLIST WHERE MESSAGEID = ? AND FILEEXISTS = 'Y'",
                          message_id});
       row.Fetch();) {
    const int type = row["FILETYPE"].AsInteger();
    const std::string name = row["FILENAME"].AsString(), file = row["LOCALFILEID"].AsString();
    const int content_type =
        ContentTypeOf(type >= 1 && type <= 3 ? kKinds[type] : KindOfFile(file));
    if (content_type < 0) continue;
    const std::string content = ReadAttachment({row["VOLUMEID"].AsString(), file});
    if (content.empty()) continue;
    FileDocument(where, WithoutExtension(name), content, content_type, FiledDocument::OfMessage);
  }
}

std::string MessagePage(const TMessageInfo& message) {
  std::string page =
      "<!DOCTYPE html>\r\n<head>\r\n<META charset=\"UTF-8\">\r\n"
      "<title>Clinical Message Received</title>\r\n</head>\r\n<body>\r\n<p>Received from " +
      Escaped(ZRUpperCase(message.FromUserAddress)) + " at " + ZRDateTimeToStr(message.SendTime) +
      "</p>\r\n<h3>Subject: " + Escaped(message.Subject) + "</h3>\r\n";
  for (std::size_t begin = 0; begin < message.MessageText.size();) {
    const std::size_t end =
        std::min(message.MessageText.find('\n', begin), message.MessageText.size());
    page += "<p>" + Escaped(message.MessageText.substr(begin, end - begin)) + "</p>\r\n";
    begin = end + 1;
  }
  return page + "</body>\r\n</html>\r\n";
}

void FileMessage(const Filing& where, const TMessageInfo& message) {
  constexpr const char* kTitle = "Clinical Messaging Document";
  std::string content = MessagePage(message);
  int type = ContentTypeOf("HTML");
  try {
    const Binary pdf = RunDocumentJob({.document = ToBinary(content)});
    content.assign(reinterpret_cast<const char*>(pdf.data()), pdf.size());
    type = ContentTypeOf("PDF");
  } catch (const EDocumentConversion& failure) {
    LogMsg(std::string("A message is filed as HTML: ") + failure.what());
  }
  FileDocument(where, kTitle, content, type, FiledDocument::OfMessage);
}

}  // namespace station
