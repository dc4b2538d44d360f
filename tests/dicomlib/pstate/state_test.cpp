// States as other programs see them: created for images, changed, written and read again.

#include <array>
#include <cstdlib>

#include "dicomlib/pstate/presentation_state.h"
#include "tests/dicomlib/pstate/state_images.h"
#include "tests/support/front_end_locale.h"

namespace quennic {
namespace {

const char* text_in(const ObjectOwner& object, const DcmTagKey& tag) {
  return DCMGetDICOMTagStr(DCMGetDICOMDataset(object.get()), tag.getGroup(), tag.getElement());
}

// Through a file in this transfer syntax; null when it breaks the rules.
PresentationStateOwner reread(const ObjectOwner& object, E_TransferSyntax syntax) {
  // A failed read returns early, and the unique_ptr frees the state. On success release() hands it
  // to the owner, cast to the handle type under which the C interface knows the same object.
  auto state = std::make_unique<TPresentationState>();
  if (state->read(*stored(open(*object).dataset(), syntax), true).bad()) return nullptr;
  return PresentationStateOwner(reinterpret_cast<_TPresentationStateHnd*>(state.release()));
}

// What other makers' stations refuse is lost for the patient who changes hospital.
TEST(PresentationState, IsWhatDcmtkAccepts) {
  const ObjectOwner image = make_image("1.2.3.1");
  // Window and rescale values give the state more to take over from the image, so that dcmpschk
  // gets to see these parts too.
  set_window(image, "40", "400");
  dataset_of(image).putAndInsertString(DCM_RescaleIntercept, "-1024");
  dataset_of(image).putAndInsertString(DCM_RescaleSlope, "1");
  const ObjectOwner object(DCMNewDDO());
  const PresentationStateOwner state = make_state(image, object);

  // Changes for the current image go to the attached one, so attaching has to come before them.
  ASSERT_TRUE(TPresentationState_attachImage(state.get(), image.get(), 0));
  // The standard's Image Rotation holds quarter turns only. Code 1 is such a turn of 90 degrees;
  // the further 12 degrees must not make the checker refuse the state.
  EXPECT_TRUE(TPresentationState_setRotation(state.get(), 1, 12, QUENNIC_CURRENT_IMAGE));
  EXPECT_TRUE(TPresentationState_setFlip(state.get(), true, QUENNIC_CURRENT_IMAGE));
  EXPECT_TRUE(TPresentationState_setRectShutter(state.get(), 10, 190, 20, 80));
  // A second shape beside the rectangle: both shutters are in force together and are written into
  // one state.
  EXPECT_TRUE(TPresentationState_setCircularShutter(state.get(), 100, 50, 40));
  EXPECT_TRUE(TPresentationState_addGraphicLayer(state.get(), "NOTES", "What we found"));
  ::DVPSTextObject* text = TPresentationState_addTextObject(state.get(), 0, QUENNIC_CURRENT_IMAGE);
  ASSERT_TRUE(text);
  EXPECT_TRUE(DVPSTextObject_setText(text, "here"));
  // The standard wants an anchor point or a bounding box for each text, so a text without either
  // would not pass the checker.
  EXPECT_TRUE(DVPSTextObject_setAnchorPoint(text, 5, 5, QUENNIC_UNITS_PIXEL, true));

  const station::TempFolder folder;
  const std::string path = folder / "state.dcm";
  // Copied into a string, because saving gives the object a new instance UID, and the old one is
  // needed for the comparison.
  const std::string uid = text_in(object, DCM_SOPInstanceUID);
  ASSERT_TRUE(TPresentationState_save(state.get(), object.get(), path.c_str()));
  EXPECT_NE(uid, text_in(object, DCM_SOPInstanceUID));
  const std::string report = folder / "report";
  // Only the report tells the verdict; what system() returns is not looked at.
  std::system(("dcmpschk " + path + " >" + report + " 2>&1").c_str());
  const std::string found = station::ReadWholeFile(report);
  EXPECT_NE(found.find("Test passed."), found.npos) << found;
}

TEST(PresentationState, TellsTheHostOfImagesWithoutDisplayedArea) {
  const ObjectOwner image = make_image("1.2.3.1"), other = make_image("1.2.3.2");
  const ObjectOwner object(DCMNewDDO());
  const PresentationStateOwner state = make_state(image, object);
  // A lambda can become a plain function pointer only if it captures nothing, so the text it
  // collects has to be static.
  static std::string messages;
  DCMInitialize([](const char* text, uint32_t length) { messages.append(text, length); }, "error",
                false, false);
  EXPECT_TRUE(TPresentationState_attachImage(state.get(), image.get(), 0));
  // The state was made for this image and has a displayed area for it, so attaching it is silent.
  EXPECT_EQ(messages, "");
  // The state knows nothing of the second image. It is attached all the same, and the host gets a
  // message instead of a failure.
  EXPECT_TRUE(TPresentationState_attachImage(state.get(), other.get(), 0));
  // The callback is taken back so that later tests don't add to the string. The checks above use
  // EXPECT, which doesn't leave the test, so this line is always reached.
  DCMInitialize(nullptr, "error", false, false);
  // Position 0 means that the text begins the message; what follows the last comma is left open.
  EXPECT_EQ(messages.find("ERROR: TPresentationState::attachImage - curDisplayedArea is Null. "
                          "CurrentImageSOPInstanceUID: 1.2.3.2, "),
            0u)
      << messages;
}

// Implicit VR doesn't tell what private values are.
class StoredState : public testing::TestWithParam<E_TransferSyntax> {};

TEST_P(StoredState, KeepsWhatWasChanged) {
  const ObjectOwner image = make_image("1.2.3.1");
  const ObjectOwner object(DCMNewDDO());
  _TPresentationStateHnd* state = nullptr;
  // The call creates the state and writes it into object; the handle comes back through the
  // pointer and belongs to the caller, hence the owner on the next line.
  ASSERT_TRUE(TPresentationState_copyFromImage(image.get(), object.get(), &state));
  const PresentationStateOwner owner(state);
  ASSERT_TRUE(TPresentationState_attachImage(state, image.get(), 0));

  EXPECT_TRUE(TPresentationState_setVOIWindow(state, 50.5, 350, "soft", nullptr, 0, false,
                                              QUENNIC_CURRENT_IMAGE));
  EXPECT_TRUE(TPresentationState_setDisplayedArea(state, 2, 11, 12, 110, 60, 2.5, true, "width",
                                                  QUENNIC_CURRENT_IMAGE));
  // Quarter turns and the free angle are separate values: code 3 and 15 degrees have to come back
  // as these two, not as one sum.
  EXPECT_TRUE(TPresentationState_setRotation(state, 3, 15, QUENNIC_CURRENT_IMAGE));
  EXPECT_TRUE(TPresentationState_setFlip(state, true, QUENNIC_CURRENT_IMAGE));
  EXPECT_TRUE(TPresentationState_invertImage(state));
  EXPECT_TRUE(TPresentationState_setPolyShutterOrigin(state, 1, 2));
  EXPECT_TRUE(TPresentationState_addPolyShutterVertex(state, 30, 40));
  // A polygon counts as a shutter only once it is closed. Origin (1, 2) and vertex (30, 40) leave
  // it open; the next vertex repeats the origin and closes it.
  EXPECT_FALSE(TPresentationState_haveShutter(state, 2));
  EXPECT_TRUE(TPresentationState_addPolyShutterVertex(state, 1, 2));
  EXPECT_TRUE(TPresentationState_setShutterPresentationValue(state, 77));
  EXPECT_TRUE(TPresentationState_setPresentationLabel(state, "FINDINGS"));
  // Letters outside ASCII show whether the character set is declared and converted rightly on the
  // way through the file.
  EXPECT_TRUE(TPresentationState_setPresentationDescription(state, "Größe"));
  EXPECT_TRUE(TPresentationState_setPresentationCreatorsName(state, "Müller^Änne"));
  ASSERT_TRUE(TPresentationState_write(state, object.get(), false));

  // reread checks the rules as well, so a null here means that the written state broke one of
  // them.
  const PresentationStateOwner read = reread(object, GetParam());
  ASSERT_TRUE(read);
  // Window, area and orientation are asked for the attached image, so the state that was read
  // needs it attached again.
  ASSERT_TRUE(TPresentationState_attachImage(read.get(), image.get(), 0));
  double center = 0, width = 0, spacing_x = 0, spacing_y = 0, magnification = 0, ratio = 0;
  EXPECT_TRUE(TPresentationState_getCurrentWindowCenter(read.get(), &center));
  EXPECT_TRUE(TPresentationState_getCurrentWindowWidth(read.get(), &width));
  // 50.5 and 350 have exact binary forms, so they can be compared without a tolerance.
  EXPECT_EQ(center, 50.5);
  EXPECT_EQ(width, 350);
  EXPECT_STREQ(TPresentationState_getCurrentVOIDescription(read.get()), "soft");

  int32_t mode = 0, left = 0, top = 0, right = 0, bottom = 0;
  bool auto_size = false;
  const char* fit_to_width = nullptr;
  EXPECT_TRUE(TPresentationState_getAllDisplayedAreaInfo(
      read.get(), &mode, &left, &top, &right, &bottom, &spacing_x, &spacing_y, &magnification,
      &ratio, &auto_size, &fit_to_width));
  EXPECT_EQ(mode, 2);
  EXPECT_EQ(magnification, 2.5);
  // No call above set a spacing, so it comes along from the image. The ratio is that of x to y:
  // 0.25 / 0.5 = 0.5.
  EXPECT_EQ(spacing_x, 0.25);
  EXPECT_EQ(spacing_y, 0.5);
  EXPECT_EQ(ratio, 0.5);
  EXPECT_TRUE(auto_size);
  EXPECT_STREQ(fit_to_width, "width");
  uint16_t angle = 0;
  // The quarter turns are the return value, and the free angle comes back through the pointer.
  EXPECT_EQ(TPresentationState_getRotation(read.get(), &angle), 3);
  EXPECT_EQ(angle, 15);
  EXPECT_TRUE(TPresentationState_getFlip(read.get()));
  EXPECT_TRUE(TPresentationState_isInverse(read.get()));

  EXPECT_TRUE(TPresentationState_haveShutter(read.get(), 2));
  // Origin, (30, 40) and the closing vertex make three; the closing one is counted although it
  // repeats the origin. Index 1 is therefore (30, 40).
  EXPECT_EQ(TPresentationState_getNumberOfPolyShutterVertices(read.get()), 3u);
  int32_t x = 0, y = 0;
  EXPECT_TRUE(TPresentationState_getPolyShutterVertex(read.get(), 1, &x, &y));
  EXPECT_EQ(x, 30);
  EXPECT_EQ(y, 40);
  // Big endian tests this most plainly: 77 is 0x004D, and with its bytes in the wrong order it
  // would read as 0x4D00 = 19712.
  EXPECT_EQ(TPresentationState_getShutterPresentationValue(read.get()), 77);
  EXPECT_STREQ(TPresentationState_getPresentationLabel(read.get()), "FINDINGS");
  EXPECT_STREQ(TPresentationState_getPresentationDescription(read.get()), "Größe");
  EXPECT_STREQ(TPresentationState_getPresentationCreatorsName(read.get()), "Müller^Änne");
}

INSTANTIATE_TEST_SUITE_P(InEachSyntax, StoredState,
                         testing::Values(EXS_LittleEndianImplicit, EXS_LittleEndianExplicit,
                                         EXS_BigEndianExplicit));

TEST(PresentationState, LeavesTheObjectsIdentityAndRemovesWhatItNoLongerHas) {
  const ObjectOwner image = make_image("1.2.3.1");
  const ObjectOwner object(DCMNewDDO());
  const PresentationStateOwner state = make_state(image, object);
  // The shutter belongs to the state as a whole, so it can be set before any image is attached.
  EXPECT_TRUE(TPresentationState_setRectShutter(state.get(), 1, 2, 3, 4));
  ASSERT_TRUE(TPresentationState_attachImage(state.get(), image.get(), 0));
  EXPECT_TRUE(TPresentationState_setRotation(state.get(), 1, 0, QUENNIC_ALL_IMAGES));
  ASSERT_TRUE(TPresentationState_write(state.get(), object.get(), false));
  EXPECT_STREQ(text_in(object, DCM_ShutterShape), "RECTANGULAR");
  EXPECT_STREQ(text_in(object, DCM_ImageRotation), "90");

  // The name is changed in the object behind the state's back. The next write must leave it alone
  // and not put back the patient that the state knows.
  dataset_of(object).putAndInsertString(DCM_PatientName, "Roe^Jane");
  TPresentationState_removeShutter(state.get(), 0);
  // No rotation is written as no attribute at all, not as 0, and the flip goes with it. The object
  // still holds 90 from the first write, so write has to remove it actively.
  EXPECT_TRUE(TPresentationState_setRotation(state.get(), 0, 0, QUENNIC_ALL_IMAGES));
  // Without any window or table the whole sequence has to vanish; an empty one left over would not
  // do.
  TPresentationState_deactivateVOI(state.get(), QUENNIC_ALL_IMAGES);
  ASSERT_TRUE(TPresentationState_write(state.get(), object.get(), false));
  EXPECT_STREQ(text_in(object, DCM_PatientName), "Roe^Jane");
  for (const DcmTagKey& tag : {DCM_ShutterShape, DCM_ShutterLeftVerticalEdge, DCM_ImageRotation,
                               DCM_ImageHorizontalFlip, DCM_SoftcopyVOILUTSequence})
    EXPECT_FALSE(dataset_of(object).tagExists(tag)) << tag;

  // Nor does anything of it reach the next object.
  EXPECT_TRUE(TPresentationState_setRectShutter(state.get(), 1, 2, 3, 4));
  // An image is no state, but without the check it can be read as one. Reading has to drop the
  // shutter set just before, as the image brings none to replace it.
  ASSERT_TRUE(TPresentationState_read(state.get(), image.get(), false));
  EXPECT_FALSE(TPresentationState_haveShutter(state.get(), 0));
}

// Names in any character set come back as they were, whatever set the state is written in.
TEST(PresentationState, KeepsNames) {
  const ObjectOwner image = make_image("1.2.3.1");
  dataset_of(image).putAndInsertString(DCM_SpecificCharacterSet, "ISO_IR 144");
  // Six bytes of ISO 8859-5, one for each Cyrillic letter. Reading the tag gives them as UTF-8,
  // while the object keeps declaring ISO_IR 144.
  dataset_of(image).putAndInsertString(DCM_PatientName, "\xb8\xd2\xd0\xdd\xde\xd2");  // Иванов
  const ObjectOwner object(DCMNewDDO());
  const PresentationStateOwner state = make_state(image, object);
  EXPECT_STREQ(text_in(object, DCM_PatientName), "Иванов");
  EXPECT_STREQ(text_in(object, DCM_SpecificCharacterSet), "ISO_IR 144");

  // The Cyrillic set has no ü. The state therefore changes over to ISO_IR 192, which is UTF-8, and
  // the patient's name must be converted along with it, or its old bytes would be read in the
  // wrong set.
  EXPECT_TRUE(TPresentationState_setPresentationCreatorsName(state.get(), "Müller"));
  ASSERT_TRUE(TPresentationState_write(state.get(), object.get(), false));
  EXPECT_STREQ(text_in(object, DCM_SpecificCharacterSet), "ISO_IR 192");
  EXPECT_STREQ(text_in(object, DCM_PatientName), "Иванов");
  EXPECT_STREQ(text_in(object, DCM_ContentCreatorName), "Müller");
}

TEST(PresentationState, TakesOverHowAnImageIsDisplayed) {
  struct Case {
    const char* photometric;
    const char* shape;
    bool inverse;
  };
  // A known shape decides over the photometric interpretation: MONOCHROME1 is inverse by itself
  // but not with IDENTITY or LIN OD, and INVERSE turns MONOCHROME2 around. An unknown shape such
  // as TABLE leaves the decision to MONOCHROME1. The leading blank must not matter.
  for (const Case& c : {Case{"MONOCHROME2", nullptr, false}, Case{"MONOCHROME1", nullptr, true},
                        Case{" MONOCHROME1", nullptr, true}, Case{"MONOCHROME1", "IDENTITY", false},
                        Case{"MONOCHROME2", "INVERSE", true}, Case{"MONOCHROME1", "LIN OD", false},
                        Case{"MONOCHROME1", "TABLE", true}, Case{"RGB", nullptr, false}}) {
    const ObjectOwner image = make_image("1.2.3.1", 3);
    dataset_of(image).putAndInsertString(DCM_PhotometricInterpretation, c.photometric);
    if (c.shape) dataset_of(image).putAndInsertString(DCM_PresentationLUTShape, c.shape);
    const ObjectOwner object(DCMNewDDO());
    const PresentationStateOwner state = make_state(image, object);
    EXPECT_EQ(TPresentationState_isInverse(state.get()), c.inverse) << c.photometric;
    const char *study = nullptr, *frames = nullptr;
    EXPECT_TRUE(TPresentationState_getImageReference(state.get(), 0, &study, nullptr, nullptr,
                                                     nullptr, &frames, nullptr, nullptr, nullptr));
    EXPECT_STREQ(study, "1.2");
    // The image has three frames, and the reference lists each by its number, counted from one. A
    // backslash separates values in DICOM.
    EXPECT_STREQ(frames, "1\\2\\3");
  }
}

// Whatever numbers look like in the country of the front end.
TEST(PresentationState, WritesAndReadsDecimalPoints) {
  const station::FrontEndLocale german("de_DE");
  if (!german.IsSet()) GTEST_SKIP() << "no sources of locales";
  const ObjectOwner image = make_image("1.2.3.1");
  // The width comes with a comma, which DICOM doesn't allow in numbers, and still has to be taken
  // as 100.25 and written with a point.
  set_window(image, "50.5", "100,25");
  const ObjectOwner object(DCMNewDDO());
  const PresentationStateOwner state = make_state(image, object);
  // With a conversion that follows the German locale, reading would stop at the point and give 50.
  EXPECT_EQ(center_of(state, image), 50.5);
  DcmItem* voi = DCMGetDICOMTagSQ(&dataset_of(object), 0x0028, 0x3110, 0);
  EXPECT_STREQ(DCMGetDICOMTagStr(voi, 0x0028, 0x1050), "50.5");
  EXPECT_STREQ(DCMGetDICOMTagStr(voi, 0x0028, 0x1051), "100.25");
}

// Orientation is the state's own: other makers write no displayed area that could tell it.
TEST(PresentationState, TurnsImagesThatItHasNoAreaFor) {
  const ObjectOwner object(DCMNewDDO());
  // The state itself is thrown away at once; what it wrote into object is all that is needed.
  make_state(make_image("1.2.3.1"), object);
  delete dataset_of(object).remove(DCM_DisplayedAreaSelectionSequence);
  dataset_of(object).putAndInsertUint16(DCM_ImageRotation, 90);
  dataset_of(object).putAndInsertString(DCM_ImageHorizontalFlip, "Y");

  // An image that the state doesn't refer to, so neither a reference nor an area can supply its
  // orientation.
  const ObjectOwner other = make_image("1.2.3.2");
  const PresentationStateOwner state(TPresentationState_new());
  ASSERT_TRUE(TPresentationState_read(state.get(), object.get(), false));
  ASSERT_TRUE(TPresentationState_attachImage(state.get(), other.get(), 0));
  uint16_t angle = 0;
  // Code 1 is the quarter turn of 90 degrees written above.
  EXPECT_EQ(TPresentationState_getRotation(state.get(), &angle), 1);
  EXPECT_TRUE(TPresentationState_getFlip(state.get()));
  // Writing must not lose the orientation either, though no displayed area goes with it.
  ASSERT_TRUE(TPresentationState_write(state.get(), object.get(), false));
  EXPECT_STREQ(text_in(object, DCM_ImageRotation), "90");
  EXPECT_STREQ(text_in(object, DCM_ImageHorizontalFlip), "Y");
}

TEST(PresentationState, WritesAWholeObjectIntoANewOne) {
  const ObjectOwner image = make_image("1.2.3.1");
  const PresentationStateOwner state(TPresentationState_new());
  // Here the state is made without an object to write into. The later write meets an empty one and
  // has to supply the class, the patient and the rest by itself.
  ASSERT_TRUE(TPresentationState_createFromImage(state.get(), &dataset_of(image), 0, 1, true, true,
                                                 true, 1, nullptr, nullptr, nullptr));
  const ObjectOwner object(DCMNewDDO());
  ASSERT_TRUE(TPresentationState_write(state.get(), object.get(), false));
  EXPECT_STREQ(text_in(object, DCM_SOPClassUID), TPresentationState::kSOPClassUID);
  EXPECT_STREQ(text_in(object, DCM_PatientName), "Doe^Jane");
}

// Printers go by the character set that the print declares.
TEST(PresentationState, NamesPatientAndImagesOnPrints) {
  const ObjectOwner image = make_image("1.2.3.1"), object(DCMNewDDO()), print(DCMNewDDO());
  DCMSetDICOMTagStr(&dataset_of(image), 0x0010, 0x0010, "Müller^Ö");
  const PresentationStateOwner state = make_state(image, object);
  // The attached image is the one that the print names as its source, so this has to come before
  // the attributes are written.
  ASSERT_TRUE(TPresentationState_attachImage(state.get(), image.get(), 0));
  dataset_of(print).putAndInsertString(DCM_SpecificCharacterSet, "ISO_IR 100");
  ASSERT_TRUE(TPresentationState_writeHardcopyImageAttributes(state.get(), &dataset_of(print)));

  const station::TempFolder folder;
  const std::string path = folder / "print.dcm";
  ASSERT_TRUE(DCMSaveDDO(print.get(), path.c_str()));
  DcmFileFormat file;
  // DCMTK itself reads the file here, since its strings come back as the bytes stored, without
  // conversion to UTF-8.
  ASSERT_TRUE(file.loadFile(path.c_str()).good());
  OFString text;
  file.getDataset()->findAndGetOFString(DCM_PatientName, text);
  // In ISO_IR 100 ü is the single byte FC and Ö is D6; UTF-8 would take two bytes for each.
  EXPECT_EQ(text, "M\xfcller^\xd6");
  DcmItem* source = nullptr;
  ASSERT_TRUE(file.getDataset()->findAndGetSequenceItem(DCM_SourceImageSequence, source).good());
  source->findAndGetOFString(DCM_ReferencedSOPInstanceUID, text);
  EXPECT_EQ(text, "1.2.3.1");

  const PresentationStateOwner unnamed(TPresentationState_new());
  // A state without a patient overwrites the name from the first call, so no print carries the
  // name of someone else. Four carets part five empty components.
  ASSERT_TRUE(TPresentationState_writeHardcopyImageAttributes(unnamed.get(), &dataset_of(print)));
  EXPECT_STREQ(text_in(print, DCM_PatientName), "^^^^");
}

TEST(PresentationState, HasNoPictureOfItsImage) {
  const ObjectOwner image = make_image("1.2.3.1"), object(DCMNewDDO());
  const PresentationStateOwner state = make_state(image, object);
  ASSERT_TRUE(TPresentationState_attachImage(state.get(), image.get(), 0));
  // Starting from 7 shows that the call sets both to 0 when it fails, unlike the pixel ranges
  // below, which it leaves as the caller had them.
  uint32_t width = 7, height = 7;
  EXPECT_FALSE(TPresentationState_getPrintBitmapWidthHeight(state.get(), &width, &height));
  EXPECT_EQ(width + height, 0u);
  double least = -1024, most = 3071;  // what the caller goes by without the image's own range
  EXPECT_FALSE(TPresentationState_getImageMinMaxPixelRange(state.get(), &least, &most));
  EXPECT_FALSE(TPresentationState_getImageMinMaxPixelValue(state.get(), &least, &most));
  EXPECT_EQ(least, -1024);
  EXPECT_EQ(most, 3071);
}

// Styles, groups and compound graphics that this library doesn't draw.
TEST(PresentationState, KeepsWhatOtherMakersDrawWith) {
  const ObjectOwner image = make_image("1.2.3.1");
  const ObjectOwner object(DCMNewDDO());
  const PresentationStateOwner state = make_state(image, object);
  ASSERT_TRUE(TPresentationState_attachImage(state.get(), image.get(), 0));
  EXPECT_TRUE(TPresentationState_addGraphicLayer(state.get(), "NOTES", ""));
  // The texts get the indices 0 and 1 in this order; only the second is changed later.
  for (const char* text : {"kept", "old"}) {
    ::DVPSTextObject* added = TPresentationState_addTextObject(state.get(), 0, QUENNIC_ALL_IMAGES);
    EXPECT_TRUE(DVPSTextObject_setText(added, text));
    EXPECT_TRUE(DVPSTextObject_setAnchorPoint(added, 5, 5, QUENNIC_UNITS_PIXEL, true));
  }
  ASSERT_TRUE(TPresentationState_write(state.get(), object.get(), false));

  // Looked up anew on each call, because write may replace the items and pointers from before
  // would then dangle. The order is annotation, first text, second text, layer.
  const auto items = [&] {
    DcmItem* annotation = DCMGetDICOMTagSQ(&dataset_of(object), 0x0070, 0x0001, 0);
    return std::array{annotation, DCMGetDICOMTagSQ(annotation, 0x0070, 0x0008, 0),
                      DCMGetDICOMTagSQ(annotation, 0x0070, 0x0008, 1),
                      DCMGetDICOMTagSQ(&dataset_of(object), 0x0070, 0x0060, 0)};
  };
  const DcmTagKey kInstance(0x0070, 0x0226), kGroup(0x0070, 0x0295), kColor(0x0070, 0x0401);
  // The bytes of the compound text below are Latin-1, so the object has to declare that set before
  // it is read.
  dataset_of(object).putAndInsertString(DCM_SpecificCharacterSet, "ISO_IR 100");
  DcmItem* compound = DCMNewDICOMTagSQ(items()[0], 0x0070, 0x0209, true);
  // The literal is split because the e would otherwise count as a further digit of the escape
  // \xdf.
  compound->putAndInsertString(DCM_UnformattedTextValue,
                               "Gr\xf6\xdf"
                               "e");
  // Both texts get the same additions, so that the changed one can be compared with the untouched
  // one.
  for (DcmItem* text : {items()[1], items()[2]}) {
    text->putAndInsertUint32(kInstance, 1);
    text->putAndInsertUint32(kGroup, 7);
  }
  const Uint16 color[] = {1, 2, 3};
  items()[3]->putAndInsertUint16Array(kColor, color, 3);

  ASSERT_TRUE(TPresentationState_read(state.get(), object.get(), true));
  ASSERT_TRUE(TPresentationState_attachImage(state.get(), image.get(), 0));
  EXPECT_TRUE(DVPSTextObject_setText(TPresentationState_getTextObject(state.get(), 0, 1), "new"));
  ASSERT_TRUE(TPresentationState_write(state.get(), object.get(), false));
  // What the library doesn't draw is kept and also converted, now that it comes back as UTF-8.
  EXPECT_STREQ(DCMGetDICOMTagStr(DCMGetDICOMTagSQ(items()[0], 0x0070, 0x0209, 0), 0x0070, 0x0006),
               "Größe");
  // An untouched text keeps its instance number. The changed one loses it but stays in its group,
  // which doesn't depend on what the text says.
  EXPECT_TRUE(items()[1]->tagExists(kInstance));
  EXPECT_FALSE(items()[2]->tagExists(kInstance)) << "the old text would be shown in its place";
  EXPECT_TRUE(items()[2]->tagExists(kGroup));
  EXPECT_TRUE(items()[3]->tagExists(kColor));
}

// They offer a window and tables for the same image. Tables for signed values begin below 0.
TEST(PresentationState, KeepsTheChoicesOfOtherMakers) {
  const ObjectOwner image = make_image("1.2.3.1");
  set_window(image, "40", "400");
  const ObjectOwner object(DCMNewDDO());
  const PresentationStateOwner state = make_state(image, object);
  // Null when the item has no table at this index, which the last check relies on.
  const auto table = [&](int index) {
    DcmItem* voi = DCMGetDICOMTagSQ(&dataset_of(object), 0x0028, 0x3110, 0);
    return DCMGetDICOMTagSQ(voi, 0x0028, 0x3010, index);
  };
  DcmItem& voi = *DCMGetDICOMTagSQ(&dataset_of(object), 0x0028, 0x3110, 0);
  // The tables differ in their last entry only, 3 or 4, so the second has to survive although it
  // is almost the same as the first.
  for (const std::uint16_t last : {3, 4})
    LookupTable{{3, 0xFC00, 16}, "Lung", {1, 2, last}, /*maps_from_signed=*/true}.write(
        new_item(voi, DCM_VOILUTSequence));

  ASSERT_TRUE(TPresentationState_read(state.get(), object.get(), true));
  const ObjectOwner alike = make_image("1.2.3.2");
  set_window(alike, "40", "400");
  // The new image has the same window as the first. Adding it must not cost the first item its
  // tables.
  EXPECT_TRUE(TPresentationState_addNewImageReference(alike.get(), state.get()));
  ASSERT_TRUE(TPresentationState_write(state.get(), object.get(), false));
  ASSERT_TRUE(table(1));
  // Value 1 of the descriptor is the first input mapped. Stored as 0xFC00 it is 64512 unsigned,
  // but 64512 - 65536 = -1024 as a signed number.
  Sint16 first_mapped = 0;
  EXPECT_TRUE(table(1)->findAndGetSint16(DCM_LUTDescriptor, first_mapped, 1).good());
  EXPECT_EQ(first_mapped, -1024);
  EXPECT_EQ(center_of(state, image), 40);

  EXPECT_TRUE(TPresentationState_setVOIWindow(state.get(), 50, 300, nullptr, nullptr, 0, false,
                                              QUENNIC_ALL_IMAGES));
  ASSERT_TRUE(TPresentationState_write(state.get(), object.get(), false));
  EXPECT_FALSE(table(0)) << "the old table could be shown in place of the new window";
}

TEST(PresentationState, IsNotCreatedForWhatIsNoImage) {
  const ObjectOwner image = make_image("1.2.3.1");
  // Without rows there is no picture to refer to.
  delete dataset_of(image).remove(DCM_Rows);
  const ObjectOwner object(DCMNewDDO());
  _TPresentationStateHnd* state = nullptr;
  EXPECT_FALSE(TPresentationState_copyFromImage(image.get(), object.get(), &state));
  EXPECT_FALSE(TPresentationState_copyFromImage(image.get(), nullptr, &state));
  EXPECT_FALSE(state);
  // A refusal must come before anything is written, so that the caller's object isn't left half a
  // state.
  EXPECT_FALSE(dataset_of(object).tagExists(DCM_SOPClassUID));
}

// A damaged state: refused when it is checked, else read as far as it makes sense.
TEST(PresentationState, ToleratesOrRefusesFaults) {
  struct Fault {
    const char* name;
    void (*damage)(DcmItem&);
  };
  const Fault faults[] = {
      {"modality", [](DcmItem& d) { d.putAndInsertString(DCM_Modality, "OT"); }},
      {"class", [](DcmItem& d) { delete d.remove(DCM_SOPClassUID); }},
      {"study", [](DcmItem& d) { delete d.remove(DCM_StudyInstanceUID); }},
      {"shutter", [](DcmItem& d) { d.putAndInsertString(DCM_ShutterShape, "CIRCULAR"); }},
      {"shape", [](DcmItem& d) { d.putAndInsertString(DCM_ShutterShape, "STAR"); }},
      {"overlay shutter",
       [](DcmItem& d) {
         d.putAndInsertString(DCM_ShutterShape, "BITMAP");
         // The value is supplied so that it isn't its absence that gets the state refused: the
         // shutter names an overlay in group 6002, which the state doesn't have.
         d.putAndInsertUint16(DCM_ShutterPresentationValue, 0);
         d.putAndInsertUint16(DCM_ShutterOverlayGroup, 0x6002);
       }},
      {"presentation LUT", [](DcmItem& d) { d.putAndInsertString(DCM_PresentationLUTShape, "x"); }},
      {"rescale", [](DcmItem& d) { d.putAndInsertString(DCM_RescaleIntercept, "5"); }},
      {"first reference",
       [](DcmItem& d) {
         DcmItem *series = nullptr, *image = nullptr;
         // ASSERT leaves only this lambda when it fails; the test itself goes on.
         ASSERT_TRUE(d.findAndGetSequenceItem(DCM_ReferencedSeriesSequence, series, 0).good());
         ASSERT_TRUE(series->findAndGetSequenceItem(DCM_ReferencedImageSequence, image, 0).good());
         delete image->remove(DCM_ReferencedSOPInstanceUID);
         // A whole second reference follows the broken first one, so a check that looked only at
         // the last would miss the fault.
         new_item(*series, DCM_ReferencedImageSequence)
             .putAndInsertString(DCM_ReferencedSOPClassUID, UID_CTImageStorage);
         // Item number -1 asks DCMTK for the last item, the one just appended.
         series->findAndGetSequenceItem(DCM_ReferencedImageSequence, image, -1);
         image->putAndInsertString(DCM_ReferencedSOPInstanceUID, "1.2.3.9");
       }},
      {"displayed area",
       [](DcmItem& d) {
         DcmItem* area = nullptr;
         ASSERT_TRUE(d.findAndGetSequenceItem(DCM_DisplayedAreaSelectionSequence, area, 0).good());
         delete area->remove(DCM_DisplayedAreaTopLeftHandCorner);
       }},
  };
  const ObjectOwner image = make_image("1.2.3.1");
  for (const Fault& fault : faults) {
    // A new object for each fault keeps the faults from adding up.
    const ObjectOwner object(DCMNewDDO());
    make_state(image, object);
    // Accepted before the damage, so the refusal after it can only come from the fault.
    ASSERT_TRUE(PresentationStateOwner(TPresentationState_open(object.get(), true)));
    fault.damage(dataset_of(object));
    EXPECT_FALSE(PresentationStateOwner(TPresentationState_open(object.get(), true))) << fault.name;
    const PresentationStateOwner state(TPresentationState_open(object.get(), false));
    ASSERT_TRUE(state) << fault.name;
    const ObjectOwner copy(DCMNewDDO());
    EXPECT_TRUE(TPresentationState_write(state.get(), copy.get(), false)) << fault.name;
    // A shutter that was damaged or can't be drawn is dropped as a whole instead of being passed
    // on to the next reader; the other faults never had one.
    EXPECT_FALSE(dataset_of(copy).tagExists(DCM_ShutterShape)) << fault.name;
  }
}

}  // namespace
}  // namespace quennic
