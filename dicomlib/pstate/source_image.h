#pragma once

#include "dicomlib/pstate/image_references.h"

class DcmElement;

namespace quennic {

// What a presentation state takes from the images that it is made for.

// More frames than that a state doesn't list one by one.
inline constexpr std::uint32_t kMostFrames = 65535;

// UIDs and number of frames, which is 1 where the image names none or too many.
ImageFrame identity_of(DcmItem& image);

// Whether low values are bright.
bool is_monochrome1(DcmItem& image);

// The image's element with this tag. Enhanced images keep it in their functional groups: of these
// it is the first at any depth, in those of single frames that of this one, from 1. Null when
// absent.
DcmElement* find_in_image(DcmItem& image, const DcmTagKey& tag, std::uint32_t frame = 1);

}  // namespace quennic
