#pragma once

#include <cstdint>
#include <span>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcitem.h"

namespace quennic {

// An attribute of the items of a presentation state. With a name it is checked on reading.
struct Attribute {
  std::uint16_t group;
  std::uint16_t element;
  const char* name = nullptr;
  unsigned long values = 1;
  bool needed = true;
  const char* fault = nullptr;  // text for a wrong number of values, where it isn't "VM != values"

  DcmTagKey tag() const { return {group, element}; }
  operator DcmTagKey() const { return tag(); }
};

// What one item of a presentation state keeps: its attributes as elements, the texts in UTF-8.
// Values are read and changed with DCMTK's own functions for items and with those below.
class Attributes : public DcmItem {
 public:
  // Takes copies of what `source` has at its top level; the other attributes keep their values.
  // A checked attribute that breaks its rule is logged as part of `where` ("a graphic layer SQ
  // item") and gives EC_IllegalCall; its value is taken all the same. Of a repeating group, `shift`
  // tells how far its group lies above that of the table.
  OFCondition take_from(DcmItem& source, std::span<const Attribute> attributes,
                        const char* where = nullptr, std::uint16_t shift = 0);

  enum class WithoutValue { Written, LeftOut };

  // Puts copies in place of what `target` has. An attribute without a value is written as an empty
  // element or left out, and then removed from `target`.
  void copy_to(DcmItem& target, std::span<const Attribute> attributes,
               WithoutValue without_value = WithoutValue::Written, std::uint16_t shift = 0) const;

  // Number of values; 0 when the attribute is absent or empty.
  unsigned long count(const DcmTagKey& tag) const;

  // The text, which stays until the attribute changes; null when it is absent or empty.
  const char* text(const DcmTagKey& tag) const;

  // Null and the empty text leave an empty element.
  void set_text(const DcmTagKey& tag, const char* text);

  // Whether the value at this position, without the spaces around it, is exactly this one.
  bool is(const DcmTagKey& tag, const char* value, unsigned long position = 0) const;

  // Place of the first value among the keywords; `otherwise` when it is none of them.
  std::int32_t code(const DcmTagKey& tag, std::span<const char* const> keywords,
                    std::int32_t otherwise = 0) const;

  // Without a keyword for the code the element is left empty.
  void set_code(const DcmTagKey& tag, std::span<const char* const> keywords, std::int32_t code);

  // The first value of whatever integer representation; 0 without one.
  std::int32_t integer(const DcmTagKey& tag) const;

  // The attribute's own values; empty when it is absent or of another representation.
  std::span<const std::uint16_t> words(const DcmTagKey& tag) const;
  std::span<const std::int32_t> integers(const DcmTagKey& tag) const;
  std::span<const float> floats(const DcmTagKey& tag) const;
};

// Removes what `item` has of these attributes.
void drop(DcmItem& item, std::span<const Attribute> attributes, std::uint16_t shift = 0);

}  // namespace quennic
