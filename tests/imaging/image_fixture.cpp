/*
 * Turns the fields of an ImageFixture into a DICOM file on disk. Save fills one dataset from top
 * to bottom: fixed attributes, lookup tables, palette and overlays, then windows and rescaling,
 * and last the samples. The helpers each append their attributes to the item they are given and
 * skip empty tables. Bit depth, sign and shift, once worked out in Save, must agree between the
 * attributes and the samples, since a reader decodes the samples by those attributes.
 */
#include "tests/imaging/image_fixture.h"

#include <algorithm>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dctk.h"

namespace {

constexpr int kColumns = 64, kRows = 32;

// A decimal string in DICOM holds at most 16 characters, so a longer number loses its last
// decimals: 1234567890.5 becomes 1234567890.50000.
void PutNumber(DcmItem& item, const DcmTagKey& tag, double value) {
  item.putAndInsertString(tag, std::to_string(value).substr(0, 16).c_str());
}

// The -2 makes DCMTK append a new item at each call, even where the sequence exists already. The
// parent owns the item.
DcmItem& AddItem(DcmItem& parent, const DcmTagKey& sequence) {
  DcmItem* item = nullptr;
  parent.findOrCreateSequenceItem(sequence, item, -2);
  return *item;
}

// Takes the table by value because packing overwrites it.
void PutTable(DcmItem& dataset, const DcmTagKey& sequence, std::vector<std::uint16_t> lut,
              int first, const ImageFixture& image) {
  if (lut.empty()) return;
  DcmItem& item = AddItem(dataset, sequence);
  // Built before the packing, so it counts entries and not words. A negative first value wraps:
  // -2048 is stored as 0xF800, and a signed descriptor reads the same bits as -2048 again.
  const Uint16 descriptor[] = {static_cast<Uint16>(lut.size()), static_cast<Uint16>(first),
                               static_cast<Uint16>(image.lut_bits)};
  if (image.has_signed_descriptors) {
    item.putAndInsertSint16Array(DcmTag(DCM_LUTDescriptor, EVR_SS),
                                 reinterpret_cast<const Sint16*>(descriptor), 3);
  } else {
    item.putAndInsertUint16Array(DCM_LUTDescriptor, descriptor, 3);
  }
  if (image.lut_bits == 8) {
    // Packs in place, the earlier entry in the low byte: 1, 2, 3, 4 become 0x0201, 0x0403. The
    // number of entries must be even.
    for (std::size_t i = 0; i < lut.size(); i += 2) lut[i / 2] = lut[i] | lut[i + 1] << 8;
    lut.resize(lut.size() / 2);
  }
  item.putAndInsertUint16Array(DcmTag(DCM_LUTData, EVR_OW), lut.data(), lut.size());
}

void PutPalette(DcmItem& dataset, std::vector<std::uint16_t> colors) {
  if (colors.empty()) return;
  const Uint16 descriptor[] = {static_cast<Uint16>(colors.size()), 0, 16};
  // Green comes last because the reversal stays in the table; red and blue must be written before
  // it.
  for (const Uint16 color : {0, 2, 1}) {
    if (color == 1) std::ranges::reverse(colors);
    dataset.putAndInsertUint16Array(DcmTag(0x0028, 0x1101 + color, EVR_US), descriptor, 3);
    dataset.putAndInsertUint16Array(DcmTag(0x0028, 0x1201 + color, EVR_OW), colors.data(),
                                    colors.size());
  }
}

void PutOverlays(DcmItem& dataset, const ImageFixture& image) {
  if (image.embedded_overlay >= 0) {
    dataset.putAndInsertString(DcmTag(0x6000, 0x0040, EVR_CS), "G");
    dataset.putAndInsertUint16(DcmTag(0x6000, 0x0100, EVR_US), image.bits_allocated);
    // Only announces the bit; Save sets it in the samples.
    dataset.putAndInsertUint16(DcmTag(0x6000, 0x0102, EVR_US), image.embedded_overlay);
  }
  if (image.overlay_planes.empty()) return;
  std::vector<Uint16> bits(1);
  for (std::size_t i = 0; i < image.overlay_planes.size(); ++i) {
    // Planes follow each other without padding, three bits each: 5 and 2 give 5 | 2 << 3 = 21. The
    // single word has room for five.
    bits[0] |= image.overlay_planes[i] << (3 * i);
  }
  dataset.putAndInsertString(DcmTag(0x6002, 0x0040, EVR_CS), "G");
  dataset.putAndInsertUint16(DcmTag(0x6002, 0x0010, EVR_US), 1);
  dataset.putAndInsertUint16(DcmTag(0x6002, 0x0011, EVR_US), 3);
  dataset.putAndInsertString(DcmTag(0x6002, 0x0015, EVR_IS),
                             std::to_string(image.overlay_planes.size()).c_str());
  dataset.putAndInsertUint16(DcmTag(0x6002, 0x0051, EVR_US), 2);
  dataset.putAndInsertUint16(DcmTag(0x6002, 0x0100, EVR_US), 1);
  dataset.putAndInsertUint16Array(DcmTag(0x6002, 0x3000, EVR_OW), bits.data(), bits.size());
}

void PutWindow(DcmItem& item, std::pair<double, double> window) {
  PutNumber(item, DCM_WindowCenter, window.first);
  PutNumber(item, DCM_WindowWidth, window.second);
}

}  // namespace

void ImageFixture::Save(const std::string& path) const {
  DcmFileFormat file;
  DcmDataset& dataset = *file.getDataset();
  dataset.putAndInsertString(DCM_SOPClassUID, sop_class.c_str());
  dataset.putAndInsertString(DCM_SOPInstanceUID, "1.2.3");
  dataset.putAndInsertString(DCM_PhotometricInterpretation, photometric.c_str());
  dataset.putAndInsertUint16(DCM_SamplesPerPixel, 1);
  dataset.putAndInsertUint16(DCM_Rows, kRows);
  dataset.putAndInsertUint16(DCM_Columns, kColumns);
  dataset.putAndInsertUint16(DCM_BitsAllocated, bits_allocated);
  dataset.putAndInsertUint16(DCM_BitsStored, bits_stored);
  // With 12 bits stored and a high bit of 15 the shift is 4, and the samples move up by as much.
  const int shift = high_bit < 0 ? 0 : high_bit + 1 - bits_stored;
  dataset.putAndInsertUint16(DCM_HighBit, bits_stored - 1 + shift);
  dataset.putAndInsertUint16(DCM_PixelRepresentation, is_signed);

  if (!voi_function.empty()) {
    dataset.putAndInsertString(DCM_VOILUTFunction, voi_function.c_str());
  }

  const int lowest = is_signed ? -(1 << (bits_stored - 1)) : 0;
  PutTable(dataset, DCM_ModalityLUTSequence, modality_lut, lowest, *this);
  PutTable(dataset, DCM_VOILUTSequence, voi_lut, voi_lut_first, *this);
  PutPalette(dataset, palette);
  PutOverlays(dataset, *this);
  // Without a window there is still one frame.
  const auto frames = std::max<std::size_t>(windows.size(), 1);
  if (frames == 1) {
    // A modality table takes the place of slope and intercept; DICOM doesn't allow both side by
    // side.
    if (modality_lut.empty()) {
      PutNumber(dataset, DCM_RescaleSlope, slope);
      PutNumber(dataset, DCM_RescaleIntercept, intercept);
    }
    for (const auto& window : windows) PutWindow(dataset, window);
  } else {
    dataset.putAndInsertString(DCM_NumberOfFrames, std::to_string(frames).c_str());
    DcmItem& shared = AddItem(AddItem(dataset, DCM_SharedFunctionalGroupsSequence),
                              DCM_PixelValueTransformationSequence);
    PutNumber(shared, DCM_RescaleSlope, slope);
    PutNumber(shared, DCM_RescaleIntercept, intercept);
    // Each pass appends one item to the sequence, so the order of the windows is that of the
    // frames.
    for (const auto& window : windows) {
      PutWindow(
          AddItem(AddItem(dataset, DCM_PerFrameFunctionalGroupsSequence), DCM_FrameVOILUTSequence),
          window);
    }
  }

  std::vector<Uint8> bytes;
  for (std::size_t i = 0; i < frames * kColumns * kRows; ++i) {
    const int place = static_cast<int>(i % (kColumns * kRows));
    // With 12 bits the first sample is the lowest value, and the last adds 2047 * 4095 / 2047 =
    // 4095 to it: 0 to 4095, or -2048 to 2047 if signed. Each frame repeats this ramp.
    int value = (lowest + place * ((1 << bits_stored) - 1) / (kColumns * kRows - 1)) << shift;
    // Must come before the overlay is drawn: it clears what the sign left in the upper bits, which
    // would otherwise look like overlay, but it would clear a drawn bit too.
    if (embedded_overlay >= 0 || !extends_signs) value &= ((1 << bits_stored) - 1) << shift;
    if (embedded_overlay >= 0 && i % 3 == 0) value |= 1 << embedded_overlay;
    // Low byte first, as the file stores it.
    for (int bit = 0; bit < bits_allocated; bit += 8) {
      bytes.push_back(static_cast<Uint8>(value >> bit));
    }
  }
  if (bits_allocated > 8) {
    dataset.putAndInsertUint16Array(DCM_PixelData, reinterpret_cast<const Uint16*>(bytes.data()),
                                    bytes.size() / 2);
  } else {
    dataset.putAndInsertUint8Array(DCM_PixelData, bytes.data(), bytes.size());
  }
  file.saveFile(path.c_str(), EXS_LittleEndianExplicit);
}
