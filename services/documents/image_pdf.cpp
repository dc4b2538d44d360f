#include "services/documents/image_pdf.h"

#include <algorithm>
#include <cmath>

#include "platform/pdf_writer.h"

namespace station {
namespace {

constexpr int kPointsPerInch = 72;
constexpr int kJpegQuality = 60;

// Programs that know no resolution may write 1 pixel an inch, and readers show no page that is
// longer than 200 inches.
bool HasResolution(const DecodedPicture& picture) {
  constexpr double kLongest = 200;
  return picture.DpiX > 0 && picture.DpiY > 0 && picture.Width / picture.DpiX <= kLongest &&
         picture.Height / picture.DpiY <= kLongest;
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
      const bool has_resolution = HasResolution(picture);
      const double x = has_resolution ? picture.DpiX : kPointsPerInch;
      const double y = has_resolution ? picture.DpiY : kPointsPerInch;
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
