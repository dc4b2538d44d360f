/*
 * Builds small DICOM images in memory through the public functions and reads them back the same
 * way. An Image holds the attributes, counting() makes pixel bytes of the size that they imply,
 * and holding() puts both into a new object and hands over its ownership. read_frame() and slice()
 * then give a stored frame and a stretch of the source bytes, which a test can compare.
 */
#pragma once

#include <cstdint>
#include <numeric>
#include <string>
#include <vector>

#include "quennic.hpp"

namespace quennic {

using Bytes = std::vector<std::uint8_t>;

// An image that tests make through the public interface.
struct Image {
  const char* photometric = "MONOCHROME2";
  std::uint16_t samples = 1;
  std::uint16_t rows = 4;
  std::uint16_t columns = 6;
  std::uint16_t bits_allocated = 16;
  std::uint16_t bits_stored = 12;
  std::uint32_t frames = 1;

  // Stores pixels as they are.
  ObjectOwner holding(const Bytes& pixels) const {
    ObjectOwner object(DCMNewDDO());
    DcmItem* dataset = DCMGetDICOMDataset(object.get());
    DCMSetDICOMTagStr(dataset, 0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.7");
    DCMSetDICOMTagStr(dataset, 0x0008, 0x0018, "1.2.3.4");
    DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "Doe^Jane");
    DCMSetDICOMTagUint16(dataset, 0x0028, 0x0002, samples);
    DCMSetDICOMTagStr(dataset, 0x0028, 0x0004, photometric);
    DCMSetDICOMTagStr(dataset, 0x0028, 0x0008, std::to_string(frames).c_str());
    DCMSetDICOMTagUint16(dataset, 0x0028, 0x0010, rows);
    DCMSetDICOMTagUint16(dataset, 0x0028, 0x0011, columns);
    DCMSetDICOMTagUint16(dataset, 0x0028, 0x0100, bits_allocated);
    DCMSetDICOMTagUint16(dataset, 0x0028, 0x0101, bits_stored);
    // The high bit counts from zero: 12 stored bits give 11.
    DCMSetDICOMTagUint16(dataset, 0x0028, 0x0102, static_cast<std::uint16_t>(bits_stored - 1));
    DCMSetDICOMTagUint16(dataset, 0x0028, 0x0103, 0);
    // The planar configuration has a meaning only with several samples per pixel; 0 keeps the
    // samples of a pixel together.
    if (samples > 1) DCMSetDICOMTagUint16(dataset, 0x0028, 0x0006, 0);
    DCMAddUint8Pixel(pixels.data(), static_cast<std::uint32_t>(pixels.size()), 0x7FE0, 0x0010,
                     dataset);
    return object;
  }

  std::size_t frame_bytes() const {
    // Each row is rounded up to whole bytes: 6 columns of 16 bits take 12 bytes, 6 columns of 1
    // bit take one.
    return std::size_t{rows} * ((columns * samples * bits_allocated + 7u) / 8);
  }

  // Bytes that count on, no two frames alike.
  Bytes counting() const {
    Bytes pixels(frame_bytes() * frames);
    // With 16 bits allocated the odd bytes are the high ones of little-endian words and stay below
    // 16, so that each word fits into 12 bits.
    for (std::size_t i = 0; i < pixels.size(); ++i)
      pixels[i] = static_cast<std::uint8_t>(bits_allocated == 16 && i % 2 ? i / 512 % 16 : i * 7);
    return pixels;
  }
};

inline Bytes read_frame(const ObjectOwner& object, std::uint32_t frame, std::size_t size) {
  Bytes pixels(size);
  // An empty result marks a failed read, so it cannot equal a frame that has bytes.
  if (!DCMReadImagePixels(object.get(), frame, pixels.data())) pixels.clear();
  return pixels;
}

// The caller keeps start + length within bytes.
inline Bytes slice(const Bytes& bytes, std::size_t start, std::size_t length) {
  return {bytes.begin() + static_cast<std::ptrdiff_t>(start),
          bytes.begin() + static_cast<std::ptrdiff_t>(start + length)};
}

// Group 2 is the file meta information, which stands outside the dataset.
inline const char* text(const ObjectOwner& object, std::uint16_t group, std::uint16_t element) {
  return DCMGetDICOMTagStr(
      group == 2 ? DCMGetMetaInfo(object.get()) : DCMGetDICOMDataset(object.get()), group, element);
}

}  // namespace quennic
