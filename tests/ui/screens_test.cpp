/*
 * Needs two screens, of 96 and 144 dots per inch, and checks that each reports its own.
 */
#include <gtest/gtest.h>

#include <QGuiApplication>
#include <QScreen>

TEST(Screens, TellTheirOwnDensity) {
  const auto screens = QGuiApplication::screens();
  ASSERT_EQ(screens.size(), 2);
  EXPECT_EQ(screens[0]->logicalDotsPerInch(), 96);
  EXPECT_EQ(screens[1]->logicalDotsPerInch(), 144);
}
