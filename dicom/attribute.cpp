#include "dicom/attribute.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "dicom/companions.h"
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
  double value = item.GetTagFloat(tag);
  // 1.13 m are 113 cm, not 112.99999999999999.
  if (rule.scale != 1) value = std::round(value * rule.scale * 1e6) / 1e6;
  return rule.positive ? std::max(value, 0.0) : value;
}
int FromText(const TDicomInfo& item, DcmTagKey tag, const AttributeRule& rule, int*) {
  const std::string text = item.GetTagStr(tag);
  return IntegerValue(rule.read ? rule.read(text) : text);
}
bool FromText(const TDicomInfo& item, DcmTagKey tag, const AttributeRule&, bool*) {
  return item.GetTagStr(tag) == "YES";
}

std::string ToText(const std::string& value, const AttributeRule& rule) {
  return rule.write ? rule.write(value) : value;
}
std::string ToText(const std::vector<std::string>& value, const AttributeRule&) {
  return JoinValues(value);
}
std::string ToText(double value, const AttributeRule& rule) {
  return FormatDicomDS((rule.positive ? std::max(value, 0.0) : value) / rule.scale, rule.digits);
}
std::string ToText(int value, const AttributeRule&) {
  return std::to_string(value);
}
std::string ToText(bool value, const AttributeRule&) {
  return value ? "YES" : "NO";
}

// The order that an image was made for repeats these numbers of its study.
constexpr DcmTagKey kOrderNumbers[] = {{0x0008, 0x0050}, {0x0040, 0x1001}};

void RenumberOrders(TDicomInfo& place, DcmTagKey tag, const std::string& number) {
  constexpr DcmTagKey kOrders{0x0040, 0x0275};
  const std::string former = place.GetTagStr(tag);
  if (former.empty() || number.empty()) return;
  for (DcmItem* const item : place.ListTagSQ(kOrders)) {
    TDicomInfo order(place.File(), item);
    if (order.GetTagStr(tag) == former) order.SetTagStr(tag, number);
  }
}

// The stored values with another one in the place of their first.
std::string WithFirst(const std::string& stored, const std::string& value) {
  std::vector<std::string> values = SplitValues(stored);
  const auto first = std::ranges::find_if(values, [](const auto& each) { return !each.empty(); });
  if (first == values.end()) return value;
  *first = value;
  return JoinValues(values);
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
  std::string text = ToText(value, rule_);
  const bool is_nothing = text == ToText(T(), rule_);
  if (rule_.meta) {
    if (module_->GetMetaInfoTagStr(tag_) != text) module_->SetMetaInfoTagStr(tag_, text);
    return;
  }
  TDicomInfo place = *module_;
  if (rule_.item != DcmTagKey()) {
    constexpr DcmTagKey kCodeValue{0x0008, 0x0100};
    DcmItem* item = place.GetTagSQ(rule_.item);
    // The scheme and the meaning beside it belong to the old code.
    if (item && tag_ == kCodeValue && TDicomInfo(place.File(), item).GetTagStr(tag_) != text) {
      place.ClearTagSQ(rule_.item);
      item = nullptr;
    }
    if (is_nothing) {
      if (item) TDicomInfo(place.File(), item).RemoveTag(tag_);
      return;
    }
    place = TDicomInfo(place.File(), item ? item : place.FirstItem(rule_.item));
  }
  if (rule_.creator) {
    if (is_nothing && !place.TagExists(tag_)) return;
    const DcmTagKey creator = CreatorTag(tag_);
    if (place.GetTagStr(creator) != rule_.creator) {
      // Part of the same change, which is noted with the value.
      DCMSetDICOMTagStr(place.Dataset(), creator.Group, creator.Element, rule_.creator);
      return place.SetTagStr(tag_, text);
    }
  }
  // Callers who see only the first of several values replace only that one.
  if (rule_.read == FirstValue && !is_nothing) text = WithFirst(place.GetTagStr(tag_), text);
  const std::string stored = place.GetTagStr(tag_);
  if (is_nothing && rule_.optional && stored.empty()) return;  // an empty element is no 0 either
  if (!place.TagExists(tag_) || stored != text) {
    RemoveCompanions(place, tag_, text);
    if (std::ranges::count(kOrderNumbers, tag_) > 0) RenumberOrders(place, tag_, text);
    place.SetTagStr(tag_, text);
  }
}

template class Attribute<std::string>;
template class Attribute<std::vector<std::string>>;
template class Attribute<double>;
template class Attribute<int>;
template class Attribute<bool>;

}  // namespace station
