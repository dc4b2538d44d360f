#include "foundation/monitor_layout.h"

#include "gmock/gmock.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Optional;

TEST(MonitorLayout, DividesMonitorsIntoParts) {
  MonitorLayout layout(
      {{{0, 0, 1920, 1080}, {0, 30, 1920, 1080}}, {{1920, 0, 3841, 1200}, {1920, 0, 3800, 1200}}});
  EXPECT_THAT(layout.PartBounds(),
              ElementsAre(TRect{0, 0, 1920, 1080}, TRect{1920, 0, 3841, 1200}));

  layout.SetMonitorSplits(std::vector{1});
  EXPECT_THAT(layout.XEdges(), ElementsAre(0, 960, 1920, 3841));
  EXPECT_THAT(layout.YEdges(), ElementsAre(0, 1080, 1200));
  layout.SetMonitorSplits(std::vector{0, 5});
  EXPECT_THAT(layout.XEdges(), ElementsAre(0, 1920, 2240, 2560, 2880, 3200, 3520, 3841))
      << "3520.8 as well, where parts meet at 3521";
  layout.SetMonitorSplits(std::vector{0, 1, 5});
  EXPECT_THAT(layout.PartBounds(),
              ElementsAre(TRect{0, 0, 1920, 1080}, TRect{1920, 0, 2880, 1200},
                          TRect{2880, 0, 3841, 1200}));  // 2880.5 goes to the even neighbor
  EXPECT_EQ(layout.GetLargestMonitorWidth(), 1920);
  EXPECT_EQ(layout.GetLargestMonitorHeight(), 1200);

  EXPECT_THAT(layout.GetMonitorSplitRectAtCursor({2880, 5}), Optional(layout.PartBounds()[2]));
  EXPECT_EQ(layout.GetMonitorSplitRectAtCursor({0, 1100}), std::nullopt);
  EXPECT_THAT(layout.FindMonitorSplitWorkArea({2000, 9, 2100, 99}),
              Optional(layout.PartWorkAreas()[1]));
  EXPECT_THAT(layout.FindMonitorSplitWorkArea({1900, 0, 4000, 1200}),
              Optional(layout.PartWorkAreas()[1]));
  EXPECT_EQ(layout.FindMonitorSplitWorkArea({100, 100, 2000, 200}), std::nullopt);
  EXPECT_THAT(MonitorLayout().PartBounds(), IsEmpty());
}

TEST(FormLocationCalculator, BringsWindowsBackOntoAMonitor) {
  const TRect first{0, 0, 1920, 1080};
  const TRect second{1920, 0, 3840, 1080};
  const struct {
    std::vector<TRect> monitors;
    TRect stored;
    TRect expected;
  } cases[] = {
      {{first}, {-2000, 100, -1200, 700}, {0, 100, 800, 700}},
      {{first}, {1720, 100, 2520, 700}, {1720, 100, 2520, 700}},  // 200 pixels are enough
      {{first}, {1770, 100, 2570, 700}, {1120, 100, 1920, 700}},  // 150 aren't
      {{first}, {1800, 1000, 4000, 1600}, {0, 480, 2200, 1080}},  // wider than the monitor
      {{first, second}, {3900, 50, 4100, 250}, {3640, 50, 3840, 250}},
      // The corner is as far from both monitors, but the window lies on the second.
      {{first, second}, {1920, 1000, 2220, 1200}, {1920, 880, 2220, 1080}},
      // A narrow window, whose corner is nearer to the edges of the lower monitor beside it.
      {{first, {1920, 0, 3840, 2160}}, {1930, 1100, 2080, 1700}, {1930, 1100, 2080, 1700}},
      {{}, {5000, 5000, 5100, 5100}, {5000, 5000, 5100, 5100}},
  };
  for (const auto& c : cases) {
    const TZRFormLocationCalculator calculator(c.monitors);
    EXPECT_EQ(RectToStr(calculator.GetRelocatedRectToFullyDisplayOnScreen(c.stored)),
              RectToStr(c.expected));
  }
  EXPECT_EQ(RectToStr({10, 20, 110, 70}), "Left=10, Top=20, Width=100, Height=50");

  const TZRFormLocationCalculator calculator({first, second});
  EXPECT_EQ(calculator.IsRectPartlyOnMonitor({1900, 0, 2000, 50}, 0), 20 * 50);
  EXPECT_EQ(calculator.IsRectPartlyOnMonitor({1820, 0, 1920, 50}, 1), 0) << "they only touch";
  EXPECT_EQ(calculator.IsRectPartlyOnMonitor({100, 0, 200, 50}, 1), std::nullopt);
  EXPECT_EQ(calculator.GetDistanceBetweenRectAndMonitor({1000, 500, 1923, 1084}, 0, ctBottomRight),
            5);
}

}  // namespace
}  // namespace station
