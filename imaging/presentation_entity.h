#pragma once

#include <memory>
#include <vector>

#include "imaging/image_frame.h"
#include "imaging/presentation.h"
#include "imaging/presentation_geometry.h"
#include "imaging/pvalue_palette.h"
#include "imaging/unsharp_mask.h"
#include "platform/bitmap.h"

namespace station {

struct RenderOptions {
  PaletteOptions Palette;
  Interpolation Interpolate = Interpolation::Cubic;
  bool BlackBackground = true;
  bool OverlayVisible = true;
  bool ApplyUnsharpMaskToEntireImage = true;
};

enum class PictureFormat {
  Smallest,  // gray bytes where nothing has a color
  Color      // 32 bits, to be drawn on
};

// Draws one frame as a presentation wants it: filters, window, colors, overlays, turned and scaled
// into a bitmap of the output's size. Where only the window changes, filters don't run again, and
// large images keep the size in which they were shown; nor does the unsharp mask run where only the
// visible part changes.
class TZRPresentationEntity {
 public:
  explicit TZRPresentationEntity(std::shared_ptr<const ImageFrame> frame,
                                 RenderOptions options = {});

  void SetOptions(const RenderOptions& options) { options_ = options; }

  // Mends a window that doesn't suit the image in `presentation` itself, so that the caller can
  // tell it. Throws std::invalid_argument when there is nothing to show.
  Bitmap RenderBitmap(Presentation& presentation, const OutputArea& output,
                      PictureFormat format = PictureFormat::Smallest);

  // The stored values with the filters, the unsharp mask and the sharpness of the presentation, in
  // no window, as ColorOfStoredValue has them. For gray images; throws std::invalid_argument for
  // others.
  Bitmap RenderStoredValues(Presentation presentation, const OutputArea& output);

  // For screens that show more than 256 grays: each as ColorOfStoredValue has it, from 0 for black
  // to the highest of so many bits. For gray images; throws std::invalid_argument for others.
  Bitmap RenderDeepGrays(Presentation& presentation, const OutputArea& output, int bits);

  // Where the last picture lies in its bitmap, and at which scale.
  const PresentationGeometry& Geometry() const { return geometry_; }

 private:
  template <class Value>
  Bitmap RenderStoredValues(Presentation& presentation, const OutputArea& output);
  template <class Value>
  Bitmap DrawValues(const ConstImageView& values, const OutputArea& output,
                    Interpolation interpolation, Value background, Value most) const;
  void RequireGray() const;
  std::vector<std::uint16_t> MakeGrays(const Presentation& presentation,
                                       const PaletteOptions& options) const;
  ConstImageView FilteredPixels(const std::vector<TZRFilterInfo>& filters);
  ConstImageView MaskedPixels(const Presentation& presentation);
  ConstImageView ScaledPixels(const ConstImageView& stored, int width, int height);

  std::shared_ptr<const ImageFrame> frame_;
  RenderOptions options_;
  PresentationGeometry geometry_;
  std::vector<TZRFilterInfo> applied_filters_;
  PixelBuffer filtered_;
  struct {
    std::vector<TZRFilterInfo> Filters;
    UnsharpMask Mask;
    PixelBuffer Pixels;
  } masked_;
  int changes_ = 0;  // of either
  struct {
    const std::byte* Source = nullptr;
    int Changes = 0;  // that it has seen
    PresentationGeometry Geometry;
    Interpolation Interpolate{};
    PixelBuffer Pixels;
  } scaled_;
};

}  // namespace station
