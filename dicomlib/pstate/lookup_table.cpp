#include "dicomlib/pstate/lookup_table.h"

#include <algorithm>

#include "dcmtk/dcmdata/dcelem.h"
#include "dicomlib/item_access.h"
#include "dicomlib/pstate/attributes.h"

namespace quennic {
namespace {

// Entries that only our own stations get.
constexpr Attribute kBelowZero[] = {{0x310D, 0x0010}, {0x310D, 0x10A0}};
constexpr const char* kBelowZeroCreator = "Tolvane Image Processing Identifier";

// Whether these are signed, unsigned or raw words depends on the image and on the writer.
std::vector<std::uint16_t> words(DcmItem& item, const DcmTagKey& tag) {
  DcmElement* element = FindElement(&item, tag);
  if (!element) return {};
  const std::size_t count = element->getLengthField() / 2;
  Uint16* words = nullptr;
  if (element->getUint16Array(words).good() && words) return {words, words + count};
  Sint16* signed_words = nullptr;
  if (element->getSint16Array(signed_words).good() && signed_words)
    return {signed_words, signed_words + count};
  return {};
}

}  // namespace

void LookupTable::read(DcmItem& item, const DcmTagKey& data_tag) {
  const char* text = GetItem(DCM_LUTExplanation, &item);
  explanation = text ? text : "";
  descriptor = words(item, DCM_LUTDescriptor);
  DcmElement* stored = FindElement(&item, DCM_LUTDescriptor);
  maps_from_signed = stored && stored->ident() == EVR_SS;
  data = words(item, data_tag);
  readBelowZero(item);
}

void LookupTable::readBelowZero(DcmItem& item) {
  Attributes own;
  own.take_from(item, kBelowZero);
  const auto below = own.words(kBelowZero[1]);
  is_for_unsigned = usable() && descriptor[1] == 0 && !below.empty() &&
                    IsPrivateCreator(&item, kBelowZero[0], kBelowZeroCreator);
  if (!is_for_unsigned) return;
  data.insert(data.begin(), below.begin(), below.end());
  const auto count = static_cast<std::uint16_t>(below.size());
  descriptor = {static_cast<std::uint16_t>(descriptor[0] + count),
                static_cast<std::uint16_t>(-count), descriptor[2]};
  maps_from_signed = true;
}

std::size_t LookupTable::entriesBelowZero() const {
  if (!usable() || !is_for_unsigned || !maps_from_signed) return 0;
  const int first = static_cast<std::int16_t>(descriptor[1]);
  return first < 0 ? -first : 0;
}

void LookupTable::write(DcmItem& item) const {
  constexpr std::size_t kMostInUS = 0x7FFF;
  const std::size_t below = entriesBelowZero();
  if (below > 0 && below < std::min(data.size(), kMostInUS)) {
    const auto zero = data.begin() + static_cast<std::ptrdiff_t>(below);
    const auto entries = static_cast<std::uint16_t>(descriptor[0] - below);
    LookupTable{{entries, 0, descriptor[2]}, explanation, {zero, data.end()}}.write(item);
    PutStringElement(DcmTag(kBelowZero[0], EVR_LO), kBelowZeroCreator, &item);
    PutUint16ArrayElement(DcmTag(kBelowZero[1], EVR_US), {data.begin(), zero}, &item);
    return;
  }
  // In explicit VR the length of US has only 16 bits.
  const bool fits = data.size() * 2 < 0xFFFF;
  if (maps_from_signed) {
    const std::vector<Sint16> values(descriptor.begin(), descriptor.end());
    item.putAndInsertSint16Array(DcmTag(DCM_LUTDescriptor, EVR_SS), values.data(), values.size());
  } else {
    PutUint16ArrayElement(DcmTag(DCM_LUTDescriptor, EVR_US), descriptor, &item);
  }
  PutUint16ArrayElement(DcmTag(DCM_LUTData, fits ? EVR_US : EVR_OW), data, &item);
  if (!explanation.empty()) PutStringElement(DCM_LUTExplanation, explanation.c_str(), &item);
}

std::vector<std::uint16_t> LookupTable::unpacked() const {
  if (!usable() || entries() < declared()) return {};
  std::vector<std::uint16_t> words(entries());
  for (std::size_t i = 0; i < words.size(); ++i) words[i] = entry(i);
  return words;
}

std::size_t LookupTable::declared() const {
  return descriptor[0] ? descriptor[0] : 65536;
}

bool LookupTable::packed() const {
  return descriptor[2] <= 8 && data.size() == (declared() + 1) / 2;
}

std::size_t LookupTable::entries() const {
  return packed() ? declared() : std::min(declared(), data.size());
}

std::uint16_t LookupTable::entry(std::size_t index) const {
  if (!packed()) return data[index];
  return index % 2 ? data[index / 2] >> 8 : data[index / 2] & 0xFF;
}

bool LookupTable::falls() const {
  return usable() && entry(entries() - 1) < entry(0);
}

LookupTable LookupTable::over(int first, int values) const {
  const std::vector<std::uint16_t> all = unpacked();
  if (all.empty()) return {};
  LookupTable table = *this;
  table.descriptor[0] = static_cast<std::uint16_t>(values);
  table.descriptor[1] = static_cast<std::uint16_t>(first);
  table.data.resize(static_cast<std::size_t>(values));
  const std::size_t last = std::max<std::size_t>(table.data.size(), 2) - 1;
  for (std::size_t i = 0; i < table.data.size(); ++i)
    table.data[i] = all[(i * (all.size() - 1) + last / 2) / last];
  return table;
}

void LookupTable::reverse() {
  if (!usable()) return;
  if (!packed()) {
    std::reverse(data.begin(), data.begin() + static_cast<std::ptrdiff_t>(entries()));
    return;
  }
  std::vector<std::uint16_t> reversed(data.size());
  for (std::size_t i = 0; i < entries(); ++i)
    reversed[i / 2] |= static_cast<std::uint16_t>(entry(entries() - 1 - i) << (i % 2 * 8));
  data = std::move(reversed);
}

}  // namespace quennic
