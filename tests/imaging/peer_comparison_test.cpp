/*
 * Compares the station's pictures with those of a second renderer by their mean difference in gray
 * levels, then checks what ReadImageFrame() and ReadReducedFrame() make of a data set. Real images
 * come from a folder that the environment names. The other tests save an ImageFixture to a
 * temporary file and read it back through ReadImage(), so that both renderers start from the same
 * bytes. Later tests look at overlays, padding, the place of the stored bits and decoding at a
 * smaller size.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <set>

#include "data/dicomtypes/dicom_errors.h"
#include "dicom/factory.h"
#include "imaging/presentation_entity.h"
#include "imaging/read_frame.h"
#include "tests/imaging/image_fixture.h"
#include "tests/imaging/peer_picture.h"
#include "tests/support/temp_folder.h"

// Pictures at native size, in the window that the image offers, beside those of DCMTK.

namespace station {
namespace {

// Null for a DICOM object that is no image. A file that isn't DICOM ends in an EDicomDataset
// instead.
std::shared_ptr<TZRDicomImage> ReadImage(const std::filesystem::path& path) {
  return std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(path.string()));
}

Bitmap Draw(const TZRDicomImage& image, int number) {
  const auto frame = ReadImageFrame(image, number);
  Presentation presentation = DefaultPresentation(image, number);
  // With square pixels and a target as large as the frame, each sample falls on one pixel of the
  // picture, and nothing is interpolated that the peer wouldn't have.
  presentation.AspectRatio = 1;
  return TZRPresentationEntity(frame, {.OverlayVisible = false})
      .RenderBitmap(presentation, {frame->Columns, frame->Rows});
}

// Mean difference of all samples, in gray levels.
double Difference(const Bitmap& bitmap, const PeerPicture& peer) {
  // The largest difference there can be, so a picture of the wrong size fails whatever the limit.
  if (bitmap.Width() != peer.columns || bitmap.Height() != peer.rows) return 255;
  double sum = 0;
  const std::uint8_t* next = peer.pixels.data();
  for (int y = 0; y < peer.rows; ++y) {
    for (int x = 0; x < peer.columns; ++x, next += peer.channels) {
      const std::uint32_t pixel = bitmap.Pixel(x, y);
      for (int c = 0; c < 3; ++c) {
        // Red is in bits 16 to 23, green in 8 to 15 and blue in 0 to 7. A peer's gray picture has
        // one channel, which is compared with all three.
        sum += std::abs(int(pixel >> (16 - 8 * c) & 0xFF) - next[peer.channels == 3 ? c : 0]);
      }
    }
  }
  return sum / 3 / peer.rows / peer.columns;
}

TEST(PeerComparison, RealImages) {
  const char* samples = std::getenv("STATION_SAMPLES");
  if (!samples) GTEST_SKIP() << "STATION_SAMPLES names no folder of real images";
  std::set<std::string> compared;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(samples)) {
    if (!entry.is_regular_file()) continue;
    std::shared_ptr<TZRDicomImage> image;
    try {
      image = ReadImage(entry.path());
    } catch (const EDicomDataset&) {  // no DICOM file
    }
    if (!image || !image->ImageAttribute.ContainsImagePixels()) continue;
    // The middle frame: 10 of 20, and 0 for a single one.
    const int frame = image->ImageAttribute.NumberOfFrames() / 2;
    const auto peer = DrawWithPeer(entry.path(), frame);
    // Images that the peer can't draw prove nothing here.
    if (!peer) continue;
    const bool is_color = image->ImageAttribute.IsColor();
    // Color of more than 8 bits allocated per sample is left out.
    if (is_color && image->DicomInfo().GetTagUint16({0x0028, 0x0100}) > 8) continue;
    try {
      EXPECT_LT(Difference(Draw(*image, frame), *peer), is_color ? 3 : 1.5) << entry.path();
    } catch (const std::exception& e) {
      // An image that can't be drawn is reported, and the loop goes on with the next file.
      ADD_FAILURE() << entry.path() << ": " << e.what();
    }
    // Makes keys such as "MONOCHROME2 16", from the photometric interpretation and the bits
    // allocated.
    compared.insert(image->DicomInfo().GetTagStr({0x0028, 0x0004}) + " " +
                    std::to_string(image->DicomInfo().GetTagUint16({0x0028, 0x0100})));
  }
  // The folder must hold at least one image of each of these kinds, or the test fails although all
  // comparisons succeeded.
  for (const char* kind : {"MONOCHROME1 16", "MONOCHROME2 1", "MONOCHROME2 8", "MONOCHROME2 16",
                           "MONOCHROME2 32", "RGB 8", "YBR_FULL_422 8", "PALETTE COLOR 8"}) {
    EXPECT_TRUE(compared.contains(kind)) << kind;
  }
}

TEST(PeerComparison, KindsOfGray) {
  // The root curve is far from straight: a quarter of the way in, it has reached half the range. A
  // table that is ignored or read at the wrong place therefore changes the picture clearly. The
  // narrow and bytes tables are the same curve cut to 12 and 8 bits.
  std::vector<std::uint16_t> root(4096), rising(4096), narrow(4096), bytes(4096), whole(65536);
  for (int i = 0; i < 4096; ++i) {
    root[i] = static_cast<std::uint16_t>(std::sqrt(i / 4095.0) * 65535);
    rising[i] = static_cast<std::uint16_t>(i * 65535 / 4095);
    narrow[i] = root[i] >> 4;
    bytes[i] = root[i] >> 8;
  }
  // One entry more than 16 bits can count, so the descriptor of such a table has to say 0 for its
  // length.
  for (int i = 0; i < 65536; ++i) whole[i] = static_cast<std::uint16_t>(std::sqrt(i * 65535.0));
  // Rows name what differs from the defaults of ImageFixture. In the tables for a CT, the first
  // value is -1024, whose 16 bits read 64512 when the sign is unknown; both ways of writing it
  // must lead to the same picture as the peer's.
  const struct {
    const char* name;
    ImageFixture image;
  } cases[] = {
      {"signed CT", {.is_signed = true, .slope = 2, .intercept = -24, .windows = {{40, 1400}}}},
      {"unsigned CT", {.intercept = -1024, .windows = {{40, 400}}}},
      {"slope below 1", {.slope = 0.1, .intercept = 3, .windows = {{200, 150}}}},
      {"sigmoid", {.windows = {{2000, 1500}}, .voi_function = "SIGMOID"}},
      {"inverted", {.photometric = "MONOCHROME1", .windows = {{2000, 3000}}}},
      {"signed bytes", {.bits_allocated = 8, .bits_stored = 8, .is_signed = true}},
      {"without window", {.bits_stored = 10}},
      {"modality table", {.windows = {{30000, 40000}}, .modality_lut = root}},
      {"an angiogram's table, which isn't for the display",
       {.sop_class = "1.2.840.10008.5.1.4.1.1.12.1",
        .windows = {{2000, 3000}},
        .modality_lut = root}},
      {"VOI table", {.voi_lut = root}},
      {"both tables", {.modality_lut = rising, .voi_lut = {0, 30000, 65535}}},
      {"modality table of 12 bits",
       {.windows = {{2000, 3000}}, .modality_lut = narrow, .lut_bits = 12}},
      {"VOI table of 12 bits", {.voi_lut = narrow, .lut_bits = 12}},
      {"VOI table of 8 bits", {.voi_lut = bytes, .lut_bits = 8}},
      {"VOI table of 65,536 entries", {.bits_stored = 16, .voi_lut = whole}},
      {"VOI table of a CT",
       {.intercept = -1024,
        .voi_lut = root,
        .voi_lut_first = -1024,
        .has_signed_descriptors = true}},
      {"VOI table of a CT, its signs hidden",
       {.intercept = -1024, .voi_lut = root, .voi_lut_first = -1024}},
      {"stored bits at the upper end", {.high_bit = 15, .windows = {{2000, 3000}}}},
      {"signed ones", {.high_bit = 15, .is_signed = true, .windows = {{0, 3000}}}},
      {"an overlay above the stored bits", {.windows = {{2000, 3000}}, .embedded_overlay = 14}},
      {"an overlay above signed ones",
       {.is_signed = true, .windows = {{0, 3000}}, .embedded_overlay = 14}},
      {"an overlay below them",
       {.high_bit = 15, .is_signed = true, .windows = {{0, 3000}}, .embedded_overlay = 2}},
      {"an overlay above signed bytes",
       {.bits_allocated = 8, .bits_stored = 6, .is_signed = true, .embedded_overlay = 7}},
      {"a dose that is low for its window", {.bits_allocated = 32, .windows = {{9000, 18000}}}},
      {"a PET slice that is low for its window",
       {.sop_class = "1.2.840.10008.5.1.4.1.1.128",
        .bits_stored = 16,
        .is_signed = true,
        .slope = 0.1,
        .windows = {{5000, 10000}}}},
      {"signed values in 32 bits",
       {.bits_allocated = 32, .is_signed = true, .extends_signs = false, .windows = {{0, 3000}}}},
      {"palette of 12 bits", {.photometric = "PALETTE COLOR", .palette = rising}},
  };
  const TempFolder folder;
  const std::string path = folder / "image.dcm";
  for (const auto& c : cases) {
    c.image.Save(path);
    const auto peer = DrawWithPeer(path, 0);
    // Ends the test at the first missing picture, as the peer's is dereferenced next.
    ASSERT_TRUE(peer) << c.name;
    EXPECT_LT(Difference(Draw(*ReadImage(path), 0), *peer), 1.5) << c.name;
  }
}

TEST(PeerComparison, FramesOfAnEnhancedImageHaveTheirOwnWindows) {
  // The windows don't overlap: one runs from about -1000 to 1000, the other from 2750 to 3250. A
  // frame drawn in the other's window would look quite different.
  const ImageFixture image{.sop_class = "1.2.840.10008.5.1.4.1.1.2.1",
                           .slope = 2,
                           .intercept = -1000,
                           .windows = {{0, 2000}, {3000, 500}}};
  const TempFolder folder;
  const std::string path = folder / "image.dcm";
  image.Save(path);
  for (int frame = 0; frame < 2; ++frame) {
    // The peer is told the window, while Draw() has to find it by the number of the frame.
    const auto peer = DrawWithPeer(path, frame, image.windows[frame]);
    ASSERT_TRUE(peer);
    EXPECT_LT(Difference(Draw(*ReadImage(path), frame), *peer), 1.5) << frame;
  }
}

TEST(ImageFrame, HasTheOverlaysThatAreMeantForIt) {
  const TempFolder folder;
  const std::string path = folder / "image.dcm";
  ImageFixture{.sop_class = "1.2.840.10008.5.1.4.1.1.2.1",
               .windows = {{0, 2000}, {0, 2000}, {0, 2000}, {0, 2000}},
               .embedded_overlay = 15,
               .overlay_planes = {5, 6}}
      .Save(path);
  const auto image = ReadImage(path);
  // The first plane belongs to frame 1 and the second to frame 2, counted from 0. Frames 0 and 3
  // have just the overlay embedded in bit 15, which comes last in the list.
  const std::vector<std::byte> planes[] = {{}, {std::byte(5)}, {std::byte(6)}, {}};
  for (int i = 0; i < 4; ++i) {
    std::vector<OverlayBits> overlays = ReadImageFrame(*image, i)->Overlays;
    ASSERT_EQ(overlays.size(), planes[i].empty() ? 1u : 2u) << i;
    if (overlays.size() == 2) {
      EXPECT_EQ(overlays[0].Bits, planes[i]) << i;
    }
    // A frame has 64 * 32 = 2048 samples, which 3 doesn't divide, so the pattern starts elsewhere
    // in the next one. In frame 1 the shift is 2, and samples 1, 4 and 7 are set: 0x92 with the
    // lowest bit first. Frame 0 has 0, 3 and 6, or 0x49.
    const int shift = i * 64 * 32 % 3;  // every third sample of all frames
    EXPECT_EQ(overlays.back().Bits[0], std::byte(shift == 0 ? 0x49 : shift == 1 ? 0x24 : 0x92));
  }
}

TEST(ImageFrame, HasNoDrawingOfAnotherFrame) {
  const TempFolder folder;
  const std::string path = folder / "image.dcm";
  ImageFixture{.sop_class = "1.2.840.10008.5.1.4.1.1.2.1",
               .windows = {{0, 2000}, {0, 2000}, {0, 2000}},
               .overlay_planes = {5}}
      .Save(path);
  const auto film = ReadImage(path);
  for (const int frame : {0, 1, 2}) {
    EXPECT_EQ(ReadImageFrame(*film, frame)->Overlays.size(), frame == 1 ? 1u : 0u) << frame;
  }
  // In the film, this plane was missing from the first frame. An image of a single frame shows it
  // all the same.
  ImageFixture{.overlay_planes = {5}}.Save(path);  // a frame that was taken out of a film
  EXPECT_EQ(ReadImageFrame(*ReadImage(path), 0)->Overlays.size(), 1u);
}

TEST(ImageFrame, IsNotHiddenByALimitOfItsPadding) {
  const TempFolder folder;
  const std::string path = folder / "image.dcm";
  // The limit should lie above the value in MONOCHROME2 and below it in MONOCHROME1. On the wrong
  // side it is ignored, and the value alone is padding: 4095 with a limit of 0 would otherwise
  // hide all 12 bits. The expected pair has the lower end first, so 4095 and 4000 become 4000 to
  // 4095.
  const struct {
    const char* photometric;
    std::uint16_t value, limit;
    std::pair<int, int> expected;
  } cases[] = {
      {"MONOCHROME2", 0, 100, {0, 100}},         {"MONOCHROME2", 4095, 0, {4095, 4095}},
      {"MONOCHROME2", 200, 100, {200, 200}},     {"MONOCHROME1", 4095, 0, {4095, 4095}},
      {"MONOCHROME1", 4095, 4000, {4000, 4095}},
  };
  for (const auto& c : cases) {
    ImageFixture{.photometric = c.photometric}.Save(path);
    const auto image = ReadImage(path);
    image->ImageAttribute.SetTagUint16({0x0028, 0x0120}, c.value);
    image->ImageAttribute.SetTagUint16({0x0028, 0x0121}, c.limit);
    EXPECT_EQ(ReadImageFrame(*image, 0)->Padding, c.expected) << &c - cases;
  }
}

TEST(ImageFrame, KeepsValuesThatDoNotLieWhereTheDataSetSays) {
  const TempFolder folder;
  const std::string path = folder / "image.dcm";
  for (const bool is_signed : {false, true}) {
    ImageFixture{.is_signed = is_signed}.Save(path);
    const auto image = ReadImage(path);
    // Read before the data set is changed, as the pixels to expect.
    const auto frame = ReadImageFrame(*image, 0);
    // Now the values are said to lie in bits 4 to 15, but they still lie in 0 to 11. Taken at its
    // word, the data set would cost them their lowest 4 bits.
    image->ImageAttribute.SetTagUint16({0x0028, 0x0102}, 15);  // of 12 bits
    EXPECT_EQ(ReadImageFrame(*image, 0)->Pixels, frame->Pixels);
  }
}

// Bits of a drawing would be mixed with the image's, and unused ones below it be filled. Without a
// window, the picture would have that of fewer or other values.
TEST(ImageFrame, IsReducedOnlyWhereItLooksTheSame) {
  const TempFolder folder;
  const std::string path = folder / "image.dcm";
  const std::vector<std::pair<double, double>> window{{2048, 4096}};
  // The number is the width to expect, with 0 for no reduced frame.
  const std::pair<ImageFixture, int> cases[] = {{{.windows = window}, 16},
                                                {{.windows = window, .embedded_overlay = 14}, 0},
                                                {{.high_bit = 15, .windows = window}, 0},
                                                {{}, 0}};
  for (const auto& [fixture, columns] : cases) {
    fixture.Save(path);
    const auto image = ReadImage(path);
    // JPEG 2000 stores an image in steps of half the size, so a smaller one can be decoded without
    // the rest. 16 x 8 is two steps below 64 x 32.
    image->ForceCompressionChange({.TransferSyntaxUID = "1.2.840.10008.1.2.4.90"});
    const auto reduced = ReadReducedFrame(*image, 0, {16, 8});
    EXPECT_EQ(reduced ? reduced->Columns : 0, columns);
  }
}

}  // namespace
}  // namespace station
