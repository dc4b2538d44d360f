/*
 * Turns one frame of a stored video into a JPEG or PNG and fills in the result that goes with it.
 * The output size is fitted first, because both the buffer and the decoding call depend on it. The
 * picture is stored before the image is described, so a frame that can't be decoded throws before
 * any of the result is set.
 */
#include "services/images/render_video.h"

#include <algorithm>
#include <cmath>

#include "data/dicomtypes/dicom_errors.h"
#include "dicom/media_library.h"

namespace station {
namespace {

// Fits the frame into the requested box, keeping its aspect and never enlarging it; -1 on either
// side means full size. For 1920x1080 in an 800x800 box, the height gives 1422x800, which is too
// wide, so the width decides: 800x450.
TPoint OutputSize(const TImageRequestInfo& request, int columns, int rows) {
  if (request.ImageWidth == -1 || request.ImageHeight == -1) return {columns, rows};
  const double aspect = double(columns) / rows;
  TPoint size;
  size.Y = std::clamp(request.ImageHeight, 1, rows);
  size.X = static_cast<int>(std::lrint(size.Y * aspect));
  if (request.ImageWidth < size.X) {
    size.X = std::clamp(request.ImageWidth, 1, columns);
    size.Y = static_cast<int>(std::lrint(size.X / aspect));
  }
  // Rounding can bring a side of a very narrow video to 0.
  return {std::max(size.X, 1), std::max(size.Y, 1)};
}

}  // namespace

void RenderVideoFrame(const LoadedImage& loaded, const TImageRequestInfo& request,
                      RenderedImage& result) {
  const TZRImageAttribute& attribute = loaded.Image->ImageAttribute;
  // OutputSize divides by the rows and clamps to both, so neither may be 0.
  if (attribute.Columns() < 1 || attribute.Rows() < 1) {
    throw EInvalidDICOM("A video without columns or rows");
  }
  const TPoint size = OutputSize(request, attribute.Columns(), attribute.Rows());
  const auto get_frame = MediaFunction<decltype(DCMTranscodeGetFrame)>("DCMTranscodeGetFrame");
  constexpr int kHeaders = 4096;
  std::vector<std::byte> picture(std::size_t(size.X) * size.Y * 3 + kHeaders);
  // Passes in the buffer's capacity; afterwards it is the length the picture is cut to.
  auto length = static_cast<std::int32_t>(picture.size());
  const bool is_png = request.ImageMIME == "image/png";
  if (!get_frame(loaded.Path.c_str(), request.ImageFrameNumber, size.Y, size.X, 3,
                 JpegQuality(request), is_png ? "image/png" : "image/jpeg", picture.data(),
                 &length)) {
    throw EInvalidDICOM("The video has no frame " + std::to_string(request.ImageFrameNumber) +
                        " that can be shown: " + MediaError());
  }
  picture.resize(length);
  result.ImageData = Binary(std::move(picture));

  // Users measure on the frames of a video as on any other image.
  DescribeImage(*loaded.Image, request, result);
  // The spacing stays that of the stored pixels; the scale, such as 800/1920, accounts for the
  // shrinking.
  const Float64Pair spacing = attribute.PixelSpacing(0);
  result.PresentationPixelSpacingX = spacing.Column;
  result.PresentationPixelSpacingY = spacing.Row;
  result.ImageScaleX = double(size.X) / attribute.Columns();
  result.ImageScaleY = double(size.Y) / attribute.Rows();
  result.IsCineLoopImage = true;
  if (result.CineDuration == 0) {  // a video runs whether or not it says so
    result.CineDuration = attribute.NumberOfFrames() * attribute.FrameTime();
  }
  result.WindowWidth = 256;
  result.WindowCenter = 127;
  result.ImageRequestOutInfo.ImageWidth = size.X;
  result.ImageRequestOutInfo.ImageHeight = size.Y;
}

}  // namespace station
