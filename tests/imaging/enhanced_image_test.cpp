// Films of classes that are newer than this station.

#include <gtest/gtest.h>

#include "dicom/factory.h"
#include "imaging/read_frame.h"
#include "imaging/stored_presentation.h"
#include "tests/imaging/image_fixture.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

// Goes through a real file, so that ReadDicomObject picks the type of the object from what the
// file holds. The result is null if that type is not a TZRDicomImage.
std::shared_ptr<TZRDicomImage> Read(const ImageFixture& fixture) {
  const TempFolder folder;
  fixture.Save(folder / "film.dcm");
  return std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(folder / "film.dcm"));
}

TEST(EnhancedImage, IsToldByItsFunctionalGroups) {
  for (const char* sop_class : {"1.2.840.10008.5.1.4.1.1.2.2", "1.2.840.10008.5.1.4.1.1.6.2"}) {
    // One window for each frame. Frame 1 is the second, so a reader that takes the first window
    // for the whole film would give 40 instead of -600.
    const auto film = Read({.sop_class = sop_class,
                            .slope = 2,
                            .intercept = -1024,
                            .windows = {{40, 400}, {-600, 1500}}});
    ASSERT_TRUE(film);
    EXPECT_EQ(DefaultPresentation(*film, 1).WindowCenter, -600) << sop_class;
    EXPECT_EQ(DescribeImageFrame(*film, 1).RescaleIntercept, -1024);
    EXPECT_EQ(DescribeImageFrame(*film, 1).RescaleSlope, 2);
  }
}

TEST(EnhancedImage, MayHaveATableForEachFrame) {
  const auto film = Read({.sop_class = "1.2.840.10008.5.1.4.1.1.2.1", .windows = {{0, 0}, {0, 0}}});
  for (const int frame : {0, 1}) {
    // The table goes into the item of its own frame, as a new item of the VOI LUT sequence there.
    TDicomInfo place = film->ImageAttribute.Groups().Write(macro::kFrameVOILUT, frame);
    TDicomInfo table(film->File(), place.AppendItem({0x0028, 0x3010}));
    // Three entries, the first of them for the value 10, with 12 bits each.
    const std::uint16_t descriptor[] = {3, 10, 12};
    // The middle entry tells the frames apart: 100 in frame 0, 101 in frame 1.
    const std::uint16_t entries[] = {0, static_cast<std::uint16_t>(100 + frame), 255};
    DCMSetDICOMTagUint16Array(table.Dataset(), 0x0028, 0x3002, descriptor, 3);
    DCMSetDICOMTagUint16Array(table.Dataset(), 0x0028, 0x3006, entries, 3);
  }
  EXPECT_EQ(DefaultPresentation(*film, 1).VOILUT.Entries().at(1), 101);
  EXPECT_EQ(DefaultPresentation(*film, 1).WindowWidth, 3) << "the window lies over the table";
}

TEST(EnhancedImage, MayHaveOneWindowBesideItsFunctionalGroups) {
  const auto film = Read({.sop_class = "1.2.840.10008.5.1.4.1.1.2.1", .windows = {{0, 0}, {0, 0}}});
  for (const int frame : {0, 1}) {
    // With the windows of both frames gone, the one written below at the top of the dataset is the
    // only one left to find.
    film->ImageAttribute.Groups().OfFrame(frame).RemoveTag(macro::kFrameVOILUT);
  }
  film->DicomInfo().SetTagStr({0x0028, 0x1050}, "40");
  film->DicomInfo().SetTagStr({0x0028, 0x1051}, "400");
  EXPECT_EQ(DefaultPresentation(*film, 1).WindowCenter, 40);
  EXPECT_EQ(DefaultPresentation(*film, 1).WindowWidth, 400);
}

// Localizers of several planes, for example.
TEST(EnhancedImage, IsMeasuredByTheSpacingOfEachFrame) {
  const auto film = Read({.sop_class = "1.2.840.10008.5.1.4.1.1.4.1", .windows = {{0, 9}, {0, 9}}});
  film->StudyAttribute.StudyInstanceUID = "1.2";
  const Float64Pair spacings[] = {{0.5, 0.5}, {2, 2}};
  for (const int frame : {0, 1}) film->ImageAttribute.SetPixelSpacing(frame, spacings[frame]);
  const auto state = TZRDicomPS::CreateFromImage(*film);
  // Its single spacing, 0.5, is right for frame 0 and wrong for frame 1, where the spacing of the
  // image, 2, has to win.
  TDicomInfo other(std::make_shared<DicomFile>(DCMNewDDO()));  // has one for all
  TDicomInfo(other.File(), other.AppendItem({0x0070, 0x005A}))
      .SetTagStr({0x0070, 0x0101}, "0.5\\0.5");
  for (const int frame : {0, 1}) {
    // The same state takes one frame after the other, so nothing of frame 0 may remain when frame
    // 1 is attached.
    state->PSAttribute.AttachImage(film, frame);
    EXPECT_EQ(state->PSAttribute.DisplayedAreaInfo().PresentationPixelSpacing, spacings[frame]);
    for (const TDicomInfo& dataset : {state->DicomInfo(), other}) {
      EXPECT_EQ(StoredPresentation(dataset).PixelSpacing(*film, frame), spacings[frame]);
    }
  }
}

}  // namespace
}  // namespace station
