#pragma once

#include <QWidget>
#include <functional>
#include <string>

class QLabel;
class QProgressBar;
class QPushButton;

namespace station {

// The small window that the patient sees while the station is being installed, and that says why
// when it can't be.
class TSetupForm : public QWidget {
 public:
  TSetupForm();

  // Shows the window and waits until `work`, which runs on a thread of its own, has ended. Throws
  // what that throws. The window can't be closed meanwhile.
  void ShowDuring(const std::function<void()>& work);

  // The share that is done, 0 to 1. Any thread may call it.
  void ShowProgress(double done);

  // Waits until the patient has read the text and closes the window.
  void ShowFailure(const std::string& text);

 protected:
  void closeEvent(QCloseEvent* event) override;

 private:
  void ResizeAndCenter(QSize size);

  QLabel* label_;
  QProgressBar* progress_;
  QPushButton* close_;
  bool is_working_ = false;
};

}  // namespace station
