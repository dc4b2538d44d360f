#include "services/images/kept_image.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>
#include <optional>
#include <utility>
#include <vector>

#include "host/dll_server.h"
#include "imaging/read_frame.h"
#include "platform/local_memory.h"
#include "platform/rpc/message.h"

namespace station {
namespace {

std::span<const std::byte> TableBytes(const ImageFrame& frame) {
  if (!frame.ModalityLUT.HasData()) return {};
  return std::as_bytes(std::span(frame.ModalityLUT.Entries()));
}

Binary Copy(std::span<const std::byte> bytes) {
  return std::vector<std::byte>(bytes.begin(), bytes.end());
}

// False when the caller's description doesn't fit the pixels that came with it.
bool SetFormat(const TZRCachedImageAttrInfo& a, ImageFrame& frame) {
  frame.BitsAllocated = a.BitsAllocated;
  frame.HighBit = a.HighBit;
  frame.IsSigned = a.PixelRepresentation == 1;
  frame.RescaleSlope = a.RescaleSlope;
  frame.RescaleIntercept = a.RescaleIntercept;
  return (a.BitsAllocated == 8 || a.BitsAllocated == 16) && a.HighBit >= 0 &&
         a.HighBit < a.BitsAllocated && std::isfinite(a.RescaleSlope) &&
         std::isfinite(a.RescaleIntercept);
}

// The stored values between which a film has one window, though the frame alone may have others.
std::optional<std::pair<std::int32_t, std::int32_t>> ToldRange(const TZRCachedImageAttrInfo& a,
                                                               const ImageFrame& frame) {
  const bool is_straight = frame.RescaleSlope > 0 && !frame.ModalityLUT.HasData();
  if (!a.ValidMinMaxPixelValue || !is_straight) return std::nullopt;
  const auto stored = [&](double value) {
    value = (value - frame.RescaleIntercept) / frame.RescaleSlope;
    return static_cast<std::int32_t>(
        std::lrint(std::clamp<double>(value, frame.MinStored(), frame.MaxStored())));
  };
  if (!std::isfinite(a.MinPixelValue) || !std::isfinite(a.MaxPixelValue)) return std::nullopt;
  return std::pair(stored(a.MinPixelValue), stored(a.MaxPixelValue));
}

}  // namespace

bool SharesMemory(const Message& message, const Transport& transport) {
  return message.DirectChannel || dynamic_cast<const TZRDLLServer*>(&transport);
}

std::span<const std::byte> Block(std::int64_t address, std::int64_t size) {
  const void* block = reinterpret_cast<const void*>(address);
  if (size <= 0 || LocalBlockSize(block) < static_cast<std::uint64_t>(size)) return {};
  return {static_cast<const std::byte*>(block), static_cast<std::size_t>(size)};
}

void HandOut(std::span<const std::byte> bytes, std::int64_t& address, std::int64_t& size) {
  if (bytes.empty()) return;
  void* block = AllocateLocal(bytes.size());
  if (!block) throw std::bad_alloc();
  std::memcpy(block, bytes.data(), bytes.size());
  address = reinterpret_cast<std::intptr_t>(block);
  size = static_cast<std::int64_t>(bytes.size());
}

void HandOut(const ImageFrame& frame, TZRCachedImageInfo& to) {
  HandOut(frame.Bytes(), to.PixelDataPtr, to.PixelDataSize);
  HandOut(TableBytes(frame), to.LUTDataPtr, to.LUTDataSize);
}

void HandOut(const ImageFrame& frame, TZRCachedImageInfoDebug& to) {
  to.PixelData = Copy(frame.Bytes());
  to.LUTData = Copy(TableBytes(frame));
}

std::shared_ptr<const ImageFrame> MakeKeptFrame(const KeptImage& kept, const TZRDicomImage& image,
                                                int number) {
  if (kept.Pixels.empty() || !kept.AttrInfo) return nullptr;
  const TZRCachedImageAttrInfo& a = *kept.AttrInfo;
  // Drawings in spare bits of the samples were taken out of these pixels, and only the file has
  // them.
  const bool has_drawings = std::ranges::any_of(image.Overlays(), [](const auto& overlay) {
    return overlay.OverlayBitsAllocated() > 1 && !overlay.TagExists({overlay.Group, 0x3000});
  });
  if (has_drawings) return nullptr;
  auto frame = std::make_shared<ImageFrame>(DescribeImageFrame(image, number));
  const bool is_same = a.FrameNumber == number && a.Width == frame->Columns &&
                       a.Height == frame->Rows && a.SamplesPerPixel == frame->SamplesPerPixel;
  if (!is_same || !SetFormat(a, *frame)) return nullptr;
  if (!frame->StoredRange) frame->StoredRange = ToldRange(a, *frame);
  frame->BorrowedPixels = kept.Pixels;
  return frame->IsComplete() ? frame : nullptr;
}

std::shared_ptr<const ImageFrame> MakeKeptFrame(const KeptImage& kept,
                                                std::span<const std::byte> modality_table,
                                                int number) {
  if (kept.Pixels.empty() || !kept.AttrInfo) return nullptr;
  const TZRCachedImageAttrInfo& a = *kept.AttrInfo;
  auto frame = std::make_shared<ImageFrame>();
  frame->Columns = a.Width;
  frame->Rows = a.Height;
  frame->SamplesPerPixel = a.SamplesPerPixel;
  frame->BorrowedPixels = kept.Pixels;
  const bool is_possible =
      a.FrameNumber == number && (a.SamplesPerPixel == 1 || a.SamplesPerPixel == 3);
  if (!is_possible || !SetFormat(a, *frame) || !frame->IsComplete()) return nullptr;
  if (!modality_table.empty()) {
    std::vector<std::uint16_t> entries(modality_table.size() / sizeof(std::uint16_t));
    std::memcpy(entries.data(), modality_table.data(), entries.size() * sizeof(std::uint16_t));
    frame->ModalityLUT = {a.LUTMinPixel, static_cast<std::uint16_t>(a.LUTBits), std::move(entries)};
  }
  return frame;
}

}  // namespace station
