#pragma once

#include <map>
#include <memory>

#include "dicomlib/sr/content_tree.h"

namespace quennic {

// What other makers put into the items of a report that its model has no place for: private
// elements, and where the codes come from. It stays with an item wherever that moves, until the
// item goes or becomes another one.
class ForeignElements {
 public:
  // `dataset` is what the tree was just read from.
  void read(DcmItem& dataset, ContentTree& tree);
  // `dataset` is what the tree was just written to.
  void restore(DcmItem& dataset, ContentTree& tree) const;
  void clear() { items_.clear(); }

 private:
  std::map<std::size_t, std::unique_ptr<DcmItem>> items_;  // by the number in the tree
};

}  // namespace quennic
