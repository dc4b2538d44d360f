#pragma once

#include <QLabel>
#include <QPalette>
#include <QPoint>
#include <QTimer>
#include <chrono>

namespace station {

// A panel without border and background is what a plain widget is.
using TZRPanel = QWidget;

enum class TZRcxLabelStyle { zrtNone, zrtMandatoryText, zrtErrorText };

// A label that can mark a field that must be filled in, or an error.
class TZRcxLabel : public QLabel {
 public:
  using QLabel::QLabel;

  void SetZRLabelStyle(TZRcxLabelStyle style);
  TZRcxLabelStyle ZRLabelStyle() const { return style_; }

 protected:
  void changeEvent(QEvent* event) override;

 private:
  void ApplyLabelColor();

  TZRcxLabelStyle style_ = TZRcxLabelStyle::zrtNone;
  QPalette plain_;  // its own colors without a style
};

// Shows a hint once the mouse has rested.
class TZRHintStyleController {
 public:
  TZRHintStyleController();

  std::chrono::milliseconds PendHintVisibleTime{8000};

  // Half a second from now, unless the mouse has gone far away or another window is in use by then.
  // A hint that waits or is shown ends, also for an empty one. `position` is on the screen.
  void PendShowHint(QPoint position, const QString& Hint, const QString& Caption = {});

 private:
  void ShowHint() const;

  QTimer timer_;
  QPoint position_;
  QPoint cursor_;                    // when the hint was asked for
  const QWidget* window_ = nullptr;  // in use then; may be deleted by now
  QString text_;
};

}  // namespace station
