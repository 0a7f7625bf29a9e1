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

TEST(LoadTimeSwitches, RecomputeNumberIsReadAsAnInteger) {
    EXPECT_EQ(LoadTimeSwitches::FromEnvironment().recomputeNumber, 20);
    const EnvironmentVariable number("VEQDynRecomputeNumber", "7.9");
    EXPECT_EQ(LoadTimeSwitches::FromEnvironment().recomputeNumber, 7);
}

}  // namespace
