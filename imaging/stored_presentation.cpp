#include "imaging/stored_presentation.h"

#include <algorithm>
#include <optional>

namespace station {
namespace {

constexpr DcmTagKey kReferencedSeries{0x0008, 0x1115};
constexpr DcmTagKey kReferencedImages{0x0008, 0x1140};
constexpr DcmTagKey kReferencedUID{0x0008, 0x1155};
constexpr DcmTagKey kReferencedFrames{0x0008, 0x1160};
constexpr DcmTagKey kSoftcopyVOI{0x0028, 0x3110};
constexpr DcmTagKey kVOILUT{0x0028, 0x3010};
constexpr DcmTagKey kPresentationLUT{0x2050, 0x0010};
constexpr DcmTagKey kDisplayedAreas{0x0070, 0x005A};

// An attribute of our own counts only behind the name of its block.
constexpr DcmTagKey kRotation{0x3187, 0x1010}, kRotationOwner{0x3187, 0x0010};
constexpr DcmTagKey kFlip{0x3185, 0x1010}, kFlipOwner{0x3185, 0x0010};
constexpr DcmTagKey kFineRotation{0x310F, 0x1010}, kFineRotationOwner{0x310F, 0x0010};
constexpr const char* kRotationName = "TolVane Image Rotation Identifier";
constexpr const char* kFlipName = "TolVane Image Horizontal Flip Identifier";
constexpr const char* kFineRotationName = "Tolvane Arbitrary Rotation Identifier";

// How closely an item is meant for the frame. Without references it is for all images.
enum Match { None, AllImages, WholeImage, ThisFrame };

Match MatchOf(const TDicomInfo& item, std::string_view uid, int frame) {
  Match match = item.GetTagSQ(kReferencedImages) ? None : AllImages;
  for (std::uint32_t i = 0; DcmItem* found = item.GetTagSQ(kReferencedImages, i); ++i) {
    const TDicomInfo reference(item.File(), found);
    if (reference.GetTagStr(kReferencedUID) != uid) continue;
    const auto frames = reference.GetTagFloatArray(kReferencedFrames);  // from 1
    if (frames.empty()) {
      match = std::max(match, WholeImage);
    } else if (std::ranges::find(frames, frame + 1) != frames.end()) {
      match = ThisFrame;
    }
  }
  return match;
}

// The item that says most about the frame; the first of equals.
std::optional<TDicomInfo> FindItem(const TDicomInfo& state, DcmTagKey sequence,
                                   std::string_view uid, int frame) {
  std::optional<TDicomInfo> best;
  Match best_match = None;
  for (std::uint32_t i = 0; DcmItem* found = state.GetTagSQ(sequence, i); ++i) {
    const TDicomInfo item(state.File(), found);
    const Match match = MatchOf(item, uid, frame);
    if (match <= best_match) continue;
    best.emplace(item);
    best_match = match;
  }
  return best;
}

std::vector<std::uint16_t> ReadWords(const TDicomInfo& item, DcmTagKey tag) {
  const std::uint16_t* words = nullptr;
  const std::size_t count = item.GetTagStrArray(tag).size();
  if (!DCMReadTagUint16Array(item.Dataset(), tag.Group, tag.Element, &words) || !words) return {};
  return {words, words + count};
}

TLUTSequence ReadTable(const TDicomInfo& parent, DcmTagKey sequence) {
  DcmItem* found = parent.GetTagSQ(sequence);
  if (!found) return {};
  const TDicomInfo item(parent.File(), found);
  const auto descriptor = ReadWords(item, {0x0028, 0x3002});
  auto entries = ReadWords(item, {0x0028, 0x3006});
  const std::size_t stated = descriptor.size() == 3 && descriptor[0] ? descriptor[0] : 65536;
  if (descriptor.size() != 3 || entries.size() < stated) return {};
  entries.resize(stated);
  return {descriptor[1], descriptor[2], std::move(entries)};
}

void ReadWindow(const TDicomInfo& voi, Presentation& presentation) {
  const auto centers = voi.GetTagFloatArray({0x0028, 0x1050});
  const auto widths = voi.GetTagFloatArray({0x0028, 0x1051});
  if (!centers.empty() && !widths.empty()) {
    presentation.WindowCenter = centers.front();
    presentation.WindowWidth = widths.front();
    presentation.VOILUT = {};
    presentation.VOILUTFunction = voi.GetTagStr({0x0028, 0x1056});
  } else if (TLUTSequence table = ReadTable(voi, kVOILUT); table.HasData()) {
    presentation.UseVOILUT(std::move(table));
  }
}

void ReadArea(const TDicomInfo& area, Presentation& presentation) {
  // From 1; a turned image has its corners elsewhere.
  const auto first = area.GetTagFloatArray({0x0070, 0x0052});
  const auto last = area.GetTagFloatArray({0x0070, 0x0053});
  if (first.size() == 2 && last.size() == 2) {
    const auto [left, right] = std::minmax(first[0], last[0]);
    const auto [top, bottom] = std::minmax(first[1], last[1]);
    presentation.DisplayedArea = TFloat64Rect(left - 1, top - 1, right - 1, bottom - 1);
  }
  for (const DcmTagKey tag : {DcmTagKey{0x0070, 0x0101}, DcmTagKey{0x0070, 0x0102}}) {
    const auto pixel = area.GetTagFloatArray(tag);  // height and width
    if (pixel.size() != 2 || !(pixel[0] > 0 && pixel[1] > 0)) continue;
    presentation.AspectRatio = pixel[0] / pixel[1];
    break;
  }
}

void ReadTurn(const TDicomInfo& state, const std::optional<TDicomInfo>& area,
              Presentation& presentation) {
  const auto own = [&](DcmTagKey tag, DcmTagKey owner, const char* name) {
    return area && area->GetTagStr(owner) == name && !area->GetTagStr(tag).empty();
  };
  presentation.RotationAngle = own(kRotation, kRotationOwner, kRotationName)
                                   ? area->GetTagUint16(kRotation)
                                   : state.GetTagUint16({0x0070, 0x0042});
  if (own(kFineRotation, kFineRotationOwner, kFineRotationName)) {
    presentation.RotationAngle += area->GetTagUint16(kFineRotation);
  }
  const std::string flip = own(kFlip, kFlipOwner, kFlipName) ? area->GetTagStr(kFlip)
                                                             : state.GetTagStr({0x0070, 0x0041});
  presentation.HFlip = flip == "Y";
}

}  // namespace

Presentation ReadStoredPresentation(const TDicomInfo& state, std::string_view sop_instance_uid,
                                    int frame, Presentation presentation) {
  if (state.GetTagSQ(kReferencedSeries) &&
      !FindItem(state, kReferencedSeries, sop_instance_uid, frame)) {
    return presentation;
  }
  if (const auto voi = FindItem(state, kSoftcopyVOI, sop_instance_uid, frame)) {
    ReadWindow(*voi, presentation);
  }
  const auto area = FindItem(state, kDisplayedAreas, sop_instance_uid, frame);
  if (area) ReadArea(*area, presentation);
  ReadTurn(state, area, presentation);

  const std::string shape = state.GetTagStr({0x2050, 0x0020});
  if (!shape.empty()) presentation.Inverse = shape == "INVERSE";
  presentation.PresentationLUT = ReadTable(state, kPresentationLUT);
  return presentation;
}

}  // namespace station
