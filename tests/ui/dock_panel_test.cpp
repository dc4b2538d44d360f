/*
 * Checks how dock panels float, dock, maximize, close and zoom together with the form that holds
 * them. The fixture resets the global settings, takes densities from the screens and shows an 800
 * x 600 form with one panel docked at its left. Tests move the panel by mouse events on its
 * caption or by direct calls, then compare geometry, window type and visibility. Changes that may
 * arrive late are awaited with BecomesTrue. The zoom tests need a second screen with 1.5 times the
 * density of the first.
 */
#include "ui/dock_panel.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDialog>
#include <QLineEdit>
#include <QMouseEvent>
#include <QScreen>
#include <QWindow>

#include "tests/ui/becomes_true.h"
#include "ui/form.h"
#include "ui/form_globals.h"

// Qt's own tests press keys by it.
Q_GUI_EXPORT void qt_handleKeyEvent(QWindow* window, QEvent::Type type, int key,
                                    Qt::KeyboardModifiers modifiers, const QString& text,
                                    bool is_repeated, ushort count);

using namespace station;

namespace {

// The global place is mapped at the moment of sending, because the panel may have moved since the
// last event. Pending events are handled after each one, so that the next meets the panel in its
// new state.
void SendMouse(TZRdxDockPanel& panel, QEvent::Type type, QPoint place) {
  QMouseEvent event(type, panel.mapFromGlobal(place), place, Qt::LeftButton, Qt::LeftButton,
                    Qt::NoModifier);
  QCoreApplication::sendEvent(&panel, &event);
  QCoreApplication::processEvents();
}

QPoint Caption(const TZRdxDockPanel& panel) {
  return panel.mapToGlobal(panel.titleBarWidget()->geometry().center());
}

void DragCaption(TZRdxDockPanel& panel, QPoint target) {
  const QPoint start = Caption(panel);
  SendMouse(panel, QEvent::MouseButtonPress, start);
  // Moves in quarters of the way: from x = 100 to x = 500 the mouse passes 200, 300 and 400, and
  // the last step is the target itself.
  for (int step = 1; step <= 4; ++step)
    SendMouse(panel, QEvent::MouseMove, start + (target - start) * step / 4);
  SendMouse(panel, QEvent::MouseButtonRelease, target);
}

class DockPanel : public testing::Test {
 protected:
  DockPanel() {
    // The settings outlive a test, so each one starts from fresh defaults.
    TZRFormGlobals::GetInstance() = {};
    TZRFormGlobals::GetInstance().MonitorDpiFunction = [](const QScreen& monitor) {
      return static_cast<int>(monitor.logicalDotsPerInch());
    };
    form.resize(800, 600);
    form.setCentralWidget(new QWidget);
    form.addDockWidget(Qt::LeftDockWidgetArea, &panel);
    form.show();
  }

  TZRForm form;
  // Declared after the form and so destroyed before it. The panel then leaves the form's children
  // in time; otherwise the form would delete a member of this class.
  TZRdxDockPanel panel{"Series"};
};

}  // namespace

TEST_F(DockPanel, FloatsAsAWindowThatMaximizes) {
  // The form is 800 wide, so 900 to the right of its center is 500 beyond its edge, too far to
  // dock.
  DragCaption(panel, form.geometry().center() + QPoint(900, 0));
  ASSERT_TRUE(panel.isVisible());
  ASSERT_TRUE(panel.isFloating());
  // Qt by itself floats dock widgets as tool windows, which is a different type.
  EXPECT_EQ(panel.windowType(), Qt::Window);
  const QRect bounds = panel.geometry();

  SendMouse(panel, QEvent::MouseButtonDblClick, Caption(panel));
  // Dragging the caption of a maximized panel must neither move nor restore it; the bounds
  // compared below would show it.
  DragCaption(panel, Caption(panel) + QPoint(100, 100));
  EXPECT_TRUE(panel.isMaximized());
  SendMouse(panel, QEvent::MouseButtonDblClick, Caption(panel));
  EXPECT_FALSE(panel.isMaximized());
  EXPECT_EQ(panel.geometry(), bounds);

  DragCaption(panel, form.mapToGlobal(QPoint(10, 300)));
  EXPECT_TRUE(BecomesTrue([&] { return panel.window() == &form; }));
  EXPECT_TRUE(panel.isVisible());
}

TEST_F(DockPanel, FloatsAgainWhereItWasBeforeItWasMaximized) {
  const QRect bounds(900, 600, 300, 350);
  for (const bool is_docked_maximized : {false, true}) {
    panel.setFloating(true);
    EXPECT_EQ(panel.windowType(), Qt::Window) << "already as it appears, or desktops move it";
    panel.setGeometry(bounds);
    // Without maximizing, the count starts at 0 and two double clicks maximize and restore the
    // panel. Otherwise it starts at 1 and a single one leaves it maximized.
    for (int click = is_docked_maximized; click < 2; ++click)
      SendMouse(panel, QEvent::MouseButtonDblClick, Caption(panel));
    EXPECT_EQ(panel.isMaximized(), is_docked_maximized);
    panel.setFloating(false);
    panel.setFloating(true);
    EXPECT_EQ(panel.geometry(), bounds) << is_docked_maximized;
    panel.setFloating(false);
  }
}

TEST_F(DockPanel, FloatsWhereItIsSeenAlsoFromBehindAnother) {
  TZRdxDockPanel front("Front");
  form.addDockWidget(Qt::LeftDockWidgetArea, &front);
  form.tabifyDockWidget(&panel, &front);
  // Each tab is in front once and so gets laid out; the last one raised leaves the tested panel
  // behind it.
  for (TZRdxDockPanel* each : {&panel, &front}) {
    each->raise();
    QCoreApplication::processEvents();
  }
  panel.setFloating(true);
  EXPECT_TRUE(form.geometry().contains(panel.geometry().center()));
}

TEST_F(DockPanel, OpensAsNarrowAsUsersCanMakeIt) {
  EXPECT_EQ(panel.width(), panel.minimumSizeHint().width());
}

TEST_F(DockPanel, TellsWhenItIsClosed) {
  int closed = 0;
  panel.OnAfterClose = [&] {
    EXPECT_FALSE(panel.isVisible());
    ++closed;
  };
  panel.OnCloseQuery = [] { return false; };
  EXPECT_FALSE(panel.close());
  // Hiding is not closing, so it neither asks nor reports.
  panel.hide();
  panel.show();
  EXPECT_EQ(closed, 0);
  panel.OnCloseQuery = {};
  EXPECT_TRUE(panel.close());
  EXPECT_EQ(closed, 1);
  // Closing a closed panel succeeds but is not reported a second time.
  EXPECT_TRUE(panel.close());
  panel.show();
  panel.hide();
  EXPECT_EQ(closed, 1);
}

TEST_F(DockPanel, IsSeenAgainAfterItWasClosedMinimized) {
  panel.setFloating(true);
  panel.showMinimized();
  EXPECT_TRUE(panel.close());
  panel.show();
  EXPECT_TRUE(panel.isVisible());
  EXPECT_FALSE(panel.isMinimized());
}

TEST_F(DockPanel, AppearsInItsOwnSizeBeforeItFillsTheMonitorAgain) {
  panel.setFloating(true);
  panel.setGeometry(900, 600, 300, 350);
  panel.showMaximized();
  panel.close();
  struct Sizes : QObject {
    QList<int> widths;
    bool eventFilter(QObject* panel, QEvent* event) override {
      if (event->type() == QEvent::WindowStateChange)
        widths += static_cast<QWidget*>(panel)->width();
      return false;
    }
  } sizes;
  panel.installEventFilter(&sizes);
  panel.show();
  EXPECT_TRUE(panel.isMaximized());
  EXPECT_TRUE(sizes.widths.contains(300)) << "desktops take that for the size to go back to";
}

TEST_F(DockPanel, GoesAndComesWithItsForm) {
  panel.setFloating(true);
  for (const bool is_still_open : {true, false}) {
    form.close();
    EXPECT_FALSE(panel.isVisible());
    // Closed by itself while its form is away, the panel must not come back with the form.
    if (!is_still_open) panel.close();
    form.show();
    EXPECT_EQ(panel.isVisible(), is_still_open);
  }

  // What is stored of a closed form has the panel, too.
  panel.setObjectName("panel");
  panel.show();
  form.close();
  form.ApplyStorageJSONStr(form.SaveAndWriteStorageJSONStr());
  form.show();
  EXPECT_TRUE(panel.isVisible());
}

TEST_F(DockPanel, StaysAboveItsFormWhereTheUserClicks) {
  struct Raised : QObject {
    QStringList panels;
    bool eventFilter(QObject* panel, QEvent* event) override {
      if (event->type() == QEvent::ZOrderChange)
        panels += static_cast<QWidget*>(panel)->windowTitle();
      return false;
    }
  } raised;
  TZRdxDockPanel docked("Docked"), maximized("Maximized"), report("Report");
  for (TZRdxDockPanel* each : {&docked, &maximized, &report}) {
    form.addDockWidget(Qt::LeftDockWidgetArea, each);
    each->setFloating(each != &docked);
  }
  panel.setFloating(true);
  maximized.showMaximized();
  // The order of activation sets the expected order: Report first, then Series above it.
  for (TZRdxDockPanel* each : {&report, &panel}) {
    each->activateWindow();
    QCoreApplication::processEvents();
  }
  QDialog find(&form);
  find.setWindowTitle("Find");
  find.show();
  // Installed after the setup, so that only what the form causes is noted.
  for (QWidget* each : QWidgetList{&docked, &maximized, &report, &panel, &find})
    each->installEventFilter(&raised);

  // The docked panel is no window of its own and the maximized one would cover the form, so
  // neither is raised. The dialog comes last and ends on top.
  const QStringList in_their_order{"Report", "Series", "Find"};
  form.activateWindow();
  QCoreApplication::processEvents();
  EXPECT_EQ(raised.panels, in_their_order);
  raised.panels.clear();
  QMouseEvent click(QEvent::MouseButtonPress, QPointF(400, 300),
                    form.mapToGlobal(QPointF(400, 300)), Qt::LeftButton, Qt::LeftButton,
                    Qt::NoModifier);
  // Sent to the native window's object, because a click on a form that is already active brings no
  // new activation.
  QCoreApplication::sendEvent(form.windowHandle(), &click);
  EXPECT_EQ(raised.panels, in_their_order);
}

TEST_F(DockPanel, LeavesItsFormTheKeysWhereverItIs) {
  struct Reader : TZRForm {
    void KeyDown(TZRForm&, QKeyEvent& key) override {
      if (key.key() == Qt::Key_F7) done += "F7 ";
    }
    QString done;
  } reader;
  TZRdxDockPanel notes("Notes");
  reader.addDockWidget(Qt::LeftDockWidgetArea, &notes);
  auto* text = new QLineEdit;
  notes.setWidget(text);
  QAction save;
  save.setShortcut(Qt::CTRL | Qt::Key_S);
  QObject::connect(&save, &QAction::triggered, [&] { reader.done += "save "; });
  reader.addAction(&save);
  reader.show();
  for (const bool floats : {false, true}) {
    reader.done.clear();
    notes.setFloating(floats);
    notes.window()->activateWindow();
    text->setFocus();
    QCoreApplication::processEvents();
    // The key has to enter by the window that holds the panel now: the form's while docked, the
    // panel's own while floating.
    QWindow* const window = notes.window()->windowHandle();
    // This way keys pass Qt's shortcut handling first, which an event sent directly to the widget
    // would skip.
    qt_handleKeyEvent(window, QEvent::KeyPress, Qt::Key_S, Qt::ControlModifier, {}, false, 1);
    qt_handleKeyEvent(window, QEvent::KeyPress, Qt::Key_F7, Qt::NoModifier, {}, false, 1);
    qt_handleKeyEvent(window, QEvent::KeyPress, Qt::Key_A, Qt::NoModifier, "a", false, 1);
    EXPECT_EQ(reader.done, "save F7 ") << floats;
  }
  // One letter from each round: keys that the form leaves alone still reach the control.
  EXPECT_EQ(text->text(), "aa");
  QCoreApplication::processEvents();
  EXPECT_EQ(notes.windowType(), Qt::Window) << "or desktops won't maximize it";
}

TEST_F(DockPanel, ZoomsItsFormWithTheMonitorItFloatsOn) {
  auto* inner = new TZRForm;
  panel.setWidget(inner);
  inner->options.AutoScaleOnMonitorMovement = true;
  inner->show();
  EXPECT_EQ(inner->ZoomFactor(), 1);

  panel.setFloating(true);
  QCoreApplication::processEvents();
  panel.windowHandle()->setScreen(QGuiApplication::screens()[1]);
  EXPECT_TRUE(BecomesTrue([&] { return inner->ZoomFactor() == 1.5; }));

  // Back in the form, which never left the first monitor, the inner form returns to factor 1.
  panel.setFloating(false);
  QCoreApplication::processEvents();
  EXPECT_EQ(inner->ZoomFactor(), 1);
}

TEST_F(DockPanel, GrowsWithItsForm) {
  panel.setObjectName("panel");
  form.options.AutoScaleOnMonitorMovement = true;
  form.resizeDocks({&panel}, {200}, Qt::Horizontal);
  form.windowHandle()->setScreen(QGuiApplication::screens()[1]);
  form.move(2000, 100);
  // The width of 200 is zoomed by 1.5.
  EXPECT_TRUE(BecomesTrue([&] { return panel.width() == 300; }));

  // What is stored is the width for the monitor on which the form opens again.
  const std::string stored = form.SaveAndWriteStorageJSONStr();
  TZRFormGlobals::GetInstance().FormPersistanceLoadEvent = [&](TZRFormStorage& storage) {
    storage.ReadFromJSON(stored);
    return true;
  };
  TZRForm again;
  again.setCentralWidget(new QWidget);
  auto* restored = new TZRdxDockPanel("Series", &again);
  // Qt recognizes docks in a saved layout by their object names, so this must equal the name of
  // the stored panel.
  restored->setObjectName("panel");
  again.addDockWidget(Qt::LeftDockWidgetArea, restored);
  again.show();
  QCoreApplication::processEvents();
  EXPECT_EQ(again.ZoomFactor(), 1.5);
  // Zooming the stored width once more would make it 450.
  EXPECT_EQ(restored->width(), 300);
}
