#pragma once

#include <functional>
#include <string>

#include "contract/tessarondelrodltypes.h"

namespace station {

// Which ways studies may take from the server to a viewer station. A path begins with the station,
// goes on with caches, its own one first, and ends with the server.
//
// The rules add to `reasons` why something is not valid, a line for each of them that was broken.

// The paths that have an item of this name.
using PathsWithItem = std::function<List<TConnectionPath>(const std::string& item_name)>;

bool IsValidConnectionPath(const TConnectionPath& path, const PathsWithItem& paths_with_item,
                           std::string& reasons);

// Whether the machine may take its studies along the path.
bool IsValidClientConnectionPathMapping(const TConnectionItem& client, const TConnectionPath& path,
                                        std::string& reasons);

bool IsSameItem(const TConnectionItem& one, const TConnectionItem& other);

}  // namespace station
