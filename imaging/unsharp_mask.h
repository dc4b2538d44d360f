#pragma once

#include <optional>

#include "imaging/image_frame.h"
#include "platform/image_view.h"
#include "platform/vcl_types.h"

namespace station {

struct UnsharpMask {
  double Degree = 0;
  ValueRange Shown;                // modality values that can be told apart on the screen
  bool EntireImage = true;         // else its border, half as wide as the background reaches, stays
  std::optional<TRect> Part = {};  // all else stays

  bool operator==(const UnsharpMask&) const = default;
};

// How far an image is thought to go on around its edges, both sides together, where the mask covers
// all of it.
constexpr int UnsharpMaskMargin(int bits_allocated) {
  return bits_allocated <= 8 ? 70 : 140;
}

// Brings out details of a gray image: what differs between a pixel's close neighbors and its
// surroundings is amplified, and the background moves a little to the middle of what is shown.
// The source holds the pixels of `frame`, filtered perhaps. Images that are smaller than what
// counts as background stay as they are.
void ApplyUnsharpMask(const ImageFrame& frame, const UnsharpMask& mask, ConstImageView source,
                      ImageView target);

}  // namespace station
