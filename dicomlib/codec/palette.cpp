#include "dicomlib/codec/palette.h"

#include <algorithm>
#include <cassert>
#include <cstring>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dctk.h"

namespace quennic {
namespace {

using Words = std::span<const std::uint16_t>;

// Expands segmented look-up table data (PS3.3, C.7.9.2) to at most `entries` values. What is not a
// segment ends it, and so does an indirect segment that leads to another: it could go round
// forever.
class SegmentedTable {
 public:
  SegmentedTable(Words data, std::size_t entries) : data_(data), entries_(entries) {}

  std::vector<std::uint16_t> expand() {
    for (std::size_t at = 0; at < data_.size() && read_segment(at, true);) {
    }
    return std::move(table_);
  }

 private:
  bool read_segment(std::size_t& at, bool may_be_indirect) {
    if (data_.size() - at < 3 || table_.size() >= entries_) return false;
    const std::uint16_t opcode = data_[at];
    const std::size_t count = data_[at + 1];
    const std::size_t room = entries_ - table_.size();
    at += 2;
    if (opcode == 0) {
      if (count > data_.size() - at) return false;
      const Words values = data_.subspan(at, std::min(count, room));
      table_.insert(table_.end(), values.begin(), values.end());
      at += count;
      return true;
    }
    if (opcode == 1) {
      int value = table_.empty() ? 0 : table_.back();
      const int end = data_[at++];
      for (std::size_t k = count; k > 0 && k > count - std::min(count, room); --k) {
        value += (end - value) / static_cast<int>(k);
        table_.push_back(static_cast<std::uint16_t>(value));
      }
      return true;
    }
    if (opcode == 2 && may_be_indirect && data_.size() - at >= 2) {
      std::size_t target = data_[at] | std::size_t{data_[at + 1]} << 16;
      at += 2;
      for (std::size_t i = 0; i < count; ++i)
        if (target >= data_.size() || !read_segment(target, false)) return false;
      return true;
    }
    return false;
  }

  Words data_;
  std::size_t entries_;
  std::vector<std::uint16_t> table_;
};

Words words(DcmItem& dataset, const DcmTagKey& tag) {
  const Uint16* values = nullptr;
  const Sint16* signed_values = nullptr;
  unsigned long count = 0;
  if (dataset.findAndGetUint16Array(tag, values, &count).good() && values) return {values, count};
  // Descriptors follow the pixel representation.
  if (dataset.findAndGetSint16Array(tag, signed_values, &count).good() && signed_values)
    return {reinterpret_cast<const Uint16*>(signed_values), count};
  return {};
}

struct Channel {
  std::uint32_t first = 0;  // index that takes the first value
  std::vector<std::uint8_t> values;

  std::uint32_t last() const { return first + static_cast<std::uint32_t>(values.size()) - 1; }
  std::uint8_t at(std::uint32_t index) const {
    return values[std::clamp(index, first, last()) - first];
  }
};

constexpr std::uint16_t kSignBit = 0x8000;

// Only signed pixels can have such a palette. Others are taken for unsigned whatever the image
// says, as some writers leave the pixel representation of the gray image that it was.
bool begins_below_zero(DcmItem& dataset) {
  Uint16 is_signed = 0;
  const Words descriptor = words(dataset, DCM_RedPaletteColorLookupTableDescriptor);
  return dataset.findAndGetUint16(DCM_PixelRepresentation, is_signed).good() && is_signed == 1 &&
         descriptor.size() >= 3 && descriptor[1] & kSignBit;
}

Channel read_channel(DcmItem& dataset, std::uint16_t color, std::uint16_t raised_by,
                     bool has_bytes) {
  const DcmTagKey descriptor_tag(0x0028, 0x1101 + color);
  const DcmTagKey data_tag(0x0028, 0x1201 + color);
  const DcmTagKey segmented_tag(0x0028, 0x1221 + color);

  const Words descriptor = words(dataset, descriptor_tag);
  if (descriptor.size() < 3) return {};
  const std::size_t entries = descriptor[0] ? descriptor[0] : 65536;
  const int shift = has_bytes ? 0 : std::clamp(descriptor[2] - 8, 0, 15);

  Channel channel{static_cast<std::uint16_t>(descriptor[1] + raised_by), {}};
  Words data = words(dataset, data_tag);
  std::vector<std::uint16_t> expanded;
  if (data.empty()) {
    expanded = SegmentedTable(words(dataset, segmented_tag), entries).expand();
    data = expanded;
  } else if (data.size() < entries && (shift == 0 || data.size() == (entries + 1) / 2)) {
    // Entries of 8 bits may lie two to a word, also where 16 bits are declared.
    const std::size_t count = std::min(entries, data.size_bytes());
    channel.values.resize(count);
    std::memcpy(channel.values.data(), data.data(), count);
    return channel;
  }
  for (std::uint16_t value : data.first(std::min(entries, data.size())))
    channel.values.push_back(static_cast<std::uint8_t>(value >> shift));
  return channel;
}

}  // namespace

std::shared_ptr<const Palette> Palette::read(DcmItem& dataset) {
  const bool is_raised = begins_below_zero(dataset);
  const std::uint16_t by = is_raised ? kSignBit : 0;
  const auto read = [&](bool has_bytes) {
    return std::array{read_channel(dataset, 0, by, has_bytes),
                      read_channel(dataset, 1, by, has_bytes),
                      read_channel(dataset, 2, by, has_bytes)};
  };
  std::array<Channel, 3> channels = read(false);
  const auto is_black = [](const Channel& channel) {
    return std::ranges::all_of(channel.values, [](std::uint8_t value) { return value == 0; });
  };
  // Some writers declare 16 bits and use the lower 8.
  if (std::ranges::all_of(channels, is_black)) channels = read(true);
  std::uint32_t first = 65535, last = 0;
  for (const Channel& channel : channels) {
    if (channel.values.empty()) return nullptr;
    first = std::min(first, channel.first);
    last = std::max(last, channel.last());
  }
  const auto palette = std::make_shared<Palette>();
  palette->first_ = first;
  palette->begins_below_zero_ = is_raised;
  for (std::uint32_t index = first; index <= std::min(last, 65535u); ++index)
    palette->colors_.push_back(
        {channels[0].at(index), channels[1].at(index), channels[2].at(index)});
  return palette;
}

void Palette::ConvertPaletteColorToRGB(std::span<const std::uint8_t> indices, int index_bytes,
                                       ColorOrder to, std::uint8_t* output) const {
  assert(!colors_.empty() && (index_bytes == 1 || index_bytes == 2));
  const std::uint32_t last = first_ + static_cast<std::uint32_t>(colors_.size()) - 1;
  const int red = to == ColorOrder::kRedFirst ? 0 : 2;
  for (std::size_t i = 0; i + index_bytes <= indices.size(); i += index_bytes, output += 3) {
    std::uint32_t index = index_bytes == 1 ? indices[i] : indices[i] | indices[i + 1] << 8;
    if (begins_below_zero_)
      index = static_cast<std::uint16_t>(
          (index_bytes == 1 ? static_cast<std::int8_t>(index) : index) + kSignBit);
    const auto& color = colors_[std::clamp(index, first_, last) - first_];
    output[red] = color[0];
    output[1] = color[1];
    output[2 - red] = color[2];
  }
}

}  // namespace quennic
