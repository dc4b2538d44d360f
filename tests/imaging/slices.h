#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "foundation/geometry.h"
#include "tests/support/ct_image.h"

namespace station {

inline constexpr int kSliceSize = 64;
inline constexpr TPoint kBright{40, 20};

// A black slice with one bright pixel. Its columns are 0.6 mm apart, its rows 0.9.
inline std::shared_ptr<TZRDicomImage> MakeSlice(const std::vector<double>& position,
                                                const std::vector<double>& orientation) {
  const auto object = CTImage{.Size = kSliceSize}.Make();
  std::vector<std::uint16_t> pixels(kSliceSize * kSliceSize);
  pixels[kBright.Y * kSliceSize + kBright.X] = 4000;
  DCMSetImagePixel(object->Handle(), 1, 1, "MONOCHROME2", kSliceSize, kSliceSize, 16, 12, 11, 0, 1,
                   0, pixels.data(), pixels.size() * 2, nullptr, 75, 30, false);
  TDicomInfo& dataset = object->DicomInfo();
  dataset.SetTagStr({0x0020, 0x0052}, "1.2.3.7");
  dataset.SetTagFloatArray({0x0020, 0x0032}, position);
  dataset.SetTagFloatArray({0x0020, 0x0037}, orientation);
  dataset.SetTagFloatArray({0x0028, 0x0030}, {0.9, 0.6});
  dataset.SetTagFloatArray({0x0028, 0x1050}, {2000});
  dataset.SetTagFloatArray({0x0028, 0x1051}, {4000});
  return std::dynamic_pointer_cast<TZRDicomImage>(object);
}

// Its rows lead to the back, its columns to the feet.
inline std::shared_ptr<TZRDicomImage> MakeSagittalSlice() {
  return MakeSlice({-10, -20, 40}, {0, 1, 0, 0, 0, -1});
}
// What the bright pixel of that shows.
inline constexpr Float64Triple kBrightPlace{-10, -20 + 40 * 0.6, 40 - 20 * 0.9};

inline std::shared_ptr<TZRDicomImage> MakeAxialSlice(double z) {
  return MakeSlice({-30, -40, z}, {1, 0, 0, 0, 1, 0});
}

}  // namespace station
