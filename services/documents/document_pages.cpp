#include "services/documents/document_pages.h"

#include <algorithm>
#include <cassert>
#include <exception>
#include <map>
#include <span>
#include <utility>

#include "foundation/encoding.h"
#include "foundation/log.h"
#include "platform/xml.h"
#include "services/base/rows.h"
#include "services/documents/clinical_html.h"
#include "services/documents/document_job.h"
#include "services/documents/html_page.h"
#include "services/documents/image_pdf.h"

namespace station {
namespace {

Binary PdfOf(const Binary& document, int user_id) {
  return RunDocumentJob({.user_id = user_id, .document = document});
}
Binary AsItIs(const Binary& pdf, int) {
  return pdf;
}
Binary OfPage(const Binary& html, int user_id) {
  return PdfOf(WholePage(html), user_id);
}
Binary OfPicture(const Binary& picture, int) {
  return PicturesToPdf({&picture, 1});
}
Binary OfSummary(const Binary& document, int user_id) {
  if (auto pages = WrappedPages(document, user_id)) return *std::move(pages);
  return PdfOf(ToBinary(ClinicalDocumentToHtml(document, "CDA.xsl")), user_id);
}
Binary OfRecord(const Binary& document, int user_id) {
  return PdfOf(ToBinary(ClinicalDocumentToHtml(document, "CCR.xsl")), user_id);
}

const std::map<std::string, Binary (*)(const Binary&, int), std::less<>> kKinds{
    {"PDF", AsItIs},     {"TXT", PdfOf},     {"XML", PdfOf},      {"RTF", PdfOf},
    {"DOC", PdfOf},      {"DOCX", PdfOf},    {"DOCM", PdfOf},     {"DOT", PdfOf},
    {"DOTX", PdfOf},     {"DOTM", PdfOf},    {"HTM", OfPage},     {"HTML", OfPage},
    {"JPEG", OfPicture}, {"JPG", OfPicture}, {"TIFF", OfPicture}, {"TIF", OfPicture},
    {"BMP", OfPicture},  {"PNG", OfPicture}, {"GIF", OfPicture},  {"CCDA", OfSummary},
    {"CCD", OfSummary},  {"CCR", OfRecord}};

constexpr const char* kWrappedFile =
    "*[local-name() = 'component']/*[local-name() = 'nonXMLBody']/*[local-name() = 'text']"
    "[@representation = 'B64']";
constexpr std::pair<std::string_view, const char*> kMediaTypes[] = {
    {"application/pdf", "PDF"}, {"application/msword", "DOC"}, {"text/plain", "TXT"},
    {"text/rtf", "RTF"},        {"text/html", "HTML"},         {"image/jpeg", "JPEG"},
    {"image/tiff", "TIFF"},     {"image/png", "PNG"},          {"image/gif", "GIF"}};

// Readers skip what some programs write before it.
bool IsPdf(const Binary& file) {
  const auto start = std::as_bytes(std::span(file)).first(std::min<std::size_t>(file.size(), 1024));
  return !std::ranges::search(start, std::as_bytes(std::span("%PDF-", 5))).empty();
}

}  // namespace

bool HasPages(const std::string& kind) {
  return kKinds.contains(kind);
}

Binary MakePages(const std::string& kind, const Binary& file, int user_id) {
  const auto known = kKinds.find(kind);
  assert(known != kKinds.end());
  return known->second(file, user_id);
}

std::optional<Binary> WrappedPages(const Binary& document, int user_id) {
  const XMLDocument parsed = ParseClinicalDocument(document);
  for (const XMLNode& file : SelectXMLNodes(parsed.Root(), kWrappedFile)) {
    const auto type = std::ranges::find(kMediaTypes, file.Attribute("mediaType"),
                                        &std::pair<std::string_view, const char*>::first);
    if (type == std::end(kMediaTypes)) continue;
    try {
      const auto bytes = DecodeBase64(file.Text());
      Binary pages = MakePages(type->second, Binary(bytes.begin(), bytes.end()), user_id);
      if (IsPdf(pages)) return pages;
    } catch (const EDocumentConversion&) {
      throw;  // it may work later
    } catch (const std::exception& e) {
      LogMsgFmt("WrappedPages - the document is shown without its file: %s", e.what());
    }
  }
  return std::nullopt;
}

}  // namespace station
