/*
 * Burns presentation states, filters and spine labels into images with TZRPictureBurner and checks
 * that the image alone then looks as it did under its state. Many tests read a fixture twice, burn
 * the state into one copy and keep the other to draw the expected picture. The burnt copy is drawn
 * either by DrawWithPeer, from a saved file, or by TZRPicture with a fresh state, so that nothing
 * of the old state can help. Before an old state is drawn after a burn, it is attached to the
 * intact copy again. Burn takes a state for each frame, and null where a frame has none.
 */
#include "imaging/picture/burner.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>

#include "data/dicomtypes/dicom_errors.h"
#include "dicom/factory.h"
#include "dicomlib/pstate/presentation_state.h"
#include "imaging/picture/picture.h"
#include "imaging/read_frame.h"
#include "tests/imaging/image_fixture.h"
#include "tests/imaging/peer_picture.h"
#include "tests/imaging/slices.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

using testing::ElementsAre;

// Goes through a file, so the tests get the image as the reader builds it. Each call gives an
// object of its own: one can be burnt while another from the same fixture stays as it was.
std::shared_ptr<TZRDicomImage> ReadImage(const ImageFixture& fixture) {
  const TempFolder folder;
  const std::string path = folder.Path() / "image.dcm";
  fixture.Save(path);
  auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(path));
  image->StudyAttribute.StudyInstanceUID = "1.2";
  image->SeriesAttribute.SeriesInstanceUID = "1.2.1";
  return image;
}

// The state is made from the image and attached to a single frame, counted from 0.
std::shared_ptr<TZRDicomPS> StateOf(const std::shared_ptr<TZRDicomImage>& image, int frame = 0) {
  auto state = TZRDicomPS::CreateFromImage(*image);
  state->PSAttribute.AttachImage(image, frame);
  return state;
}

// A circle is given by its centre and a point on its edge: 30, 15 and a radius of 6 become the
// points (30, 15) and (36, 15). The object goes into layer 0, which has to exist first.
void AddDisk(TZRPSAttribute& state, float x, float y, float radius) {
  if (state.GraphicLayers().empty()) state.AddGraphicLayer("MARKS", "");
  auto disk = std::make_unique<quennic::DVPSGraphicObject>();
  const float points[] = {x, y, x + radius, y};
  disk->setData(2, points, QUENNIC_UNITS_PIXEL);
  disk->setGraphicType(QUENNIC_FIGURE_CIRCLE);
  disk->setFilled(true);
  state.AddGraphicObject(0, std::move(disk));
}

// What others see of the image alone.
PeerPicture DrawWithPeer(TZRDicomImage& image, int frame = 0) {
  const TempFolder folder;
  const std::string path = folder.Path() / "burnt.dcm";
  // Uncompressed, so the peer's decoder can't add differences. The caller's own image is changed,
  // not a copy.
  image.ForceCompressionChange({.TransferSyntaxUID = "1.2.840.10008.1.2.1"});
  image.SaveToFile(path);
  // The leading colons reach the global function of this name, which the one here hides.
  const auto drawn = ::DrawWithPeer(path, frame);
  EXPECT_TRUE(drawn) << "can't be drawn";
  return drawn.value_or(PeerPicture());
}

// Pixels that differ by more than two of 256 grays.
int CountDifferences(const Bitmap& ours, const PeerPicture& peer) {
  // A picture of another size gives -1, which an upper limit alone would let pass; tests with such
  // a limit therefore also ask for at least 0.
  if (ours.Width() != peer.columns || ours.Height() != peer.rows) return -1;
  int count = 0;
  for (int i = 0; i < peer.columns * peer.rows; ++i) {
    const int gray = ours.Pixel(i % peer.columns, i / peer.columns) & 0xFF;
    // With one channel this reads the gray itself; with three it reads the last of them, at 3 * i
    // + 2.
    count += std::abs(gray - peer.pixels[i * peer.channels + peer.channels - 1]) > 2;
  }
  return count;
}

// A row of the burnt image has the grays that the image had under its state.
void ExpectSeenAsBefore(const std::shared_ptr<TZRDicomImage>& image,
                        const std::shared_ptr<TZRDicomPS>& state,
                        const std::shared_ptr<TZRDicomImage>& burnt, int row, int tolerance) {
  state->PSAttribute.AttachImage(image, 0);
  // The burnt image gets a state made from itself, so its picture depends on what the burn has
  // stored. Texts are off in both, as they could cover the compared row.
  TZRPicture before(nullptr, image, 0, state), after(nullptr, burnt, 0, StateOf(burnt));
  before.Show.DrawTexts = after.Show.DrawTexts = false;
  const Bitmap wanted = before.ExportToBMP({64, 32}), seen = after.ExportToBMP({64, 32});
  for (int x = 0; x < 64; ++x) {
    EXPECT_NEAR(seen.Pixel(x, row) & 0xFF, wanted.Pixel(x, row) & 0xFF, tolerance) << x;
  }
}

TEST(Burner, OthersSeeWhatTheStationShows) {
  // Stored values differ in several ways from what is shown: some are signed, 10 bits that end at
  // bit 11 begin at bit 2 instead of the lowest, and a slope of -1 with an intercept of 4095 turns
  // 0 into 4095 and 4095 into 0.
  const ImageFixture images[] = {
      {.windows = {{1500, 2000}}},
      {.is_signed = true, .intercept = 100, .windows = {{0, 3000}}},
      {.photometric = "MONOCHROME1", .windows = {{2048, 4096}}},
      {.bits_allocated = 8, .bits_stored = 8, .windows = {{128, 256}}},
      {.bits_stored = 10, .high_bit = 11, .windows = {{512, 1024}}},
      {.slope = -1, .intercept = 4095, .windows = {{2048, 4096}}},
      {.bits_stored = 16, .is_signed = true},
  };
  using Edit = std::function<void(TZRPSAttribute&)>;
  const std::pair<const char*, Edit> edits[] = {
      {"nothing", [](auto&) {}},
      {"window", [](auto& state) { state.SetVOIWindow({.Center = 90, .Width = 100}); }},
      {"inverse", [](auto& state) { state.InvertImage(); }},
      {"90 degrees", [](auto& state) { state.SetRotationAngle(90); }},
      {"270 degrees, flipped",
       [](auto& state) {
         state.SetRotationAngle(270);
         state.SetHFlip(true);
       }},
      {"zoomed",
       [](auto& state) {
         state.SetDisplayedArea({10, 5, 40, 20});
       }},
      {"shutter",
       [](auto& state) {
         state.SetRectShutter({5, 3, 50, 30});
       }},
      {"filter",
       [](auto& state) { state.AddFilter({.FilterType = FilterMaximum, .Size = 5, .Name = "A"}); }},
      {"filter that makes it brighter than it can be",
       [](auto& state) {
         // The weights add up to 1, so even areas keep their values, but where the two weighted
         // neighbours differ by 50 the result moves by 4950, beyond the range of 12 bits.
         state.AddFilter({.Kernel = {0, 0, 0, 99, 1, -99, 0, 0, 0}, .Name = "A"});
       }},
      {"sharpness", [](auto& state) { state.SharpnessDegree = 0.5; }},
      {"unsharp mask", [](auto& state) { state.UnsharpMaskDegree = 0.1; }},
  };
  for (const ImageFixture& fixture : images) {
    for (const auto& [name, edit] : edits) {
      SCOPED_TRACE(fixture.photometric + ' ' + std::to_string(fixture.bits_stored) + ' ' + name);
      const auto image = ReadImage(fixture);
      const auto state = StateOf(image);
      edit(state->PSAttribute);
      // The second pass adds the disk to the state that the first pass has already burnt, while
      // the image to burn is read anew.
      for (const bool has_mark : {false, true}) {
        if (has_mark) AddDisk(state->PSAttribute, 30, 15, 6);
        const auto burnt = ReadImage(fixture);
        EXPECT_TRUE(TZRPictureBurner(burnt).Burn(std::array{state}));

        state->PSAttribute.AttachImage(image, 0);
        state->PSAttribute.FitToWindow();  // the whole goes into the image
        TZRPicture picture(nullptr, image, 0, state);
        picture.Show.DrawTexts = false;
        // A picture turned by 90 degrees stands upright and fills the height of the square, so it
        // is drawn 32 wide and 64 high. The sizes have to agree, or no pixel is compared.
        const Bitmap shown = picture.ExportToBMP(
            picture.CalcScaledRect({64, 64}).Y == 64 ? TPoint{32, 64} : TPoint{64, 32});
        const PeerPicture peer = DrawWithPeer(*burnt);
        // Those at the edge of the disk are smooth on the screen.
        const int differences = CountDifferences(shown, peer);
        EXPECT_GE(differences, 0);
        // The edge of a disk with a radius of 6 is about 38 pixels long, so 70 leaves room for not
        // quite two smoothed pixels across it. Without a disk, no pixel may be off by more than
        // two grays.
        EXPECT_LE(differences, has_mark ? 70 : 0);
        if (!has_mark) continue;
        if (peer.columns == 64) {
          EXPECT_GE(peer.pixels[15 * 64 + 30], 253) << "the disk is white";
        }
      }
    }
  }
}

// As some devices scale what they have calculated.
TEST(Burner, ValuesWithinOneKeepTheirGrays) {
  for (const auto& windows : {std::vector<std::pair<double, double>>{}, {{0.4, 0.8}}}) {
    // With this slope the highest stored value, 4095, becomes 0.819. Rounded to whole numbers, the
    // image would keep two grays at most.
    const ImageFixture fixture{.slope = 0.0002, .windows = windows};
    const auto image = ReadImage(fixture), burnt = ReadImage(fixture);
    const auto state = StateOf(image);
    AddDisk(state->PSAttribute, 30, 15, 3);
    ASSERT_TRUE(TZRPictureBurner(burnt).Burn(std::array{state}));
    // Row 2 is clear of the disk, which covers rows 12 to 18.
    ExpectSeenAsBefore(image, state, burnt, 2, 1);
  }
}

TEST(Burner, SpreadGraysNeedNoCurve) {
  // The stored values run from 0 to 4095. The first window reaches from 0 to 4096 and holds them
  // all; the second reaches from -1000 to 2000, so it begins below them and ends among them.
  for (const std::pair<double, double> window : {std::pair(2048, 4096), std::pair(500, 3000)}) {
    const ImageFixture fixture{.windows = {window}, .voi_function = "SIGMOID"};
    const auto image = ReadImage(fixture), burnt = ReadImage(fixture);
    const auto state = StateOf(image);
    // Unlike a window, sharpness can reach another viewer only through the pixels, so the burn has
    // to rewrite them.
    state->PSAttribute.SharpnessDegree = 0.5;
    ASSERT_TRUE(TZRPictureBurner(burnt).Burn(std::array{state}));
    state->PSAttribute.AttachImage(image, 0);
    TZRPicture picture(nullptr, image, 0, state);
    picture.Show.DrawTexts = false;
    EXPECT_EQ(CountDifferences(picture.ExportToBMP({64, 32}), DrawWithPeer(*burnt)), 0)
        << "a window that " << (window.first < 2048 ? "begins below" : "has") << " all values";
  }
}

// What is burnt is seen in the window, and not in the table that the image came with.
TEST(Burner, AChosenWindowTakesThePlaceOfTheTable) {
  ImageFixture fixture{.windows = {{2048, 4096}}};
  for (int i = 0; i < 4096; ++i) {
    // The curve is far from straight: entry 1024, a quarter of the way along, already has about
    // half of the full 65535. A picture that used the table in place of the window would therefore
    // look clearly different.
    fixture.voi_lut.push_back(static_cast<std::uint16_t>(std::sqrt(i / 4095.0) * 65535));
  }
  const std::function<void(TZRPSAttribute&)> edits[] = {
      [](auto& state) {
        state.SetVOIWindow({.Center = 1500, .Width = 2000, .IgnoreVOILUT = true});
      },
      [](auto& state) { state.SharpnessDegree = 0.5; }};
  // Round 0 takes the chosen window, rounds 1 and 2 the sharpness. The table is reversed just
  // before the last round, so that higher values get darker there.
  for (const int i : {0, 1, 2}) {
    const auto& edit = edits[std::min(i, 1)];
    if (i == 2) std::ranges::reverse(fixture.voi_lut);  // a negative
    const auto image = ReadImage(fixture), burnt = ReadImage(fixture);
    const auto state = StateOf(image);
    edit(state->PSAttribute);
    ASSERT_TRUE(TZRPictureBurner(burnt).Burn(std::array{state}));
    ExpectSeenAsBefore(image, state, burnt, 16, 2);
  }
}

// A window that is changed takes the image's table with it, and a gamma is a table as well.
TEST(Burner, ATableGoesWithTheImageAsItIsSeen) {
  std::vector<std::uint16_t> rising(4096);
  for (int i = 0; i < 4096; ++i) {
    rising[i] = static_cast<std::uint16_t>(std::sqrt(i / 4095.0) * 65535);
  }
  const ImageFixture with_table{.windows = {{2048, 4096}}, .voi_lut = rising};
  const ImageFixture signed_values{.is_signed = true, .windows = {{0, 4000}}};
  const ImageFixture all_values{.bits_stored = 16, .windows = {{32768, 65535}}};
  // The first two windows aren't told to ignore the table, unlike the one in the test above, so
  // window and table work together. In the last case a slope of 0.9 puts neighbouring values less
  // than 1 apart, so some of them share a whole number.
  const std::pair<ImageFixture, std::function<void(TZRPSAttribute&)>> cases[] = {
      {with_table, [](auto& state) { state.SetVOIWindow({.Center = 1500, .Width = 2000}); }},
      {with_table, [](auto& state) { state.SetVOIWindow({.Center = 900, .Width = 4000}); }},
      {all_values, [](auto& state) { state.SetGammaVOILUT(2); }},
      {signed_values, [](auto& state) { state.SetGammaVOILUT(2); }},
      {{.slope = 0.9, .windows = {{1000, 200}}}, [](auto& state) { state.SetGammaVOILUT(2); }}};
  for (const auto& [fixture, edit] : cases) {
    const auto image = ReadImage(fixture), burnt = ReadImage(fixture);
    const auto state = StateOf(image);
    edit(state->PSAttribute);
    ASSERT_TRUE(TZRPictureBurner(burnt).Burn(std::array{state}));
    state->PSAttribute.AttachImage(image, 0);
    TZRPicture picture(nullptr, image, 0, state);
    picture.Show.DrawTexts = false;
    const int differences = CountDifferences(picture.ExportToBMP({64, 32}), DrawWithPeer(*burnt));
    EXPECT_GE(differences, 0);
    EXPECT_LE(differences, 4) << "of the darkest, where a gamma is steep";
  }
}

TEST(Burner, AWindowStandsInForATableThatNoImageCanHave) {
  // Values run from 100 to 65635 here, more than 16 bits can hold, and the window set below
  // reaches from 30000 to 70000. A gamma of 1 is a straight line, so a plain window can give the
  // same grays as the table.
  const ImageFixture fixture{.bits_stored = 16, .intercept = 100, .windows = {{20000, 40000}}};
  const auto image = ReadImage(fixture), burnt = ReadImage(fixture);
  const auto state = StateOf(image);
  state->PSAttribute.SetVOIWindow({.Center = 50000, .Width = 40000});
  state->PSAttribute.SetGammaVOILUT(1);
  ASSERT_TRUE(TZRPictureBurner(burnt).Burn(std::array{state}));
  state->PSAttribute.AttachImage(image, 0);
  TZRPicture picture(nullptr, image, 0, state);
  picture.Show.DrawTexts = false;
  EXPECT_EQ(CountDifferences(picture.ExportToBMP({64, 32}), DrawWithPeer(*burnt)), 0);
}

TEST(Burner, MapsKeepTheirGraysBesideATable) {
  // Stored values up to 4095 become 0 to just under 4. A table with an entry for each whole number
  // would have four grays to offer, so the slope can't simply be applied before the lookup.
  const ImageFixture fixture{.slope = 1 / 1024.0, .windows = {{2, 4}}};
  const auto image = ReadImage(fixture), burnt = ReadImage(fixture);
  const auto state = StateOf(image);
  state->PSAttribute.SetGammaVOILUT(1);
  ASSERT_TRUE(TZRPictureBurner(burnt).Burn(std::array{state}));
  ExpectSeenAsBefore(image, state, burnt, 16, 2);
}

// This maker's mammograms are shown in a curve unless they say otherwise.
TEST(Burner, MammogramsKeepTheirCurve) {
  // Where the image states no function, the burnt one has to say SIGMOID, so that viewers that
  // don't know this habit show the curve too. A stated LINEAR stays.
  const std::pair<const char*, const char*> curves[] = {{"", "SIGMOID"}, {"LINEAR", "LINEAR"}};
  for (const auto& [stated, burnt] : curves) {
    const auto image = ReadImage({.sop_class = "1.2.840.10008.5.1.4.1.1.1.2",
                                  .windows = {{2048, 4096}},
                                  .voi_function = stated});
    // The curve hangs on the model, so the name is in place before the state is made from the
    // image and burnt.
    image->EquipmentAttribute.ManufacturerModelName = "Senograph";
    const auto state = StateOf(image);
    AddDisk(state->PSAttribute, 30, 15, 6);
    ASSERT_TRUE(TZRPictureBurner(image).Burn(std::array{state}));
    EXPECT_EQ(image->ImageAttribute.VOILUTFunction(0), burnt);
  }
}

TEST(Burner, IndicesOfALargePaletteBecomeColors) {
  std::vector<std::uint16_t> rising(4096);
  // Entries rise from 0 to 65520 in steps of 16.
  for (std::size_t i = 0; i < rising.size(); ++i) rising[i] = static_cast<std::uint16_t>(i * 16);
  const auto image = ReadImage({.photometric = "PALETTE COLOR", .palette = rising});
  const auto state = StateOf(image);
  AddDisk(state->PSAttribute, 30, 15, 6);
  ASSERT_TRUE(TZRPictureBurner(image).Burn(std::array{state}));
  // An index can only pick a color that the palette has, so the pixels have to become colors
  // themselves before they can hold a white disk.
  EXPECT_EQ(image->ImageAttribute.GetTagStr({0x0028, 0x0004}), "RGB");
  const PeerPicture peer = DrawWithPeer(*image);
  ASSERT_EQ(peer.channels, 3);
  // At three bytes a pixel, the centre of the disk, column 30 of row 15, begins at byte 2970.
  const std::uint8_t* disk = &peer.pixels[(15 * 64 + 30) * 3];
  EXPECT_THAT(std::vector(disk, disk + 3), ElementsAre(255, 255, 255));
  EXPECT_GT(peer.pixels[1], 250) << "green falls";
}

TEST(Burner, NothingOfTheImagePassesForADrawing) {
  // In bits below those of the image, which then begins at the lowest one.
  const auto image = ReadImage({.high_bit = 15, .embedded_overlay = 2});
  ASSERT_EQ(ReadImageFrame(*image, 0)->Overlays.size(), 1u);
  const auto state = StateOf(image);
  AddDisk(state->PSAttribute, 30, 15, 6);
  ASSERT_TRUE(TZRPictureBurner(image).Burn(std::array{state}));
  // The burnt image occupies bits 0 to 11, so bit 2 is now one of its own. An overlay that still
  // pointed there would show the image's bits as a drawing.
  EXPECT_TRUE(image->Overlays().empty());
}

TEST(Burner, DrawingsInSpareBitsOutliveAFilter) {
  for (const bool is_signed : {false, true}) {
    const auto image = ReadImage({.is_signed = is_signed, .embedded_overlay = 14});
    // Copied before the burn, for comparison with the pixels that it writes.
    const std::vector<std::byte> drawing = ReadImageFrame(*image, 0)->Overlays.at(0).Bits;
    ASSERT_TRUE(TZRPictureBurner(image).BurnFilter({.FilterType = FilterMaximum, .Name = "A"}));
    const PixelBuffer pixels = image->ImageAttribute.ReadFrame(0);
    for (std::size_t i = 0; i < 64; ++i) {
      std::int16_t value = 0;
      std::memcpy(&value, &pixels[2 * i], 2);
      // Holds in both directions: a pixel under the drawing has the highest value of 12 bits, and
      // one beside it doesn't. The drawing has one bit per pixel, the lowest first, so pixel 10 is
      // bit 2 of byte 1.
      EXPECT_EQ(value == (is_signed ? 2047 : 4095),
                (drawing[i / 8] >> (i % 8) & std::byte(1)) != std::byte(0))
          << i;
    }
  }
}

// A bright pixel in a dark slice, whose columns and rows lie unequally far apart.
TEST(Burner, PlacesStayWhereTheyAreInThePatient) {
  for (const int angle : {0, 90, 180, 270, 30}) {
    for (const bool flip : {false, true}) {
      // An image that is neither turned nor flipped would tell nothing about places.
      if (angle == 0 && !flip) continue;
      SCOPED_TRACE(std::to_string(angle) + (flip ? " flipped" : ""));
      const auto slice = MakeSagittalSlice();
      // A stated orientation, which the burn has to bring up to date or, at 30 degrees, to empty.
      slice->ImageAttribute.SetTagStr({0x0020, 0x0020}, "P\\F");
      const auto state = StateOf(slice);
      state->PSAttribute.SetRotationAngle(angle);
      state->PSAttribute.SetHFlip(flip);
      ASSERT_TRUE(TZRPictureBurner(slice).Burn(std::array{state}));

      const NativePicture burnt = slice->ReadPicture(0);
      std::vector<std::uint16_t> pixels(burnt.Pixels.size() / 2);
      std::memcpy(pixels.data(), burnt.Pixels.data(), burnt.Pixels.size());
      const auto brightest = std::ranges::max_element(pixels) - pixels.begin();
      EXPECT_EQ(pixels[brightest], 4000);
      // The index runs along the rows, so the remainder is the column and the quotient the row. It
      // takes the columns of the burnt picture, which may differ from those before the turn.
      const TFloat64Point at(brightest % burnt.Columns, brightest / burnt.Columns);
      const TZRImagePlane& plane = slice->ImagePlane();
      // A turn by a multiple of 90 degrees moves pixels onto pixels, so the place must agree
      // almost exactly. At 30 degrees the bright spot falls between pixel centres, and its
      // brightest pixel can lie a little beside it.
      EXPECT_LT(VectorLength3D(plane.GetWorldVector(at, 0) - kBrightPlace),
                angle % 90 == 0 ? 1e-4 : 0.5);
      // X runs across a sagittal slice, not within it, so no turn in its plane may change X, not
      // even one by 30 degrees.
      EXPECT_LT(std::abs(plane.GetWorldVector(at, 0).X - kBrightPlace.X), 1e-4);

      const PatientDirections letters = plane.GetPatientOrientationAnnotation({}, 0);
      EXPECT_EQ(slice->ImageAttribute.GetTagStr({0x0020, 0x0020}),
                angle == 30 ? "" : letters.Right + '\\' + letters.Bottom);
    }
  }
}

TEST(Burner, EachFrameHasItsOwnState) {
  const std::vector<std::pair<double, double>> windows(3, {2048, 4096});
  const ImageFixture film{.sop_class = "1.2.840.10008.5.1.4.1.1.2.1", .windows = windows};
  const auto image = ReadImage(film), original = ReadImage(film);
  const auto state = StateOf(image, 1);
  AddDisk(state->PSAttribute, 20, 16, 5);
  state->PSAttribute.SetVOIWindow({.Center = 3000, .Width = 500});
  // The position in the list is the number of the frame. Frames 0 and 2 have no state and must
  // keep their pixels and their windows.
  const std::vector<std::shared_ptr<TZRDicomPS>> states = {nullptr, state, nullptr};
  ASSERT_TRUE(TZRPictureBurner(image).Burn(states));
  ASSERT_EQ(image->ImageAttribute.NumberOfFrames(), 3);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(image->ImageAttribute.ReadFrame(i) == original->ImageAttribute.ReadFrame(i), i != 1);
    EXPECT_EQ(image->ImageAttribute.WindowCenter(i).front(), i == 1 ? 3000 : 2048);
  }

  state->PSAttribute.AttachImage(image, 1);
  state->PSAttribute.SetRotationAngle(90);
  const auto before = image->ToBytes();
  // Turned by 90 degrees, frame 1 would be 32 wide and 64 high beside frames of 64 by 32, but an
  // image states its rows and columns once for all frames. The comparison below shows that a
  // refused burn leaves no trace.
  EXPECT_THROW(TZRPictureBurner(image).Burn(states), EInvalidDICOM) << "frames of two sizes";
  EXPECT_EQ(image->ToBytes(), before);
}

TEST(Burner, ADamagedFrameLeavesTheOthersTheirDrawings) {
  const auto read = [](const auto& bytes) {
    return std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(std::span(bytes)));
  };
  auto film = ReadImage({.sop_class = "1.2.840.10008.5.1.4.1.1.2.1",
                         .windows = std::vector<std::pair<double, double>>(3, {2048, 4096})});
  film->ForceCompressionChange({.TransferSyntaxUID = "1.2.840.10008.1.2.4.90"});
  auto bytes = film->ToBytes();
  constexpr std::byte kFrame[] = {std::byte(0xFF), std::byte(0x4F), std::byte(0xFF),
                                  std::byte(0x51)};
  const auto first = std::ranges::search(bytes, kFrame).begin();
  // Begins one byte further on, or the search would find the first frame again.
  const auto second = std::search(first + 1, bytes.end(), std::begin(kFrame), std::end(kFrame));
  ASSERT_NE(second, bytes.end());
  // Overwriting keeps the length of the data, so the film can still be read as an object and just
  // the decoding of frame 1 fails, which the next check makes sure of.
  std::fill_n(second + 4, 30, std::byte(0));
  film = read(bytes);
  ASSERT_THROW(film->ImageAttribute.ReadFrame(1), EInvalidDICOM);

  const PixelBuffer before[] = {film->ImageAttribute.ReadFrame(0),
                                film->ImageAttribute.ReadFrame(2)};
  std::vector<std::shared_ptr<TZRDicomPS>> states;
  for (int frame = 0; frame < 3; ++frame) {
    states.push_back(StateOf(film, frame));
    AddDisk(states.back()->PSAttribute, 30, 15, 6);
  }
  // The burn succeeds although one of the states belongs to the frame that can't be decoded.
  ASSERT_TRUE(TZRPictureBurner(film).Burn(states));
  const auto sent = read(film->ToBytes());
  EXPECT_NE(sent->ImageAttribute.ReadFrame(0), before[0]);
  // The damaged data goes on as it is: the frame is still there and still can't be decoded, so
  // frame 2 keeps its number.
  EXPECT_THROW(sent->ImageAttribute.ReadFrame(1), EInvalidDICOM);
  EXPECT_NE(sent->ImageAttribute.ReadFrame(2), before[1]);
}

// Images are inverted as a whole.
TEST(Burner, AFrameThatIsInvertedAloneHoldsItsNegative) {
  const std::vector<std::pair<double, double>> windows(3, {1500, 2000});
  const auto film = ReadImage({.sop_class = "1.2.840.10008.5.1.4.1.1.2.1", .windows = windows});
  const auto plain = ReadImage({.windows = {windows[0]}});
  const NativePicture picture = plain->ReadPicture(0);
  // Writing frame 0 replaces it with itself, and a number equal to the count of frames appends
  // one, so the image ends with three equal frames under a single window. The film has a window
  // for each frame instead.
  for (int i = 0; i < 3; ++i) plain->WriteFrame(i, picture, {});
  for (const auto& image : {film, plain}) {
    std::vector<std::shared_ptr<TZRDicomPS>> states(3);
    std::vector<Bitmap> shown;
    for (int i = 0; i < 3; ++i) {
      // Frame 0 has no state, frame 1 is inverted and has a disk, and frame 2 has just the disk.
      if (i > 0) {
        states[i] = StateOf(image, i);
        if (i == 1) states[i]->PSAttribute.InvertImage();
        AddDisk(states[i]->PSAttribute, 20, 16, 5);
      }
      TZRPicture before(nullptr, image, i, states[i]);
      before.Show.DrawTexts = false;
      shown.push_back(before.ExportToBMP({64, 32}));
    }
    const PixelBuffer untouched = image->ImageAttribute.ReadFrame(0);
    ASSERT_TRUE(TZRPictureBurner(image).Burn(states));
    // Nothing can declare frame 1 alone to be inverted, so its own pixels have to hold the
    // negative, while frame 0 keeps every byte.
    EXPECT_EQ(image->ImageAttribute.ReadFrame(0), untouched) << "for other windows";
    for (int i = 0; i < 3; ++i) {
      TZRPicture after(nullptr, image, i, StateOf(image, i));
      after.Show.DrawTexts = false;
      const Bitmap seen = after.ExportToBMP({64, 32});
      int differences = 0;
      for (int at = 0; at < 64 * 32; ++at) {
        const int gray = seen.Pixel(at % 64, at / 64) & 0xFF;
        differences += std::abs(gray - int(shown[i].Pixel(at % 64, at / 64) & 0xFF)) > 2;
      }
      EXPECT_LE(differences, i == 0 ? 0 : 70) << "but for the edge of the disk, in frame " << i;
    }
  }
}

// As a tracer spreads, say, or a contrast agent.
TEST(Burner, AFilmWithoutAWindowGetsOneForAllFrames) {
  const auto image = ReadImage({});
  NativePicture picture{
      .Columns = 64, .Rows = 32, .BitsAllocated = 16, .BitsStored = 12, .HighBit = 11};
  picture.Pixels.assign(64 * 32 * 2, std::byte(0));
  for (const std::uint8_t brightest : {0, 1, 10}) {
    // Samples are little-endian, so byte 1 is the upper half of the first pixel: 1 makes it 256
    // and 10 makes it 2560. The other pixels stay 0.
    picture.Pixels[1] = std::byte(brightest);
    // The first picture replaces the one that was read, and the next two are appended.
    image->WriteFrame(brightest == 0 ? 0 : image->ImageAttribute.NumberOfFrames(), picture, {});
  }
  for (const DcmTagKey window : {DcmTagKey{0x0028, 0x1050}, {0x0028, 0x1051}}) {
    image->DicomInfo().RemoveTag(window);
  }
  for (const char* kind : {"1.2.840.10008.5.1.4.1.1.12.1", "1.2.840.10008.5.1.4.1.1.12.2.1",
                           "1.2.840.10008.5.1.4.1.1.20"}) {
    image->SeriesObjectAttribute.SOPClassUID = kind;
    for (int frame : {0, 1, 2}) {
      // The highest values of the single frames are 0, 256 and 2560, yet each frame reports 2560.
      // With a range of its own, a frame would change its brightness as the film runs.
      EXPECT_EQ(GetMinMaxPValue(*ReadImageFrame(*image, frame)).Max, 2560) << "as it is shown";
    }
  }
  const auto state = StateOf(image);
  AddDisk(state->PSAttribute, 20, 16, 5);
  ASSERT_TRUE(TZRPictureBurner(image).Burn(std::vector(3, state)));
  // The window from 0 to 2560 has its centre at 1280 and covers the range of the whole film, not
  // that of frame 0, to which the state is attached.
  EXPECT_THAT(image->ImageAttribute.WindowCenter(0), ElementsAre(1280));
  EXPECT_THAT(image->ImageAttribute.WindowWidth(0), ElementsAre(2560));
}

TEST(Burner, TheWindowThatWasChosenComesFirst) {
  const auto image = ReadImage({.windows = {{2048, 4096}}});
  const auto burn = [&] {
    // Made anew for each burn, so the second state starts from the windows that the image has by
    // then.
    const auto state = StateOf(image);
    state->PSAttribute.SetVOIWindow({.Center = 100, .Width = 50});
    EXPECT_TRUE(TZRPictureBurner(image).Burn(std::array{state}));
  };
  burn();
  TZRImageAttribute& attribute = image->ImageAttribute;
  EXPECT_THAT(attribute.WindowCenter(0), ElementsAre(100));
  attribute.SetWindow(0, {10, 20}, {30, 40});
  attribute.WindowExplanation = {"BONE", "LUNG"};
  // The first burn replaced the image's single window. Now there are two with names, and the
  // chosen one goes in front: centres, widths and names all move back by one place and still
  // belong together.
  burn();
  EXPECT_THAT(attribute.WindowCenter(0), ElementsAre(100, 10, 20));
  EXPECT_THAT(attribute.WindowWidth(0), ElementsAre(50, 30, 40));
  EXPECT_THAT(attribute.WindowExplanation(), ElementsAre("BURNED IN", "BONE", "LUNG"));
}

TEST(Burner, OnlyWhatChangesIsTouched) {
  // Pixels that lost details once would lose more.
  const auto image = ReadImage({.bits_allocated = 8, .bits_stored = 8});
  constexpr char kBaseline[] = "1.2.840.10008.1.2.4.50";
  // Such a low quality loses much, so decoding and compressing the pixels again would most likely
  // change them and be noticed below.
  image->ForceCompressionChange({.TransferSyntaxUID = kBaseline, .JPEGQuality = 20});
  const PixelBuffer pixels = image->ImageAttribute.ReadFrame(0);
  EXPECT_FALSE(TZRPictureBurner(image).Burn(std::vector<std::shared_ptr<TZRDicomPS>>(1)));
  const auto state = StateOf(image);
  state->PSAttribute.SetVOIWindow({.Center = 100, .Width = 50});
  // A window lives in the tags: the burn reports a change, but the compressed pixels stay as they
  // are. The disk below has to go into the pixels, which are then compressed in the same way as
  // before.
  EXPECT_TRUE(TZRPictureBurner(image).Burn(std::array{state}));
  EXPECT_EQ(image->ImageAttribute.ReadFrame(0), pixels);
  state->PSAttribute.AttachImage(image, 0);
  AddDisk(state->PSAttribute, 30, 15, 6);
  EXPECT_TRUE(TZRPictureBurner(image).Burn(std::array{state}));
  EXPECT_NE(image->ImageAttribute.ReadFrame(0), pixels);
  EXPECT_EQ(image->TransferSyntaxUID(), kBaseline);

  // With one bit per pixel, the filter is refused and the result says that nothing has changed.
  const auto bits = ReadImage({.bits_allocated = 8, .bits_stored = 1});
  EXPECT_FALSE(TZRPictureBurner(bits).BurnFilter({.FilterType = FilterMaximum, .Name = "A"}));
}

TEST(Burner, FiltersAndSpineLabelsAreInThePixels) {
  // Reads a pixel of 16 bits at column X and row Y; the factor of 2 turns its index into a byte
  // offset.
  const auto value = [](const TZRDicomImage& image, TPoint at) {
    const NativePicture picture = image.ReadPicture(0);
    std::uint16_t pixel = 0;
    std::memcpy(&pixel, &picture.Pixels[2 * (at.Y * picture.Columns + at.X)], 2);
    return pixel;
  };
  const auto filtered = MakeSagittalSlice();
  EXPECT_TRUE(TZRPictureBurner(filtered).BurnFilter({.FilterType = FilterMaximum, .Name = "A"}));
  for (int way = 0; way < 3; ++way) {
    // Steps away from the bright pixel along a diagonal: the filter spreads it by one pixel, where
    // 4000 is still found, and not by two.
    EXPECT_EQ(value(*filtered, {kBright.X + way, kBright.Y - way}), way < 2 ? 4000 : 0);
  }
  EXPECT_THAT(filtered->ImageAttribute.WindowCenter(0), ElementsAre(2000));

  const auto labeled = MakeSagittalSlice();
  // The model names the study of the slice, which ties the labels to the images they are meant
  // for.
  const auto model = std::make_shared<TZRSpineLabelingModel>(
      "1.2.3.7", labeled->StudyAttribute.StudyInstanceUID());
  model->AddVertebra({"L4", kBrightPlace, {}});  // a cross
  TZRSpineLabelingRepository labels;
  labels.AddSpineLabelingMap({model, nullptr});
  // The only state is null, so the labels alone make the burn change the image.
  EXPECT_TRUE(TZRPictureBurner(labeled).Burn(std::vector<std::shared_ptr<TZRDicomPS>>(1), labels));
  // The cross has the highest value of 12 bits, 4095, and so stands out from the bright pixel of
  // 4000 under it. Nine columns further on, the slice is still black.
  EXPECT_EQ(value(*labeled, {kBright.X + 1, kBright.Y + 1}), 4095);
  EXPECT_EQ(value(*labeled, {kBright.X + 9, kBright.Y}), 0);

  const auto axial = MakeAxialSlice(0);
  // The vertebra now has two points, 9 above and 9 below the axial slice at 0, so the slice passes
  // midway between them and the label has to be written on it.
  model->SetVertebra(0, {"L4", Float64Triple{0, 0, 9}, Float64Triple{0, 0, -9}});
  EXPECT_TRUE(TZRPictureBurner(axial).Burn(std::vector<std::shared_ptr<TZRDicomPS>>(1), labels));
  // Looks for a pixel above 0 in the rows from the first number up to, but without, the second,
  // and only in columns left of kBright.X.
  const auto is_written = [&](int from, int to) {
    for (int y = from; y < to; ++y) {
      for (int x = 0; x < kBright.X; ++x) {
        if (value(*axial, {x, y}) > 0) return true;
      }
    }
    return false;
  };
  EXPECT_FALSE(is_written(0, 15)) << "where viewers write a direction";
  EXPECT_TRUE(is_written(15, kSliceSize));
}

}  // namespace
}  // namespace station
