#pragma once

#include "platform/image_view.h"

namespace station {

// Smooths a gray image and leaves what stands out: where the 3 by 3 pixels around a pixel vary no
// more than the image as a whole, the median of some of them takes its place. The outermost pixels
// keep their values in the target. Images with colors get the plain median.
void ApplyAdaptiveMedian(ConstImageView source, ImageView target, bool is_signed);

}  // namespace station
