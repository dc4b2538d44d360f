#include "ui/labels.h"

#include <QApplication>
#include <QCursor>
#include <QEvent>
#include <QLineF>
#include <QToolTip>

#include "ui/colors.h"

namespace station {

namespace {

using namespace std::chrono_literals;

QString Html(const QString& text) {
  return text.toHtmlEscaped().replace('\n', "<br>");
}

}  // namespace

void TZRcxLabel::SetZRLabelStyle(TZRcxLabelStyle style) {
  if (style == style_) return;
  if (style_ == TZRcxLabelStyle::zrtNone) plain_ = palette();
  style_ = style;
  QFont font = this->font();
  font.setBold(style != TZRcxLabelStyle::zrtNone);
  setFont(font);
  if (style == TZRcxLabelStyle::zrtNone) {
    setPalette(plain_);
  } else {
    ApplyLabelColor();
  }
}

void TZRcxLabel::changeEvent(QEvent* event) {
  QLabel::changeEvent(event);
  if (event->type() == QEvent::PaletteChange) ApplyLabelColor();
}

void TZRcxLabel::ApplyLabelColor() {
  if (style_ == TZRcxLabelStyle::zrtNone) return;
  const int slot = style_ == TZRcxLabelStyle::zrtErrorText ? kErrorText : kMandatoryText;
  const QColor color = ToQColor(GetSkinColor(slot));
  QPalette colors = palette();
  if (colors.color(QPalette::WindowText) == color) return;
  colors.setColor(QPalette::WindowText, color);
  setPalette(colors);
}

TZRHintStyleController::TZRHintStyleController() {
  timer_.setSingleShot(true);
  timer_.setInterval(500ms);
  timer_.callOnTimeout([this] { ShowHint(); });
}

void TZRHintStyleController::PendShowHint(QPoint position, const QString& Hint,
                                          const QString& Caption) {
  QToolTip::hideText();
  timer_.stop();
  if (Hint.isEmpty()) return;
  position_ = position;
  cursor_ = QCursor::pos();
  window_ = QApplication::activeWindow();
  const QString title = Caption.isEmpty() ? "" : "<b>" + Html(Caption) + "</b><br>";
  text_ = "<qt>" + title + Html(Hint) + "</qt>";
  timer_.start();
}

void TZRHintStyleController::ShowHint() const {
  constexpr double kFarAway = 300;
  if (QLineF(cursor_, QCursor::pos()).length() >= kFarAway) return;
  // A click has opened or closed one. Qt then also hides a hint that is shown.
  if (window_ && QApplication::activeWindow() != window_) return;
  // Without a widget, Qt measures the text for the primary monitor. On a denser one it is cut off.
  QWidget* const widget = QApplication::widgetAt(cursor_);
  QToolTip::showText(position_, text_, widget, {}, static_cast<int>(PendHintVisibleTime.count()));
}

}  // namespace station
