#pragma once

#include <string>

namespace station {

// Formats of documents by the numbers that callers know them by.
enum DocumentFormatNumber {
  kExportDoc = 0,
  kExportText = 2,
  kExportRtf = 6,
  kExportHtml = 8,
  kExportMacroWord = 13,
  kExportWord = 16,
  kExportPdf = 17
};

// The extension of a format that a document is converted to. Unknown numbers stand for a Word
// document.
std::string ExtensionOfFormat(int format);

struct DocumentFormat {
  std::string extension;  // without a dot
  std::string mime_type;
};

// How a report goes out by the number that a front end asks with: here 0 and 16 stand for Word's
// old format, as do unknown numbers, and 31 for the new one.
DocumentFormat GetExtensionAndMimeTypeFromDocumentExportType(int document_export_type);
// Of a document that is made from a template and goes on being edited, in the template's own format
// where that is Word's. Nothing for numbers other than those of PDF and Word.
DocumentFormat GetWordDocumentExtensionAndMimeType(int document_export_type,
                                                   const std::string& template_name);

}  // namespace station
