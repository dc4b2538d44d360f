#include "services/render/render_video.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fstream>

#include "data/dicomtypes/dicom_errors.h"
#include "platform/jpeg_encoder.h"
#include "platform/png_encoder.h"

namespace station {
namespace {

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
  return {std::max(size.X, 1), std::max(size.Y, 1)};
}

}  // namespace

std::vector<FileRange> FindVideo(const std::filesystem::path& path) {
  std::uint32_t count = 0;
  DCMGetLengthAndOffsetPixelsData(path.c_str(), 0, nullptr, nullptr, &count);
  std::vector<std::uint64_t> lengths(count), positions(count);
  std::uint64_t *first_length = lengths.data(), *first_position = positions.data();
  if (!DCMGetLengthAndOffsetPixelsData(path.c_str(), count, &first_length, &first_position,
                                       &count)) {
    throw EInvalidDICOM("Error of <DCMGetLengthAndOffsetPixelsData> DICOM API");
  }

  // Each fragment but the first is told here by its tag and length.
  constexpr std::array<unsigned char, 4> kFragment = {0xFE, 0xFF, 0x00, 0xE0};
  std::vector<FileRange> video = {{positions[0], lengths[0]}};
  std::ifstream file(path, std::ios::binary);
  for (;;) {
    const std::uint64_t next = video.back().position + video.back().length;
    std::array<unsigned char, 8> header;
    file.seekg(static_cast<std::streamoff>(next));
    if (!file.read(reinterpret_cast<char*>(header.data()), header.size())) break;
    if (!std::equal(kFragment.begin(), kFragment.end(), header.begin())) break;
    const std::uint64_t length =
        header[4] | header[5] << 8 | header[6] << 16 | std::uint64_t(header[7]) << 24;
    video.push_back({next + header.size(), length});
  }
  return video;
}

void RenderVideoFrame(const LoadedImage& loaded, const TImageRequestInfo& request,
                      RenderedImage& result) {
  const TZRImageAttribute& attribute = loaded.Image->ImageAttribute;
  if (attribute.Columns() < 1 || attribute.Rows() < 1) {
    throw EInvalidDICOM("A video without columns or rows");
  }
  const TPoint size = OutputSize(request, attribute.Columns(), attribute.Rows());
  const Bitmap picture = ReadVideoFrame(loaded.Path, FindVideo(loaded.Path),
                                        std::max(request.ImageFrameNumber, 0), size.X, size.Y);
  result.ImageData =
      Binary(request.ImageMIME == "image/png" ? CompressPng(picture)
                                              : CompressJpeg(picture, JpegQuality(request)));
  result.IsCineLoopImage = true;
  result.CineDuration = attribute.CineDuration();
  if (result.CineDuration == 0) {  // a video runs whether or not it says so
    result.CineDuration = attribute.NumberOfFrames() * attribute.FrameTime();
  }
  result.WindowWidth = 256;
  result.WindowCenter = 127;
  result.ImageRequestOutInfo.ImageWidth = size.X;
  result.ImageRequestOutInfo.ImageHeight = size.Y;
}

}  // namespace station
