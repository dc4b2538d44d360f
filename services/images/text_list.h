#pragma once

#include "imaging/picture/picture_texts.h"
#include "services/images/render_image.h"

namespace station {

// Whether the picture is to have texts of its own, and which.
bool WantsTexts(const TImageRequestInfo& request);
PictureTexts ChooseTexts(const LoadedImage& loaded, const TImageRequestInfo& request);

// Lists the texts around a picture for front ends, which write them on one of their own size.
// Returns where they lie in the picture.
std::vector<TFloat64Rect> ListTexts(const LoadedImage& loaded, const TImageRequestInfo& request,
                                    const ShownImage& image, const Viewport& picture,
                                    RenderedImage& result);

}  // namespace station
