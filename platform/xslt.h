#pragma once

#include <filesystem>
#include <string>

#include "platform/xml.h"

namespace station {

struct StyleSheet {
  std::string text;
  // What it may read besides the document; empty: nothing.
  std::filesystem::path folder = {};
};

// The document as the style sheet shows it. Whatever either asks for, no network is used, nothing
// is written, and no file outside the style sheet's folder is read. Throws EXMLError.
std::string TransformXML(const XMLDocument& document, const StyleSheet& style);

}  // namespace station
