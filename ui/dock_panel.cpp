#include "ui/dock_panel.h"

#include <QApplication>
#include <QCloseEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QPainter>
#include <QTimer>
#include <QWindow>
#include <algorithm>
#include <chrono>
#include <utility>
#include <vector>

#include "ui/tool_button.h"

namespace station {
namespace {

using namespace std::chrono_literals;

// Lines on a field of 10 by 10.
using Drawing = std::vector<QPolygonF>;
const Drawing kMinimize = {{{{1, 8}, {9, 8}}}};
const Drawing kMaximize = {{{{1, 1}, {9, 1}, {9, 9}, {1, 9}, {1, 1}}}};
const Drawing kDock = {{{{1, 4}, {6, 4}, {6, 9}, {1, 9}, {1, 4}}},
                       {{{4, 4}, {4, 1}, {9, 1}, {9, 6}, {6, 6}}}};
const Drawing kClose = {{{{1, 1}, {9, 9}}}, {{{9, 1}, {1, 9}}}};

// As high as the text of the caption; the icons of styles keep their size on every monitor.
class CaptionButton : public ToolButton {
 public:
  CaptionButton(const Drawing& drawing, const QString& hint) : drawing_(drawing) {
    setToolTip(hint);
    setAutoRaise(true);
    setFocusPolicy(Qt::NoFocus);
  }

  QSize sizeHint() const override {
    const int edge = fontMetrics().height() * 4 / 3;
    return {edge, edge};
  }

 protected:
  void paintEvent(QPaintEvent* event) override {
    QToolButton::paintEvent(event);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(width() / 4.0, height() / 4.0);
    painter.scale(width() / 20.0, height() / 20.0);
    painter.setPen(QPen(palette().color(QPalette::ButtonText), 1));
    for (const QPolygonF& line : drawing_) painter.drawPolyline(line);
  }

 private:
  const Drawing& drawing_;
};

// The caption with its buttons. What they don't use of the mouse is the panel's, which is dragged
// by it.
class CaptionBar : public QWidget {
 public:
  explicit CaptionBar(TZRdxDockPanel& panel) : layout_(new QHBoxLayout(this)) {
    auto* caption = new QLabel(panel.windowTitle());
    QObject::connect(&panel, &QWidget::windowTitleChanged, caption, &QLabel::setText);
    layout_->setContentsMargins(6, 2, 2, 2);
    layout_->setSpacing(0);
    layout_->addWidget(caption, 1);
  }

  template <typename Action>
  QToolButton& AddButton(const Drawing& drawing, const QString& hint, Action action) {
    auto* button = new CaptionButton(drawing, hint);
    QObject::connect(button, &QToolButton::clicked, this, action);
    layout_->addWidget(button);
    return *button;
  }

 private:
  QHBoxLayout* layout_;
};

}  // namespace

TZRdxDockPanel::TZRdxDockPanel(const QString& caption, QWidget* owner)
    : QDockWidget(caption, owner) {
  resize(140, 185);
  auto* bar = new CaptionBar(*this);
  auto& minimize = bar->AddButton(kMinimize, "Minimize", [this] { showMinimized(); });
  auto& maximize = bar->AddButton(kMaximize, "Maximize", [this] { ToggleMaximized(); });
  auto& dock = bar->AddButton(kDock, "Dock or undock", [this] { setFloating(!isFloating()); });
  auto& close = bar->AddButton(kClose, "Close", [this] { this->close(); });
  setTitleBarWidget(bar);

  const auto show_buttons = [this, &minimize, &maximize, &dock, &close] {
    minimize.setVisible(isFloating());
    maximize.setVisible(isFloating());
    dock.setVisible(features() & DockWidgetFloatable);
    close.setVisible(features() & DockWidgetClosable);
  };
  // A panel may be too narrow for what only floating ones have.
  minimize.hide();
  maximize.hide();
  connect(this, &QDockWidget::featuresChanged, bar, show_buttons);
  connect(this, &QDockWidget::topLevelChanged, bar, show_buttons);
  connect(this, &QDockWidget::visibilityChanged, bar, show_buttons);  // a form got the new panel
}

// Qt floats panels as tool windows, which no desktop maximizes. Desktops forget the place of a
// window that changes its type, so it is made with the right one.
void TZRdxDockPanel::setVisible(bool visible) {
  if (std::exchange(waits_for_form_, false)) setAttribute(Qt::WA_WState_Hidden);
  const bool is_dragged = windowFlags() & Qt::X11BypassWindowManagerHint;
  if (visible && isFloating() && !is_dragged && windowType() == Qt::Tool)
    setWindowFlags((windowFlags() & ~Qt::WindowType_Mask) | Qt::Window);
  const bool appears = visible && isFloating() && !is_dragged && !isVisible();
  // Qt keeps a panel that lies behind another one's tab somewhere beyond the screen, and maybe as
  // large as that.
  if (appears && !QGuiApplication::screenAt(geometry().center()) && parentWidget())
    setGeometry({parentWidget()->mapToGlobal(QPoint()), size().boundedTo(parentWidget()->size())});
  if (appears && isMaximized()) {
    // Desktops take the size in which a window appears for the one that it goes back to.
    const QRect bounds = normalGeometry();
    setWindowState(windowState() & ~Qt::WindowMaximized);
    setGeometry(bounds);
    setWindowState(windowState() | Qt::WindowMaximized);
  }
  QDockWidget::setVisible(visible);
  if (!appears) return;
  // Not every desktop tells where it has put a window without a frame. Qt may take the corner of
  // the screen for the place then, and open the panel's lists and menus there.
  QTimer::singleShot(200ms, this, [this, place = pos()] {
    if (isFloating() && isVisible() && windowState() == Qt::WindowNoState &&
        windowHandle()->position().isNull())
      windowHandle()->setPosition(pos().isNull() ? place : pos());
  });
}

void TZRdxDockPanel::FollowForm(bool is_shown) {
  if (is_shown) {
    if (waits_for_form_) show();
  } else if (isFloating() && isVisible()) {
    hide();
    waits_for_form_ = true;
    setAttribute(Qt::WA_WState_Hidden, false);  // it is stored as open, like a docked one
  }
}

void TZRdxDockPanel::RaiseAbove(const QWidget& form) {
  if (QApplication::activeModalWidget()) return;  // a question lies above them all
  auto panels = form.findChildren<TZRdxDockPanel*>();
  std::ranges::stable_sort(panels, {}, &TZRdxDockPanel::last_use_);
  for (TZRdxDockPanel* panel : panels)
    if (panel->isFloating() && !panel->isMaximized()) panel->raise();
  // Desktops keep these above the form by themselves, but not above its panels.
  for (QWidget* own : form.findChildren<QWidget*>())
    if (own->isVisible() && (own->windowType() == Qt::Dialog || own->windowType() == Qt::Tool))
      own->raise();
}

void TZRdxDockPanel::ToggleMaximized() {
  is_shrinking_ = isMaximized();
  setWindowState(windowState() ^ Qt::WindowMaximized);
}

// A form sees the keys of its own window, and Qt gives it those of its tool windows that are its
// shortcuts. Both hold for a panel that floats, too.
void TZRdxDockPanel::ShareKeys(const QEvent& event) {
  if (event.type() == QEvent::WinIdChange && windowHandle() && parentWidget())
    windowHandle()->installEventFilter(parentWidget());
  if (event.type() != QEvent::ShortcutOverride || !isFloating()) return;
  const auto set_type = [this](Qt::WindowType type) {
    overrideWindowFlags((windowFlags() & ~Qt::WindowType_Mask) | type);
  };
  set_type(Qt::Tool);  // Qt looks for the shortcut right after this event
  QTimer::singleShot(0, this, [this, set_type] {
    if (isFloating() && windowType() == Qt::Tool) set_type(Qt::Window);
  });
}

bool TZRdxDockPanel::event(QEvent* event) {
  ShareKeys(*event);
  static int uses = 0;
  if (event->type() == QEvent::WindowActivate && isFloating()) last_use_ = ++uses;
  if (event->type() == QEvent::MouseButtonDblClick && isFloating() &&
      titleBarWidget()->geometry().contains(static_cast<QMouseEvent*>(event)->pos())) {
    ToggleMaximized();
    return true;
  }
  // Dragged, one that fills a monitor would stay as large, with its buttons beyond the edge.
  if (event->type() == QEvent::MouseButtonPress && isMaximized()) return true;
  // A panel floats again where it was last resized, for Qt. That shall neither be a whole monitor
  // nor the corner of one, from where a maximized panel goes back to its place.
  if (event->type() == QEvent::Resize && isMaximized()) return QWidget::event(event);
  const bool is_handled = QDockWidget::event(event);
  if (event->type() == QEvent::Move && std::exchange(is_shrinking_, false)) {
    QResizeEvent in_place(size(), size());
    QDockWidget::event(&in_place);
  }
  return is_handled;
}

void TZRdxDockPanel::closeEvent(QCloseEvent* event) {
  if (OnCloseQuery && !OnCloseQuery()) {
    event->ignore();
    return;
  }
  waits_for_form_ = false;
  QDockWidget::closeEvent(event);
  is_closing_ = event->isAccepted() && isVisible();  // the program may close it twice
}

void TZRdxDockPanel::hideEvent(QHideEvent* event) {
  QDockWidget::hideEvent(event);
  if (!std::exchange(is_closing_, false)) return;
  setWindowState(windowState() & ~Qt::WindowMinimized);  // or it would open again unseen
  if (OnAfterClose) OnAfterClose();
}

}  // namespace station
