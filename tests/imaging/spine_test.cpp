// Labels of the spine on pictures.

#include <gtest/gtest.h>

#include "imaging/layers/edge_painters.h"
#include "imaging/presentation_entity.h"
#include "imaging/read_frame.h"
#include "imaging/spine_painters.h"
#include "tests/imaging/center_of_light.h"
#include "tests/imaging/slices.h"

namespace station {
namespace {

constexpr TPoint kPicture{400, 400};

constexpr Float64Triple kAbove = kBrightPlace + Float64Triple{0, 0, 9};
constexpr Float64Triple kBelow = kBrightPlace - Float64Triple{0, 0, 9};

class SpineTest : public ::testing::Test {
 protected:
  // The picture, and beside it only what is drawn over it.
  struct Drawn {
    Bitmap Image;
    Bitmap Labels{kPicture.X, kPicture.Y, Bitmap::Format::Color};
    bool KeepRoom = false;  // from texts that are placed later
  };
  Drawn Draw(const TZRDicomImage& image, int angle = 0, bool flip = false) const {
    Presentation presentation = DefaultPresentation(image, 0);
    presentation.RotationAngle = angle;
    presentation.HFlip = flip;
    const OutputArea output{kPicture.X, kPicture.Y};
    TZRPresentationEntity entity(ReadImageFrame(image, 0));
    Drawn drawn{entity.RenderBitmap(presentation, output)};
    drawn.Labels.Fill(0);
    Canvas canvas(drawn.Labels);
    constexpr TPoint kImage{kSliceSize, kSliceSize};
    const Viewport viewport =
        ViewportOf(entity.Geometry(), presentation.DisplayedArea, kImage, kImage, output);
    TAnnotationCalc texts(canvas, viewport.Font, kPicture);
    DrawSpineLabels(canvas, viewport, {image.ImagePlane(), 0, labels_, look_}, texts);
    drawn.KeepRoom = texts.DoesTextCollide({0, 0, kPicture.X, kPicture.Y});
    return drawn;
  }

  TZRSpineLabelingModel labels_{"1.2.3.7", "1.2.3.1"};
  TZRSpineLabelingLookAndFeel look_;
};

TEST_F(SpineTest, LabelsLieOnTheirVertebraHoweverThePictureIsTurned) {
  const auto slice = MakeSagittalSlice();
  for (const auto& [vertebra, tolerance] :
       {std::pair(TZRVertebraInfo{"L4", kBrightPlace, {}}, 0.6),  // a cross
        std::pair(TZRVertebraInfo{"L4", kAbove, kBelow}, 2.5)}) {
    labels_.RemoveAllVertebrae();
    labels_.AddVertebra(vertebra);
    for (const int angle : {0, 90, 180, 270, 20}) {
      for (const bool flip : {false, true}) {
        const Drawn drawn = Draw(*slice, angle, flip);
        const TFloat64Point place = CenterOfLight(drawn.Image), label = CenterOfLight(drawn.Labels);
        EXPECT_LT(VectorLength(label - place), tolerance)
            << angle << ' ' << flip << ": " << label.X << ' ' << label.Y << " for " << place.X
            << ' ' << place.Y;
        EXPECT_EQ(drawn.KeepRoom, vertebra.EndPoint.has_value()) << "a cross may be written on";
      }
    }
  }
}

TEST_F(SpineTest, ArrowsComeFromWhereThereIsRoom) {
  look_.ShowSpineLabelingArrows = true;
  const auto slice = MakeSagittalSlice();
  const auto draw_at = [&](double mm_behind) {
    const Float64Triple behind{0, mm_behind, 0};
    labels_.RemoveAllVertebrae();
    labels_.AddVertebra({"L4", kAbove + behind, kBelow + behind});
    return CenterOfLight(Draw(*slice).Labels).X;
  };
  const double pixels_by_mm = CenterOfLight(Draw(*slice).Image).X / (40.5 * 0.6);
  const double middle = 40.5 * 0.6 * pixels_by_mm;
  EXPECT_GT(draw_at(0), middle + 15);
  EXPECT_LT(draw_at(13), middle + 13 * pixels_by_mm) << "at the edge";
}

TEST_F(SpineTest, AxialSlicesShowWhatTheyCut) {
  const auto point = [](double z) { return Float64Triple{0, 0, z}; };
  labels_.AddVertebra({"", point(-30), point(-10)});  // nobody has named it
  labels_.AddVertebra({"S1", point(0), point(20)});   // from below
  labels_.AddVertebra({"L5", point(25), point(45)});
  labels_.AddVertebra({"L4", point(50), {}});
  const std::pair<double, const char*> slices[] = {{-5, ""},   {10, "S1"},     {22, "L5\\S1"},
                                                   {25, "L5"}, {47, "L4\\L5"}, {60, ""}};
  for (const auto& [z, label] : slices) {
    const auto slice = MakeAxialSlice(z);
    EXPECT_EQ(GetAxialLabel({slice->ImagePlane(), 0, labels_, look_}), label) << z;
  }

  const auto slice = MakeAxialSlice(10);
  EXPECT_LT(CenterOfLight(Draw(*slice).Labels).Y, 20) << "at the upper edge";

  Bitmap bitmap(kPicture.X, kPicture.Y, Bitmap::Format::Color);
  Canvas canvas(bitmap);
  TAnnotationCalc texts(canvas, {}, kPicture);
  DrawSpineLabels(canvas, {}, {slice->ImagePlane(), 0, labels_, look_}, texts);
  PlaceDirections({.Top = "A"}, plCenter, texts);
  EXPECT_GE(texts.Texts().back().Rect.Top, texts.Measure("S1").Y) << "other letters keep away";
}

TEST(Spine, ReportsFillModels) {
  const auto report = CreateNewSpineLabeling({.StudyInstanceUID = "1.2.3.1"}, "1.2.3.7");
  const std::vector<TZRVertebraInfo> vertebrae = {{"L6", kAbove, kBelow}};
  report->SetVertebrae(vertebrae);
  TZRSpineLabelingModel model("1.2.3.7", "1.2.3.1");
  model.AddVertebra({"C1"});
  LoadSpineLabelingModel(model, *report);
  EXPECT_EQ(model.Vertebrae(), vertebrae);
  EXPECT_EQ(model.CurrentVertebraID(), "C2") << "the report doesn't say";

  report->SetAttributeValue("LabelL6", "Yes");
  report->SetAttributeValue("CurrentVertebraID", "L6");
  report->SetAttributeValue("Direction", "ascending");
  report->SetVertebrae({});
  LoadSpineLabelingModel(model, *report);
  EXPECT_EQ(model.Vertebrae(), vertebrae);
  EXPECT_EQ(model.CurrentVertebraID(), "L6");
  EXPECT_EQ(model.Direction(), 1);

  SaveSpineLabelingModel(model, *report);
  TZRSpineLabelingModel opened_again("1.2.3.7", "1.2.3.1");
  LoadSpineLabelingModel(opened_again, *report);
  EXPECT_EQ(opened_again.Vertebrae(), vertebrae);
  EXPECT_EQ(opened_again.CurrentVertebraID(), "L6");
  EXPECT_EQ(opened_again.Direction(), 1);
  model.SetLabelL6(false);
  EXPECT_EQ(model.CurrentVertebraID(), "C2");
}

TEST(Spine, HasOneModelForEachStudyAndFrameOfReference) {
  TZRSpineLabelingRepository repository;
  const auto first = std::make_shared<TZRSpineLabelingModel>("frame", "study");
  const auto& map = repository.AddSpineLabelingMap({first, nullptr});
  EXPECT_EQ(
      &repository.AddSpineLabelingMap({std::make_shared<TZRSpineLabelingModel>("frame", "study")}),
      &map);
  repository.AddSpineLabelingMap({std::make_shared<TZRSpineLabelingModel>("frame", "other")});
  EXPECT_EQ(repository.FindSpineLabelingMap("frame", "study"), &map);
  repository.RemoveSpineLabelingMap(map);
  EXPECT_EQ(repository.FindSpineLabelingMap("frame", "study"), nullptr);
  EXPECT_NE(repository.FindSpineLabelingMap("frame", "other"), nullptr);
}

TEST(Spine, CountsVertebrae) {
  TZRVertebraIDCalculator ids("L5");
  EXPECT_EQ(ids.GetNextID(), "L6");
  EXPECT_GT(ids.Compare("C2", "C3"), 0);
  ids.SetLabelL6(false);
  EXPECT_EQ(ids.GetNextID(), "S1");
  ids.SetCurID("S1");
  EXPECT_EQ(ids.GetPrevID() + ids.GetNextID(), "L5");
  EXPECT_EQ(TZRVertebraIDCalculator("X").CurID(), "C1");
}

}  // namespace
}  // namespace station
