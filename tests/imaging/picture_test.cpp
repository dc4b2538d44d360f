/*
 * Drives TZRPicture as a front end would, with pointer events, keys and menu commands, and checks
 * the bitmaps it draws, the presentation state it edits and the calls its owner gets. The fixture
 * ties an image, a state made from it and a picture of both together; tests that need other
 * pixels, tags or frames read images of their own. Marks mostly enter through Add, which makes a
 * step that Undo can take back. The helpers that add or drag a mark draw afterwards, so that the
 * next press meets an up-to-date picture, while some tests leave out that draw on purpose. Undo
 * steps lie in the state, so pictures that share a state share them too.
 */
#include "imaging/picture/picture.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <set>

#include "data/dicomtypes/dicom_errors.h"
#include "dicom/factory.h"
#include "dicomlib/pstate/presentation_state.h"
#include "imaging/picture/mammography.h"
#include "imaging/picture/scout.h"
#include "imaging/pixel_probe.h"
#include "imaging/read_frame.h"
#include "tests/imaging/center_of_light.h"
#include "tests/imaging/image_fixture.h"
#include "tests/imaging/slices.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::Pair;

// Keeps what the picture reports, for tests to count and compare. Repaints and Commands grow until
// a test resets them. Clicked is empty until the first ROIClick and then holds the statistics of
// the latest one.
class Owner : public IZRPictureOwner {
 public:
  void Invalidate() override { ++Repaints; }
  void NotifyCommand(CommandState state, const std::string& caption) override {
    Commands.emplace_back(state, caption);
  }
  void ROIClick(const TROIStats& stats) override { Clicked = stats; }

  int Repaints = 0;
  // In the order of the calls. One finished edit leaves two entries with the same caption, Started
  // and then Completed.
  std::vector<std::pair<CommandState, std::string>> Commands;
  std::optional<TROIStats> Clicked;
};

// 64 by 32 pixels, the brighter the lower, shown ten times as large.
class PictureTest : public ::testing::Test {
 protected:
  // Many tests press (240, 160). That is (24, 16) in the image, the rightmost point of a circle
  // around (20, 16) with a radius of 4.
  static constexpr TPoint kScreen{640, 320};

  // Texts are off so that the pixels which tests read come from the image and its marks. The layer
  // comes first because AddCircle puts its figures into layer 0. The draw gives the picture its
  // size before any pointer event arrives.
  PictureTest() {
    picture_.Show.DrawTexts = false;
    Attribute().AddGraphicLayer("MARKS", "");
    picture_.Draw(kScreen);
  }

  // Saves the fixture and reads it back through ReadDicomObject, so the image is built from a file
  // like any other. Two or more windows in the fixture give an image of as many frames.
  static std::shared_ptr<TZRDicomImage> ReadImage(const ImageFixture& fixture) {
    const TempFolder folder;
    const std::string path = folder.Path() / "image.dcm";
    fixture.Save(path);
    auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(path));
    // All images read here get the same study and series. Tests that put two of them into one
    // state must therefore give the second a SOP instance UID of its own.
    image->ImageAttribute.SetTagStr({0x0020, 0x000D}, "1.2");
    image->ImageAttribute.SetTagStr({0x0020, 0x000E}, "1.2.1");
    return image;
  }

  // Const, but it hands out the state for writing, as constness doesn't reach through the shared
  // pointer.
  TZRPSAttribute& Attribute() const { return state_->PSAttribute; }

  // Reaches four pixels to each side.
  void AddCircle(float x, float y) {
    // A circle is stored as its center and one point on its edge. Here the second point lies 4 to
    // the right, so the radius is 4 in the image and 40 on the screen.
    auto circle = std::make_unique<quennic::DVPSGraphicObject>();
    const float points[] = {x, y, x + 4, y};
    circle->setData(2, points, QUENNIC_UNITS_PIXEL);
    circle->setGraphicType(QUENNIC_FIGURE_CIRCLE);
    // The lambda gives the circle away, so it can add it only once.
    picture_.Add("Circle", [&](TZRPSAttribute& attribute) {
      attribute.AddGraphicObject(0, std::move(circle));
    });
    // Add leaves the new figure selected. The lines below undo that and empty the list of
    // commands, so that a test starts with nothing selected and sees only the commands that it
    // causes itself.
    EXPECT_EQ(picture_.SelectedLayers().size(), 1u);
    picture_.DeselectAll();
    picture_.Draw(kScreen);
    owner_.Commands.clear();
  }

  // Of all circles, in whole pixels.
  std::vector<std::pair<int, int>> Centers() const {
    // Point 0 of a circle is its center. The order is that of the annotations and their figures in
    // the state, so a comparison with ElementsAre also finds figures that have changed places.
    // Rounding absorbs the small errors of going from the screen to the image and back.
    std::vector<std::pair<int, int>> centers;
    for (const auto& annotation : Attribute().State()->annotations) {
      for (const auto& figure : annotation.figures) {
        float x = 0, y = 0;
        figure.getPoint(0, x, y);
        centers.emplace_back(std::lrint(x), std::lrint(y));
      }
    }
    return centers;
  }

  // Presses at the start, moves in three steps, releases at the end and draws after each move.
  // From (240, 160) to (340, 110) the moves arrive at (270, 145), (310, 125) and (340, 110). The
  // left button is used unless the event names another, and its other fields, such as Control,
  // stay as given. The result is the cursor of the last move.
  Cursor Drag(TFloat64Point from, TFloat64Point to, PointerEvent event = {}) {
    if (event.Button == MouseButton::None) event.Button = MouseButton::Left;
    event.At = from;
    picture_.MouseDown(event);
    Cursor cursor{};
    for (const double way : {0.3, 0.7, 1.0}) {
      event.At = from + (to - from) * way;
      cursor = picture_.MouseMove(event);
      picture_.Draw(kScreen);
    }
    picture_.MouseUp(event);
    picture_.Draw(kScreen);
    return cursor;
  }
  // A press and a release at one place, with no move between them. Nothing is drawn here, so a
  // test that reads pixels afterwards has to draw first.
  void Click(TFloat64Point at, PointerEvent event = {}) {
    event.Button = MouseButton::Left;
    event.At = at;
    picture_.MouseDown(event);
    picture_.MouseUp(event);
  }

  // The order of these four members matters. The state is made from the image, and the picture
  // from the owner, the image and the state. As members are destroyed in reverse order, the
  // picture goes first, while its owner still exists.
  Owner owner_;
  // Stored values rise from 0 in the first pixel to 4095 in the last, and this window covers them
  // all. So gray grows evenly from black at the top to white at the bottom.
  const std::shared_ptr<TZRDicomImage> image_ = ReadImage({.windows = {{2048, 4096}}});
  const std::shared_ptr<TZRDicomPS> state_ = TZRDicomPS::CreateFromImage(*image_);
  TZRPicture picture_{&owner_, image_, 0, state_};
};

TEST_F(PictureTest, AFigureGoesWithTheMouseAndComesBack) {
  AddCircle(20, 16);
  EXPECT_EQ(picture_.MouseMove({.At = {240, 160}}), Cursor::SizeAll);
  EXPECT_EQ(picture_.MouseMove({.At = {500, 40}}), Cursor::Default);
  const int repaints = owner_.Repaints;
  // 100 to the right and 50 up on the screen are 10 columns and 5 rows, so the center goes from
  // (20, 16) to (30, 11).
  EXPECT_EQ(Drag({240, 160}, {340, 110}), Cursor::SizeAll);
  EXPECT_THAT(Centers(), ElementsAre(Pair(30, 11)));
  // The circle is still selected and now fills the box from (260, 70) to (340, 150). Its lower
  // right corner offers to resize it, while 10 pixels further out there is nothing to take hold
  // of.
  EXPECT_EQ(picture_.MouseMove({.At = {340, 150}}), Cursor::SizeNWSE);
  EXPECT_EQ(picture_.MouseMove({.At = {350, 160}}), Cursor::Default) << "a drag would do nothing";
  // At least one repaint for each of the three moves.
  EXPECT_GE(owner_.Repaints, repaints + 3);
  EXPECT_THAT(owner_.Commands, ElementsAre(Pair(CommandState::Started, "Move Layer"),
                                           Pair(CommandState::Completed, "Move Layer")));

  // All moves of one drag are a single step. One undo brings the circle back to its first place,
  // and after one redo there is nothing left to redo.
  EXPECT_TRUE(picture_.KeyDown(Key::Z, /*control=*/true));
  EXPECT_THAT(Centers(), ElementsAre(Pair(20, 16)));
  EXPECT_TRUE(picture_.Redo());
  EXPECT_THAT(Centers(), ElementsAre(Pair(30, 11)));
  EXPECT_FALSE(picture_.Redo());
}

TEST_F(PictureTest, SeveralAreMovedAndDeletedTogether) {
  // The circles are 15 apart and reach 4 to each side, so each outline can be hit alone. On the
  // screen their rightmost points are at 140, 290, 440 and 590.
  for (const float x : {10, 25, 40, 55}) AddCircle(x, 16);
  Click({140, 160});
  Click({440, 160}, {.Control = true});
  EXPECT_EQ(picture_.SelectedLayers().size(), 2u);
  // The upper right corner of the third circle's own box, which goes from (360, 120) to (440,
  // 200). If that circle were selected alone, a press here would resize it; with two selected, it
  // moves both.
  EXPECT_EQ(picture_.MouseMove({.At = {440, 120}}), Cursor::SizeAll) << "no corner to pull";
  // 50 down are 5 rows, from 16 to 21. Only the first and the third circle go along.
  Drag({140, 160}, {140, 210});
  EXPECT_THAT(Centers(), ElementsAre(Pair(10, 21), Pair(25, 16), Pair(40, 21), Pair(55, 16)));
  EXPECT_EQ(picture_.MenuItems().size(), 1u);
  EXPECT_TRUE(picture_.KeyDown(Key::Delete, /*control=*/false));
  picture_.Draw(kScreen);
  EXPECT_THAT(Centers(), ElementsAre(Pair(25, 16), Pair(55, 16)));
  EXPECT_TRUE(picture_.SelectedLayers().empty());
  EXPECT_EQ(owner_.Commands.back(),
            std::pair(CommandState::Completed, std::string("Delete Layer")));

  Click({290, 160});
  Click({590, 160});
  EXPECT_EQ(picture_.SelectedLayers().size(), 1u) << "a plain click selects alone";
  // No figure is near (10, 10), so this press only empties the selection.
  Click({10, 10});
  EXPECT_TRUE(picture_.SelectedLayers().empty());
}

TEST_F(PictureTest, FiguresMoveToAnotherGraphicLayer) {
  Attribute().AddGraphicLayer("OTHER", "");
  AddCircle(10, 16);
  AddCircle(40, 16);
  // The rightmost point of the second circle, so that only this one is selected and changes its
  // layer.
  Click({440, 160});
  EXPECT_TRUE(picture_.AllInGraphicLayer("MARKS"));
  picture_.MoveToGraphicLayer("OTHER");
  picture_.Draw(kScreen);
  // Selects the circle again, so that the check holds whether or not the move kept the selection.
  Click({440, 160});
  EXPECT_TRUE(picture_.AllInGraphicLayer("OTHER"));
  // Shift adds the first circle, which is still in MARKS, so the selected figures no longer share
  // one layer.
  Click({140, 160}, {.Shift = true});
  EXPECT_FALSE(picture_.AllInGraphicLayer("OTHER"));
}

// Before the picture is drawn again, the user may press the next key.
TEST_F(PictureTest, WhatIsHiddenStaysSoWhenTheUserGoesBack) {
  AddCircle(20, 16);
  // InvertImage makes a step and Undo takes it back at once, so the state is restored with no draw
  // in between. A hidden figure must stay hidden through this. QueryGraphicObject gives null for a
  // figure that isn't shown.
  const auto is_seen_later = [&] {
    Attribute().InvertImage();
    EXPECT_TRUE(picture_.Undo());
    return picture_.QueryGraphicObject(0, 0) != nullptr;
  };
  Click({240, 160});
  // A second picture of the same image and state. What the first one hides must be hidden here as
  // well.
  TZRPicture beside(&owner_, image_, 0, state_);
  EXPECT_TRUE(beside.QueryGraphicObject(0, 0));
  picture_.HideSelected();
  EXPECT_FALSE(beside.QueryGraphicObject(0, 0));
  EXPECT_FALSE(is_seen_later());
  picture_.ShowHidden();
  EXPECT_TRUE(is_seen_later());
  // Now the layer is hidden and not the figure itself. The undo takes back only the inversion, so
  // the layer has to stay hidden.
  Attribute().SetGraphicLayerVisible(0, false);
  EXPECT_FALSE(is_seen_later());
}

TEST_F(PictureTest, NothingIsDoneToWhatIsNoLongerSeen) {
  AddCircle(20, 16);
  AddCircle(40, 16);
  // 40 down are 4 rows, so the first circle comes to (20, 20) and stays selected.
  Drag({240, 160}, {240, 200});
  ASSERT_TRUE(picture_.Undo());
  // The undo has put the circle back, but nothing has been drawn since. Delete must not remove
  // anything here and must not make a step either, as the redo below still has to find the move.
  picture_.KeyDown(Key::Delete, /*control=*/false);
  EXPECT_THAT(Centers(), ElementsAre(Pair(20, 16), Pair(40, 16)));
  EXPECT_TRUE(picture_.Redo()) << "what was undone can be done again";
  EXPECT_THAT(Centers(), ElementsAre(Pair(20, 20), Pair(40, 16)));

  picture_.Draw(kScreen);
  Click({440, 160});
  // While user marks aren't drawn, Delete reports that it did nothing, but the selection survives
  // and is there again when they are shown.
  picture_.Show.DrawUserAnnotation = false;
  EXPECT_FALSE(picture_.KeyDown(Key::Delete, /*control=*/false)) << "as long as it is hidden";
  picture_.Show.DrawUserAnnotation = true;
  EXPECT_EQ(picture_.SelectedLayers().size(), 1u);
  picture_.Show.DrawUserAnnotation = false;
  // A press on an empty place empties the selection even while the marks are hidden.
  Click({10, 10});
  picture_.Show.DrawUserAnnotation = true;
  EXPECT_TRUE(picture_.SelectedLayers().empty());

  PointerEvent event{.At = {440, 160}, .Button = MouseButton::Left};
  picture_.MouseDown(event);
  event.At = {440, 200};
  picture_.MouseMove(event);
  // The marks vanish between the last move and the release. The release must still finish the drag
  // as a step, so that Undo brings the second circle from row 20 back to row 16 and leaves the
  // first one where it is.
  picture_.Show.DrawUserAnnotation = false;
  picture_.MouseUp(event);
  picture_.Show.DrawUserAnnotation = true;
  EXPECT_TRUE(picture_.Undo()) << "hidden while it was dragged";
  EXPECT_THAT(Centers(), ElementsAre(Pair(20, 20), Pair(40, 16)));

  const auto film = ReadImage({.windows = {{3000, 2000}, {1000, 2000}}});
  // No state is passed, so the picture brings its own, which has no MARKS layer. That is why the
  // edit below adds the layer before the circle.
  TZRPicture picture{&owner_, film, 0};
  picture.Draw(kScreen);
  picture.Add("Circle", [](TZRPSAttribute& attribute) {
    attribute.AddGraphicLayer("MARKS", "");
    auto circle = std::make_unique<quennic::DVPSGraphicObject>();
    const float points[] = {20, 4, 24, 4};
    circle->setData(2, points, QUENNIC_UNITS_PIXEL);
    circle->setGraphicType(QUENNIC_FIGURE_CIRCLE);
    attribute.AddGraphicObject(0, std::move(circle));
  });
  EXPECT_EQ(picture.SelectedLayers().size(), 1u);
  // The circle was added on frame 0. On frame 1, Delete and the menu must not reach it, though it
  // was the selected figure a moment ago.
  picture.SetFrame(1);
  EXPECT_FALSE(picture.KeyDown(Key::Delete, /*control=*/false)) << "it is on the other frame";
  EXPECT_TRUE(picture.MenuItems().empty());
}

// An undo in the middle of a drag would leave half of it.
TEST_F(PictureTest, APressedButtonKeepsWhatIsThere) {
  // No figure lies here, so the drag changes the window. It leaves one step behind, which Undo
  // could take back.
  Drag({100, 100}, {150, 100});
  const double width = Attribute().VOIWindow()->Width;
  // The button is down but the mouse hasn't moved. Undo refuses for that time and the width stays;
  // after the release the same call succeeds.
  picture_.MouseDown({.At = {100, 100}, .Button = MouseButton::Left});
  EXPECT_FALSE(picture_.Undo());
  picture_.MouseUp({});
  EXPECT_EQ(Attribute().VOIWindow()->Width, width);
  EXPECT_TRUE(picture_.Undo());
  EXPECT_NE(Attribute().VOIWindow()->Width, width);
}

// As while a front end draws.
TEST_F(PictureTest, MarksThatCannotBeHitCanBeOnceAllIsDeselected) {
  AddCircle(20, 16);
  picture_.Show.HitMode = hmDisabled;
  picture_.Invalidate();
  picture_.Draw(kScreen);
  // Presses on the circle's outline, where a hit would select it, and tells how many figures are
  // selected afterwards.
  const auto press = [&] {
    picture_.MouseDown({.At = {240, 160}, .Button = MouseButton::Left});
    picture_.MouseUp({});
    return picture_.SelectedLayers().size();
  };
  EXPECT_EQ(press(), 0u);
  EXPECT_EQ(press(), 0u) << "a press elsewhere deselects, too, but leaves that";
  // DeselectAll also ends the state in which marks can't be hit, which the presses above have left
  // in place.
  picture_.DeselectAll();
  EXPECT_EQ(press(), 1u);
}

TEST_F(PictureTest, KeysEndADrag) {
  AddCircle(20, 16);
  // Moves the circle 40 down, presses the key while the button is held, and then moves on by 60 to
  // the right. The second move must do nothing, because the key has already ended the drag.
  const auto drag = [&](Key key) {
    owner_.Commands.clear();
    picture_.Draw(kScreen);
    picture_.MouseDown({.At = {240, 160}, .Button = MouseButton::Left});
    picture_.MouseMove({.At = {240, 200}, .Button = MouseButton::Left});
    picture_.KeyDown(key, /*control=*/false);
    picture_.MouseMove({.At = {300, 200}, .Button = MouseButton::Left});
    picture_.MouseUp({});
  };
  // Escape keeps the way made so far. The circle is 4 rows lower, at (20, 20), and neither back at
  // row 16 nor 6 columns further to the right.
  drag(Key::Escape);
  EXPECT_THAT(Centers(), ElementsAre(Pair(20, 20)));
  // The middle of the circle in its new place, so a drag that the right button could start would
  // move it.
  picture_.MouseDown({.At = {200, 200}, .Button = MouseButton::Right});
  picture_.MouseMove({.At = {300, 100}, .Button = MouseButton::Right});
  picture_.MouseUp({});
  EXPECT_THAT(Centers(), ElementsAre(Pair(20, 20))) << "the right button drags nothing";
  picture_.DeselectAll();
  EXPECT_TRUE(picture_.Undo());

  picture_.Draw(kScreen);
  picture_.MouseDown({.At = {240, 160}, .Button = MouseButton::Left});
  // This move says that no button is down, so the release went elsewhere. The drag ends here and
  // the circle doesn't follow to the new place.
  picture_.MouseMove({.At = {300, 100}});
  EXPECT_THAT(Centers(), ElementsAre(Pair(20, 16))) << "released where nobody saw it";
  picture_.DeselectAll();

  drag(Key::Delete);
  EXPECT_TRUE(Centers().empty());
  // Delete first completes the running move as a step of its own and then removes the circle,
  // which makes two pairs of commands.
  EXPECT_THAT(owner_.Commands, ElementsAre(Pair(CommandState::Started, "Move Layer"),
                                           Pair(CommandState::Completed, "Move Layer"),
                                           Pair(CommandState::Started, "Delete Layer"),
                                           Pair(CommandState::Completed, "Delete Layer")));

  // Keys of the front end may add something.
  owner_.Commands.clear();
  picture_.MouseDown({.At = {100, 100}, .Button = MouseButton::Left});
  picture_.MouseMove({.At = {100, 140}, .Button = MouseButton::Left});
  // The drag on an empty place has begun a window change. Add has to complete it before it starts
  // its own edit, or the two would be mixed in one step. This gives four entries, of which the
  // second closes the window change.
  picture_.Add("Length", [](TZRPSAttribute& state) {
    state.AddFigure(0, {.Points = {{10, 16}, {30, 16}}});
  });
  ASSERT_EQ(owner_.Commands.size(), 4u);
  EXPECT_EQ(owner_.Commands[1], std::pair(CommandState::Completed, std::string("Window Level")));
}

// Also beside the frame that the image filled before.
TEST_F(PictureTest, AnEnlargedImageFillsTheWindow) {
  constexpr int kSide = 256;
  // Every pixel has the value 4000, so a black pixel in a corner of the window means that the
  // image doesn't reach it.
  std::vector<std::uint16_t> white(kSide * kSide, 4000);
  DCMSetImagePixel(image_->Handle(), 1, 1, "MONOCHROME2", kSide, kSide, 16, 12, 11, 0, 1, 0,
                   white.data(), white.size() * 2, nullptr, 75, 30, false);
  // Writing the image to bytes and reading it again gives an object built from the new pixels,
  // with nothing left of the fixture's 64 by 32.
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(image_->ToBytes()));
  // A square, a wide and a tall window. The square image leaves bars beside it in the last two,
  // and these must be filled once it is enlarged.
  for (const TPoint size : {TPoint{640, 640}, {900, 300}, {300, 700}}) {
    for (const auto& [angle, alignment] :
         {std::pair(0, plCenter), {90, plCenter}, {180, plLeftJustify}}) {
      const auto state = TZRDicomPS::CreateFromImage(*image);
      TZRPicture picture{&owner_, image, 0, state};
      picture.Show.DrawTexts = false;
      picture.Show.Alignment = alignment;
      state->PSAttribute.SetRotationAngle(angle);
      picture.Draw(size);
      // Asked anew at each call, since the drags change it.
      const auto area = [&] { return state->PSAttribute.DisplayedAreaInfo().DisplayedArea; };
      const TFloat64Rect whole = area();
      const TFloat64Point middle =
          (picture.DestImageRect().TopLeft() + picture.DestImageRect().BottomRight()) * 0.5;
      // Presses where the middle of the image was when it was first drawn, not where it is by now.
      // Each drag is one move, so a drag by the opposite way can cancel it.
      const auto drag = [&](MouseTool tool, TFloat64Point way) {
        picture.Show.Tool = tool;
        picture.MouseDown({.At = middle, .Button = MouseButton::Left});
        picture.MouseMove({.At = middle + way, .Button = MouseButton::Left});
        picture.MouseUp({.At = middle + way});
        picture.Draw(size);
      };
      drag(MouseTool::Zoom, {0, -300});
      drag(MouseTool::Pan, {20, 20});
      // The image is enlarged and moved by 20 each way, and still has to cover all four corners.
      for (const int x : {0, size.X - 1}) {
        for (const int y : {0, size.Y - 1}) {
          EXPECT_GT(picture.Draw(size).Pixel(x, y) & 0xFF, 0u)
              << size.X << " turned by " << angle << " at " << x << " " << y;
        }
      }
      // Back in reverse order: first the pan, while the scale is the one it was made in, then the
      // zoom. The displayed area must equal the one at the start.
      drag(MouseTool::Pan, {-20, -20});
      drag(MouseTool::Zoom, {0, 300});
      EXPECT_EQ(area(), whole) << size.X << " turned by " << angle;
    }
  }
}

// Further on the whole image would be there again.
TEST_F(PictureTest, ZoomingEndsAtAFewPixels) {
  picture_.Show.Tool = MouseTool::Zoom;
  // Both drags end far above the window, 660 and 3160 pixels up, and the second one starts from
  // what the first has already enlarged.
  for (const double to : {-500, -3000}) {
    Drag({320, 160}, {320, to});
    const TFloat64Rect area = Attribute().DisplayedAreaInfo().DisplayedArea;
    // At most 10 of the 32 rows are left. Columns run from 0 to 63, so the two edges add up to 63
    // as long as the area stays centered at 31.5, where the press was.
    EXPECT_LE(area.Bottom - area.Top, 10);
    EXPECT_NEAR(area.Left + area.Right, 63, 3);
  }
}

TEST_F(PictureTest, AnAreaOfAnySizeIsDrawn) {
  // A window without height gives an empty bitmap and no error.
  EXPECT_EQ(picture_.Draw({640, 0}).Width(), 0) << "no room";
  for (const int angle : {0, 90, 33}) {
    TZRPSDisplayedAreaInfo info = Attribute().DisplayedAreaInfo();
    // The area is 4e9 pixels wide, which is more than a 32-bit integer can count, so its size must
    // not be computed in one. The whole image shrinks to far less than one pixel, and (10, 10) has
    // to be black at right angles as well as at 33 degrees.
    info.DisplayedArea = {-2e9, -2e9, 2e9, 2e9};
    info.RotationAngle = angle;
    Attribute().SetDisplayedAreaInfo(info);
    EXPECT_EQ(picture_.Draw(kScreen).Pixel(10, 10) & 0xFFFFFF, 0u) << angle;
  }
}

// Two images side by side, with one state for both.
TEST_F(PictureTest, TwoPicturesShareAState) {
  const auto second = ReadImage({.windows = {{2048, 4096}}});
  // References name an image by its SOP instance UID. With the same UID the state would take both
  // images for one.
  second->SeriesObjectAttribute.SetSOPInstanceUID("1.2.1.2");
  Attribute().AddNewImageReference(*second, 0);
  Owner other_owner;
  TZRPicture other{&other_owner, second, 0, state_};
  other.Show.DrawTexts = false;
  AddCircle(20, 16);
  other.Draw(kScreen);

  // The state answers for the image that is attached to it, so this attaches the wanted one first.
  // It stays attached afterwards.
  const auto window_of = [&](const std::shared_ptr<TZRDicomImage>& image) {
    Attribute().AttachImage(image, 0);
    return Attribute().VOIWindow().value().Width;
  };
  const double width = window_of(second);
  picture_.MouseDown({.At = {500, 100}, .Button = MouseButton::Left});
  // The second picture draws between the moves and so works on the shared state in the middle of
  // the drag. The drag must still change the window of the first image alone.
  for (const double x : {520, 540, 560}) {
    picture_.MouseMove({.At = {x, 100}, .Button = MouseButton::Left});
    other.Draw(kScreen);
  }
  picture_.MouseUp({});
  EXPECT_EQ(window_of(second), width);
  EXPECT_NE(window_of(image_), width);

  picture_.Draw(kScreen);
  Click({240, 160});
  EXPECT_EQ(picture_.SelectedLayers().size(), 1u);
  other.MouseDown({.At = {240, 160}, .Button = MouseButton::Left});
  EXPECT_TRUE(other.SelectedLayers().empty()) << "it is the other image's";
  other.MouseUp({});
  picture_.KeyDown(Key::Delete, false);
  EXPECT_TRUE(Centers().empty());
  // Steps are kept in the state, so the other picture's Undo brings back the circle that was
  // deleted in the first one.
  EXPECT_TRUE(other.Undo());
  EXPECT_THAT(Centers(), ElementsAre(Pair(20, 16)));
  EXPECT_TRUE(other.Undo());
  EXPECT_TRUE(other.Undo()) << "of the window";
  EXPECT_EQ(window_of(image_), width);

  const auto turn_of = [&](const std::shared_ptr<TZRDicomImage>& image) {
    Attribute().AttachImage(image, 0);
    return Attribute().DisplayedAreaInfo().RotationAngle;
  };
  picture_.Draw(kScreen);
  other.Draw(kScreen);
  // DicomPS() gives the state set to this picture's own image, even though the other picture was
  // the last to draw. The turn must therefore reach image_ and leave the second image at 0.
  picture_.DicomPS()->PSAttribute.SetRotationAngle(90);
  EXPECT_EQ(turn_of(second), 0) << "drawn last";
  EXPECT_EQ(turn_of(image_), 90);
  EXPECT_TRUE(picture_.Undo());

  // With this set, one drag gives the new window to both images of the state.
  Attribute().ImageSelectedAll = true;
  Drag({500, 100}, {560, 100});
  EXPECT_NE(window_of(image_), width);
  EXPECT_EQ(window_of(second), window_of(image_));
}

TEST_F(PictureTest, AnImageThatIsNamedLaterShowsWhatIsMeantForAll) {
  // Goes straight into the state, for all images that it refers to. The second image isn't among
  // them yet, so the other picture must not show the figure.
  Attribute().AddFigure(0, {QUENNIC_FIGURE_CIRCLE, {{20, 16}, {24, 16}}}, QUENNIC_ALL_IMAGES);
  const auto second = ReadImage({.windows = {{2048, 4096}}});
  second->SeriesObjectAttribute.SetSOPInstanceUID("1.2.1.2");
  Owner other_owner;
  TZRPicture other{&other_owner, second, 0, state_};
  other.Draw(kScreen);
  EXPECT_FALSE(other.QueryGraphicObject(0, 0));
  // Reset after the first draw, so that the count below comes from what follows.
  other_owner.Repaints = 0;
  // The draw finds the new figure in the state and selects it, though it didn't come through Add.
  picture_.Draw(kScreen);
  EXPECT_EQ(picture_.SelectedLayers().size(), 1u);
  // Naming the second image in the state makes the other picture repaint and show the figure.
  Attribute().AddNewImageReference(*second, 0);
  EXPECT_GT(other_owner.Repaints, 0);
  EXPECT_TRUE(other.QueryGraphicObject(0, 0));
  EXPECT_EQ(picture_.SelectedLayers().size(), 1u) << "the user may be dragging it";
}

TEST_F(PictureTest, AMenuServesTheFigureUnderIt) {
  AddCircle(20, 16);
  EXPECT_TRUE(picture_.MenuItems().empty());
  // A right press selects the figure under it, and the menu is made for the selection. Before the
  // press nothing was selected and the menu was empty.
  picture_.MouseDown({.At = {240, 160}, .Button = MouseButton::Right});
  std::vector<MenuCommand> commands;
  for (const MenuItem& item : picture_.MenuItems()) commands.push_back(item.Command);
  EXPECT_THAT(commands, testing::IsSupersetOf(
                            {MenuCommand::Fill, MenuCommand::ShowHistogram, MenuCommand::Delete}));
  picture_.Choose(MenuCommand::ShowHistogram);
  ASSERT_TRUE(owner_.Clicked);
  // Values rise by about 2 a pixel and so by 128 a row. A mean taken around 15.5 rows down is near
  // 1984.
  EXPECT_NEAR(owner_.Clicked->Mean, 15.5 * 128, 70);
  picture_.Choose(MenuCommand::Fill);
  // The middle of the circle. Filled, it is nearly white; after the undo the middling gray of the
  // image is back.
  EXPECT_GT(picture_.Draw(kScreen).Pixel(200, 160) & 0xFF, 250u);
  EXPECT_EQ(owner_.Commands.back(), std::pair(CommandState::Completed, std::string("Fill Color")));
  EXPECT_TRUE(picture_.Undo());
  EXPECT_LT(picture_.Draw(kScreen).Pixel(200, 160) & 0xFF, 250u);

  picture_.Add("Text", [](TZRPSAttribute& state) {
    state.AddText(0, {.Text = "Old", .Box = TFloat64Rect(40, 10, 50, 12)});
  });
  // Add has selected the new text, so the command goes to it and not to the circle.
  picture_.Choose(MenuCommand::EditText, "New");
  EXPECT_EQ(Attribute().PeekRevision(0), "Edit Text") << "what an undo is called";
}

TEST_F(PictureTest, TheMouseChangesWindowAndArea) {
  const auto window = [&] { return Attribute().VOIWindow().value(); };
  const auto area = [&] { return Attribute().DisplayedAreaInfo().DisplayedArea; };
  const double width = window().Width, center = window().Center;
  // A sideways drag changes the width only, and an upward one the center only. The undo in between
  // lets both start from the same window.
  Drag({100, 100}, {110, 100});
  EXPECT_LT(window().Width, width) << "to the right is more contrast";
  EXPECT_DOUBLE_EQ(window().Center, center);
  picture_.Undo();
  Drag({100, 100}, {100, 90});
  EXPECT_EQ(window().Width, width);
  EXPECT_LT(window().Center, center) << "up is brighter";

  const TFloat64Rect whole = area();
  // 100 to the left and 50 down are 10 columns and 5 rows. The image follows the mouse, so the
  // area that is shown goes the other way: 10 to the right and 5 up. The middle button does this
  // without another tool being chosen.
  Drag({300, 100}, {200, 150}, {.Button = MouseButton::Middle});
  EXPECT_EQ(area(),
            TFloat64Rect(whole.Left + 10, whole.Top - 5, whole.Right + 10, whole.Bottom - 5));
  EXPECT_TRUE(picture_.Undo());
  EXPECT_EQ(area(), whole);

  picture_.Show.Tool = MouseTool::Zoom;
  // 100 pixels up show half as many columns. The press was in the middle of the width, so the area
  // stays centered at 31.5.
  Drag({320, 200}, {320, 100});
  EXPECT_NEAR(area().Right - area().Left, (whole.Right - whole.Left) / 2, 1);
  EXPECT_NEAR((area().Right + area().Left) / 2, 31.5, 1) << "around the place of the press";
  EXPECT_EQ(owner_.Commands.back(), std::pair(CommandState::Completed, std::string("Zoom")));
}

TEST_F(PictureTest, TheMouseFollowsValuesBetweenZeroAndOne) {
  // The slope turns 0 to 4095 into 0 to just under 1. A drag must change the window in fractions
  // here, as one whole unit is already more than the entire range.
  const auto map = ReadImage({.slope = 1 / 4096.0, .windows = {{0.5, 0.25}}});
  const auto state = TZRDicomPS::CreateFromImage(*map);
  // A picture can do without an owner, and the drag below has to work without one.
  TZRPicture picture(nullptr, map, 0, state);
  picture.Draw(kScreen);
  picture.MouseDown({.At = {100, 100}, .Button = MouseButton::Left});
  picture.MouseMove({.At = {100, 90}, .Button = MouseButton::Left});
  picture.MouseUp({.At = {100, 90}});
  EXPECT_EQ(state->PSAttribute.VOIWindow()->Width, 0.25);
  EXPECT_LT(state->PSAttribute.VOIWindow()->Center, 0.5);
}

TEST_F(PictureTest, TheMouseAlsoChangesTheWindowOfASliceWithLittleUptake) {
  // The values end at 409.5, while the window is 10000 wide. 100 pixels must take more than 1000
  // off the width, which is more than twice the whole range of values.
  const auto slice = ReadImage(
      {.sop_class = "1.2.840.10008.5.1.4.1.1.128", .slope = 0.1, .windows = {{5000, 10000}}});
  const auto state = TZRDicomPS::CreateFromImage(*slice);
  TZRPicture picture(nullptr, slice, 0, state);
  picture.Draw(kScreen);
  picture.MouseDown({.At = {100, 100}, .Button = MouseButton::Left});
  picture.MouseMove({.At = {200, 100}, .Button = MouseButton::Left});
  picture.MouseUp({.At = {200, 100}});
  EXPECT_LT(state->PSAttribute.VOIWindow()->Width, 9000);
  const auto frame = ReadImageFrame(*slice, 0);
  const auto facts = DescribePixels(*slice, *frame, 0, DefaultPresentation(*slice, 0));
  EXPECT_GT(facts.ImageSensitivityFactor, 0.4) << "by which front ends change it themselves";
}

// The second frame is brighter, and only the first one has a mark.
TEST_F(PictureTest, AFilmGoesOnWithoutANewPicture) {
  // The first window goes from 2000 to 4000 and the second from 0 to 2000. A value of 2100, for
  // instance, is almost black in the one and white in the other.
  const auto film = ReadImage({.windows = {{3000, 2000}, {1000, 2000}}});
  const auto state = TZRDicomPS::CreateFromImage(*film);
  TZRPicture picture{&owner_, film, 0, state};
  picture.Show.DrawTexts = false;
  picture.Add("Circle", [](TZRPSAttribute& attribute) {
    attribute.AddGraphicLayer("MARKS", "");
    auto circle = std::make_unique<quennic::DVPSGraphicObject>();
    const float points[] = {20, 4, 24, 4};
    circle->setData(2, points, QUENNIC_UNITS_PIXEL);
    circle->setGraphicType(QUENNIC_FIGURE_CIRCLE);
    circle->setFilled(true);
    attribute.AddGraphicObject(0, std::move(circle));
  });
  picture.DeselectAll();
  // (200, 40) is the middle of the filled circle around (20, 4); the other place is well away from
  // it.
  constexpr TPoint kInMark{200, 40}, kMiddle{320, 160};
  const auto gray = [&](TPoint at) { return picture.Draw(kScreen).Pixel(at.X, at.Y) & 0xFF; };
  const std::uint32_t first = gray(kMiddle);
  EXPECT_EQ(gray(kInMark), 255u);

  picture.SetFrame(1);
  EXPECT_EQ(picture.Frame(), 1);
  EXPECT_GT(gray(kMiddle), first + 50);
  EXPECT_LT(gray(kInMark), 100u);
  // There are only two frames. The call must fail before it changes anything, so that frame 1 is
  // still the one that is drawn.
  EXPECT_THROW(picture.SetFrame(7), std::exception);
  EXPECT_GT(gray(kMiddle), first + 50) << "stays where it is";

  picture.SetFrame(0);
  EXPECT_EQ(gray(kMiddle), first);
  EXPECT_EQ(gray(kInMark), 255u);
  // Steps outlast a change of frame. The circle was added before two such changes, and one undo
  // still removes it.
  EXPECT_TRUE(picture.Undo()) << "of what was done before";
  EXPECT_LT(gray(kInMark), 100u);
}

// Though nobody has seen that frame yet.
TEST_F(PictureTest, AFigureMeasuresTheFrameItIsAddedTo) {
  const auto film = ReadImage({.windows = {{3000, 2000}, {1000, 2000}}});
  const auto state = TZRDicomPS::CreateFromImage(*film);
  TZRPicture picture{&owner_, film, 0, state};
  picture.Draw(kScreen);
  // A copy of the second frame with all values 0, handed over along with the change of frame.
  auto black = std::make_shared<ImageFrame>(*ReadImageFrame(*film, 1));
  std::ranges::fill(black->Pixels, std::byte());
  picture.SetFrame(1, black);
  const auto add = [](TZRPSAttribute& attribute) {
    auto circle = std::make_unique<quennic::DVPSGraphicObject>();
    const float points[] = {20, 16, 24, 16};
    circle->setData(2, points, QUENNIC_UNITS_PIXEL);
    circle->setGraphicType(QUENNIC_FIGURE_CIRCLE);
    circle->setGraphicShowAnnotation(true);
    attribute.AddGraphicObject(0, std::move(circle));
  };
  state->PSAttribute.AddGraphicLayer("MARKS", "");
  // The first circle is added before frame 1 was ever drawn, the second one after it. Equal texts
  // show that the first was also measured on the black pixels and not on the frame drawn before.
  picture.Add("Circle", add);
  picture.Draw(kScreen);
  picture.Add("Circle", add);
  std::vector<std::string> texts;
  for (const auto& annotation : state->PSAttribute.State()->annotations) {
    for (const auto& text : annotation.texts) texts.emplace_back(text.getText());
  }
  ASSERT_EQ(texts.size(), 2u);
  EXPECT_EQ(texts[0], texts[1]);

  picture.SetFrame(0);
  // The first circle now belongs to all frames, so it is seen on frame 0 too. The new spacing
  // makes its text be written again: "cm" shows that this has happened, and a mean other than 0
  // that it was measured on frame 0.
  state->PSAttribute.SetApplyEntireFrameset(0, true);
  TZRPSDisplayedAreaInfo info = picture.DicomPS()->PSAttribute.DisplayedAreaInfo();
  info.PresentationPixelSpacing = {5, 5};
  state->PSAttribute.SetDisplayedAreaInfo(info);
  const std::string text = state->PSAttribute.State()->annotations.at(0)->texts.at(0)->getText();
  EXPECT_NE(text.find("cm"), text.npos);
  EXPECT_EQ(text.find("Mean: 0"), text.npos) << "that of the black frame: " << text;
}

TEST_F(PictureTest, TellsOfItselfAtTheTop) {
  // Counts the pixels above 200 in a rectangle. The top two rows of the image have values up to
  // about 256 of 4095 and are thus nearly black, so what is bright there is text or an icon.
  const auto bright = [&](TRect where) {
    const Bitmap drawn = picture_.Draw(kScreen);
    int count = 0;
    for (int y = where.Top; y < where.Bottom; ++y) {
      for (int x = where.Left; x < where.Right; ++x) count += (drawn.Pixel(x, y) & 0xFF) > 200;
    }
    return count;
  };
  picture_.Show.DrawTexts = true;
  const TRect corner{0, 0, 60, 20}, middle{280, 0, 360, 20};
  EXPECT_EQ(bright(corner) + bright(middle), 0);
  Attribute().AddFilter({FilterMedian, 3, {}, "SOFT"});
  EXPECT_GT(bright(middle), 20) << "a filtered image says so";

  EXPECT_FALSE(picture_.HitTestSelectIcon({5, 5}));
  // The lock takes the left end of the corner and pushes the icon to the right, so 30 hits it and
  // 10 doesn't.
  picture_.Show.Icons = {.ToolIconWidth = 40, .Locked = true};
  EXPECT_TRUE(picture_.HitTestSelectIcon({30, 10})) << "beside the lock";
  EXPECT_FALSE(picture_.HitTestSelectIcon({10, 10}));
  const int unselected = bright(corner);
  picture_.Show.Icons.Selected = true;
  EXPECT_GT(bright(corner), unselected);
  // With the image at the left, the icon changes to the right edge and is hit 30 pixels from
  // there.
  picture_.Show.Alignment = plLeftJustify;
  EXPECT_TRUE(picture_.HitTestSelectIcon({kScreen.X - 30, 10})) << "opposite to the image";
}

// Its line would pass for a digit.
TEST_F(PictureTest, TheRulerKeepsAwayFromWhatPeopleWrote) {
  image_->ImageAttribute.SetPixelSpacing(0, {1, 1});
  picture_.Show.DrawTexts = true;
  constexpr TPoint kPlace{560, 150};
  // Draws once without and once with the ruler and compares 60 pixels of one row. Nothing else
  // changes between the two, so a difference can only come from the ruler.
  const auto is_ruled = [&] {
    picture_.Show.Texts.Ruler = false;
    const Bitmap without = picture_.Draw(kScreen);
    picture_.Show.Texts.Ruler = true;
    const Bitmap drawn = picture_.Draw(kScreen);
    for (int x = 0; x < 60; ++x) {
      if (drawn.Pixel(kPlace.X + x, kPlace.Y) != without.Pixel(kPlace.X + x, kPlace.Y)) return true;
    }
    return false;
  };
  EXPECT_TRUE(is_ruled());
  for (const double left : {56.0, 59.0}) {  // over it, and just beside
    // Its box goes from row 145 to row 160 on the screen and so crosses the row that is compared.
    // With a left edge of 56 it begins at 560, with 59 at 590. The undo takes each text away, so
    // that the next is tested alone.
    picture_.Add("Text", [&](TZRPSAttribute& state) {
      state.AddText(0, {.Text = "2.7 cm", .Box = TFloat64Rect(left, 14.5, left + 4, 16)});
    });
    EXPECT_FALSE(is_ruled()) << left;
    EXPECT_TRUE(picture_.Undo());
  }
}

TEST_F(PictureTest, ExportsAreWhatIsSeen) {
  AddCircle(20, 16);
  const Bitmap drawn = picture_.Draw(kScreen);
  const Bitmap exported = picture_.ExportToBMP(kScreen);
  const auto stream = picture_.RenderToStream(24, kScreen, /*image_only=*/false);
  const auto gray = picture_.RenderToStream(8, kScreen, /*image_only=*/false);
  // Three bytes a pixel, with no padding at the end of a row.
  ASSERT_EQ(stream.size(), 3u * kScreen.X * kScreen.Y);
  for (int i = 0; i < kScreen.X * kScreen.Y; ++i) {
    const std::uint32_t pixel = drawn.Pixel(i % kScreen.X, i / kScreen.X);
    ASSERT_EQ(exported.Pixel(i % kScreen.X, i / kScreen.X), pixel);
    // The middle one of three bytes is green whichever way round the colors go, and it is compared
    // with bits 8 to 15. The picture is gray, so one byte of the three is enough for the 8-bit
    // stream.
    ASSERT_EQ(std::to_integer<std::uint32_t>(stream[3 * i + 1]), pixel >> 8 & 0xFF);
    ASSERT_EQ(gray[i], stream[3 * i]);
  }
  EXPECT_THROW(picture_.RenderToStream(32, kScreen, false), std::invalid_argument);

  constexpr TPoint kFilm{100, 90};
  // This window goes from 67 to 131, so stored bytes passed on as they are would differ from the
  // drawn picture.
  TZRPicture bytes{nullptr,
                   ReadImage({.bits_allocated = 8, .bits_stored = 8, .windows = {{99, 64}}}), 0};
  bytes.Show.DrawTexts = false;
  const auto printed = bytes.RenderToStream(8, kFilm, /*image_only=*/false);
  const Bitmap& seen = bytes.Draw(kFilm);
  for (int i = 0; i < kFilm.X * kFilm.Y; ++i) {
    ASSERT_EQ(std::to_integer<std::uint32_t>(printed[i]),
              seen.Pixel(i % kFilm.X, i / kFilm.X) & 0xFF)
        << "of an image that has as many bits";
  }

  // The image is twice as wide as high and keeps that shape inside the room it is given. Turned by
  // 90 degrees, it fills the height and half of the width.
  EXPECT_EQ(picture_.CalcScaledRect({1024, 1024}), (TPoint{1024, 512}));
  Attribute().SetRotationAngle(90);
  EXPECT_EQ(picture_.CalcScaledRect({1024, 1024}), (TPoint{512, 1024}));
  Attribute().SetRotationAngle(0);
  const std::vector<std::byte> jpeg = picture_.ExportToJpeg();
  // FF C2 is the JPEG marker that begins a progressive frame.
  constexpr std::byte kProgressive[] = {std::byte(0xFF), std::byte(0xC2)};
  EXPECT_FALSE(std::ranges::search(jpeg, kProgressive).empty());

  Click({240, 160});
  const Bitmap selected = picture_.Draw(kScreen);
  // The circle is selected, which changes what is drawn on the screen. The export must equal the
  // picture drawn before the click.
  const Bitmap without_frame = picture_.ExportToBMP(kScreen);
  EXPECT_NE(std::memcmp(selected.View().data, drawn.View().data, 4 * kScreen.X * kScreen.Y), 0);
  EXPECT_EQ(std::memcmp(without_frame.View().data, drawn.View().data, 4 * kScreen.X * kScreen.Y),
            0);
}

TEST_F(PictureTest, AnExportHasAllThatIsSeenInTrueSize) {
  constexpr TPoint kRoom{128, 64};
  // The image scaled to fit, as the measure for the exports below.
  const Bitmap whole = picture_.ExportToBMP(kRoom);
  TZRPSDisplayedAreaInfo info = Attribute().DisplayedAreaInfo();
  info.PresentationPixelSpacing = {1, 1};
  Attribute().SetDisplayedAreaInfo(info);
  info.SizeMode = DVPSD_trueSize;
  Attribute().SetDisplayedAreaInfo(info);
  // 64 mm at 0.125 mm a pixel is four times the width of the room. The export has to shrink it
  // instead of cutting it off, and then equals the one that was scaled to fit.
  picture_.Show.DevicePixelSpacing = {0.125, 0.125};  // 512 by 256 pixels of the screen
  const Bitmap exported = picture_.ExportToBMP(kRoom);
  // Asserted first, as the comparison below reads all rows of the room.
  ASSERT_EQ(exported.Height(), kRoom.Y);
  EXPECT_EQ(std::memcmp(exported.View().data, whole.View().data, 4 * kRoom.X * kRoom.Y), 0);
  // This picture has never been drawn, so its export can't lean on a size known from the screen.
  // Even an edit made before the first draw must not change the result.
  TZRPicture unseen{nullptr, image_, 0, state_};
  unseen.Show = picture_.Show;
  unseen.Show.DevicePixelSpacing = {0.5, 0.5};
  unseen.Add("Layer", [](TZRPSAttribute& state) { state.AddGraphicLayer("COPY", ""); });
  EXPECT_EQ(
      std::memcmp(unseen.ExportToBMP(kRoom).View().data, whole.View().data, 4 * kRoom.X * kRoom.Y),
      0);

  picture_.Show.DevicePixelSpacing = {0.5, 0.5};  // of a film
  // Counts the pixels of row 170 that aren't black, which is how wide the image is on the film.
  const auto width_on_film = [&] {
    const auto film = picture_.RenderToStream(24, kScreen, /*image_only=*/true);
    int width = 0;
    for (int x = 0; x < kScreen.X; ++x) width += film[3 * (170 * kScreen.X + x)] != std::byte{};
    return width;
  };
  EXPECT_EQ(width_on_film(), 128) << "64 mm";
  info.SizeMode = DVPSD_magnify;
  // Counted in pixels of the film, a ratio of 2 would make the image 128 wide again. It fills all
  // 640 instead.
  info.MagnificationRatio = 2;  // of the screen's pixels, not of the film's
  Attribute().SetDisplayedAreaInfo(info);
  EXPECT_EQ(width_on_film(), kScreen.X);
  info.SizeMode = DVPSD_scaleToFit;
  info.AutoSize = true;
  Attribute().SetDisplayedAreaInfo(info);
  picture_.Show.AutoSizeZoomFactor = 3;  // as it hangs on the screen
  EXPECT_EQ(width_on_film(), kScreen.X);
}

// Stored as an image, they must keep their values.
TEST_F(PictureTest, SixteenBitsAreStoredValues) {
  AddCircle(20, 16);
  picture_.Add("Cobb Angle", [](TZRPSAttribute& state) {
    // One line near the top and one near the bottom, so that the marks reach over much of the
    // image.
    state.AddCobbAngleGraphicObject(0, {TFloat64Line({30, 2}, {60, 2}), {{30, 29}, {60, 28}}},
                                    "ZR_COBBANGLE");
  });
  Attribute().SetGraphicLayerRecommendedDisplayValueRGB(0, 0xFFFF, 0, 0);
  // Rows and columns are counted from 1 here, so the shutter hides only the last row, which has
  // index 31 below.
  Attribute().SetRectShutter({1, 1, 64, 31});
  // Half of 0xFFFF. In twelve bits that is 32768 * 4095 / 65535, or 2047 without the fraction.
  Attribute().SetShutterPresentationValue(0x8000);
  // One pixel of the result for each of the image, so nothing is interpolated.
  const TPoint size{64, 32};
  const auto values = [&](bool image_only) {
    const auto stream = picture_.RenderToStream(16, size, image_only);
    std::vector<std::uint16_t> values(stream.size() / 2);
    // Copied because the stream is made of bytes, while two of them make one value.
    std::memcpy(values.data(), stream.data(), stream.size());
    return values;
  };
  const auto alone = values(true), marked = values(false);
  ASSERT_EQ(alone.size(), 64u * 32);
  int changed = 0;
  EXPECT_EQ(marked[31 * 64], 2047) << "the shutter's gray";
  for (std::size_t i = 0; i < 31 * 64; ++i) {
    // The ramp of the fixture, unchanged by any window: pixel 1024, for instance, is 1024 * 4095 /
    // 2047, thus 2048.
    ASSERT_EQ(alone[i], i * 4095 / 2047);
    if (marked[i] == alone[i]) continue;
    ++changed;
    // Red can't be kept in a grayscale value, so a mark takes the highest value.
    EXPECT_TRUE(marked[i] == 4095 || marked[i] == 0) << marked[i];  // or the shadow
  }
  // Makes sure that marks were burnt in at all, since the loop would also pass without a single
  // change.
  EXPECT_GT(changed, 20);
}

TEST_F(PictureTest, MarksHaveTheColorThatIsAskedForOrThatOfTheirLayer) {
  AddCircle(20, 16);
  const TFloat64Point inside{200, 160};
  Click({240, 160});
  picture_.Choose(MenuCommand::Fill);
  picture_.DeselectAll();
  const auto color = [&] {
    picture_.Invalidate();
    return picture_.Draw(kScreen).Pixel(int(inside.X), int(inside.Y)) & 0xFFFFFF;
  };
  // One pixel for each of the image, at two bytes: the value in row 16 and column 20, the middle
  // of the filled circle.
  const auto burnt = [&] {
    const auto stream = picture_.RenderToStream(16, {64, 32}, /*image_only=*/false);
    std::uint16_t value;
    std::memcpy(&value, stream.data() + 2 * (16 * 64 + 20), sizeof(value));
    return value;
  };
  Attribute().SetGraphicLayerRecommendedDisplayValueGray(0, 0x8000);
  EXPECT_EQ(color(), 0x808080u);
  // The gray of 0x80 in a byte becomes 128 * 4095 / 255 in twelve bits, which is about 0x808.
  EXPECT_NEAR(burnt(), 0x808, 8);
  // This window goes from 900 to 1100. For the mark to look half gray in it, the value burnt in
  // must be near 1000 and no longer near 2056.
  Attribute().SetVOIWindow({.Center = 1000, .Width = 200});
  EXPECT_NEAR(burnt(), 1000, 2) << "gray in that window";
  Attribute().SetGraphicLayerRecommendedDisplayValueRGB(0, 0xFFFF, 0, 0);
  EXPECT_EQ(color(), 0xFF0000u);
  const PixelBuffer film = picture_.RenderToStream(8, kScreen, /*image_only=*/false);
  EXPECT_EQ(film[int(inside.Y) * kScreen.X + int(inside.X)], std::byte(0xFF)) << "has no red";
  // Red turned round is cyan. A font color, set below, goes before both the layer's color and the
  // inversion.
  picture_.Show.InvertOverlays = true;
  EXPECT_EQ(color(), 0x00FFFFu);
  picture_.Show.FontColor = 0x00FF00;
  EXPECT_EQ(color(), 0x00FF00u);
}

TEST_F(PictureTest, WhatCannotBeShownIsNoBlankPicture) {
  // A painter that throws stands for whatever may fail while drawing. The exception has to reach
  // the caller of Draw and of the export, who would otherwise get a bitmap that looks finished.
  picture_.Show.Painters.push_back(
      [](Canvas&, const Viewport&, TAnnotationCalc&) { throw std::runtime_error("no labels"); });
  EXPECT_THROW(picture_.Draw(kScreen), std::runtime_error);
  EXPECT_THROW(picture_.ExportToJpeg(), std::runtime_error);
  EXPECT_THROW(TZRPicture(nullptr, image_, 1), std::exception) << "there is one frame";
}

// As in the pictures that front ends get.
TEST_F(PictureTest, MammogramsAreHungHoweverTheyAreStored) {
  // The patient orientation gives the direction of the rows and then of the columns: to the front
  // or the back, and to the feet or the head. These are the four ways in which one view may be
  // mirrored.
  for (const char* orientation : {"A\\F", "P\\F", "A\\H", "P\\H"}) {
    const auto image = ReadImage({.sop_class = "1.2.840.10008.5.1.4.1.1.1.2"});
    auto& mammogram = dynamic_cast<TZRDicomMGImage&>(*image);
    image->ImageAttribute.SetTagStr({0x0020, 0x0062}, "L");
    image->ImageAttribute.SetTagStr({0x0020, 0x0020}, orientation);
    mammogram.SetViewCode({.Code = "R-10226"}, {});

    // The expected bitmap is made by HangMammogram and the renderer directly, so the picture isn't
    // compared with itself.
    Presentation hung = DefaultPresentation(*image, 0);
    const OutputArea output{64, 32, HangMammogram(mammogram, 0, false, hung)};
    const Bitmap expected =
        TZRPresentationEntity(ReadImageFrame(*image, 0), RenderOptionsBySettings())
            .RenderBitmap(hung, output, PictureFormat::Color);
    const auto expect_hung = [&](TZRPicture& picture) {
      picture.Show.DrawTexts = false;
      // A room of 64 by 64 gives a bitmap of 64 by 32, which is what the comparison covers.
      const Bitmap shown = picture.ExportToBMP({64, 64});
      ASSERT_EQ(shown.Width(), 64);
      EXPECT_EQ(std::memcmp(shown.View().data, expected.View().data, 4 * 64 * 32), 0)
          << orientation;
    };
    TZRPicture picture(nullptr, image, 0);
    expect_hung(picture);

    // Looking changes nothing of what is stored, and leaves nothing to undo.
    const auto state = TZRDicomPS::CreateFromImage(*image);
    state->PSAttribute.AttachImage(image, 0);
    // A turn and a flip that the view doesn't ask for. The picture must look as expected all the
    // same, so what is hung goes before what this state brings along.
    state->PSAttribute.SetRotationAngle(180);
    state->PSAttribute.SetHFlip(true);
    state->SetAsOld();
    const std::string uid = state->SeriesObjectAttribute.SOPInstanceUID();
    TZRPicture stored(&owner_, image, 0, state);
    expect_hung(stored);
    EXPECT_EQ(state->SeriesObjectAttribute.SOPInstanceUID(), uid);
    EXPECT_FALSE(stored.Undo());
  }
}

// Whoever goes to another image and back finds it as it was left, though it is opened anew.
TEST_F(PictureTest, AMammogramStaysAsItsReaderHasTurnedIt) {
  const auto image = ReadImage({.sop_class = "1.2.840.10008.5.1.4.1.1.1.2"});
  image->ImageAttribute.SetTagStr({0x0020, 0x0062}, "L");
  image->ImageAttribute.SetTagStr({0x0020, 0x0020}, "P\\F");
  dynamic_cast<TZRDicomMGImage&>(*image).SetViewCode({.Code = "R-10226"}, {});
  const auto state = TZRDicomPS::CreateFromImage(*image);
  // Each call makes a new picture and drops it again. Only the state lasts from one call to the
  // next, so it has to remember whether the image has been hung.
  const auto open = [&] {
    TZRPicture picture(&owner_, image, 0, state);
    const TZRPSDisplayedAreaInfo info = state->PSAttribute.DisplayedAreaInfo();
    return std::pair(info.RotationAngle, info.HFlip);
  };
  // The first opening hangs the image, which for this orientation means a flip.
  ASSERT_EQ(open(), std::pair(0, true));
  // The reader takes the flip back, and the next opening must leave it so.
  state->PSAttribute.SetHFlip(false);
  EXPECT_EQ(open(), std::pair(0, false));
  // Removing the reference forgets that as well. Once it is added again, the image counts as new
  // and is hung again.
  state->PSAttribute.DeleteImageReference(*image);
  state->PSAttribute.AddNewImageReference(*image, 0);
  EXPECT_EQ(open(), std::pair(0, true)) << "it came anew";
}

// Such as one of a specimen, which nobody but its reader can put right.
TEST_F(PictureTest, AMammogramThatTellsNoViewStaysAsItIsStored) {
  const auto image = ReadImage({.sop_class = "1.2.840.10008.5.1.4.1.1.1.2"});
  const auto state = TZRDicomPS::CreateFromImage(*image);
  state->PSAttribute.AttachImage(image, 0);
  state->PSAttribute.SetRotationAngle(180);
  // Never drawn: the constructor alone must leave the turn of 180 in place.
  const TZRPicture picture(&owner_, image, 0, state);
  EXPECT_EQ(state->PSAttribute.DisplayedAreaInfo().RotationAngle, 180);
}

TEST_F(PictureTest, EachSliceOfABreastIsHung) {
  const auto film = ReadImage(
      {.sop_class = "1.2.840.10008.5.1.4.1.1.13.1.3", .windows = {{2048, 4096}, {2048, 4096}}});
  film->ImageAttribute.SetImageLaterality("L");
  film->ImageAttribute.SetTagStr({0x0020, 0x0020}, "P\\F");
  dynamic_cast<TZRDicomMGImage&>(*film).SetViewCode({.Code = "R-10226"}, {});
  const auto state = TZRDicomPS::CreateFromImage(*film);
  state->PSAttribute.AddNewImageReference(*image_, 0);  // so that the film isn't all that it is for
  TZRPicture picture(&owner_, film, 0, state);
  // The flip has to be in the state for each frame as it comes up, not just for the one that the
  // picture was opened with.
  for (const int frame : {0, 1}) {
    picture.SetFrame(frame);
    picture.Draw(kScreen);
    EXPECT_TRUE(state->PSAttribute.DisplayedAreaInfo().HFlip) << frame;
  }
}

TEST_F(PictureTest, ScreensOfTenBitsShowAThousandGrays) {
  EXPECT_FALSE(picture_.HasDeepGrays());
  picture_.Show.GrayBits = 10;
  picture_.Invalidate();
  // While the bitmap has deep grays, a gray lies in the 16 bits above the lowest 8, so it is read
  // with a shift and a mask.
  const auto gray = [&](int x, int y) { return picture_.Draw(kScreen).Pixel(x, y) >> 8 & 0xFFFF; };
  const Bitmap& drawn = picture_.Draw(kScreen);
  std::set<std::uint32_t> grays;
  for (int i = 0; i < kScreen.X * kScreen.Y; ++i) {
    grays.insert(drawn.Pixel(i % kScreen.X, i / kScreen.X) >> 8 & 0xFFFF);
  }
  EXPECT_TRUE(picture_.HasDeepGrays());
  // Eight bits could tell apart no more than 256 grays. The ramp has far more values, so over 600
  // show that the finer steps reach the bitmap. The highest gray of ten bits is 1023.
  EXPECT_GT(grays.size(), 600u);
  EXPECT_LE(*grays.rbegin(), 1023u);
  EXPECT_NEAR(gray(320, 160), 512, 20);
  picture_.Add("Disk", [](TZRPSAttribute& state) {
    state.AddFigure(
        0, {.Type = QUENNIC_FIGURE_CIRCLE, .Points = {{32, 16}, {36, 16}}, .Filled = true});
  });
  picture_.DeselectAll();
  EXPECT_EQ(gray(320, 160), 1023u) << "marks are as bright as can be";
  Attribute().SetGraphicLayerRecommendedDisplayValueRGB(0, 0, 0, 0xFFFF);
  EXPECT_EQ(gray(320, 160), 1023u) << "also blue ones";
  // A color map needs colors, so the picture gives up deep grays from the next draw on.
  Attribute().SetColorMapping("Fire", {{0, 0, 0, 0}, {0xFFFF, 0xFFFF, 0, 0}});
  picture_.Draw(kScreen);
  EXPECT_FALSE(picture_.HasDeepGrays());
}

TEST_F(PictureTest, AScoutStandsInTheCorner) {
  std::vector<TPoint> sizes;
  // Notes each size that is asked for and returns a bitmap of one gray that is easy to find again.
  picture_.SetScoutThumb([&](TPoint size) {
    sizes.push_back(size);
    Bitmap scout(size.X, size.Y, Bitmap::Format::Color);
    scout.Fill(77);
    return scout;
  });
  const Bitmap& drawn = picture_.Draw({1000, 600});
  // The scout takes a fifth of each side: 200 by 120 of 1000 by 600. In the lower right corner it
  // begins at (800, 480), so the pixel to the left of that is still the image.
  EXPECT_EQ(drawn.Pixel(800, 480), Bitmap::FromGray(77));
  EXPECT_EQ(drawn.Pixel(999, 599), Bitmap::FromGray(77));
  EXPECT_NE(drawn.Pixel(799, 480), Bitmap::FromGray(77));
  picture_.Draw({1000, 600});
  picture_.Draw({100, 100});
  // A second draw of the same size doesn't ask again. For 100 by 100 a fifth would be 20, but the
  // scout is never given less than 32 here.
  EXPECT_THAT(sizes, ElementsAre(TPoint{200, 120}, TPoint{32, 32}));
  const Bitmap exported = picture_.ExportToBMP({500, 500});  // of 500 by 250
  // A fifth of 500 by 250 is 100 by 50, which puts the scout's first pixel at (400, 200).
  EXPECT_EQ(exported.Pixel(400, 200), Bitmap::FromGray(77));
  EXPECT_NE(exported.Pixel(399, 200), Bitmap::FromGray(77));
  // 100 less 32 is 68, so 67 lies just outside.
  EXPECT_NE(picture_.Draw({100, 100}).Pixel(67, 67), Bitmap::FromGray(77));
  // A scout that can't be made is left out and the image is drawn without it, unlike a painter
  // that fails, whose exception goes on to the caller.
  picture_.SetScoutThumb([](TPoint) -> Bitmap { throw std::runtime_error("lost"); });
  EXPECT_NE(picture_.Draw({1000, 600}).Pixel(999, 599), Bitmap::FromGray(77));
}

TEST_F(PictureTest, AScoutShowsWhereThePresentFrameLies) {
  const auto film = ReadImage({.windows = {{3000, 2000}, {1000, 2000}}});
  const auto scout = std::make_shared<TZRScoutPicture>(image_);
  const std::string uid = film->SeriesObjectAttribute.SOPInstanceUID();
  TZRPicture picture{&owner_, film, 0};
  picture.SetScout(scout);
  for (const int frame : {0, 1}) {
    picture.SetFrame(frame);
    picture.Draw(kScreen);
    // Drawing tells the scout which image and frame are present, also after a change of frame.
    EXPECT_TRUE(scout->IsSameRefImage(uid, frame));
  }
}

TEST_F(PictureTest, AScoutStandsOnlyBesideFramesThatCutIt) {
  for (const bool cuts : {true, false}) {
    TZRPicture picture(&owner_, MakeAxialSlice(cuts ? kBrightPlace.Z : 500), 0);
    picture.Show.DrawTexts = false;
    // The center of light without a scout. A scout in the corner shifts it, so a different center
    // tells that one was drawn. A slice at 500 doesn't cut the scout, and then the center must not
    // move at all.
    const TFloat64Point plain = CenterOfLight(picture.Draw(kScreen));
    picture.SetScout(std::make_shared<TZRScoutPicture>(MakeSagittalSlice()));
    EXPECT_EQ(CenterOfLight(picture.Draw(kScreen)) != plain, cuts);
  }
}

// Other viewers read the stored text.
TEST_F(PictureTest, ACalibrationReachesWhatIsStored) {
  picture_.Add("Length", [](TZRPSAttribute& state) {
    state.AddFigure(0, {.Points = {{10, 16}, {30, 16}}});
  });
  // Read from the state and not from what is drawn, as this is what gets saved.
  const auto text = [&] {
    return std::string(Attribute().State()->annotations.at(0)->texts.at(0)->getText());
  };
  EXPECT_EQ(text(), "20.00 pixels");
  TZRPSDisplayedAreaInfo info = Attribute().DisplayedAreaInfo();
  // 20 pixels of 5 mm are 100 mm, thus 10 cm. The text has to change with the spacing, and Undo
  // has to take back both together.
  info.PresentationPixelSpacing = {5, 5};
  Attribute().SetDisplayedAreaInfo(info);
  EXPECT_EQ(text(), "10.00 cm");
  const auto stored = std::dynamic_pointer_cast<TZRDicomPS>(ReadDicomObject(state_->ToBytes()));
  EXPECT_STREQ(stored->PSAttribute.State()->annotations.at(0)->texts.at(0)->getText(), "10.00 cm");
  EXPECT_TRUE(picture_.Undo());
  EXPECT_EQ(text(), "20.00 pixels");
  EXPECT_TRUE(picture_.Redo());
}

// Reading all frames of a long film would take seconds, and fail where one of them is damaged.
TEST_F(PictureTest, ACalibrationReadsNoFramesForMarksThatTheSeenOneHas) {
  auto film = ReadImage({.sop_class = "1.2.840.10008.5.1.4.1.1.2.1",
                         .windows = std::vector<std::pair<double, double>>(2, {2048, 4096})});
  // JPEG 2000, in which each frame is compressed by itself, so that one can be damaged without the
  // other.
  film->ForceCompressionChange({.TransferSyntaxUID = "1.2.840.10008.1.2.4.90"});
  auto bytes = film->ToBytes();
  constexpr std::byte kFrame[] = {std::byte(0xFF), std::byte(0x4F), std::byte(0xFF),
                                  std::byte(0x51)};
  // The last match is where the second frame begins. Zeros over the 30 bytes after it spoil that
  // frame only and leave the length of the data as it was.
  const auto last = std::ranges::find_end(bytes, kFrame);
  ASSERT_FALSE(last.empty());
  std::fill_n(last.end(), 30, std::byte(0));
  film = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(std::span(bytes)));
  // Makes sure that the damage works, as the test would prove nothing if frame 1 could still be
  // read.
  ASSERT_THROW(film->ImageAttribute.ReadFrame(1), EInvalidDICOM);

  TZRPicture picture(&owner_, film, 0);
  picture.Add("Length", [](TZRPSAttribute& state) {
    // Meant for all images, so the line belongs to the damaged frame too. The new spacing must
    // write its text with the help of the frame that is seen, without touching the other.
    state.AddFigure(0, {.Points = {{10, 16}, {30, 16}}}, QUENNIC_ALL_IMAGES);
  });
  TZRPSAttribute& state = picture.DicomPS()->PSAttribute;
  TZRPSDisplayedAreaInfo info = state.DisplayedAreaInfo();
  info.PresentationPixelSpacing = {5, 5};
  EXPECT_NO_THROW(state.SetDisplayedAreaInfo(info));
  EXPECT_STREQ(state.State()->annotations.at(0)->texts.at(0)->getText(), "10.00 cm");
}

TEST_F(PictureTest, MeasuredValuesKeepOffTheTextsAround) {
  picture_.Show.DrawTexts = true;
  picture_.Show.Texts.Templates = {{"%", 1, {"", "", "1234567\n1234567\n1234567\n1234567"}}};
  picture_.Invalidate();
  // The pixels from column 580 and down to row 54, where the four lines of digits stand.
  const auto corner = [&] {
    const Bitmap& drawn = picture_.Draw(kScreen);
    std::vector<std::uint32_t> pixels;
    for (int y = 0; y < 55; ++y) {
      for (int x = 580; x < kScreen.X; ++x) pixels.push_back(drawn.Pixel(x, y));
    }
    return pixels;
  };
  const auto before = corner();
  picture_.Add("Length", [](TZRPSAttribute& state) {
    // On the screen the line ends at (540, 50), just short of the texts. Its measured value has to
    // go elsewhere, so no pixel of the corner may change.
    state.AddFigure(0, {.Points = {{30, 20}, {54, 5}}});  // up to the texts
  });
  picture_.DeselectAll();
  EXPECT_TRUE(corner() == before);
}

TEST_F(PictureTest, MeasuredValuesKeepOffTheScout) {
  picture_.SetScoutThumb([](TPoint size) { return Bitmap(size.X, size.Y, Bitmap::Format::Color); });
  // 65 pixels of row 90, to the left of (200, 100), where the line below begins.
  const auto beside_begin = [&] {
    const Bitmap& drawn = picture_.Draw(kScreen);
    std::vector<std::uint32_t> pixels;
    for (int x = 130; x < 195; ++x) pixels.push_back(drawn.Pixel(x, 90));
    return pixels;
  };
  const auto before = beside_begin();
  picture_.Add("Length", [](TZRPSAttribute& state) {
    // The scout fills a fifth of each side, from (512, 256) on, and the line ends inside it at
    // (580, 270). The value must therefore stand at the other end, which changes the pixels read
    // there.
    state.AddFigure(0, {.Points = {{20, 10}, {58, 27}}});  // into the scout
  });
  picture_.DeselectAll();
  EXPECT_FALSE(beside_begin() == before);
}

// Other viewers show them where they are stored.
TEST_F(PictureTest, StoredTextsKeepOffLaterFigures) {
  const auto add = [&](TFloat64Point center) {
    picture_.Add("Circle", [&](TZRPSAttribute& state) {
      state.AddFigure(
          0, {.Type = QUENNIC_FIGURE_CIRCLE, .Points = {center, center + TFloat64Point(4, 0)}});
    });
  };
  // The right edge of the first figure's text as it is stored, in pixels of the image. The circle
  // around (20, 16) ends at 24, so more than 24 means that the text stands to the right of it.
  const auto right_edge = [&] {
    return Attribute().State()->annotations.at(0)->texts.at(0)->getBoundingBoxBRHC().x;
  };
  add({20, 16});
  EXPECT_GT(right_edge(), 24) << "below it, to the right";
  // This circle covers 26 to 34 by 20 to 28, where the first text stood, so the text has to move
  // to the left.
  add({30, 24});
  EXPECT_LE(right_edge(), 24) << "where the second one is now";
  // With the second circle gone, its place is free again for the cases below.
  picture_.Undo();
  // A plumb line goes on to the edge of the picture.
  for (const auto& [is_plumb_line, end, is_off] :
       {std::tuple(false, 8., true), {false, 31., false}, {true, 8., false}}) {
    picture_.Add("Line", [&](TZRPSAttribute& state) {
      // The line stands at column 27. Down to row 8 it stays above the text, down to row 31 it
      // runs through it, and as a plumb line even the short one counts as long.
      state.AddFigure(0, {.Points = {{27, 1}, {27, end}}, .IsPlumbLine = is_plumb_line});
    });
    EXPECT_EQ(right_edge() > 24, is_off) << is_plumb_line << end;
    picture_.Undo();
  }
  picture_.Add("Text", [](TZRPSAttribute& state) {
    state.AddText(0, {.Text = "Nodule", .Box = TFloat64Rect(26, 22, 40, 26)});
  });
  EXPECT_LE(right_edge(), 24) << "where something is written now";

  const auto text = [&] {
    return std::string(Attribute().State()->annotations.at(0)->texts.at(0)->getText());
  };
  const std::string measured = text();
  auto black = std::make_shared<ImageFrame>(*ReadImageFrame(*image_, 0));
  std::ranges::fill(black->Pixels, std::byte());
  // Other pixels are only shown in place of the image's own. Adding a figure and changing the
  // spacing both deal with the first text again, and it must not take over the mean of the black
  // pixels.
  picture_.SetExtDrawImage(black);
  add({50, 16});
  EXPECT_EQ(text(), measured) << "it belongs to the image's own pixels";
  TZRPSDisplayedAreaInfo info = Attribute().DisplayedAreaInfo();
  info.PresentationPixelSpacing = {5, 5};
  Attribute().SetDisplayedAreaInfo(info);
  EXPECT_THAT(text(), ::testing::HasSubstr("cm"));
  // The new spacing changes the measures in cm, but everything from the mean on has to read as
  // before.
  EXPECT_THAT(text(), ::testing::HasSubstr(measured.substr(measured.find("Mean"))));
}

TEST_F(PictureTest, AFilmIsOneImage) {
  const auto film = ReadImage({.windows = {{3000, 2000}, {1000, 2000}}});
  const auto state = TZRDicomPS::CreateFromImage(*film);
  TZRPicture picture{&owner_, film, 0, state};
  TZRPSAttribute& attribute = state->PSAttribute;
  picture.Draw(kScreen);
  picture.SetFrame(1);
  // Added on frame 1, which hasn't been drawn yet, while all that follows is changed on frame 0.
  picture.Add("Length", [](TZRPSAttribute& edited) {
    edited.AddFigure(0, {.Points = {{10, 16}, {30, 16}}});
  });
  picture.SetFrame(0);
  picture.Draw(kScreen);
  TZRPSDisplayedAreaInfo info = attribute.DisplayedAreaInfo();
  info.PresentationPixelSpacing = {5, 5};
  info.HFlip = true;
  info.DisplayedArea = {10, 5, 40, 25};
  attribute.SetDisplayedAreaInfo(info);
  attribute.SetVOIWindow({.Center = 500, .Width = 100});
  EXPECT_STREQ(attribute.State()->annotations.at(0)->texts.at(0)->getText(), "10.00 cm")
      << "also on the frame that isn't seen";
  picture.SetFrame(1);
  picture.Draw(kScreen);
  // Area, flip, spacing and window were set on frame 0 and hold for frame 1 too, as a film counts
  // as one image.
  EXPECT_EQ(attribute.DisplayedAreaInfo(), info);
  EXPECT_EQ(attribute.VOIWindow()->Center, 500);

  const auto still = ReadImage({});
  // A UID of its own, so that the state takes it for another image than the film.
  still->SeriesObjectAttribute.SetTagStr({0x0008, 0x0018}, "1.2.4");
  attribute.AddNewImageReference(*still, 0);
  info.DisplayedArea = {20, 5, 40, 25};
  // Set while frame 1 is shown. Frame 0 must have it as well, but the still image keeps its own
  // area.
  attribute.SetDisplayedAreaInfo(info);
  picture.SetFrame(0);
  picture.Draw(kScreen);
  EXPECT_EQ(attribute.DisplayedAreaInfo(), info) << "also beside another image";
  attribute.AttachImage(still, 0);
  EXPECT_NE(attribute.DisplayedAreaInfo().DisplayedArea, info.DisplayedArea);
}

// Each pixel of the result is one of the image, whatever its proportions.
TEST_F(PictureTest, BurntFiguresKeepTheirShape) {
  // The disk has a radius of 10 columns at 0.5 mm, thus 5 mm. Rows are 0.8 mm apart, so that is
  // 6.25 rows up and down. A round disk is therefore 20 pixels across and 12.5 down.
  image_->ImageAttribute.SetPixelSpacing(0, {0.8, 0.5});
  const auto add_disk = [](TZRPSAttribute& edited) {
    edited.AddFigure(
        0, {.Type = QUENNIC_FIGURE_CIRCLE, .Points = {{32, 16}, {42, 16}}, .Filled = true});
  };
  const auto add_shutter = [](TZRPSAttribute& edited) { edited.SetCircleShutter({33, 17}, 10); };
  for (const std::function<void(TZRPSAttribute&)>& add : {std::function(add_disk), {add_shutter}}) {
    TZRPicture picture{&owner_, image_, 0};
    picture.Add("Round", add);
    const PixelBuffer plain = picture.RenderToStream(16, {64, 32}, /*image_only=*/true);
    const PixelBuffer burnt = picture.RenderToStream(16, {64, 32}, /*image_only=*/false);
    // Compares only the second byte of each value, the high one.
    const auto differs = [&](int x, int y) {
      return plain[2 * (y * 64 + x) + 1] != burnt[2 * (y * 64 + x) + 1];
    };
    int across = 0, down = 0;  // where the disk is, or isn't hidden
    // Inside the disk the two streams differ, while inside the shutter they agree. Counting the
    // pixels that behave like the center gives the size of the round part in both cases.
    for (int x = 0; x < 64; ++x) across += differs(x, 16) == differs(32, 16);
    for (int y = 0; y < 32; ++y) down += differs(32, y) == differs(32, 16);
    EXPECT_NEAR(across, 20, 3);
    EXPECT_NEAR(down, 12.5, 3);
  }
}

TEST_F(PictureTest, AllCanBeUndoneAndDrawingGoesOn) {
  const auto state = TZRDicomPS::CreateFromImage(*image_);
  TZRPicture picture{&owner_, image_, 0, state};
  picture.Draw(kScreen);
  const auto draw = [&] {
    picture.Add("Length", [](TZRPSAttribute& edited) {
      edited.AddFigure(0, {.Points = {{10, 16}, {30, 16}}});
    });
  };
  draw();
  EXPECT_TRUE(picture.Undo());
  // The figure was the only step, so nothing is left to take back. A new one must still go in
  // afterwards and be selected.
  EXPECT_FALSE(picture.Undo());
  draw();
  EXPECT_EQ(picture.SelectedLayers().size(), 1u);
}

TEST_F(PictureTest, TellsPlacesAndValuesOfTheImage) {
  EXPECT_LT(VectorLength(picture_.PointToPixel({240, 160}) - TFloat64Point(24, 16)), 0.2);
  // (245, 165) is the middle of the pixel in column 24 and row 16. That is number 1048, and 1048 *
  // 4095 / 2047 gives 2096. Outside the image the text is empty.
  EXPECT_EQ(picture_.PixelValueToStr({245, 165}), std::to_string((16 * 64 + 24) * 4095 / 2047));
  EXPECT_EQ(picture_.PixelValueToStr({-5, 165}), "");
  // The middle of the image is (31.5, 15.5). A point 15.5 above it comes to lie 15.5 to the right
  // of it, at (47, 15.5), and the inverse leads back.
  const TFloat64Point turned = [&] {
    Attribute().SetRotationAngle(90);
    return Attribute().TransformImagePoint({31.5, 0}, /*use_inverse=*/false);
  }();
  EXPECT_NEAR(turned.X, 31.5 + 15.5, 1e-9) << "what was above is on the right";
  EXPECT_NEAR(turned.Y, 15.5, 1e-9);
  const TFloat64Point back = Attribute().TransformImagePoint(turned, /*use_inverse=*/true);
  EXPECT_NEAR(back.X, 31.5, 1e-9);
  EXPECT_NEAR(back.Y, 0, 1e-9);
}

TEST_F(PictureTest, TellsTheWindowOfPETInTheUptakeThatIsSeen) {
  const auto pet = ReadImage({.sop_class = "1.2.840.10008.5.1.4.1.1.128"});
  TZRPatientAttribute& patient = pet->PatientAttribute;
  patient.SetTagStr({0x0010, 0x1030}, "70");
  patient.SetTagStr({0x0010, 0x1020}, "1.75");
  patient.SetTagStr({0x0010, 0x0040}, "M");
  pet->ImageAttribute.SetTagStr({0x0054, 0x1001}, "BQML");
  // The dose belongs into the first item of the sequence about the tracer, not into the image
  // itself.
  TDicomInfo tracer(pet->File(), pet->DicomInfo().FirstItem({0x0054, 0x0016}));
  tracer.SetTagStr({0x0018, 0x1074}, "70000000");

  const auto state = TZRDicomPS::CreateFromImage(*pet);
  TZRPicture picture{&owner_, pet, 0, state};
  // 70 kg are 70000 g, and divided by the dose of 70000000 Bq that is a factor of 0.001. A window
  // from 500 to 2500 is therefore 2.00 wide and begins at 0.50.
  state->PSAttribute.SetVOIWindow({.Center = 1500, .Width = 2000});
  picture.Show.Texts.Templates = {{"%", 1, {"@00281051%.2f@ @310D1060%.2f@"}}};
  const auto told = [&] {
    std::string values;
    picture.Show.Texts.OnCustomAnnotation = [&](DcmTagKey, std::string& text) {
      values += text + ' ';
    };
    picture.Draw({640, 480});
    return values;
  };
  EXPECT_EQ(told(), "2.00 0.50 ");
  // By lean body mass. For a man of 70 kg and 175 cm, 1.1 * 70 - 120 * (70 / 175)^2 is 57.8 kg, or
  // 0.826 of his weight, which turns 2.00 into 1.65 and 0.50 into 0.41.
  state->PSAttribute.SUVType = "SUVlbm";
  EXPECT_EQ(told(), "1.65 0.41 ");
  // A clamped window is told as beginning at 0, while its width stays.
  picture.Show.ClampedWindow = true;
  picture.Invalidate();
  EXPECT_EQ(told(), "1.65 0.00 ");

  picture.Add("Circle", [](TZRPSAttribute& edited) {
    edited.AddFigure(0, {.Type = QUENNIC_FIGURE_CIRCLE, .Points = {{32, 16}, {42, 16}}});
  });
  const auto stored = [&] {
    return std::string(state->PSAttribute.State()->annotations.at(0)->texts.at(0)->getText());
  };
  const std::string measured = stored();
  const std::string uptake = picture.PixelValueToStr({240, 160}, TSUVType::suvtBw);
  // Twice the weight changes each uptake by weight. After Invalidate both the value under the
  // mouse and the text stored with the circle have to follow.
  patient.PatientsWeight = 140;
  picture.Invalidate();
  EXPECT_NE(picture.PixelValueToStr({240, 160}, TSUVType::suvtBw), uptake);
  EXPECT_NE(stored(), measured) << "other viewers read it";
}

TEST_F(PictureTest, ShowsUptakeWhoseWindowIsStillThatOfTheActivity) {
  // The values end at 40.95, while the window is 10000 wide. Taken as it stands, it would leave
  // even the brightest row almost black.
  const auto pet = ReadImage(
      {.sop_class = "1.2.840.10008.5.1.4.1.1.128", .slope = 0.01, .windows = {{5000, 10000}}});
  pet->ImageAttribute.SetTagStr({0x0054, 0x1001}, "GML");
  EXPECT_GT(TZRPicture(&owner_, pet, 0).Draw({640, 320}).Pixel(600, 310) & 0xFF, 200);
}

TEST_F(PictureTest, OnlyAPartIsProcessed) {
  const auto gray = [&](int x) { return picture_.Draw(kScreen).Pixel(x, 160) & 0xFF; };
  const std::uint32_t before = gray(100);
  // The right half of the image. Column 10, at 100 on the screen, is outside and column 50, at
  // 500, inside. The new window ends at 250, far below the values of row 16, so whatever it
  // applies to turns white.
  picture_.SetProcessingROI(TZRPicture::roiWindowLevel, {32, 0, 64, 32});
  Attribute().SetVOIWindow({.Center = 200, .Width = 100});
  EXPECT_EQ(gray(100), before);
  EXPECT_EQ(gray(500), 255u);
  picture_.CancelProcessingROI();
  EXPECT_EQ(gray(100), 255u);

  auto other = std::make_shared<ImageFrame>(*ReadImageFrame(*image_, 0));
  std::ranges::fill(other->Pixels, std::byte());
  // Other pixels replace those of the image until null is passed, which brings the image back.
  picture_.SetExtDrawImage(other);
  EXPECT_EQ(gray(500), 0u);
  picture_.SetExtDrawImage(nullptr);
  EXPECT_EQ(gray(500), 255u);
}

// A reconstruction may be finer than the image, or coarser. Places stay what they are.
// As files come that nobody has imported.
TEST_F(PictureTest, ShowsAnImageThatDoesNotTellItsStudy) {
  const auto image = ReadImage({.windows = {{2048, 4096}}});
  // Removes the UIDs that ReadImage has set. The picture must still draw, undo and keep its
  // reference to the image, and it must not write a study UID into the image to get there.
  image->DicomInfo().RemoveTag({0x0020, 0x000D});
  image->DicomInfo().RemoveTag({0x0020, 0x000E});
  TZRPicture picture{&owner_, image, 0};
  EXPECT_EQ(picture.Draw(kScreen).Width(), kScreen.X);
  picture.DicomPS()->PSAttribute.SetRotationAngle(90);
  EXPECT_TRUE(picture.Undo());
  EXPECT_TRUE(picture.DicomPS()->HasReference(*image, 0));
  EXPECT_FALSE(image->DicomInfo().TagExists({0x0020, 0x000D}));
}

TEST_F(PictureTest, OtherPixelsOfAnySizeFillThePicture) {
  const auto is_bright = [&](int x, int y) {
    return (picture_.Draw(kScreen).Pixel(x, y) & 0xFF) > 127;
  };
  // Twice as fine as the image, half as fine, and of other proportions.
  for (const TPoint size : {TPoint{128, 64}, {32, 16}, {64, 64}}) {
    for (const bool is_signed : {false, true}) {
      auto other = std::make_shared<ImageFrame>(
          ImageFrame{.Columns = size.X, .Rows = size.Y, .HighBit = 14, .IsSigned = is_signed});
      other->Pixels.assign(std::size_t(size.X) * size.Y * 2, std::byte());
      for (int y = size.Y / 2; y < size.Y; ++y) {  // the lower right quarter
        for (int x = size.X / 2; x < size.X; ++x) {
          // The second byte of a value is the high one, so 0x10 there makes 0x1000, which is the
          // 4096 expected below.
          other->Pixels[(std::size_t(y) * size.X + x) * 2 + 1] = std::byte(0x10);
        }
      }
      picture_.SetExtDrawImage(other);
      // The middle of the screen is (320, 160). One place just beyond it and one near the far
      // corner are bright, and those to the left or above are dark. So the edge lies in the middle
      // whatever the size of the pixels given.
      EXPECT_TRUE(is_bright(340, 180) && is_bright(620, 310)) << size.X << is_signed;
      EXPECT_FALSE(is_bright(300, 180) || is_bright(340, 140)) << size.X << is_signed;
      EXPECT_EQ(picture_.PixelValueToStr({620, 310}), "4096") << size.X << is_signed;
    }
  }
}

// What the DICOM library can do with a state serves the picture, too.
TEST_F(PictureTest, UsersChooseAmongTheWindowsOfTheImage) {
  // Two windows, given as centers and then widths: 2048 with 4096, and 300 with 100. In the first
  // the middle of the image is half gray. The second ends at 350, so the same place is white.
  image_->ImageAttribute.SetWindow(0, {2048, 300}, {4096, 100});
  const auto state = TZRDicomPS::CreateFromImage(*image_);
  TZRPicture picture{&owner_, image_, 0, state};
  picture.Show.DrawTexts = false;
  const auto gray = [&] { return picture.Draw(kScreen).Pixel(320, 160) & 0xFF; };
  EXPECT_LT(gray(), 150u);
  TZRPSAttribute& attribute = state->PSAttribute;
  EXPECT_EQ(TPresentationState_getNumberOfVOIWindowsInImage(attribute.Handle()), 2u);
  // Calls the library on the state's own handle. Going through Change makes it a step, so the
  // picture draws the new window and Undo can take it back.
  attribute.Change(PSChange::Display, "Cannot set VOI window", [](auto* handle) {
    return TPresentationState_setVOIWindowFromImage(handle, 1, QUENNIC_CURRENT_IMAGE);
  });
  EXPECT_EQ(gray(), 255u);
  EXPECT_TRUE(picture.Undo());
  const std::uint32_t plain = gray();
  EXPECT_LT(plain, 150u);
  attribute.SetGammaVOILUT(2);
  // A gamma of 2 takes the root of the gray: 130 becomes 255 * sqrt(130 / 255), about 182. A gamma
  // of 1 changes nothing.
  EXPECT_NEAR(gray(), 255 * std::sqrt(plain / 255.0), 2);
  attribute.SetGammaVOILUT(1);
  EXPECT_NEAR(gray(), plain, 2);
}

// Only the picture knows it. Whoever wants it a little wider begins there.
TEST_F(PictureTest, TellsTheWindowOfAnImageThatSetsNone) {
  const auto state = TZRDicomPS::CreateFromImage(*ReadImage({}));
  TZRPicture picture{&owner_, ReadImage({}), 0, state};
  picture.Show.DrawTexts = false;
  const auto gray = [&] { return picture.Draw(kScreen).Pixel(320, 80) & 0xFF; };
  const std::uint32_t plain = gray();
  TZRPSAttribute& attribute = picture.DicomPS()->PSAttribute;
  ASSERT_FALSE(attribute.VOIWindow());
  // The state has no window, but the picture knows the one it has drawn with. Setting just that
  // one must not change the gray.
  const TZRVOIWindow seen = picture.VOIWindow();
  attribute.SetVOIWindow({.Center = seen.Center, .Width = seen.Width});
  EXPECT_EQ(gray(), plain);
  attribute.SetVOIWindow({.Center = seen.Center, .Width = 3 * seen.Width});
  // The picture tells the window of its last draw, so the wider one shows up only after gray() has
  // drawn again.
  EXPECT_EQ(picture.VOIWindow().Width, seen.Width) << "as it was drawn";
  EXPECT_NE(gray(), plain);
  EXPECT_GT(picture.VOIWindow().Width, seen.Width);
}

TEST_F(PictureTest, AGammaKeepsTheWindowOfLargeAndOfSmallValues) {
  // Up to 204750 with a slope of 50, which is more than 16 bits hold, and below 1 or below 4 with
  // the fractions. The gamma must work on all these ranges.
  const ImageFixture cases[] = {
      {.slope = 50},
      {.is_signed = true, .slope = 50, .windows = {{50000, 20000}}},
      {.slope = 50, .windows = {{70000, 60000}}},
      {.slope = 1 / 4096.0, .windows = {{0.5, 0.8}}},
      {.slope = 1 / 1024.0, .windows = {{2, 4}}},
  };
  for (const ImageFixture& fixture : cases) {
    const auto image = ReadImage(fixture);
    const auto state = TZRDicomPS::CreateFromImage(*image);
    TZRPicture picture{&owner_, image, 0, state};
    picture.Show.DrawTexts = false;
    const auto gray = [&](int y) { return picture.Draw(kScreen).Pixel(320, y) & 0xFF; };
    // Places in rows 13 and 24, drawn before any gamma.
    const std::uint32_t dark = gray(130), plain = gray(240);
    const TZRVOIWindow seen = picture.VOIWindow();
    // Sets the window that the picture has just used, so that the gamma is the only thing that
    // changes the grays.
    state->PSAttribute.SetVOIWindow({.Center = seen.Center, .Width = seen.Width});
    state->PSAttribute.SetGammaVOILUT(2);
    EXPECT_NEAR(gray(130), 255 * std::sqrt(dark / 255.0), 4) << seen.Center;
    EXPECT_NEAR(gray(240), 255 * std::sqrt(plain / 255.0), 4) << seen.Center;
  }
}

}  // namespace
}  // namespace station
