#include "dicom/modules/codes.h"

#include <algorithm>

#include "foundation/text.h"

namespace station {
namespace {

constexpr DcmTagKey kCodeValue{0x0008, 0x0100};
constexpr DcmTagKey kCodingSchemeDesignator{0x0008, 0x0102};
constexpr DcmTagKey kCodeMeaning{0x0008, 0x0104};

}  // namespace

std::vector<CodedEntry> CodeSequence::Items() const {
  std::vector<CodedEntry> entries;
  for (std::uint32_t i = 0; DcmItem* item = module_->GetTagSQ(sequence_, i); ++i) {
    const TDicomInfo info(module_->File(), item);
    CodedEntry entry{info.GetTagStr(kCodeValue), info.GetTagStr(kCodeMeaning),
                     info.GetTagStr(kCodingSchemeDesignator)};
    if (entry.Code.empty()) continue;
    if (entry.Description.empty()) entry.Description = no_description_;
    entries.push_back(std::move(entry));
  }
  return entries;
}

void CodeSequence::Add(const CodedEntry& entry) {
  const CodedEntry fitted{TrimAndTruncate(entry.Code, 16), TrimAndTruncate(entry.Description, 64),
                          TrimAndTruncate(entry.CodingSchemeDesignator, 16)};
  if (fitted.Code.empty() || std::ranges::count(Items(), fitted)) return;
  TDicomInfo item(module_->File(), module_->AppendItem(sequence_));
  item.SetTagStr(kCodeValue, fitted.Code);
  item.SetTagStr(kCodingSchemeDesignator, fitted.CodingSchemeDesignator);
  item.SetTagStr(kCodeMeaning, fitted.Description);
}

void CodeSequence::Clear() {
  module_->ClearTagSQ(sequence_);
}

}  // namespace station
