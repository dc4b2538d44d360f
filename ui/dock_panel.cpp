#include "ui/dock_panel.h"

#include <QCloseEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QStyle>
#include <QToolButton>
#include <utility>

namespace station {
namespace {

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
  QToolButton& AddButton(QStyle::StandardPixmap icon, const QString& hint, Action action) {
    auto* button = new QToolButton;
    button->setIcon(style()->standardIcon(icon));
    button->setToolTip(hint);
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::NoFocus);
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
  auto& minimize =
      bar->AddButton(QStyle::SP_TitleBarMinButton, "Minimize", [this] { showMinimized(); });
  auto& maximize =
      bar->AddButton(QStyle::SP_TitleBarMaxButton, "Maximize", [this] { ToggleMaximized(); });
  auto& dock = bar->AddButton(QStyle::SP_TitleBarNormalButton, "Dock or undock",
                              [this] { setFloating(!isFloating()); });
  auto& close = bar->AddButton(QStyle::SP_TitleBarCloseButton, "Close", [this] { this->close(); });
  setTitleBarWidget(bar);

  const auto show_buttons = [this, &minimize, &maximize, &dock, &close] {
    minimize.setVisible(isFloating());
    maximize.setVisible(isFloating());
    dock.setVisible(features() & DockWidgetFloatable);
    close.setVisible(features() & DockWidgetClosable);
  };
  show_buttons();
  connect(this, &QDockWidget::featuresChanged, bar, show_buttons);
  connect(this, &QDockWidget::topLevelChanged, bar, show_buttons);
  // Not at once: Qt hasn't finished with the window then.
  connect(
      this, &QDockWidget::topLevelChanged, this, [this] { BecomeWindow(); }, Qt::QueuedConnection);
}

// Qt floats panels as tool windows, which no desktop maximizes.
void TZRdxDockPanel::BecomeWindow() {
  const bool is_dragged = windowFlags() & Qt::X11BypassWindowManagerHint;
  if (!isFloating() || is_dragged || windowType() == Qt::Window) return;
  const bool was_visible = isVisible();
  setWindowFlags((windowFlags() & ~Qt::WindowType_Mask) | Qt::Window);
  setVisible(was_visible);
}

void TZRdxDockPanel::ToggleMaximized() {
  setWindowState(windowState() ^ Qt::WindowMaximized);
}

bool TZRdxDockPanel::event(QEvent* event) {
  if (event->type() == QEvent::MouseButtonDblClick && isFloating() &&
      titleBarWidget()->geometry().contains(static_cast<QMouseEvent*>(event)->pos())) {
    ToggleMaximized();
    return true;
  }
  const bool is_handled = QDockWidget::event(event);
  if (event->type() == QEvent::MouseButtonRelease) BecomeWindow();
  return is_handled;
}

void TZRdxDockPanel::closeEvent(QCloseEvent* event) {
  if (OnCloseQuery && !OnCloseQuery()) {
    event->ignore();
    return;
  }
  QDockWidget::closeEvent(event);
  is_closing_ = event->isAccepted();
}

void TZRdxDockPanel::hideEvent(QHideEvent* event) {
  QDockWidget::hideEvent(event);
  if (std::exchange(is_closing_, false) && OnAfterClose) OnAfterClose();
}

}  // namespace station
