#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "contract/wadolibrary.h"
#include "dicom/image/image.h"
#include "imaging/image_frame.h"
#include "platform/rpc/service.h"

namespace station {

// What a caller kept of an earlier answer and hands in again, so that nothing needs to be read and
// decoded a second time. It stays the caller's; all of it may be missing.
struct KeptImage {
  std::span<const std::byte> ImageHeader;  // the data set without its pixels
  std::span<const std::byte> PRHeader;     // that of the presentation state
  std::span<const std::byte> Pixels;
  const TZRCachedImageAttrInfo* AttrInfo = nullptr;  // of the pixels
};

// Whether the caller is in this process, so that addresses mean something to him.
bool SharesMemory(const Message& message, const Transport& transport);

// A block of this process that a caller hands in again; nothing for any other address.
std::span<const std::byte> Block(std::int64_t address, std::int64_t size);

// Gives the caller a copy that is his: DLLFreeMemory frees it.
void HandOut(std::span<const std::byte> bytes, std::int64_t& address, std::int64_t& size);
// The pixels and the modality table.
void HandOut(const ImageFrame& frame, TZRCachedImageInfo& to);
void HandOut(const ImageFrame& frame, TZRCachedImageInfoDebug& to);

// The frame that the caller kept. Null when there is none, or when what he says of it can't be.
std::shared_ptr<const ImageFrame> MakeKeptFrame(const KeptImage& kept, const TZRDicomImage& image,
                                                int number);
// The same for who has no image but the modality table, and wants nothing but values.
std::shared_ptr<const ImageFrame> MakeKeptFrame(const KeptImage& kept,
                                                std::span<const std::byte> modality_table);

}  // namespace station
