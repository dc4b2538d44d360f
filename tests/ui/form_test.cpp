/*
 * Checks how forms open, close, zoom, center, lock their painting, pass on keys and remember their
 * state. The fixture replaces the global load and save events by a map in memory, so that a form
 * which is closed stores its text there and the next form of that name opens from it. The tests
 * count on two screens side by side, 1920 x 1080 at factor 1 and 3840 x 2160 at factor 1.5. Moving
 * a window's handle to a screen starts the zoom, which is awaited with BecomesTrue or forced by
 * DoResize().
 */
#include "ui/form.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QCalendarWidget>
#include <QComboBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QToolBar>
#include <QToolButton>
#include <QVBoxLayout>
#include <QWhatsThis>
#include <QWindow>
#include <map>

#include "tests/front_end/run_program.h"
#include "tests/support/temp_folder.h"
#include "tests/ui/becomes_true.h"
#include "ui/buttons.h"
#include "ui/dock_panel.h"
#include "ui/form_globals.h"
#include "ui/tool_bars.h"

using namespace station;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

// A form with a control at a fixed place, a layout, a font of its own and a calendar, so that
// zooming meets each kind. It also records the keys it is shown.
class PatientForm : public TZRForm {
 public:
  explicit PatientForm(QWidget* owner = nullptr) : TZRForm(owner) {
    auto* content = new QWidget;
    setCentralWidget(content);
    name = new QLineEdit(content);
    // Odd sizes make the rounding visible. At 1.5 this becomes 15, 30, 112, 38: the halves of
    // 112.5 and 37.5 go to the even neighbor.
    name->setGeometry(10, 20, 75, 25);
    auto* panel = new QWidget(content);
    panel->setGeometry(10, 60, 301, 99);
    auto* layout = new QVBoxLayout(panel);
    button = new QPushButton("Save");
    button->setFixedWidth(75);
    QFont bold = button->font();
    bold.setPixelSize(11);
    button->setFont(bold);
    layout->addWidget(button);
    layout->addWidget(new QLabel("Patient"));
    layout->addWidget(new QCalendarWidget);  // has fonts of its own
    options.AutoScaleOnMonitorMovement = true;
  }

  void KeyDown(TZRForm& sender, QKeyEvent& key) override {
    keys.push_back(key.key());
    senders.push_back(&sender);
    // Accepting a key keeps it from the control that has the focus. The default of 0 equals no key
    // that the tests press, so all of them pass.
    key.setAccepted(key.key() == taken);
  }

  QLineEdit* name;
  QPushButton* button;
  std::vector<int> keys;
  std::vector<TZRForm*> senders;
  int taken = 0;
};

// Runs an event loop for the given time. With 0ms it merely gives events that are already pending
// a chance to be handled.
void Wait(std::chrono::milliseconds time) {
  QEventLoop loop;
  QTimer::singleShot(time, &loop, &QEventLoop::quit);
  loop.exec();
}

// The key enters by the window's handle, as keys from the desktop do, so the form can see it
// before the focused control.
void Press(TZRForm& form, Qt::Key key, const QString& text) {
  QKeyEvent press(QEvent::KeyPress, key, Qt::NoModifier, text);
  QCoreApplication::sendEvent(form.windowHandle(), &press);
}

// The form comes first, then its children in Qt's order, so two results can be compared as long as
// no child is added or removed between them.
std::vector<QRect> BoundsOfAll(const QWidget& form) {
  std::vector<QRect> bounds{form.geometry()};
  for (const QWidget* child : form.findChildren<QWidget*>()) bounds.push_back(child->geometry());
  return bounds;
}

std::vector<int> FontsOfAll(const QWidget& form) {
  // QFontInfo tells the pixels that are really used, even for fonts given in points, for which
  // QFont::pixelSize() is -1.
  std::vector<int> heights{QFontInfo(form.font()).pixelSize()};
  for (const QWidget* child : form.findChildren<QWidget*>())
    heights.push_back(QFontInfo(child->font()).pixelSize());
  return heights;
}

}  // namespace

class Forms : public testing::Test {
 protected:
  Forms() {
    TZRFormGlobals& globals = TZRFormGlobals::GetInstance();
    globals = {};
    globals.MonitorDpiFunction = [](const QScreen& monitor) {
      return static_cast<int>(monitor.logicalDotsPerInch());
    };
    globals.FormPersistanceLoadEvent = [this](TZRFormStorage& storage) {
      const auto found = stored.find(storage.StorageName);
      if (found != stored.end()) storage.ReadFromJSON(found->second);
      // Returning false tells the form that nothing is stored for it, so it opens in its designed
      // state.
      return found != stored.end();
    };
    globals.FormPersistanceSaveEvent = [this](const TZRFormStorage& storage) {
      stored[storage.StorageName] = storage.WriteToJSON();
    };
  }
  // The handlers hold a pointer to this fixture and must not outlive it.
  ~Forms() override { TZRFormGlobals::GetInstance() = {}; }

  // Keyed by storage name, so all forms of one class share an entry and the last one closed wins.
  std::map<std::string, std::string> stored;
  QScreen* const left = QGuiApplication::screens()[0];
  QScreen* const right = QGuiApplication::screens()[1];
};

TEST_F(Forms, OpenWhereTheyWereClosed) {
  struct Case {
    const char* name;
    QScreen* monitor;
    QRect bounds;
    Qt::WindowState state;
  };
  for (const Case& c :
       {Case{"normal", left, {100, 50, 700, 500}, Qt::WindowNoState},
        Case{"maximized", left, {100, 50, 700, 500}, Qt::WindowMaximized},
        Case{"full screen", left, {100, 50, 700, 500}, Qt::WindowFullScreen},
        Case{"other density", right, {2500, 300, 1300, 900}, Qt::WindowNoState},
        Case{"maximized there", right, {2500, 300, 1300, 900}, Qt::WindowMaximized}}) {
    SCOPED_TRACE(c.name);
    stored.clear();
    {
      PatientForm form;
      form.show();
      form.windowHandle()->setScreen(c.monitor);
      // The bounds are set before the state, so that they are what a maximized form goes back to.
      form.setGeometry(c.bounds);
      form.setWindowState(c.state);
      Wait(0ms);
      form.close();
    }
    const auto closed = stored;
    // Opening and closing twice reveals a drift: a size that grew by a pixel or was zoomed again
    // would change the stored text.
    for (int time = 0; time < 2; ++time) {
      PatientForm form;
      form.show();
      Wait(0ms);
      EXPECT_EQ(form.screen(), c.monitor);
      EXPECT_EQ(form.isMaximized(), c.state == Qt::WindowMaximized);
      EXPECT_EQ(form.ZoomFactor(), c.monitor == right ? 1.5 : 1);
      form.close();
      EXPECT_EQ(stored, closed);
      // Shown as a normal window, a maximized form reveals the bounds it kept underneath.
      form.showNormal();
      Wait(0ms);
      EXPECT_EQ(form.geometry(), c.bounds);
    }
  }
}

TEST_F(Forms, KeepTheirSizeWhenTheDesktopTellsTheNewOneBeforeTheyAreMaximized) {
  PatientForm form;
  form.resize(700, 500);
  form.show();
  Wait(200ms);
  // The window gets the size of the whole monitor while it still counts as normal. That size must
  // not replace 700 x 500 as the one to go back to.
  form.windowHandle()->setGeometry(left->geometry());
  form.windowHandle()->setWindowState(Qt::WindowMaximized);
  ASSERT_TRUE(BecomesTrue([&] { return form.isMaximized(); }));
  form.close();
  form.show();
  form.showNormal();
  EXPECT_EQ(form.size(), QSize(700, 500));
}

TEST_F(Forms, OpenWhereTheyWerePutWhileTheyWereClosed) {
  PatientForm form;
  form.showMaximized();
  form.close();
  // The text names no window state, and yet the form must not open maximized as it was closed.
  form.ApplyStorageJSONStr(R"({"left":300,"top":200,"width":800,"height":600})");
  form.show();
  EXPECT_FALSE(form.isMaximized());
  EXPECT_EQ(QRect(form.pos(), form.size()), QRect(300, 200, 800, 600));
}

TEST_F(Forms, OpenOnTheMonitorToWhichTheyWereMovedMaximized) {
  PatientForm form;
  form.resize(400, 300);
  form.show();
  form.showMaximized();
  form.windowHandle()->setScreen(right);
  // Called directly, so that the new density is taken up now rather than by a later event.
  form.DoResize();
  form.close();
  form.show();
  EXPECT_EQ(form.screen(), right);
  EXPECT_TRUE(form.isMaximized());
  form.showNormal();
  // The normal size was zoomed while the form was maximized: 400 x 300 by 1.5.
  EXPECT_EQ(form.size(), QSize(600, 450));

  PatientForm next;
  next.show();
  EXPECT_EQ(next.screen(), right);
  EXPECT_TRUE(next.isMaximized());
  next.showNormal();
  next.windowHandle()->setScreen(left);
  next.DoResize();
  EXPECT_EQ(next.size(), QSize(400, 300));
}

TEST_F(Forms, StayInFullScreenOrMinimizedWhenTheDensityChanges) {
  for (const Qt::WindowState state : {Qt::WindowFullScreen, Qt::WindowMinimized}) {
    SCOPED_TRACE(state);
    PatientForm form;
    form.resize(400, 300);
    form.show();
    form.setWindowState(state);
    const QSize size = form.size();
    // Reports 144 for any monitor, which is 1.5 times 96, without moving the window.
    TZRFormGlobals::GetInstance().MonitorDpiFunction = [](const QScreen&) { return 144; };
    form.DoResize();
    EXPECT_EQ(form.windowState(), state);
    EXPECT_EQ(form.size(), size);
    form.showNormal();
    // The zoom that was held back is made up for when the form is normal again.
    EXPECT_EQ(form.ZoomFactor(), 1.5);
  }
}

TEST_F(Forms, ComeBackFromAMonitorThatIsGone) {
  stored["PatientForm"] = R"({"left":-2000,"top":100,"width":800,"height":600})";
  PatientForm form;
  form.show();
  // No monitor lies at x = -2000, so the form is pulled to the nearest edge. Its height on the
  // screen was fine and stays.
  EXPECT_EQ(form.pos(), QPoint(0, 100));
  EXPECT_EQ(form.size(), QSize(800, 600));

  form.close();
  form.move(-2000, 100);
  form.show();
  EXPECT_EQ(form.pos(), QPoint(0, 100));
}

TEST_F(Forms, KeepTheirSizeAndPlaceOnAnotherMonitorThanTheirOwner) {
  TZRForm owner;
  owner.options.DoFormPersistance = false;
  owner.move(right->geometry().center());
  owner.show();
  stored["PatientForm"] = R"({"left":100,"top":200,"width":800,"height":600})";
  PatientForm dialog(&owner);
  dialog.show();
  // The owner's monitor has factor 1.5, but the dialog opens on the other one and must be neither
  // zoomed nor drawn to its owner.
  EXPECT_EQ(QRect(dialog.pos(), dialog.size()), QRect(100, 200, 800, 600));

  QCursor::setPos(left->geometry().center());
  PatientForm centered(&owner);
  centered.options.Position = TPosition::poMainFormCenter;
  centered.options.DoFormPersistance = false;
  centered.resize(400, 300);
  centered.show();
  // No main form is set, so the monitor under the mouse counts instead. The place is x = 1520 / 2
  // = 760 and y = 780 / 2 = 390.
  EXPECT_EQ(QRect(centered.pos(), centered.size()),
            QRect((1920 - 400) / 2, (1080 - 300) / 2, 400, 300));
}

TEST_F(Forms, FollowTheDensityThereAndBack) {
  for (const bool has_size : {true, false}) {
    PatientForm form;
    if (has_size) form.resize(401, 301);
    form.show();
    Wait(0ms);
    const auto designed = BoundsOfAll(form);
    const auto fonts = FontsOfAll(form);

    form.windowHandle()->setScreen(right);
    EXPECT_TRUE(BecomesTrue([&] { return form.name->geometry() == QRect(15, 30, 112, 38); }));
    EXPECT_EQ(form.ZoomFactor(), 1.5);
    EXPECT_EQ(form.button->width(), 112);
    // The button's font of 11 pixels becomes 16.5, which is rounded to the even 16.
    EXPECT_EQ(form.button->font().pixelSize(), 16);
    if (has_size) {
      // 401 x 301 gives 601.5 x 451.5, rounded to the even 602 x 452. The unscaled bounds must
      // still be the exact size from before.
      EXPECT_EQ(form.size(), QSize(602, 452));
      EXPECT_EQ(form.GetUnscaledBounds().size(), QSize(401, 301));
    }

    form.windowHandle()->setScreen(left);
    // After the way there and back, all bounds must match to the pixel, in spite of the rounding
    // in between.
    EXPECT_TRUE(BecomesTrue([&] { return BoundsOfAll(form) == designed; }));
    EXPECT_EQ(FontsOfAll(form), fonts);

    // What the user makes of it counts from then on.
    form.resize(501, 401);
    form.windowHandle()->setScreen(right);
    // 501 x 401 gives 751.5 x 601.5, so the new size was zoomed and not the remembered first one.
    EXPECT_TRUE(BecomesTrue([&] { return form.size() == QSize(752, 602); }));
  }
}

TEST_F(Forms, KeepTheirSizeWhileTheyAreMaximizedElsewhere) {
  TZRForm form;
  form.options.AutoScaleOnMonitorMovement = true;
  form.resize(400, 300);
  form.show();
  // This is also what 400 x 300 becomes at 1.5. A form that took it for its zoomed first size
  // could come back as 400 x 300.
  form.resize(600, 450);
  form.showMaximized();
  form.windowHandle()->setScreen(right);
  ASSERT_TRUE(BecomesTrue([&] { return form.ZoomFactor() == 1.5; }));
  form.showNormal();
  form.windowHandle()->setScreen(left);
  ASSERT_TRUE(BecomesTrue([&] { return form.ZoomFactor() == 1; }));
  EXPECT_EQ(form.size(), QSize(600, 450));
}

TEST_F(Forms, AreAsSmallAsBeforeOnceTheyAreBack) {
  TZRForm form;
  auto* content = new QWidget;
  auto* layout = new QVBoxLayout(content);
  for (int i = 0; i < 9; ++i) layout->addWidget(new QLabel("Patient"));
  form.setCentralWidget(content);
  form.options.AutoScaleOnMonitorMovement = true;
  // Far smaller than nine labels allow, so the layout decides the size and the form is at its
  // least.
  form.resize(10, 10);
  form.show();
  Wait(0ms);
  const QSize least = form.size();
  for (QScreen* const monitor : {right, left}) {
    form.windowHandle()->setScreen(monitor);
    const double factor = monitor == right ? 1.5 : 1;
    ASSERT_TRUE(BecomesTrue([&] { return form.ZoomFactor() == factor; }));
    // Text doesn't grow exactly by the factor, hence the tolerance; back on the first monitor the
    // size must be exact.
    EXPECT_NEAR(form.height(), least.height() * factor, 10);
  }
  EXPECT_EQ(form.size(), least);
}

TEST_F(Forms, FitTheMonitorToWhichTheyWereMovedWhileHidden) {
  TZRForm form;
  form.resize(600, 400);
  for (QScreen* const monitor : {left, right, left, right}) {
    form.move(monitor->geometry().topLeft() + QPoint(200, 100));
    form.show();
    Wait(0ms);
    EXPECT_EQ(form.screen(), monitor);
    EXPECT_EQ(form.ZoomFactor(), monitor == right ? 1.5 : 1);
    // Going back and forth twice shows that the zoom starts from the designed size and doesn't add
    // up.
    EXPECT_EQ(form.size(), monitor == right ? QSize(900, 600) : QSize(600, 400));
    form.hide();
  }
}

// In programs of their own, because styles go by the first monitor that a program finds.
TEST(FormsWithoutASize, AreAsLargeOnEveryDensity) {
  const TempFolder folder;
  // Describes a single screen of the given density to Qt's offscreen platform, lets the example
  // program draw its form into a picture and returns the picture's size.
  const auto size_at = [&](int dpi) {
    WriteWholeFile(
        folder / "screens.json",
        R"({"screens": [{"name": "only", "x": 0, "y": 0, "width": 3840, "height": 2160, )"
        R"("dpr": 1, "logicalDpi": )" +
            std::to_string(dpi) + "}]}");
    // HOME points to the temporary folder, which keeps settings in the user's own home out of the
    // result.
    const Outcome outcome = RunProgram("cd " + folder.Path().string() +
                                       " && HOME=$PWD QT_QPA_PLATFORM=offscreen:configfile="
                                       "screens.json " EXAMPLE_FORM " form.png");
    EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
    return QImage(QString::fromStdString(folder / "form.png")).size();
  };
  const QSize designed = size_at(96);
  // Without this, pictures that can't be read would have size 0 x 0 each time and pass the
  // comparisons below.
  EXPECT_FALSE(designed.isEmpty());
  for (const double factor : {1.5, 2.5}) {
    const QSize zoomed = size_at(static_cast<int>(96 * factor));
    EXPECT_NEAR(zoomed.width(), designed.width() * factor, 4);
    EXPECT_NEAR(zoomed.height(), designed.height() * factor, 4);
  }
}

TEST_F(Forms, SeeKeysBeforeTheirControls) {
  PatientForm main_form;
  TZRFormGlobals::GetInstance().MainForm = &main_form;
  main_form.show();
  PatientForm form;
  form.taken = Qt::Key_B;
  form.show();
  form.activateWindow();
  form.name->setFocus();

  Press(form, Qt::Key_A, "a");
  Press(form, Qt::Key_B, "b");
  Press(form, Qt::Key_F5, "");
  EXPECT_THAT(form.keys, ElementsAre(Qt::Key_A, Qt::Key_B, Qt::Key_F5));
  // The form took B for itself, so only A arrived in the control.
  EXPECT_EQ(form.name->text(), "a");
  // F5 was used by neither the form nor its control and went on to the main form. A and B were
  // used up before.
  EXPECT_THAT(main_form.keys, ElementsAre(Qt::Key_F5));
  EXPECT_THAT(main_form.senders, ElementsAre(&form));

  // An open list has the keys for itself.
  QComboBox list(&form);
  list.addItems({"x", "y"});
  list.show();
  list.showPopup();
  Press(form, Qt::Key_Y, "y");
  // Y went to the open list, so the three keys from before are still all that the form saw.
  EXPECT_EQ(form.keys.size(), 3u);
}

TEST_F(Forms, PaintAgainWhenTheLastLockIsGone) {
  PatientForm form;
  form.show();
  auto docked = std::make_unique<PatientForm>();
  docked->setParent(form.centralWidget(), Qt::Widget);

  DrawingLock first = form.LockFormDrawing(false);
  // With true, the lock reaches beyond the docked form to the window around it, so both locks hold
  // the same window.
  DrawingLock second = docked->LockFormDrawing(true);
  first.reset();
  EXPECT_FALSE(form.updatesEnabled());
  // The docked form dies before its lock. The lock must still release the outer window and not
  // touch the deleted form.
  docked.reset();
  second.reset();
  EXPECT_TRUE(form.updatesEnabled());

  UnlockFormDrawing(form.LockFormDrawing(true), 20ms);
  DrawingLock newer = form.LockFormDrawing(false);
  // By now the delayed release of the older lock has run after its 20ms, and it must leave the
  // newer lock in force.
  Wait(40ms);
  EXPECT_FALSE(form.updatesEnabled());
  newer.reset();
  EXPECT_TRUE(form.updatesEnabled());

  QWidget other;
  other.show();
  auto* lodger = new PatientForm;
  lodger->setParent(&other, Qt::Widget);
  DrawingLock whole = lodger->LockFormDrawing(true);
  EXPECT_FALSE(other.updatesEnabled()) << "any window around it";
  whole.reset();
  EXPECT_TRUE(other.updatesEnabled());
}

TEST_F(Forms, PaintWhatWasZoomedDuringALock) {
  PatientForm form;
  form.move(right->geometry().center());
  form.show();
  DrawingLock lock = form.LockFormDrawing(false);
  auto* docked = new PatientForm(&form);
  docked->setParent(form.centralWidget(), Qt::Widget);
  // Shown on the monitor of factor 1.5, the form is zoomed at once, while its painting is locked
  // from outside.
  docked->show();
  ASSERT_EQ(docked->ZoomFactor(), 1.5);
  EXPECT_FALSE(docked->updatesEnabled());
  lock.reset();
  EXPECT_TRUE(docked->updatesEnabled());
}

TEST_F(Forms, PaintWhatWasTakenOutOfThemDuringALock) {
  PatientForm form, docked;
  auto* panel = new TZRdxDockPanel("Series", &form);
  form.addDockWidget(Qt::LeftDockWidgetArea, panel);
  docked.setParent(form.centralWidget(), Qt::Widget);
  form.show();
  docked.show();

  DrawingLock lock = docked.LockFormDrawing(true);
  panel->setFloating(true);
  // Both the panel and the form have left the locked window by now. Releasing the lock must reach
  // them there, or they would stay without painting.
  docked.setParent(nullptr, Qt::Window);
  docked.show();
  lock.reset();
  EXPECT_TRUE(panel->updatesEnabled());
  EXPECT_TRUE(docked.name->updatesEnabled());
}

TEST_F(Forms, KeepNoPictureOfWhatWasClosedDuringItsLock) {
  PatientForm form;
  auto* const docked = new PatientForm;
  docked->setParent(form.centralWidget(), Qt::Widget);
  docked->setStyleSheet("background: red");
  docked->setGeometry(0, 0, 50, 50);
  form.show();
  const auto is_red = [&] {
    Wait(50ms);
    const QImage seen = form.screen()->grabWindow(form.winId()).toImage();
    // The red form covers 50 x 50 pixels from the corner of the central widget, so this is its
    // middle, in coordinates of the outer window.
    const QPoint place = form.centralWidget()->pos() + QPoint(25, 25);
    return seen.pixelColor(place) == Qt::red;
  };
  EXPECT_TRUE(is_red());
  DrawingLock lock = docked->LockFormDrawing(false);
  docked->close();
  lock.reset();
  EXPECT_FALSE(is_red());
}

TEST_F(Forms, KeepLimitsOfTheirSizeOnEveryMonitor) {
  for (const bool is_limited : {true, false}) {
    PatientForm fixed;
    fixed.setFixedSize(400, 300);
    if (is_limited) fixed.options.MaxConstraints = TZRFormMaxConstraint::zrfmFormMonitor;
    fixed.move(right->geometry().center());
    fixed.show();
    // A fixed size is a minimum and a maximum in one; both have to grow, or the zoomed size
    // wouldn't fit between them.
    EXPECT_EQ(fixed.minimumSize(), QSize(600, 450));
    EXPECT_EQ(fixed.maximumSize(), QSize(600, 450));
    fixed.close();
  }

  // The stored size lies above the designed maximum of 500 x 400 but below the zoomed one of 750 x
  // 600. It survives only if the limits are zoomed before it is applied.
  stored["PatientForm"] = R"({"left":2500,"top":300,"width":740,"height":590})";
  PatientForm form;
  form.setMinimumSize(200, 100);
  form.setMaximumSize(500, 400);
  form.show();
  EXPECT_EQ(form.size(), QSize(740, 590));
  EXPECT_EQ(form.minimumSize(), QSize(300, 150));
  EXPECT_EQ(form.maximumSize(), QSize(750, 600));
}

TEST_F(Forms, KeepTheStateOfWhatIsDocked) {
  class ReportForm : public TZRForm {
    using TZRForm::TZRForm;
  };
  const auto open = [](PatientForm& outer) {
    std::vector<ReportForm*> docked;
    // Two forms of one class have the same storage name and can be told apart only by their order.
    for (int i = 0; i < 2; ++i) {
      docked.push_back(new ReportForm(&outer));
      docked[i]->setParent(outer.centralWidget(), Qt::Widget);
      docked[i]->show();
    }
    return docked;
  };
  // A control that remembers a number.
  struct Counter : QWidget, IZRFormPersistance {
    using QWidget::QWidget;
    std::string GetStorageName() const override { return "Counter"; }
    std::string SaveAndWriteStorageJSONStr() const override {
      return R"({"storageName":"Counter","count":)" + std::to_string(count) + "}";
    }
    void ApplyStorageJSONStr(const std::string& text) override {
      // Reads the single digit before the closing brace, so it works for counts from 0 to 9.
      count = text[text.size() - 2] - '0';
    }
    int count = 0;
  };
  {
    PatientForm outer;
    const auto docked = open(outer);
    (new Counter(docked[0]))->count = 1;
    (new Counter(docked[1]))->count = 2;
    outer.show();
    // Raising moves a widget to the end of its parent's children. What is stored must still find
    // the right one of the two.
    docked[0]->raise();
    outer.close();
  }
  // The docked forms are stored within the text of the outer one and not as entries of their own.
  EXPECT_EQ(stored.size(), 1u);

  PatientForm outer;
  const auto docked = open(outer);
  const Counter* counters[] = {new Counter(docked[0]), new Counter(docked[1])};
  outer.show();
  EXPECT_EQ(counters[0]->count, 1);
  EXPECT_EQ(counters[1]->count, 2);
}

TEST_F(Forms, OpenAsTheyWereAfterTheyWereClosedMinimizedOrInFullScreen) {
  for (const Qt::WindowState state : {Qt::WindowMinimized, Qt::WindowFullScreen}) {
    SCOPED_TRACE(state);
    TZRForm form;
    form.resize(700, 500);
    form.show();
    const QPoint place = form.pos();
    form.setWindowState(state);
    form.close();
    form.show();
    // A form that came back minimized would look as if it hadn't opened, so that state isn't
    // restored, while full screen is.
    EXPECT_FALSE(form.isMinimized());
    EXPECT_EQ(form.isFullScreen(), state == Qt::WindowFullScreen);
    form.showNormal();
    EXPECT_EQ(form.pos(), place);
    EXPECT_EQ(form.size(), QSize(700, 500));
  }
}

TEST_F(Forms, KeepTheSizeOfPanelsThatWereMaximized) {
  const QRect bounds(900, 400, 300, 350);
  for (const bool is_first_time : {true, false}) {
    PatientForm form;
    TZRdxDockPanel panel("Series", &form);
    // Qt finds docks in a saved layout by their object names, so both rounds need the same one.
    panel.setObjectName("Series");
    form.addDockWidget(Qt::LeftDockWidgetArea, &panel);
    form.show();
    if (is_first_time) {
      panel.setFloating(true);
      panel.setGeometry(bounds);
      panel.setWindowState(Qt::WindowMaximized);
    }
    EXPECT_TRUE(BecomesTrue([&] { return panel.isMaximized(); }));
    if (is_first_time) {
      form.close();
    } else {
      panel.setWindowState(Qt::WindowNoState);
      // In the second round the bounds can come only from what the first one stored while the
      // panel was maximized.
      EXPECT_EQ(panel.geometry(), bounds);
    }
  }
}

TEST_F(Forms, KeepTheTitleOfDialogsOverSmallFormsOnTheMonitor) {
  TZRForm outer;
  outer.resize(200, 100);
  outer.move(right->geometry().topLeft());
  outer.show();
  TZRForm dialog(&outer);
  dialog.options.Position = TPosition::poOwnerFormCenter;
  dialog.resize(500, 300);
  dialog.show();
  // Centered exactly, the dialog would begin left of and above its owner and so outside the
  // monitor: unzoomed, 100 - 250 = -150 and 50 - 150 = -100.
  EXPECT_EQ(dialog.pos(), right->geometry().topLeft());
}

TEST_F(Forms, CenterDialogsThatWereNotOpenTheLastTime) {
  struct DialogForm : TZRForm {
    using TZRForm::TZRForm;
  };
  for (const bool is_opened : {false, true}) {
    PatientForm outer;
    DialogForm dialog(&outer);
    dialog.options.Position = TPosition::poOwnerFormCenter;
    dialog.resize(300, 200);
    outer.show();
    outer.setGeometry(600, 300, 800, 600);
    // In the first round the dialog never opens, and the outer form is stored without a useful
    // place for it. In the second it must be centered instead of taking one from there.
    dialog.setVisible(is_opened);
    EXPECT_EQ(outer.geometry().contains(dialog.geometry()), is_opened);
    outer.close();
  }
}

TEST_F(Forms, ZoomTheFontsOfWhatIsDockedOnlyOnce) {
  PatientForm outer;
  outer.move(right->geometry().center());
  auto* docked = new PatientForm(&outer);
  docked->setParent(outer.centralWidget(), Qt::Widget);
  auto* title = new QLabel("Report", docked->centralWidget());
  QFont bold;
  // Only the weight is set here, so the size is still inherited from the docked form.
  bold.setBold(true);
  title->setFont(bold);
  outer.show();
  docked->show();

  ASSERT_EQ(docked->ZoomFactor(), 1.5);
  EXPECT_EQ(outer.font().pixelSize(), 18);
  EXPECT_EQ(docked->name->font().pixelSize(), 18);
  // Zoomed with the outer form and again with the docked one, 18 would have become 27, and the
  // button's 16 about 24.
  EXPECT_EQ(title->font().pixelSize(), 18);
  EXPECT_EQ(docked->button->font().pixelSize(), 16);
}

TEST_F(Forms, FitAnotherMonitorOnceTheyAreTakenOutOfAForm) {
  PatientForm outer, docked;
  outer.move(right->geometry().center());
  outer.show();
  docked.setParent(outer.centralWidget(), Qt::Widget);
  docked.resize(600, 450);
  docked.show();
  ASSERT_EQ(docked.ZoomFactor(), 1.5);

  docked.setParent(nullptr, Qt::Window);
  docked.move(100, 100);
  docked.show();
  // The size was set where the factor is 1.5, so at factor 1 it is divided: 600 / 1.5 = 400 and
  // 450 / 1.5 = 300.
  EXPECT_EQ(docked.size(), QSize(400, 300));
}

TEST_F(Forms, ZoomTheButtonsThatUsersBringToToolBars) {
  TZRForm form;
  form.options.AutoScaleOnMonitorMovement = true;
  QToolBar& bar = AddUsersToolBar(form, "Mine");
  TZRdxBarLargeGlyphButton before, after;
  form.show();
  bar.addAction(&before);
  form.windowHandle()->setScreen(right);
  ASSERT_TRUE(BecomesTrue([&] { return form.ZoomFactor() == 1.5; }));
  bar.addAction(&after);
  for (QAction* button : bar.actions()) {
    // Icons of 32 pixels at 1.5. The button added before the zoom and the one added after it must
    // agree.
    EXPECT_EQ(qobject_cast<QToolButton*>(bar.widgetForAction(button))->iconSize(), QSize(48, 48));
  }
}

TEST_F(Forms, KeepToolBarsAsTheirUserArrangedThem) {
  class StudyForm : public TZRForm {
   public:
    StudyForm() {
      for (const char* name : {"Open", "Close", "Print"}) {
        auto* command = new QAction(name, this);
        // Commands are new objects in each form, so the stored bars can refer to them only by
        // name.
        command->setObjectName(name);
        commands.push_back(command);
      }
      bar = addToolBar("Study");
      bar->setObjectName("Study");
      bar->addActions({commands[0], commands[1]});
    }
    QList<QAction*> commands;
    QToolBar* bar;
  };
  {
    StudyForm form;
    form.show();
    form.bar->removeAction(form.commands[0]);
    form.bar->addSeparator();
    form.bar->addAction(form.commands[2]);
    QToolBar& own = AddUsersToolBar(form, "Custom 1");
    own.setWindowTitle("Mine");
    own.addAction(form.commands[0]);
    form.addToolBar(Qt::LeftToolBarArea, &own);
    own.show();
    form.close();
  }
  StudyForm form;
  form.show();
  ASSERT_EQ(form.bar->actions().size(), 3);
  EXPECT_EQ(form.bar->actions()[0], form.commands[1]);
  EXPECT_TRUE(form.bar->actions()[1]->isSeparator());
  EXPECT_EQ(form.bar->actions()[2], form.commands[2]);
  auto* own = form.findChild<QToolBar*>("Custom 1");
  // The second form never makes this bar itself, so it must have been created from the stored
  // text.
  ASSERT_TRUE(own);
  EXPECT_EQ(own->windowTitle(), "Mine");
  EXPECT_EQ(own->actions(), QList{form.commands[0]});
  EXPECT_EQ(form.toolBarArea(own), Qt::LeftToolBarArea);
}

TEST_F(Forms, KeepToolBarsWhenTheProgramGetsOtherCommands) {
  class StudyForm : public TZRForm {
   public:
    explicit StudyForm(const QStringList& names) {
      bar = addToolBar("Study");
      bar->setObjectName("Study");
      for (const QString& name : names) bar->addAction(name)->setObjectName(name);
    }
    QToolBar* bar;
  };
  {
    StudyForm form({"Fax", "Open", "Print"});
    form.show();
    AddUsersToolBar(form, "Custom 1").addActions(form.bar->actions());
    form.close();
  }
  StudyForm form({"Open", "Send", "Print"});
  form.show();
  const QList<QAction*> commands = form.bar->actions();
  ASSERT_EQ(commands.size(), 3);
  // Send is unknown to the stored text and keeps the place where the program put it, between Open
  // and Print.
  EXPECT_EQ(commands[1]->objectName(), "Send");
  // In the user's own bar, Fax has vanished with its command, and Send isn't added, because the
  // user never put it there.
  EXPECT_EQ(form.findChild<QToolBar*>("Custom 1")->actions(), (QList{commands[0], commands[2]}));
}

TEST_F(Forms, TakeAPartOfAWideMonitorForAWhole) {
  SetMonitorSplits({0, 1});
  // Ten pixels left of and below the upper right corner, so the mouse is in the right part of the
  // monitor.
  QCursor::setPos(right->geometry().topRight() - QPoint(10, -10));
  PatientForm form;
  form.options.Position = TPosition::poScreenCenter;
  form.options.DoFormPersistance = false;
  form.show();
  Wait(0ms);
  // Centered on the whole monitor, the form would begin left of its center.
  EXPECT_GE(form.geometry().left(), right->geometry().center().x());
  SetMonitorSplits({});
}

TEST_F(Forms, LaunchTheirOwnHelp) {
  PatientForm form, other;
  std::string launched;
  form.options.OnLaunchHelp = [&] { launched += "form "; };
  other.options.OnLaunchHelp = [&] { launched += "other "; };
  form.move(40, 50);
  other.show();
  form.show();
  // Qt hides a window when its flags change, so adding the help button must not leave the form
  // hidden or in another place.
  EXPECT_TRUE(form.isVisible());
  EXPECT_EQ(form.pos(), QPoint(40, 50));
  EXPECT_TRUE(form.windowFlags() & Qt::WindowContextHelpButtonHint);
  form.activateWindow();
  Wait(20ms);
  QWhatsThis::enterWhatsThisMode();  // as the button beside the title does
  EXPECT_EQ(launched, "form ");
}

TEST_F(Forms, AskBeforeTheyCloseUnlessTheProgramMustEnd) {
  struct BusyForm : TZRForm {
    bool AllowFormClose() override { return false; }
  } form;
  form.show();
  EXPECT_FALSE(form.close());
  // A refused closing must not store anything either.
  EXPECT_TRUE(stored.empty());
  TZRFormGlobals::GetInstance().ForcedTerminate = true;
  EXPECT_TRUE(form.close());
}

TEST_F(Forms, KeepTheMainFormOpenAsLongAsTheyAskToStay) {
  struct ReportForm : TZRForm {
    using TZRForm::TZRForm;
    bool AllowFormClose() override { return is_saved; }
    bool is_saved = false;
  };
  TZRForm main_form;
  TZRFormGlobals::GetInstance().MainForm = &main_form;
  main_form.show();
  auto* report = new ReportForm(&main_form);
  report->show();
  // The main form asks the forms it owns before it closes, and a single refusal keeps all of them
  // open.
  EXPECT_FALSE(main_form.close());
  EXPECT_TRUE(main_form.isVisible());
  report->is_saved = true;
  EXPECT_TRUE(main_form.close());
  EXPECT_FALSE(report->isVisible());
}

TEST_F(Forms, AppearOnTheMonitorUnderTheMouse) {
  PatientForm form;
  form.options.Position = TPosition::poScreenCenter;
  form.resize(400, 300);
  QCursor::setPos(right->geometry().center());
  form.show();
  EXPECT_EQ(form.ZoomFactor(), 1.5);
  // The form is zoomed before it is centered: x = 1920 + 3240 / 2 = 3540 and y = 1710 / 2 = 855.
  EXPECT_EQ(QRect(form.pos(), form.size()),
            QRect(1920 + (3840 - 600) / 2, (2160 - 450) / 2, 600, 450));
}
