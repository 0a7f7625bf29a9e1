#include "Frame/LoadTimeSwitches.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

/// Variable of the environment for as long as this lives.
class Variable {
public:
    Variable(const char* name, const char* text) : name_(name) { setenv(name, text, 1); }
    ~Variable() { unsetenv(name_); }

private:
    const char* name_;
};

TEST(LoadTimeSwitches, DebugTakesOnlyTrueAndOne) {
    const std::pair<const char*, bool> cases[] = {{"TRUE", true}, {"1", true}, {"yes", false}, {"", false}};
    for (const auto& [text, expected] : cases) {
        Variable debug("TYVDynDebug", text);
        EXPECT_EQ(LoadTimeSwitches::FromEnvironment().debug, expected) << text;
    }
    EXPECT_FALSE(LoadTimeSwitches::FromEnvironment().debug);
}

TEST(LoadTimeSwitches, OthersAreOnWhenTheyAreSetAtAll) {
    EXPECT_FALSE(LoadTimeSwitches::FromEnvironment().approximateCurves);
    Variable curve("VEQDynApproxCurve", "");
    EXPECT_TRUE(LoadTimeSwitches::FromEnvironment().approximateCurves);
    EXPECT_FALSE(Switches.approximateCurves) << "changed after the library was loaded";
}

TEST(LoadTimeSwitches, RecomputeNumberIsReadAsAnInteger) {
    EXPECT_EQ(LoadTimeSwitches::FromEnvironment().recomputeNumber, 20);
    Variable number("VEQDynRecomputeNumber", "7.9");
    EXPECT_EQ(LoadTimeSwitches::FromEnvironment().recomputeNumber, 7);
}

}  // namespace
