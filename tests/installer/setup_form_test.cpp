/*
 * Drives the installer's window without a screen. `ShowDuring` keeps the form open while a
 * function works and passes on its exception; `ShowFailure` then blocks until the user closes the
 * message. Since both calls block, the tests look at the form from functions that its event loop
 * runs meanwhile.
 */
#include "installer/setup_form.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QKeyEvent>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QTimer>
#include <chrono>
#include <future>
#include <memory>
#include <stdexcept>

namespace station {
namespace {

class SetupForm : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // `QApplication` keeps references to the count and the arguments, so they have to live as long
    // as it does.
    static int count = 1;
    static char name[] = "test";
    static char* arguments[] = {name, nullptr};
    // Has to be set before the application is made, which picks its platform then.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    application_ = std::make_unique<QApplication>(count, arguments);
  }
  // Before the program ends: by then, Qt has let go of what the application still needs.
  static void TearDownTestSuite() { application_.reset(); }

 private:
  static inline std::unique_ptr<QApplication> application_;
};

TEST_F(SetupForm, StaysAliveWhileTheWorkGoesOn) {
  TSetupForm form;
  std::promise<int> seen;
  form.ShowDuring([&] {
    form.ShowProgress(0.42);
    // Called from another thread, this only queues the function for the form's event loop. The
    // wait below then ends only if that loop goes on during the work.
    QMetaObject::invokeMethod(&form, [&] {
      form.close();  // which has to wait
      // -1 says that `close` got its way although the work was not done.
      seen.set_value(form.isVisible() ? form.findChild<QProgressBar*>()->value() : -1);
    });
    std::future<int> percent = seen.get_future();
    // With a limit, a stuck loop fails the test instead of hanging it.
    ASSERT_EQ(percent.wait_for(std::chrono::minutes(1)), std::future_status::ready);
    EXPECT_EQ(percent.get(), 42);
  });
}

TEST_F(SetupForm, ShowsWhatWentWrongUntilItIsClosed) {
  TSetupForm form;
  std::string cause = "Could not extract ";
  // 618 characters, too many for one line: the label has to wrap them and grow, as its height
  // shows below.
  for (int i = 0; i < 50; ++i) cause += "/a long/path";
  try {
    form.ShowDuring([&] { throw std::runtime_error(cause); });
    FAIL() << "The failure is lost";
  } catch (const std::runtime_error& error) {
    EXPECT_EQ(error.what(), cause);
  }

  // Queued beforehand, because `ShowFailure` returns only when the form is closed.
  QTimer::singleShot(0, &form, [&] {
    const auto* label = form.findChild<QLabel*>();
    EXPECT_EQ(label->text().toStdString(), cause);
    EXPECT_TRUE(form.isVisible());
    EXPECT_GE(label->height(), label->heightForWidth(label->width()));
    QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
    QCoreApplication::sendEvent(form.findChild<QPushButton*>(), &enter);
    // The comma keeps `close` within the condition. Without it, a button that ignores Enter would
    // leave `ShowFailure` waiting forever.
    if (form.isVisible()) ADD_FAILURE() << "Enter does nothing", form.close();
  });
  form.ShowFailure(cause);
  EXPECT_FALSE(form.isVisible());
}

}  // namespace
}  // namespace station
