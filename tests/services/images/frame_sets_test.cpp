/*
 * Tests how series are divided into sets of images for display, and how the slices within a set
 * are ordered. Series() and AtHeights() build sets whose images differ only in what a test is
 * about. Split() runs SplitSeries and turns the result into short texts, while the sorting test
 * calls SortSlices directly and compares the order of image or frame numbers. Images are numbered
 * from 1 in the order they are added, so a changed order can be read from the text.
 */
#include "services/images/frame_sets.h"

#include <functional>

#include "dicom/image/plane.h"
#include "gmock/gmock.h"

namespace station {
namespace {

using ::testing::ElementsAre;

constexpr const char* kCT = "1.2.840.10008.5.1.4.1.1.2";
constexpr const char* kUltrasound = "1.2.840.10008.5.1.4.1.1.6.1";

// A series of images that are told apart by their number.
FrameSet Series(int id, std::vector<std::function<void(TImageInfoItem&)>> images) {
  FrameSet set;
  set.Series.InternalSeriesID = id;
  for (const auto& describe : images) {
    TImageInfoItem& image = set.Series.ImageInfoArray.Add();
    image.ImageNumber = static_cast<int>(set.Series.ImageInfoArray.size());
    image.ImageSOPInstanceUID = "1." + std::to_string(image.ImageNumber);
    // Runs last, so a description may also replace the number and UID given above.
    describe(image);
  }
  return set;
}

std::vector<std::function<void(TImageInfoItem&)>> AtHeights(std::vector<double> heights) {
  std::vector<std::function<void(TImageInfoItem&)>> images;
  for (const double height : heights) {
    images.push_back([height](TImageInfoItem& image) {
      image.SOPClassUID = kCT;
      image.FrameOfReferenceUID = "1.5";
      // Rows run along x and columns along y, so the normal is z and the third coordinate of the
      // position is the height. Tests set the plane of the set separately.
      image.PixelSpacing->ImageOrientation00 = image.PixelSpacing->ImageOrientation11 = 1;
      image.PixelSpacing->ImagePosition2 = height;
    });
  }
  return images;
}

// "57.1: 1 3" for each set.
std::vector<std::string> Describe(const std::vector<FrameSet>& sets) {
  std::vector<std::string> described;
  for (const FrameSet& set : sets) {
    std::string& text = described.emplace_back(set.Series.FrameSetID + ":");
    for (const TImageInfoItem& image : set.Series.ImageInfoArray) {
      text += ' ' + std::to_string(image.ImageNumber);
    }
  }
  return described;
}

std::vector<std::string> Split(std::vector<FrameSet> sets, TZRSeriesSplitOptions options = {}) {
  const std::size_t count = sets.size();
  const bool was_split = SplitSeries(sets, options);
  // The return value must be true exactly when there are more sets than before.
  EXPECT_EQ(was_split, sets.size() > count);
  return Describe(sets);
}

TEST(FrameSets, ASeriesIsDividedByWhatItsImagesAre) {
  const auto echo = [](int number) { return [=](TImageInfoItem& i) { i.EchoNumber = number; }; };
  EXPECT_THAT(Split({Series(57, {echo(1), echo(2), echo(1), echo(2)}), Series(58, {echo(1)})}),
              ElementsAre("57.1: 1 3", "57.2: 2 4", "58.1: 1"));
  // An image without an echo number joins the others while they all share one echo. With two
  // echoes it could belong to either, so it gets a set of its own, after theirs.
  EXPECT_THAT(Split({Series(57, {echo(1), echo(0), echo(1)})}), ElementsAre("57.1: 1 2 3"));
  EXPECT_THAT(Split({Series(57, {echo(1), echo(0), echo(2)})}),
              ElementsAre("57.1: 1", "57.2: 3", "57.3: 2"))
      << "an image without an echo stays in sight";

  const auto region = [](const char* code, const char* modifier) {
    return [=](TImageInfoItem& i) {
      i.AnatomicRegionCode = code;
      i.AnatomicRegionModifierCode = modifier;
    };
  };
  EXPECT_THAT(Split({Series(1, {region("T-1", ""), region("T-1", "G-A"), region("T-1", "")})}),
              ElementsAre("1.1: 1 3", "1.2: 2"));

  const auto still = [](TImageInfoItem& i) { i.SOPClassUID = kUltrasound; };
  const auto clip = [](TImageInfoItem& i) {
    i.SOPClassUID = kUltrasound;
    i.NumberOfFrames = 30;
  };
  // Each clip stands alone, while neighboring stills share a set: images 2 and 3 stay together
  // between the clips.
  EXPECT_THAT(Split({Series(1, {clip, still, still, clip, clip})}),
              ElementsAre("1.1: 1", "1.2: 2 3", "1.3: 4", "1.4: 5"));
  EXPECT_THAT(Split({Series(1, {still, still})}), ElementsAre("1.1: 1 2"));
  EXPECT_THAT(Split({Series(1, {still, still})}, {.SplitUltrasoundImages = true}),
              ElementsAre("1.1: 1", "1.2: 2"));
}

TEST(FrameSets, ATableThatTurnsBeginsAnotherPhase) {
  // The table rises to 15, stays there for image 5 and then returns. Image 5 has not moved back
  // yet and remains in the first phase; images 6 to 8 form the second.
  FrameSet set = Series(1, AtHeights({0, 5, 10, 15, 15, 10, 5, 0}));
  set.Plane = ptAxial;
  EXPECT_THAT(Split({set}, {.MinOutOfPhaseSlices = 2}),
              ElementsAre("1.1: 1 2 3 4 5", "1.2: 6 7 8"));
  // Only three images run backward, fewer than the four required, so the series stays whole.
  EXPECT_THAT(Split({set}, {.MinOutOfPhaseSlices = 4}), ElementsAre("1.1: 1 2 3 4 5 6 7 8"));
  set.Plane = ptCoronal;
  EXPECT_THAT(Split({set}, {.MinOutOfPhaseSlices = 2}), ElementsAre("1.1: 1 2 3 4 5 6 7 8"));
}

TEST(FrameSets, StacksOfAnEnhancedImageGoApart) {
  // A single image holds two interleaved stacks. It must become two images of two frames each,
  // frames 0 and 2 in one and 1 and 3 in the other, with the frame count and the plane adjusted to
  // match.
  std::vector<FrameSet> sets{Series(1, {[](TImageInfoItem& image) {
                                      image.NumberOfFrames = 4;
                                      for (int i = 0; i < 4; ++i) {
                                        TFrameInfoItem& frame = image.FramesList.Add();
                                        frame.FrameNumber = i;
                                        frame.StackID = i % 2 ? "B" : "A";
                                        frame.PixelSpacing->Plane = i % 2 ? ptCoronal : ptAxial;
                                      }
                                    }})};
  EXPECT_TRUE(SplitSeries(sets, {}));
  ASSERT_EQ(sets.size(), 2u);
  for (int i = 0; i < 2; ++i) {
    const TImageInfoItem& image = sets[i].Series.ImageInfoArray[0];
    EXPECT_EQ(image.NumberOfFrames, 2);
    EXPECT_EQ(image.FramesList[0].FrameNumber, i);
    EXPECT_EQ(image.FramesList[1].FrameNumber, i + 2);
    EXPECT_EQ(sets[i].Plane, i ? ptCoronal : ptAxial);
  }
}

TEST(FrameSets, MammogramsHangInPairs) {
  const auto breast = [](int id, const char* side, const char* view) {
    FrameSet set = Series(id, {[=](TImageInfoItem& image) {
                            image.ImageLaterality = side;
                            image.ViewCode = view;
                          }});
    set.Series.Modality = "MG";
    return set;
  };
  // Each series has one image, so only the ID of a set tells them apart. The third has no side or
  // view; it keeps its numeric ID and goes behind the pairs.
  const std::vector<FrameSet> sets{breast(1, "R", "R-10242"), breast(2, "R", "R-10226"),
                                   Series(3, {[](TImageInfoItem&) {}}), breast(4, "L", "R-10226"),
                                   breast(5, "L", "R-10242")};
  EXPECT_THAT(Split(sets), ElementsAre("RCC.1: 1", "LCC.1: 1", "RMLO.1: 1", "LMLO.1: 1", "3.1: 1"));
  // Only the order within each pair changes, left before right; the CC pair still precedes the MLO
  // pair.
  EXPECT_THAT(Split(sets, {.DisplayMGViewsInAnatomicalPosition = true}),
              ElementsAre("LCC.1: 1", "RCC.1: 1", "LMLO.1: 1", "RMLO.1: 1", "3.1: 1"));
}

TEST(FrameSets, SlicesAreSortedAlongTheirNormal) {
  // SplitSeries is not called here, so the ID is empty and each text begins with the colon.
  const auto sorted = [](int plane, std::vector<double> heights) {
    std::vector<FrameSet> sets{Series(1, AtHeights(heights))};
    sets[0].Plane = plane;
    SortSlices(sets[0]);
    return Describe(sets).front();
  };
  // Axial slices go from the highest down, sagittal ones from the lowest coordinate up.
  EXPECT_EQ(sorted(ptAxial, {10, 20, 30}), ": 3 2 1");
  EXPECT_EQ(sorted(ptAxial, {20, 30, 10}), ": 2 1 3");
  EXPECT_EQ(sorted(ptSagittal, {30, 20, 10}), ": 3 2 1");
  EXPECT_EQ(sorted(ptAxial, {10, 20, 20, 20, 30}), ": 5 2 3 4 1") << "in the order of time";
  EXPECT_EQ(sorted(ptAxial, {20, 20.00001, 20.00002}), ": 1 2 3") << "a film";
  // Rounded to two decimals, the first height would be 20.00 and the others 20.01, and image 1
  // would go last. Heights this close must count as one place.
  EXPECT_EQ(sorted(ptAxial, {20.00499, 20.00501, 20.00502}), ": 1 2 3") << "a film";
  // Without a single known main plane there is no direction to sort in, so the order is left as it
  // was.
  EXPECT_EQ(sorted(ptOblique, {20, 30, 10}), ": 1 2 3");
  EXPECT_EQ(sorted(FrameSet::kMixedPlanes, {20, 30, 10}), ": 1 2 3");
  EXPECT_EQ(sorted(ptAxial, {10}), ": 1");

  const auto sorted_frames = [](const std::vector<double>& heights, bool are_numbered = false,
                                int plane = ptAxial, std::vector<int> numbers = {}) {
    FrameSet set = Series(1, AtHeights({0}));
    set.Plane = plane;
    TImageInfoItem& image = set.Series.ImageInfoArray[0];
    for (const double height : heights) {
      TFrameInfoItem& frame = image.FramesList.Add();
      frame.FrameNumber = static_cast<int>(image.FramesList.size());
      frame.PixelSpacing = image.PixelSpacing;
      frame.PixelSpacing->ImagePosition2 = height;
      if (!are_numbered) continue;
      frame.StackID = "1";
      // Without explicit numbers, positions follow the order in which the frames were added, from
      // 1.
      frame.InStackPositionNumber =
          numbers.empty() ? frame.FrameNumber : numbers[image.FramesList.size() - 1];
    }
    SortSlices(set);
    std::string order;
    for (const TFrameInfoItem& frame : image.FramesList) order += std::to_string(frame.FrameNumber);
    return order;
  };
  EXPECT_EQ(sorted_frames({10, 20, 30}), "321");
  EXPECT_EQ(sorted_frames({10, 20, 30}, /*are_numbered=*/true), "321");
  EXPECT_EQ(sorted_frames({30, 20, 10}, /*are_numbered=*/true), "123") << "from the head, too";
  // Unnumbered frames are not sorted by height one by one: the run begins lower than it ends, so
  // it is reversed as a whole. With positions, as in the next case, frames 2 and 3 change places
  // too.
  EXPECT_EQ(sorted_frames({10, 30, 20, 40}), "4321");
  EXPECT_EQ(sorted_frames({10, 30, 20, 40}, true, ptAxial, {1, 3, 2, 4}), "4231");
  // Frames that share a position stay in their order: 3 and 4 at height 30, then 5 and 6 at 20,
  // then 1 and 2 at 10.
  EXPECT_EQ(sorted_frames({10, 10, 30, 30, 20, 20}, true, ptAxial, {3, 3, 1, 1, 2, 2}), "345612");
  EXPECT_EQ(sorted_frames({10, 20, 20, 10}, true, ptSagittal, {1, 2, 2, 1}), "1234") << "a film";
  // The heights start over at frame 4, so each run of three is reversed by itself.
  EXPECT_EQ(sorted_frames({10, 20, 30, 10, 20, 30}), "321654") << "one phase after the other";
  EXPECT_EQ(sorted_frames({10, 10, 20, 20}), "3412") << "each place in the order of time";
  EXPECT_EQ(sorted_frames({20, 20, 10, 10}, /*are_numbered=*/false, ptSagittal), "3412");

  FrameSet set = Series(1, AtHeights({10, 20, 40}));
  set.Plane = ptAxial;
  SortSlices(set);
  std::vector<double> locations, spacings;
  for (const TImageInfoItem& image : set.Series.ImageInfoArray) {
    locations.push_back(image.CalculatedSliceLocation);
    spacings.push_back(image.CalculatedSliceSpacing);
  }
  // Locations are measured from the middle between the outermost slices, (10 + 40) / 2 = 25, so 40
  // gives 15. Spacing is the distance to the next slice in the sorted order, and 0 for the last.
  EXPECT_THAT(locations, ElementsAre(15, -5, -15));
  EXPECT_THAT(spacings, ElementsAre(20, 10, 0));
}

}  // namespace
}  // namespace station
