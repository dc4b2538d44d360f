/*
 * Draws marks, measurements and shutters onto a small bitmap and checks gray values, the center of
 * light or the rectangles of labels. Apart from the first test, which renders a whole image
 * through many geometries, the tests share a fixture with a presentation state, one annotation on
 * a declared layer, and a viewport. A test adds figures or texts to the annotation and draws; the
 * layers are read from the state anew each time, so changes show at the next drawing. The bitmap
 * keeps what was drawn before, so a test that expects darkness afterwards has to fill it with
 * black first.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <cstring>
#include <limits>

#include "dicomlib/pstate/presentation_state.h"
#include "imaging/layers/graphic_layers.h"
#include "imaging/layers/lines.h"
#include "imaging/layers/measurements.h"
#include "imaging/layers/shutters.h"
#include "imaging/presentation_entity.h"
#include "tests/imaging/center_of_light.h"

namespace station {
namespace {

constexpr TPoint kImage{24, 16};

std::shared_ptr<ImageFrame> BlackFrame() {
  auto frame = std::make_shared<ImageFrame>();
  frame->Columns = kImage.X;
  frame->Rows = kImage.Y;
  frame->BitsAllocated = 8;
  frame->HighBit = 7;
  frame->Pixels.assign(kImage.X * kImage.Y, std::byte());
  return frame;
}

// Lights one pixel, renders, and maps the center of the light back to the image, which must give
// the middle of that pixel. It lies off the center of the image, so that a wrong turn or flip
// would move it.
TEST(SpatialCoordinator, PutsMarksWhereThePixelsAre) {
  constexpr TPoint kBright{8, 5};
  const auto frame = BlackFrame();
  frame->Pixels[kBright.Y * kImage.X + kBright.X] = std::byte(255);
  // No area, a part of the image, more than the image, and borders that cut through pixels. Each
  // one given contains the bright pixel, or there would be no light to find.
  const std::optional<TFloat64Rect> areas[] = {{},
                                               TFloat64Rect(3, 2, 13, 11),
                                               TFloat64Rect(-6, -4, 30, 12),
                                               TFloat64Rect(4.4, 1.3, 12.8, 9)};
  const OutputArea outputs[] = {{96, 64},
                                {120, 70, plLeftJustify},
                                {120, 70, plRightJustify},
                                {70, 120, plTopJustify},
                                {70, 120, plBottomJustify},
                                {90, 110, plCenter, true}};
  for (const int angle : {0, 90, 180, 270, 30, 200}) {
    for (const bool flip : {false, true}) {
      for (const double aspect : {1.0, 2.0, 0.6}) {
        for (const auto& area : areas) {
          for (const OutputArea& output : outputs) {
            Presentation presentation{.WindowCenter = 128,
                                      .WindowWidth = 256,
                                      .DisplayedArea = area,
                                      .AspectRatio = aspect,
                                      .RotationAngle = angle,
                                      .HFlip = flip};
            TZRPresentationEntity entity(frame);
            const Bitmap bitmap = entity.RenderBitmap(presentation, output);
            const TZRSpatialCoordinator coordinator(entity.Geometry(), kImage, kImage);
            // A pixel covers the space from its index to the next one, so its middle is at 8.5,
            // 5.5.
            const TFloat64Point pixel{kBright.X + 0.5, kBright.Y + 0.5};
            const TFloat64Point seen = coordinator.ControlToImage(CenterOfLight(bitmap));
            const TFloat64Point back =
                coordinator.ControlToImage(coordinator.ImageToControl(pixel));
            // Leaves a tenth of a pixel for the sampling of the bitmap, whereas the way there and
            // back below is pure arithmetic. The message prints the indices of the area and the
            // output, to find the failing case among 864.
            ASSERT_LT(VectorLength(seen - pixel), 0.1)
                << angle << ' ' << flip << ' ' << aspect << ' ' << (&area - areas) << ' '
                << (&output - outputs) << ": " << seen.X << ' ' << seen.Y;
            ASSERT_LT(VectorLength(back - pixel), 1e-9);
          }
        }
      }
    }
  }
}

// A black picture, ten times as large as its image, and a state with a layer for marks.
class LayersTest : public ::testing::Test {
 protected:
  // The annotation refers to its layer by name, so both strings must be the same.
  LayersTest() {
    state_->layers.addGraphicLayer("MARKS", nullptr);
    annotation_.layer = "MARKS";
    viewport_ =
        ViewportOf(ComputeGeometry(kImage.X, kImage.Y, {}, output_), {}, kImage, kImage, output_);
    bitmap_.Fill(0);
  }

  // The points are a flat list of x and y in turn, so there are half as many points as numbers.
  // The figure stays in the annotation; the reference returned is for setting further attributes.
  quennic::DVPSGraphicObject& AddFigure(int type, std::vector<float> points,
                                        int units = QUENNIC_UNITS_PIXEL) {
    quennic::DVPSGraphicObject& figure = annotation_.figures.append();
    figure.setData(points.size() / 2, points.data(), units);
    figure.setGraphicType(type);
    return figure;
  }

  void Draw(const Layers& layers) {
    Canvas canvas(bitmap_);
    for (const auto& layer : layers) layer->Draw(canvas, viewport_);
  }
  void DrawMarks() { Draw(ReadGraphicLayers(state_, "1.2", 0)); }

  // Looks at the lowest eight bits of the pixel only.
  int Gray(int x, int y) const { return bitmap_.Pixel(x, y) & 0xFF; }

  // Ten times 24 by 16, so a place in the image times ten is its place in the bitmap: 5, 8 is seen
  // at 50, 80.
  const OutputArea output_{240, 160, plCenter, /*ScaleToDestArea=*/true};
  Viewport viewport_;
  Bitmap bitmap_{240, 160, Bitmap::Format::Color};
  // Must be declared before the annotation below, which is a reference into this state and is
  // initialized after it.
  const std::shared_ptr<quennic::TPresentationState> state_ =
      std::make_shared<quennic::TPresentationState>();
  quennic::DVPSGraphicAnnotation& annotation_ = state_->annotations.append();
};

TEST_F(LayersTest, FiguresPassThroughTheirPoints) {
  // The second point lies on the circle: the radius is 3, so it passes 80, 50 and 20, 50 in the
  // bitmap.
  AddFigure(QUENNIC_FIGURE_CIRCLE, {5, 5, 8, 5});
  // The ends of the long axis, then those of the short one. The axes are oblique, with their
  // center at 16, 5.
  AddFigure(QUENNIC_FIGURE_ELLIPSE, {12, 2, 20, 8, 17.5, 3, 14.5, 7});
  // Display units are fractions of the picture: down from its middle at 120, 80, then along the
  // lower edge to the right.
  AddFigure(QUENNIC_FIGURE_POLYLINE, {0.5, 0.5, 0.5, 1, 1, 1}, QUENNIC_UNITS_DISPLAY);
  AddFigure(QUENNIC_FIGURE_POINT, {2, 14});
  DrawMarks();
  const TPoint marked[] = {{80, 50},  {50, 20},  {50, 80},   {20, 50},   {120, 20}, {200, 80},
                           {175, 30}, {145, 70}, {120, 120}, {180, 159}, {20, 140}};
  for (const auto [x, y] : marked) EXPECT_GT(Gray(x, y), 100) << x << ' ' << y;
  // The centers of circle and ellipse, which are not filled, and two spots near the corners of the
  // ellipse's box that the slanting outline leaves out. An ellipse slanting the other way would
  // come near them.
  for (const auto [x, y] : {TPoint{50, 50}, {160, 50}, {125, 75}, {195, 25}}) {
    EXPECT_EQ(Gray(x, y), 0) << x << ' ' << y;
  }
}

TEST_F(LayersTest, AnArrowLeadsFromATextToItsAnchor) {
  quennic::DVPSTextObject& text = annotation_.texts.append();
  text.setText("Nodule");
  text.setBoundingBox({0, 0}, {8, 2}, QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_LEFT);
  text.setAnchorPoint({20, 14}, QUENNIC_UNITS_PIXEL, true);
  DrawMarks();
  // The anchor is at 200, 140, and the arrow comes from the upper left, so this is just short of
  // its tip.
  EXPECT_GT(Gray(197, 137), 200) << "the head of the arrow";
  EXPECT_GT(CenterOfLight(bitmap_).X, 20);

  bitmap_.Fill(0);
  text.setAnchorPoint({20, 14}, QUENNIC_UNITS_PIXEL, false);
  DrawMarks();
  // With the anchor hidden only the text remains, in its box from 0, 0 to 80, 20.
  EXPECT_LT(CenterOfLight(bitmap_).X, 40);
  EXPECT_LT(CenterOfLight(bitmap_).Y, 20);

  bitmap_.Fill(0);
  text.setShowText(false);
  DrawMarks();
  // The center of light is not a number where the picture is black.
  EXPECT_TRUE(std::isnan(CenterOfLight(bitmap_).X)) << "it is there for other stations";
}

TEST_F(LayersTest, ATextLeavesWhatItPointsAtInSight) {
  std::vector<TFloat64Rect> places;
  // Drawing appends the rectangle of each label here. The list is local, so nothing may be drawn
  // through this viewport once the test has left it.
  viewport_.Labels = &places;
  quennic::DVPSTextObject& text = annotation_.texts.append();
  for (const char* written : {"Nodule in the left lobe", "one\ntwo\nthree\nfour\nfive",
                              "Nodule in the left lower lobe, unchanged since the year 2019"}) {
    text.setText(written);
    for (const float x : {0.f, 2.f, 5.f, 12.f, 19.f, 22.f, 24.f}) {
      for (const float y : {0.f, 1.f, 8.f, 15.f, 16.f}) {
        text.setAnchorPoint({x, y}, QUENNIC_UNITS_PIXEL, true);
        // Rectangles in the list count as taken, so those of the last pass would push this text
        // aside, and the first entry would not be its own.
        places.clear();
        DrawMarks();
        ASSERT_EQ(places.size(), 1u);
        TFloat64Rect room = viewport_.Region;  // in which a text that is too long begins
        // A text wider than the picture can't fit in; it then may run out at the right, but must
        // still begin inside.
        room.Right = std::max(room.Right, places[0].Right - places[0].Left);
        EXPECT_TRUE(IsWithin(room, places[0])) << written << ' ' << x << ' ' << y;
        // The anchor in bitmap pixels must stay more than about 5 pixels away from the text.
        EXPECT_FALSE(PtInRectTolerance({10 * x, 10 * y}, places[0], 5)) << written << ' ' << x;
      }
    }
  }
}

// Or a press there would move it, and the delete key take it away.
TEST_F(LayersTest, ATextThatIsNotSeenCannotBeHit) {
  quennic::DVPSTextObject& text = annotation_.texts.append();
  text.setText("Nodule");
  // Draws the layers and then probes the same ones at every fourth pixel in both directions. Being
  // drawn and being hit must agree, whichever of the two the caller expects.
  const auto is_seen = [&] {
    bitmap_.Fill(0);
    const Layers layers = ReadGraphicLayers(state_, "1.2", 0);
    Draw(layers);
    const bool is_drawn = !std::isnan(CenterOfLight(bitmap_).X);
    bool is_hit = false;
    for (int y = 0; y < 160; y += 4) {
      for (int x = 0; x < 240; x += 4) {
        is_hit |= FindLayerAt(layers, viewport_, TFloat64Point(x, y)) != nullptr;
      }
    }
    EXPECT_EQ(is_hit, is_drawn);
    return is_drawn;
  };
  // These anchors all lie outside of the image of 24 by 16, to the right, left, above, and beyond
  // a corner.
  for (const auto& [x, y] : {std::pair(26.f, 8.f), {-2.f, 8.f}, {8.f, -2.f}, {40.f, 20.f}}) {
    text.setAnchorPoint({x, y}, QUENNIC_UNITS_PIXEL, true);
    EXPECT_FALSE(is_seen()) << x << ' ' << y;
  }
  // From here on the box alone decides on the place.
  text.removeAnchorPoint();
  // The box ends at -10 in the bitmap, but the text is longer than its 20 pixels and reaches into
  // the picture. From the box below, which starts at -200, it doesn't.
  text.setBoundingBox({-3, 5}, {-1, 6}, QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_LEFT);
  EXPECT_TRUE(is_seen()) << "its end reaches out of its box";
  text.setBoundingBox({-20, 5}, {-9, 6}, QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_LEFT);
  EXPECT_FALSE(is_seen());
  // The text remains off to the left and the anchor is off to the right, at 400, so only the arrow
  // between them can be seen or hit.
  text.setAnchorPoint({40, 8}, QUENNIC_UNITS_PIXEL, true);
  EXPECT_TRUE(is_seen()) << "its arrow leads across the picture";
}

// So it is where somebody drew an arrow alone, or a text has a single narrow letter.
TEST_F(LayersTest, AnArrowNeedsHardlyAnyText) {
  for (const char* written : {"", "\r", "I"}) {
    bitmap_.Fill(0);
    quennic::DVPSTextObject& text = annotation_.texts.append();
    // For the empty string the text is not set at all, which is a case of its own.
    if (*written) text.setText(written);
    text.setBoundingBox({2, 2}, {8, 4}, QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_LEFT);
    text.setAnchorPoint({20, 3}, QUENNIC_UNITS_PIXEL, true);
    DrawMarks();
    // The box is centered at the height of the anchor, so the arrow runs level at 30 and ends at
    // 200.
    EXPECT_GT(Gray(197, 30), 200) << written;
    annotation_.texts.clear();
  }
}

TEST_F(LayersTest, ShuttersAsLargeAsTheImageHideNothing) {
  // Draws the shutters alone on black. Their value 0x8000 has 16 bits and appears as 0x80 in a
  // gray of 8, which tells a covered pixel from an open one.
  const auto hides = [&](int x, int y) {
    bitmap_.Fill(0);
    // This pointer leads to the shutters inside the state but shares the ownership of the whole
    // state, so they live as long as anybody holds it.
    Draw(MakeShutters({state_, &state_->shutters}));
    return Gray(x, y) == 0x80;
  };
  quennic::Shutters& shutters = state_->shutters;
  shutters.presentation_value = 0x8000;
  // Left, right, upper and lower edge, counted from 1 and inclusive: this is the whole image.
  shutters.setRectShutter({1, kImage.X, 1, kImage.Y});
  for (const auto [x, y] : {TPoint{0, 0}, {239, 159}}) EXPECT_FALSE(hides(x, y));
  // The outline runs through the outermost pixels, which must still be seen in full, up to the
  // corners of the bitmap.
  shutters.setPolyShutterOrigin({1, 1});
  for (const auto& [x, y] : {TPoint{1, 16}, {24, 16}, {24, 1}, {1, 1}})
    shutters.addPolyShutterVertex({x, y});
  for (const auto [x, y] : {TPoint{0, 0}, {239, 159}}) EXPECT_FALSE(hides(x, y));

  // The third column is the first one open, so the two before it cover 0 to 19 in the bitmap.
  shutters.setRectShutter({3, 24, 1, 16});
  EXPECT_TRUE(hides(19, 80));
  EXPECT_FALSE(hides(20, 80));
  // The center is the middle of the tenth column and eighth row, 95, 75 in the bitmap. The radius
  // of 4 reaches to the outer border of the last pixel, 4.5 pixels or 45 away: open at 44, covered
  // at 46.
  shutters.setCircularShutter({10, 8}, 4);
  EXPECT_FALSE(hides(95 + 44, 75));
  EXPECT_TRUE(hides(95 + 46, 75));
}

// An empty rectangle, a radius of zero and a polygon of one point must not cover the whole
// picture, so no shutter is made of them.
TEST_F(LayersTest, ShuttersWithoutASizeHideNothing) {
  quennic::Shutters& shutters = state_->shutters;
  shutters.setRectShutter({0, 0, 0, 0});
  shutters.setCircularShutter({0, 0}, 0);
  shutters.setPolyShutterOrigin({1, 1});
  shutters.addPolyShutterVertex({1, 1});
  EXPECT_TRUE(MakeShutters({state_, &shutters}).empty());
}

TEST_F(LayersTest, FrontEndsDrawWhatWasMeasured) {
  const auto add_line = [&](float y, const char* detail, const char* uid) {
    quennic::DVPSGraphicObject& line = AddFigure(QUENNIC_FIGURE_POLYLINE, {2, y, 12, y});
    line.setGraphicDetail(detail);
    line.setGraphicAnnotationInstanceUID(uid);
  };
  // A plain line is a distance. Halves of a Cobb angle are joined by their common identifier: the
  // lines at 2 and 4 share 1.2, while 1.3 stays alone and is dropped. Each line has its own
  // height, by which the checks below recognize it.
  add_line(1, "", "1.1");
  add_line(2, "ZR_COBBANGLE", "1.2");
  add_line(3, "ZR_COBBANGLE", "1.3");
  add_line(4, "ZR_COBBANGLE", "1.2");
  // This kind holds both lines in its four points and needs no partner.
  AddFigure(QUENNIC_FIGURE_COBB_ANGLE, {1, 5, 2, 5, 1, 6, 2, 6});
  // Leaves the lines to the front end, which gets them from ReadMeasuredLines instead; the layers
  // must then not draw them a second time.
  viewport_.DrawsLines = false;
  DrawMarks();
  EXPECT_TRUE(std::isnan(CenterOfLight(bitmap_).X)) << "none of them is in the picture";

  const MeasuredLines measured = ReadMeasuredLines(*state_, "1.2", 0);
  ASSERT_EQ(measured.Distances.size(), 1u);
  EXPECT_EQ(measured.Distances[0].Pt2, TFloat64Point(12, 1));
  ASSERT_EQ(measured.CobbAngles.size(), 2u) << "one lacks its other half";
  EXPECT_EQ(measured.CobbAngles[0].first.Pt1.Y, 2);
  EXPECT_EQ(measured.CobbAngles[0].second.Pt1.Y, 4);
  EXPECT_EQ(measured.CobbAngles[1].second.Pt2, TFloat64Point(2, 6));

  // Neither this line in display units nor the plumb line is handed over as a distance, so the
  // layers must go on drawing them.
  AddFigure(QUENNIC_FIGURE_POLYLINE, {0.5, 0, 0.5, 1}, QUENNIC_UNITS_DISPLAY);
  add_line(8, "PLUMBLINE", "1.4");
  DrawMarks();
  EXPECT_GT(Gray(120, 20), 100) << "its place depends on the picture";
  // The plumb line was given only up to 120; light at 200 shows that it was prolonged.
  EXPECT_GT(Gray(200, 80), 100) << "goes on to the edge";
  EXPECT_EQ(ReadMeasuredLines(*state_, "1.2", 0).Distances.size(), 1u);
}

// Large images are burnt so, or their marks would hardly be seen.
TEST_F(LayersTest, PointsAndPlumbLinesGrowWithTheOthers) {
  AddFigure(QUENNIC_FIGURE_POINT, {5, 5});
  AddFigure(QUENNIC_FIGURE_POLYLINE, {2, 10, 12, 10}).setGraphicDetail("PLUMBLINE");
  DrawMarks();
  // Spots 6 pixels below the point, 4 below the line and 10 below it near its end. They are dark
  // at the normal size, which also proves that the light found after the second drawing is new.
  EXPECT_EQ(Gray(50, 56), 0);
  EXPECT_EQ(Gray(100, 104), 0);
  EXPECT_EQ(Gray(200, 110), 0);
  viewport_.ZoomFactor = 5;
  DrawMarks();
  EXPECT_GT(Gray(50, 56), 100);
  EXPECT_GT(Gray(100, 104), 100);
  EXPECT_GT(Gray(200, 110), 100) << "its head";
}

TEST_F(LayersTest, APlumbLineHasItsHeadsWhereThereIsRoom) {
  constexpr double kEdge = 237;
  // Looks 3 pixels below the line, where only a head is broad enough to be seen, at a distance
  // counted back from the right edge.
  const auto is_wide = [&](double from_edge, int y) {
    return Gray(static_cast<int>(kEdge - from_edge), y + 3) > 100;
  };
  // The first line has the width of the picture before it; the second starts at 225 and has only
  // 15 pixels left.
  for (const float start : {2.f, 22.5f}) {
    const int y = start < 3 ? 40 : 120;
    AddFigure(QUENNIC_FIGURE_POLYLINE, {start, y / 10.f, start + 0.5f, y / 10.f})
        .setGraphicDetail("PLUMBLINE");
  }
  DrawMarks();
  // On the long line two heads follow each other. The one at the edge is still broad at 8 and over
  // at 10; the next one is broad at 12 and has narrowed at 16, since it points the other way.
  EXPECT_TRUE(is_wide(8, 40));
  EXPECT_FALSE(is_wide(10, 40));
  EXPECT_TRUE(is_wide(12, 40)) << "points back";
  EXPECT_FALSE(is_wide(16, 40));
  EXPECT_GT(Gray(230, 120), 100) << "the other one is short";
  EXPECT_FALSE(is_wide(8, 120));
}

TEST_F(LayersTest, OtherViewersGetAPlumbLineThatEndsAtTheEdgeOfTheImage) {
  viewport_.Measured = std::make_shared<MeasuredImage>(MeasuredImage{.Frame = BlackFrame()});
  // Start, second point, and the end expected in the state. From 2, 10 toward 4, 9 the line climbs
  // one pixel for two across and meets the upper edge at 22, 0. The third one is cut back from 30
  // to the border at 24, and the last has no direction, so it stays a point.
  constexpr std::array<float, 6> kLines[] = {
      {2, 10, 4, 9, 22, 0}, {2, 10, 2, 12, 2, 16}, {20, 8, 30, 8, 24, 8}, {5, 5, 5, 5, 5, 5}};
  for (const auto& [x, y, to_x, to_y, end_x, end_y] : kLines) {
    annotation_.figures.clear();
    quennic::DVPSGraphicObject& line = AddFigure(QUENNIC_FIGURE_POLYLINE, {x, y, to_x, to_y});
    line.setGraphicDetail("PLUMBLINE");
    // Complete must write the new end into the state, as the layers it is called on are gone after
    // the loop.
    for (const auto& layer : ReadGraphicLayers(state_, "1.2", 0)) layer->Complete(viewport_);
    float stored_x = 0, stored_y = 0;
    line.getPoint(1, stored_x, stored_y);
    EXPECT_NEAR(stored_x, end_x, 1e-4);
    EXPECT_NEAR(stored_y, end_y, 1e-4);
  }
}

TEST_F(LayersTest, ARatioStandsBetweenItsLines) {
  // Gives a line of length 20 at height 12 and one of length 10 at height 2. They belong together
  // by their identifier, and 10 / 20 makes the 50% looked for between them.
  for (const float end : {22.f, 12.f}) {
    quennic::DVPSGraphicObject& width =
        AddFigure(QUENNIC_FIGURE_POLYLINE, {2, end - 10, end, end - 10});
    width.setGraphicDetail("ZR_CARDIOTHORACICRATIO");
    width.setGraphicAnnotationInstanceUID("1.5");
  }
  viewport_.Measured = std::make_shared<MeasuredImage>();
  DrawMarks();
  EXPECT_GT(Gray(200, 120), 100);
  EXPECT_GT(Gray(100, 20), 100);
  const auto light = [&](const TRect& place) {
    int sum = 0;
    for (int y = place.Top; y < place.Bottom; ++y) {
      for (int x = place.Left; x < place.Right; ++x) sum += Gray(x, y);
    }
    return sum;
  };
  // A sum of 3000 is about twelve fully white pixels, enough for a short label but no check of
  // what it says.
  EXPECT_GT(light({85, 62, 105, 78}), 3000) << "50%";
  EXPECT_TRUE(ReadMeasuredLines(*state_, "1.2", 0).Distances.empty());
}

// A label stands at a corner of its figure.
TEST_F(LayersTest, FiguresTellWhatTheyMeasure) {
  auto measured = std::make_shared<MeasuredImage>();
  measured->Frame = BlackFrame();
  viewport_.Measured = measured;
  const auto light_in = [&](const TRect& place) {
    int sum = 0;
    for (int y = place.Top; y < place.Bottom; ++y) {
      for (int x = place.Left; x < place.Right; ++x) sum += Gray(x, y);
    }
    return sum;
  };
  quennic::DVPSGraphicObject& circle = AddFigure(QUENNIC_FIGURE_CIRCLE, {4, 4, 6, 4});
  // The circle reaches from 20 to 60 in both directions, so its outline stays out of this place
  // and only a label can light it.
  const TRect beside(64, 64, 160, 130);
  DrawMarks();
  EXPECT_EQ(light_in(beside), 0) << "somebody's drawing, no measurement";
  circle.setGraphicShowAnnotation(true);
  DrawMarks();
  EXPECT_GT(light_in(beside), 20000);

  bitmap_.Fill(0);
  // Three points make an angle. Its corner is at 200, 120, and the arms go up and left, so the
  // place checked below begins just outside of the corner.
  AddFigure(QUENNIC_FIGURE_POLYLINE, {20, 4, 20, 12, 14, 12}).setGraphicShowAnnotation(true);
  DrawMarks();
  EXPECT_GT(light_in({203, 123, 240, 145}), 3000) << "90.0° lies outside of the arms";
}

// One bad place would end all drawing on the picture, and a megabyte of text would take minutes.
TEST_F(LayersTest, NonsenseDoesNotSpoilTheRest) {
  constexpr float kNaN = std::numeric_limits<float>::quiet_NaN(), kFar = 1e30f;
  state_->layers.append();  // has no name
  for (const float bad : {kNaN, kFar, -std::numeric_limits<float>::infinity()}) {
    // Relies on the kinds having consecutive numbers. Each kind gets a broken coordinate among
    // four points, and then a single point, fewer than most shapes need.
    for (int type = QUENNIC_FIGURE_POINT; type <= QUENNIC_FIGURE_COBB_ANGLE; ++type) {
      AddFigure(type, {bad, 1, 2, 3, 4, bad, 5, 6});
      AddFigure(type, {1, 1});
    }
    quennic::DVPSTextObject& text = annotation_.texts.append();
    text.setText("far away");
    text.setAnchorPoint({bad, 1}, QUENNIC_UNITS_PIXEL, true);
  }
  // A million empty lines, ended by a byte that never occurs in UTF-8.
  std::string line_ends(1 << 20, '\n');
  line_ends += "\xFF";
  quennic::DVPSTextObject& long_text = annotation_.texts.append();
  long_text.setText(line_ends.c_str());
  long_text.setAnchorPoint({1, 1}, QUENNIC_UNITS_PIXEL, true);
  for (int i = 0; i < 5000; ++i) AddFigure(QUENNIC_FIGURE_CIRCLE, {3, 3, 3, 3});
  // Comes after all the nonsense and has to appear nevertheless: center at 120, 80 and radius 40,
  // so its outline passes 160, 80.
  AddFigure(QUENNIC_FIGURE_CIRCLE, {12, 8, 16, 8});
  DrawMarks();
  EXPECT_GT(Gray(160, 80), 100);
}

TEST_F(LayersTest, MarksOnALayerThatNobodyDeclaredAreSeen) {
  // The state declares only MARKS, so this name leads to no layer there.
  annotation_.layer = "THEIRS";
  AddFigure(QUENNIC_FIGURE_CIRCLE, {12, 8, 15, 8}).setFilled(true);
  DrawMarks();
  EXPECT_EQ(Gray(120, 80), 255);
}

TEST_F(LayersTest, LabelsOfNeighborsStandApart) {
  viewport_.Measured = std::make_shared<MeasuredImage>(MeasuredImage{.Frame = BlackFrame()});
  std::vector<TFloat64Rect> labels;
  viewport_.Labels = &labels;
  for (const float x : {8, 12}) {
    AddFigure(QUENNIC_FIGURE_CIRCLE, {x, 8, x + 1, 8}).setGraphicShowAnnotation(true);
  }
  DrawMarks();
  ASSERT_EQ(labels.size(), 2u);
  EXPECT_FALSE(RectsIntersect(labels[0], labels[1]));

  const TFloat64Rect neighbor(95, 85, 125, 115);  // whose own label one there would seem to be
  // A rectangle put in beforehand counts as a label already drawn. New ones are appended after it,
  // which makes the first figure's label the second entry.
  labels = {neighbor};
  DrawMarks();
  EXPECT_FALSE(RectsIntersect(labels[1], neighbor));

  annotation_.figures.clear();
  AddFigure(QUENNIC_FIGURE_CIRCLE, {22, 12, 23, 12}).setGraphicShowAnnotation(true);
  // The only corner with room, or all places that touch the figure.
  for (const TFloat64Rect& taken : {TFloat64Rect(180, 60, 205, 85), {150, 100, 205, 140}}) {
    labels = {taken};
    DrawMarks();
    EXPECT_FALSE(RectsIntersect(labels[1], taken));
  }
}

// As somebody measures the inside and the outside of a vessel.
TEST_F(LayersTest, LengthsOfLinesSideBySideCanBeRead) {
  viewport_.Measured = std::make_shared<MeasuredImage>(MeasuredImage{.Frame = BlackFrame()});
  std::vector<TFloat64Rect> labels;
  viewport_.Labels = &labels;
  // Upright lines only 10 pixels apart in the bitmap, less room than a label beside each would
  // need.
  for (const float x : {11, 12, 13}) {
    AddFigure(QUENNIC_FIGURE_POLYLINE, {x, 5, x, 11}).setGraphicShowAnnotation(true);
  }
  // The second region takes the whole picture, so no place is free of it. Even then the labels
  // must keep clear of each other.
  for (const TFloat64Rect& region : {TFloat64Rect(), TFloat64Rect(0, 0, 240, 160)}) {
    labels = {region};  // around them
    DrawMarks();
    ASSERT_EQ(labels.size(), 4u);
    EXPECT_FALSE(RectsIntersect(labels[1], labels[2]));
    EXPECT_FALSE(RectsIntersect(labels[1], labels[3]));
    EXPECT_FALSE(RectsIntersect(labels[2], labels[3]));
  }
}

// As somebody measures a knee: both bones, and the angle between them.
TEST_F(LayersTest, AnglesCanBeReadBesideOtherLabels) {
  viewport_.Measured = std::make_shared<MeasuredImage>(MeasuredImage{.Frame = BlackFrame()});
  std::vector<TFloat64Rect> labels;
  viewport_.Labels = &labels;
  // Each pair shares a place: a line that is also an arm of the angle, then two Cobb angles one
  // pixel apart.
  for (const auto& [type, first, second] :
       {std::tuple(QUENNIC_FIGURE_POLYLINE, std::vector<float>{12, 2, 12, 8},
                   std::vector<float>{12, 2, 12, 8, 18, 8}),
        {QUENNIC_FIGURE_COBB_ANGLE, {8, 4, 16, 5, 8, 12, 16, 11}, {8, 3, 16, 4, 8, 13, 16, 12}}}) {
    annotation_.figures.clear();
    AddFigure(type, first).setGraphicShowAnnotation(true);
    AddFigure(type, second).setGraphicShowAnnotation(true);
    labels.clear();
    DrawMarks();
    ASSERT_EQ(labels.size(), 2u);
    EXPECT_FALSE(RectsIntersect(labels[0], labels[1])) << type;
  }

  // Lines in the viewport are obstacles for labels too. The Cobb angles of the last pass are still
  // there, and this line runs upright right between their ends.
  viewport_.Lines = {{{120, 0}, {120, 160}}};  // through the middle of the body
  labels.clear();
  DrawMarks();
  EXPECT_FALSE(LineIntersectsRect(labels[0], viewport_.Lines[0]));
}

TEST_F(LayersTest, LabelsOfLargeFiguresCanBeRead) {
  viewport_.Measured = std::make_shared<MeasuredImage>(MeasuredImage{.Frame = BlackFrame()});
  std::vector<TFloat64Rect> labels;
  viewport_.Labels = &labels;
  for (const float y : {1, 2}) {
    // Both ellipses reach from 10 to 230 across and nearly from top to bottom, so there is hardly
    // any room outside of them.
    AddFigure(QUENNIC_FIGURE_ELLIPSE, {1, 8, 23, 8, 12, y, 12, 16 - y})
        .setGraphicShowAnnotation(true);
  }
  DrawMarks();
  ASSERT_EQ(labels.size(), 2u);
  const TFloat64Rect beside_texts{0, 40, 240, 120};  // which stand in the corners
  for (const TFloat64Rect& label : labels) EXPECT_TRUE(IsWithin(beside_texts, label));
  EXPECT_FALSE(RectsIntersect(labels[0], labels[1]));
}

TEST_F(LayersTest, MarksAndTheirLayersCanBeHidden) {
  AddFigure(QUENNIC_FIGURE_CIRCLE, {12, 8, 15, 8}).setFilled(true);
  const auto count = [&] { return ReadGraphicLayers(state_, "1.2", 0).size(); };
  // The layers read here are temporary, so the mark is hidden for the next reading only if Hide
  // records it in the state. A layer of another type would make the cast throw and the test fail.
  dynamic_cast<TZRDrawObject&>(*ReadGraphicLayers(state_, "1.2", 0)[0]).Hide();
  EXPECT_EQ(count(), 0u);
  ShowHiddenMarks(*state_);
  EXPECT_EQ(count(), 1u);
  // The layer declared by the fixture; hiding it takes away its marks without touching them.
  state_->layers.at(0)->visible = false;
  EXPECT_EQ(count(), 0u);
}

}  // namespace
}  // namespace station
