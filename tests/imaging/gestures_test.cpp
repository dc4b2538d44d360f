/*
 * Plays the mouse on the layers that lie over an image and checks what it leaves in the
 * presentation state. A test puts figures, texts or shutters into the state, makes layers from it,
 * and then presses, moves and releases at places given in the image. The layers write to the
 * objects of the state, so the tests look there for the outcome. Figures and texts come from
 * ReadGraphicLayers and shutters from MakeShutters; both have to run after the state is filled.
 * Menu commands, measurements, the choice between overlapping layers and drawing are checked on
 * the same state.
 */
#include <dcmtk/dcmdata/dctk.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <sstream>
#include <tuple>

#include "dicomlib/pstate/presentation_state.h"
#include "imaging/layers/graphic_layers.h"
#include "imaging/layers/measurements.h"
#include "imaging/layers/shutters.h"
#include "imaging/layers/texts.h"
#include "imaging/presentation_entity.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::FloatNear;
using ::testing::Pointwise;

// Image and output have the same size, so in the plain view a place in the image is the same place
// in the picture. Several tests pass image places straight to HitTest and MouseDown for that
// reason.
constexpr TPoint kImage{240, 160};

// As large as the image, unless the presentation zooms or turns it.
Viewport ViewOf(const Presentation& presentation) {
  const OutputArea output{kImage.X, kImage.Y, plCenter, /*ScaleToDestArea=*/true};
  Viewport viewport = ViewportOf(ComputeGeometry(kImage.X, kImage.Y, presentation, output),
                                 presentation.DisplayedArea, kImage, kImage, output);
  viewport.SelectionTolerance = 5;
  return viewport;
}

// Holds one state with a single annotation on the layer "LOW", to which AddFigure and AddText
// append. Read makes layers from whatever the state holds at that moment, so it is called after
// the figures are added.
class GesturesTest : public ::testing::Test {
 protected:
  GesturesTest() {
    // "HIGH" stays empty until a test moves a figure there.
    for (const char* layer : {"LOW", "HIGH"}) state_->layers.addGraphicLayer(layer, nullptr);
    annotation_->layer = "LOW";
    // The frame has no pixels; a test that measures gray values brings its own.
    auto measured = std::make_shared<MeasuredImage>();
    measured->Frame = std::make_shared<ImageFrame>();
    viewport_.Measured = measured;
  }

  quennic::DVPSGraphicObject& AddFigure(int type, const std::vector<float>& points,
                                        const char* detail = "") {
    quennic::DVPSGraphicObject& figure = annotation_->figures.append();
    // The points are x and y in turn, so there are half as many points as numbers.
    figure.setData(points.size() / 2, points.data(), QUENNIC_UNITS_PIXEL);
    figure.setGraphicType(type);
    figure.setGraphicDetail(detail);
    return figure;
  }
  quennic::DVPSTextObject& AddText(const char* written) {
    quennic::DVPSTextObject& text = annotation_->texts.append();
    text.setText(written);
    return text;
  }
  Layers Read() const { return ReadGraphicLayers(state_, "1.2", 0); }

  // Places are those of the image. The way leads through a corner of the picture.
  bool Drag(TZRCustomLayer& layer, TFloat64Point from, TFloat64Point to, bool extends = false) {
    layer.MouseDown(viewport_, viewport_.ToPicture(from, false), extends);
    // The result may depend on the press and the last place alone. A layer that added up its
    // steps, or held on to a limit met in the corner, would end elsewhere.
    for (const TFloat64Point at : {TFloat64Point(1, 2), viewport_.ToPicture(to, false)}) {
      layer.MouseMove(viewport_, at);
    }
    return layer.MouseUp(viewport_);
  }

  const std::shared_ptr<quennic::TPresentationState> state_ =
      std::make_shared<quennic::TPresentationState>();
  // Points into state_ and is set up from it, so it must be declared after it.
  quennic::DVPSGraphicAnnotation* const annotation_ = &state_->annotations.append();
  Viewport viewport_ = ViewOf({});
};

// Reads the points back as x and y in turn, the form AddFigure takes, until getPoint fails behind
// the last one.
std::vector<float> DataOf(const quennic::DVPSGraphicObject& figure) {
  std::vector<float> data;
  float x, y;
  for (std::uint32_t i = 0; figure.getPoint(i, x, y).good(); ++i) {
    data.push_back(x);
    data.push_back(y);
  }
  return data;
}

// Before and After hold x and y in turn, in pixels of the image. Where they are equal, the gesture
// must leave the figure alone.
struct Gesture {
  const char* Name;
  int Type;
  std::vector<float> Before;
  bool Selected;
  TFloat64Point From, To;
  std::vector<float> After;
};

TEST_F(GesturesTest, FiguresFollowTheMouseHoweverTheImageLies) {
  // A figure that is not selected moves as a whole: the circle pressed at (83, 80) and released at
  // (93, 77) takes both its points along by (10, -3). In a selected one only the point under the
  // mouse moves: the end of the line goes to (162, 45) and its start stays at (40, 40).
  const Gesture gestures[] = {
      {"circle",
       QUENNIC_FIGURE_CIRCLE,
       {80, 80, 100, 80},
       false,
       {83, 80},
       {93, 77},
       {90, 77, 110, 77}},
      {"ellipse by its rim",
       QUENNIC_FIGURE_ELLIPSE,
       {60, 60, 100, 60, 80, 50, 80, 70},
       false,
       {100, 60},
       {101, 62},
       {61, 62, 101, 62, 81, 52, 81, 72}},
      {"point", QUENNIC_FIGURE_POINT, {80, 80}, false, {82, 80}, {92, 70}, {90, 70}},
      {"line",
       QUENNIC_FIGURE_POLYLINE,
       {40, 40, 160, 40},
       false,
       {160, 40},
       {162, 45},
       {42, 45, 162, 45}},
      {"end of a line",
       QUENNIC_FIGURE_POLYLINE,
       {40, 40, 160, 40},
       true,
       {160, 40},
       {162, 45},
       {40, 40, 162, 45}},
      {"vertex of an angle",
       QUENNIC_FIGURE_POLYLINE,
       {40, 120, 40, 40, 140, 40},
       true,
       {40, 40},
       {60, 50},
       {40, 120, 60, 50, 140, 40}},
      {"end of a Cobb angle",
       QUENNIC_FIGURE_COBB_ANGLE,
       {40, 40, 90, 40, 40, 90, 90, 95},
       true,
       {90, 95},
       {90, 80},
       {40, 40, 90, 40, 40, 90, 90, 80}},
      {"beside a figure",
       QUENNIC_FIGURE_CIRCLE,
       {80, 80, 100, 80},
       true,
       {140, 80},
       {93, 77},
       {80, 80, 100, 80}},
  };
  // The first is left plain. The others are mirrored, turned by a right angle and by an odd one,
  // zoomed to a part, and shown with pixels that are not square.
  Presentation views[6];
  views[1].HFlip = true;
  views[2].RotationAngle = 90;
  views[3].RotationAngle = 200;
  views[4].DisplayedArea = TFloat64Rect(20, 20, 180, 140);
  views[5].AspectRatio = 1.5;
  for (const Presentation& view : views) {
    // ViewOf makes a new viewport without a measured image, so the old one is carried over.
    const auto measured = viewport_.Measured;
    viewport_ = ViewOf(view);
    viewport_.Measured = measured;
    for (const Gesture& gesture : gestures) {
      const quennic::DVPSGraphicObject& figure = AddFigure(gesture.Type, gesture.Before);
      const Layers layers = Read();
      layers[0]->SetSelected(gesture.Selected);
      // The layer also has to tell truly whether the gesture changed anything.
      EXPECT_EQ(Drag(*layers[0], gesture.From, gesture.To), gesture.After != gesture.Before);
      // The places went to the picture and back, so the last digits may differ.
      EXPECT_THAT(DataOf(figure), Pointwise(FloatNear(1e-3f), gesture.After))
          << gesture.Name << " in view " << &view - views;
      // Leaves the next gesture a single figure, which is then layers[0].
      annotation_->figures.clear();
    }
  }
}

// A selected closed figure, circle or ellipse has a frame around it. Pulling an edge or corner of
// that frame scales the points within.
TEST_F(GesturesTest, FramesStretchWhatLiesInThem) {
  // The polygon's right edge goes from 80 to 100 and the 50 pixels downwards count for nothing. A
  // corner pulled past the opposite one gives a frame from (80, 60) to (100, 80), in which the
  // figure is not mirrored: x = 60, the middle, becomes 90. The circle gets a frame of 80 by 60
  // and takes the smaller side, so its radius is 30. The ellipse grows higher than wide, so its
  // long axis, stored first, is now the upright one. The flat figure has no height to scale and
  // keeps y = 40.
  const Gesture gestures[] = {
      {"polygon",
       QUENNIC_FIGURE_POLYLINE,
       {40, 40, 80, 40, 80, 60, 40, 60, 40, 40},
       true,
       {80, 50},
       {100, 90},
       {40, 40, 100, 40, 100, 60, 40, 60, 40, 40}},
      {"over the other edge",
       QUENNIC_FIGURE_POLYLINE,
       {40, 40, 80, 40, 80, 60, 60, 60, 40, 40},
       true,
       {40, 40},
       {100, 80},
       {80, 60, 100, 60, 100, 80, 90, 80, 80, 60}},
      {"circle in the smaller side",
       QUENNIC_FIGURE_CIRCLE,
       {60, 60, 80, 60},
       true,
       {80, 80},
       {120, 100},
       {80, 70, 110, 70}},
      {"ellipse that turns",
       QUENNIC_FIGURE_ELLIPSE,
       {40, 60, 80, 60, 60, 50, 60, 70},
       true,
       {60, 70},
       {60, 130},
       {60, 50, 60, 130, 40, 90, 80, 90}},
      {"flat",
       QUENNIC_FIGURE_POLYLINE,
       {40, 40, 80, 40, 60, 40, 40, 40},
       true,
       {80, 40},
       {100, 90},
       {40, 40, 100, 40, 70, 40, 40, 40}},
  };
  for (const Gesture& gesture : gestures) {
    const quennic::DVPSGraphicObject& figure = AddFigure(gesture.Type, gesture.Before);
    const Layers layers = Read();
    layers[0]->SetSelected(gesture.Selected);
    Drag(*layers[0], gesture.From, gesture.To);
    EXPECT_THAT(DataOf(figure), Pointwise(FloatNear(1e-3f), gesture.After)) << gesture.Name;
    annotation_->figures.clear();
  }
}

TEST_F(GesturesTest, FiguresThatCountInTheDisplayedAreaStayInIt) {
  quennic::DVPSGraphicObject& figure = AddFigure(QUENNIC_FIGURE_CIRCLE, {0, 0});
  // Parts of the displayed area: the center in its middle, the rim a quarter of the width to the
  // right.
  const float points[] = {0.5, 0.5, 0.75, 0.5};
  figure.setData(2, points, QUENNIC_UNITS_DISPLAY);
  const Layers layers = Read();
  // 24 of 240 columns are 0.1 of the width.
  Drag(*layers[0], {120, 80}, {144, 80});
  EXPECT_THAT(DataOf(figure), Pointwise(FloatNear(1e-4f), {0.6f, 0.5f, 0.85f, 0.5f}));
  // Another 86 columns would put the rim at about 1.21. The move is refused as a whole; the figure
  // does not stop at the edge.
  Drag(*layers[0], {144, 80}, {230, 80});
  EXPECT_THAT(DataOf(figure), Pointwise(FloatNear(1e-4f), {0.6f, 0.5f, 0.85f, 0.5f}));
}

TEST_F(GesturesTest, ATextAndItsArrowCanBeMovedApart) {
  const struct {
    const char* Name;
    bool HasBox;
    TFloat64Point From;
    bool Extends;
    std::array<float, 4> Box;  // its first corner, and the anchor
  } gestures[] = {{"text", true, {52, 44}, false, {70, 50, 150, 120}},
                  {"anchor", true, {150, 120}, false, {50, 40, 170, 130}},
                  {"both", true, {150, 120}, true, {70, 50, 170, 130}},
                  {"anchor alone", false, {150, 120}, false, {0, 0, 170, 130}}};
  // Each drag goes by (20, 10). Without a box its corner reads as (0, 0), and the drag must not
  // make one.
  for (const auto& [name, has_box, from, extends, after] : gestures) {
    quennic::DVPSTextObject& text = AddText("Nodule");
    if (has_box) text.setBoundingBox({50, 40}, {130, 60}, QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_LEFT);
    text.setAnchorPoint({150, 120}, QUENNIC_UNITS_PIXEL, true);
    const Layers layers = Read();
    // The first press takes the text. The one in Drag extends it by the anchor, so both move.
    if (extends) layers[0]->MouseDown(viewport_, {52, 44});
    EXPECT_TRUE(Drag(*layers[0], from, from + TFloat64Point(20, 10), extends));
    const auto box = text.getBoundingBoxTLHC(), anchor = text.getAnchorPoint();
    EXPECT_THAT((std::array{box.x, box.y, anchor.x, anchor.y}), Pointwise(FloatNear(1e-3f), after))
        << name;
    EXPECT_EQ(text.haveBoundingBox(), has_box);
    annotation_->texts.clear();
  }
}

// Other viewers break lines at its edge.
TEST_F(GesturesTest, ABoxKeepsItsShapeInATurnedPicture) {
  // The box is stored upright in the image, whatever the angle. Moved by (-20, 20), both corners
  // must shift alike and the box stay 60 by 10.
  for (const int angle : {0, 30, 180}) {
    viewport_ = ViewOf({.RotationAngle = angle});
    quennic::DVPSTextObject& text = AddText("Nodule");
    text.setBoundingBox({90, 70}, {150, 80}, QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_CENTER);
    EXPECT_TRUE(Drag(*Read()[0], {120, 75}, {100, 95}));
    const auto first = text.getBoundingBoxTLHC(), last = text.getBoundingBoxBRHC();
    EXPECT_THAT((std::array{first.x, first.y, last.x, last.y}),
                Pointwise(FloatNear(1e-3f), {70, 90, 130, 100}))
        << angle;
    annotation_->texts.clear();
  }
}

TEST_F(GesturesTest, ATextStaysWhenItsArrowGoes) {
  quennic::DVPSTextObject& text = AddText("Nodule");
  text.setAnchorPoint({150, 100}, QUENNIC_UNITS_PIXEL, true);
  const Layers layers = Read();
  // The text had no box, only its anchor, so one has to be made near the old anchor or the text
  // would have no place.
  layers[0]->Choose(viewport_, MenuCommand::RemoveArrow);
  EXPECT_FALSE(text.haveAnchorPoint());
  EXPECT_NEAR(text.getBoundingBoxTLHC().x, 130, 20);
  layers[0]->Choose(viewport_, MenuCommand::EditText, "Cyst");
  layers[0]->Choose(viewport_, MenuCommand::EditText, " ");  // is no text
  EXPECT_STREQ(text.getText(), "Cyst");
  layers[0]->Choose(viewport_, MenuCommand::AddArrow);
  EXPECT_TRUE(text.anchorPointIsVisible());
}

TEST_F(GesturesTest, ANewArrowCanBeGrabbedWhereverItsTextLies) {
  // Close to the corners and the left and upper edges, where an arrow of fixed direction would
  // point out of the image.
  for (const auto& [x, y] : {TPoint{2, 2}, {2, 80}, {100, 2}, {200, 150}}) {
    quennic::DVPSTextObject& text = AddText("Nodule");
    text.setBoundingBox({float(x), float(y)}, {x + 15.f, y + 4.f}, QUENNIC_UNITS_PIXEL,
                        QUENNIC_TEXT_LEFT);
    const Layers layers = Read();
    layers[0]->Choose(viewport_, MenuCommand::AddArrow);
    const auto head = text.getAnchorPoint();
    // No tolerance: the head itself must lie in the image.
    EXPECT_TRUE(PtInRectTolerance(TFloat64Point(head.x, head.y), {0, 0, 240, 160}, 0)) << x << y;
    const TZRHitInfo hit = layers[0]->HitTest(viewport_, {head.x, head.y});
    // The lowest bit stands for the text, so a press on the head must take the anchor without it.
    EXPECT_FALSE(hit.Takes.Points & 1) << "the text would come along";
    annotation_->texts.clear();
  }
}

TEST_F(GesturesTest, AnArrowStaysWhenItsTextGoes) {
  quennic::DVPSTextObject& text = AddText("Nodule");
  text.setBoundingBox({50, 40}, {130, 60}, QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_LEFT);
  text.setAnchorPoint({150, 50}, QUENNIC_UNITS_PIXEL, true);
  const Layers layers = Read();
  layers[0]->Choose(viewport_, MenuCommand::EditText, "");
  EXPECT_EQ(layers[0]->MenuItems(viewport_)[0].Text, "");
  // This place lies in the box that the text had; the arrow still begins there and can be hit.
  EXPECT_EQ(layers[0]->HitTest(viewport_, {100, 48}).HitKind, hkHitOn);
  layers[0]->SetSelected(true);
  layers[0]->Choose(viewport_, MenuCommand::RemoveArrow);
  // With neither text nor arrow left, the object goes from the state and gives up its selection.
  EXPECT_TRUE(annotation_->texts.empty()) << "nobody would find it";
  EXPECT_FALSE(layers[0]->Selected());
}

TEST_F(GesturesTest, ShuttersCountPixelsFromOne) {
  quennic::Shutters& shutters = state_->shutters;
  // Left, right, upper and lower edge. Column 41 counted from one covers 40 to 41 in places of the
  // image.
  shutters.setRectShutter({41, 120, 31, 90});
  shutters.setCircularShutter({100, 80}, 30);
  shutters.setPolyShutterOrigin({41, 31});
  for (const auto& [x, y] : {TPoint{41, 31}, {120, 31}, {120, 90}, {41, 90}, {41, 31}})
    shutters.addPolyShutterVertex({x, y});
  const Layers layers = MakeShutters({state_, &shutters});
  ASSERT_EQ(layers.size(), 3u);
  // The open middle lets the press through, while the covered part outside, as at (10, 10), takes
  // it.
  EXPECT_EQ(layers[0]->HitTest(viewport_, {80, 60}).HitKind, hkHitNone) << "belongs to the image";
  // A move by (10.3, 4.6) is rounded to whole pixels, 10 and 5: left goes from 41 to 51, upper
  // from 31 to 36.
  for (const auto& layer : layers) Drag(*layer, {10, 10}, {20.3, 14.6});

  EXPECT_EQ(shutters.edges().left, 51);
  EXPECT_EQ(shutters.edges().right, 130);
  EXPECT_EQ(shutters.edges().upper, 36);
  EXPECT_EQ(shutters.edges().lower, 95);
  EXPECT_EQ(shutters.center(), (quennic::Shutters::Point{110, 85}));
  EXPECT_EQ(shutters.radius(), 30);
  using Point = quennic::Shutters::Point;
  EXPECT_THAT(shutters.vertices(), ElementsAre(Point{51, 36}, Point{130, 36}, Point{130, 95},
                                               Point{51, 95}, Point{51, 36}));

  // Pressed on its right edge, the shutter changes its width and the left edge stays.
  Drag(*layers[0], {130, 65}, {150, 65});
  EXPECT_EQ(shutters.edges().right, 150);
  EXPECT_EQ(shutters.edges().left, 51);
  // The layer outlives its shutter, and from then on nothing of it can be hit.
  layers[0]->Delete();
  EXPECT_FALSE(shutters.haveShutter(quennic::Shutter::Rectangular));
  EXPECT_EQ(layers[0]->HitTest(viewport_, {10, 10}).HitKind, hkHitNone);
}

TEST_F(GesturesTest, ASqueezedShutterCanBeOpenedAgain) {
  quennic::Shutters& shutters = state_->shutters;
  shutters.setRectShutter({41, 120, 31, 90});
  const auto squeezed = std::move(MakeShutters({state_, &shutters})[0]);
  squeezed->SetSelected(true);
  // Pulls the right edge onto the left one, which lies at 40 in places of the image.
  Drag(*squeezed, {120, 60}, {40.3, 60});
  // Made anew from the state, so that nothing the first layer remembers can help. Even the
  // squeezed shutter must yield a layer.
  const Layers layers = MakeShutters({state_, &shutters});
  ASSERT_EQ(layers.size(), 1u);
  layers[0]->SetSelected(true);
  // The press is within the tolerance of the left edge too, yet the right one has to follow, or
  // the shutter could not be opened.
  Drag(*layers[0], {44, 60}, {102, 60});
  EXPECT_EQ(shutters.edges().left, 41);
  EXPECT_EQ(shutters.edges().right, 100);
}

TEST_F(GesturesTest, ARoundShutterCountsColumnsInATurnedImage) {
  quennic::Shutters& shutters = state_->shutters;
  shutters.setCircularShutter({120, 80}, 40);
  viewport_ = ViewOf({.AspectRatio = 2, .RotationAngle = 90});
  // Pixel 120 counted from one has its middle at 119.5.
  const TFloat64Point center = viewport_.ToPicture({119.5, 79.5}, false);
  // Measured along the columns, as the radius counts them. In the picture, turned and with pixels
  // that are not square, the length is another.
  const double radius = VectorLength(viewport_.ToPicture({160, 79.5}, false) - center);
  const Layers layers = MakeShutters({state_, &shutters});
  layers[0]->SetSelected(true);
  layers[0]->MouseDown(viewport_, center + TFloat64Point(radius, 0));
  // The right side of the frame comes to the center, which leaves half the width: a radius of 40
  // becomes 20.
  layers[0]->MouseMove(viewport_, center);
  EXPECT_NEAR(shutters.radius(), 20, 1);
}

// Other viewers read the text; this station measures anew.
TEST_F(GesturesTest, AMeasurementIsStoredWithItsFigure) {
  quennic::DVPSGraphicObject& line = AddFigure(QUENNIC_FIGURE_POLYLINE, {40, 40, 60, 40});
  line.setGraphicShowAnnotation(true);
  annotation_->images.addImageReference("1.1", "1.2", 0);
  const Layers layers = Read();
  // The line starts at 40, so an end pulled to 70 makes 30 pixels and one pulled on to 80 makes
  // 40. The second text must replace the first, not join it.
  for (const auto& [from, length] : {std::pair(60.0, "30.00 pixels"), {70, "40.00 pixels"}}) {
    layers[0]->SetSelected(true);
    Drag(*layers[0], {from, 40}, {from + 10, 40});
    ASSERT_EQ(annotation_->texts.size(), 1u);
    EXPECT_STREQ(annotation_->texts.at(0)->getText(), length);
    // Stored, but marked as not to be shown.
    EXPECT_FALSE(annotation_->texts.at(0)->getShowText());
  }

  auto& object = dynamic_cast<TZRDrawObject&>(*layers[0]);
  object.MoveToGraphicLayer("HIGH");
  EXPECT_EQ(object.GraphicLayer(), "HIGH");
  // The move made a second annotation for the layer "HIGH"; text and image reference have to come
  // along.
  const quennic::DVPSGraphicAnnotation& moved = *state_->annotations.at(1);
  EXPECT_EQ(moved.texts.size(), 1u);
  EXPECT_FALSE(moved.images.isApplicable("1.3", 0)) << "it appears where it was made";

  object.Delete();
  EXPECT_TRUE(moved.texts.empty());
  EXPECT_TRUE(moved.figures.empty());
  EXPECT_TRUE(object.GraphicLayer().empty());
  // The object is still among the layers after its figure is gone, so a late gesture must do
  // nothing.
  EXPECT_FALSE(Drag(object, {50, 40}, {60, 50}));
}

// Neither the size of the picture nor how it is turned decides on pixels whose middle lies on an
// edge, or on the shape of a circle.
TEST_F(GesturesTest, AFigureMeasuresTheSameInAllViews) {
  auto frame = std::make_shared<ImageFrame>();
  frame->Columns = kImage.X;
  frame->Rows = kImage.Y;
  frame->BitsAllocated = 8;
  frame->HighBit = 7;
  // Neighbors differ strongly, so a single pixel more or less within a figure shows in its values.
  for (int i = 0; i < kImage.X * kImage.Y; ++i) frame->Pixels.push_back(std::byte(i * 37 % 251));
  auto measured = std::make_shared<MeasuredImage>();
  measured->Frame = frame;
  measured->PixelSize = {0.05, 0.08};

  // Points at .5 are the middles of pixels: the rim of the circle runs through that of (85, 80),
  // and the sides of the rectangle through whole rows of them.
  const std::pair<int, std::vector<float>> figures[] = {
      {QUENNIC_FIGURE_CIRCLE, {80.5, 80.5, 85.5, 80.5}},
      {QUENNIC_FIGURE_ELLIPSE, {60, 40, 100, 80, 85, 55, 75, 65}},
      {QUENNIC_FIGURE_POLYLINE, {40.5, 40.5, 80.5, 40.5, 80.5, 60.5, 40.5, 60.5, 40.5, 40.5}},
      {QUENNIC_FIGURE_POLYLINE, {80, 40, 120, 80, 80, 120, 40, 80, 80, 40}}};
  for (const auto& [type, points] : figures) {
    AddFigure(type, points).setGraphicShowAnnotation(true);
    const Layers layers = Read();
    std::string first;
    for (const int angle : {0, 90, 180, 270, 33}) {
      const std::tuple<TPoint, std::optional<TFloat64Rect>> views[] = {
          {kImage, {}},
          {{777, 513}, {}},
          {{100, 300}, {}},
          {kImage, TFloat64Rect(-500, -500, -300, -400)},  // out of sight
          {kImage, TFloat64Rect(-1e6, -1e6, 1e6, 1e6)}};   // too small to be seen
      for (const auto& [size, area] : views) {
        const Presentation shown{
            .DisplayedArea = area, .AspectRatio = 1.6, .RotationAngle = angle, .HFlip = angle > 90};
        const OutputArea output{size.X, size.Y};
        Viewport viewport = ViewportOf(ComputeGeometry(kImage.X, kImage.Y, shown, output), {},
                                       kImage, kImage, output);
        viewport.Measured = measured;
        // Writes the measurement into the state anew for this view, where it is read back below.
        layers[0]->Complete(viewport);
        const std::string text = annotation_->texts.at(0)->getText();
        // The text of the first view is the measure for all that follow.
        if (first.empty()) first = text;
        EXPECT_EQ(text, first) << type << " turned by " << angle << " in " << size.X;
      }
    }
    annotation_->figures.clear();
    annotation_->texts.clear();
  }
}

TEST_F(GesturesTest, HalvesAreOneFigure) {
  for (const float y : {40.f, 80.f}) {
    quennic::DVPSGraphicObject& half =
        AddFigure(QUENNIC_FIGURE_POLYLINE, {40, y, 100, y}, "ZR_COBBANGLE");
    // The same UID joins the two lines into one figure. The third line below has none and stays a
    // figure of its own, which makes two layers.
    half.setGraphicAnnotationInstanceUID("1.5");
  }
  AddFigure(QUENNIC_FIGURE_POLYLINE, {40, 120, 100, 120}, "ZR_COBBANGLE");
  const Layers layers = Read();
  ASSERT_EQ(layers.size(), 2u);
  // Pressed on the second half only, but the first moves by 10 as well. The halves stay parallel,
  // so the angle is 0.
  Drag(*layers[0], {60, 80}, {60, 90});
  EXPECT_THAT(DataOf(*annotation_->figures.at(0)), ElementsAre(40, 50, 100, 50));
  EXPECT_THAT(DataOf(*annotation_->figures.at(1)), ElementsAre(40, 90, 100, 90));
  EXPECT_STREQ(annotation_->texts.at(0)->getText(), "0.0°\r\n");
  // Added after the layers were read, and without the detail of the others. Delete goes by the UID
  // and takes it too, so just the third line is left.
  AddFigure(QUENNIC_FIGURE_POLYLINE, {40, 40, 100, 40}).setGraphicAnnotationInstanceUID("1.5");
  layers[0]->Delete();
  EXPECT_EQ(annotation_->figures.size(), 1u);
}

TEST_F(GesturesTest, APressIsMeantForWhatItHitsBest) {
  AddFigure(QUENNIC_FIGURE_CIRCLE, {100, 80, 160, 80});
  AddFigure(QUENNIC_FIGURE_CIRCLE, {100, 80, 130, 80});
  AddText("Nodule").setBoundingBox({90, 70}, {150, 90}, QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_LEFT);
  const Layers layers = Read();
  // Gives the index of the layer found, or -1 where there is none.
  const auto found = [&](TFloat64Point at) {
    const TZRCustomLayer* layer = FindLayerAt(layers, viewport_, at);
    for (int i = 0; i < 3; ++i) {
      if (layers[i].get() == layer) return i;
    }
    return -1;
  };
  // Both circles contain this place, 20 from their center: the small rim is 10 away, the large one
  // 40.
  EXPECT_EQ(found({100, 100}), 1) << "its edge is nearer";
  EXPECT_EQ(found({159, 80}), 0);
  EXPECT_EQ(found({230, 10}), -1);
  layers[0]->SetSelected(true);
  // Now the selected figure wins inside its rim, although the other edge is nearer.
  EXPECT_EQ(found({100, 100}), 0);
  EXPECT_EQ(found({95, 75}), 2) << "else a selected figure would cover it";
  viewport_.HitMode = hmDisableHitInside;
  layers[0]->SetSelected(false);
  // Inside both circles, but 15 from the nearer rim, so nothing is left to hit in this mode.
  EXPECT_EQ(found({100, 95}), -1);
}

TEST_F(GesturesTest, DrawingChangesNothing) {
  // Goes through all types between the two by number. The four points serve every type, whatever
  // it makes of them.
  for (int type = QUENNIC_FIGURE_POINT; type <= QUENNIC_FIGURE_COBB_ANGLE; ++type) {
    AddFigure(type, {40, 40, 80, 40, 60, 30, 60, 50}).setGraphicShowAnnotation(true);
  }
  AddFigure(QUENNIC_FIGURE_POLYLINE, {40, 40, 80, 45}, "PLUMBLINE");
  AddFigure(QUENNIC_FIGURE_POLYLINE, {40, 40, 80, 45});
  AddText("Nodule").setAnchorPoint({150, 120}, QUENNIC_UNITS_PIXEL, true);
  state_->shutters.setRectShutter({41, 120, 31, 90});
  // Annotations, layers and shutters as one text, so that a change in any of them shows in the
  // comparison.
  const auto written = [&] {
    DcmDataset dataset;
    state_->annotations.write(dataset);
    state_->layers.write(dataset);
    state_->shutters.write(dataset);
    std::ostringstream text;
    dataset.print(text);
    return text.str();
  };
  const std::string before = written();
  Bitmap bitmap(kImage.X, kImage.Y, Bitmap::Format::Color);
  Canvas canvas(bitmap);
  for (const Layers& layers : {Read(), MakeShutters({state_, &state_->shutters})}) {
    for (const auto& layer : layers) {
      // Selected, so that the drawing of handles and frames is put to the test as well.
      layer->SetSelected(true);
      layer->Draw(canvas, viewport_);
      layer->DrawSelection(canvas, viewport_);
    }
  }
  EXPECT_EQ(written(), before);
}

}  // namespace
}  // namespace station
