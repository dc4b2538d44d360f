#include "dicom/image/functional_groups.h"

#include <stdexcept>

namespace station {
namespace {

constexpr DcmTagKey kShared{0x5200, 0x9229};
constexpr DcmTagKey kPerFrame{0x5200, 0x9230};

}  // namespace

FrameGroups::FrameGroups(TDicomInfo dataset, bool is_enhanced, int frame_count)
    : dataset_(std::move(dataset)), is_enhanced_(is_enhanced), frame_count_(frame_count) {}

DcmItem* FrameGroups::FrameItem(int frame) const {
  if (frame_items_.empty()) ListFrameItems();
  return frame >= 0 && std::size_t(frame) < frame_items_.size() ? frame_items_[frame] : nullptr;
}

void FrameGroups::ListFrameItems() const {
  frame_items_.resize(frame_count_);
  frame_items_.resize(DCMListDICOMTagSQ(dataset_.Dataset(), kPerFrame.Group, kPerFrame.Element,
                                        frame_items_.data(), frame_items_.size()));
}

void FrameGroups::CreateFrameItems() {
  ListFrameItems();
  while (frame_items_.size() < std::size_t(frame_count_)) {
    frame_items_.push_back(dataset_.AppendItem(kPerFrame));
  }
}

TDicomInfo FrameGroups::Read(DcmTagKey macro, int frame) const {
  if (!is_enhanced_) return dataset_;
  const TDicomInfo shared(dataset_.File(), dataset_.GetTagSQ(kShared));
  if (DcmItem* item = shared.GetTagSQ(macro)) return {dataset_.File(), item};
  const TDicomInfo own(dataset_.File(), FrameItem(frame));
  return {dataset_.File(), own.GetTagSQ(macro)};
}

TDicomInfo FrameGroups::Write(DcmTagKey macro, int frame) {
  if (!is_enhanced_) return dataset_;
  if (frame < 0 || frame >= frame_count_) throw std::out_of_range("The image has no such frame");
  CreateFrameItems();
  Unshare(macro);
  TDicomInfo own(dataset_.File(), FrameItem(frame));
  return {dataset_.File(), own.FirstItem(macro)};
}

void FrameGroups::Unshare(DcmTagKey macro) {
  TDicomInfo shared(dataset_.File(), dataset_.GetTagSQ(kShared));
  DcmItem* const source = shared.GetTagSQ(macro);
  if (!source) return;
  for (DcmItem* frame_item : frame_items_) {
    DCMCopyItem(source, TDicomInfo(dataset_.File(), frame_item).FirstItem(macro));
  }
  shared.ClearTagSQ(macro);
}

}  // namespace station
