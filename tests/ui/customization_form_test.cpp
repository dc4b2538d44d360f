/*
 * Drives the window for arranging toolbars as a user would and compares the toolbars, actions and
 * lists afterwards. The fixture builds a form with three counted commands and one toolbar, opens
 * the customization window and collects its lists. Tests then find lists and buttons by their
 * texts and send synthetic mouse or key events, the mouse ones at global positions. To open the
 * window anew, a test first closes it and delivers the deferred deletion, because the opening
 * helper accepts exactly one such window among the form's children.
 */
#include "ui/customization_form.h"

#include <gmock/gmock.h>

#include <QAction>
#include <QApplication>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMouseEvent>
#include <QPointer>
#include <QPushButton>
#include <QTabWidget>
#include <QToolBar>

#include "ui/form_globals.h"

using namespace station;
using testing::ElementsAre;

namespace {

class Customization : public testing::Test {
 protected:
  Customization() {
    for (const char* name : {"Open", "Print", "Send"}) {
      auto* command = new QAction(name, &form);
      QObject::connect(command, &QAction::triggered, [this] { ++runs; });
      commands.append(command);
    }
    commands[1]->setStatusTip("Prints the selected images");
    bar = form.addToolBar("Study");
    // Print stays out, so that a test can drop it between the other two.
    bar->addActions({commands[0], commands[2]});
    form.setCentralWidget(new QWidget);
    form.resize(600, 400);
    form.show();
    Open();
  }

  void Open() {
    TZRdxBarCustomizationForm::Customize(form, {{"Study", commands}});
    customization = nullptr;
    int count = 0;
    for (QObject* child : form.children()) {
      if (auto* found = dynamic_cast<TZRdxBarCustomizationForm*>(child)) {
        customization = found;
        ++count;
      }
    }
    // ASSERT_EQ returns from the function it is in, which compiles in a void method but not in a
    // constructor.
    ASSERT_EQ(count, 1);
    customization->move(700, 0);
    QCoreApplication::processEvents();
    // Collected anew at each opening, since the lists of a deleted window are gone.
    lists = customization->findChildren<QListWidget*>();
  }

  QListWidget& List(const QString& first_row) {
    for (QListWidget* list : lists)
      if (list->count() && list->item(0)->text() == first_row) return *list;
    // Throwing makes the test fail here instead of going on with a reference to nothing.
    throw std::runtime_error("No such list");
  }

  QPushButton& Button(const QString& text) {
    for (QPushButton* button : customization->findChildren<QPushButton*>())
      if (button->text() == text) return *button;
    throw std::runtime_error("No such button");
  }

  // Takes a global place and maps it to the widget. The event goes straight to that widget even if
  // the place lies outside it, as it does for a widget that holds the mouse during a drag. On
  // release, the button is no longer among those held down.
  static void Send(QWidget& widget, QEvent::Type type, QPoint place) {
    const bool is_up = type == QEvent::MouseButtonRelease;
    QMouseEvent event(type, widget.mapFromGlobal(place), place, Qt::LeftButton,
                      is_up ? Qt::NoButton : Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(&widget, &event);
  }

  static void Drag(QWidget& source, QPoint start, QPoint end) {
    Send(source, QEvent::MouseButtonPress, start);
    Send(source, QEvent::MouseMove, end);
    Send(source, QEvent::MouseButtonRelease, end);
    QCoreApplication::processEvents();
  }

  static QPoint Middle(const QWidget& widget) { return widget.mapToGlobal(widget.rect().center()); }

  TZRForm form;
  QList<QAction*> commands;
  QToolBar* bar;
  int runs = 0;
  TZRdxBarCustomizationForm* customization;
  QList<QListWidget*> lists;
};

}  // namespace

TEST_F(Customization, DragsCommandsToToolBarsAndBack) {
  QListWidget& list = List("Open");
  // Item views get their mouse events in the viewport, and visualItemRect() is relative to it,
  // too.
  QWidget& rows = *list.viewport();
  const QPoint print = rows.mapToGlobal(list.visualItemRect(list.item(1)).center());
  Drag(rows, print, Middle(*bar->widgetForAction(commands[2])));
  EXPECT_THAT(bar->actions(), ElementsAre(commands[0], commands[1], commands[2]));

  QWidget& button = *bar->widgetForAction(commands[1]);
  // The middle of the form is neither a toolbar nor the list, so the command stays where it was
  // and the bar still has three.
  Drag(button, Middle(button), Middle(*form.centralWidget()));
  EXPECT_EQ(bar->actions().size(), 3);
  Drag(button, Middle(button), Middle(rows));
  EXPECT_THAT(bar->actions(), ElementsAre(commands[0], commands[2]));
}

TEST_F(Customization, StaysTranslatedWhenAnotherCommandIsSelected) {
  customization->close();
  // A deferred deletion waits for an event loop, so it is delivered by hand. Otherwise the old
  // window could still be a child of the form and Open() would count two.
  QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
  TZRFormGlobals::GetInstance().Localizer = [](QWidget& translated) {
    for (QLabel* label : translated.findChildren<QLabel*>()) label->setText("Text");
  };
  Open();
  // With the localizer gone, a text that the window changes later can't be translated a second
  // time; it has to remember the translated one.
  TZRFormGlobals::GetInstance() = {};
  const auto shown = [&] {
    QStringList texts;
    for (QLabel* label : customization->findChildren<QLabel*>())
      if (label->isVisible() && !label->text().isEmpty()) texts.append(label->text());
    return texts;
  };
  QListWidget& list = List("Open");
  list.setCurrentRow(1);
  EXPECT_TRUE(shown().contains("Prints the selected images"));
  // Row -1 selects nothing, so the tip of Print must give way to the translated text, which makes
  // four equal labels.
  list.setCurrentRow(-1);
  EXPECT_EQ(shown(), QStringList(4, "Text"));
}

TEST_F(Customization, RunsNoCommandsWhileItIsOpen) {
  QWidget& button = *bar->widgetForAction(commands[0]);
  const auto click = [&] {
    Send(button, QEvent::MouseButtonPress, Middle(button));
    Send(button, QEvent::MouseButtonRelease, Middle(button));
  };
  click();
  EXPECT_EQ(runs, 0);
  Open();  // does nothing
  customization->close();
  QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
  click();
  // Exactly one run shows both that the button works again and that the earlier click wasn't
  // merely postponed.
  EXPECT_EQ(runs, 1);
}

TEST_F(Customization, EndsWithItsForm) {
  form.close();
  EXPECT_FALSE(customization->isVisible());
}

TEST_F(Customization, EndsWithTheEnterKeyButNotWhileABarIsNamed) {
  const auto press_enter = [](QWidget& widget) {
    QKeyEvent event(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
    QCoreApplication::sendEvent(&widget, &event);
    QCoreApplication::processEvents();
  };
  customization->findChild<QTabWidget*>()->setCurrentIndex(0);
  press_enter(Button("&New"));
  QListWidget& bars = List("Study");
  // The editor is a child of the list only while a name is being edited, so null here would mean
  // that Enter on the button started no editing.
  auto* name = bars.findChild<QLineEdit*>();
  ASSERT_TRUE(name);
  name->setText("Mine");
  press_enter(*name);
  EXPECT_EQ(bars.item(1)->text(), "Mine");
  EXPECT_TRUE(customization->isVisible());
  const QPointer<QWidget> window(customization);  // which goes when it is closed
  press_enter(bars);
  EXPECT_FALSE(window && window->isVisible());
}

TEST_F(Customization, LetsUsersMakeToolBarsOfTheirOwn) {
  customization->findChild<QTabWidget*>()->setCurrentIndex(0);
  QListWidget& bars = List("Study");
  bars.setCurrentRow(0);
  EXPECT_FALSE(Button("&Delete").isEnabled());

  Button("&New").click();
  ASSERT_EQ(bars.count(), 2);
  auto* own = form.findChild<QToolBar*>("Custom 1");
  ASSERT_TRUE(own);
  bars.item(1)->setText("Mine");
  EXPECT_EQ(own->windowTitle(), "Mine");
  bars.item(1)->setText(" ");
  // A blank name is refused and the former one comes back.
  EXPECT_EQ(bars.item(1)->text(), "Mine");
  bars.item(1)->setCheckState(Qt::Unchecked);
  EXPECT_TRUE(own->isHidden());
  own->toggleViewAction()->trigger();  // as the menu of the form's toolbars does
  EXPECT_EQ(bars.item(1)->checkState(), Qt::Checked);
  bars.item(1)->setText("Still mine");
  // Renaming changes the same list item that holds the check mark, and must not hide the bar
  // again.
  EXPECT_FALSE(own->isHidden());

  // No row is selected in between, so the new bar must have become the current one by itself.
  Button("&Delete").click();
  EXPECT_EQ(bars.count(), 1);
  EXPECT_FALSE(form.findChild<QToolBar*>("Custom 1"));

  delete bar;
  EXPECT_EQ(bars.count(), 0) << "the program has taken it away";
}
