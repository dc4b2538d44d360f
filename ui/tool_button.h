#pragma once

#include <QToolButton>

namespace station {

// Can be deleted by its own click, with the form around it. Qt's is still used after that.
class ToolButton : public QToolButton {
 public:
  using QToolButton::QToolButton;

 protected:
  void mouseReleaseEvent(QMouseEvent* event) override { QAbstractButton::mouseReleaseEvent(event); }
};

}  // namespace station
