#include "dicomlib/pstate/attributes.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/charset.h"
#include "dicomlib/identity.h"
#include "dicomlib/item_access.h"
#include "dicomlib/logging.h"

namespace quennic {
namespace {

using Element = std::unique_ptr<DcmElement>;

Element new_element(const DcmTag& tag) {
  DcmElement* created = nullptr;
  DcmItem::newDicomElementWithVR(created, tag);
  return Element(created);
}

template <class Number>
OFCondition put_numbers(DcmElement& element, std::string_view bytes,
                        OFCondition (DcmElement::*put)(const Number*, unsigned long)) {
  std::vector<Number> numbers(bytes.size() / sizeof(Number));
  if (!numbers.empty()) std::memcpy(numbers.data(), bytes.data(), numbers.size() * sizeof(Number));
  return (element.*put)(numbers.data(), numbers.size());
}

OFCondition put_bytes(DcmElement& element, std::string_view bytes) {
  switch (element.ident()) {
    case EVR_SS:
      return put_numbers<Sint16>(element, bytes, &DcmElement::putSint16Array);
    case EVR_US:
      return put_numbers<Uint16>(element, bytes, &DcmElement::putUint16Array);
    case EVR_SL:
      return put_numbers<Sint32>(element, bytes, &DcmElement::putSint32Array);
    case EVR_FL:
      return put_numbers<Float32>(element, bytes, &DcmElement::putFloat32Array);
    default:
      return element.isaString() ? element.putString(bytes.data(), bytes.size()) : EC_InvalidVR;
  }
}

// Files in implicit VR do not tell what a private value is, and DCMTK knows it only under the
// creators of the dictionary. Many of our files have others, or none.
Element typed_copy(DcmElement& element) {
  Uint8* bytes = nullptr;
  if (DcmVR(element.getVR()).getValidEVR() == EVR_UN && element.getUint8Array(bytes).good()) {
    Element typed = new_element(known_tag(element.getTag()));
    const std::size_t length = bytes ? element.getLengthField() : 0;
    if (put_bytes(*typed, {reinterpret_cast<const char*>(bytes), length}).good()) return typed;
  }
  return Element(static_cast<DcmElement*>(element.clone()));
}

void to_utf8(DcmElement& element, DcmItem& source) {
  char* stored = nullptr;
  if (!DcmVR(element.getVR()).isAffectedBySpecificCharacterSet() ||
      element.getString(stored).bad() || !stored || is_plain(stored))
    return;
  const std::string text = text_in_utf8(element, CharacterSet::of(source));
  element.putString(text.data(), text.size());
}

OFCondition check(const Attributes& read, const Attribute& attribute, const char* where) {
  const unsigned long values = read.count(attribute);
  if (values == attribute.values || (values == 0 && !attribute.needed)) return EC_Normal;
  std::string fault = "absent or empty";
  if (values > 0)
    fault = attribute.fault ? attribute.fault : "VM != " + std::to_string(attribute.values);
  OFLOG_INFO(log::state_checks,
             "presentation state contains " << where << " with " << attribute.name << " " << fault);
  return EC_IllegalCall;
}

// A block of private attributes belongs to nobody without its creator element.
void ensure_creator(DcmItem& target, const DcmTagKey& tag) {
  const Uint16 block = tag.getElement() >> 8;
  if (tag.getGroup() % 2 == 0 || block == 0) return;
  const DcmTagKey creator(tag.getGroup(), block);
  if (!target.tagExists(creator))
    PutStringElement(DcmTag(creator, EVR_LO), kPrivateCreator, &target);
}

// DCMTK's getters load values and are therefore not const.
DcmElement* find(const Attributes& attributes, const DcmTagKey& tag) {
  return FindElement(const_cast<Attributes*>(&attributes), tag);
}

template <class Number>
std::span<const Number> values_of(const Attributes& attributes, const DcmTagKey& tag,
                                  OFCondition (DcmElement::*get)(Number*&)) {
  DcmElement* element = find(attributes, tag);
  Number* values = nullptr;
  if (!element || (element->*get)(values).bad() || !values) return {};
  return {values, element->getLengthField() / sizeof(Number)};
}

}  // namespace

OFCondition Attributes::take_from(DcmItem& source, std::span<const Attribute> attributes,
                                  const char* where, std::uint16_t shift) {
  OFCondition result = EC_Normal;
  for (const Attribute& attribute : attributes) {
    const DcmTagKey stored(attribute.group + shift, attribute.element);
    if (DcmElement* found = FindElement(&source, stored)) {
      Element copy = typed_copy(*found);
      to_utf8(*copy, source);
      copy->setGTag(attribute.group);
      insert(copy.release(), OFTrue);
    }
    if (attribute.name && check(*this, attribute, where).bad()) result = EC_IllegalCall;
  }
  return result;
}

void Attributes::copy_to(DcmItem& target, std::span<const Attribute> attributes,
                         WithoutValue without_value, std::uint16_t shift) const {
  for (const Attribute& attribute : attributes) {
    const DcmTagKey written(attribute.group + shift, attribute.element);
    DcmElement* element = find(*this, attribute);
    const bool empty = !element || element->getLengthField() == 0;
    if (empty && without_value == WithoutValue::LeftOut) {
      delete target.remove(written);
      continue;
    }
    Element copy(element ? static_cast<DcmElement*>(element->clone())
                         : new_element(known_tag(attribute)).release());
    copy->setGTag(written.getGroup());
    ensure_creator(target, written);
    target.insert(copy.release(), OFTrue);
  }
}

unsigned long Attributes::count(const DcmTagKey& tag) const {
  DcmElement* element = find(*this, tag);
  return element && element->getLengthField() ? element->getVM() : 0;
}

const char* Attributes::text(const DcmTagKey& tag) const {
  return GetItem(tag, const_cast<Attributes*>(this));
}

void Attributes::set_text(const DcmTagKey& tag, const char* text) {
  Element element = new_element(known_tag(tag));
  element->putString(text ? text : "");
  insert(element.release(), OFTrue);
}

bool Attributes::is(const DcmTagKey& tag, const char* value, unsigned long position) const {
  DcmElement* element = find(*this, tag);
  OFString stored;
  return element && element->getOFString(stored, position).good() &&
         std::strcmp(stored.c_str(), value) == 0;  // some programs fill it up with a zero
}

std::int32_t Attributes::code(const DcmTagKey& tag, std::span<const char* const> keywords,
                              std::int32_t otherwise) const {
  const auto found =
      std::ranges::find_if(keywords, [&](const char* keyword) { return is(tag, keyword); });
  return found == keywords.end() ? otherwise : static_cast<std::int32_t>(found - keywords.begin());
}

void Attributes::set_code(const DcmTagKey& tag, std::span<const char* const> keywords,
                          std::int32_t code) {
  set_text(tag, code >= 0 && code < std::ssize(keywords) ? keywords[code] : nullptr);
}

std::int32_t Attributes::integer(const DcmTagKey& tag) const {
  DcmElement* element = find(*this, tag);
  OFString text;
  return element && element->getOFString(text, 0).good()
             ? static_cast<std::int32_t>(std::strtol(text.c_str(), nullptr, 10))
             : 0;
}

std::span<const std::uint16_t> Attributes::words(const DcmTagKey& tag) const {
  return values_of(*this, tag, &DcmElement::getUint16Array);
}

std::span<const std::int32_t> Attributes::integers(const DcmTagKey& tag) const {
  return values_of(*this, tag, &DcmElement::getSint32Array);
}

std::span<const float> Attributes::floats(const DcmTagKey& tag) const {
  return values_of(*this, tag, &DcmElement::getFloat32Array);
}

void drop(DcmItem& item, std::span<const Attribute> attributes, std::uint16_t shift) {
  for (const Attribute& attribute : attributes)
    delete item.remove(DcmTagKey(attribute.group + shift, attribute.element));
}

}  // namespace quennic
