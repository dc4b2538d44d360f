#pragma once

#include <algorithm>
#include <cassert>
#include <cstdint>
#include <memory>
#include <vector>

namespace station {

// A look-up table of a data set. Copies share the entries, which never change.
class TLUTSequence {
 public:
  // No table: values pass as they are.
  TLUTSequence() = default;
  TLUTSequence(std::int32_t min_pixel, std::uint16_t bits, std::vector<std::uint16_t> entries)
      : LUTMinPixel(min_pixel),
        LUTBits(bits),
        entries_(std::make_shared<const std::vector<std::uint16_t>>(std::move(entries))) {
    if (!HasData()) return;
    const auto [min, max] = std::ranges::minmax(*entries_);
    LUTMinTableEntry = min;
    LUTMaxTableEntry = max;
  }

  std::int32_t LUTMinPixel = 0;  // the stored value that the first entry belongs to
  std::uint16_t LUTBits = 0;
  std::uint16_t LUTMinTableEntry = 0;
  std::uint16_t LUTMaxTableEntry = 0;

  bool HasData() const { return entries_ && !entries_->empty(); }
  std::int32_t LUTEntries() const {
    return entries_ ? static_cast<std::int32_t>(entries_->size()) : 0;
  }
  const std::vector<std::uint16_t>& Entries() const { return *entries_; }

  // The entry for a value; those outside the table take its first or last one.
  std::uint16_t At(std::int64_t value) const {
    assert(HasData());
    return (*entries_)[std::clamp<std::int64_t>(value - LUTMinPixel, 0, LUTEntries() - 1)];
  }

  // Equal means the same table, not one of equal content.
  bool operator==(const TLUTSequence&) const = default;

 private:
  std::shared_ptr<const std::vector<std::uint16_t>> entries_;
};

}  // namespace station
