#include <cmath>
#include <numbers>
#include <stdexcept>

#include "foundation/config/compression_settings.h"
#include "foundation/config/config_main.h"
#include "foundation/config/drawing_settings.h"
#include "imaging/picture/picture.h"
#include "platform/jpeg_encoder.h"

namespace station {
namespace {

std::uint32_t Blue(std::uint32_t pixel) {
  return pixel & 0xFF;
}
std::uint32_t Green(std::uint32_t pixel) {
  return pixel >> 8 & 0xFF;
}
std::uint32_t Red(std::uint32_t pixel) {
  return pixel >> 16 & 0xFF;
}

[[noreturn]] void ThrowDepth(int bits) {
  throw std::invalid_argument("No picture has " + std::to_string(bits) + " bits a pixel");
}

}  // namespace

TPoint TZRPicture::CalcScaledRect(TPoint room) const {
  const TZRPSDisplayedAreaInfo info = Attached().DisplayedAreaInfo();
  const double turn = info.RotationAngle * std::numbers::pi / 180;
  const double cosine = std::abs(std::cos(turn)), sine = std::abs(std::sin(turn));
  const TFloat64Rect area = SeenInOwnSize().value_or(info.DisplayedArea);
  const double width = area.Right - area.Left + 1;
  const double height = (area.Bottom - area.Top + 1) * info.AspectRatio;
  const double ratio = (width * cosine + height * sine) / (width * sine + height * cosine);
  if (ratio > double(room.X) / room.Y) {
    return {room.X, std::max(static_cast<int>(std::lrint(room.X / ratio)), 1)};
  }
  return {std::max(static_cast<int>(std::lrint(room.Y * ratio)), 1), room.Y};
}

Bitmap TZRPicture::ExportToBMP(TPoint room) {
  if (has_old_layers_) ReadLayers();
  Rendered rendered = Render(CalcScaledRect(room), Purpose::Export);
  DrawLayers(rendered, Purpose::Export, rendered.Image);
  return std::move(rendered.Image);
}

std::vector<std::byte> TZRPicture::ExportToJpeg(std::optional<TPoint> room) {
  auto& config = Configuration();
  if (!room) {
    const TPoint native{pixels_->Columns, pixels_->Rows};
    room = config.Drawing().UseOldImageClipboardCopy.GetValue() ? native : TPoint{1024, 1024};
  }
  return CompressJpeg(ExportToBMP(*room), config.Compression().JPEGQuality.GetValue(),
                      JpegScans::Progressive);
}

PixelBuffer TZRPicture::RenderToStream(int bits, TPoint size, bool image_only) {
  if (bits == 16 && pixels_->BitsAllocated == 16 && pixels_->SamplesPerPixel == 1) {
    return RenderOwnPixels(size, image_only);
  }
  if (bits != 8 && bits != 24) ThrowDepth(bits);
  return RenderPixels(Purpose::Print, bits, size, image_only);
}

PixelBuffer TZRPicture::RenderOwnPixels(TPoint size, bool image_only) {
  const int bits = pixels_->BitsAllocated * pixels_->SamplesPerPixel;
  if (bits != 8 && bits != 16 && bits != 24) ThrowDepth(bits);
  return RenderPixels(Purpose::OwnPixels, bits, size, image_only);
}

PixelBuffer TZRPicture::RenderPixels(Purpose purpose, int bits, TPoint size, bool image_only) {
  if (has_old_layers_) ReadLayers();
  Rendered rendered = Render(size, purpose, /*in_grays=*/bits != 24);
  if (!image_only) DrawLayers(rendered, purpose, rendered.Image);

  PixelBuffer stream(std::size_t(size.X) * size.Y * bits / 8);
  std::byte* to = stream.data();
  for (int y = 0; y < size.Y; ++y) {
    const auto* row = std::as_const(rendered.Image).View().Row<std::uint32_t>(y);
    for (int x = 0; x < size.X; ++x) {
      const std::uint32_t pixel = row[x];
      if (bits == 8) {
        *to++ = std::byte(purpose == Purpose::OwnPixels ? Green(pixel) : Bitmap::ToGray(pixel));
        continue;
      }
      if (bits == 24) *to++ = std::byte(Blue(pixel));
      *to++ = std::byte(Green(pixel));
      *to++ = std::byte(Red(pixel));
    }
  }
  return stream;
}

}  // namespace station
