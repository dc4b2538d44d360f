#include "services/documents/image_pdf.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/pdf_writer.h"

namespace station {
namespace {

constexpr int kPointsPerInch = 72;
constexpr int kJpegQuality = 60;

// Pixels an inch. Programs that know no resolution may write 1, and readers show no page that is
// longer than 200 inches.
std::pair<double, double> ResolutionOf(const DecodedPicture& picture) {
  constexpr double kLongest = 200;
  if (picture.DpiX > 0 && picture.DpiY > 0 && picture.Width / picture.DpiX <= kLongest &&
      picture.Height / picture.DpiY <= kLongest) {
    return {picture.DpiX, picture.DpiY};
  }
  const double dpi =
      std::max<double>(kPointsPerInch, std::max(picture.Width, picture.Height) / kLongest);
  return {dpi, dpi};
}

}  // namespace

Binary PicturesToPdf(std::span<const Binary> pictures, std::vector<PageResolution>* pages) {
  PdfWriter document({.Title = "Scanned Document",
                      .Author = "Tolvane Inc.",
                      .Subject = "Scanned Document",
                      .Creator = "Tolvane Inc."});
  for (const Binary& file : pictures) {
    if (FindPictureFileFormat(file) == PictureFileFormat::Unknown) {
      throw EInvalidPicture("Could not read image stream");
    }
    const int count = CountPicturePages(file);
    for (int i = 0; i < count; ++i) {
      const DecodedPicture picture = DecodePicture(file, i);
      const auto [x, y] = ResolutionOf(picture);
      document.AddPage(picture, std::max(1.0, std::round(picture.Width * kPointsPerInch / x)),
                       std::max(1.0, std::round(picture.Height * kPointsPerInch / y)),
                       kJpegQuality);
      if (pages) {
        pages->push_back({static_cast<int>(std::lround(x)), static_cast<int>(std::lround(y))});
      }
    }
  }
  return document.Finish();
}

}  // namespace station
