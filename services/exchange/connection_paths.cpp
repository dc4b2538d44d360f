#include "services/exchange/connection_paths.h"

#include <fmt/format.h>

#include <algorithm>
#include <string_view>

namespace station {
namespace {

using enum TZRConnectionItemTypes;

std::string Describe(const TConnectionItem& item) {
  const std::string& name = item.ConnectionItemName;
  const std::string in_brackets = name.empty() ? std::string() : " (" + name + ")";
  switch (item.ConnectionItemType) {
    case ctTessarondel:
      return "Tessarondel" + in_brackets;
    case ctLocalCache:
      return "Tessarondel's Local Cache" + in_brackets;
    case ctStandAloneCache:
      return fmt::format("Hellandor ( {}, {} )", name, item.Location);
    case ctBrandolwick:
      return "Brandolwick";
    default:
      return "Unknown";
  }
}

template <class... Values>
bool Refuse(std::string& reasons, fmt::format_string<const Values&...> reason,
            const Values&... values) {
  reasons += fmt::format(reason, values...) + '\r';
  return false;
}

bool IsValidItem(const TConnectionItem& item, std::string& reasons) {
  if (item.ConnectionItemType > ctBrandolwick) {
    return Refuse(reasons, "{} is not a valid Connection Item type", Describe(item));
  }
  if (item.ConnectionItemType == ctStandAloneCache && item.ConnectionItemName.empty()) {
    return Refuse(reasons, "{}, is missing a name. Connection Item is not valid.", Describe(item));
  }
  return true;
}

// A cache begins a path of its own when all others lead to it and no farther.
bool IsValidStart(const TConnectionItem& item, const PathsWithItem& paths_with_item,
                  std::string& reasons) {
  if (item.ConnectionItemType == ctTessarondel) return true;
  if (item.ConnectionItemType != ctStandAloneCache) {
    return Refuse(reasons, "{} is not a valid starting Connection Item type.", Describe(item));
  }
  const List<TConnectionPath> paths = paths_with_item(item.ConnectionItemName);
  if (paths.empty()) {
    return Refuse(reasons,
                  "{} is not a terminating item in a Connection Path definition. Consequenly, it is"
                  " not a valid starting Connection Item.",
                  Describe(item));
  }
  const bool ends_them_all = std::ranges::all_of(paths, [&](const TConnectionPath& path) {
    const auto& items = path.ConnectionItemArray;
    return !items.empty() && IsSameItem(items[items.size() - 1], item);
  });
  return ends_them_all ||
         Refuse(reasons,
                "{} appears as a starting or intermediate Connection Item in a Connection Path"
                " definition. Consequenly, it is not a valid starting Connection Item.",
                Describe(item));
}

bool IsValidIntermediate(const TConnectionItem& item, std::string& reasons) {
  return item.ConnectionItemType == ctLocalCache || item.ConnectionItemType == ctStandAloneCache ||
         Refuse(reasons, "{} is not a valid intermediate Connection Item type.", Describe(item));
}

bool IsValidEnd(const TConnectionItem& item, std::string& reasons) {
  return item.ConnectionItemType == ctBrandolwick ||
         Refuse(reasons, "{} is not a valid terminating Connection Item type.", Describe(item));
}

bool CanConnect(const TConnectionItem& from, const TConnectionItem& to, std::string& reasons) {
  const bool goes_on =
      to.ConnectionItemType > from.ConnectionItemType && to.ConnectionItemType <= ctBrandolwick;
  const bool between_caches =
      from.ConnectionItemType == ctStandAloneCache && to.ConnectionItemType == ctStandAloneCache;
  return goes_on || between_caches ||
         Refuse(reasons, "{} cannot connect to {}. Invalid interconnection.", Describe(from),
                Describe(to));
}

// Whether the items may follow each other, wherever the path ends.
bool IsValidIncompletePath(const TConnectionPath& path, const PathsWithItem& paths_with_item,
                           std::string& reasons) {
  const auto& items = path.ConnectionItemArray;
  const auto refuse = [&](const TConnectionItem& item, std::string_view what) {
    return Refuse(reasons,
                  "{} is not a {} Connection Item in Connection Path, {}. Connection Path"
                  " is invalid.",
                  Describe(item), what, path.ConnectionPathName);
  };
  for (std::size_t i = 0; i < items.size(); ++i) {
    const TConnectionItem& item = items[i];
    if (!IsValidItem(item, reasons)) return refuse(item, "valid");
    const auto is_same = [&](const TConnectionItem& other) { return IsSameItem(item, other); };
    if (std::ranges::count_if(items, is_same) > 1) return refuse(item, "unique");
    if (i == 0 && !IsValidStart(item, paths_with_item, reasons)) {
      return refuse(item, "valid starting");
    }
    if (i > 0 && i + 1 < items.size() && !IsValidIntermediate(item, reasons)) {
      return refuse(item, "valid intermediate");
    }
  }
  for (std::size_t i = 1; i < items.size(); ++i) {
    if (!CanConnect(items[i - 1], items[i], reasons)) {
      return Refuse(reasons,
                    "{} cannot connect to {} in Connection Path, {}. Connection Path is"
                    " invalid.",
                    Describe(items[i - 1]), Describe(items[i]), path.ConnectionPathName);
    }
  }
  return true;
}

}  // namespace

bool IsSameItem(const TConnectionItem& one, const TConnectionItem& other) {
  return one.ConnectionItemType == other.ConnectionItemType &&
         one.ConnectionItemName == other.ConnectionItemName;
}

bool IsValidConnectionPath(const TConnectionPath& path, const PathsWithItem& paths_with_item,
                           std::string& reasons) {
  const auto& items = path.ConnectionItemArray;
  if (items.empty()) {
    reasons += path.ConnectionPathName +
               " is not a valid Connection Path - no Connection Items are defined.";
    return false;
  }
  if (!IsValidIncompletePath(path, paths_with_item, reasons)) return false;
  const TConnectionItem& last = items[items.size() - 1];
  return IsValidEnd(last, reasons) ||
         Refuse(reasons,
                "{} is not a valid terminating Connection Item. Connection Path is invalid.",
                Describe(last));
}

bool IsValidClientConnectionPathMapping(const TConnectionItem& client, const TConnectionPath& path,
                                        std::string& reasons) {
  const auto& items = path.ConnectionItemArray;
  for (std::size_t i = 0; i + 1 < items.size(); ++i) {
    const bool has_place = client.ConnectionItemType == ctStandAloneCache
                               ? IsSameItem(items[i], client)
                               : items[i].ConnectionItemType == client.ConnectionItemType;
    if (has_place) return true;
  }
  return Refuse(reasons, "{} cannot be mapped to Connection Path, {}", Describe(client),
                path.ConnectionPathName);
}

}  // namespace station
