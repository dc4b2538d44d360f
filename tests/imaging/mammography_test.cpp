// What stands on mammograms.

#include <gtest/gtest.h>

#include "dicom/image/mammography_view.h"
#include "imaging/picture/mammography.h"
#include "tests/support/ct_image.h"

namespace station {
namespace {

TEST(Mammogram, IsCalledByItsViewAndHowThatIsModified) {
  const struct {
    const char *view, *modifier, *on_picture, *elsewhere;
  } cases[] = {{"R-10242", "", "CC", "CC"},          {"r-10226", "", "MLO", "MLO"},
               {"R-10242", "R-102D6", "MCC", "MCC"}, {"R-10226", "R-102D1", "AT", "MLO"},
               {"R-10242", "R-102D1", "CC", "CC"},   {"R-10242", "R-102D2", "CV", "CC"},
               {"unknown", "R-102C2", "", "TAN"},    {"399368009", "399163009", "MMLO", "MMLO"},
               {"399162004", "", "CC", "CC"},        {"", "", "", ""}};
  for (const auto& c : cases) {
    EXPECT_EQ(GetMGViewLabel(c.view, c.modifier), c.on_picture);
    EXPECT_EQ(FormatMGViewLabelWithModifier(c.view, c.modifier), c.elsewhere);
  }
}

TEST(Mammogram, HasItsLabelOppositeToTheChestWall) {
  const auto object = CTImage().Make();
  TDicomInfo& dataset = object->DicomInfo();
  dataset.SetTagStr({0x0008, 0x0016}, "1.2.840.10008.5.1.4.1.1.1.2");
  dataset.SetTagStr({0x0020, 0x0062}, "R");
  TZRDicomMGImage image(object->File());
  image.SetViewCode({.Code = "R-10242"}, {.Code = "R-102D6"});
  EXPECT_EQ(AsMammogram(image), &image);

  Bitmap bitmap(300, 300, Bitmap::Format::Color);
  Canvas canvas(bitmap);
  TAnnotationCalc texts(canvas, {}, {300, 300});
  texts.AddToTDispSizes("Doe^Jane\nP1", alTopRight, atPatient, alTopRight);
  const int below = texts.Texts().back().Rect.Bottom;
  PlaceMGImageLabel(image, plLeftJustify, texts);
  const TDispSize right = texts.Texts().back();
  EXPECT_EQ(right.Text, "RMCC");
  EXPECT_GE(right.Rect.Top, below);
  EXPECT_GT(right.Rect.Left, 150);
  EXPECT_GT(right.Rect.Height(), 1.5 * texts.Measure("RMCC").Y);
  PlaceMGImageLabel(image, plRightJustify, texts);
  EXPECT_LT(texts.Texts().back().Rect.Right, 150);
}

}  // namespace
}  // namespace station
