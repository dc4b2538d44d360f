#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "contract/wadolibrary.h"
#include "dicom/image/image.h"
#include "imaging/image_frame.h"
#include "imaging/presentation.h"

namespace station {

// What a caller kept of an earlier answer and hands in again, so that nothing needs to be read and
// decoded a second time. It stays the caller's; all of it may be missing.
struct KeptImage {
  std::span<const std::byte> ImageHeader;  // the data set without its pixels
  std::span<const std::byte> PRHeader;     // that of the presentation state
  std::span<const std::byte> Pixels;
  const TZRCachedImageAttrInfo* AttrInfo = nullptr;  // of the pixels
};

// What the caller must know of the pixels that he gets.
TZRCachedImageAttrInfo DescribePixels(const TZRDicomImage& image, const ImageFrame& frame,
                                      int number, const Presentation& presentation);

// The frame that the caller kept. Null when there is none, or when what he says of it can't be.
std::shared_ptr<const ImageFrame> MakeKeptFrame(const KeptImage& kept, const TZRDicomImage& image,
                                                int number);

}  // namespace station
