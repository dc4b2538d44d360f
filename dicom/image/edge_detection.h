#pragma once

#include "dicom/image/pixels.h"

namespace station {

// The part of a gray image that holds something: the smallest rectangle, with its last row and
// column, outside of which all is padding, darker than `min_pixel_value` or nearly white. The whole
// image where there is no content or no gray. Throws EInvalidDICOM when the pixels can't be read.
TFloat64Rect FindEdgeROI(const TZRImageAttribute& image, int min_pixel_value);

}  // namespace station
