/*
 * Runs a long job on a thread of its own while the calling thread turns an event loop, so that the
 * window goes on painting. The worker touches no widget itself: progress and the end of the work
 * reach the window's thread through the event queue. After a failure the same window becomes the
 * message, with a button in place of the bar.
 */
#include "installer/setup_form.h"

#include <QApplication>
#include <QCloseEvent>
#include <QEventLoop>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QScopeGuard>
#include <QScreen>
#include <QVBoxLayout>
#include <future>

namespace station {
namespace {

constexpr QSize kSize(291, 72);
constexpr int kFailureWidth = 440;

}  // namespace

TSetupForm::TSetupForm()
    : QWidget(nullptr, Qt::Window | Qt::FramelessWindowHint),
      label_(new QLabel("Tessarondel CD Viewer is installing ...")),
      progress_(new QProgressBar),
      close_(new QPushButton("Close")) {
  QFont font("Segoe UI");
  font.setPixelSize(11);
  setFont(font);
  label_->setAlignment(Qt::AlignHCenter);
  label_->setTextFormat(Qt::PlainText);
  progress_->setRange(0, 100);
  close_->hide();
  close_->setAutoDefault(true);  // Enter presses it, as in a dialog
  connect(close_, &QPushButton::clicked, this, &QWidget::close);

  auto* rows = new QVBoxLayout(this);
  rows->addWidget(label_);
  rows->addWidget(progress_);
  rows->addWidget(close_, 0, Qt::AlignHCenter);
  ResizeAndCenter(kSize);
}

void TSetupForm::ShowDuring(const std::function<void()>& work) {
  QEventLoop until_done;
  is_working_ = true;
  show();
  std::future<void> result = std::async(std::launch::async, [&] {
    // Posts the quit even when `work` throws, or the loop would never end. Being queued, it also
    // counts if the work ends before exec() begins.
    const auto end = qScopeGuard(
        [&] { QMetaObject::invokeMethod(&until_done, &QEventLoop::quit, Qt::QueuedConnection); });
    work();
  });
  until_done.exec();
  result.wait();
  // Must come before get(), which throws again what `work` threw: closeEvent would otherwise
  // refuse to close the failure message.
  is_working_ = false;
  result.get();
}

void TSetupForm::ShowProgress(double done) {
  const int percent = static_cast<int>(done * 100);
  QMetaObject::invokeMethod(progress_, [this, percent] { progress_->setValue(percent); });
}

void TSetupForm::ShowFailure(const std::string& text) {
  label_->setText(QString::fromStdString(text));
  label_->setAlignment(Qt::AlignLeft);
  label_->setWordWrap(true);
  label_->setTextInteractionFlags(Qt::TextSelectableByMouse);  // for whoever is asked for help
  progress_->hide();
  close_->show();
  close_->setFocus();
  ResizeAndCenter({kFailureWidth, layout()->heightForWidth(kFailureWidth)});
  show();
  QApplication::exec();
}

void TSetupForm::closeEvent(QCloseEvent* event) {
  event->setAccepted(!is_working_);
}

void TSetupForm::ResizeAndCenter(QSize size) {
  setFixedSize(size);
  move(screen()->availableGeometry().center() - rect().center());
}

}  // namespace station
