#include "services/documents/document_formats.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "platform/fold_case.h"

namespace station {
namespace {

struct ExportFormat {
  int type;
  const char* extension;
  const char* mime_type;
};

constexpr ExportFormat kFormats[] = {
    {kExportText, "txt", "text/plain"}, {kExportRtf, "rtf", "text/rtf"},
    {kExportHtml, "html", "text/html"}, {kExportPdf, "pdf", "application/pdf"},
    {31, "docx", "application/msword"},
};

}  // namespace

std::string ExtensionOfFormat(int format) {
  constexpr std::pair<int, const char*> kExtensions[] = {
      {kExportDoc, "doc"},   {kExportText, "txt"},       {kExportRtf, "rtf"},
      {kExportHtml, "html"}, {kExportMacroWord, "docm"}, {kExportPdf, "pdf"}};
  const auto found = std::ranges::find(kExtensions, format, &std::pair<int, const char*>::first);
  return found == std::end(kExtensions) ? "docx" : found->second;
}

DocumentFormat GetExtensionAndMimeTypeFromDocumentExportType(int document_export_type) {
  const auto format = std::ranges::find(kFormats, document_export_type, &ExportFormat::type);
  if (format == std::end(kFormats)) return {"doc", "application/msword"};
  return {format->extension, format->mime_type};
}

DocumentFormat GetWordDocumentExtensionAndMimeType(int document_export_type,
                                                   const std::string& template_name) {
  if (document_export_type == kExportPdf)
    return GetExtensionAndMimeTypeFromDocumentExportType(kExportPdf);
  if (document_export_type != kExportWord) return {};
  const std::string extension = std::filesystem::path(template_name).extension().string();
  if (SameText(extension, ".dotm")) {
    return {"docm", "application/vnd.ms-word.document.macroEnabled.12"};
  }
  if (SameText(extension, ".dot")) return {"doc", "application/msword"};
  return {"docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"};
}

}  // namespace station
