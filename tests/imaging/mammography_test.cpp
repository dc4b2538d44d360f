// What stands on mammograms.

#include <gtest/gtest.h>

#include "dicom/image/mammography_view.h"
#include "imaging/picture/mammography.h"
#include "tests/support/ct_image.h"

namespace station {
namespace {

// Rows hold a view code, its modifier, the label expected on the picture and the one expected
// elsewhere. Codes match in lower case too, and as plain numbers. A modifier may take the place of
// the view: R-102D1 turns R-10226 into AT on the picture, while elsewhere it stays MLO, and with
// R-10242 it changes nothing. An unknown view leaves the picture without a label.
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

// Of the right breast.
TZRDicomMGImage MakeMammogram() {
  const auto object = CTImage().Make();
  TDicomInfo& dataset = object->DicomInfo();
  dataset.SetTagStr({0x0008, 0x0016}, "1.2.840.10008.5.1.4.1.1.1.2");
  dataset.SetTagStr({0x0020, 0x0062}, "R");
  return TZRDicomMGImage(object->File());
}

TEST(Mammogram, LiesAtTheEdgeOfItsSideInWhateverView) {
  const struct {
    const char *view, *laterality, *orientation;
    TZRPresentationAlignment alignment;
    int angle;
    bool flip;
  } cases[] = {{"R-10242", "R", "P\\L", plRightJustify, 0, false},
               {"R-10242", "R", "A\\L", plRightJustify, 0, true},
               {"R-40AAA", "R", "A\\L", plRightJustify, 0, true},      // ISO
               {"R-10226A", "R", "A\\R", plRightJustify, 180, false},  // XMLO
               {"unknown", "R", "A\\L", plRightJustify, 0, false},
               {"unknown", "L", "A\\L", plLeftJustify, 0, false},
               {"R-10242", "", "A\\L", plCenter, 0, false}};
  for (const auto& c : cases) {
    TZRDicomMGImage image = MakeMammogram();
    // Without the vectors in (0020,0037), the letters in (0020,0020) are what tells directions.
    image.DicomInfo().RemoveTag({0x0020, 0x0037});
    image.DicomInfo().SetTagStr({0x0020, 0x0020}, c.orientation);
    image.DicomInfo().SetTagStr({0x0020, 0x0062}, c.laterality);
    image.SetViewCode({.Code = c.view}, {});
    Presentation hung;
    // The alignment is returned, while angle and flip are written to hung. An unknown view is
    // aligned by its laterality but not turned: A\L stays as it is there, although R-10242 flips
    // it.
    EXPECT_EQ(HangMammogram(image, 0, false, hung), c.alignment) << c.view << c.laterality;
    EXPECT_EQ(std::pair(hung.RotationAngle, hung.HFlip), std::pair(c.angle, c.flip)) << c.view;
  }

  // Both breasts at once belong to no side.
  TZRDicomMGImage cleavage = MakeMammogram();
  cleavage.DicomInfo().RemoveTag({0x0020, 0x0037});
  cleavage.DicomInfo().SetTagStr({0x0020, 0x0020}, "L\\H");
  cleavage.DicomInfo().SetTagStr({0x0020, 0x0062}, "");
  cleavage.SetViewCode({.Code = "R-10242"}, {.Code = "R-102D2"});
  Presentation hung;
  EXPECT_EQ(HangMammogram(cleavage, 0, false, hung), plCenter);
  // Columns that run to the head need a half turn. That alone would swap left and right as well,
  // so the flip brings L back to the end of the rows.
  EXPECT_EQ(std::pair(hung.RotationAngle, hung.HFlip), std::pair(180, true));
}

TEST(Mammogram, HasItsLabelOppositeToTheChestWall) {
  TZRDicomMGImage image = MakeMammogram();
  image.SetViewCode({.Code = "R-10242"}, {.Code = "R-102D6"});
  EXPECT_EQ(AsMammogram(image), &image);

  Bitmap bitmap(300, 300, Bitmap::Format::Color);
  Canvas canvas(bitmap);
  TAnnotationCalc texts(canvas, {}, {300, 300});
  // Two lines already stand at the top right, so the label has to go below them.
  texts.AddToTDispSizes("Doe^Jane\nP1", alTopRight, atPatient, alTopRight);
  const int below = texts.Texts().back().Rect.Bottom;
  PlaceMGImageLabel(image, plLeftJustify, texts);
  const TDispSize right = texts.Texts().back();
  EXPECT_EQ(right.Text, "RMCC");
  EXPECT_GE(right.Rect.Top, below);
  // The breast lies at the left edge, so its label belongs in the right half of the 300 pixels.
  EXPECT_GT(right.Rect.Left, 150);
  // The label is larger than ordinary text of the same words.
  EXPECT_GT(right.Rect.Height(), 1.5 * texts.Measure("RMCC").Y);
  PlaceMGImageLabel(image, plRightJustify, texts);
  EXPECT_LT(texts.Texts().back().Rect.Right, 150);
}

}  // namespace
}  // namespace station
