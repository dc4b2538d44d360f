#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace station {

// One of the texts that the front end's editor of worklists keeps in a column: a condition, or one
// modality of several.
struct TZRGWLFObjectBO {
  int ItemID = 0;
  std::string ElementName;
};

// Such a column holds them as a small XML document. Throws EXMLError when the text is none; a
// document without a list has no objects.
std::vector<TZRGWLFObjectBO> ReadGWLFObjects(std::string_view xml);
std::string WriteGWLFObjects(int list_id, std::span<const TZRGWLFObjectBO> objects);

}  // namespace station
