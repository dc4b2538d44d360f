// Which images a change reaches.

#include <array>
#include <chrono>

#include "dicomlib/item_access.h"
#include "dicomlib/pstate/presentation_state.h"
#include "tests/dicomlib/pstate/state_images.h"

namespace quennic {
namespace {

// Three images of one series and a state for the first of them.
struct Study {
  ObjectOwner first = make_image("1.2.3.1");
  ObjectOwner second = make_image("1.2.3.2");
  ObjectOwner frames = make_image("1.2.3.3", 3);
  ObjectOwner object{DCMNewDDO()};
  PresentationStateOwner state;

  Study() {
    set_window(first, "40", "400");
    set_window(second, "50", "400");
    set_window(frames, "60", "400");
    state = make_state(first, object);
  }

  void add(const ObjectOwner& image) {
    EXPECT_TRUE(TPresentationState_addNewImageReference(image.get(), state.get()));
  }
  void set_center(double center, int32_t applicability) {
    EXPECT_TRUE(TPresentationState_setVOIWindow(state.get(), center, 100, nullptr, nullptr, 0,
                                                false, applicability));
  }
};

TEST(Applicability, GivesEachImageItsOwnWindow) {
  Study study;
  study.add(study.second);
  study.add(study.frames);
  EXPECT_EQ(center_of(study.state, study.first), 40);
  EXPECT_EQ(center_of(study.state, study.second), 50);
  EXPECT_EQ(center_of(study.state, study.frames, 2), 60);

  study.set_center(70, QUENNIC_CURRENT_FRAME);
  EXPECT_EQ(center_of(study.state, study.frames, 1), 60);
  EXPECT_EQ(center_of(study.state, study.frames, 2), 70);
  EXPECT_EQ(center_of(study.state, study.frames, 3), 60);
  study.set_center(80, QUENNIC_CURRENT_IMAGE);
  EXPECT_EQ(center_of(study.state, study.frames, 2), 80);
  EXPECT_EQ(center_of(study.state, study.first), 40);

  EXPECT_TRUE(TPresentationState_attachImage(study.state.get(), study.first.get(), 0));
  study.set_center(90, QUENNIC_ALL_IMAGES);
  for (const ObjectOwner* image : {&study.first, &study.second, &study.frames})
    EXPECT_EQ(center_of(study.state, *image), 90);

  // An image that comes later follows.
  const ObjectOwner late = make_image("1.2.3.4");
  set_window(late, "5", "6");
  study.add(late);
  EXPECT_EQ(center_of(study.state, late), 90);
}

// A window for all that is seen of a film is none for other images, which need theirs.
TEST(Applicability, GivesAnImageThatFollowsAFilmItsOwnWindow) {
  Study study;
  study.add(study.frames);
  EXPECT_EQ(center_of(study.state, study.frames, 2), 60);
  study.set_center(90, QUENNIC_ALL_IMAGES);
  EXPECT_EQ(center_of(study.state, study.frames, 1), 90);
  study.add(study.second);
  EXPECT_EQ(center_of(study.state, study.second), 50);
}

TEST(Applicability, TakesAWindowAway) {
  Study study;
  study.add(study.second);
  study.add(study.frames);
  EXPECT_EQ(center_of(study.state, study.second), 50);
  TPresentationState_deactivateVOI(study.state.get(), QUENNIC_CURRENT_FRAME);
  EXPECT_EQ(center_of(study.state, study.second), 0);
  EXPECT_EQ(center_of(study.state, study.first), 40);

  EXPECT_EQ(center_of(study.state, study.frames, 2), 60);
  TPresentationState_deactivateVOI(study.state.get(), QUENNIC_CURRENT_FRAME);
  EXPECT_EQ(center_of(study.state, study.frames, 2), 0);
  EXPECT_EQ(center_of(study.state, study.frames, 3), 60);
}

// An image may offer windows and tables to choose from.
TEST(Applicability, TakesTheChosenWindowOfTheImage) {
  Study study;
  set_window(study.first, "40\\80\\5", "400\\800");
  dataset_of(study.first).putAndInsertString(DCM_WindowCenterWidthExplanation, "SOFT");
  dataset_of(study.first).putAndInsertString(DCM_VOILUTFunction, "SIGMOID");
  _TPresentationStateHnd* state = study.state.get();
  ASSERT_TRUE(TPresentationState_attachImage(state, study.first.get(), 0));
  ASSERT_EQ(TPresentationState_getNumberOfVOIWindowsInImage(state), 2u);
  EXPECT_STREQ(TPresentationState_getDescriptionOfVOIWindowsInImage(state, 0), "SOFT");
  EXPECT_STREQ(TPresentationState_getDescriptionOfVOIWindowsInImage(state, 1),
               "window center=80 width=800");
  EXPECT_TRUE(TPresentationState_setVOIWindowFromImage(state, 1, QUENNIC_CURRENT_IMAGE));
  EXPECT_FALSE(TPresentationState_setVOIWindowFromImage(state, 2, QUENNIC_CURRENT_IMAGE));
  EXPECT_FALSE(TPresentationState_setVOILUTFromImage(state, 0, QUENNIC_CURRENT_IMAGE));
  EXPECT_EQ(center_of(study.state, study.first), 80);

  ASSERT_TRUE(TPresentationState_write(state, study.object.get(), false));
  DcmItem* voi = nullptr;
  ASSERT_TRUE(
      dataset_of(study.object).findAndGetSequenceItem(DCM_SoftcopyVOILUTSequence, voi, 0).good());
  EXPECT_STREQ(DCMGetDICOMTagStr(voi, 0x0028, 0x1056), "SIGMOID");
}

TEST(Applicability, SharesAWindowBetweenNamedImages) {
  Study study;
  study.add(study.second);
  study.add(study.frames);
  const char* images[] = {"1.2.3.2", "1.2.3.3:2"};
  EXPECT_TRUE(TPresentationState_setVOIWindow(study.state.get(), 70, 10, "shared", images, 2, true,
                                              QUENNIC_CURRENT_IMAGE));
  EXPECT_EQ(center_of(study.state, study.first), 40);
  EXPECT_EQ(center_of(study.state, study.second), 70);
  EXPECT_EQ(center_of(study.state, study.frames, 1), 60);
  EXPECT_EQ(center_of(study.state, study.frames, 3), 60);
  EXPECT_EQ(center_of(study.state, study.frames, 2), 70);
  EXPECT_EQ(TPresentationState_getCurrentVOINumberOfReferences(study.state.get()), 2u);

  EXPECT_TRUE(TPresentationState_setVOIWindow(study.state.get(), 75, 10, nullptr, images, 1, false,
                                              QUENNIC_CURRENT_IMAGE));
  EXPECT_EQ(center_of(study.state, study.frames, 2), 75);
}

// The state names the film without its frames.
TEST(Applicability, LeavesTheOtherFramesTheirWindow) {
  Study study;
  EXPECT_TRUE(TPresentationState_fastAddImageReference(
      study.frames.get(), study.state.get(), UID_CTImageStorage, "1.2", "1.2.3", "1.2.3.3", 0));
  ASSERT_TRUE(TPresentationState_attachImage(study.state.get(), study.frames.get(), 2));
  const char* frame = "1.2.3.3:2";
  EXPECT_TRUE(TPresentationState_setVOIWindow(study.state.get(), 70, 10, nullptr, &frame, 1, true,
                                              QUENNIC_CURRENT_FRAME));
  EXPECT_EQ(center_of(study.state, study.frames, 2), 70);
  EXPECT_EQ(center_of(study.state, study.frames, 3), 60);
}

// Two images with tables of their own: the second one's must not replace the first one's.
TEST(Applicability, KeepsEachImagesLookUpTable) {
  const ObjectOwner object(DCMNewDDO());
  ObjectOwner images[] = {make_image("1.2.3.1"), make_image("1.2.3.2")};
  Uint16 next = 100;
  for (ObjectOwner& image : images) {
    const Uint16 data[] = {next++, next++, next++};
    LookupTable{{3, 0, 12}, "", {std::begin(data), std::end(data)}}.write(
        new_item(dataset_of(image), DCM_VOILUTSequence));
  }
  const PresentationStateOwner state = make_state(images[0], object);
  EXPECT_TRUE(TPresentationState_addNewImageReference(images[1].get(), state.get()));
  Uint16 first_value = 100;
  for (ObjectOwner& image : images) {
    ASSERT_TRUE(TPresentationState_attachImage(state.get(), image.get(), 0));
    uint16_t entries = 0, first_mapped = 0, bits = 0;
    const uint16_t* data = nullptr;
    EXPECT_TRUE(TPresentationState_getVOILUT(state.get(), &entries, &first_mapped, &bits, &data));
    ASSERT_EQ(entries, 3);
    EXPECT_EQ(bits, 12);
    EXPECT_EQ(data[0], first_value);
    first_value += 3;
  }
}

// Frames of an enhanced image have windows or tables of their own, or none.
TEST(Applicability, TakesTheWindowsOfFrames) {
  const ObjectOwner image = make_image("1.2.3.1", 4, UID_EnhancedCTImageStorage);
  for (const char* center : {"table", "10", "", "30"}) {
    DcmItem& frame = new_item(dataset_of(image), DCM_PerFrameFunctionalGroupsSequence);
    if (!*center) continue;
    DcmItem& voi = new_item(frame, DCM_FrameVOILUTSequence);
    if (center == std::string_view("table")) {
      LookupTable{{3, 0, 12}, "", {1, 2, 3}}.write(new_item(voi, DCM_VOILUTSequence));
      continue;
    }
    voi.putAndInsertString(DCM_WindowCenter, center);
    voi.putAndInsertString(DCM_WindowWidth, "5");
  }
  const ObjectOwner object(DCMNewDDO());
  const PresentationStateOwner state = make_state(image, object);
  EXPECT_EQ(center_of(state, image, 2), 10);
  EXPECT_EQ(center_of(state, image, 3), 0);
  EXPECT_FALSE(TPresentationState_haveActiveVOIWindow(state.get()));
  EXPECT_EQ(center_of(state, image, 4), 30);
  ASSERT_TRUE(TPresentationState_attachImage(state.get(), image.get(), 1));
  EXPECT_TRUE(TPresentationState_haveActiveVOILUT(state.get()));
}

TEST(Applicability, TurnsOnlyTheImagesThatItIsMeantTo) {
  Study study;
  study.add(study.second);
  study.add(study.frames);
  const auto turns = [&](const ObjectOwner& image, unsigned frame = 1) {
    EXPECT_TRUE(TPresentationState_attachImage(study.state.get(), image.get(), frame));
    return TPresentationState_getRotation(study.state.get(), nullptr);
  };
  EXPECT_EQ(turns(study.frames, 2), 0);
  EXPECT_TRUE(TPresentationState_setRotation(study.state.get(), 1, 0, QUENNIC_CURRENT_IMAGE));
  EXPECT_EQ(turns(study.frames, 1), 0);
  EXPECT_EQ(turns(study.frames, 2), 1);
  EXPECT_EQ(turns(study.first), 0);
  EXPECT_TRUE(TPresentationState_setRotation(study.state.get(), 2, 0, QUENNIC_ALL_IMAGES));
  for (const ObjectOwner* image : {&study.first, &study.second, &study.frames})
    EXPECT_EQ(turns(*image), 2);
  EXPECT_FALSE(TPresentationState_setRotation(study.state.get(), 2, 0, 3));
}

// For other stations a stored state repeats how its first image is turned.
TEST(Applicability, LeavesLaterImagesUprightWhenTheFirstOneIsTurned) {
  Study study;
  ASSERT_TRUE(TPresentationState_attachImage(study.state.get(), study.first.get(), 0));
  EXPECT_TRUE(TPresentationState_setRotation(study.state.get(), 1, 0, QUENNIC_CURRENT_IMAGE));
  ASSERT_TRUE(TPresentationState_write(study.state.get(), study.object.get(), false));
  ASSERT_TRUE(TPresentationState_read(study.state.get(), study.object.get(), true));
  study.add(study.second);
  for (const auto& [image, turns] : {std::pair{&study.first, 1}, {&study.second, 0}}) {
    ASSERT_TRUE(TPresentationState_attachImage(study.state.get(), image->get(), 0));
    EXPECT_EQ(TPresentationState_getRotation(study.state.get(), nullptr), turns);
  }
}

// What is enlarged in one image of a series lies in the same place of the next one.
TEST(Applicability, ShowsTheSamePartOfImagesOfOneSize) {
  Study study;
  delete dataset_of(study.second).remove(DCM_PixelSpacing);
  EXPECT_TRUE(TPresentationState_attachImage(study.state.get(), study.first.get(), 0));
  EXPECT_TRUE(TPresentationState_setDisplayedArea(study.state.get(), 1, 5, 6, 20, 30, 1, false, "",
                                                  QUENNIC_CURRENT_IMAGE));
  ASSERT_TRUE(TPresentationState_write(study.state.get(), study.object.get(), false));
  study.state.reset(TPresentationState_open(study.object.get(), true));
  EXPECT_TRUE(TPresentationState_attachImage(study.state.get(), study.first.get(), 0));
  study.add(study.second);
  EXPECT_TRUE(TPresentationState_attachImage(study.state.get(), study.second.get(), 0));
  int32_t left = 0, top = 0, right = 0, bottom = 0;
  EXPECT_TRUE(TPresentationState_getDisplayedArea(study.state.get(), &left, &top, &right, &bottom));
  EXPECT_EQ((std::array{left, top, right, bottom}), (std::array{5, 6, 20, 30}));
  EXPECT_EQ(TPresentationState_getDisplayedAreaPresentationSizeMode(study.state.get()), 0)
      << "its true size isn't known";
}

TEST(Applicability, ShowsImagesOfAnotherSizeWhole) {
  Study study;
  dataset_of(study.second).putAndInsertUint16(DCM_Columns, 5000);
  delete dataset_of(study.second).remove(DCM_PixelSpacing);
  dataset_of(study.second).putAndInsertString(DCM_ImagerPixelSpacing, "0.2\\0.2");
  EXPECT_TRUE(TPresentationState_attachImage(study.state.get(), study.first.get(), 0));
  EXPECT_TRUE(TPresentationState_setDisplayedArea(study.state.get(), 1, 5, 5, 20, 20, 1, false, "",
                                                  QUENNIC_CURRENT_IMAGE));
  study.add(study.second);
  EXPECT_TRUE(TPresentationState_attachImage(study.state.get(), study.second.get(), 0));
  int32_t left = 0, top = 0, right = 0, bottom = 0;
  EXPECT_TRUE(TPresentationState_getDisplayedArea(study.state.get(), &left, &top, &right, &bottom));
  EXPECT_EQ(left, 1);
  EXPECT_EQ(right, 5000);
  EXPECT_EQ(bottom, 100);
  EXPECT_EQ(TPresentationState_getDisplayedAreaPresentationSizeMode(study.state.get()), 1);
  double spacing = 0;
  EXPECT_TRUE(TPresentationState_getDisplayedAreaPresentationPixelSpacing(study.state.get(),
                                                                          &spacing, nullptr));
  EXPECT_EQ(spacing, 0.2);
}

TEST(Applicability, ForgetsAnImageThatIsRemoved) {
  Study study;
  study.add(study.second);
  EXPECT_TRUE(TPresentationState_deleteImageReference(study.first.get(), study.state.get()));
  EXPECT_EQ(TPresentationState_numberOfImageReferences(study.state.get()), 1u);
  EXPECT_FALSE(TPresentationState_IsImageReferenced(study.state.get(), "1.2.3", "1.2.3.1"));
  EXPECT_EQ(center_of(study.state, study.second), 50);
  EXPECT_EQ(center_of(study.state, study.first), 0);

  const ObjectOwner other = make_image("1.2.3.9");
  dataset_of(other).putAndInsertString(DCM_StudyInstanceUID, "9");
  EXPECT_FALSE(TPresentationState_deleteImageReference(other.get(), study.state.get()));
  EXPECT_FALSE(TPresentationState_addNewImageReference(other.get(), study.state.get()));
  EXPECT_EQ(TPresentationState_numberOfImageReferences(study.state.get()), 1u);
}

TEST(Applicability, KeepsTheWindowOfAllImagesWhenOneIsRemoved) {
  Study study;
  study.add(study.second);
  ASSERT_TRUE(TPresentationState_attachImage(study.state.get(), study.first.get(), 0));
  study.set_center(90, QUENNIC_ALL_IMAGES);
  EXPECT_TRUE(TPresentationState_deleteImageReference(study.first.get(), study.state.get()));
  study.add(study.frames);
  EXPECT_EQ(center_of(study.state, study.second), 90);
  EXPECT_EQ(center_of(study.state, study.frames), 90);
}

TEST(Applicability, KeepsWhatWasSetWhenAnImageIsAddedAgain) {
  Study study;
  const auto add_frame = [&](const ObjectOwner& image, const char* uid, unsigned frame) {
    EXPECT_TRUE(TPresentationState_fastAddImageReference(
        image.get(), study.state.get(), UID_CTImageStorage, "1.2", "1.2.3", uid, frame));
  };
  study.add(study.second);
  EXPECT_TRUE(TPresentationState_addImageReference(study.state.get(), "1.2", "1.2.3",
                                                   UID_CTImageStorage, "1.2.3.2", nullptr,
                                                   "ARCHIVE", nullptr, nullptr));
  ASSERT_TRUE(TPresentationState_attachImage(study.state.get(), study.second.get(), 0));
  study.set_center(70, QUENNIC_CURRENT_IMAGE);
  EXPECT_TRUE(TPresentationState_setRotation(study.state.get(), 1, 0, QUENNIC_CURRENT_IMAGE));
  study.add(study.second);
  add_frame(study.second, "1.2.3.2", 0);
  EXPECT_EQ(center_of(study.state, study.second), 70);
  EXPECT_EQ(TPresentationState_getRotation(study.state.get(), nullptr), 1);
  const char* archive = nullptr;
  EXPECT_TRUE(TPresentationState_getImageReference(study.state.get(), 0, nullptr, nullptr, nullptr,
                                                   nullptr, nullptr, &archive, nullptr, nullptr));
  EXPECT_STREQ(archive, "ARCHIVE");

  add_frame(study.frames, "1.2.3.3", 1);
  ASSERT_TRUE(TPresentationState_attachImage(study.state.get(), study.frames.get(), 1));
  study.set_center(80, QUENNIC_CURRENT_FRAME);
  add_frame(study.frames, "1.2.3.3", 2);
  EXPECT_EQ(center_of(study.state, study.frames, 1), 80);
  EXPECT_EQ(center_of(study.state, study.frames, 2), 60);

  // The state isn't for the third frame, which can be looked at all the same.
  EXPECT_TRUE(TPresentationState_setRotation(study.state.get(), 1, 0, QUENNIC_CURRENT_FRAME));
  for (const auto& [frame, turns] : {std::pair{3, 0}, {2, 1}, {1, 0}}) {
    ASSERT_TRUE(TPresentationState_attachImage(study.state.get(), study.frames.get(), frame));
    EXPECT_EQ(TPresentationState_getRotation(study.state.get(), nullptr), turns) << frame;
  }
}

// Other stations refuse a state that names an image without an area.
TEST(Applicability, ShowsAllFramesOfAFilmWhoseFirstWasAddedBefore) {
  Study study;
  EXPECT_TRUE(TPresentationState_fastAddImageReference(
      study.frames.get(), study.state.get(), UID_CTImageStorage, "1.2", "1.2.3", "1.2.3.3", 1));
  study.add(study.frames);
  ASSERT_TRUE(TPresentationState_write(study.state.get(), study.object.get(), false));
  TPresentationState read;
  EXPECT_TRUE(read.read(dataset_of(study.object), true).good());
  for (const std::uint32_t frame : {1, 2, 3})
    EXPECT_TRUE(read.displayed_areas.find("1.2.3.3", frame)) << frame;
}

// What image one shows is no window for another that has none.
TEST(Applicability, LeavesImagesWithoutAWindowAlone) {
  const ObjectOwner plain = make_image("1.2.3.1"), second = make_image("1.2.3.2");
  set_window(second, "50", "400");
  const ObjectOwner object(DCMNewDDO());
  const PresentationStateOwner state = make_state(plain, object);
  EXPECT_TRUE(TPresentationState_addNewImageReference(second.get(), state.get()));
  EXPECT_EQ(center_of(state, second), 50);
  EXPECT_EQ(center_of(state, plain), 0);
}

// As a series of many frames is opened. This took a quarter of an hour.
TEST(Applicability, ThousandsOfFramesAreAddedOneByOne) {
  constexpr int kFrames = 10000;
  Study study;
  const ObjectOwner film = make_image("1.2.3.4", kFrames, UID_EnhancedCTImageStorage);
  set_window(film, "70", "400");
  for (int i = 0; i < kFrames; ++i)
    AppendSequenceItem(&dataset_of(film), DCM_PerFrameFunctionalGroupsSequence);
  const auto start = std::chrono::steady_clock::now();
  for (int frame = 1; frame <= kFrames; ++frame)
    ASSERT_TRUE(TPresentationState_fastAddImageReference(film.get(), study.state.get(),
                                                         UID_EnhancedCTImageStorage, "1.2", "1.2.3",
                                                         "1.2.3.4", frame));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::minutes(2));
  EXPECT_EQ(center_of(study.state, film, kFrames), 70);
  EXPECT_EQ(center_of(study.state, study.first), 40);
}

// The text of so many frames is longer than its value representation allows.
TEST(References, OfVeryManyFramesAreStored) {
  DVPSReferencedImage film{UID_CTImageStorage, "1.2.3", {}};
  for (int frame = 1; frame <= 14000; ++frame) film.frames.push_back(frame);
  DcmDataset dataset;
  EXPECT_TRUE(film.write(dataset).good());
  for (const E_TransferSyntax syntax : {EXS_LittleEndianExplicit, EXS_LittleEndianImplicit}) {
    DVPSReferencedImage read;
    EXPECT_TRUE(read.read(*stored(dataset, syntax)).good());
    EXPECT_EQ(read, film);
  }
}

// Other makers name a series in one item or in several, but never one without images.
TEST(References, GoWithTheirSeries) {
  DVPSReferencedSeries_PList references;
  for (const char* uid : {"1.2.3.1", "1.2.3.2"}) {
    DVPSReferencedSeries& series = references.append();
    series.series_instance_uid = "1.2.3";
    series.images.addImageReference(UID_CTImageStorage, uid, 0);
  }
  EXPECT_TRUE(references.findImageReference("1.2.3", "1.2.3.2"));
  EXPECT_EQ(&references.seriesReference("1.2.3", "1.2.3.2"), references.at(1));
  references.removeImageReference("1.2.3", "1.2.3.2");
  EXPECT_FALSE(references.findImageReference("1.2.3", "1.2.3.2"));
  EXPECT_EQ(references.size(), 1u);
}

// References name frames; without any they mean all of them.
TEST(References, KnowTheirFrames) {
  struct Case {
    const char* before;
    bool removes;
    std::uint32_t frame;
    const char* after;  // null when the image is gone
  };
  const Case cases[] = {
      {"1\\2", false, 4, "1\\2\\4"}, {" 1 \\2 ", false, 2, "1\\2"}, {"", false, 4, ""},
      {"1\\2", false, 0, ""},        {"", true, 2, "1\\3"},         {"1\\3", true, 3, "1"},
      {"1", true, 1, nullptr},
  };
  for (const Case& c : cases) {
    DVPSReferencedImage image{"1", "1.5", {}};
    ASSERT_TRUE(image.setFrameText(c.before).good());
    DVPSReferencedImage_PList images;
    images.addImageReference(image);
    if (c.removes)
      images.removeFrameReference("1.5", c.frame, 3);
    else
      images.addImageReference("1", "1.5", c.frame);
    const DVPSReferencedImage* found = images.findImageReference("1.5");
    ASSERT_EQ(found != nullptr, c.after != nullptr) << c.before;
    EXPECT_TRUE(!found || found->frameText() == c.after) << c.before << " " << c.frame;
  }
  // One item for each frame means the same.
  DcmItem dataset;
  for (const char* frame : {"2", "5"}) {
    DcmItem& item = new_item(dataset, DCM_ReferencedImageSequence);
    item.putAndInsertString(DCM_ReferencedSOPClassUID, "1");
    item.putAndInsertString(DCM_ReferencedSOPInstanceUID, "1.5");
    item.putAndInsertString(DCM_ReferencedFrameNumber, frame);
  }
  DVPSReferencedImage_PList images;
  EXPECT_TRUE(images.read(dataset).good());
  for (const auto& [frame, applies] : {std::pair{0u, true}, {1u, false}, {2u, true}, {5u, true}})
    EXPECT_EQ(images.isApplicable("1.5", frame), applies) << frame;

  DVPSReferencedImage image;
  for (const char* wrong : {"x", "1\\", "0", "1,2", "99999999999", "1 2"})
    EXPECT_TRUE(image.setFrameText(wrong).bad()) << wrong;
}

}  // namespace
}  // namespace quennic
