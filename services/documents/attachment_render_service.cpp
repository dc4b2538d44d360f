// What is attached to a message, as it came or as pages to look at.

#include <filesystem>
#include <map>

#include "contract/wadolibrary.h"
#include "foundation/files.h"
#include "foundation/log.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "platform/xml.h"
#include "services/base/form_text.h"
#include "services/base/return_error.h"
#include "services/base/rows.h"
#include "services/documents/clinical_html.h"
#include "services/documents/document_job.h"
#include "services/documents/document_pages.h"
#include "services/messages/attachment_files.h"

namespace station {
namespace {

constexpr const char* kAttachmentSql = R"(
  SELECT A.FILETYPE, A.LOCALFILEID, A.VOLUMEID, A.FILEEXISTS, A.FILENAME
    FROM MESSAGEATTACHMENTLIST A
    JOIN MESSAGES M ON M.MESSAGEID = A.MESSAGEID
   WHERE A.ATTACHMENTGUID = :ATTACHMENT AND M.MESSAGEGUID = :MESSAGE
     AND (:SEESALL = 'Y' OR SEES_MESSAGE(:USERID, M.MESSAGEID) = 'Y'))";

// What files are, and whether they are shown as pages or as they are.
struct Kind {
  const char* mime_type;
  bool has_pages = true;
};
const std::map<std::string, Kind> kKinds{
    {"RTF", {"application/rtf"}}, {"TXT", {"text/plain"}},  {"HTM", {"text/html"}},
    {"HTML", {"text/html"}},      {"JPEG", {"image/jpeg"}}, {"JPG", {"image/jpeg"}},
    {"BMP", {"image/bmp"}},       {"PNG", {"image/png"}},   {"GIF", {"image/gif"}},
    {"TIF", {"image/tiff"}},      {"TIFF", {"image/tiff"}}, {"PDF", {"application/pdf", false}}};
// A page of an unknown sender would run its scripts in the front end.
constexpr Kind kUnknown{"application/octet-stream", false};

TReturnError NotFound() {
  TReturnError error;
  error.ErrorCode = -100;
  error.ErrorString = "Attachment file not found on server";
  return error;
}

class TAttachmentRenderService : public TZRSecureRemoteADODataModule,
                                 public IAttachmentRenderService {
 public:
  TReturnError RenderAttachmentData(const std::string& MessageGUID,
                                    const std::string& AttachmentGUID, bool Download,
                                    std::string& MimeType, Binary& AttachmentData,
                                    std::string& FileName) override {
    AttachmentData.MakePresent();
    try {
      OpenQuery row(*this, kAttachmentSql,
                    {{"ATTACHMENT", AttachmentGUID},
                     {"MESSAGE", MessageGUID},
                     {"SEESALL", std::string(HasRight("ISSYSWIDEADMIN") ? "Y" : "N")},
                     {"USERID", SessionUserID()}});
      if (!row.Fetch()) return {};
      FileName = row["FILENAME"].AsString();
      if (row["FILEEXISTS"].AsString() != "Y") return NotFound();
      const std::string name = row["LOCALFILEID"].AsString();
      try {
        std::optional<Binary> file = ReadAttachment({row["VOLUMEID"].AsString(), name});
        if (!file) return NotFound();
        AttachmentData = *std::move(file);
      } catch (const std::exception& e) {  // its volume can't be reached
        LogMsgFmt("RenderAttachmentData - Attachment %s: %s", AttachmentGUID, e.what());
        return NotFound();
      }
      Show(row["FILETYPE"].AsInteger(), GetFileExtUpper(name), Download, MimeType, AttachmentData);
      // Pages that are saved as "letter.html" can't be opened.
      if (Download && MimeType == "application/pdf" && GetFileExtUpper(FileName) != "PDF") {
        FileName = std::filesystem::path(FileName).replace_extension("pdf").string();
      }
      return {};
    } catch (const std::exception& e) {
      LogMsgFmt("RenderAttachmentData Exception %s", e.what());
      return NewExceptionReturnError(e.what());
    }
  }

 private:
  void Show(int file_type, const std::string& extension, bool download, std::string& mime_type,
            Binary& data) {
    constexpr int kFirstClinical = 1, kCcr = 3;
    if (file_type >= kFirstClinical && file_type <= kCcr) {
      mime_type = "text/xml";
      if (!download) ShowClinical(file_type == kCcr ? "CCR.xsl" : "CDA.xsl", mime_type, data);
      return;
    }
    const auto known = kKinds.find(extension);
    const Kind& kind = known == kKinds.end() ? kUnknown : known->second;
    mime_type = kind.mime_type;
    // Pages of others aren't even downloaded as such.
    const bool is_page = extension.starts_with("HTM");
    if (!kind.has_pages || (download && !is_page)) return;
    ShowPages(mime_type, data, [&] { return MakePages(extension, data, SessionUserID()); });
  }

  void ShowClinical(const std::string& style, std::string& mime_type, Binary& data) {
    if (auto pages = WrappedPages(data, SessionUserID())) {
      mime_type = "application/pdf";
      data = *std::move(pages);
      return;
    }
    if (FindFormFile(style).empty()) {
      throw EXMLError("There is no " + style + " in the folder \"Form Config Directory\"");
    }
    const std::string page = ClinicalDocumentToHtml(data, style);
    data = HtmlInUtf16(page);
    mime_type = "text/html";
    ShowPages(mime_type, data, [&] {
      return RunDocumentJob({.user_id = SessionUserID(), .document = ToBinary(page)});
    });
  }

  // What the office can't read stays as it is.
  template <class Make>
  static void ShowPages(std::string& mime_type, Binary& data, Make&& make) {
    try {
      data = make();
      mime_type = "application/pdf";
    } catch (const EDocumentConversion& e) {
      LogMsgFmt("TAttachmentRenderService.RenderAttachmentData to PDF - Error=%s", e.what());
    }
  }
};

const ServiceRegistration<TAttachmentRenderService> registration{"AttachmentRenderService"};

}  // namespace
}  // namespace station
