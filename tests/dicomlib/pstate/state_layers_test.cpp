// Layers of a state, and what follows when they change.

#include "dicomlib/pstate/presentation_state.h"
#include "tests/dicomlib/pstate/state_images.h"

namespace quennic {
namespace {

// An overlay in group 6000.
ObjectOwner with_overlay() {
  ObjectOwner image = make_image("1.2.3.1");
  DcmItem& dataset = dataset_of(image);
  // The plane's size fixes how many words of pixels have to follow below: one bit for each of 100
  // x 200 points.
  dataset.putAndInsertUint16({0x6000, 0x0010, EVR_US}, 100);
  dataset.putAndInsertUint16({0x6000, 0x0011, EVR_US}, 200);
  dataset.putAndInsertString({0x6000, 0x0040, EVR_CS}, "G");
  const Sint16 origin[] = {1, 1};
  dataset.putAndInsertSint16Array({0x6000, 0x0050, EVR_SS}, origin, 2);
  // One bit is allocated at position 0, so the plane lies packed in its own element 6000,3000 and
  // not in spare bits of the image's pixels.
  dataset.putAndInsertUint16({0x6000, 0x0100, EVR_US}, 1);
  dataset.putAndInsertUint16({0x6000, 0x0102, EVR_US}, 0);
  dataset.putAndInsertString({0x6000, 0x1500, EVR_LO}, "lines");
  // 100 rows of 200 columns at one bit each are 20000 bits, which fill 20000 / 16 = 1250 words.
  // Whoever changes rows or columns has to change this count too.
  const std::vector<Uint16> pixels(1250, 0xF00F);
  dataset.putAndInsertUint16Array({0x6000, 0x3000, EVR_OW}, pixels.data(), pixels.size());
  return image;
}

TEST(StateLayers, TakeWhatLiesOnThemAlong) {
  const ObjectOwner image = with_overlay();
  const PresentationStateOwner owner(TPresentationState_new());
  _TPresentationStateHnd* state = owner.get();
  ASSERT_TRUE(TPresentationState_attachImage(state, image.get(), 0));
  ASSERT_TRUE(TPresentationState_addGraphicLayer(state, "A", "first"));
  ASSERT_TRUE(TPresentationState_addGraphicLayer(state, "B", nullptr));
  EXPECT_FALSE(TPresentationState_addGraphicLayer(state, "B", nullptr));
  ASSERT_TRUE(TPresentationState_addGraphicObject(state, 0, QUENNIC_CURRENT_IMAGE));
  ASSERT_TRUE(TPresentationState_addTextObject(state, 0, QUENNIC_ALL_IMAGES));
  DcmItem* dataset = &dataset_of(image);
  ASSERT_TRUE(TPresentationState_addOverlayToPresentationState(state, dataset, 0x6000, 0));
  // The same group of the image is added twice. 6000 is taken by then, so the second copy, at
  // index 1, lands in 6002, the next even group.
  ASSERT_TRUE(TPresentationState_addOverlayToPresentationState(state, dataset, 0x6000, 0));
  EXPECT_EQ(TPresentationState_getOverlayInPresentationStateGroup(state, 1), 0x6002);
  ASSERT_TRUE(TPresentationState_activateOverlayInPresentationState(state, 0, 1));
  // The layer comes first, then the overlay. Overlay 1 already lies on layer 0, and a second layer
  // can't have it as well.
  EXPECT_FALSE(TPresentationState_activateOverlayInPresentationState(state, 1, 1));

  // Layer 1 is called B, so layer 0 can't take that name. C is free, and the graphic, the text and
  // the overlay must still be found on layer 0 afterwards.
  EXPECT_FALSE(TPresentationState_setGraphicLayerName(state, 0, "B"));
  EXPECT_TRUE(TPresentationState_setGraphicLayerName(state, 0, "C"));
  // Taking overlay 1 from group 6002 to 6010 has to carry its activation along, or layer 0 would
  // name a group that is gone.
  EXPECT_TRUE(TPresentationState_changeOverlayGroupInPresentationState(state, 1, 0x6010));
  EXPECT_EQ(TPresentationState_getNumberOfGraphicObjects(state, 0), 1u);
  EXPECT_EQ(TPresentationState_getNumberOfTextObjects(state, 0), 1u);
  EXPECT_EQ(TPresentationState_getActiveOverlayGroup(state, 0, 0), 0x6010);
  EXPECT_STREQ(TPresentationState_getActiveOverlayLabel(state, 0, 0), "lines");

  EXPECT_TRUE(TPresentationState_moveOverlay(state, 0, 0, 1));
  // The first move left layer 0 without an active overlay, so the same call finds nothing at
  // position 0.
  EXPECT_FALSE(TPresentationState_moveOverlay(state, 0, 0, 1));
  EXPECT_EQ(TPresentationState_getOverlayInPresentationStateActivationLayer(state, 1), 1);
  EXPECT_TRUE(TPresentationState_removeOverlayFromPresentationState(state, 1));
  EXPECT_EQ(TPresentationState_getNumberOfActiveOverlays(state, 1), 0u);

  // Layer 0, by now C, goes, and B slides down to index 0, so the new C gets index 1. It must
  // start empty: a text left behind under the old layer's name would turn up on it again.
  EXPECT_TRUE(TPresentationState_removeGraphicLayer(state, 0));
  EXPECT_TRUE(TPresentationState_addGraphicLayer(state, "C", nullptr));
  EXPECT_EQ(TPresentationState_getNumberOfTextObjects(state, 1), 0u);
}

TEST(StateLayers, OfOneNameLeaveWhatLiesOnTheFirstAlone) {
  const ObjectOwner image = make_image("1.2.3.1");
  TPresentationState state;
  state.attachImage(dataset_of(image), 0);
  state.layers.addGraphicLayer("A", nullptr);
  // append takes a name that is already in use, unlike the C call in the test above. This gives
  // three layers called A, at 0, 1 and 2.
  for (int i = 0; i < 2; ++i) state.layers.append().setName("A");  // other makers' files have such
  state.annotations.texts("A", state.image()).add(Applicability::AllImages);
  // The text is tied to the name A and counts as lying on the first layer of that name. Renaming
  // index 1 and removing index 2 therefore leave it where it is.
  EXPECT_TRUE(state.setGraphicLayerName(1, "B").good());
  EXPECT_TRUE(state.removeGraphicLayer(2).good());
  EXPECT_EQ(state.annotations.texts("A", state.image()).size(), 1u);
  // Index 1 became B, so this is the last layer called A, and its text goes with it.
  EXPECT_TRUE(state.removeGraphicLayer(0).good());
  EXPECT_EQ(state.annotations.size(), 0u);
}

TEST(StateLayers, AreMadeForTheOverlaysOfANewState) {
  const ObjectOwner image = with_overlay();
  const PresentationStateOwner state(TPresentationState_new());
  ASSERT_TRUE(TPresentationState_createFromImage(state.get(), &dataset_of(image), 2, 1, true, true,
                                                 true, 1, "ARCHIVE", nullptr, nullptr));
  EXPECT_EQ(TPresentationState_getNumberOfOverlaysInPresentationState(state.get()), 1u);
  EXPECT_STREQ(TPresentationState_getGraphicLayerName(state.get(), 0), "OVERLAY");
  EXPECT_EQ(TPresentationState_getActiveOverlayGroup(state.get(), 0, 0), 0x6000);
  const char* ae_title = nullptr;
  EXPECT_TRUE(TPresentationState_getImageReference(state.get(), 0, nullptr, nullptr, nullptr,
                                                   nullptr, nullptr, &ae_title, nullptr, nullptr));
  EXPECT_STREQ(ae_title, "ARCHIVE");
}

// Callers pass on what they were given, also when that was nothing.
TEST(StateLayers, AnswerToNothing) {
  const PresentationStateOwner owner(TPresentationState_new());
  // An empty state and no state at all run through the same expectations: false or null, 0 for
  // counts and -1 for indices.
  for (_TPresentationStateHnd* state :
       {owner.get(), static_cast<_TPresentationStateHnd*>(nullptr)}) {
    EXPECT_FALSE(TPresentationState_attachImage(state, nullptr, 1));
    EXPECT_FALSE(TPresentationState_getGraphicLayerName(state, 0));
    EXPECT_EQ(TPresentationState_getGraphicLayerIndex(state, nullptr), -1);
    EXPECT_EQ(TPresentationState_getTextObjectIndexByReferencedUID(state, nullptr, 0), -1);
    EXPECT_FALSE(TPresentationState_addGraphicLayer(state, nullptr, nullptr));
    EXPECT_FALSE(TPresentationState_addTextObject(state, 0, QUENNIC_ALL_IMAGES));
    EXPECT_FALSE(TPresentationState_isImageReferencedInGraphicObject(state, 0));
    EXPECT_FALSE(TPresentationState_addImageReferenceInGraphicObject(state, 0, 0));
    EXPECT_FALSE(TPresentationState_activateOverlayInPresentationState(state, 0, 0));
    EXPECT_EQ(TPresentationState_getOverlayInPresentationStateActivationLayer(state, 0), -1);
    EXPECT_EQ(TPresentationState_getNumberOfCurves(state, 0), 0u);
    EXPECT_FALSE(TPresentationState_getCurve(state, 0, 0));
    EXPECT_FALSE(TPresentationState_getFilterObject(state, 0));
    EXPECT_FALSE(TPresentationState_removeFilterObject(state, 0));
    EXPECT_FALSE(TPresentationState_IsImageReferenced(state, nullptr, nullptr));
    EXPECT_FALSE(TPresentationState_addImageReference(state, nullptr, nullptr, "1", "1", nullptr,
                                                      nullptr, nullptr, nullptr));
    EXPECT_FALSE(TPresentationState_removeImageReferenceAttached(state));
    EXPECT_FALSE(TPresentationState_setVOIWindow(state, 1, 2, nullptr, nullptr, 0, false, 0));
    EXPECT_FALSE(TPresentationState_setVOILUTfromLUTData(state, 5, 0, 12, nullptr));
    // A state that refers to no image refuses even a change that is meant for all images.
    EXPECT_FALSE(TPresentationState_setFlip(state, true, QUENNIC_ALL_IMAGES));
    EXPECT_FALSE(TPresentationState_getDisplayedArea(state, nullptr, nullptr, nullptr, nullptr));
    EXPECT_FALSE(TPresentationState_save(state, nullptr, nullptr));
    EXPECT_FALSE(TPresentationState_getPixelData(state, nullptr, nullptr, nullptr));
  }
}

}  // namespace
}  // namespace quennic
