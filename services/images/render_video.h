#pragma once

#include "services/images/render_image.h"

namespace station {

// Answers a request for a frame of a stored video: a JPEG, or PNG where the request wants it, never
// larger than the video. Throws EInvalidDICOM when it can't be shown.
void RenderVideoFrame(const LoadedImage& loaded, const TImageRequestInfo& request,
                      RenderedImage& result);

}  // namespace station
