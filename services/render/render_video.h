#pragma once

#include <filesystem>
#include <vector>

#include "platform/video_frame.h"
#include "services/render/render_image.h"

namespace station {

// Where the video of a file lies in it: a long one comes in several fragments. Throws
// EInvalidDICOM.
std::vector<FileRange> FindVideo(const std::filesystem::path& path);

// Answers a request for a frame of a stored video: a JPEG, or PNG where the request wants it, never
// larger than the video. Throws what keeps it from being shown.
void RenderVideoFrame(const LoadedImage& loaded, const TImageRequestInfo& request,
                      RenderedImage& result);

}  // namespace station
