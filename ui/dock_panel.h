#pragma once

#include <QDockWidget>
#include <functional>

namespace station {

// A panel at the edge of a form. Dragged away from there it becomes a window of its own, which can
// be minimized and maximized, and which docks again where it is dropped.
class TZRdxDockPanel : public QDockWidget {
 public:
  explicit TZRdxDockPanel(const QString& caption, QWidget* owner = nullptr);

  void setVisible(bool visible) override;
  // Closes a floating panel together with its form, and opens it again with that.
  void FollowForm(bool is_shown);
  // Desktops put a form above its floating panels whenever the user clicks on it. This brings them
  // back, but for those that fill a monitor: nobody would get to the form.
  static void RaiseAbove(const QWidget& form);

  std::function<bool()> OnCloseQuery;  // false keeps the panel open
  std::function<void()> OnAfterClose;  // when the user has closed it; it still exists then

 protected:
  bool event(QEvent* event) override;
  void closeEvent(QCloseEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  void ToggleMaximized();
  void ShareKeys(const QEvent& event);

  int last_use_ = 0;  // counts up: of two panels, the one used last lies above the other
  bool is_closing_ = false;
  bool waits_for_form_ = false;
  bool is_shrinking_ = false;  // from the size of a monitor
};

}  // namespace station
