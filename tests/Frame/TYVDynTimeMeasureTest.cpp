/*
 * Checks a stopwatch that can be started and stopped repeatedly. It reports the last interval, the
 * sum of the intervals and the span from the first start to the last stop, and they read zero
 * before the first start.
 */
#include <TYVDynamics/TYVDynTimeMeasure.h>
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace {

TEST(TimeMeasure, SumsItsIntervalsAndKnowsTheFirstStart) {
    TYVDynTimeMeasure measure;
    EXPECT_FALSE(measure.isAlreadyStarted());
    EXPECT_EQ(measure.GetWallTime(), 0);
    EXPECT_EQ(measure.GetAccumulatedWallTime(), 0);
    EXPECT_EQ(measure.GetWallTimeBetweenFirstStartAndLastStop(), 0);

    const auto pause = [] { std::this_thread::sleep_for(std::chrono::milliseconds(2)); };
    const double firstStart = measure.Start();
    EXPECT_TRUE(measure.isAlreadyStarted());
    pause();
    const double first = measure.Stop() - firstStart;
    EXPECT_GE(first, 2e-3);
    EXPECT_NEAR(measure.GetWallTime(), first, 1e-6);
    // This pause lies between two intervals, so it belongs to the span from first start to last
    // stop but not to the sum.
    pause();
    const double secondStart = measure.Start();
    pause();
    const double lastStop = measure.Stop();
    EXPECT_NEAR(measure.GetWallTime(), lastStop - secondStart, 1e-6);
    EXPECT_NEAR(measure.GetAccumulatedWallTime(), first + lastStop - secondStart, 1e-6);
    EXPECT_NEAR(measure.GetWallTimeBetweenFirstStartAndLastStop(), lastStop - firstStart, 1e-6);
}

}  // namespace
