#include "host/channels/adaptive_transfer.h"

#include "gtest/gtest.h"

namespace station {
namespace {

using enum TZRNetworkTransferPriority;

// A controller that knows its link: 100 bytes a millisecond.
TZRNetworkTransferController Experienced(TZRNetworkTransferPriority priority) {
  TZRNetworkTransferController controller(priority);
  for (int i = 0; i < 5; ++i) {
    controller.Execute();
    controller.Feedback(10000, 100);
  }
  return controller;
}

TEST(AdaptiveTransfer, ChunksStartSmallByPriorityAndDoubleWhileTheLinkIsFree) {
  const struct {
    TZRNetworkTransferPriority priority;
    int segment;
  } cases[] = {{ZRTransferPriorityBackgroundHigh, 22187},
               {ZRTransferPriorityBackgroundMed, 11605},
               {ZRTransferPriorityBackgroundLow, 1024}};
  for (const auto& [priority, segment] : cases) {
    TZRNetworkTransferController controller(priority);
    controller.StartTransfer();
    for (const int factor : {1, 2, 4}) {
      controller.Execute();
      EXPECT_EQ(controller.BytesToTransfer(), segment * factor);
      EXPECT_EQ(controller.PacingDelay(), 0);
      controller.Feedback(controller.BytesToTransfer(), 20);
    }
  }
}

TEST(AdaptiveTransfer, ASlowChunkHalvesTheNextAndTheLowestPriorityYieldsFirst) {
  for (const auto priority : {ZRTransferPriorityBackgroundHigh, ZRTransferPriorityBackgroundLow}) {
    TZRNetworkTransferController controller(priority);
    controller.Execute();
    const int before = controller.BytesToTransfer();
    controller.Feedback(before, 400);  // above 300 ms, below 500
    controller.Execute();
    const bool yields = priority == ZRTransferPriorityBackgroundLow;
    EXPECT_EQ(controller.BytesToTransfer(), yields ? before / 2 : before * 2);
  }
}

TEST(AdaptiveTransfer, ALinkThatGivesLessIsWatchedForAWhile) {
  TZRNetworkTransferController controller = Experienced(ZRTransferPriorityBackgroundLow);
  const int before = controller.BytesToTransfer();
  controller.Feedback(10000, 150);
  controller.Execute();
  EXPECT_EQ(controller.BytesToTransfer(), before / 2);
  controller.Feedback(10000, 100);
  controller.Execute();
  EXPECT_EQ(controller.BytesToTransfer(), before / 2);
  EXPECT_EQ(controller.PacingDelay(), 375);  // half of 2.5 times 300 ms
}

// Or a link that moves a chunk in no time would hardly ever be used.
TEST(AdaptiveTransfer, SmallDelaysOfFastChunksAreNoCongestion) {
  TZRNetworkTransferController controller = Experienced(ZRTransferPriorityBackgroundLow);
  for (int i = 0; i < 5; ++i) {
    controller.Feedback(100, 10);  // 1 would be expected
    controller.Execute();
    EXPECT_EQ(controller.PacingDelay(), 0);
  }
}

TEST(AdaptiveTransfer, AStalledLinkStartsOverAfterAPause) {
  TZRNetworkTransferController controller = Experienced(ZRTransferPriorityBackgroundLow);
  controller.Feedback(10000, 3000);
  controller.Execute();
  EXPECT_EQ(controller.BytesToTransfer(), 1024);
  EXPECT_EQ(controller.PacingDelay(), 1000);
}

TEST(AdaptiveTransfer, TheEstimateIgnoresWhatSaysNothing) {
  TZRNetworkTransferEstimator estimator;
  for (const double milliseconds : {10.0, 5000.0, 100.0, 100.0, 100.0}) {
    estimator.Execute(10000, milliseconds);
    EXPECT_FALSE(estimator.IsAvailable());
  }
  estimator.Execute(10000, 100);
  EXPECT_TRUE(estimator.IsAvailable());
  EXPECT_NEAR(estimator.ObservedLinkCapacity(), 100, 0.001);
}

}  // namespace
}  // namespace station
