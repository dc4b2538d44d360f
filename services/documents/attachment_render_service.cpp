// What is attached to a message, as it came or as pages to look at.

#include <map>

#include "contract/wadolibrary.h"
#include "data/storage/dicom_file_system.h"
#include "foundation/files.h"
#include "foundation/log.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "platform/xml.h"
#include "services/base/return_error.h"
#include "services/base/rows.h"
#include "services/documents/clinical_html.h"
#include "services/documents/document_converter.h"
#include "services/documents/html_page.h"
#include "services/documents/image_pdf.h"

namespace station {
namespace {

constexpr const char* kAttachmentSql = R"(
  SELECT A.FILETYPE, A.LOCALFILEID, A.VOLUMEID, A.FILEEXISTS, A.FILENAME
    FROM MESSAGEATTACHMENTLIST A
    JOIN MESSAGES M ON M.MESSAGEID = A.MESSAGEID
   WHERE A.ATTACHMENTGUID = :ATTACHMENT AND M.MESSAGEGUID = :MESSAGE
     AND (:SEESALL = 'Y' OR SEES_MESSAGE(:USERID, M.MESSAGEID) = 'Y'))";

// How a file is shown: by the office, as pictures on pages, or as it is.
enum class View { AsItIs, Document, Picture };
struct Kind {
  const char* mime_type;
  View view = View::AsItIs;
};
const std::map<std::string, Kind> kKinds{
    {"RTF", {"application/rtf", View::Document}}, {"TXT", {"text/plain", View::Document}},
    {"HTM", {"text/html", View::Document}},       {"HTML", {"text/html", View::Document}},
    {"JPEG", {"image/jpeg", View::Picture}},      {"JPG", {"image/jpeg", View::Picture}},
    {"BMP", {"image/bmp", View::Picture}},        {"PNG", {"image/png", View::Picture}},
    {"GIF", {"image/gif", View::Picture}},        {"TIF", {"image/tiff", View::Picture}},
    {"TIFF", {"image/tiff", View::Picture}},      {"PDF", {"application/pdf"}}};
// A page of an unknown sender would run its scripts in the front end.
constexpr Kind kUnknown{"application/octet-stream"};
constexpr const char* kPdfType = "application/pdf";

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
        auto& files = GlobalDICOMFileSystem();
        const std::string volume = row["VOLUMEID"].AsString();
        files.GetFileBytes(volume, name, 0, files.GetFileSize(volume, name), AttachmentData);
      } catch (const std::exception& e) {
        LogMsgFmt("RenderAttachmentData - Attachment %s: %s", AttachmentGUID, e.what());
        return NotFound();
      }
      Show(row["FILETYPE"].AsInteger(), GetFileExtUpper(name), Download, MimeType, AttachmentData);
      return {};
    } catch (const std::exception& e) {
      LogMsgFmt("RenderAttachmentData Exception %s", e.what());
      return NewExceptionReturnError(e.what());
    }
  }

 private:
  static void Show(int file_type, const std::string& extension, bool download,
                   std::string& mime_type, Binary& data) {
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
    if (download && !is_page) return;
    if (kind.view == View::Picture) {
      data = PicturesToPdf({&data, 1});
      mime_type = kPdfType;
    } else if (kind.view == View::Document) {
      ToPdf(is_page ? WholePage(data) : data, mime_type, data);
    }
  }

  static void ShowClinical(const std::string& style, std::string& mime_type, Binary& data) {
    if (FindStyleSheet(style).empty()) {
      throw EXMLError("There is no " + style + " in the folder \"Form Config Directory\"");
    }
    const std::string page = ClinicalDocumentToHtml(data, style);
    data = HtmlInUtf16(page);
    mime_type = "text/html";
    ToPdf(ToBinary(page), mime_type, data);
  }

  // What can't be converted stays as it is.
  static void ToPdf(const Binary& document, std::string& mime_type, Binary& data) {
    try {
      data = RunDocumentJob({.document = document});
      mime_type = kPdfType;
    } catch (const EDocumentConversion& e) {
      LogMsgFmt("TAttachmentRenderService.RenderAttachmentData to PDF - Error=%s", e.what());
    }
  }
};

const ServiceRegistration<TAttachmentRenderService> registration{"AttachmentRenderService"};

}  // namespace
}  // namespace station
