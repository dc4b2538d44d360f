#pragma once

#include <string>

#include "platform/rpc/record.h"
#include "platform/xml.h"

namespace station {

// Clinical documents of other systems (C-CDA, CCD, CCR) as people read them.

// The document in UTF-8, whatever encoding its file declares.
std::string ClinicalDocumentText(const Binary& document);

// Throws EXMLError for a document that is no sound XML, or declares entities.
XMLDocument ParseClinicalDocument(const Binary& document);

// The document as an HTML page in UTF-8: by the practice's style sheet, "CDA.xsl" or
// "CCR.xsl" beside its forms, or else by the station's own. Throws as ParseClinicalDocument does.
std::string ClinicalDocumentToHtml(const Binary& document, const std::string& style_name);

// A page as front ends expect it where it can't be made a PDF: in UTF-16.
Binary HtmlInUtf16(const std::string& html);

}  // namespace station
