/*
 * Collects texts in vectors: one list joins them with a delimiter, ordered on insertion by
 * ZRCompareText if asked, the other keeps a count beside each distinct text. The sorted list is
 * searched in halves, the counter from front to back with an exact comparison, so there "A" and
 * "a" are counted apart.
 */
#include "foundation/text_lists.h"

#include <algorithm>
#include <stdexcept>

#include "foundation/text.h"

namespace station {

void TZRDelimitedStringList::AddString(std::string_view text) {
  auto place = list_.end();
  if (sorted_) {
    const auto before = [](const std::string& a, std::string_view b) {
      return ZRCompareText(a, b) < 0;
    };
    // The first entry that isn't less than the text: an equal one would stand here, and inserting
    // here keeps the order that the next search relies on.
    place = std::lower_bound(list_.begin(), list_.end(), text, before);
    if (duplicates_ != Duplicates::Accept && place != list_.end() &&
        ZRCompareText(*place, text) == 0) {
      if (duplicates_ == Duplicates::Ignore) return;
      throw std::invalid_argument("String list does not allow duplicates");
    }
  }
  list_.emplace(place, text);
}

std::string TZRDelimitedStringList::GetDelimitedText() const {
  std::string result;
  if (std::ranges::all_of(list_, &std::string::empty)) return result;
  for (const std::string& text : list_) {
    // Compares addresses, not contents, so a later text equal to the first still gets its
    // delimiter.
    if (&text != &list_.front()) result += delimiter_;
    result += text;
  }
  return result;
}

void TZRStringCounter::AddString(std::string_view text) {
  const auto pair = std::ranges::find(list_, text, &TZRStringIntegerPair::StringValue);
  if (pair != list_.end()) {
    ++pair->IntegerValue;
  } else {
    list_.push_back({std::string(text), 1});
  }
}

int TZRStringCounter::Count(std::string_view text) const {
  const auto pair = std::ranges::find(list_, text, &TZRStringIntegerPair::StringValue);
  return pair == list_.end() ? 0 : pair->IntegerValue;
}

std::string TZRStringCounter::ProminentString() const {
  const auto most = std::ranges::max_element(list_, {}, &TZRStringIntegerPair::IntegerValue);
  return most == list_.end() ? std::string() : most->StringValue;
}

}  // namespace station
