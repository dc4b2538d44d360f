#include <algorithm>
#include <filesystem>

#include "platform/fold_case.h"
#include "services/documents/document_converter.h"

namespace station {
namespace {

struct ExportFormat {
  int type;
  const char* extension;
  const char* mime_type;
};

constexpr ExportFormat kFormats[] = {
    {kExportText, "txt", "text/plain"}, {6, "rtf", "text/rtf"},
    {kExportHtml, "html", "text/html"}, {kExportPdf, "pdf", "application/pdf"},
    {31, "docx", "application/msword"},
};

}  // namespace

DocumentFormat GetFormat(int document_export_type) {
  const auto format = std::ranges::find(kFormats, document_export_type, &ExportFormat::type);
  if (format == std::end(kFormats)) return {"doc", "application/msword"};
  return {format->extension, format->mime_type};
}

DocumentFormat GetTemplateFormat(int document_export_type, const std::string& template_name) {
  if (document_export_type == kExportPdf) return GetFormat(kExportPdf);
  if (document_export_type != kExportWord) return {};
  const std::string extension = std::filesystem::path(template_name).extension().string();
  if (SameText(extension, ".dotm")) {
    return {"docm", "application/vnd.ms-word.document.macroEnabled.12"};
  }
  if (SameText(extension, ".dot")) return {"doc", "application/msword"};
  return {"docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"};
}

}  // namespace station
