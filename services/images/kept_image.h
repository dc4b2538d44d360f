#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "contract/wadolibrary.h"
#include "dicom/image/image.h"
#include "imaging/image_frame.h"
#include "platform/rpc/service.h"

namespace station {

// Parts of an earlier result that a caller kept and passes in again, to spare reading and decoding
// the image a second time. The caller owns them; each of them may be missing.
struct KeptImage {
  std::span<const std::byte> ImageHeader;  // the data set without its pixels
  std::span<const std::byte> PRHeader;     // that of the presentation state
  std::span<const std::byte> Pixels;
  const TZRCachedImageAttrInfo* AttrInfo = nullptr;  // of the pixels
};

// Whether the caller is in this process, so that it can use addresses.
bool SharesMemory(const Message& message, const Transport& transport);

// The block of this process at an address that a caller passes in; empty for any other address.
std::span<const std::byte> Block(std::int64_t address, std::int64_t size);

// Gives the caller a copy to own, which DLLFreeMemory frees.
void HandOut(std::span<const std::byte> bytes, std::int64_t& address, std::int64_t& size);
// The pixels and the modality table.
void HandOut(const ImageFrame& frame, TZRCachedImageInfo& to);
void HandOut(const ImageFrame& frame, TZRCachedImageInfoDebug& to);

// The frame that the caller kept. Null if there is none, or if its description can't be true.
std::shared_ptr<const ImageFrame> MakeKeptFrame(const KeptImage& kept, const TZRDicomImage& image,
                                                int number);
// The same for callers without the image, who only ask for values.
std::shared_ptr<const ImageFrame> MakeKeptFrame(const KeptImage& kept,
                                                std::span<const std::byte> modality_table,
                                                int number);

}  // namespace station
