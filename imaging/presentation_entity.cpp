#include "imaging/presentation_entity.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <numeric>
#include <stdexcept>

#include "foundation/log.h"
#include "imaging/color_mapping.h"
#include "imaging/sharpness_palette.h"
#include "imaging/stored_grays.h"
#include "platform/parallel.h"
#include "platform/pixel_buffer.h"

namespace station {
namespace {

// An image of our own between two steps.
class Buffer {
 public:
  Buffer(int width, int height, int channels, int depth)
      : pixels_(std::size_t(width) * height * channels * depth / 8),
        view_{pixels_.data(), width, height, channels, depth, width * channels * depth / 8} {}
  Buffer(Buffer&&) = default;
  Buffer& operator=(Buffer&&) = default;

  ImageView View() { return view_; }

 private:
  PixelBuffer pixels_;
  ImageView view_;
};

// Turned clockwise, then mirrored.
template <class Pixel>
void TurnPixels(const ConstImageView& source, const ImageView& target,
                const PresentationGeometry& geometry) {
  [[maybe_unused]] const bool swaps = geometry.QuarterTurns % 2 == 1;
  assert(target.width == (swaps ? source.height : source.width) &&
         target.height == (swaps ? source.width : source.height));
  // The first pixel of the target, and the ways in the source that lead to the next one and to the
  // one below.
  const std::ptrdiff_t pixel = source.PixelBytes(), row = source.step;
  const std::byte* first_pixel = source.data;
  const int turns = geometry.QuarterTurns;
  if (turns == 1 || turns == 2) first_pixel += (source.height - 1) * row;
  if (turns >= 2) first_pixel += (source.width - 1) * pixel;
  std::ptrdiff_t next = std::array{pixel, -row, -pixel, row}[turns];
  const std::ptrdiff_t below = std::array{row, pixel, -row, -pixel}[turns];
  if (geometry.HFlip) {
    first_pixel += (target.width - 1) * next;
    next = -next;
  }
  ParallelRows(target.height, target.width, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      const std::byte* from = first_pixel + y * below;
      Pixel* to = target.Row<Pixel>(y);
      for (int x = 0; x < target.width; ++x, from += next) {
        to[x] = *reinterpret_cast<const Pixel*>(from);
      }
    }
  });
}

// Of a picture that fills the geometry's destination, which may reach beyond the output.
ConstImageView SeenPart(const ConstImageView& picture, const PresentationGeometry& geometry,
                        const OutputArea& output) {
  const TRect& place = geometry.Destination;
  return picture.Region(
      {-place.Left, -place.Top, output.Width - place.Left, output.Height - place.Top});
}

// Fills the target with the part of an image that is shown, turned as it is seen.
void Place(const ConstImageView& image, const PresentationGeometry& geometry,
           Interpolation interpolation, const ImageView& target) {
  if (geometry.QuarterTurns == 0 && !geometry.HFlip) {
    return Resize(image.Region(geometry.Source), target, interpolation);
  }
  if (target.IsEmpty()) return;
  // From edge to edge, of which there is one more than there are pixels.
  const TRect source = Float64RectToRect(UnturnArea(
      geometry.Source, image.width + 1, image.height + 1, geometry.QuarterTurns, geometry.HFlip));
  const bool swaps = geometry.QuarterTurns % 2 == 1;
  Buffer upright(swaps ? target.height : target.width, swaps ? target.width : target.height,
                 image.channels, image.depth);
  Resize(image.Region(source), upright.View(), interpolation);
  if (image.channels == 3) {
    TurnPixels<std::array<std::byte, 3>>(upright.View(), target, geometry);
  } else if (image.depth == 8) {
    TurnPixels<std::uint8_t>(upright.View(), target, geometry);
  } else {
    TurnPixels<std::uint16_t>(upright.View(), target, geometry);
  }
}

template <class Sample>
void BurnOverlay(const OverlayBits& overlay, const ImageView& target, Sample gray) {
  const std::size_t count =
      std::min(overlay.Bits.size() * 8, std::size_t(overlay.Rows) * overlay.Columns);
  for (std::size_t byte = 0; byte * 8 < count; ++byte) {
    if (overlay.Bits[byte] == std::byte()) continue;
    for (std::size_t i = byte * 8; i < std::min(byte * 8 + 8, count); ++i) {
      if ((overlay.Bits[byte] >> (i % 8) & std::byte(1)) == std::byte()) continue;
      const int y = overlay.OriginRow + static_cast<int>(i / overlay.Columns);
      const int x = overlay.OriginColumn + static_cast<int>(i % overlay.Columns);
      if (x < 0 || y < 0 || x >= target.width || y >= target.height) continue;
      std::fill_n(target.Row<Sample>(y) + x * target.channels, target.channels, gray);
    }
  }
}

void BurnOverlay(const OverlayBits& overlay, const ImageView& target) {
  BurnOverlay(overlay, target,
              static_cast<std::uint8_t>(overlay.BurnValue < 0 ? 255 : overlay.BurnValue >> 8));
}

// Puts pixels on the screen, each made from what `from` points to.
template <class Sample, class ToPixel>
void DrawPixels(const ConstImageView& picture, const ImageView& target, ToPixel to_pixel) {
  const int width = std::min(picture.width, target.width), channels = picture.channels;
  ParallelRows(std::min(picture.height, target.height), width, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      const Sample* from = picture.Row<Sample>(y);
      std::uint32_t* to = target.Row<std::uint32_t>(y);
      for (int x = 0; x < width; ++x) to[x] = to_pixel(from + x * channels);
    }
  });
}

// Blue, green and red bytes, or gray ones.
void DrawBytes(const ConstImageView& picture, const ImageView& target) {
  using Byte = std::uint8_t;
  if (picture.channels == 1) {
    DrawPixels<Byte>(picture, target, [](const Byte* gray) { return Bitmap::FromGray(*gray); });
  } else {
    DrawPixels<Byte>(picture, target, [](const Byte* color) {
      return 0xFF000000u | color[0] | color[1] << 8 | color[2] << 16;
    });
  }
}

bool HasSize(const TRect& rect, const TRect& other) {
  return rect.Width() == other.Width() && rect.Height() == other.Height();
}

// Only what was padding before a filter may be so after it.
void KeepOffPadding(const ImageFrame& frame, const ConstImageView& source,
                    const ImageView& target) {
  if (!frame.Padding) return;
  const auto keep_off = [&]<class Sample>(Sample) {
    const int samples = source.width * source.channels;
    ParallelRows(source.height, samples, [&](int first, int last) {
      for (int y = first; y < last; ++y) {
        const Sample* from = source.Row<Sample>(y);
        Sample* to = target.Row<Sample>(y);
        for (int i = 0; i < samples; ++i) {
          if (!frame.IsPadding(from[i])) to[i] = static_cast<Sample>(frame.BesidePadding(to[i]));
        }
      }
    });
  };
  if (source.depth == 8) {
    frame.IsSigned ? keep_off(std::int8_t()) : keep_off(std::uint8_t());
  } else {
    frame.IsSigned ? keep_off(std::int16_t()) : keep_off(std::uint16_t());
  }
}

void ApplyFilter(const TZRFilterInfo& filter, const ImageFrame& frame, const ConstImageView& source,
                 const ImageView& target) {
  CopyImage(source, target);    // the border keeps its values
  constexpr int kLargest = 31;  // a file could ask for hours of work
  if (filter.Size > kLargest) {
    return LogMsgFmt("A filter of %d pixels a side is left out", filter.Size);
  }
  switch (filter.FilterType) {
    case FilterKernelType: {
      const std::int32_t sum = std::accumulate(filter.Kernel.begin(), filter.Kernel.end(), 0);
      FilterKernel(source, target, filter.Size, filter.Kernel, sum ? sum : 1, frame.IsSigned);
      KeepOffPadding(frame, source, target);
      break;
    }
    case FilterMedian:
    case FilterAdaptiveMedian:
      FilterRank(source, target, filter.Size, RankFilter::Median, frame.IsSigned);
      break;
    case FilterMinimum:
      FilterRank(source, target, filter.Size, RankFilter::Minimum, frame.IsSigned);
      break;
    case FilterMaximum:
      FilterRank(source, target, filter.Size, RankFilter::Maximum, frame.IsSigned);
  }
}

// Filters make values that the image has no bits for. Others would read only the bits that it has.
template <class Value>
void ClampToStoredBits(const ImageFrame& frame, const ImageView& values) {
  const auto clamp = [&]<class Sample>(Sample) {
    const auto least = static_cast<Sample>(frame.MinStored());
    const auto most = static_cast<Sample>(frame.MaxStored());
    for (int y = 0; y < values.height; ++y) {
      Sample* row = values.Row<Sample>(y);
      std::transform(row, row + values.width, row,
                     [=](Sample value) { return std::clamp(value, least, most); });
    }
  };
  frame.IsSigned ? clamp(std::make_signed_t<Value>()) : clamp(Value());
}

}  // namespace

TZRPresentationEntity::TZRPresentationEntity(std::shared_ptr<const ImageFrame> frame,
                                             RenderOptions options)
    : frame_(std::move(frame)), options_(options) {
  if (!frame_->IsComplete()) {
    throw std::invalid_argument("Invalid Image Rows " + std::to_string(frame_->Rows) +
                                " and/or Columns " + std::to_string(frame_->Columns));
  }
}

std::vector<std::uint16_t> TZRPresentationEntity::MakeGrays(const Presentation& presentation,
                                                            const PaletteOptions& options) const {
  return presentation.SharpnessDegree == 0 ? MakePalette(*frame_, presentation, options)
                                           : MakeSharpnessPalette(*frame_, presentation, options);
}

ConstImageView TZRPresentationEntity::FilteredPixels(const std::vector<TZRFilterInfo>& filters) {
  if (filters.empty()) return frame_->View();
  ConstImageView filtered = frame_->View();
  if (filters != applied_filters_) {
    PixelBuffer previous(frame_->Bytes().begin(), frame_->Bytes().end());
    filtered_.resize(previous.size());
    ImageView target{filtered_.data(),  filtered.width, filtered.height,
                     filtered.channels, filtered.depth, filtered.step};
    for (const TZRFilterInfo& filter : filters) {
      if (&filter != &filters.front()) previous = filtered_;
      filtered.data = previous.data();
      ApplyFilter(filter, *frame_, filtered, target);
    }
    applied_filters_ = filters;
    ++changes_;
  }
  filtered.data = filtered_.data();
  return filtered;
}

ConstImageView TZRPresentationEntity::MaskedPixels(const Presentation& presentation) {
  const ConstImageView filtered = FilteredPixels(presentation.Filters);
  if (presentation.UnsharpMaskDegree == 0 || filtered.channels != 1 || frame_->HighBit == 0) {
    return filtered;
  }
  const UnsharpMask mask{.Degree = presentation.UnsharpMaskDegree,
                         .Shown = ShownRange(*frame_, presentation, options_.Palette),
                         .EntireImage = options_.ApplyUnsharpMaskToEntireImage,
                         .Part = presentation.UnsharpMaskPart};
  const int step = filtered.width * filtered.PixelBytes();
  masked_.Pixels.resize(std::size_t(step) * filtered.height);
  const ImageView masked{
      masked_.Pixels.data(), filtered.width, filtered.height, 1, filtered.depth, step};
  if (masked_.Mask != mask || masked_.Filters != presentation.Filters) {
    ApplyUnsharpMask(*frame_, mask, filtered, masked);
    masked_.Mask = mask;
    masked_.Filters = presentation.Filters;
    ++changes_;
  }
  return masked;
}

ConstImageView TZRPresentationEntity::ScaledPixels(const ConstImageView& stored, int width,
                                                   int height) {
  scaled_.Pixels.resize(std::size_t(2) * width * height);
  const ImageView scaled{scaled_.Pixels.data(), width, height, 1, 16, 2 * width};
  if (scaled_.Source != stored.data || scaled_.Changes != changes_ ||
      scaled_.Geometry != geometry_ || scaled_.Interpolate != options_.Interpolate) {
    scaled_.Source = nullptr;  // lest half of it is taken for all
    Place(stored, geometry_, options_.Interpolate, scaled);
    scaled_.Source = stored.data;
    scaled_.Changes = changes_;
    scaled_.Geometry = geometry_;
    scaled_.Interpolate = options_.Interpolate;
  }
  return scaled;
}

Bitmap TZRPresentationEntity::RenderBitmap(Presentation& presentation, const OutputArea& output,
                                           PictureFormat format) {
  geometry_ = ComputeGeometry(frame_->Columns, frame_->Rows, presentation, output);
  if (!presentation.VOILUT.HasData()) ValidateVOILUT(*frame_, presentation, options_.Palette);
  const std::vector<std::uint16_t> palette = MakeGrays(presentation, options_.Palette);
  const ConstImageView stored = MaskedPixels(presentation);

  const std::uint8_t background = options_.BlackBackground ? 0 : 255;
  const bool is_gray = stored.channels == 1 && presentation.ColorMappingPalette.empty();
  Bitmap bitmap(
      output.Width, output.Height,
      is_gray && format == PictureFormat::Smallest ? Bitmap::Format::Gray : Bitmap::Format::Color);
  const TRect& destination = geometry_.Destination;
  const ImageView target = bitmap.View().Region(destination);
  const bool is_covered = target.width == output.Width && target.height == output.Height;
  if (!is_covered) bitmap.Fill(background);
  if (target.IsEmpty()) return bitmap;
  const bool has_overlays =
      options_.OverlayVisible && !(frame_->Overlays.empty() && presentation.Overlays.empty());
  const bool is_plain = is_gray && !has_overlays && !geometry_.IsWarped;
  const bool is_turned = geometry_.QuarterTurns != 0 || geometry_.HFlip;

  // Large gray images: scale the stored values, then look up only what is shown. Not with padding:
  // what lies between it and the image's values would draw a line around the image.
  constexpr std::int64_t kLarge = 1024 * 1024;
  const bool has_padding = frame_->Padding && !options_.Palette.DisablePixelPadding;
  const bool is_large = std::int64_t(stored.width) * stored.height > kLarge && stored.depth == 16 &&
                        !frame_->IsSigned && !has_padding;
  if (is_plain && !is_turned && HasSize(geometry_.Source, geometry_.Destination)) {
    ApplyTable(SeenPart(stored.Region(geometry_.Source), geometry_, output), palette, target);
    return bitmap;
  }
  if (is_plain && is_large) {
    const ConstImageView scaled = ScaledPixels(stored, destination.Width(), destination.Height());
    ApplyTable(SeenPart(scaled, geometry_, output), palette, target);
    return bitmap;
  }

  Buffer picture(stored.width, stored.height, stored.channels, 8);
  ApplyTable(stored, palette, picture.View());
  if (stored.channels == 1 && !is_gray) {
    Buffer colored(stored.width, stored.height, 3, 8);
    ApplyColors(picture.View(), ExpandColorMap(presentation.ColorMappingPalette), colored.View());
    picture = std::move(colored);
  }
  if (has_overlays) {
    for (const OverlayBits& overlay : frame_->Overlays) BurnOverlay(overlay, picture.View());
    for (const OverlayBits& overlay : presentation.Overlays) BurnOverlay(overlay, picture.View());
  }

  const bool is_in_place = bitmap.IsGray() && target.width == destination.Width() &&
                           target.height == destination.Height();
  Buffer scaled(is_in_place ? 0 : destination.Width(), destination.Height(), is_gray ? 1 : 3, 8);
  const ImageView shown = is_in_place ? target : scaled.View();
  if (geometry_.IsWarped) {
    WarpAffine(picture.View(), shown, geometry_.Warp, options_.Interpolate, background);
  } else {
    Place(picture.View(), geometry_, options_.Interpolate, shown);
  }
  if (is_in_place) return bitmap;
  const ConstImageView seen = SeenPart(shown, geometry_, output);
  if (bitmap.IsGray()) {
    CopyImage(seen, target);
  } else {
    DrawBytes(seen, target);
  }
  return bitmap;
}

void TZRPresentationEntity::RequireGray() const {
  if (frame_->SamplesPerPixel != 1) {
    throw std::invalid_argument("Only the pixels of gray images are single values");
  }
}

Bitmap TZRPresentationEntity::RenderDeepGrays(Presentation& presentation, const OutputArea& output,
                                              int bits) {
  RequireGray();
  if (bits <= 8 || bits > 16) {
    throw std::invalid_argument("No screen has grays of " + std::to_string(bits) + " bits");
  }
  geometry_ = ComputeGeometry(frame_->Columns, frame_->Rows, presentation, output);
  if (!presentation.VOILUT.HasData()) ValidateVOILUT(*frame_, presentation, options_.Palette);
  PaletteOptions options = options_.Palette;
  options.MaxGray = static_cast<std::uint16_t>((1 << bits) - 1);
  Buffer grays(frame_->Columns, frame_->Rows, 1, 16);
  ApplyTable(MaskedPixels(presentation), MakeGrays(presentation, options), grays.View());
  if (options_.OverlayVisible) {
    const auto burn = [&](const OverlayBits& overlay) {
      const int gray = overlay.BurnValue < 0 ? 0xFFFF : overlay.BurnValue;
      BurnOverlay(overlay, grays.View(), static_cast<std::uint16_t>(gray >> (16 - bits)));
    };
    std::ranges::for_each(frame_->Overlays, burn);
    std::ranges::for_each(presentation.Overlays, burn);
  }
  return DrawValues<std::uint16_t>(grays.View(), output, options_.Interpolate,
                                   options_.BlackBackground ? 0 : options.MaxGray, options.MaxGray);
}

Bitmap TZRPresentationEntity::RenderStoredValues(Presentation presentation,
                                                 const OutputArea& output) {
  RequireGray();
  return frame_->BitsAllocated == 8 ? RenderStoredValues<std::uint8_t>(presentation, output)
                                    : RenderStoredValues<std::uint16_t>(presentation, output);
}

template <class Value>
Bitmap TZRPresentationEntity::RenderStoredValues(Presentation& presentation,
                                                 const OutputArea& output) {
  geometry_ = ComputeGeometry(frame_->Columns, frame_->Rows, presentation, output);
  if (!presentation.VOILUT.HasData()) ValidateVOILUT(*frame_, presentation, options_.Palette);
  Buffer values(frame_->Columns, frame_->Rows, 1, 8 * sizeof(Value));
  const ConstImageView stored = MaskedPixels(presentation);
  CopyImage(stored, values.View());
  if (stored.data != frame_->Bytes().data()) ClampToStoredBits<Value>(*frame_, values.View());
  if (presentation.SharpnessDegree != 0) {
    const std::vector<std::uint16_t> table = MakeSharpnessTable(*frame_, presentation);
    for (int y = 0; y < frame_->Rows; ++y) {
      Value* row = values.View().Row<Value>(y);
      std::transform(row, row + frame_->Columns, row,
                     [&](Value value) { return static_cast<Value>(table[value]); });
    }
  }

  const StoredGrays grays(*frame_, presentation);
  if (options_.OverlayVisible) {
    const auto burn = [&](const OverlayBits& overlay) {
      const int gray = overlay.BurnValue < 0 ? 0xFFFF : overlay.BurnValue;
      BurnOverlay(overlay, values.View(), static_cast<Value>(grays.At(gray)));
    };
    std::ranges::for_each(frame_->Overlays, burn);
    std::ranges::for_each(presentation.Overlays, burn);
  }

  // Values between two pixels would be none of the image's.
  return DrawValues<Value>(values.View(), output, Interpolation::Nearest,
                           static_cast<Value>(grays.At(options_.BlackBackground ? 0 : 0xFFFF)),
                           std::numeric_limits<Value>::max());
}

template <class Value>
Bitmap TZRPresentationEntity::DrawValues(const ConstImageView& values, const OutputArea& output,
                                         Interpolation interpolation, Value background,
                                         Value most) const {
  Bitmap bitmap(output.Width, output.Height, Bitmap::Format::Color);
  std::fill_n(bitmap.View().Row<std::uint32_t>(0), std::size_t(output.Width) * output.Height,
              ColorOfStoredValue(background));
  Buffer picture(geometry_.Destination.Width(), geometry_.Destination.Height(), 1,
                 8 * sizeof(Value));
  if (geometry_.IsWarped) {
    WarpAffine(values, picture.View(), geometry_.Warp, interpolation, background);
  } else {
    Place(values, geometry_, interpolation, picture.View());
  }
  DrawPixels<Value>(
      SeenPart(picture.View(), geometry_, output), bitmap.View().Region(geometry_.Destination),
      [most](const Value* value) {
        return ColorOfStoredValue(std::min(*value, most));  // which enlarging may exceed
      });
  return bitmap;
}

}  // namespace station
