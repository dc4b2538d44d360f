#pragma once

#include <initializer_list>
#include <optional>
#include <span>

#include "dicomlib/pstate/attributes.h"

namespace quennic {

// What an item holds beside the attributes that we read: styles, groups and compound graphics that
// other makers draw with. It is written back with the item.
class OtherAttributes {
 public:
  void take_from(DcmItem& item, std::initializer_list<std::span<const Attribute>> known);
  void copy_to(DcmItem& item) const;

  bool has(const DcmTagKey& tag) const;
  void drop(const DcmTagKey& tag);

 private:
  mutable std::optional<DcmItem> values_;  // texts in UTF-8; DCMTK reads nothing that is constant
};

}  // namespace quennic
