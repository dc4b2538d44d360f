#pragma once

#include "platform/image_view.h"

namespace station {

// Takes the noise out of a gray image and leaves its edges and details: where the 3 by 3 pixels
// around a pixel vary no more than the image as a whole, their median takes its place. The
// outermost pixels keep their values in the target. Images with colors get the plain median.
void ApplyAdaptiveMedian(ConstImageView source, ImageView target, bool is_signed);

}  // namespace station
