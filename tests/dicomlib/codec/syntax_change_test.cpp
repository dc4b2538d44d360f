#include "dicomlib/codec/syntax_change.h"

#include <gtest/gtest.h>

#include <array>

#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/frames.h"
#include "dicomlib/identity.h"
#include "dicomlib/item_access.h"
#include "tests/dicomlib/codec/pictures.h"

namespace quennic {
namespace {

using Bytes = std::vector<std::uint8_t>;

struct Image {
  const char* photometric = "MONOCHROME2";
  int bits_allocated = 16;
  int bits_stored = 12;
  std::uint32_t frames = 3;
  const char* modality = "MR";
};

void fill(DataObject& object, const Image& image) {
  FrameFormat format;
  format.photometric = image.photometric;
  format.columns = 50;
  format.rows = 33;
  format.samples = format.is_monochrome() ? 1 : 3;
  format.bits_allocated = static_cast<std::uint16_t>(image.bits_allocated);
  format.bits_stored = static_cast<std::uint16_t>(image.bits_stored);
  format.high_bit = static_cast<std::uint16_t>(image.bits_stored - 1);
  const std::size_t size = format.native_bytes();
  NativePixels pixels(size * image.frames);
  for (std::uint32_t i = 0; i < image.frames; ++i) {
    const Bytes frame =
        picture({format.columns, format.rows, format.samples, format.bits_allocated / 8u},
                image.bits_stored, i);
    std::copy(frame.begin(), frame.end(), pixels.bytes().begin() + i * size);
  }
  Dataset& dataset = object.dataset();
  std::move(pixels).put_into(dataset);
  PutFormat(dataset, format);
  PutStringElement(DCM_SOPClassUID, UID_SecondaryCaptureImageStorage, &dataset);
  PutStringElement(DCM_SOPInstanceUID, "1.2.3.4", &dataset);
  PutStringElement(DCM_ImageType, "ORIGINAL\\PRIMARY\\AXIAL", &dataset);
  PutStringElement(DCM_Modality, image.modality, &dataset);
  if (image.frames > 1)
    PutStringElement(DCM_NumberOfFrames, std::to_string(image.frames).c_str(), &dataset);
}

std::vector<Bytes> decoded(DataObject& object) {
  const StoredFrames frames(object);
  std::vector<Bytes> result(frames.count());
  for (std::uint32_t i = 0; i < frames.count(); ++i) {
    result[i].resize(decoded_format(frames.format()).native_bytes());
    frames.decode(i, ColorOrder::kRedFirst, result[i]);
  }
  return result;
}

std::string text(DataObject& object, const DcmTagKey& tag) {
  const char* value = GetItem(tag, &object.dataset());
  return value ? value : "(none)";
}

Encoding to(QuennicTransferSyntax syntax, bool color_as_ybr = true) {
  Encoding encoding;
  encoding.syntax = syntax;
  encoding.color_as_ybr = color_as_ybr;
  return encoding;
}

TEST(SyntaxChange, LosslessSyntaxesLeadToEachOtherWithoutLoss) {
  for (const Image& image : {Image{}, Image{"RGB", 8, 8, 2}, Image{"MONOCHROME1", 8, 8, 1}}) {
    DataObject object;
    fill(object, image);
    const auto frames = decoded(object);
    for (QuennicTransferSyntax syntax :
         {QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, QUENNIC_SYNTAX_RLE,
          QUENNIC_SYNTAX_JPEG_2000_LOSSLESS, QUENNIC_SYNTAX_JPEG_LOSSLESS, QUENNIC_SYNTAX_EXPLICIT,
          QUENNIC_SYNTAX_BIG_ENDIAN, QUENNIC_SYNTAX_RLE}) {
      SCOPED_TRACE(NameOf(syntax));
      CompressImage(object, to(syntax, false), false);
      EXPECT_EQ(object.dataset().syntax(), syntax);
      EXPECT_EQ(decoded(object), frames);
      EXPECT_EQ(text(object, DCM_LossyImageCompression), "(none)");
      EXPECT_EQ(text(object, DCM_SOPInstanceUID), "1.2.3.4");
    }
  }
}

TEST(SyntaxChange, LossIsRecorded) {
  DataObject object;
  fill(object, {"RGB", 8, 8, 1});
  Encoding encoding = to(QUENNIC_SYNTAX_JPEG_BASELINE);
  encoding.quality = 50;
  CompressImage(object, encoding, true);
  EXPECT_EQ(text(object, DCM_PhotometricInterpretation), "YBR_FULL_422");
  EXPECT_EQ(text(object, DCM_LossyImageCompression), "01");
  EXPECT_EQ(text(object, DCM_DerivationDescription),
            "JPEG Lossy " + text(object, DCM_LossyImageCompressionRatio) + ":1");
  EXPECT_EQ(text(object, DCM_ImageType), "DERIVED\\PRIMARY\\AXIAL");
  EXPECT_EQ(text(object, DCM_SOPInstanceUID), "1.2.3.4.1");

  // It stays recorded when the pixels are no longer compressed.
  CompressImage(object, to(QUENNIC_SYNTAX_EXPLICIT), false);
  EXPECT_EQ(text(object, DCM_PhotometricInterpretation), "RGB");
  EXPECT_EQ(text(object, DCM_LossyImageCompression), "01");
}

TEST(SyntaxChange, ALongIdentityIsReplaced) {
  DataObject object;
  fill(object, {"MONOCHROME2", 8, 8, 1});
  PutStringElement(DCM_SOPInstanceUID, (std::string(62, '1') + ".2").c_str(), &object.dataset());
  CompressImage(object, to(QUENNIC_SYNTAX_JPEG_BASELINE), true);
  const std::string uid = text(object, DCM_SOPInstanceUID);
  EXPECT_LE(uid.size(), 64u);
  EXPECT_TRUE(uid.starts_with(kInstanceUIDPrefix));
}

TEST(SyntaxChange, AFailureLeavesTheObjectAsItWas) {
  DataObject object;
  fill(object, {});
  CompressImage(object, to(QUENNIC_SYNTAX_RLE), false);
  const auto frames = decoded(object);

  EXPECT_THROW(CompressImage(object, to(QUENNIC_SYNTAX_JPEG_BASELINE), false), CodecError);
  EXPECT_THROW(CompressImage(object, to(QUENNIC_SYNTAX_JPEG_LS_LOSSLESS), false), CodecError);
  EXPECT_EQ(object.dataset().syntax(), QUENNIC_SYNTAX_RLE);
  EXPECT_EQ(decoded(object), frames);

  PutStringElement(DCM_NumberOfFrames, "4", &object.dataset());
  EXPECT_THROW(UncompressImage(object), CodecError);
  EXPECT_EQ(object.dataset().syntax(), QUENNIC_SYNTAX_RLE);
}

TEST(SyntaxChange, ASmallObjectThatDeclaresAHugePictureIsRefused) {
  DataObject object;
  fill(object, {"MONOCHROME2", 8, 8, 1});
  CompressImage(object, to(QUENNIC_SYNTAX_RLE), false);
  for (const DcmTagKey& tag : {DCM_Rows, DCM_Columns})
    PutUint16Element(tag, &object.dataset(), 60000);
  EXPECT_THROW(UncompressImage(object), CodecError);
  EXPECT_THROW(CompressImage(object, to(QUENNIC_SYNTAX_JPEG_2000), false), CodecError);
}

TEST(SyntaxChange, LegacyLosslessJpegIsEncodedAnewInItsOwnSyntax) {
  DataObject object;
  fill(object, {});
  CompressImage(object, to(QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER), false);
  PutStringElement(DCM_ImplementationClassUID, kLegacyImplementationClassUID, &object.meta());
  const auto frames = decoded(object);
  ASSERT_TRUE(object.holds_legacy_pixels());
  CompressImage(object, to(QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER), false);
  EXPECT_FALSE(object.holds_legacy_pixels());
  EXPECT_EQ(decoded(object), frames);
}

TEST(SyntaxChange, YbrInLosslessJpegBecomesRgbWhereThatIsWanted) {
  DataObject object;
  fill(object, {"RGB", 8, 8, 1});
  CompressImage(object, to(QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, true), false);
  EXPECT_EQ(text(object, DCM_PhotometricInterpretation), "YBR_FULL");
  CompressImage(object, to(QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, true), false);
  EXPECT_EQ(text(object, DCM_PhotometricInterpretation), "YBR_FULL");
  CompressImage(object, to(QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, false), false);
  EXPECT_EQ(text(object, DCM_PhotometricInterpretation), "RGB");
}

TEST(SyntaxChange, TheNearestSyntaxThatHoldsTheImageIsTaken) {
  const struct {
    Image image;
    QuennicTransferSyntax from, wanted, expected;
    bool force = false;
  } cases[] = {
      {{"RGB", 8, 8, 1},
       QUENNIC_SYNTAX_EXPLICIT,
       QUENNIC_SYNTAX_JPEG_EXTENDED,
       QUENNIC_SYNTAX_JPEG_BASELINE},
      {{}, QUENNIC_SYNTAX_EXPLICIT, QUENNIC_SYNTAX_JPEG_BASELINE, QUENNIC_SYNTAX_JPEG_EXTENDED},
      {{"MONOCHROME2", 16, 16, 1},
       QUENNIC_SYNTAX_EXPLICIT,
       QUENNIC_SYNTAX_JPEG_BASELINE,
       QUENNIC_SYNTAX_JPEG_2000},
      {{"MONOCHROME2", 16, 12, 1, "CT"},
       QUENNIC_SYNTAX_RLE,
       QUENNIC_SYNTAX_JPEG_BASELINE,
       QUENNIC_SYNTAX_JPEG_EXTENDED},
      {{"MONOCHROME2", 16, 13, 1, "CT"},
       QUENNIC_SYNTAX_RLE,
       QUENNIC_SYNTAX_JPEG_BASELINE,
       QUENNIC_SYNTAX_JPEG_2000},
      {{}, QUENNIC_SYNTAX_RLE, QUENNIC_SYNTAX_JPEG_LOSSLESS, QUENNIC_SYNTAX_JPEG_LOSSLESS},
      {{}, QUENNIC_SYNTAX_RLE, QUENNIC_SYNTAX_DEFLATED, QUENNIC_SYNTAX_DEFLATED},
      {{}, QUENNIC_SYNTAX_RLE, QUENNIC_SYNTAX_JPEG_LS_LOSSLESS, QUENNIC_SYNTAX_RLE},
      {{},
       QUENNIC_SYNTAX_JPEG_EXTENDED,
       QUENNIC_SYNTAX_JPEG_2000_LOSSLESS,
       QUENNIC_SYNTAX_JPEG_EXTENDED},
      {{},
       QUENNIC_SYNTAX_JPEG_EXTENDED,
       QUENNIC_SYNTAX_JPEG_2000_LOSSLESS,
       QUENNIC_SYNTAX_JPEG_2000_LOSSLESS,
       true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(NameOf(c.from) + " to " + NameOf(c.wanted));
    DataObject object;
    fill(object, c.image);
    CompressImage(object, to(c.from), false);
    EXPECT_TRUE(CompressDDO(object, c.wanted, 90, c.force, false));
    EXPECT_EQ(object.dataset().syntax(), c.expected);
    EXPECT_NO_THROW(decoded(object));
  }
  DataObject object;
  fill(object, {});
  CompressImage(object, to(QUENNIC_SYNTAX_JPEG_2000_LOSSLESS), false);
  EXPECT_FALSE(CompressDDO(object, QUENNIC_SYNTAX_RLE, 90, false, false));
}

TEST(SyntaxChange, NegativeSamplesKeepAnImageOutOfJpegExtended) {
  for (const Uint16 air : {0xFC18, 0x0C18}) {  // -1000, with and without the bits above the 12
    DataObject object;
    fill(object, {"MONOCHROME2", 16, 11});
    PutUint16Element(DCM_BitsStored, &object.dataset(), 12);
    PutUint16Element(DCM_HighBit, &object.dataset(), 11);
    PutUint16Element(DCM_PixelRepresentation, &object.dataset(), 1);
    EXPECT_TRUE(CanCompressImage(object, QUENNIC_SYNTAX_JPEG_EXTENDED));
    Uint16* words = nullptr;
    object.dataset().find(DCM_PixelData)->getUint16Array(words);
    words[4000] = air;
    EXPECT_FALSE(CanCompressImage(object, QUENNIC_SYNTAX_JPEG_EXTENDED));
    EXPECT_THROW(CompressImage(object, to(QUENNIC_SYNTAX_JPEG_EXTENDED), false), CodecError);
  }
}

TEST(SyntaxChange, TablesForSignedSamplesKeepAnImageOutOfJpegExtended) {
  for (const Uint16 first : {100, 0xFF9C}) {  // and -100
    DataObject object;
    fill(object, {"MONOCHROME2", 16, 10});
    PutUint16Element(DCM_BitsStored, &object.dataset(), 12);
    PutUint16Element(DCM_HighBit, &object.dataset(), 11);
    PutUint16Element(DCM_PixelRepresentation, &object.dataset(), 1);
    DcmItem* const table = AppendSequenceItem(&object.dataset(), DCM_ModalityLUTSequence);
    PutUint16ArrayElement(DCM_LUTDescriptor, std::array<Uint16, 3>{2200, first, 16}, table);
    EXPECT_EQ(CanCompressImage(object, QUENNIC_SYNTAX_JPEG_EXTENDED), first == 100);
  }
}

TEST(SyntaxChange, SignedSamplesOfEightBitsKeepTheirSign) {
  DataObject object;
  fill(object, {"MONOCHROME2", 8, 8});
  PutUint16Element(DCM_PixelRepresentation, &object.dataset(), 1);
  const auto gray = [](int i) { return i % 50 * 5 - 125; };
  Uint8* samples = nullptr;
  object.dataset().find(DCM_PixelData)->getUint8Array(samples);
  for (int i = 0; i < 50 * 33; ++i) samples[i] = static_cast<Uint8>(gray(i));
  EXPECT_THROW(CompressImage(object, to(QUENNIC_SYNTAX_JPEG_BASELINE), false), CodecError);
  EXPECT_TRUE(CompressDDO(object, QUENNIC_SYNTAX_JPEG_BASELINE, 90, false, false));
  const Bytes after = decoded(object).front();
  for (int i = 0; i < 50 * 33; ++i) {
    ASSERT_NEAR(static_cast<std::int8_t>(after.at(i)), gray(i), 20) << i;
  }
}

// It is shown black, and what the loss makes of it would be white, or change the range of values in
// which an image without a window is seen.
TEST(SyntaxChange, PaddingThatWouldBeSeenKeepsAnImageFromLoss) {
  const struct {
    const char* photometric;
    int bits;
    Uint16 padding;
    bool is_used;
    QuennicTransferSyntax expected;
    bool has_window = true;
  } cases[] = {{"MONOCHROME1", 12, 0, true, QUENNIC_SYNTAX_JPEG_2000},
               {"MONOCHROME1", 12, 0, false, QUENNIC_SYNTAX_JPEG_EXTENDED},
               {"MONOCHROME1", 12, 4095, true, QUENNIC_SYNTAX_JPEG_EXTENDED},
               {"MONOCHROME2", 12, 0, true, QUENNIC_SYNTAX_JPEG_EXTENDED},
               {"MONOCHROME2", 12, 0, true, QUENNIC_SYNTAX_JPEG_2000, false},
               {"MONOCHROME2", 12, 4095, true, QUENNIC_SYNTAX_JPEG_2000},
               {"MONOCHROME1", 8, 0, true, QUENNIC_SYNTAX_JPEG_2000},
               {"MONOCHROME2", 8, 0, true, QUENNIC_SYNTAX_JPEG_BASELINE}};
  for (const auto& [photometric, bits, padding, is_used, expected, has_window] : cases) {
    SCOPED_TRACE(std::string(photometric) + " " + std::to_string(padding));
    DataObject object;
    fill(object, {photometric, bits > 8 ? 16 : 8, bits, 2, "DX"});
    PutUint16Element(DCM_PixelPaddingValue, &object.dataset(), padding);
    if (has_window) PutStringElement(DCM_WindowWidth, "3000", &object.dataset());
    DcmElement* const pixels = object.dataset().find(DCM_PixelData);
    const auto put = [&](auto* samples) {
      std::fill_n(samples, 2 * 50 * 33, 100);
      if (is_used) samples[4 * 50 * 33 / 3] = padding;
    };
    Uint8* bytes = nullptr;
    Uint16* words = nullptr;
    if (bits > 8) {
      ASSERT_TRUE(pixels->getUint16Array(words).good());
      put(words);
    } else {
      ASSERT_TRUE(pixels->getUint8Array(bytes).good());
      put(bytes);
    }
    EXPECT_TRUE(CompressDDO(object, QUENNIC_SYNTAX_JPEG_BASELINE, 75, false, false));
    EXPECT_EQ(object.dataset().syntax(), expected);
  }
}

TEST(SyntaxChange, ADrawingInSpareBitsKeepsAnImageOutOfJpegExtended) {
  DataObject object;
  fill(object, {"MONOCHROME2", 16, 10});
  EXPECT_TRUE(CanCompressImage(object, QUENNIC_SYNTAX_JPEG_EXTENDED));
  Uint16* words = nullptr;
  object.dataset().find(DCM_PixelData)->getUint16Array(words);
  words[4000] |= 0x800;
  EXPECT_FALSE(CanCompressImage(object, QUENNIC_SYNTAX_JPEG_EXTENDED));
}

TEST(SyntaxChange, SamplesAboveUnusedBitsKeepTheirValues) {
  DataObject object;
  fill(object, {"MONOCHROME2", 16, 12});
  PutUint16Element(DCM_BitsStored, &object.dataset(), 10);
  EXPECT_TRUE(CompressDDO(object, QUENNIC_SYNTAX_JPEG_EXTENDED, 90, false, false));
  EXPECT_EQ(object.dataset().syntax(), QUENNIC_SYNTAX_JPEG_2000);
  EXPECT_EQ(FrameFormat::read(object.dataset(), object.dataset().syntax(), "").bits_stored, 10);
}

// As segmentations come. Frames of 15 pixels take two bytes each, and less where they are native.
TEST(SyntaxChange, FramesOfSingleBitsAreJoinedWhenTheyBecomeNative) {
  const Bytes frames[] = {{0xFF, 0xFF}, {0x01, 0x40}, {0x00, 0x80}, {0x55, 0x55}};
  const Bytes deflated_frames[] = {{0x01, 2, 0, 0xFD, 0xFF, 0xFF, 0xFF},
                                   {0x01, 2, 0, 0xFD, 0xFF, 0x01, 0x40},
                                   {0x01, 2, 0, 0xFD, 0xFF, 0x00, 0x80},
                                   {0x01, 2, 0, 0xFD, 0xFF, 0x55, 0x55}};
  for (const QuennicTransferSyntax syntax :
       {QUENNIC_SYNTAX_NATIVE_FRAMES, QUENNIC_SYNTAX_DEFLATED_FRAMES}) {
    SCOPED_TRACE(NameOf(syntax));
    DataObject object;
    FrameFormat format;
    format.photometric = "MONOCHROME2";
    format.rows = 3;
    format.columns = 5;
    format.samples = format.bits_allocated = format.bits_stored = 1;
    PutFormat(object.dataset(), format);
    PutStringElement(DCM_NumberOfFrames, "4", &object.dataset());
    EncodedFrames encoded;
    for (const Bytes& frame : syntax == QUENNIC_SYNTAX_NATIVE_FRAMES ? frames : deflated_frames)
      encoded.append(frame);
    std::move(encoded).put_into(object.dataset(), syntax);
    const auto before = decoded(object);

    CompressImage(object, to(QUENNIC_SYNTAX_EXPLICIT), false);
    EXPECT_EQ(object.dataset().syntax(), QUENNIC_SYNTAX_EXPLICIT);
    Uint8* bytes = nullptr;
    ASSERT_TRUE(object.dataset().find(DCM_PixelData)->getUint8Array(bytes).good());
    // 15 ones; 1, 13 zeros, 1; 15 zeros; 1 and 0 by turns.
    EXPECT_EQ(Bytes(bytes, bytes + 8), (Bytes{0xFF, 0xFF, 0x00, 0x20, 0x00, 0xA0, 0xAA, 0x0A}));
    EXPECT_EQ(decoded(object), before);
  }
}

// Devices mostly send implicit representations, and a copy on a disc needs explicit ones.
TEST(SyntaxChange, NativePixelsThatNobodyCanReadStayAsTheyAre) {
  const std::pair<DcmTagKey, const char*> damages[] = {
      {DCM_NumberOfFrames, "5"},
      {DCM_PhotometricInterpretation, "CMYK"},
      {DCM_PhotometricInterpretation, "PALETTE COLOR"}};
  for (const auto& [tag, value] : damages) {
    SCOPED_TRACE(value);
    DataObject object;
    fill(object, {});
    object.dataset().declare(QUENNIC_SYNTAX_IMPLICIT);
    PutStringElement(tag, value, &object.dataset());
    const DcmElement* const pixels = object.dataset().find(DCM_PixelData);
    EXPECT_TRUE(CompressDDO(object, QUENNIC_SYNTAX_EXPLICIT, 90, true, false));
    EXPECT_EQ(object.dataset().syntax(), QUENNIC_SYNTAX_EXPLICIT);
    EXPECT_EQ(object.dataset().find(DCM_PixelData), pixels);
  }
}

TEST(SyntaxChange, ObjectsWithoutPixelsOnlyChangeTheirDeclaration) {
  DataObject object;
  PutStringElement(DCM_PatientName, "A", &object.dataset());
  EXPECT_TRUE(CanCompressImage(object, QUENNIC_SYNTAX_IMPLICIT));
  EXPECT_FALSE(CanCompressImage(object, QUENNIC_SYNTAX_RLE));
  EXPECT_TRUE(CompressDDO(object, QUENNIC_SYNTAX_IMPLICIT, 90, false, false));
  EXPECT_EQ(object.dataset().syntax(), QUENNIC_SYNTAX_IMPLICIT);
}

}  // namespace
}  // namespace quennic
