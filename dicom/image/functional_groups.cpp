#include "dicom/image/functional_groups.h"

#include <algorithm>
#include <stdexcept>
#include <string>

namespace station {
namespace {

constexpr DcmTagKey kShared{0x5200, 0x9229};
constexpr DcmTagKey kPerFrame{0x5200, 0x9230};

}  // namespace

int CountFrames(const TDicomInfo& dataset) {
  // While frames are written one by one, their number is stated before they are there.
  constexpr int kUnchecked = 10'000;
  constexpr int kMostWithoutPixels = 200'000;  // two hours of video
  const int stated = std::max(dataset.GetTagIS({0x0028, 0x0008}), 1);
  if (stated <= kUnchecked) return stated;
  const std::int64_t held = DCMCountStoredFrames(dataset.File()->Handle());
  const std::int64_t most = held ? std::max<std::int64_t>(held, kUnchecked) : kMostWithoutPixels;
  return static_cast<int>(std::min<std::int64_t>(stated, most));
}

FrameGroups::FrameGroups(TDicomInfo dataset, bool is_enhanced)
    : dataset_(std::move(dataset)), is_enhanced_(is_enhanced) {}

void FrameGroups::ListFrameItems() const {
  frame_items_ = dataset_.ListTagSQ(kPerFrame);
  removals_ = dataset_.File()->Removals;
}

void FrameGroups::CreateFrameItems() {
  const std::size_t count = FrameCount();
  if (removals_ == dataset_.File()->Removals && frame_items_.size() >= count) return;
  ListFrameItems();
  while (frame_items_.size() < count) frame_items_.push_back(dataset_.AppendItem(kPerFrame));
}

std::size_t FrameGroups::PlaceCount() const {
  if (!is_enhanced_) return 1;
  if (removals_ != dataset_.File()->Removals || frame_items_.empty()) ListFrameItems();
  return std::clamp<std::size_t>(frame_items_.size(), 1, FrameCount());
}

TDicomInfo FrameGroups::Shared() const {
  return {dataset_.File(), dataset_.GetTagSQ(kShared)};
}

TDicomInfo FrameGroups::OfFrame(int frame) const {
  const auto index = static_cast<std::size_t>(frame);
  if (removals_ != dataset_.File()->Removals || index >= frame_items_.size()) ListFrameItems();
  return {dataset_.File(), index < frame_items_.size() ? frame_items_[index] : nullptr};
}

TDicomInfo FrameGroups::Read(DcmTagKey macro, int frame) const {
  if (!is_enhanced_) return dataset_;
  if (DcmItem* item = Shared().GetTagSQ(macro)) return {dataset_.File(), item};
  return {dataset_.File(), OfFrame(frame).GetTagSQ(macro)};
}

TDicomInfo FrameGroups::Write(DcmTagKey macro, int frame) {
  if (!is_enhanced_) return dataset_;
  if (frame < 0 || std::size_t(frame) >= FrameCount()) {
    throw std::out_of_range("The image has no frame " + std::to_string(frame));
  }
  CreateFrameItems();
  Unshare(macro);
  return {dataset_.File(), OfFrame(frame).FirstItem(macro)};
}

void FrameGroups::Unshare(DcmTagKey macro) {
  TDicomInfo shared = Shared();
  DcmItem* const source = shared.GetTagSQ(macro);
  if (!source) return;
  for (DcmItem* frame_item : frame_items_) {
    DCMCopyItem(source, TDicomInfo(dataset_.File(), frame_item).FirstItem(macro));
  }
  shared.ClearTagSQ(macro);
}

}  // namespace station
