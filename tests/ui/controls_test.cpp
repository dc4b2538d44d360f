#include <gmock/gmock.h>

#include <QApplication>
#include <QClipboard>
#include <QDropEvent>
#include <QKeyEvent>
#include <QMenu>
#include <QMimeData>
#include <QPainter>
#include <QScreen>
#include <QToolBar>
#include <QToolButton>
#include <QToolTip>
#include <QVBoxLayout>
#include <algorithm>
#include <functional>
#include <utility>

#include "ui/buttons.h"
#include "ui/colors.h"
#include "ui/labels.h"
#include "ui/mask_edit.h"
#include "ui/resizer.h"

using namespace station;

namespace {

// The program in dark colors for as long as it lives.
struct DarkSkin {
  DarkSkin() {
    QPalette dark(QColor(0x2D, 0x2D, 0x2D));
    QApplication::setPalette(dark);
  }
  ~DarkSkin() { QApplication::setPalette(light); }
  const QPalette light = QApplication::palette();
};

TEST(Colors, FollowTheSkin) {
  const struct {
    TColor color;
    int slot;
    TColor light, dark;
  } cases[] = {
      {0xFFFFFF, 1, 0xFFFFFF, 0x000000},     {clDefault, 6, 0x808080, 0x282828},
      {clBtnFace, 6, 0x8C5800, 0x8C5800},    {clBtnFace, 7, clBtnFace, 0x8C5800},
      {clNone, 5, 0xC0C0C0, 0xC0C0C0},       {0x123456, 5, 0xFFFFFF, 0xFFFFFF},
      {0x123456, 38, 0x123456, 0x6666F7},    {clWindow, 38, clWindow, 0x414B4A},
      {clGrayText, 4, clGrayText, 0x808080},
  };
  for (const auto& c : cases) EXPECT_EQ(MapSkinColor(c.color, c.slot), c.light) << c.slot;
  EXPECT_EQ(GetSkinColor(kErrorText), 0x0000FFu);
  EXPECT_EQ(GetSkinColor(42), clWindow);
  EXPECT_EQ(ToQColor(0x8C5800), QColor(0, 88, 140));

  const DarkSkin dark;
  for (const auto& c : cases) EXPECT_EQ(MapSkinColor(c.color, c.slot), c.dark) << c.slot;
  EXPECT_EQ(GetSkinColor(kErrorText), 0x6666F7u);
}

TEST(Labels, ShowTheirStyleInTheColorsOfTheSkin) {
  QWidget form;
  TZRcxLabel label("Name", &form);
  const auto color = [&] { return label.palette().color(QPalette::WindowText); };
  QPalette yellow;
  yellow.setColor(QPalette::Window, Qt::yellow);
  label.setPalette(yellow);
  const QColor plain = color();
  label.SetZRLabelStyle(TZRcxLabelStyle::zrtErrorText);
  EXPECT_EQ(color(), QColor(Qt::red));
  EXPECT_TRUE(label.font().bold());
  {
    const DarkSkin dark;
    QApplication::processEvents();
    EXPECT_EQ(color(), ToQColor(0x6666F7));
  }
  QApplication::processEvents();
  label.SetZRLabelStyle(TZRcxLabelStyle::zrtNone);
  EXPECT_EQ(color(), plain);
  EXPECT_EQ(label.palette().color(QPalette::Window), QColor(Qt::yellow));
  EXPECT_FALSE(label.font().bold());
  const DarkSkin dark;
  QApplication::processEvents();
  EXPECT_EQ(color(), QApplication::palette().color(QPalette::WindowText));
}

void WaitForHint() {
  QEventLoop loop;
  QTimer::singleShot(600, &loop, &QEventLoop::quit);
  loop.exec();
}

TEST(Hints, WaitForAMouseThatRests) {
  TZRHintStyleController hints;
  QCursor::setPos(100, 100);
  hints.PendShowHint({100, 120}, "first");
  hints.PendShowHint({100, 120}, "a <b> c", "Title");
  EXPECT_FALSE(QToolTip::isVisible());
  WaitForHint();
  EXPECT_TRUE(QToolTip::isVisible());
  EXPECT_EQ(QToolTip::text(), "<qt><b>Title</b><br>a &lt;b&gt; c</qt>");

  hints.PendShowHint({100, 120}, "late");
  QCursor::setPos(500, 100);
  WaitForHint();
  EXPECT_NE(QToolTip::text(), "<qt>late</qt>");

  QWidget list, opened;
  const auto use = [](QWidget& window) {
    window.show();
    window.activateWindow();
    while (!window.isActiveWindow()) QApplication::processEvents();
  };
  use(list);
  hints.PendShowHint({500, 120}, "of a study that a click opens");
  use(opened);
  WaitForHint();
  EXPECT_NE(QToolTip::text(), "<qt>of a study that a click opens</qt>");
}

TEST(Hints, AreWholeOnADenserMonitor) {
  QWidget form;
  form.setGeometry(2500, 300, 400, 300);
  form.show();
  QCursor::setPos(2600, 400);
  TZRHintStyleController hints;
  hints.PendShowHint({2600, 420}, "Doe, Jane, 4/12/1961, CT of the abdomen");
  WaitForHint();
  const auto widgets = QApplication::topLevelWidgets();
  const auto hint = std::ranges::find_if(widgets, [](const QWidget* widget) {
    return widget->inherits("QTipLabel") && widget->isVisible();
  });
  ASSERT_NE(hint, widgets.end());
  EXPECT_GE((*hint)->height(), (*hint)->heightForWidth((*hint)->width()));
}

TEST(Buttons, OfToolbarsGrowWithTheForm) {
  QToolBar bar;
  QMenu menu;
  TZRdxBarLargeGlyphButton item;
  item.SetIconSize(20);
  EXPECT_EQ(item.IconSize(), 32);
  bar.addAction(&item);
  auto* const button = dynamic_cast<QToolButton*>(bar.widgetForAction(&item));
  ASSERT_TRUE(button);
  dynamic_cast<IEasySize&>(*button).ResizeSelf(1.25);
  EXPECT_EQ(button->iconSize(), QSize(40, 40));
  EXPECT_GT(button->sizeHint().height(), 40 + button->fontMetrics().height());
  EXPECT_EQ(item.icon().actualSize({40, 40}), QSize(40, 40));
  EXPECT_EQ(item.icon().actualSize({16, 16}), QSize(16, 16));
  item.SetGlyph(GlyphPicture{});  // as of a file that isn't there
  dynamic_cast<IEasySize&>(*button).ResizeSelf(1);
  EXPECT_EQ(button->iconSize(), QSize(32, 32));
  EXPECT_FALSE(item.icon().isNull());

  std::string calls;
  item.OnBeforeClick = [&] { calls += "before "; };
  item.OnAfterClick = [&] { calls += "after "; };
  QObject::connect(&item, &QAction::triggered, [&] { calls += "click "; });
  button->click();
  EXPECT_EQ(calls, "before click after ");

  auto* dialog = new QToolBar;
  dialog->addAction(&item);
  item.OnBeforeClick = [&] { delete std::exchange(dialog, nullptr); };
  calls.clear();
  dynamic_cast<QToolButton&>(*dialog->widgetForAction(&item)).click();
  EXPECT_EQ(calls, "click after ");

  item.setMenu(&menu);
  EXPECT_EQ(button->popupMode(), QToolButton::MenuButtonPopup);
  item.SetDropDownOnClick(true);
  EXPECT_EQ(button->popupMode(), QToolButton::InstantPopup);
}

TEST(Buttons, ShowPicturesInTheirProportions) {
  QImage picture(100, 50, QImage::Format_RGB32);
  picture.setDevicePixelRatio(2);
  picture.fill(qRgb(0, 255, 100));
  const struct {
    bool invert;
    int limit;
    QRgb expected;
  } cases[] = {{false, 0, qRgb(0, 255, 100)},
               {true, 0, qRgb(255, 0, 155)},
               {true, 30, qRgb(225, 30, 155)},
               {true, 150, qRgb(155, 100, 155)}};
  for (const auto& c : cases) {
    const GlyphPicture glyph{
        .AllSizesGlyph = picture, .InvertGlyph = c.invert, .InvertLimit = c.limit};
    const QImage scaled = glyph.Scaled(32).toImage();
    EXPECT_EQ(scaled.size(), QSize(32, 16));
    EXPECT_EQ(scaled.pixelColor(16, 8).rgb(), c.expected) << c.limit;
  }
}

TEST(Glyphs, StayLegible) {
  const auto painted = [](int size) {
    QImage image(40, 40, QImage::Format_ARGB32);
    image.fill(Qt::black);
    QPainter painter(&image);
    TZRCanvasD2DLabel{.DisplayText = "+", .FontSize = size}.Paint(painter, image.rect());
    return image;
  };
  EXPECT_EQ(painted(3), painted(7));
  EXPECT_NE(painted(7), painted(20));
}

TEST(Buttons, HaveGlyphsThatFitThem) {
  TZRcxButton button("Save");
  EXPECT_EQ(button.GlyphSizeFor({100, 30}), 32);
  EXPECT_EQ(button.GlyphSizeFor({100, 60}), 42);
  button.setText("");
  EXPECT_EQ(button.GlyphSizeFor({50, 50}), 40);
  button.SetGlyph({.DisplayText = "+"});
  const QSize hint = button.sizeHint();
  button.resize(200, 200);
  button.show();
  EXPECT_EQ(button.icon().actualSize({999, 999}), QSize(160, 160));
  EXPECT_EQ(button.sizeHint(), hint) << "it must not grow by itself";
}

TEST(Buttons, ShowThatTheyArePressedInEverySkin) {
  TZRcxButton button;
  button.resize(60, 60);
  button.setCheckable(true);
  QToolBar bar;
  TZRdxBarLargeGlyphButton command;
  command.setCheckable(true);
  bar.addAction(&command);
  const std::pair<QWidget*, std::function<void(bool)>> ways[] = {
      {&button, [&](bool on) { button.SetDown(on); }},
      {&button, [&](bool on) { button.setChecked(on); }},
      {bar.widgetForAction(&command), [&](bool on) { command.setChecked(on); }}};
  const auto expect_difference = [&] {
    for (const auto& [widget, press] : ways) {
      const auto shade = [&] { return qGray(widget->grab().toImage().pixel(3, 20)); };
      const int plain = shade();
      press(true);
      EXPECT_GT(std::abs(shade() - plain), 15);
      press(false);
    }
  };
  expect_difference();
  const DarkSkin dark;
  QApplication::processEvents();
  expect_difference();
}

class MaskEdit : public testing::Test {
 protected:
  MaskEdit() {
    form.setLayout(new QVBoxLayout);
    form.layout()->addWidget(&edit);
    form.layout()->addWidget(&other);
    edit.SetEditMasks(R"(!\(000\)000-0000;0;_)", R"(\(000\)000-0000\X99999;0;_)");
    form.show();
    form.activateWindow();
    while (!form.isActiveWindow()) QApplication::processEvents();
    other.setFocus();
  }

  std::string Type(const std::string& text) {
    for (const char c : text) {
      QKeyEvent key(QEvent::KeyPress, c, Qt::NoModifier, QString(c));
      QApplication::sendEvent(&edit, &key);
    }
    return edit.Value().toStdString();
  }

  QWidget form;
  TZRcxMaskEdit edit;
  QLineEdit other;
};

TEST_F(MaskEdit, ShowsTheShortMaskWhereTheValueFitsIt) {
  const struct {
    const char *value, *shown, *typed_in, *left, *stored;
  } cases[] = {
      {"5551234567", "(555)123-4567", "(555)123-4567X_____", "(555)123-4567", "5551234567"},
      {"555123456789", "(555)123-4567X89___", "(555)123-4567X89___", "(555)123-4567X89___",
       "555123456789"},
      {"", "(___)___-____X_____", "(___)___-____X_____", "(___)___-____X_____", ""},
      {"ask at the desk", "ask at the desk", "ask at the desk", "ask at the desk",
       "ask at the desk"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value);
    edit.SetValue(c.value);
    EXPECT_EQ(edit.displayText().toStdString(), c.shown);
    edit.setModified(true);
    edit.setFocus();
    EXPECT_EQ(edit.displayText().toStdString(), c.typed_in);
    other.setFocus();
    EXPECT_EQ(edit.displayText().toStdString(), c.left);
    EXPECT_EQ(edit.Value().toStdString(), c.stored);
    EXPECT_TRUE(edit.isModified());
  }
  EXPECT_FALSE(edit.IsValid());
}

TEST_F(MaskEdit, LosesNothingOfAValueThatOneMaskRefuses) {
  const struct {
    const char *simple, *extended, *value;
  } cases[] = {
      {">LL0 0LL;0;_", ">L0L 0LL;0;_", "AB12CD"},  // on entry, the long mask would drop letters
      {"00000", "00000-9999", "12345"},  // the hyphen belongs to the value, but only before more
      {"CCC;0;_", "", "a_b"},
      {"CCC;0;_", "", "a\U0001F600b"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value);
    edit.SetValue({});
    edit.SetEditMasks(c.simple, c.extended);
    edit.SetValue(c.value);
    EXPECT_EQ(edit.Value().toStdString(), c.value);
    edit.setFocus();
    EXPECT_EQ(edit.Value().toStdString(), c.value);
    edit.SetValue(c.value);
    EXPECT_EQ(edit.Value().toStdString(), c.value);
    other.setFocus();
    EXPECT_EQ(edit.Value().toStdString(), c.value);
  }
}

TEST_F(MaskEdit, TakesWhatIsTypedFirstAndNumbersInAnyLayout) {
  const auto type = [this](const std::string& text) {
    edit.SetValue({});
    other.setFocus();
    edit.setFocus();  // without a click, which would put the cursor in front
    return Type(text);
  };
  EXPECT_EQ(type("5551234567"), "5551234567");
  EXPECT_EQ(type("(555) 123-4567"), "5551234567");
  EXPECT_EQ(type("555-123-4567 x8901"), "55512345678901");
  EXPECT_EQ(type("1-555-123-4567"), "5551234567");
  EXPECT_EQ(type("1 (555) 123-4567"), "5551234567");

  for (const char* number : {"555 123 4567", "(555) 123-4567", "555.123.4567", "555-123-4567",
                             "5551234567", "1-555-123-4567", "1 (555) 123-4567", "15551234567"}) {
    SCOPED_TRACE(number);
    edit.SetValue({});
    QGuiApplication::clipboard()->setText(number);
    QKeyEvent key(QEvent::KeyPress, Qt::Key_V, Qt::ControlModifier);
    QApplication::sendEvent(&edit, &key);
    EXPECT_EQ(edit.Value(), "5551234567");

    edit.SetValue({});
    QMimeData text;
    text.setText(number);
    const QPoint place = edit.rect().center();
    QDragEnterEvent drag(place, Qt::CopyAction, &text, Qt::LeftButton, Qt::NoModifier);
    QDropEvent drop(place, Qt::CopyAction, &text, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(&edit, &drag);
    QApplication::sendEvent(&edit, &drop);
    EXPECT_EQ(edit.Value(), "5551234567");
    edit.setReadOnly(true);
    QGuiApplication::clipboard()->setText("5550000000");
    QApplication::sendEvent(&edit, &key);
    EXPECT_EQ(edit.Value(), "5551234567");
    edit.setReadOnly(false);
  }

  edit.SetValue({});
  QGuiApplication::clipboard()->setText("1-555-123-4567 x89");
  QKeyEvent paste(QEvent::KeyPress, Qt::Key_V, Qt::ControlModifier);
  QApplication::sendEvent(&edit, &paste);
  EXPECT_EQ(edit.Value(), "555123456789");

  edit.SetEditMasks(R"(!999\-000\-0000;1;_)");
  EXPECT_EQ(type("-123-4567"), "-123-4567") << "without an area code";
}

TEST_F(MaskEdit, MakesNoOtherNumberOfOneThatTheMaskDoesNotTake) {
  for (const bool is_pasted : {false, true}) {
    edit.SetValue("5551234567");
    edit.setFocus(Qt::TabFocusReason);
    QGuiApplication::clipboard()->setText("+49 89 1234567");
    QKeyEvent paste(QEvent::KeyPress, Qt::Key_V, Qt::ControlModifier);
    is_pasted ? void(QApplication::sendEvent(&edit, &paste)) : void(Type("+49 89 1234567"));
    other.setFocus();
    EXPECT_EQ(edit.Value(), "+49 89 1234567");
    EXPECT_FALSE(edit.IsValid());
  }

  edit.SetValue("555123456789");
  edit.setFocus();
  edit.setCursorPosition(7);
  edit.backspace();
  other.setFocus();
  EXPECT_FALSE(edit.IsValid()) << "a digit is missing, which the extension doesn't replace";

  edit.SetValue("(555) 123-4568");  // as a device has sent it
  edit.setFocus();
  edit.end(false);
  edit.backspace();
  EXPECT_EQ(Type("7"), "(555) 123-4567");
  other.setFocus();
  EXPECT_EQ(edit.Value(), "5551234567");

  edit.SetEditMasks(R"(\+1 000 000-0000;0;_)", "");
  for (const auto& [typed, value] :
       {std::pair("+4989223456", "+4989223456"), {"+1 555 123-4167", "5551234167"}}) {
    edit.SetValue({});
    edit.setFocus();
    Type(typed);
    other.setFocus();
    EXPECT_EQ(edit.Value(), value);
  }
}

TEST_F(MaskEdit, LeavesNothingOfAnOldNumberBehindANewOneAndGoesOnWithIt) {
  edit.SetEditMasks("00000;0;_", "00000-0000;0;_");
  edit.SetValue("123456789");
  edit.setFocus(Qt::TabFocusReason);
  EXPECT_EQ(Type("54321"), "54321");

  const QPointF behind(edit.width() - 5, edit.height() / 2.0);
  for (const auto kind : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
    QMouseEvent click(kind, behind, edit.mapToGlobal(behind), Qt::LeftButton, Qt::LeftButton, {});
    QApplication::sendEvent(&edit, &click);
  }
  EXPECT_EQ(Type("6789"), "543216789");
}

TEST_F(MaskEdit, TakesEveryTextWithoutAShortMask) {
  edit.SetEditMasks("", "000");
  edit.setFocus();
  edit.insert("at the desk");
  EXPECT_EQ(edit.Value(), "at the desk");
  EXPECT_TRUE(edit.IsValid());
}

TEST_F(MaskEdit, KeepsWhatIsTypedHalf) {
  edit.setFocus();
  edit.home(false);
  edit.insert("555");
  EXPECT_FALSE(edit.IsValid());
  other.setFocus();
  EXPECT_EQ(edit.displayText(), "(555)___-____X_____");
  edit.setFocus();
  edit.SetValue("5551234567");
  EXPECT_EQ(edit.displayText(), "(555)123-4567X_____") << "there is room for the extension";
  EXPECT_TRUE(edit.IsValid());
}

}  // namespace
