#include "Solvers/Mechanisms/Tension.h"

#include <gtest/gtest.h>

/// Ropes pull a plank at its four corners. Against a turn about y or z its whole pull works, however wide it is.
TEST(Tension, HoldsWidePlanksLikeNarrowOnes) {
    VEQTYV3x3Matrix stiffness(0.0);
    for (const double x : {-0.1, 0.1}) {
        for (const double y : {-0.7, 0.7})
            stiffness += ComputeTension({x > 0.0 ? 50.0 : -50.0, 0.0, 0.0}, {x, y, 0.0});
    }
    EXPECT_NEAR(stiffness(0, 0), 0.0, 1e-12);
    EXPECT_NEAR(stiffness(1, 1), 20.0, 1e-12);
    EXPECT_NEAR(stiffness(2, 2), 20.0, 1e-12);
}
