#include "platform/jpeg_encoder.h"

#include <turbojpeg.h>

#include <algorithm>
#include <memory>
#include <stdexcept>
#include <string>

#include "platform/image_ops.h"
#include "platform/parallel.h"

namespace station {
namespace {

// How colors are stored: as they are, or at half the size, where nobody asks for the best.
struct Sampling {
  int kind;
  int block;  // pixels a side that are coded together
};

Sampling ChooseSampling(const ConstImageView& pixels, int quality) {
  constexpr int kEveryPixel = 90;
  return pixels.channels > 1 && quality >= kEveryPixel ? Sampling{TJSAMP_444, 8}
                                                       : Sampling{TJSAMP_420, 16};
}

// The encoder reads gray in whole pairs of columns and rows.
PixelBuffer CopyToPairs(ConstImageView& gray) {
  const int width = (gray.width + 1) / 2 * 2, height = (gray.height + 1) / 2 * 2;
  PixelBuffer pixels(std::size_t(width) * height);
  const ImageView copy{pixels.data(), width, height, 1, 8, width};
  CopyReplicateBorder(gray, copy, 0, 0);
  gray.data = copy.data;
  gray.step = copy.step;
  return pixels;
}

PixelBuffer CompressBand(ConstImageView band, int sampling, int quality,
                         JpegScans scans = JpegScans::Once) {
  const int flags = TJFLAG_NOREALLOC | (scans == JpegScans::Progressive ? TJFLAG_PROGRESSIVE : 0);
  PixelBuffer pairs;
  if (band.channels == 1 && (band.width % 2 || band.height % 2)) pairs = CopyToPairs(band);
  const std::unique_ptr<void, int (*)(tjhandle)> encoder(tjInitCompress(), tjDestroy);
  PixelBuffer jpeg(tjBufSize(band.width, band.height, sampling));
  auto* bytes = reinterpret_cast<unsigned char*>(jpeg.data());
  const auto* pixels = reinterpret_cast<const unsigned char*>(band.data);
  unsigned long length = jpeg.size();
  int result = -1;
  if (encoder && band.channels == 1) {
    // Gray bytes are the brightness as it is stored; a constant stands for no color.
    const std::vector<unsigned char> no_color((band.width + 1) / 2, 128);
    const std::vector<unsigned char> plane(no_color.size() * ((band.height + 1) / 2), 128);
    const unsigned char* planes[] = {pixels, plane.data(), plane.data()};
    const int steps[] = {static_cast<int>(band.step), 0, 0};
    result = tjCompressFromYUVPlanes(encoder.get(), planes, band.width, steps, band.height,
                                     sampling, &bytes, &length, quality, flags);
  } else if (encoder) {
    result = tjCompress2(encoder.get(), pixels, band.width, static_cast<int>(band.step),
                         band.height, TJPF_BGRX, &bytes, &length, sampling, quality, flags);
  }
  if (result != 0) {
    throw std::runtime_error("The picture can't be compressed: " +
                             std::string(tjGetErrorStr2(encoder.get())));
  }
  jpeg.resize(length);
  return jpeg;
}

// A JPEG is a chain of marked segments up to the start of the scan (SOS), then the coded pixels,
// then an end marker of two bytes.
struct Parts {
  std::size_t size = 0;  // place of the picture's height in the frame header
  std::size_t scan = 0;  // of the SOS marker
  std::size_t data = 0;  // of the coded pixels
};

Parts FindParts(const PixelBuffer& jpeg) {
  Parts parts;
  for (std::size_t place = 2; place + 4 <= jpeg.size();) {
    const int marker = std::to_integer<int>(jpeg[place + 1]);
    const std::size_t next = place + 2 + std::to_integer<std::size_t>(jpeg[place + 2]) * 256 +
                             std::to_integer<std::size_t>(jpeg[place + 3]);
    if (marker == 0xC0) parts.size = place + 5;
    if (marker == 0xDA) {
      parts.scan = place;
      parts.data = next;
      return parts;
    }
    place = next;
  }
  throw std::logic_error("A JPEG without a scan");
}

void AppendNumber(std::vector<std::byte>& bytes, int number) {
  bytes.push_back(std::byte(number >> 8));
  bytes.push_back(std::byte(number & 0xFF));
}

}  // namespace

std::vector<std::byte> CompressJpeg(const Bitmap& bitmap, int quality, JpegScans scans) {
  // Bands that are coded on their own, at the same time, are what a JPEG calls restart intervals.
  constexpr int kSmallestBand = 256 * 1024;
  const ConstImageView pixels = bitmap.View();
  const Sampling sampling = ChooseSampling(pixels, quality);
  const int block = sampling.block;
  const int block_rows = (pixels.height + block - 1) / block;
  const int wanted = std::clamp(pixels.width * pixels.height / kSmallestBand, 1, ParallelThreads());
  const int rows = (block_rows + wanted - 1) / std::max(wanted, 1);
  const int blocks = rows * ((pixels.width + block - 1) / block);
  if (wanted == 1 || blocks > 0xFFFF || scans == JpegScans::Progressive) {
    const PixelBuffer jpeg = CompressBand(pixels, sampling.kind, quality, scans);
    return {jpeg.begin(), jpeg.end()};
  }

  std::vector<PixelBuffer> bands((block_rows + rows - 1) / rows);
  ParallelFor(static_cast<int>(bands.size()), [&](int i) {
    const int top = i * rows * block;
    const TRect band{0, top, pixels.width, std::min(top + rows * block, pixels.height)};
    bands[i] = CompressBand(pixels.Region(band), sampling.kind, quality);
  });

  const Parts parts = FindParts(bands[0]);
  std::vector<std::byte> jpeg(bands[0].begin(), bands[0].begin() + parts.scan);
  jpeg[parts.size] = std::byte(pixels.height >> 8);
  jpeg[parts.size + 1] = std::byte(pixels.height & 0xFF);
  AppendNumber(jpeg, 0xFFDD);  // the interval, in blocks
  AppendNumber(jpeg, 4);
  AppendNumber(jpeg, blocks);
  jpeg.insert(jpeg.end(), bands[0].begin() + parts.scan, bands[0].begin() + parts.data);
  for (std::size_t i = 0; i < bands.size(); ++i) {
    if (i > 0) AppendNumber(jpeg, 0xFFD0 + static_cast<int>((i - 1) % 8));
    jpeg.insert(jpeg.end(), bands[i].begin() + FindParts(bands[i]).data, bands[i].end() - 2);
  }
  AppendNumber(jpeg, 0xFFD9);
  return jpeg;
}

}  // namespace station
