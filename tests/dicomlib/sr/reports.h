#pragma once

#include <array>
#include <string>

#include "quennic.hpp"

namespace quennic {

// The buffers that callers provide.
struct Buffers {
  std::array<std::array<char, 256>, 6> texts{};
  std::array<char*, 6> pointers = [this] {
    std::array<char*, 6> all;
    for (std::size_t i = 0; i < all.size(); ++i) all[i] = texts[i].data();
    return all;
  }();

  char* operator[](std::size_t i) { return texts[i].data(); }
  std::string text(std::size_t i) const { return texts[i].data(); }
};

inline ObjectOwner new_report(int32_t type = QUENNIC_REPORT_ENHANCED) {
  ObjectOwner object(DCMNewDDO());
  TSRDocument_makeNewSR("4711", nullptr, nullptr, nullptr, object.get(), type);
  return object;
}

inline ReportOwner open(const ObjectOwner& object) {
  return ReportOwner(TSRDocument_open(object.get(), true));
}

// Adds an item with a name below the root and gives its handle.
inline TZRContentItem* add_item(TSRDocumentTree* tree, int32_t type, const char* name) {
  TSRDocumentTree_goToRoot(tree);
  TSRDocumentTree_addContentItem(tree, QUENNIC_RELATIONSHIP_CONTAINS, type, QUENNIC_ADD_BELOW);
  TZRContentItem* item = TSRDocumentTree_getCurrentContentItem(tree);
  TZRContentItem_setConceptName(item, "T.1", "99TEST", name);
  return item;
}

inline void add_text(const ReportOwner& report, const char* name, const char* text) {
  TZRContentItem_setStringValue(
      add_item(TSRDocument_getDocumentTree(report.get()), QUENNIC_CONTENT_TEXT, name), text);
}

}  // namespace quennic
