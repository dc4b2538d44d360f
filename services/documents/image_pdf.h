#pragma once

#include <span>
#include <vector>

#include "platform/picture.h"
#include "platform/rpc/record.h"

namespace station {

// Pixels an inch of a page that was made of a picture.
struct PageResolution {
  int DPIX = 72;
  int DPIY = 72;
};

// Scanned pages and other pictures as a PDF document: a page each, or each page of a TIFF file, as
// large as the picture was scanned. One that doesn't tell its resolution gets a point a pixel.
// Throws EInvalidPicture.
Binary PicturesToPdf(std::span<const Binary> pictures,
                     std::vector<PageResolution>* pages = nullptr);

}  // namespace station
