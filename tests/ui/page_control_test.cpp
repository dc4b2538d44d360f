#include "ui/page_control.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QMouseEvent>
#include <QTabBar>
#include <QToolButton>

#include "ui/form.h"

using namespace station;
using testing::ElementsAre;

namespace {

std::vector<std::string> told;

class ReportForm : public TZRForm, public IZRTabSheetForm {
 public:
  explicit ReportForm(const QString& title, bool is_kept = false) : is_kept_(is_kept) {
    setWindowTitle(title);
  }
  ~ReportForm() override { told.push_back("deleted"); }

  bool HideTabOnClose() override { return is_kept_; }
  void TabHiddenOnClose() override { told.push_back("kept"); }
  void FormReleasing() override { told.push_back("releasing"); }
  void SheetShown() override { told.push_back("shown"); }
  void SheetHidden() override { told.push_back("hidden"); }

 private:
  const bool is_kept_;
};

}  // namespace

class PageControl : public testing::Test {
 protected:
  PageControl() {
    for (const char* title : {"A", "B", "C"})
      pages.DockForm(std::make_unique<ReportForm>(title, true));
    pages.resize(400, 300);
    pages.show();
    told.clear();
  }

  TZRcxPageControl pages;
};

TEST_F(PageControl, HidesPagesWhoseFormsWantToStay) {
  pages.setCurrentIndex(1);
  told.clear();
  pages.CloseTab(1);
  EXPECT_EQ(pages.currentIndex(), 2);
  EXPECT_THAT(told, ElementsAre("hidden", "shown", "kept"));
  pages.CloseTab(2);
  EXPECT_EQ(pages.currentIndex(), 0);
  EXPECT_EQ(pages.count(), 3);
}

TEST_F(PageControl, KeepsHiddenPagesHiddenWhenOthersAreDeleted) {
  TZRcxTabSheet& last = pages.DockForm(std::make_unique<ReportForm>("D"));
  pages.setCurrentWidget(&last);
  pages.CloseTab(2);
  told.clear();
  pages.CloseTab(3);
  EXPECT_EQ(pages.currentIndex(), 1);
  EXPECT_THAT(told, ElementsAre("hidden", "shown", "releasing", "deleted"));

  TZRcxPageControl two;
  two.show();
  const TZRcxTabSheet& kept = two.DockForm(std::make_unique<ReportForm>("E", true));
  two.DockForm(std::make_unique<ReportForm>("F"));
  two.CloseTab(0);
  two.CloseTab(1);
  EXPECT_FALSE(kept.isVisible());
  two.setTabVisible(0, true);
  EXPECT_TRUE(kept.isVisible());
}

TEST_F(PageControl, KeepsClosedPagesHiddenWhenItsWindowComesBack) {
  pages.DockForm(std::make_unique<ReportForm>("D"));
  while (pages.isTabVisible(pages.currentIndex())) pages.CloseTab(pages.currentIndex());
  pages.hide();
  pages.show();
  EXPECT_EQ(pages.count(), 3);
  for (int i = 0; i < 3; ++i) EXPECT_FALSE(pages.widget(i)->isVisible()) << i;
}

TEST_F(PageControl, PassesOverClosedPagesByKeysAndByTheWheel) {
  QWidget& tabs = *pages.tabBar();
  const auto press = [](QWidget& widget, Qt::Key key, Qt::KeyboardModifiers modifiers) {
    QKeyEvent event(QEvent::KeyPress, key, modifiers);
    QCoreApplication::sendEvent(&widget, &event);
  };
  pages.CloseTab(1);
  pages.setCurrentIndex(0);
  press(tabs, Qt::Key_Right, {});
  EXPECT_EQ(pages.currentIndex(), 2);
  press(pages, Qt::Key_Backtab, Qt::ControlModifier | Qt::ShiftModifier);
  EXPECT_EQ(pages.currentIndex(), 0);
  QWheelEvent down({5, 5}, tabs.mapToGlobal(QPointF(5, 5)), {}, {0, -120}, {}, {},
                   Qt::NoScrollPhase, false);
  QCoreApplication::sendEvent(&tabs, &down);
  EXPECT_EQ(pages.currentIndex(), 2);
  for (const int i : {0, 1, 2}) pages.setTabText(i, i == 0 ? "A" : "&Report");
  pages.setCurrentIndex(0);
  QShortcutEvent letter(QKeySequence::mnemonic("&Report"), 0);
  QCoreApplication::sendEvent(&tabs, &letter);
  EXPECT_EQ(pages.currentIndex(), 2);
  pages.setTabVisible(1, true);
  EXPECT_TRUE(pages.isTabEnabled(1));
}

TEST_F(PageControl, DeletesNoOtherPageWhenAFormChangesThemAsItIsAsked) {
  struct BusyForm : ReportForm {
    explicit BusyForm(TZRcxPageControl& pages) : ReportForm("D"), pages_(pages) {}
    bool HideTabOnClose() override {
      delete pages_.widget(0);
      return false;
    }
    TZRcxPageControl& pages_;
  };
  pages.DockForm(std::make_unique<BusyForm>(pages));
  pages.DockForm(std::make_unique<ReportForm>("E"));
  pages.CloseTab(3);
  ASSERT_EQ(pages.count(), 3);
  EXPECT_EQ(pages.tabText(2), "E");
}

TEST_F(PageControl, ShowsAFormThatIsDockedWhereNoPageIsLeft) {
  TZRcxPageControl empty;
  empty.show();
  empty.DockForm(std::make_unique<ReportForm>("D", true));
  EXPECT_THAT(told, ElementsAre("shown"));
  empty.CloseTab(0);
  told.clear();
  empty.DockForm(std::make_unique<ReportForm>("E"));
  EXPECT_EQ(empty.currentIndex(), 1);
  EXPECT_THAT(told, ElementsAre("shown"));
}

TEST_F(PageControl, DeletesAFormWithItsPageOrWhenAnotherTakesItsPlace) {
  TZRcxTabSheet& sheet = pages.DockForm(std::make_unique<ReportForm>("Neck & spine"));
  EXPECT_EQ(pages.tabText(3), "Neck && spine") << "so that the tab shows the title";
  sheet.SetForm(std::make_unique<TZRForm>());
  EXPECT_THAT(told, ElementsAre("releasing", "deleted"));
  sheet.SetForm(std::make_unique<ReportForm>("E"));
  told.clear();
  pages.CloseTab(3);
  EXPECT_THAT(told, ElementsAre("releasing", "deleted"));
  EXPECT_EQ(pages.count(), 3);

  TZRcxTabSheet& other = pages.DockForm(std::make_unique<ReportForm>("F"));
  delete other.Form();
  EXPECT_EQ(other.Form(), nullptr);
}

TEST_F(PageControl, StacksButtonsFromTheBottomOfTheBorder) {
  auto& sheet = static_cast<TZRcxTabSheet&>(*pages.widget(0));
  sheet.SetBorderButtons(20, std::vector<QIcon>(3));
  int clicked = -1;
  sheet.OnBorderButtonClick = [&](int index) { clicked = index; };
  QCoreApplication::processEvents();

  std::vector<QRect> places;
  for (QToolButton* button : sheet.findChildren<QToolButton*>()) {
    places.push_back({button->mapTo(&sheet, QPoint()), button->size()});
    if (places.size() != 2) continue;
    const QPoint away(-100, -100);
    for (const auto& [type, place] :
         {std::pair(QEvent::MouseButtonPress, QPoint(5, 5)), std::pair(QEvent::MouseMove, away),
          std::pair(QEvent::MouseButtonRelease, away)}) {
      QMouseEvent event(type, place, button->mapToGlobal(place), Qt::LeftButton, Qt::LeftButton,
                        Qt::NoModifier);
      QCoreApplication::sendEvent(button, &event);
    }
  }
  const int left = sheet.width() - 18, bottom = sheet.height();
  EXPECT_THAT(places,
              ElementsAre(QRect(left, bottom - 15, 15, 15), QRect(left, bottom - 35, 15, 15),
                          QRect(left, bottom - 55, 15, 15)));
  EXPECT_EQ(clicked, 1);
  EXPECT_EQ(sheet.Form()->width(), sheet.width() - 20);
}

TEST_F(PageControl, ReportsTabsThatAreDroppedOnOthers) {
  std::vector<std::pair<int, int>> dropped;
  pages.OnDragDropTab = [&](int from, int to) { dropped.emplace_back(from, to); };
  pages.setMovable(true);
  QTabBar& bar = *pages.tabBar();
  const QPoint outside(0, 200);
  for (const auto& [from, to] : {std::pair(bar.tabRect(0).center(), bar.tabRect(1).center()),
                                 std::pair(bar.tabRect(1).center(), bar.tabRect(1).center()),
                                 std::pair(bar.tabRect(1).center(), outside)}) {
    for (const auto& [type, place] :
         {std::pair(QEvent::MouseButtonPress, from), std::pair(QEvent::MouseMove, to),
          std::pair(QEvent::MouseButtonRelease, to)}) {
      QMouseEvent event(type, place, bar.mapToGlobal(place), Qt::LeftButton, Qt::LeftButton,
                        Qt::NoModifier);
      QCoreApplication::sendEvent(&bar, &event);
    }
  }
  EXPECT_THAT(dropped, ElementsAre(std::pair(0, 1)));
  EXPECT_EQ(pages.tabText(0), "A");
}
