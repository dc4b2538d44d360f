#include "ui/page_control.h"

#include <QApplication>
#include <QHBoxLayout>
#include <QMouseEvent>
#include <QTabBar>
#include <cassert>

#include "ui/form.h"
#include "ui/tool_button.h"

namespace station {

namespace {

// Is clicked wherever the mouse is let go.
class BorderButton : public ToolButton {
  bool hitButton(const QPoint&) const override { return true; }
};

}  // namespace

TZRcxTabSheet::TZRcxTabSheet(QWidget* parent) : QWidget(parent) {
  auto* layout = new QHBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->setSpacing(0);
}

TZRcxTabSheet::~TZRcxTabSheet() {
  SetForm(nullptr);
}

void TZRcxTabSheet::SetForm(std::unique_ptr<TZRForm> form) {
  if (form_) {
    if (auto* offer = Offer()) offer->FormReleasing();
    delete form_;
  }
  form_ = form.release();
  if (!form_) return;
  static_cast<QHBoxLayout*>(layout())->insertWidget(0, form_, 1);
  form_->show();
}

void TZRcxTabSheet::SetBorderButtons(int BorderRight, const std::vector<QIcon>& icons) {
  delete border_;
  border_ = new QWidget;
  border_->setFixedWidth(BorderRight);
  auto* column = new QVBoxLayout(border_);
  constexpr int kGap = 5;  // between buttons, and what they leave of the border's width
  column->setContentsMargins(2, 0, kGap - 2, 0);
  column->setSpacing(kGap);
  column->addStretch();
  for (int i = 0; i < static_cast<int>(icons.size()); ++i) {
    auto* button = new BorderButton;
    button->setIcon(icons[i]);
    button->setFixedSize(BorderRight - kGap, BorderRight - kGap);
    connect(button, &QToolButton::clicked, this, [this, i] {
      if (OnBorderButtonClick) OnBorderButtonClick(i);
    });
    column->insertWidget(1, button);
  }
  layout()->addWidget(border_);
}

IZRTabSheetForm* TZRcxTabSheet::Offer() const {
  return dynamic_cast<IZRTabSheetForm*>(form_.data());
}

void TZRcxTabSheet::showEvent(QShowEvent* event) {
  QWidget::showEvent(event);
  if (auto* offer = Offer(); offer && !event->spontaneous()) offer->SheetShown();
}

void TZRcxTabSheet::hideEvent(QHideEvent* event) {
  QWidget::hideEvent(event);
  if (auto* offer = Offer(); offer && !event->spontaneous()) offer->SheetHidden();
}

TZRcxPageControl::TZRcxPageControl(QWidget* parent) : QTabWidget(parent) {
  connect(this, &QTabWidget::tabCloseRequested, this, &TZRcxPageControl::CloseTab);
  connect(this, &QTabWidget::currentChanged, this, &TZRcxPageControl::HideClosedPage);
  tabBar()->installEventFilter(this);
}

TZRcxTabSheet& TZRcxPageControl::DockForm(std::unique_ptr<TZRForm> form) {
  assert(form);
  const QString title = form->windowTitle().replace('&', "&&");  // no letter to press with Alt
  const bool is_visible = form->isVisible();
  auto* sheet = new TZRcxTabSheet;
  sheet->SetForm(std::move(form));  // first, because a page that is added may show at once
  const int index = addTab(sheet, title);
  if (is_visible || !isTabVisible(currentIndex())) setCurrentIndex(index);
  return *sheet;
}

void TZRcxPageControl::CloseTab(int index) {
  // What forms do when they are asked or told may change the pages.
  const QPointer page = widget(index);
  const auto offer = [&] {
    const auto* sheet = dynamic_cast<TZRcxTabSheet*>(page.data());
    return sheet ? sheet->Offer() : nullptr;
  };
  const bool is_kept = offer() && offer()->HideTabOnClose();
  if (page && page == currentWidget()) SelectNeighborOf(indexOf(page));
  if (is_kept) {
    setTabVisible(indexOf(page), false);
    if (offer()) offer()->TabHiddenOnClose();
    return;
  }
  delete page;
  HideClosedPage();
}

// Where only hidden pages are left, Qt shows one of them, also when the window comes back.
void TZRcxPageControl::HideClosedPage() {
  QWidget* shown = currentWidget();
  if (shown && !isTabVisible(indexOf(shown))) shown->hide();
}

// The next page that can be seen, or else the one before.
void TZRcxPageControl::SelectNeighborOf(int index) {
  int next = index + 1;
  while (next < count() && !isTabVisible(next)) ++next;
  if (next == count()) {
    next = index - 1;
    while (next >= 0 && !isTabVisible(next)) --next;
  }
  if (next >= 0) setCurrentIndex(next);
}

// Qt would also select hidden pages by keys and by the mouse wheel, unless their tabs are disabled.
void TZRcxPageControl::PassOver(const std::function<void()>& select) {
  std::vector<QPointer<QWidget>> hidden;
  for (int i = 0; i < count(); ++i) {
    if (isTabVisible(i) || !isTabEnabled(i) || i == currentIndex()) continue;
    hidden.push_back(widget(i));
    tabBar()->setTabEnabled(i, false);
  }
  select();
  for (const auto& page : hidden)
    if (page) tabBar()->setTabEnabled(indexOf(page), true);
}

// Qt goes by the letter of hidden pages, too.
void TZRcxPageControl::SelectByLetter(const QKeySequence& key) {
  for (int i = 0; i < count(); ++i) {
    if (!isTabVisible(i) || !isTabEnabled(i) || QKeySequence::mnemonic(tabText(i)) != key) continue;
    setCurrentIndex(i);
    return;
  }
}

void TZRcxPageControl::keyPressEvent(QKeyEvent* event) {
  PassOver([&] { QTabWidget::keyPressEvent(event); });
}

bool TZRcxPageControl::eventFilter(QObject* watched, QEvent* event) {
  if (watched == tabBar() &&
      (event->type() == QEvent::KeyPress || event->type() == QEvent::Wheel)) {
    PassOver([&] { watched->event(event); });
    return true;
  }
  if (watched == tabBar() && event->type() == QEvent::Shortcut) {
    SelectByLetter(static_cast<const QShortcutEvent*>(event)->key());
    return true;
  }
  const auto* mouse = dynamic_cast<const QMouseEvent*>(event);
  if (mouse && watched == tabBar() && OnDragDropTab) {
    if (event->type() == QEvent::MouseButtonPress && mouse->button() == Qt::LeftButton) {
      drag_ = Drag{tabBar()->tabAt(mouse->pos()), mouse->pos()};
    } else if (event->type() == QEvent::MouseMove && drag_) {
      return true;  // or else movable tabs would move
    } else if (event->type() == QEvent::MouseButtonRelease && drag_) {
      const Drag drag = *std::exchange(drag_, std::nullopt);
      const int target = tabBar()->tabAt(mouse->pos());
      const bool is_far =
          (mouse->pos() - drag.start).manhattanLength() >= QApplication::startDragDistance();
      if (is_far && drag.tab >= 0 && target >= 0 && target != drag.tab)
        OnDragDropTab(drag.tab, target);
    }
  }
  return QTabWidget::eventFilter(watched, event);
}

}  // namespace station
