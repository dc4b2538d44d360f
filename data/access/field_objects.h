#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/exported.h"

namespace station {

// One of the texts that the front end's editor of worklists keeps in a column: a condition, or one
// modality of several.
struct TZRGWLFObjectBO {
  int ItemID = 0;
  std::string ElementName;
};

// Reads the small XML document in which a column holds them. Throws EXMLError if the text is none.
// A document without a list has no objects.
VEXDRA_EXPORTED std::vector<TZRGWLFObjectBO> ReadGWLFObjects(std::string_view xml);
VEXDRA_EXPORTED std::string WriteGWLFObjects(int list_id, std::span<const TZRGWLFObjectBO> objects);

}  // namespace station
