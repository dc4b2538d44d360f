#pragma once

#include <string>

#include "contract/wadolibrary.h"
#include "dicom/image/image.h"
#include "imaging/image_frame.h"
#include "imaging/presentation.h"

namespace station {

// What the values of a frame mean, whose number counts from 0.
TZRCachedImageAttrInfo DescribePixels(const TZRDicomImage& image, const ImageFrame& frame,
                                      int number, const Presentation& presentation);

// What the front end shows of the pixel under the cursor: its value with its unit, or the red,
// green and blue of a color. PET tells the SUV asked for, or the activity where the data don't
// allow one. `facts` says what the frame's values mean. Empty for a point outside, and for counts
// without a known scale.
std::string PixelValueToStr(const ImageFrame& frame, const TZRCachedImageAttrInfo& facts,
                            TPoint point, TSUVType suv_type, bool prefers_real_world_values);

}  // namespace station
