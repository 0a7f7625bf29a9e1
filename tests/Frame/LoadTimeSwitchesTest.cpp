#include "Frame/LoadTimeSwitches.h"

#include <gtest/gtest.h>

#include "tests/Support/EnvironmentVariable.h"

namespace {

TEST(LoadTimeSwitches, DebugTakesOnlyTrueAndOne) {
    const std::pair<const char*, bool> cases[] = {{"TRUE", true}, {"1", true}, {"yes", false}, {"", false}};
    for (const auto& [text, expected] : cases) {
        const EnvironmentVariable debug("TYVDynDebug", text);
        EXPECT_EQ(LoadTimeSwitches::FromEnvironment().debug, expected) << text;
    }
    EXPECT_FALSE(LoadTimeSwitches::FromEnvironment().debug);
}

TEST(LoadTimeSwitches, OthersAreOnWhenTheyAreSetAtAll) {
    EXPECT_FALSE(LoadTimeSwitches::FromEnvironment().approximateCurves);
    const EnvironmentVariable curve("VEQDynApproxCurve", "");
    EXPECT_TRUE(LoadTimeSwitches::FromEnvironment().approximateCurves);
    EXPECT_FALSE(Switches.approximateCurves) << "changed after the library was loaded";
}

TEST(LoadTimeSwitches, ThreadsHaveToBeWantedByThreeVariables) {
    EXPECT_EQ(LoadTimeSwitches::FromEnvironment().nbCollisionThreads, 1);
    const EnvironmentVariable enable("VEQDYN_MULTITHREAD_ENABLE", "1");
    EXPECT_EQ(LoadTimeSwitches::FromEnvironment().nbCollisionThreads, 1);
    const EnvironmentVariable checker("VEQDisableCheckerAllocator", "");
    EXPECT_EQ(LoadTimeSwitches::FromEnvironment().nbCollisionThreads, 2);
    const std::pair<const char*, int> cases[] = {{"6", 6}, {"0", 1}, {"-3", 1}};
    for (const auto& [text, expected] : cases) {
        const EnvironmentVariable number("NB_THREAD", text);
        EXPECT_EQ(LoadTimeSwitches::FromEnvironment().nbCollisionThreads, expected) << text;
    }
    const EnvironmentVariable chunk("NB_CHUNK", "-1");
    EXPECT_EQ(LoadTimeSwitches::FromEnvironment().nbCollisionThreads, 1);
}

}  // namespace
