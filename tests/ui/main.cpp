#include <gtest/gtest.h>

#include <QApplication>

// Forms live on two monitors that exist only in screens.json.
int main(int count, char** arguments) {
  qputenv("QT_QPA_PLATFORM", "offscreen:configfile=" SCREENS);
  qputenv("QT_ENABLE_HIGHDPI_SCALING", "0");
  const QApplication application(count, arguments);
  testing::InitGoogleTest(&count, arguments);
  return RUN_ALL_TESTS();
}
