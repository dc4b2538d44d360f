#include "dicomlib/pstate/graphic_annotations.h"

#include "tests/dicomlib/pstate/datasets.h"

namespace quennic {
namespace {

using enum Applicability;

const ImageFrame kFirst{"1.2.840.10008.5.1.4.1.1.2", "1.1", 1, 2};
const ImageFrame kSecondFrame{"1.2.840.10008.5.1.4.1.1.2", "1.1", 2, 2};
const ImageFrame kOtherImage{"1.2.840.10008.5.1.4.1.1.2", "1.2", 1, 1};

// What is drawn on one image must never appear on another one.
TEST(Annotations, AppearWhereTheyAreMeantTo) {
  for (const auto& order : {std::array{AllImages, CurrentImage, CurrentFrame},
                            std::array{CurrentFrame, CurrentImage, AllImages}}) {
    DVPSGraphicAnnotation_PList annotations;
    for (Applicability applicability : order)
      EXPECT_TRUE(annotations.figures("A", kFirst).add(applicability));
    EXPECT_EQ(annotations.figures("A", kFirst).size(), 3u);
    EXPECT_EQ(annotations.figures("A", kSecondFrame).size(), 2u);
    EXPECT_EQ(annotations.figures("A", kOtherImage).size(), 1u);
    EXPECT_EQ(annotations.figures("B", kFirst).size(), 0u);
    EXPECT_EQ(annotations.texts("A", kFirst).size(), 0u);
  }
}

TEST(Annotations, NeedALayerAndTheImageTheyAreFor) {
  DVPSGraphicAnnotation_PList annotations;
  EXPECT_FALSE(annotations.texts(nullptr, kFirst).add(AllImages));
  EXPECT_FALSE(annotations.texts("A", {}).add(CurrentFrame));
  EXPECT_TRUE(annotations.texts("A", {}).add(AllImages));
  EXPECT_TRUE(annotations.setLayerApplicability("A", {}, CurrentImage).bad());
  EXPECT_EQ(annotations.texts("A", kOtherImage).size(), 1u);
}

// The number that is found is the one by which the text is then changed.
TEST(Annotations, FindTheLabelOfAFigureAmongAllTexts) {
  DVPSGraphicAnnotation_PList annotations;
  auto texts = annotations.texts("A", kFirst);
  const char* uids[] = {"1.9.1", "1.9.2", "1.9.3"};
  int next = 0;
  for (Applicability applicability : {AllImages, CurrentImage, CurrentFrame})
    texts.add(applicability)->setReferencedGraphicAnnotationInstanceUID(uids[next++]);
  for (const char* uid : uids) {
    const int index = annotations.getTextObjectIndexByReferencedUID(uid, "A", kFirst);
    ASSERT_GE(index, 0);
    EXPECT_STREQ(texts.at(index)->getReferencedGraphicAnnotationInstanceUID(), uid);
  }
  EXPECT_EQ(annotations.getTextObjectIndexByReferencedUID("1.9.3", "A", kOtherImage), -1);
  EXPECT_EQ(annotations.getTextObjectIndexByReferencedUID("", "A", kFirst), -1);
}

TEST(Annotations, MoveToOtherLayersAndImages) {
  DVPSGraphicAnnotation_PList annotations;
  DVPSTextObject* text = annotations.texts("A", kFirst).add(CurrentFrame);
  EXPECT_TRUE(annotations.texts("A", kFirst).move(1, AllImages, "B").bad());
  EXPECT_TRUE(annotations.texts("A", kFirst).move(0, AllImages, nullptr).bad());
  EXPECT_TRUE(annotations.texts("A", kFirst).move(0, AllImages, "B").good());
  EXPECT_EQ(annotations.texts("B", kOtherImage).at(0), text);
  EXPECT_EQ(annotations.texts("A", kFirst).size(), 0u);
  annotations.removeEmptyAnnotations();
  EXPECT_EQ(annotations.size(), 1u);

  EXPECT_FALSE(annotations.isImageReferencedInGraphicObject("B"));
  EXPECT_TRUE(annotations.setLayerApplicability("B", kFirst, CurrentImage).good());
  EXPECT_TRUE(annotations.isImageReferencedInGraphicObject("B"));
  EXPECT_EQ(annotations.texts("B", kOtherImage).size(), 0u);

  annotations.replaceLayerName("B", "C");
  EXPECT_TRUE(annotations.texts("C", kSecondFrame).remove(0).good());
  EXPECT_TRUE(annotations.texts("C", kSecondFrame).remove(0).bad());
  annotations.removeAnnotationsOfLayer("C");
  EXPECT_TRUE(annotations.empty());
}

TEST(Annotations, AreStoredWithWhatTheyApplyTo) {
  DVPSGraphicAnnotation_PList annotations;
  annotations.texts("A", kSecondFrame).add(CurrentFrame)->setText("here");
  annotations.figures("B", kFirst).add(AllImages)->setGraphicDetail("everywhere");
  DcmDataset dataset;
  EXPECT_TRUE(annotations.write(dataset).good());

  DVPSGraphicAnnotation_PList read;
  EXPECT_TRUE(read.read(*stored(dataset, EXS_LittleEndianExplicit)).good());
  EXPECT_EQ(read.texts("A", kFirst).size(), 0u);
  EXPECT_STREQ(read.texts("A", kSecondFrame).at(0)->getText(), "here");
  EXPECT_STREQ(read.figures("B", kOtherImage).at(0)->getGraphicDetail(), "everywhere");
}

// A reference that leads nowhere must not turn into one to every image.
TEST(Annotations, OfDamagedReferencesAppearNowhere) {
  DcmDataset dataset;
  DcmItem& item = new_item(dataset, DCM_GraphicAnnotationSequence);
  item.putAndInsertString(DCM_GraphicLayer, "A");
  new_item(item, DCM_GraphicObjectSequence);
  new_item(item, DCM_ReferencedImageSequence);
  new_item(dataset, DCM_GraphicAnnotationSequence);
  DVPSGraphicAnnotation_PList annotations;
  EXPECT_TRUE(annotations.read(dataset).bad());
  EXPECT_EQ(annotations.size(), 2u);
  EXPECT_EQ(annotations.figures("A", kFirst).size(), 0u);
}

}  // namespace
}  // namespace quennic
