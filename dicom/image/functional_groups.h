#pragma once

#include <cstdint>
#include <vector>

#include "dicom/dicom_info.h"
#include "platform/exported.h"

namespace station {

// The macros of functional groups that hold what belongs to single frames.
namespace macro {
inline constexpr DcmTagKey kFrameAnatomy{0x0020, 0x9071};
inline constexpr DcmTagKey kPlanePosition{0x0020, 0x9113};
inline constexpr DcmTagKey kPlaneOrientation{0x0020, 0x9116};
inline constexpr DcmTagKey kPatientOrientation{0x0020, 0x9450};
inline constexpr DcmTagKey kFrameContent{0x0020, 0x9111};
inline constexpr DcmTagKey kPixelMeasures{0x0028, 0x9110};
inline constexpr DcmTagKey kFrameVOILUT{0x0028, 0x9132};
inline constexpr DcmTagKey kPixelValueTransformation{0x0028, 0x9145};
inline constexpr DcmTagKey kFramePixelDataProperties{0x0028, 0x9443};
inline constexpr DcmTagKey kMREcho{0x0018, 0x9114};
inline constexpr DcmTagKey kContrastUsage{0x0018, 0x9341};
}  // namespace macro

// Number of Frames (0028,0008), at least 1. A damaged data set may state any number: many frames
// only count when the pixel data can hold them.
int CountFrames(const TDicomInfo& dataset);

// Where the attributes of single frames lie. An enhanced image keeps them in functional groups: one
// item for all frames, which counts first, and one for each. All other images have them once, in
// the data set itself.
class VEXDRA_EXPORTED FrameGroups {
 public:
  // Enhanced images are told by their SOP class, not by what is in the file.
  FrameGroups(TDicomInfo dataset, bool is_enhanced);

  bool IsEnhanced() const { return is_enhanced_; }

  // What holds the attributes of this macro for a frame, from 0; an empty view when nothing does.
  TDicomInfo Read(DcmTagKey macro, int frame) const;

  // The same for writing, created where it is missing. A value that all frames shared is first
  // given to each of them, so that only this frame changes.
  TDicomInfo Write(DcmTagKey macro, int frame);

  // How many frames, from the first, can differ in their attributes; at least one. A damaged data
  // set may state any number of frames.
  std::size_t PlaceCount() const;

  // All groups of all frames, and of one; empty views where there are none.
  TDicomInfo Shared() const;
  TDicomInfo OfFrame(int frame) const;

 private:
  std::size_t FrameCount() const { return CountFrames(dataset_); }
  void ListFrameItems() const;
  void CreateFrameItems();
  void Unshare(DcmTagKey macro);

  TDicomInfo dataset_;
  bool is_enhanced_;
  // Listed once, since finding one means counting; anew when some may be gone.
  mutable std::vector<DcmItem*> frame_items_;
  mutable std::uint64_t removals_ = 0;
};

}  // namespace station
