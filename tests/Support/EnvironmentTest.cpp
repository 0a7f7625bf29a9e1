/*
 * Checks how environment variables are read as text, integer and floating-point number, and how
 * the extension of a file name is replaced.
 */
#include "Support/Environment.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

TEST(Environment, ReadsTextsAndNumbers) {
    // Clears what the surroundings may have set, so that the first checks see no variable.
    unsetenv("TYVDynTestVariable");
    EXPECT_TRUE(VEQTYVGetEnv("TYVDynTestVariable").IsEmpty());
    EXPECT_EQ(VEQTYVGetEnvI("TYVDynTestVariable"), 0);
    // Reading ends where the number does, and the integer is cut towards zero: " -3.5x" gives -3.5
    // and -3. What exceeds an int gives 0.
    const struct {
        const char* text;
        int integer;
        double number;
    } cases[] = {
        {"12", 12, 12}, {" -3.5x", -3, -3.5}, {"+1e3", 1, 1000}, {"none", 0, 0}, {"99999999999", 0, 99999999999.0}};
    for (const auto& [text, integer, number] : cases) {
        setenv("TYVDynTestVariable", text, 1);
        EXPECT_EQ(VEQTYVGetEnvI("TYVDynTestVariable"), integer) << text;
        EXPECT_EQ(VEQTYVGetEnvF("TYVDynTestVariable"), number) << text;
    }
    unsetenv("TYVDynTestVariable");
}

TEST(Environment, ChangesOnlyTheExtensionOfAFileName) {
    EXPECT_EQ(VEQTYVChangeFileExt("runs.v2/car.rec", "txt"), "runs.v2/car.txt");
    // The dot belongs to a directory here and must not pass for the start of an extension.
    EXPECT_EQ(VEQTYVChangeFileExt("runs.v2/car", ""), "runs.v2/car");
    EXPECT_EQ(VEQTYVChangeFileExt("car.rec", ""), "car");
}

}  // namespace
