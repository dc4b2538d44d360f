#include "dicom/attribute.h"

#include <optional>

#include "foundation/numbers.h"
#include "foundation/text.h"

namespace station {
namespace {

DcmTagKey CreatorTag(DcmTagKey tag) {
  return {tag.Group, static_cast<std::uint16_t>(tag.Element >> 8)};
}

std::string FromText(const TDicomInfo& item, DcmTagKey tag, const AttributeRule& rule,
                     std::string*) {
  const std::string text = rule.meta ? item.GetMetaInfoTagStr(tag) : item.GetTagStr(tag);
  return rule.read ? rule.read(text) : text;
}
std::vector<std::string> FromText(const TDicomInfo& item, DcmTagKey tag, const AttributeRule& rule,
                                  std::vector<std::string>*) {
  return item.GetTagStrArray(tag, rule.skip_empty);
}
double FromText(const TDicomInfo& item, DcmTagKey tag, const AttributeRule& rule, double*) {
  return item.GetTagFloat(tag) * rule.scale;
}
int FromText(const TDicomInfo& item, DcmTagKey tag, const AttributeRule&, int*) {
  return item.GetTagIS(tag);
}

std::string ToText(const std::string& value, const AttributeRule& rule) {
  return rule.write ? rule.write(value) : value;
}
std::string ToText(const std::vector<std::string>& value, const AttributeRule&) {
  return JoinValues(value);
}
std::string ToText(double value, const AttributeRule& rule) {
  return FormatDicomDS(value / rule.scale, rule.digits);
}
std::string ToText(int value, const AttributeRule&) {
  return std::to_string(value);
}

}  // namespace

template <class T>
T Attribute<T>::operator()() const {
  TDicomInfo place = *module_;
  if (rule_.item != DcmTagKey()) place = TDicomInfo(place.File(), place.GetTagSQ(rule_.item));
  if (rule_.creator && place.GetTagStr(CreatorTag(tag_)) != rule_.creator) return T();
  return FromText(place, tag_, rule_, static_cast<T*>(nullptr));
}

template <class T>
void Attribute<T>::operator=(const T& value) {
  const std::string text = ToText(value, rule_);
  const bool is_nothing = value == T();
  if (rule_.meta) {
    if (module_->GetMetaInfoTagStr(tag_) != text) module_->SetMetaInfoTagStr(tag_, text);
    return;
  }
  TDicomInfo place = *module_;
  if (rule_.item != DcmTagKey()) {
    if (is_nothing && !place.GetTagSQ(rule_.item)) return;
    place = TDicomInfo(place.File(), place.FirstItem(rule_.item));
  }
  if (rule_.creator) {
    if (is_nothing && !place.TagExists(tag_)) return;
    place.SetTagStr(CreatorTag(tag_), rule_.creator);
  }
  const bool exists = place.TagExists(tag_);
  if (exists ? place.GetTagStr(tag_) != text : !(is_nothing && rule_.optional)) {
    place.SetTagStr(tag_, text);
  }
}

template class Attribute<std::string>;
template class Attribute<std::vector<std::string>>;
template class Attribute<double>;
template class Attribute<int>;

}  // namespace station
